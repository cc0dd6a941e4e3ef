// Paths in drive form, taken apart and put together. None is ever cut, for a cut path names another file:
// what would be too long comes out empty. Relative and absolute forms: zqkrnl/wutpath.h.
#pragma once

#include <string>
#include <string_view>

#include "zqkrnl/base.h"

inline bool IsPathSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

// For "C:\a\f.txt" these return "C:\a\" and "f.txt"; together they are the path again.
std::u16string_view FolderOf(std::u16string_view path);
std::u16string_view FileNameOf(std::u16string_view path);
// Returns the extension with its point, such as ".txt", or an empty text when the file's name has none.
std::u16string_view ExtensionOf(std::u16string_view path);

// Returns the folder with exactly one "\" at its end, followed by the name. An empty folder adds nothing.
std::u16string JoinPath(std::u16string_view folder, std::u16string_view name);
inline std::u16string WithOneSeparator(std::u16string_view folder) { return JoinPath(folder, {}); }

// Copies the whole path, or else leaves an empty text and returns false.
bool CopyPath(char16_t* output, size_t size, std::u16string_view path);
template <size_t N>
bool CopyPath(char16_t (&output)[N], std::u16string_view path) {
  return CopyPath(output, N, path);
}
