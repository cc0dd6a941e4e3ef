// Tells on stderr what a box or an error window would have shown, for a process that nobody watches.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace platform {

#pragma GCC visibility push(hidden)

// Writes title, texts and answer (IDOK ...; 0: it asks nothing) to stderr, in UTF-8. Null and empty texts are
// left out. Needs no memory: the text may say that there is none left.
void TellUnseen(const char16_t* title, std::initializer_list<const char16_t*> texts, int32_t answer);

#pragma GCC visibility pop

}  // namespace platform
