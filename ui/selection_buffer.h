// The selection buffer, as the other sources of this layer use it beside zqkrnl/sbox.h.
#pragma once

#include "zqkrnl/base.h"

// Makes a line current while the record form keeps showing what it shows. Nobody is asked or told.
void SelectLineQuietly(uint32_t line);
