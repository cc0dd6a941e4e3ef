// Streams of bytes over memory, over a buffered file and over a compressed image in memory. A stream either
// writes or reads for its whole life; its caller deletes it.
//
// Reads return kNotFound when the data ends first. In memory the wrong direction returns kBadParameter, a
// full buffer kDestinationFull, and one that cannot grow kOutOfMemory.
#pragma once

#include "zqkrnl/base.h"

struct _BufFileS;

class ZQ_CLASS KXStream {
 public:
  virtual ~KXStream();
  KXStream(const KXStream&) = delete;
  KXStream& operator=(const KXStream&) = delete;

  virtual ResultCode WriteF(const void* data, uint32_t size) = 0;
  virtual ResultCode ReadF(void* buffer, uint32_t size) = 0;
  virtual uint32_t GetSizeUl() = 0;
  virtual ResultCode SkipF(uint32_t size) = 0;
  virtual uint8_t* GetMemP();           // null unless the bytes lie in memory; good until the next write
  virtual uint32_t GetContentSizeUl();  // before compression
  // Returns a copy of that memory, with two zero bytes at its end, in a block that the caller frees, or null.
  // `size` may be null.
  virtual uint8_t* AllocMemP(uint32_t* size);

 protected:
  KXStream() = default;
};

// The memory of a stream. An owned buffer is a kernel block, which grows by doubling and is freed with the
// stream; a write stream makes it when none is given. A write stream over no buffer that is not owned only
// counts.
struct KXStreamMemory {
  uint8_t* bytes;
  uint32_t size;  // the capacity while writing
  uint32_t position;
  bool owned, writes;
};

class ZQ_CLASS KXStreamMem : public KXStream {
 public:
  KXStreamMem(void* buffer, uint32_t size, bool write, bool owned);
  ~KXStreamMem() override;

  ResultCode WriteF(const void* data, uint32_t size) override;
  ResultCode ReadF(void* buffer, uint32_t size) override;  // all or nothing
  uint32_t GetSizeUl() override;                           // while writing: the bytes so far
  ResultCode SkipF(uint32_t size) override;
  uint8_t* GetMemP() override;

 private:
  KXStreamMemory memory_;
};

// A stream over a buffered file, which holds: signature (UTF-16, no terminator) | u32 content size, if there
// is a size field | content.
class ZQ_CLASS KXStreamFile : public KXStream {
 public:
  // The signature may be null. It is not copied: it must outlive the stream.
  KXStreamFile(_BufFileS* file, const char16_t* signature, bool owns_file, bool size_field, bool write);
  // Finishes a written file; a failure of any write is an internal error here.
  ~KXStreamFile() override;

  ResultCode WriteF(const void* data, uint32_t size) override;
  ResultCode ReadF(void* buffer, uint32_t size) override;
  uint32_t GetSizeUl() override;  // of the content
  ResultCode SkipF(uint32_t size) override;

  ResultCode ReadHeaderF();  // kBadVersion for another signature
  ResultCode WriteHeaderF();

 private:
  _BufFileS* file_;
  uint32_t content_size_ = 0;
  const char16_t* signature_;
  bool owns_file_, size_field_, write_;
};

// A stream over a compressed image: 0xFE | u32 content size | blocks: u16 (length, bit 15 = stored), data.
class ZQ_CLASS KXStreamZipMem : public KXStream {
 public:
  KXStreamZipMem(void* image, uint32_t size, bool write, bool owned);
  ~KXStreamZipMem() override;

  ResultCode WriteF(const void* data, uint32_t size) override;  // after a failure it returns the same again
  ResultCode ReadF(void* buffer, uint32_t size) override;  // kAlreadyShown for a block that does not expand
  uint32_t GetSizeUl() override;                           // of the image; ends the pending block
  ResultCode SkipF(uint32_t size) override;
  uint8_t* GetMemP() override;  // ends the pending block; null when the image lacks something
  uint32_t GetContentSizeUl() override;

  // Returns why the stream cannot be used, or 0.
  ResultCode failure() const { return failure_; }

 private:
  ResultCode FlushBlock();
  ResultCode LoadBlock();

  KXStreamMemory image_;
  uint32_t content_size_ = 0;
  uint32_t index_ = 0, count_ = 0;  // in the block
  ResultCode failure_ = kSuccess;
  bool has_work_buffers_;
  uint8_t block_[16384];
};

// These functions make streams. They return null after a failure, whose code goes to `result` (which may be
// null): kOutOfMemory without memory. `allocate` asks for an owned buffer and needs `write`, no buffer and a
// size; else kBadParameter.

// Makes a stream over memory, and writes the signature, or reads and compares it. The code is kBadParameter
// when that fails.
ZQ_API KXStreamMem* StreamCreateMemStreamP(void* buffer, uint32_t size, const char16_t* signature, bool write,
                                           bool allocate, ResultCode* result);
ZQ_API KXStreamMem* StreamCreateAutoMemStreamP();  // writes into an owned buffer
// Makes a stream over a compressed image. The code is kBadParameter for what is no image, or too small for
// one.
ZQ_API KXStreamZipMem* StreamCreateZipMemStreamP(void* image, uint32_t size, bool write, bool allocate,
                                                 ResultCode* result);
// Opens a file and makes a stream over it. The mode is that of FileOpenFileExH: a created file is written, a
// compressed one has a size field. The result is the system's error when the file cannot be opened, else that
// of the header.
ZQ_API KXStreamFile* StreamCreateFileStreamP(const char16_t* path, const char16_t* signature, uint32_t mode,
                                             ResultCode* result);
