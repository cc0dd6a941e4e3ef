// Text functions, by family.
#pragma once

#include "zqkrnl/strpad.h"

#if __has_include("zqkrnl/strcnv.h")
#include "zqkrnl/strcnv.h"
#endif
#if __has_include("zqkrnl/strcode.h")
#include "zqkrnl/strcode.h"
#endif
#if __has_include("zqkrnl/strcrypt.h")
#include "zqkrnl/strcrypt.h"
#endif
#if __has_include("zqkrnl/strdesc.h")
#include "zqkrnl/strdesc.h"
#endif
#if __has_include("zqkrnl/strfmt.h")
#include "zqkrnl/strfmt.h"
#endif
#if __has_include("zqkrnl/strhtml.h")
#include "zqkrnl/strhtml.h"
#endif
#if __has_include("zqkrnl/strlang.h")
#include "zqkrnl/strlang.h"
#endif
#if __has_include("zqkrnl/strnum.h")
#include "zqkrnl/strnum.h"
#endif
#if __has_include("zqkrnl/strquote.h")
#include "zqkrnl/strquote.h"
#endif
#if __has_include("zqkrnl/strsql.h")
#include "zqkrnl/strsql.h"
#endif
