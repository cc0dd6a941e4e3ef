// Byte media: a file, a partition, a serializer, a pair of callbacks or memory behind one interface, so that
// what reads or writes a format is written once. A medium borrows what it stands on.
#pragma once

#include <type_traits>

#include "environment/files/bytes.h"
#include "zqkrnl/file.h"
#include "zqkrnl/filepart.h"
#include "zqkrnl/kxfileserializer.h"

class ByteMedium {
 public:
  // Both move all of the bytes and return 0, or else kNotFound (reading), kDestinationFull (writing) or a
  // code of what lies below.
  virtual ResultCode Read(void* buffer, uint32_t size) = 0;
  virtual ResultCode Write(const void* data, uint32_t size) = 0;

  // These two move a number, or a record without gaps, as its little-endian bytes.
  template <class Value>
  requires std::has_unique_object_representations_v<Value> ResultCode ReadValue(Value& value) {
    return Read(&value, sizeof value);
  }
  template <class Value>
  requires std::has_unique_object_representations_v<Value> ResultCode WriteValue(const Value& value) {
    return Write(&value, sizeof value);
  }

  // These callbacks take a ByteMedium* as their user value, so that a KXFileSerializerGen works over any
  // medium.
  static ResultCode ReadCallback(void* medium, void* buffer, uint32_t size) {
    return static_cast<ByteMedium*>(medium)->Read(buffer, size);
  }
  static ResultCode WriteCallback(void* medium, const void* data, uint32_t size) {
    return static_cast<ByteMedium*>(medium)->Write(data, size);
  }

 protected:
  ~ByteMedium() = default;
};

// A medium over a handle and the two functions that move its bytes.
template <class Handle, auto kRead, auto kWrite>
class HandleMedium final : public ByteMedium {
 public:
  explicit HandleMedium(Handle* handle) : handle_(handle) {}
  ResultCode Read(void* buffer, uint32_t size) override { return kRead(handle_, buffer, size); }
  ResultCode Write(const void* data, uint32_t size) override { return kWrite(handle_, data, size); }

 private:
  Handle* handle_;
};
using FileMedium = HandleMedium<_BufFileS, FileReadNByteF, FileWriteNByteF>;
// Goes past the file's buffer and compression, as headers and trailers must.
using DirectFileMedium = HandleMedium<_BufFileS, FileReadNUncompressedByteF, FileWriteNUncompressedByteF>;
using PartitionMedium = HandleMedium<_PartitionS, FileReadNByteFromPartitionF, FileWriteNByteFromPartitionF>;

// A medium over a serializer. One that is in error returns 0 without moving anything; the medium returns a
// failure then.
class SerializerMedium final : public ByteMedium {
 public:
  explicit SerializerMedium(KXFileSerializer& serializer) : serializer_(serializer) {}
  ResultCode Read(void* buffer, uint32_t size) override {
    return serializer_.IsInErrorB() ? kNotFound : serializer_.ReadF(buffer, size);
  }
  ResultCode Write(const void* data, uint32_t size) override {
    return serializer_.IsInErrorB() ? kDestinationFull : serializer_.WriteF(data, size);
  }

 private:
  KXFileSerializer& serializer_;
};

// A medium over a pair of callbacks. Where one is null, its direction returns kNotSupported.
class CallbackMedium final : public ByteMedium {
 public:
  CallbackMedium(FileReadFunc read, FileWriteFunc write, void* user)
      : read_(read), write_(write), user_(user) {}
  ResultCode Read(void* buffer, uint32_t size) override {
    return read_ ? read_(user_, buffer, size) : kNotSupported;
  }
  ResultCode Write(const void* data, uint32_t size) override {
    return write_ ? write_(user_, data, size) : kNotSupported;
  }

 private:
  FileReadFunc read_;
  FileWriteFunc write_;
  void* user_;
};

// Memory with one position, which both reading and writing move; what does not fit moves nothing.
class MemoryMedium final : public ByteMedium {
 public:
  MemoryMedium(void* memory, size_t size) : rest_(static_cast<uint8_t*>(memory), size) {}
  ResultCode Read(void* buffer, uint32_t size) override {
    if (size > rest_.size()) return kNotFound;
    CopyBytes(buffer, Take(size), size);
    return kSuccess;
  }
  ResultCode Write(const void* data, uint32_t size) override {
    if (size > rest_.size()) return kDestinationFull;
    CopyBytes(Take(size), data, size);
    return kSuccess;
  }
  size_t left() const { return rest_.size(); }

 private:
  uint8_t* Take(size_t size) {
    rest_ = rest_.subspan(size);
    return rest_.data() - size;
  }

  ByteRoom rest_;
};
