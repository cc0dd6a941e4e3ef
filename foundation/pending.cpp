// Functions of rooms and neighbours that are not built yet, each with a harmless answer. Whoever builds one
// deletes it here. When the file is empty it goes.
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/desktop/desktop.h"
#include "siblings/ole.h"
#include "siblings/tasks.h"
#include "zqkrnl/card.h"
#include "zqkrnl/catalog.h"
#include "zqkrnl/ctlinst.h"
#include "zqkrnl/env.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/fldval.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/mis.h"
#include "zqkrnl/mod.h"
#include "zqkrnl/prgload.h"
#include "zqkrnl/tasks.h"

// ---- Initialisers, clean-ups and window classes

#define PENDING_START(name) \
  ResultCode name(uint32_t) { return kSuccess; }
#define PENDING_END(name) \
  void name(uint32_t) {}
#define PENDING_PLAIN_END(name) \
  void name() {}
