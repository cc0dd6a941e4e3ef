// The running program: events, messages, output redirection, modes and the error list.
#pragma once

#include "zqkrnl/base.h"

class KXError;
class KXErrors;

enum _PrgEventE : uint32_t {
  kEventMessageText = 1179,   // a non-zero answer is the text to use instead of the atom's
  kEventGlobalText = 1221,    // 17: the application has shown the text itself
  kEventErrorMessage = 1222,  // 17: the application has shown the message itself
};

enum _PrgBatchModeE : uint32_t { kBatchNoInterface = 8 };

// `answer` comes as the event's standard answer; what the handler leaves there holds.
using PrgEventHandler = void (*)(uint32_t event, void* object, void* argument, uint64_t* answer);

ZQ_API PrgEventHandler PrgRegisterEventHandlerP(PrgEventHandler handler);  // answers the former one
ZQ_API uint64_t PrgTriggerEventUl(uint32_t event, const void* object, const void* argument);

// Of the process. Events are raised only with a main window or with kBatchNoInterface.
ZQ_API void PrgSetBatchModeV(uint32_t mode);
ZQ_API uint32_t PrgGetBatchModeF();
ZQ_API int32_t PrgGetExitCodeI();  // 99 without a data instance
ZQ_API uint32_t PrgGetPrgIdU();
ZQ_API const char16_t* PrgGetFullNamePsz();
ZQ_API const char16_t* PrgGetNamePsz();
ZQ_API const char16_t* PrgGetSysNamePsz();  // null before a program is started
ZQ_API bool PrgIsIdsLockedB();              // the program has locked the debugger
ZQ_API bool PrgIsTavrixModeB();             // the program speaks of rowsets instead of groups and cards
ZQ_API bool PrgIsTavrixInDesignModeB();     // it is being designed, not run
ZQ_API uint32_t PrgGetDefSortMethodE();     // 1 code order, 2 language order
ZQ_API uint32_t PrgGetDefFindMethodE();
ZQ_API uint32_t PrgGetDefLangOrderE();
ZQ_API void PrgCloseLogFileV();
ZQ_API bool PrgMsgLoopB(uint32_t wait, uint32_t once);
// What a box of that style answers when nobody sees it.
ZQ_API int32_t PrgGetMessageBoxDefAnsI(uint32_t style);

// Functions of a host that take over the program's output; null where it has none.
using PrgMessageBoxFunc = int32_t (*)(void* context, WindowHandle owner, const char16_t* text,
                                      const char16_t* title, uint32_t style);
using PrgDbErrorFunc = void (*)(void* context, int32_t place, int32_t engine_code, uint32_t position,
                                const char16_t* message, const char16_t* statement,
                                const char16_t* sent_statement, const char16_t* engine);
using PrgScriptErrorFunc = void (*)(void* context, const char16_t* title, const char16_t* script,
                                    const char16_t* message, int32_t start, int32_t end);
ZQ_API void PrgGetRedirectFuncV(PrgMessageBoxFunc* message_box, void** display_text, void** status_bar,
                                PrgDbErrorFunc* database_error, PrgScriptErrorFunc* script_error,
                                void** context);

ZQ_API KXErrors* PrgGetErrorListH();  // made on first use
ZQ_API void PrgClearErrorListV();
ZQ_API KXError* PrgAddErrorH(uint32_t tavrix, int32_t number, uint32_t level, const char16_t* message,
                             const char16_t* source, int32_t object_type, void* object);

// ---- The columns of the program's tables. A name that is not known is answered as it came.

struct _TblInfoS;

ZQ_API _TblInfoS* PrgFindTblInfoP(const char16_t* system,
                                  const char16_t* table);  // null unless it has been read
// From the repository. Null when it has been read before and `refresh` is false.
ZQ_API _TblInfoS* PrgReadTblInfoFromVltH(const char16_t* system, const char16_t* table, bool refresh,
                                         bool current_system);
ZQ_API const char16_t* PrgTblInfoColToPhysNamePsz(_TblInfoS* table, const char16_t* column);
ZQ_API const char16_t* PrgTblInfoPhysToColNamePsz(_TblInfoS* table, const char16_t* physical);
ZQ_API const char16_t* PrgCnvColToPhysNamePsz(const char16_t* system, const char16_t* table,
                                              const char16_t* column);
ZQ_API const char16_t* PrgCnvPhysToColNamePsz(const char16_t* system, const char16_t* table,
                                              const char16_t* physical);
