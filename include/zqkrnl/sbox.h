// The selection buffer: the rows that the last search found.
#pragma once

#include "zqkrnl/base.h"

ZQ_API uint32_t SboxGetNbOfCardIdUl();
ZQ_API uint32_t SboxGetCurPosUl();  // from 1; 0 for none
