// What the pending functions answer until their rooms are built. Tests fill it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "zqkrnl/catalog.h"
#include "zqkrnl/prg.h"

struct PendingAnswers {
  uint32_t language = 2;
  uint32_t date_order = 1;
  char16_t date_separator = u'/', time_separator = u':';
  uint32_t heap_check = 1;     // entry 3
  uint32_t compatibility = 0;  // entry 16
  std::u16string currency = u"$";
  char16_t decimal_separator = u'.', thousands_separator = u',';
  std::map<std::u16string, std::u16string> settings;  // "SECTION\key"
  std::map<std::u16string, std::u16string> atoms;     // messages and global texts by name
  struct FieldNames {
    std::u16string group, name;
  };
  std::map<const void*, FieldNames> fields;  // by handle
  std::vector<_CatEntryS> connections;       // the catalog; without a name the first one
  bool tavrix_mode = false;
  uint32_t batch_mode = 0;
  uint32_t sort_method = 1, find_method = 1, language_order = 1;
  std::u16string program_name;
  PrgMessageBoxFunc message_box = nullptr;
  PrgDbErrorFunc database_error = nullptr;
  PrgScriptErrorFunc script_error = nullptr;
  void* message_box_context = nullptr;
  PrgEventHandler event_handler = nullptr;
  ResultCode (*password_check)(const char16_t* user, const char16_t* password) = nullptr;
};
PendingAnswers& Pending();
