// The backgrounds of forms and lists and the colour of grid lines: those of the settings file, else the
// system's, which may change while the program runs.
#pragma once

#include "zqkrnl/envblock.h"

void ReadColours(_EnvBlockS& block);
