// Loading field definitions: from the repository, and from the local file that is written after such a load.
//
// A field is described once in its system's dictionary; a module places it in a group and may give it other
// texts. The fields that a failed load has made stay: FldModDelAllFldV removes them. A bad module, group,
// field or file returns kBadHandle.
#pragma once

#include "zqkrnl/fldtypes.h"

struct _BufFileS;

// ---- From the repository. Returns kAlreadyShown when it cannot be asked; all failures have been shown.

// Loads the fields of a module that have texts in `language`, with the dictionary's texts in the current
// language. Missing groups are made. Fields that the dictionary lacks, and those of another module's groups,
// are left out.
ZQ_API ResultCode FldReadAllFldOfModFromDbF(_ModuleS* module, uint32_t language);

inline constexpr uint32_t kNotGiven = 0xFFFFFFFF;

// Makes one field of the dictionary of `system` (null: the module's). A null or empty text and display flags
// that are kNotGiven stand for the dictionary's; colours that are kNotGiven become 1 and 256.
// `attribute_list` (attr.h) wins over the dictionary's, name by name. Returns kNotFound, without a message,
// when the dictionary has no such field; else what FldAllocFldF does.
ZQ_API ResultCode FldExReadFldFromVltF(
    _ModuleS* module, const char16_t* system, uint32_t language, KXGrp* group, const char16_t* name,
    uint32_t position, const char16_t* table, uint32_t attributes, const char16_t* prompt,
    const char16_t* join_atom, const char16_t* choice_atom, const char16_t* input_mask,
    const char16_t* display_mask, const char16_t* check_digit_formula, uint32_t display_size,
    uint32_t prompt_colour, uint32_t value_colour, uint32_t display_flags, uint32_t prompt_x,
    uint32_t prompt_y, uint32_t value_x, uint32_t value_y, const char16_t* default_text,
    const char16_t* property_name, const char16_t* attribute_list, const char16_t* help);
// Does the same with fewer arguments.
ZQ_API ResultCode FldReadFldFromVltF(_ModuleS* module, const char16_t* system, uint32_t language,
                                     KXGrp* group, const char16_t* name, uint32_t position,
                                     const char16_t* table, uint32_t attributes, const char16_t* prompt,
                                     const char16_t* join_atom, const char16_t* choice_atom,
                                     const char16_t* input_mask, const char16_t* display_mask,
                                     const char16_t* check_digit_formula, uint32_t display_size,
                                     uint32_t prompt_colour, uint32_t value_colour, uint32_t display_flags,
                                     uint32_t prompt_x, uint32_t prompt_y, uint32_t value_x,
                                     uint32_t value_y);

// ---- In local files (file.h, filevlt.h)

// Writes only the fields that come from the repository. Returns kDestinationFull when this or an earlier
// write has failed.
ZQ_API ResultCode FldWriteAllFldToFileF(_ModuleS* module, _BufFileS* file);
// Writes one field. Its texts are cut: prompt, titles and display mask at 80 characters, input mask, formula
// and default at 240, help at 8191, choices at 32767.
ZQ_API ResultCode FldWriteFldToFileF(_BufFileS* file, _FldS* field);

inline constexpr uint32_t kChoiceBufferSize = 32768;

// Loads the fields that FldWriteAllFldToFileF has written. `choice_buffer` has room for kChoiceBufferSize
// characters. Missing groups are made. The first failure ends the load: kNotFound for a file that ends early,
// kOutOfMemory without memory and for a field of more than 16 million characters. A damaged bound is reported
// and left out.
ZQ_API ResultCode FldReadAllFldFromFileF(_ModuleS* module, _BufFileS* file, char16_t* choice_buffer);
// Reads one field, or with `more` all up to the end of the section. A null group stands for the one that the
// file names.
ZQ_API ResultCode FldReadFldFromFileF(_ModuleS* module, _BufFileS* file, KXGrp* group, bool more,
                                      char16_t* choice_buffer);
