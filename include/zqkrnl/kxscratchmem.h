// Scratch memory: copies of texts and bytes in chunks of one size, which are all given up at once.
#pragma once

#include "zqkrnl/base.h"

// The Add functions return the copy, which stays until the reset. They return null when it is larger than a
// chunk, and without memory.
class ZQ_CLASS KXScratchMem {
 public:
  explicit KXScratchMem(uint32_t chunk_size) : chunk_size_(chunk_size) {}
  virtual ~KXScratchMem();
  KXScratchMem(const KXScratchMem&) = delete;
  KXScratchMem& operator=(const KXScratchMem&) = delete;

  virtual void* AddMemP(const void* data, uint32_t size);  // at any address
  virtual char16_t* AddStrPsz(const char16_t* text);
  virtual char16_t* AddStrPsz(const char16_t* text, uint32_t count);  // adds no terminator
  virtual void ResetV();                                              // the chunks are used again

 private:
  struct Chunk;
  bool MoveToNextChunk();
  char16_t* AddCharacters(const char16_t* text, uint64_t count);

  uint32_t chunk_size_;
  Chunk* first_ = nullptr;
  Chunk* current_ = nullptr;
  uint32_t used_ = 0;
};
