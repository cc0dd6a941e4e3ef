// The HTML files of a module: pages whose controls stand for its fields. The kernel keeps their definitions
// for others; it never opens a page, and gives the options and the types of assignments no meaning.
//
//   container (one per module) -> files -> assignments of a form's control to a group's field
//
// Each owns what is below it, in the order of adding; nothing looks for duplicates. Names lose their trailing
// blanks and are found without regard to case. Texts that come back stay the record's. A bad handle returns
// null, 0, false or kBadHandle; so does making a record without memory.
#pragma once

#include "zqkrnl/list.h"
#include "zqkrnl/wrp.h"

struct _BufFileS;
struct _HTMLCtlAssignS;
struct _HTMLFileS;
struct _ModHTMLFileS;
struct _ModuleS;

// `options` always points to this many numbers from 0 to 3.
inline constexpr uint32_t kHtmlOptionCount = 13;

// ---- Containers

ZQ_API _ModHTMLFileS* ModHTMLFileCreateH(_ModuleS* module, const char16_t* version);
ZQ_API ResultCode ModHTMLFileDelF(_ModHTMLFileS* container);
ZQ_API bool ModHTMLFileIsHndValidB(const void* container);
ZQ_API _ModHTMLFileS* ModHTMLFileFindH(_ModuleS* module);
ZQ_API _ModHTMLFileS* ModHTMLFileGetNextH(_ModHTMLFileS* container);  // null gives the first

ZQ_API _ModuleS* ModHTMLFileGetModuleH(_ModHTMLFileS* container);
ZQ_API ResultCode ModHTMLFileGetOptF(_ModHTMLFileS* container, uint32_t* options);
ZQ_API bool ModHTMLFileIsMultiLanguageB(_ModHTMLFileS* container);
ZQ_API const char16_t* ModHTMLFileGetDescPsz(_ModHTMLFileS* container);  // null when it has none
// Changes options and description; a null description keeps the old one.
ZQ_API ResultCode ModHTMLFileChgOptF(_ModHTMLFileS* container, const uint32_t* options, bool multi_language,
                                     const char16_t* description);

ZQ_API uint32_t ModHTMLFileGetCountU(_ModHTMLFileS* container);
ZQ_API _HTMLFileS* ModHTMLFileGetFirstHTMLFileH(_ModHTMLFileS* container);
// Finds the first file that has this name, with its extension or without.
ZQ_API _HTMLFileS* ModHTMLFileFindHTMLFileH(_ModHTMLFileS* container, const char16_t* name);
ZQ_API _HTMLFileS* ModHTMLFileAddHTMLFileH(_ModHTMLFileS* container, const char16_t* name,
                                           const uint32_t* options, bool multi_language,
                                           const char16_t* description);

// ---- Files

ZQ_API ResultCode HTMLFileDelF(_HTMLFileS* file);
ZQ_API bool HTMLFileIsHndValidB(const void* file);
ZQ_API _HTMLFileS* HTMLFileGetNextHTMLFileH(_HTMLFileS* file);
ZQ_API _ModHTMLFileS* HTMLFileGetFatherH(_HTMLFileS* file);

ZQ_API const char16_t* HTMLFileGetFileNamePsz(_HTMLFileS* file);
// Writes the path "HTML folder\system\module\name", cut to room for size + 1 characters.
ZQ_API ResultCode HTMLFileGetFullPathF(_HTMLFileS* file, uint32_t unused, char16_t* buffer, uint32_t size);
ZQ_API _ListHeaderS* HTMLFileGetAttrListP(_HTMLFileS* file);
// These do the same as those for containers.
ZQ_API ResultCode HTMLFileGetOptF(_HTMLFileS* file, uint32_t* options);
ZQ_API bool HTMLFileIsMultiLanguageB(_HTMLFileS* file);
ZQ_API const char16_t* HTMLFileGetDescPsz(_HTMLFileS* file);
ZQ_API ResultCode HTMLFileChgF(_HTMLFileS* file, const uint32_t* options, bool multi_language,
                               const char16_t* description);

ZQ_API _HTMLCtlAssignS* HTMLFileGetFirstAssignmentH(_HTMLFileS* file);
ZQ_API _HTMLCtlAssignS* HTMLFileFindAssignmentH(_HTMLFileS* file, const char16_t* form,
                                                const char16_t* control);
// The names of group and field are cut to 30 characters.
ZQ_API _HTMLCtlAssignS* HTMLFileAddCtlAssignmentH(_HTMLFileS* file, const char16_t* form,
                                                  const char16_t* control, const char16_t* group,
                                                  const char16_t* field, uint32_t type);
ZQ_API ResultCode HTMLFileEmptyAssignmentF(_HTMLFileS* file);

// ---- Assignments

ZQ_API ResultCode HTMLCtlAssignDelF(_HTMLCtlAssignS* assignment);
ZQ_API bool HTMLCtlAssignIsHndValidB(const void* assignment);
ZQ_API _HTMLCtlAssignS* HTMLCtlAssignGetNextH(_HTMLCtlAssignS* assignment);
ZQ_API const char16_t* HTMLCtlAssignGetFormNamePsz(_HTMLCtlAssignS* assignment);
ZQ_API const char16_t* HTMLCtlAssignGetCtlNamePsz(_HTMLCtlAssignS* assignment);
ZQ_API const char16_t* HTMLCtlAssignGetGrpNamePsz(_HTMLCtlAssignS* assignment);
ZQ_API const char16_t* HTMLCtlAssignGetFldNamePsz(_HTMLCtlAssignS* assignment);
ZQ_API uint32_t HTMLCtlAssignGetTypeU(_HTMLCtlAssignS* assignment);
ZQ_API ResultCode HTMLCtlAssignChgF(_HTMLCtlAssignS* assignment, const char16_t* group, const char16_t* field,
                                    uint32_t type);

// ---- Wrappers (wrp.h)

ZQ_API void ModHTMLFileRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                        WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* ModHTMLFileGetWrapperObjP(_ModHTMLFileS* container, uint32_t kind);
ZQ_API void HTMLFileRegisterWrapperV(uint32_t kind, WrapperCreateFunc create, WrapperFunc detach,
                                     WrapperFunc add_reference, WrapperFunc release);
ZQ_API void* HTMLFileGetWrapperObjP(_HTMLFileS* file, uint32_t kind);

// ---- From the repository, and in a module's local file. Failures have been shown.

// These read the files of a container, and the assignments of a file, and add them to what there is. The
// first returns kNotFound when the repository has no row for the container's module.
ZQ_API ResultCode ModHTMLFileReadFromDBF(_ModHTMLFileS* container);
ZQ_API ResultCode HTMLFileReadAssignmentFromDBF(_HTMLFileS* file);

// These load the module's container with its files, if there is one.
ZQ_API ResultCode ModHTMLFileModLoadFromVltF(_ModuleS* module);
ZQ_API ResultCode ModHTMLFileModLoadFromUVltF(_ModuleS* module, _BufFileS* file);
// Saves the module's container. Descriptions are cut at 8,192 characters, the names of forms and controls at
// 255.
ZQ_API ResultCode ModHTMLFileModSaveToUVltF(_ModuleS* module, _BufFileS* file);
