// Scratch memory: copies in chunks that are given back together (zqkrnl/kxscratchmem.h).
#include <cstring>
#include <utility>

#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "zqkrnl/kxscratchmem.h"
#include "zqkrnl/mem.h"

// The data of a chunk follows this record.
struct KXScratchMem::Chunk {
  // The list ends where this is null. No line here sets it in a new chunk, so the code relies on
  // MemAllocP for zeroed memory.
  Chunk* next;
};

KXScratchMem::~KXScratchMem() {
  while (first_) Expect(MemFreeF(std::exchange(first_, first_->next)), Place(Module::KXScratchMem, 1));
}

// After ResetV the linked chunks are used again; memory is taken only at the end of the list. If
// that fails, current_ and used_ stay as they were.
bool KXScratchMem::MoveToNextChunk() {
  Chunk*& next = current_ ? current_->next : first_;
  if (!next) next = static_cast<Chunk*>(MemAllocP(sizeof(Chunk) + chunk_size_));
  if (!next) return false;
  current_ = next;
  used_ = 0;
  return true;
}

void* KXScratchMem::AddMemP(const void* data, uint32_t size) {
  // With chunks of 100 bytes and 90 used, 20 more go to the next chunk and the last 10 stay
  // unused.
  if (!current_ || uint64_t{used_} + size > chunk_size_) [[unlikely]] {
    if (size > chunk_size_ || !MoveToNextChunk()) return nullptr;
  }
  void* place = reinterpret_cast<char*>(current_ + 1) + used_;
  used_ += size;
  return data ? std::memcpy(place, data, size) : place;
}

char16_t* KXScratchMem::AddCharacters(const char16_t* text, uint64_t count) {
  if (!text || count * sizeof(char16_t) > chunk_size_) return nullptr;
  // An odd offset moves up by one, as from 5 to 6, to align the characters.
  used_ += used_ % alignof(char16_t);
  return static_cast<char16_t*>(AddMemP(text, count * sizeof(char16_t)));
}

char16_t* KXScratchMem::AddStrPsz(const char16_t* text) {
  return AddCharacters(text, TextOrEmpty(text).size() + 1);
}

char16_t* KXScratchMem::AddStrPsz(const char16_t* text, uint32_t count) { return AddCharacters(text, count); }

// Frees nothing, but later additions overwrite what was handed out before.
void KXScratchMem::ResetV() {
  current_ = first_;
  used_ = 0;
}
