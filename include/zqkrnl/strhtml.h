// HTML escapes and XML tag names.
#pragma once

#include "zqkrnl/base.h"

// ---- HTML. Writers with a null output only return the length, so a first call tells the room needed.

// Returns the entity of a character, or the buffer (2 characters) with the character itself.
ZQ_API const char16_t* StrCnvChrToHtmlPsz(char16_t character, char16_t* buffer);
// Returns the character of the entity ("&eacute;", "&#233;") at the start of a text, or 0 when there is none.
ZQ_API char16_t StrCnvHtmlToChrC(const char16_t* text);
// Writes a text with entities. Returns the length without the terminator.
ZQ_API uint32_t StrCnvStrToHtmlU(const char16_t* text, char16_t* output);
// Does the same, and may leave the characters above 127 as they are.
ZQ_API uint32_t StrExCnvStrToHtmlU(const char16_t* text, char16_t* output, bool keep_non_ascii);

// Writes "<first name last>", in which each part but the name may be null. No terminator is written.
ZQ_API uint32_t StrCreateHtmlTagU(const char16_t* first, const char16_t* name, const char16_t* last,
                                  bool closing, char16_t* output, bool line_break);
// Writes a value between two equal tags: "<B>42<B>". No terminator is written.
ZQ_API uint32_t StrCreateHtmlNumValInTagU(int32_t value, const char16_t* first, const char16_t* name,
                                          const char16_t* last, char16_t* output);

// ---- XML

// Both remove in place what no XML name may hold, and return the new length.
ZQ_API uint32_t StrRemoveIllegalXMLNameCharV(char16_t* text);
ZQ_API uint32_t StrRemoveIllegalXMLNameWCharV(char16_t* text);

// Makes a tag name, and returns the output. A name that is none, such as "ns:a$b", becomes "ns:_.1a.b". A
// long one is cut.
ZQ_API char16_t* StrEncodeXmlTagPsz(const char16_t* name, char16_t* output, uint32_t size);
// Returns how much longer the tag name is.
ZQ_API uint32_t StrGetXmlTagEncodingSizeU(const char16_t* name);
// Gives back the name of a tag, which may be converted in place. Returns 0, or kDestinationFull when it does
// not fit.
ZQ_API ResultCode StrDecodeXmlTagF(const char16_t* tag, char16_t* output, uint32_t size);
