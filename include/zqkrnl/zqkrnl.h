// The whole interface of the kernel.
#pragma once

#include "zqkrnl/argument.h"
#include "zqkrnl/atom.h"
#include "zqkrnl/base.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/dat.h"
#include "zqkrnl/db.h"
#include "zqkrnl/env.h"
#include "zqkrnl/err.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/list.h"
#include "zqkrnl/mbox.h"
#include "zqkrnl/mem.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prot.h"
#include "zqkrnl/safe.h"
#include "zqkrnl/str.h"
#include "zqkrnl/stringbuilder.h"
#include "zqkrnl/tasks.h"
#include "zqkrnl/ub.h"
#include "zqkrnl/vlt.h"
#include "zqkrnl/wrp.h"
#include "zqkrnl/wut.h"

#if __has_include("zqkrnl/hash.h")
#include "zqkrnl/hash.h"
#endif
