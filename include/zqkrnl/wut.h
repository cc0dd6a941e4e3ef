// Utilities: paths, windows, the list of modules, the supervisor link and crash dumps.
#pragma once

#include "zqkrnl/base.h"
#include "zqkrnl/wutcrash.h"
#include "zqkrnl/wutmodule.h"
#include "zqkrnl/wutpath.h"
#include "zqkrnl/wutsupervisor.h"
#include "zqkrnl/wutwindow.h"
