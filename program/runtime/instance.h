// What a data instance knows of its program, as the sources of program/ share it.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "foundation/instances/instance_table.h"
#include "zqkrnl/kxerror.h"
#include "zqkrnl/prg.h"
#include "zqkrnl/prgaction.h"

namespace records {
struct SavedRecord;
}
struct _CardInstS;
struct _DbConnectS;
struct _FldS;
namespace siblings {
struct Form;
}

// The program's description. The program file holds it byte for byte.
struct _PrgBaseInfoS {
  char16_t full_name[41];
  char16_t chain_menu[17];
  char16_t author[41];
  char16_t version[7];
  char16_t record_group[31];  // also the name of the main card
  char16_t list_group[31];
  char16_t print_group[31];
  char16_t selection_group[31];
  _DatePacketS created, changed;
  uint32_t action_groups;  // _PrgActionGroupE
  uint32_t debugger_locked;
};
static_assert(offsetof(_PrgBaseInfoS, chain_menu) == 82 && offsetof(_PrgBaseInfoS, author) == 116 &&
              offsetof(_PrgBaseInfoS, version) == 198 && offsetof(_PrgBaseInfoS, record_group) == 212 &&
              offsetof(_PrgBaseInfoS, created) == 460 && offsetof(_PrgBaseInfoS, action_groups) == 484 &&
              sizeof(_PrgBaseInfoS) == 492);

enum class RecordOperation : uint32_t { kNone, kInsert, kUpdate, kDelete };

// Holds what siblings::CountLostWorks returns for each connection that a record is written through.
using LostWorks = std::vector<std::pair<_DbConnectS*, uint64_t>>;

// Tells what a record action has done, so that it can be undone.
struct RecordChange {
  RecordOperation operation = RecordOperation::kNone;
  // The counts when the action began; a higher one later means that its work was rolled back.
  LostWorks lost_works = {};
  std::shared_ptr<const records::SavedRecord> former_record = {};
  uint32_t position = 0;           // in the selection buffer
  std::u16string former_row = {};  // packed; empty for an insert
  // The rows that a macro-command has deleted, in that order.
  struct ListedRow {
    uint32_t position;
    std::u16string packed;
  };
  std::vector<ListedRow> deleted_rows = {};
};

// What has been said about the user's typing, since rights begin and end while he types.
struct TypedChanges {
  bool could_be_saved = false;  // the user had the right to save when he typed some of it
  bool is_told_in_vain = false;
};

struct _PrgInstS {
  // ---- Given to the start. The texts are the host's.
  const char16_t* system = nullptr;
  const char16_t* name = nullptr;
  const char16_t* command_line = nullptr;
  uint32_t id = 0;
  uint32_t options = 0;  // _PrgStartOptE
  uint32_t login_option = 15;
  WindowHandle client_window = nullptr;
  int32_t* exit_code = nullptr;

  // ---- Found by the start
  uint64_t creation_time = 0;
  _DbConnectS* repository = nullptr;  // set once somebody has logged in
  // The repository's connection, where the login or the start has named no data.
  _DbConnectS* unnamed_data = nullptr;
  _SecurityS* security = nullptr;
  _ProfileS* profile = nullptr;
  bool has_logged_in = false;  // in this program, and not through the supervisor
  uint32_t access_category = 0;
  _DatePacketS date_at_start = {};  // zeros when it was not read
  bool is_taken = false;            // a program is being loaded or runs
  bool started = false;             // what PrgIsStartedB returns
  bool is_closed = false;           // the user has left it through the main window

  // ---- Loaded
  _PrgBaseInfoS base = {};
  char16_t section_path[81] = {};
  _CardInstS* main_card = nullptr;
  std::u16string root_group;  // the group of the main card's root; it takes the place of base.record_group
  bool has_list_group = false, has_print_group = false;
  WindowHandle progress_window = nullptr;
  uint32_t progress_step = 0;
  bool progress_cancelled = false;  // never reset: the loading ends

  // ---- Modes
  int32_t commit_delay = 0;  // seconds; below 0 the user commits
  uint32_t confirm_level = 0;
  bool asynchronous = false, design_mode = false, tavrix_mode = false, tavrix_design_mode = false;
  uint32_t language_order = 1, sort_method = 1, find_method = 1;

  // ---- Events and output
  PrgEventHandler event_handler = nullptr;
  PrgDispatchHandler dispatch_handler = PrgDefEventHandlerUl;
  uint32_t event_nesting = 0;
  _RedirectFuncS redirection = {};
  void* log_file = nullptr;
  std::unique_ptr<KXErrors> errors;
  bool error_logged = false;
  void* wrappers[3] = {};

  // ---- Forms and actions
  siblings::Form* record_form = nullptr;
  siblings::Form* list_form = nullptr;
  void *record_brush = nullptr, *list_brush = nullptr;
  uint32_t current_action = 0;
  _FldS* choice_field = nullptr;
  bool chain_menu_loaded = false;
  uint32_t toolbar_ids[2] = {};
  PrgBarToggleFunc toggle_bar = nullptr;
  uint32_t record_writes = 0;     // record actions under way, questions included (actions/record_actions.cpp)
  bool record_is_missing = true;  // deleted, cleared or not read: the form does not show the current row
  bool asks_about_changes = false;  // the user is being asked
  TypedChanges typing;              // what the user types into the record shown
  bool record_is_stale = false;  // a macro-command may have changed values that the user has not typed over
  RecordChange pending_change;   // the last record action, until it is committed or rolled back
};

extern InstanceTable<_PrgInstS> programs;

// Returns null without a data instance.
inline _PrgInstS* CurrentProgram() { return programs.Current(); }
// Returns the program for reading. Without a data instance that is one that has not started.
const _PrgInstS& Program();

inline bool HasUserInterface() { return !(PrgGetBatchModeF() & kBatchNoInterface); }
inline WindowHandle ProgramMainWindow() {
  const _MasterS* master = MisFindCurMasterP();
  return master ? master->main_window : nullptr;
}
