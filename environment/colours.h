// Reads the backgrounds of forms and lists and the colour of grid lines from the settings file. Those that it
// lacks are the system's, which may change while the program runs.
#pragma once

#include "zqkrnl/envblock.h"

void ReadColours(_EnvBlockS& block);
