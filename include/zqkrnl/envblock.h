// The environment block, as a data instance keeps it and as a supervising process sends it. Programs reach
// its members through the numbered entries of env.h.
#pragma once

#include "zqkrnl/base.h"

// Texts are terminated inside their member, colours are 0x00BBGGRR. The comment after a member is its key in
// the settings file.
struct _EnvBlockS {
  uint32_t asynchronous;  // ASYNCMODE
  uint32_t unused_1;
  uint32_t heap_check;    // CHKHEAP
  uint32_t commit_delay;  // COMMIT, seconds
  uint32_t confirmation;  // CONFIRM
  uint32_t caret_size;    // CURSORSIZE

  // The locale part.
  uint8_t date_order;  // 1 year-month-day, 2 day-month-year, 3 month-day-year
  char16_t date_separator;
  char16_t time_separator;
  char16_t currency[14];
  char16_t thousands_separator;
  char16_t decimal_separator;

  uint32_t value_9;
  char16_t settings_path[kPathSize];
  char16_t home_folder[kPathSize];             // DIR; ends with "\"
  char16_t catalog_path[kPathSize];            // QRVLREG
  char16_t database_config_folder[kPathSize];  // DBCFGDIR
  char16_t micro_repository_paths[kPathSize];  // separated by ";"
  char16_t module_folder[kPathSize];
  char16_t log_file[kPathSize];         // LOGFILENAME
  char16_t import_log_file[kPathSize];  // IMPORTLOGFILENAME
  uint32_t language;                    // LANGUE
  uint32_t most_choices;                // MAXNBRCHOICE
  uint32_t most_rows;                   // MAXNBRROW
  uint32_t compatibility;               // COMPATIBILITYMODE
  uint32_t multi_fetch_pool;            // MULTIFETCHPOOLSIZE
  uint32_t instance_cache_pages;        // NBRPAGESFORINSTCACHE
  uint32_t selection_buffer_pages;      // NBRPAGESFORSELBUF
  uint32_t list_background;             // QHBACKGROUND
  uint32_t list_grid_colour;            // QHGRIDCOLOR
  uint32_t record_background;           // QVBACKGROUND
  uint32_t mouse_cursor;                // CURSOR
  char16_t station[17];                 // STATION
  uint32_t tool_box;                    // TOOLBOX
  uint32_t general_trace;               // GENTRACE
  uint32_t protect_memory;              // PROTECTDOSMEM
  uint32_t most_visible_lines;          // MAXNBRVISIBLEQHLINE
  uint32_t skip_date_check;             // SKIPVLTDATECHECK
  uint32_t safe_commit;                 // SAFECOMMIT
  uint32_t show_progress;               // ShowProgress
  uint32_t chain_menus;                 // CHAINMENUPOPUP
  char16_t html_folder[kPathSize];      // HTMLDIR

  // Crash reports. Without a host name none is sent. They travel in the clear unless TLS is asked for.
  uint32_t dump_mode;                      // MiniDumpMode; -1: off
  uint32_t report_options;                 // MiniDumpProcessOpt
  char16_t report_copy_folder[kPathSize];  // MiniDumpProcessCopyDir
  char16_t report_host[kPathSize];         // MiniDumpProcessHostName; without it no report is sent
  char16_t report_page[kPathSize];         // MiniDumpProcessPageName
  uint32_t report_port;                    // MiniDumpProcessPort
  uint32_t report_over_tls;                // MiniDumpProcessSSL; without it reports travel unencrypted

  uint32_t test_mode;  // TestMode
  uint32_t locale;     // from which the locale part was taken
  char16_t login_user[17];
  char16_t login_company_code[17];  // DEFCOMPANYCODE until somebody logs in
  char16_t login_company_name[41];
  uint32_t host_values[6];
  uint8_t unused_2[1544];
};

#define ZQ_AT(member, offset) static_assert(offsetof(_EnvBlockS, member) == offset)
ZQ_AT(asynchronous, 0);
ZQ_AT(heap_check, 8);
ZQ_AT(commit_delay, 12);
ZQ_AT(confirmation, 16);
ZQ_AT(caret_size, 20);
ZQ_AT(date_order, 24);
ZQ_AT(date_separator, 26);
ZQ_AT(time_separator, 28);
ZQ_AT(currency, 30);
ZQ_AT(thousands_separator, 58);
ZQ_AT(decimal_separator, 60);
ZQ_AT(value_9, 64);
ZQ_AT(settings_path, 68);
ZQ_AT(home_folder, 590);
ZQ_AT(catalog_path, 1112);
ZQ_AT(database_config_folder, 1634);
ZQ_AT(micro_repository_paths, 2156);
ZQ_AT(module_folder, 2678);
ZQ_AT(log_file, 3200);
ZQ_AT(import_log_file, 3722);
ZQ_AT(language, 4244);
ZQ_AT(most_choices, 4248);
ZQ_AT(most_rows, 4252);
ZQ_AT(compatibility, 4256);
ZQ_AT(multi_fetch_pool, 4260);
ZQ_AT(instance_cache_pages, 4264);
ZQ_AT(selection_buffer_pages, 4268);
ZQ_AT(list_background, 4272);
ZQ_AT(list_grid_colour, 4276);
ZQ_AT(record_background, 4280);
ZQ_AT(mouse_cursor, 4284);
ZQ_AT(station, 4288);
ZQ_AT(tool_box, 4324);
ZQ_AT(general_trace, 4328);
ZQ_AT(protect_memory, 4332);
ZQ_AT(most_visible_lines, 4336);
ZQ_AT(skip_date_check, 4340);
ZQ_AT(safe_commit, 4344);
ZQ_AT(show_progress, 4348);
ZQ_AT(chain_menus, 4352);
ZQ_AT(html_folder, 4356);
ZQ_AT(dump_mode, 4880);
ZQ_AT(report_options, 4884);
ZQ_AT(report_copy_folder, 4888);
ZQ_AT(report_host, 5410);
ZQ_AT(report_page, 5932);
ZQ_AT(report_port, 6456);
ZQ_AT(report_over_tls, 6460);
ZQ_AT(test_mode, 6464);
ZQ_AT(locale, 6468);
ZQ_AT(login_user, 6472);
ZQ_AT(login_company_code, 6506);
ZQ_AT(login_company_name, 6540);
ZQ_AT(host_values, 6624);
ZQ_AT(unused_2, 6648);
#undef ZQ_AT
static_assert(sizeof(_EnvBlockS) == 8192);
