// HTML escapes and XML tag names.
#pragma once

#include "zqkrnl/base.h"

// ---- HTML. Writers with a null output only answer the length, so a first call tells the room needed.

// The entity of a character, or the buffer (2 characters) with the character itself.
ZQ_API const char16_t* StrCnvChrToHtmlPsz(char16_t character, char16_t* buffer);
// The character of the entity ("&eacute;", "&#233;") at the start of a text; 0 when there is none.
ZQ_API char16_t StrCnvHtmlToChrC(const char16_t* text);
// Answers the length without the terminator.
ZQ_API uint32_t StrCnvStrToHtmlU(const char16_t* text, char16_t* output);
// The same; may leave the characters above 127 as they are.
ZQ_API uint32_t StrExCnvStrToHtmlU(const char16_t* text, char16_t* output, bool keep_non_ascii);

// "<first name last>", each part may be null but the name. No terminator is written.
ZQ_API uint32_t StrCreateHtmlTagU(const char16_t* first, const char16_t* name, const char16_t* last,
                                  bool closing, char16_t* output, bool line_break);
// A value between two equal tags: "<B>42<B>". No terminator is written.
ZQ_API uint32_t StrCreateHtmlNumValInTagU(int32_t value, const char16_t* first, const char16_t* name,
                                          const char16_t* last, char16_t* output);

// ---- XML

// Removes in place what no XML name may hold; answers the new length. Two names of one operation.
ZQ_API uint32_t StrRemoveIllegalXMLNameCharV(char16_t* text);
ZQ_API uint32_t StrRemoveIllegalXMLNameWCharV(char16_t* text);

// A name that is no tag name, such as "ns:a$b", becomes "ns:_.1a.b". A long one is cut; answers the output.
ZQ_API char16_t* StrEncodeXmlTagPsz(const char16_t* name, char16_t* output, uint32_t size);
// How much longer the tag name is.
ZQ_API uint32_t StrGetXmlTagEncodingSizeU(const char16_t* name);
// The name of a tag, which may be converted in place. 0, or kDestinationFull when it does not fit.
ZQ_API ResultCode StrDecodeXmlTagF(const char16_t* tag, char16_t* output, uint32_t size);
