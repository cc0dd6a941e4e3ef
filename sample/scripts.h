// The functions that the shop's scripts name (`native ORDER_TOTAL`). The repository says at which events they
// run.
#pragma once

// For the current data instance, before its program is loaded.
void RegisterScripts();
