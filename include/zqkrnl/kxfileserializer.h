// Serializers: numbers, bytes and texts as a little-endian record, over a file descriptor, memory, a stream
// or callbacks. A serializer is used in one direction.
//
// The first failure is returned and sets the error flag. From then on every call does nothing and returns 0:
// write or read a whole record, then ask IsInErrorB.
#pragma once

#include "zqkrnl/base.h"

class KXStream;

// The encoding of texts, and whether zero bytes bring numbers and UTF-16 texts to a multiple of their size,
// counted from the serializer's start. With any other encoding texts are left out.
enum FileSerializerModeE : uint32_t {
  kSerializeDefault = 0,  // UTF-16
  kSerializeAnsi = 1,
  kSerializeUtf8 = 2,
  kSerializeUtf16 = 3,
  kSerializeAligned = 0x10,
  kSerializeAlignedAnsi = 0x11,
  kSerializeAlignedUtf8 = 0x12,
  kSerializeAlignedUtf16 = 0x13,
};

// How the length of a text is known. A stored length counts characters; for UTF-8, bytes.
enum FileStringOptE : uint32_t {
  kStringLength32 = 0,
  kStringLength16 = 1,
  kStringFixed = 2,            // no length: reading takes exactly the maximum and adds no terminator
  kStringFixedTerminated = 3,  // only for reading: exactly the maximum - 1, and a terminator
};

class ZQ_CLASS KXFileSerializer {
 public:
  // Conversions of texts that fit the scratch size need no allocation.
  KXFileSerializer(FileSerializerModeE mode, uint32_t scratch_size);
  virtual ~KXFileSerializer();
  KXFileSerializer(const KXFileSerializer&) = delete;
  KXFileSerializer& operator=(const KXFileSerializer&) = delete;

 protected:
  // Reads a text into `*text`, or into a new block when that is null.
  virtual ResultCode ReadStringf(char16_t** text, uint32_t maximum, FileStringOptE form);

 public:
  // These read from the medium and write to it: all of the bytes, or they return a failure.
  virtual ResultCode ReadImplF(void* buffer, uint32_t size) = 0;
  virtual ResultCode WriteImplF(const void* data, uint32_t size) = 0;

  virtual bool IsInErrorB() const;
  virtual void ResetErrorV();
  virtual FileSerializerModeE GetModeE() const;

  // Writes a text. The length may be kToTerminator unless the form is fixed. Returns kOverflow when it does
  // not fit its field.
  virtual ResultCode WriteF(const char16_t* text, uint32_t length, FileStringOptE form);
  virtual ResultCode WriteF(const char16_t* text);
  // `long` and `unsigned long` take 4 bytes, and return kOverflow for a value that needs more. `int64_t` and
  // `size_t` are such types, so pass 64 bits as `long long`.
  virtual ResultCode WriteF(double value);
  virtual ResultCode WriteF(float value);
  virtual ResultCode WriteF(unsigned long long value);
  virtual ResultCode WriteF(long long value);
  virtual ResultCode WriteF(unsigned long value);
  virtual ResultCode WriteF(long value);
  virtual ResultCode WriteF(unsigned int value);
  virtual ResultCode WriteF(int value);
  virtual ResultCode WriteF(unsigned short value);
  virtual ResultCode WriteF(short value);
  virtual ResultCode WriteF(unsigned char value);
  virtual ResultCode WriteF(const void* data, uint32_t size);

  // The maximum of a text counts the terminator; a text that is not shorter returns kOverflow. The first two
  // give a new block that the caller frees. A failure leaves null, or an empty text in the buffer.
  virtual ResultCode ReadF(char16_t** text, uint32_t maximum, FileStringOptE form);
  virtual ResultCode ReadF(char16_t** text, uint32_t maximum);
  virtual ResultCode ReadF(char16_t* buffer, uint32_t maximum, FileStringOptE form);
  virtual ResultCode ReadF(char16_t* buffer, uint32_t maximum);
  virtual ResultCode ReadF(double* value);
  virtual ResultCode ReadF(float* value);
  virtual ResultCode ReadF(unsigned long long* value);
  virtual ResultCode ReadF(long long* value);
  virtual ResultCode ReadF(unsigned long* value);
  virtual ResultCode ReadF(long* value);
  virtual ResultCode ReadF(unsigned int* value);
  virtual ResultCode ReadF(int* value);
  virtual ResultCode ReadF(unsigned short* value);
  virtual ResultCode ReadF(short* value);
  virtual ResultCode ReadF(unsigned char* value);
  virtual ResultCode ReadF(void* buffer, uint32_t size);

  // Writes or skips zero bytes up to a multiple of `alignment`. Does nothing unless the mode is aligned.
  virtual ResultCode AlignF(uint32_t alignment, bool reading);

  // These do the same, and report a failure as an internal error at `place`.
  void WriteV(const char16_t* text, uint32_t length, FileStringOptE form, uint32_t place);
  void WriteV(const char16_t* text, uint32_t place);
  void WriteV(double value, uint32_t place);
  void WriteV(float value, uint32_t place);
  void WriteV(unsigned long long value, uint32_t place);
  void WriteV(long long value, uint32_t place);
  void WriteV(unsigned long value, uint32_t place);
  void WriteV(long value, uint32_t place);
  void WriteV(unsigned int value, uint32_t place);
  void WriteV(int value, uint32_t place);
  void WriteV(unsigned short value, uint32_t place);
  void WriteV(short value, uint32_t place);
  void WriteV(unsigned char value, uint32_t place);
  void WriteV(const void* data, uint32_t size, uint32_t place);
  void ReadV(char16_t** text, uint32_t maximum, FileStringOptE form, uint32_t place);
  void ReadV(char16_t** text, uint32_t maximum, uint32_t place);
  void ReadV(double* value, uint32_t place);
  void ReadV(float* value, uint32_t place);
  void ReadV(unsigned long long* value, uint32_t place);
  void ReadV(long long* value, uint32_t place);
  void ReadV(unsigned long* value, uint32_t place);
  void ReadV(long* value, uint32_t place);
  void ReadV(unsigned int* value, uint32_t place);
  void ReadV(int* value, uint32_t place);
  void ReadV(unsigned short* value, uint32_t place);
  void ReadV(short* value, uint32_t place);
  void ReadV(unsigned char* value, uint32_t place);
  void ReadV(void* buffer, uint32_t size, uint32_t place);

 private:
  struct Steps;

  bool error_ = false;
  bool aligned_;
  uint32_t encoding_;
  char* scratch_ = nullptr;
  uint32_t scratch_size_ = 0;
  uint32_t position_ = 0;
};

// Works on a descriptor of the run-time library, which stays the caller's. Returns kNotFound for a short
// read, kDestinationFull for a short write.
class ZQ_CLASS KXFileSerializerStdFile : public KXFileSerializer {
 public:
  KXFileSerializerStdFile(int descriptor, FileSerializerModeE mode, uint32_t scratch_size);
  ResultCode ReadImplF(void* buffer, uint32_t size) override;
  ResultCode WriteImplF(const void* data, uint32_t size) override;

 private:
  int descriptor_;
};

// Reads from memory (kNotFound at its end) or writes to a stream; both are borrowed. The other direction
// returns kNotSupported.
class ZQ_CLASS KXFileSerializerMem : public KXFileSerializer {
 public:
  KXFileSerializerMem(const void* data, uint32_t size, FileSerializerModeE mode, uint32_t scratch_size);
  KXFileSerializerMem(KXStream* stream, FileSerializerModeE mode, uint32_t scratch_size);
  ResultCode ReadImplF(void* buffer, uint32_t size) override;
  ResultCode WriteImplF(const void* data, uint32_t size) override;

 private:
  const uint8_t* data_ = nullptr;
  uint32_t left_ = 0;
  KXStream* stream_ = nullptr;
};

// Each moves all of the bytes and returns 0, or a failure.
using FileReadFunc = ResultCode (*)(void* user, void* buffer, uint32_t size);
using FileWriteFunc = ResultCode (*)(void* user, const void* data, uint32_t size);

// Works through callbacks. A direction whose callback is null returns kNotSupported.
class ZQ_CLASS KXFileSerializerGen : public KXFileSerializer {
 public:
  KXFileSerializerGen(FileReadFunc read, FileWriteFunc write, void* user, FileSerializerModeE mode,
                      uint32_t scratch_size);
  ResultCode ReadImplF(void* buffer, uint32_t size) override;
  ResultCode WriteImplF(const void* data, uint32_t size) override;

 private:
  FileWriteFunc write_;
  FileReadFunc read_;
  void* user_;
};
