// Serializers. Everything goes through the two functions for blocks of bytes, which keep the position and the
// error flag.
#include <algorithm>
#include <bit>
#include <climits>
#include <utility>

#include "environment/files/byte_medium.h"
#include "foundation/errors/internal_error.h"
#include "foundation/text/fixed_text.h"
#include "foundation/text/text_block.h"
#include "platform/runtime_files.h"
#include "zqkrnl/kxfileserializer.h"
#include "zqkrnl/kxstream.h"
#include "zqkrnl/strcnv.h"

// Writes and reads numbers, UTF-16 texts and raw bytes in binary form on a file descriptor, memory
// or callbacks. The typed overloads hand a value to Steps, which encodes it and calls back the
// byte overloads; these reach the medium through the WriteImplF and ReadImplF of the derived
// class. After a failure further calls do nothing and return kSuccess until ResetErrorV, so a run
// of calls can be checked once with IsInErrorB. No types stand in the data: the reader must repeat
// the writer's calls in the same order and mode. UTF-16 units go out as they lie in memory, hence
// the demand for little-endian.
static_assert(std::endian::native == std::endian::little);

// Works on the private state of the serializer and has none of its own, so the public functions
// make one on the spot.
struct KXFileSerializer::Steps {
  KXFileSerializer& serializer;

  // Bytes for one conversion: the scratch buffer when they fit.
  class ConversionRoom {
   public:
    // is_temporary_ is declared before bytes_ and so is set first, which the choice of bytes_
    // depends on. Two rooms alive at once could share the scratch buffer, so a conversion uses one
    // at a time.
    ConversionRoom(const KXFileSerializer& owner, uint32_t size)
        : is_temporary_(!owner.scratch_ || size > owner.scratch_size_),
          bytes_(is_temporary_ ? static_cast<char*>(MemAllocP(size)) : owner.scratch_) {}
    ~ConversionRoom() {
      if (is_temporary_) MemFreeF(bytes_);
    }
    ConversionRoom(const ConversionRoom&) = delete;
    char* bytes() const { return bytes_; }  // null without memory

   private:
    bool is_temporary_;
    char* bytes_;
  };

  // Failures found before a byte moves, such as a text that is too long, reach the error flag only
  // through here. Those of the byte functions may pass twice, which changes nothing.
  ResultCode Note(ResultCode result) const {
    if (result != kSuccess) serializer.error_ = true;
    return result;
  }
  // In a mode beyond these encodings, texts are passed over with kSuccess in both directions,
  // while numbers and bytes still go through.
  bool KnowsEncoding() const { return serializer.encoding_ <= kSerializeUtf16; }

  // ---- Numbers

  // Returns how many bytes must be filled before a value of this alignment, which is a power of two.
  uint32_t FillBefore(uint32_t alignment) const {
    // The negated position, masked, is the distance to the next multiple: at position 5 with
    // alignment 4 it is -5 & 3 = 3, which leads to 8.
    return serializer.aligned_ ? -serializer.position_ & (alignment - 1) : 0;
  }

  // A number with room for the fill bytes before it: they go to the medium in one piece.
  template <class Stored>
  struct Filled {
    // The number lies in the second half. The fill is at most one byte less than the number's
    // size, so it fits in the zeroed first half: a 4-byte number after 3 fill bytes starts the
    // piece at bytes + 1.
    uint8_t bytes[2 * sizeof(Stored)] = {};
    uint8_t* number() { return bytes + sizeof(Stored); }
  };

  template <class Stored, class Value>
  ResultCode WriteNumber(Value value) const {
    const auto stored = static_cast<Stored>(value);
    if constexpr (sizeof(Stored) < sizeof(Value)) {
      // This also catches 16-bit text lengths that grow in conversion: 30000 characters of 3 bytes
      // each pass the check in WriteText, but their 90000 bytes do not fit here. After an earlier
      // error the check is left out, so that the call returns kSuccess like the others.
      if (stored != value && !serializer.error_) return Note(kOverflow);
    }
    const uint32_t fill = FillBefore(sizeof stored);
    Filled<Stored> piece;
    StoreLittleEndian(piece.number(), stored);
    return serializer.WriteF(piece.number() - fill, fill + sizeof stored);
  }

  template <class Stored, class Value>
  ResultCode ReadNumber(Value* value) const {
    const uint32_t fill = FillBefore(sizeof(Stored));
    Filled<Stored> piece;
    const ResultCode result = serializer.ReadF(piece.number() - fill, fill + sizeof(Stored));
    // The caller's value stays untouched after a failure, now or earlier. The fill bytes are read
    // along with the number and not looked at.
    if (!serializer.error_) *value = LoadLittleEndian<Stored>(piece.number());
    return result;
  }

  // ---- Writing texts

  ResultCode WriteLength(uint32_t length, FileStringOptE form) const {
    // A fixed text has no length in the data; the reader has to know it.
    if (form == kStringFixed) return kSuccess;
    return form == kStringLength16 ? WriteNumber<uint16_t>(length) : WriteNumber<uint32_t>(length);
  }

  ResultCode WriteUtf16(const char16_t* text, uint32_t length, FileStringOptE form) const {
    if (ResultCode result = WriteLength(length, form)) return result;
    // Only a fixed text can need this in an aligned mode: after an aligned length of 2 or 4 bytes
    // the position is already even.
    if (ResultCode result = FillBefore(2) ? serializer.AlignF(2, false) : kSuccess) return result;
    return serializer.WriteF(static_cast<const void*>(text), length * 2);
  }

  ResultCode WriteConverted(const char16_t* text, uint32_t length, FileStringOptE form) const {
    const bool is_utf8 = serializer.encoding_ == kSerializeUtf8;
    if (length == 0) return WriteLength(0, form);
    // The length that goes before the text counts bytes, not characters: "é" is one unit, but is
    // written with length 2 in UTF-8. In ANSI each unit counts as one byte. A text that cannot be
    // measured is refused before anything is written.
    const uint32_t size = is_utf8 ? StrGetUTF16ToUTF8SizeU(text, length) : length;
    if (size == kNotConverted) return kBadParameter;
    if (ResultCode result = WriteLength(size, form)) return result;
    const ConversionRoom room(serializer, size);
    if (!room.bytes()) return kOutOfMemory;
    if (is_utf8) {
      StrCnvUTF16ToUTF8U(text, length, room.bytes());
    } else {
      StrCnvUnicodeToAnsiF(text, length, room.bytes());
    }
    return serializer.WriteF(room.bytes(), size);
  }

  ResultCode WriteText(const char16_t* text, uint32_t given_length, FileStringOptE form) const {
    // A null text passes only with length 0. The form with a fixed, terminated length exists for
    // reading alone.
    if ((!text && given_length != 0) || form > kStringFixed) return kBadParameter;
    // Without a length in the data, a length found by looking for the terminator would be lost to
    // the reader.
    if (given_length == kToTerminator && form == kStringFixed) return kBadParameter;
    const size_t length = ViewOf(text, given_length).size();
    // The bound of INT32_MAX also keeps length * 2 in WriteUtf16 within 32 bits.
    if (length > (form == kStringLength16 ? UINT16_MAX : INT32_MAX)) return kOverflow;
    if (!KnowsEncoding()) return kSuccess;
    const bool converts = serializer.encoding_ == kSerializeAnsi || serializer.encoding_ == kSerializeUtf8;
    return converts ? WriteConverted(text, length, form) : WriteUtf16(text, length, form);
  }

  // ---- Reading texts

  static bool ProvideText(char16_t*& text, uint32_t length) {
    // A buffer of the caller is kept; memory is taken only for a null text. ReadText and
    // ReadUtf8Bytes write a terminator at text[length], so NewText must leave room for it.
    if (!text) text = NewText(uint64_t{length});
    return text;
  }

  ResultCode ReadUtf16(char16_t* text, uint32_t length) const {
    if (ResultCode result = FillBefore(2) ? serializer.AlignF(2, true) : kSuccess) return result;
    return serializer.ReadF(static_cast<void*>(text), length * 2);
  }

  ResultCode ReadAnsi(char16_t* text, uint32_t length) const {
    if (length == 0) return kSuccess;
    const ConversionRoom room(serializer, length);
    if (!room.bytes()) return kOutOfMemory;
    const ResultCode result = serializer.ReadF(room.bytes(), length);
    if (result == kSuccess) StrCnvAnsiToUnicodeV(room.bytes(), length, text);
    return result;
  }

  // Reads that many units of a UTF-8 text. Nothing tells how many bytes they take, so it goes character by
  // character.
  ResultCode ReadUtf8Units(char16_t* text, uint32_t length) const {
    for (uint32_t done = 0; done < length;) {
      char bytes[4];
      if (ResultCode result = serializer.ReadF(bytes, 1)) return result;
      // The leading one bits of the first byte give the length of the sequence: 0xE2 is 11100010,
      // so 3 bytes, of which 2 are still to be read. No leading one means a character of a single
      // byte.
      const uint32_t size = std::countl_one(static_cast<uint8_t>(bytes[0]));
      if (size == 0) {
        text[done++] = bytes[0];
        continue;
      }
      // A single leading one marks a byte from the middle of a sequence, which cannot start one.
      if (size == 1 || size > sizeof bytes) return kOverflow;
      if (ResultCode result = serializer.ReadF(bytes + 1, size - 1)) return result;
      if (!std::all_of(bytes + 1, bytes + size, [](char byte) { return (byte & 0xC0) == 0x80; }))
        return kOverflow;
      char16_t units[sizeof bytes];
      const uint32_t count = StrCnvUTF8ToUTF16U(bytes, size, units);
      // A sequence of 4 bytes makes two units. With room for just one left, the text is refused
      // rather than cut between them.
      if (count > length - done) return kOverflow;
      std::copy_n(units, count, text + done);
      done += count;
    }
    return kSuccess;
  }

  ResultCode ReadUtf8Bytes(char16_t*& text, uint32_t size, uint32_t maximum) const {
    // The maximum counts the terminator, and a unit takes at most 3 bytes in UTF-8, so a maximum
    // of 11 allows 30 bytes. Longer data is refused before memory is taken for it. Zero is tested
    // first because maximum - 1 would wrap.
    if (maximum == 0 || size > 3 * uint64_t{maximum - 1} || size > INT32_MAX) return kOverflow;
    const ConversionRoom room(serializer, size);
    if (!room.bytes()) return kOutOfMemory;
    if (ResultCode result = serializer.ReadF(room.bytes(), size)) return result;
    // The first conversion only measures, so that the length is checked and the text provided
    // before the second one writes.
    const uint32_t length = StrCnvUTF8ToUTF16U(room.bytes(), size, nullptr);
    if (length >= maximum) return kOverflow;
    if (!ProvideText(text, length)) return kOutOfMemory;
    StrCnvUTF8ToUTF16U(room.bytes(), size, text);
    text[length] = 0;
    return kSuccess;
  }

  // The fixed forms take the length from the caller's maximum: kStringFixed fills the whole
  // buffer, while kStringFixedTerminated leaves the last unit for the terminator and so needs a
  // maximum above 0.
  ResultCode ReadLength(uint32_t& length, uint32_t maximum, FileStringOptE form) const {
    switch (form) {
      case kStringLength32:
        return ReadNumber<uint32_t>(&length);
      case kStringLength16:
        return ReadNumber<uint16_t>(&length);
      case kStringFixed:
        length = maximum;
        return kSuccess;
      case kStringFixedTerminated:
        length = maximum - 1;
        return maximum > 0 ? kSuccess : kBadParameter;
    }
    return kBadParameter;
  }

  ResultCode ReadText(char16_t*& text, uint32_t maximum, FileStringOptE form) const {
    const uint32_t encoding = serializer.encoding_;
    uint32_t length = 0;
    if (ResultCode result = ReadLength(length, maximum, form)) return result;
    // Here the length read counts bytes. In the fixed forms it counts units, which ReadUtf8Units
    // handles below.
    if (encoding == kSerializeUtf8 && form < kStringFixed) return ReadUtf8Bytes(text, length, maximum);
    // A length equal to the maximum is fine only for kStringFixed, which gets no terminator. For
    // the others the terminator would fall behind the buffer.
    if ((form != kStringFixed && length >= maximum) || length > INT32_MAX) return kOverflow;
    if (!ProvideText(text, length)) return kOutOfMemory;
    if (form != kStringFixed) text[length] = 0;
    if (encoding == kSerializeUtf8) return ReadUtf8Units(text, length);
    return encoding == kSerializeAnsi ? ReadAnsi(text, length) : ReadUtf16(text, length);
  }
};

KXFileSerializer::KXFileSerializer(FileSerializerModeE mode, uint32_t scratch_size)
    : aligned_(mode & kSerializeAligned), encoding_(mode & ~kSerializeAligned) {
  // UTF-16 texts are not converted and need no scratch buffer.
  if (scratch_size == 0 || (encoding_ != kSerializeAnsi && encoding_ != kSerializeUtf8)) return;
  scratch_ = static_cast<char*>(MemAllocP(scratch_size));
  // Failing to get the buffer is no error: ConversionRoom then takes memory for each conversion.
  if (scratch_) scratch_size_ = scratch_size;
}

KXFileSerializer::~KXFileSerializer() {
  if (scratch_) MemFreeF(scratch_);
}

bool KXFileSerializer::IsInErrorB() const { return error_; }

void KXFileSerializer::ResetErrorV() { error_ = false; }

FileSerializerModeE KXFileSerializer::GetModeE() const {
  return static_cast<FileSerializerModeE>(aligned_ ? encoding_ | kSerializeAligned : encoding_);
}

// ---- Bytes

ResultCode KXFileSerializer::WriteF(const void* data, uint32_t size) {
  if (error_) return kSuccess;
  const ResultCode result = Steps{*this}.Note(WriteImplF(data, size));
  // Only blocks that went through whole are counted. FillBefore works from this position, so
  // reader and writer find the same fill bytes.
  if (result == kSuccess) position_ += size;
  return result;
}

ResultCode KXFileSerializer::ReadF(void* buffer, uint32_t size) {
  if (error_) return kSuccess;
  const ResultCode result = Steps{*this}.Note(ReadImplF(buffer, size));
  if (result == kSuccess) position_ += size;
  return result;
}

// The alignment must be a power of two. Outside the aligned mode nothing is moved.
ResultCode KXFileSerializer::AlignF(uint32_t alignment, bool reading) {
  if (alignment < 2) return kSuccess;
  uint8_t fill[8] = {};
  // The fill goes in pieces of up to 8 bytes: at position 4 with alignment 32 there are 28, moved
  // as 8, 8, 8 and 4.
  for (uint32_t left = Steps{*this}.FillBefore(alignment); left > 0 && !error_;) {
    const uint32_t count = std::min<uint32_t>(left, sizeof fill);
    if (ResultCode result = reading ? ReadF(fill, count) : WriteF(fill, count)) return result;
    left -= count;
  }
  return kSuccess;
}

// ---- Texts

ResultCode KXFileSerializer::WriteF(const char16_t* text, uint32_t length, FileStringOptE form) {
  const Steps steps{*this};
  return error_ ? kSuccess : steps.Note(steps.WriteText(text, length, form));
}

ResultCode KXFileSerializer::WriteF(const char16_t* text) {
  return WriteF(text, kToTerminator, kStringLength32);
}

ResultCode KXFileSerializer::ReadStringf(char16_t** text, uint32_t maximum, FileStringOptE form) {
  const Steps steps{*this};
  if (error_ || !steps.KnowsEncoding()) return kSuccess;
  // Remembered before ReadText, which may put its own memory into *text. After a failure that
  // memory is freed and *text is null again, while a buffer of the caller is kept and made an
  // empty text.
  const bool is_callers = *text;
  const ResultCode result = steps.Note(steps.ReadText(*text, maximum, form));
  if (result == kSuccess) return result;
  if (!is_callers) MemFreeF(std::exchange(*text, nullptr));
  if (is_callers && maximum > 0) **text = 0;
  return result;
}

// Setting *text to null makes ReadStringf provide the memory, which then belongs to the caller.
// After an earlier error *text is not touched.
ResultCode KXFileSerializer::ReadF(char16_t** text, uint32_t maximum, FileStringOptE form) {
  if (error_) return kSuccess;
  if (!text) return Steps{*this}.Note(kBadParameter);
  *text = nullptr;
  return ReadStringf(text, maximum, form);
}

// A null buffer has to be refused here: ReadStringf would take it as a request for memory, and the
// new text would be lost with the local pointer.
ResultCode KXFileSerializer::ReadF(char16_t* buffer, uint32_t maximum, FileStringOptE form) {
  if (error_) return kSuccess;
  return buffer ? ReadStringf(&buffer, maximum, form) : Steps{*this}.Note(kBadParameter);
}

ResultCode KXFileSerializer::ReadF(char16_t** text, uint32_t maximum) {
  return ReadF(text, maximum, kStringLength32);
}

ResultCode KXFileSerializer::ReadF(char16_t* buffer, uint32_t maximum) {
  return ReadF(buffer, maximum, kStringLength32);
}

// ---- Numbers and the V twins

#define SERIALIZE_AS(Value, Stored)                                                                    \
  ResultCode KXFileSerializer::WriteF(Value value) { return Steps{*this}.WriteNumber<Stored>(value); } \
  ResultCode KXFileSerializer::ReadF(Value* value) { return Steps{*this}.ReadNumber<Stored>(value); }  \
  void KXFileSerializer::WriteV(Value value, uint32_t place) { Expect(WriteF(value), place); }         \
  void KXFileSerializer::ReadV(Value* value, uint32_t place) { Expect(ReadF(value), place); }

// The second type fixes the width in the data. Both long types go as 4 bytes, so where long has 8,
// writing 4294967296 gives kOverflow instead of a 0.
SERIALIZE_AS(double, double)
SERIALIZE_AS(float, float)
SERIALIZE_AS(unsigned long long, unsigned long long)
SERIALIZE_AS(long long, long long)
SERIALIZE_AS(unsigned long, uint32_t)
SERIALIZE_AS(long, int32_t)
SERIALIZE_AS(unsigned int, uint32_t)
SERIALIZE_AS(int, int32_t)
SERIALIZE_AS(unsigned short, uint16_t)
SERIALIZE_AS(short, int16_t)
SERIALIZE_AS(unsigned char, uint8_t)

void KXFileSerializer::WriteV(const char16_t* text, uint32_t length, FileStringOptE form, uint32_t place) {
  // As calls after an error return kSuccess, Expect sees only the first failure until ResetErrorV.
  Expect(WriteF(text, length, form), place);
}
void KXFileSerializer::WriteV(const char16_t* text, uint32_t place) { Expect(WriteF(text), place); }
void KXFileSerializer::WriteV(const void* data, uint32_t size, uint32_t place) {
  Expect(WriteF(data, size), place);
}
void KXFileSerializer::ReadV(char16_t** text, uint32_t maximum, FileStringOptE form, uint32_t place) {
  Expect(ReadF(text, maximum, form), place);
}
void KXFileSerializer::ReadV(char16_t** text, uint32_t maximum, uint32_t place) {
  Expect(ReadF(text, maximum), place);
}
void KXFileSerializer::ReadV(void* buffer, uint32_t size, uint32_t place) {
  Expect(ReadF(buffer, size), place);
}

// ---- The media

KXFileSerializerStdFile::KXFileSerializerStdFile(int descriptor, FileSerializerModeE mode,
                                                 uint32_t scratch_size)
    : KXFileSerializer(mode, scratch_size), descriptor_(descriptor) {}

ResultCode KXFileSerializerStdFile::ReadImplF(void* buffer, uint32_t size) {
  // Compared by value, sign included: a result of -1 would equal a size of 0xFFFFFFFF in a plain
  // comparison. Fewer bytes than asked for count as a failure, too.
  return std::cmp_equal(platform::_read(descriptor_, buffer, size), size) ? kSuccess : kNotFound;
}

ResultCode KXFileSerializerStdFile::WriteImplF(const void* data, uint32_t size) {
  return std::cmp_equal(platform::_write(descriptor_, data, size), size) ? kSuccess : kDestinationFull;
}

// The data is not copied, so it must outlive the serializer. This one only reads; the one made
// from a stream only writes.
KXFileSerializerMem::KXFileSerializerMem(const void* data, uint32_t size, FileSerializerModeE mode,
                                         uint32_t scratch_size)
    : KXFileSerializer(mode, scratch_size), data_(static_cast<const uint8_t*>(data)), left_(size) {}

KXFileSerializerMem::KXFileSerializerMem(KXStream* stream, FileSerializerModeE mode, uint32_t scratch_size)
    : KXFileSerializer(mode, scratch_size), stream_(stream) {}

ResultCode KXFileSerializerMem::ReadImplF(void* buffer, uint32_t size) {
  if (!data_) return kNotSupported;
  // All or nothing: a read past the end moves neither data_ nor left_.
  if (size > left_) return kNotFound;
  left_ -= size;
  CopyBytes(buffer, std::exchange(data_, data_ + size), size);
  return kSuccess;
}

ResultCode KXFileSerializerMem::WriteImplF(const void* data, uint32_t size) {
  return stream_ ? stream_->WriteF(data, size) : kNotSupported;
}

KXFileSerializerGen::KXFileSerializerGen(FileReadFunc read, FileWriteFunc write, void* user,
                                         FileSerializerModeE mode, uint32_t scratch_size)
    : KXFileSerializer(mode, scratch_size), write_(write), read_(read), user_(user) {}

ResultCode KXFileSerializerGen::ReadImplF(void* buffer, uint32_t size) {
  // The medium is made anew for each call, so whatever must last between calls belongs behind
  // user_.
  return CallbackMedium(read_, write_, user_).Read(buffer, size);
}

ResultCode KXFileSerializerGen::WriteImplF(const void* data, uint32_t size) {
  return CallbackMedium(read_, write_, user_).Write(data, size);
}
