// Documents: a line, an instance or a whole card in a file or in memory, to be read back into an instance or
// card of the same definitions. They are binary, plain or `compressed`, or `xml`.
//
//   with_children   the details of each line, too, but for delayed ones that have not been read yet
//                   (CardInstReadDelayCardForAllLinesF)
//   only_modified   only the lines and details that are modified, or lead to such
//   screen_values   binary: screen forms beside the db forms, where the instance keeps both. The reader must
//                   say the same as the writer
//   name_space      XML: that of the document; may be null
//   prefixes        XML: stand before the names of card, card groups and fields; may be null
//
// The instance need not be active, and writing leaves it as it was. Reading replaces all that it held, with
// one line event at the end; what was read before a failure stays. Blocks are the caller's, to be freed with
// MemFreeF, and null after a failure. Sizes count bytes; the place for one may be null.
//
// A record comes back as that of its row, also under an edited key. One that was new is a copy of values in
// the document of a line, and in any without kDocInstanceState: its key decides which row a save writes.
//
//   kBadHandle      a handle that is null, foreign or deleted
//   kBadParameter   a document of another kind or layout, or one that ends early; a file that can't be made
//   kNotFound       no such file; a list without a current line to read a line into
//   kAlreadyShown   damaged counts, flags or lengths
//   kOutOfMemory    also for XML that can't be written; a binary file returns the code of its failed write
#pragma once

#include "zqkrnl/fldtypes.h"

struct _CardInstS;

enum _DocumentOptionE : uint32_t {
  kDocInstanceState = 0x1,  // the current line, the deleted lines, whether all lines were read
  kDocLineStates = 0x2,     // without them all lines come back as inserted
  kDocValueStates = 0x4,    // without them all values come back as changed
  kDocAllowances = 0x8,     // written with kDocInstanceState; when reading, takes them over
  // These are for XML:
  kDocClassNames = 0x200,  // class and property names in the place of names
  // Writes only the prefixes without which names would clash; kBadParameter when all of them do not help.
  kDocFewestPrefixes = 0x400,
  kDocIndented = 0x800,
  kDocValidate = 0x1000,  // each line that is read
  kDocFactoryFlag = 0x2000,
  kDocUtf16 = 0x4000,  // else UTF-8
};

// ---- The current line. Files always hold screen forms, which mean the same only to a reader with the same
// separators and date order.

ZQ_API ResultCode GinstSaveLineToBufF(_GrpInstS* instance, void** block, bool compressed, bool with_children,
                                      bool only_modified, bool screen_values, bool xml,
                                      const char16_t* name_space, uint32_t options,
                                      const char16_t* card_prefix, const char16_t* card_group_prefix,
                                      const char16_t* field_prefix, uint32_t* size);
ZQ_API ResultCode GinstSaveLineToFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                       bool with_children, bool only_modified, bool xml,
                                       const char16_t* name_space, uint32_t options,
                                       const char16_t* card_prefix, const char16_t* card_group_prefix,
                                       const char16_t* field_prefix);
ZQ_API ResultCode GinstReadLineFromBufF(_GrpInstS* instance, const void* block, uint32_t size,
                                        bool compressed, bool screen_values, bool xml, uint32_t options,
                                        const char16_t* card_prefix, const char16_t* card_group_prefix,
                                        const char16_t* field_prefix);
ZQ_API ResultCode GinstReadLineFromFileF(_GrpInstS* instance, const char16_t* path, bool compressed, bool xml,
                                         uint32_t options, const char16_t* card_prefix,
                                         const char16_t* card_group_prefix, const char16_t* field_prefix);

// ---- An instance

ZQ_API ResultCode GinstSaveGInstToBufF(_GrpInstS* instance, void** block, bool compressed, bool with_children,
                                       bool only_modified, bool screen_values, bool xml,
                                       const char16_t* name_space, uint32_t options,
                                       const char16_t* card_group_prefix, const char16_t* field_prefix,
                                       uint32_t* size);
ZQ_API ResultCode GinstSaveGInstToFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                        bool with_children, bool only_modified, bool screen_values, bool xml,
                                        const char16_t* name_space, uint32_t options,
                                        const char16_t* card_group_prefix, const char16_t* field_prefix);
ZQ_API ResultCode GinstReadGInstFromBufF(_GrpInstS* instance, const void* block, uint32_t size,
                                         bool compressed, bool screen_values, bool xml, uint32_t options,
                                         const char16_t* card_prefix, const char16_t* card_group_prefix,
                                         const char16_t* field_prefix);
ZQ_API ResultCode GinstReadGInstFromFileF(_GrpInstS* instance, const char16_t* path, bool compressed,
                                          bool screen_values, bool xml, uint32_t options,
                                          const char16_t* card_prefix, const char16_t* card_group_prefix,
                                          const char16_t* field_prefix);

// ---- A card, with the same details. Reading a binary one always takes the allowances.

// Saves a card. A bad handle returns 0, without a block. Returns kBadParameter for compressed XML.
ZQ_API ResultCode CardInstSaveToBufF(_CardInstS* card, void** block, bool compressed, bool only_modified,
                                     bool screen_values, bool xml, const char16_t* name_space,
                                     uint32_t options, const char16_t* card_prefix,
                                     const char16_t* card_group_prefix, const char16_t* field_prefix,
                                     uint32_t* size);
ZQ_API ResultCode CardInstSaveToFileF(_CardInstS* card, const char16_t* path, bool compressed,
                                      bool only_modified, bool screen_values, bool xml,
                                      const char16_t* name_space, uint32_t options,
                                      const char16_t* card_prefix, const char16_t* card_group_prefix,
                                      const char16_t* field_prefix);
ZQ_API ResultCode CardInstReadFromBufF(_CardInstS* card, const void* block, uint32_t size, bool compressed,
                                       bool screen_values, bool xml, uint32_t options,
                                       const char16_t* card_prefix, const char16_t* card_group_prefix,
                                       const char16_t* field_prefix);
ZQ_API ResultCode CardInstReadFromFileF(_CardInstS* card, const char16_t* path, bool compressed,
                                        bool screen_values, bool xml, uint32_t options,
                                        const char16_t* card_prefix, const char16_t* card_group_prefix,
                                        const char16_t* field_prefix);
