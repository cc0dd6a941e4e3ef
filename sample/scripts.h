// The functions that the shop's scripts name (`native ORDER_TOTAL`). The repository says at which events they
// run.
#pragma once

// Registers these functions for the current data instance. Call it before the program is loaded.
void RegisterScripts();
