// Text functions, by family.
#pragma once

#include "zqkrnl/strcnv.h"
#include "zqkrnl/strcode.h"
#include "zqkrnl/strcrypt.h"
#include "zqkrnl/strdesc.h"
#include "zqkrnl/strfmt.h"
#include "zqkrnl/strhtml.h"
#include "zqkrnl/strlang.h"
#include "zqkrnl/strnum.h"
#include "zqkrnl/strpad.h"
#include "zqkrnl/strquote.h"
#include "zqkrnl/strsql.h"
