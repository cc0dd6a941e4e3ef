// What the set-up tool says to whoever runs it, and asks.
#include "console.h"

#include <termios.h>
#include <unistd.h>

#include <cstdio>
#include <iostream>

bool Refuse(const std::string& subject, const std::string& reason) {
  std::fprintf(stderr, "%s %s\n", subject.c_str(), reason.c_str());
  return false;
}

std::u16string AskForSecret(const std::string& what) {
  termios shown;
  const bool is_typed = tcgetattr(STDIN_FILENO, &shown) == 0;
  if (is_typed) {
    std::fprintf(stderr, "%s: ", what.c_str());
    termios hidden = shown;
    hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
  }
  std::string line;
  std::getline(std::cin, line);
  if (is_typed) {
    tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
    std::fputs("\n", stderr);
  }
  return Utf16(line);
}
