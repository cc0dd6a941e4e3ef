// The records of a module's HTML files. Each is a kernel block, whose tag is cleared when it goes.
#pragma once

#include "fields/definitions/field.h"
#include "zqkrnl/htmlfile.h"

struct HtmlOptions {
  uint32_t values[kHtmlOptionCount];
  bool multi_language;
  char16_t* description;  // a block, or null
};

struct _ModHTMLFileS {
  static constexpr uint16_t kTag = 4484;
  uint16_t tag;
  char16_t version[7];
  _ModuleS* module;
  _ListHeaderS files;
  HtmlOptions options;
  void* wrappers[kWrapperKinds];
  _ModHTMLFileS* next;
};

struct _HTMLFileS {
  static constexpr uint16_t kTag = 4485;
  uint16_t tag;
  char16_t name[kPathSize];
  HtmlOptions options;
  _ModHTMLFileS* container;
  _ListHeaderS assignments, attributes;
  void* wrappers[kWrapperKinds];
  _HTMLFileS* next;
};

struct _HTMLCtlAssignS {
  static constexpr uint16_t kTag = 4486;
  uint16_t tag;
  char16_t group[kMostFieldName + 1], field[kMostFieldName + 1];
  uint32_t type;
  const char16_t *form, *control;  // both lie after the record
  _HTMLFileS* file;
  _HTMLCtlAssignS* next;
};
