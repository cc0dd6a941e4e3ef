// Cards: trees of groups that are read and written together.
#pragma once

#include "zqkrnl/base.h"

struct _CardGrpS;  // a group inside a card
struct _DbConnectS;
class KXGrp;

ZQ_API _CardGrpS* CardGrpFindByGrpH(KXGrp* group);  // the first that is bound to it, or null

// Each out argument may be null. The texts stay the card group's.
ZQ_API ResultCode CardGrpGetSqlCmdF(_CardGrpS* card_group, _DbConnectS** connection, uint32_t* cache_option,
                                    const char16_t** select, const char16_t** insert, const char16_t** update,
                                    const char16_t** remove);
