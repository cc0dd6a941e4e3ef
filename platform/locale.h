// The user's locale: the few items that the kernel asks for, by the identifier of the calling thread.
#pragma once

#include "platform/base.h"

namespace platform {

// The calling thread's locale. It is asked for whenever a setting is read, so each thread keeps it in a word
// that one load reads.
#pragma GCC visibility push(hidden)
extern constinit thread_local uint32_t thread_locale
    __attribute__((tls_model("initial-exec")));  // 0: not asked yet
uint32_t AskHostLocale();
#pragma GCC visibility pop

// Returns the calling thread's locale. It comes from the desktop's settings, or from LC_ALL, LC_MONETARY or
// LANG.
inline uint32_t GetThreadLocale() { return thread_locale ? thread_locale : AskHostLocale(); }

enum LocaleItem : uint32_t {
  LOCALE_SCURRENCY,
  LOCALE_IDATE,  // "0" month first, "1" day first, "2" year first
  LOCALE_SDATE,
  LOCALE_STIME,
  LOCALE_SDECIMAL,
  LOCALE_SMONTHOUSANDSEP,
  kLocaleItems,
};

// Copies an item and returns the number of characters written, with the terminator. Returns 0 for an unknown
// locale, an item that it lacks and a value longer than the buffer, which then stays as it was.
int GetLocaleInfoW(uint32_t identifier, LocaleItem item, char16_t* buffer, int size);

}  // namespace platform
