// A growable text, handed on as its buffer or as a copy in a kernel block.
#pragma once

#include "zqkrnl/base.h"

// Thrown as a pointer to a new object, which the catching code deletes.
class ZQ_CLASS StringBuilderException {
 public:
  explicit StringBuilderException(const char16_t* text) : message(text) {}

  const char16_t* message;  // "Capacity too large" or "Out of memory"
};

// Holds at most 0x3FFFFFFF characters. Growing throws; the builder then keeps its text.
class ZQ_CLASS StringBuilder {
 public:
  StringBuilder();
  explicit StringBuilder(unsigned int capacity);
  StringBuilder(unsigned int capacity, const char16_t* text);
  StringBuilder(unsigned int capacity, const char16_t* text, unsigned int length);
  StringBuilder(const StringBuilder& other);
  virtual ~StringBuilder();
  StringBuilder& operator=(const StringBuilder& other);  // takes over the other's capacity, too

  // The text may be a part of the builder's own.
  void Append(const char16_t* text, unsigned int count);
  void Append(const char16_t* text);
  void Append(const StringBuilder& other);
  void AppendLine(const char16_t* text);  // with CR LF
  StringBuilder& operator+=(const char16_t* text);
  StringBuilder& operator+=(const StringBuilder& other);

  unsigned int GetLength() const;
  unsigned int GetCapacity() const;
  char16_t* GetBuffer() const;  // terminated; valid until the next change

  void Empty();                    // keeps the capacity
  void Trim(unsigned int length);  // cuts a longer text

  // Returns the text in a new kernel block, which the caller frees, or null without memory.
  char16_t* AllocText(bool terminated) const;
  void FillBuf(char16_t* destination, bool terminated) const;

 private:
  void Init(unsigned int capacity, const char16_t* text, unsigned int length);
  char16_t* EnsureCapacity(uint64_t needed);

  uint32_t capacity_;
  uint32_t length_;
  char16_t* buffer_;  // a kernel block of capacity + 1 characters
};
