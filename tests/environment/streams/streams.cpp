/*
 * Checks the streams over memory, files and compressed images, and the scratch memory, by writing
 * known content, reading it back and making allocations or writes fail at chosen points. Put, Get
 * and MemoryOf wrap the calls on a stream, and the fixture builds images and readers for them.
 * Compressed output is gathered in blocks, and the last one is written only when the size or
 * memory is asked for or the stream is destroyed. Tests therefore reset a stream before they look
 * at its file or buffer.
 */
#include <memory>

#include "tests/environment/files/file_fixture.h"
#include "zqkrnl/kxscratchmem.h"
#include "zqkrnl/kxstream.h"

namespace {

using namespace std::string_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using Stream = std::unique_ptr<KXStream>;

ResultCode Put(const Stream& stream, const std::string& bytes) {
  return stream->WriteF(bytes.data(), bytes.size());
}
// Bytes that the stream didn't touch stay '?', so a refused read can be told from a partial one.
std::string Get(const Stream& stream, uint32_t size, ResultCode expected = kSuccess) {
  std::string bytes(size, '?');
  EXPECT_EQ(stream->ReadF(bytes.data(), size), expected);
  return bytes;
}
// The copy belongs to the caller and has two zero bytes after its size, enough to end a UTF-16
// text. A stream that has no memory to give yields "(none)".
std::string MemoryOf(const Stream& stream) {
  uint32_t size = 0;
  uint8_t* copy = stream->AllocMemP(&size);
  if (!copy) return "(none)";
  std::string bytes(copy, copy + size + 2);
  MemFreeF(copy);
  EXPECT_EQ(bytes.substr(size), "\0\0"s);
  return bytes.substr(0, size);
}
void FailAllocations(uint32_t pass = 0) {
  platform::PlanFailure({.operation = platform::Operation::kHeap, .pass = pass});
}

class Streams : public FileFormatTest {
 protected:
  // Takes the string by reference, so that the buffer given to the stream doesn't end with this
  // call.
  Stream ReadImage(std::string& image) {
    return Stream(StreamCreateZipMemStreamP(image.data(), image.size(), false, false, &result_));
  }
  std::string ImageOf(const std::string& content) {
    Stream stream(StreamCreateZipMemStreamP(nullptr, 1, true, true, &result_));
    EXPECT_EQ(Put(stream, content), kSuccess);
    return MemoryOf(stream);
  }
  // Starts with a code that no test expects, so a factory that fails to set it is noticed.
  ResultCode result_ = 999;
};

// The signature u"L" takes two of the ten bytes, so eight characters fit and the ninth is refused.
TEST_F(Streams, MemoryIsFixedGrowsOrOnlyCounts) {
  char fixed[10];
  Stream stream(StreamCreateMemStreamP(fixed, 10, u"L", true, false, &result_));
  EXPECT_EQ(Put(stream, "12345678"), kSuccess);
  EXPECT_EQ(Put(stream, "9"), kDestinationFull);
  EXPECT_EQ(MemoryOf(stream), "L\0"s + "12345678");
  Get(stream, 1, kBadParameter);

  stream.reset(StreamCreateMemStreamP(nullptr, 0, u"L", true, false, &result_));
  // A stream that only counts needs no data. The two bytes of the signature bring the count to
  // exactly UINT32_MAX, so one more byte would overflow it.
  EXPECT_EQ(stream->WriteF(nullptr, UINT32_MAX - 2), kSuccess);
  EXPECT_EQ(Put(stream, "x"), kDestinationFull);
  EXPECT_EQ(stream->GetContentSizeUl(), UINT32_MAX);
  EXPECT_EQ(MemoryOf(stream), "(none)");

  const std::string content = Prose(100000);
  stream.reset(StreamCreateAutoMemStreamP());
  EXPECT_EQ(Put(stream, content), kSuccess);
  // The new size would pass 32 bits, so this must be refused before content is read, which has
  // only 100000 bytes.
  EXPECT_EQ(stream->WriteF(content.data(), UINT32_MAX), kOutOfMemory);
  FailAllocations();
  EXPECT_EQ(Put(stream, content), kOutOfMemory);
  platform::ClearFailurePlan();
  // A failed growth keeps what was there, and the stream can be written again once there is
  // memory.
  EXPECT_EQ(Put(stream, "end"), kSuccess);
  EXPECT_TRUE(MemoryOf(stream) == content + "end");
}

// Four bytes are left after the signature and the skip. Asking for more neither moves the position
// nor touches the buffer, so "cdef" can still be read.
TEST_F(Streams, MemoryIsReadWholeOrNotAtAll) {
  std::string bytes = "G\0abcdef"s;
  Stream stream(StreamCreateMemStreamP(bytes.data(), bytes.size(), u"G", false, false, &result_));
  EXPECT_EQ(stream->SkipF(2), kSuccess);
  EXPECT_EQ(stream->SkipF(UINT32_MAX), kNotFound);
  EXPECT_EQ(Get(stream, 5, kNotFound), "?????");
  EXPECT_EQ(Get(stream, 4), "cdef");
  EXPECT_EQ(Put(stream, ""), kBadParameter);
  EXPECT_EQ(stream->GetSizeUl(), 8u);
}

// Each row is wrong for both factories. Four bytes, for example, hold neither the six of the
// signature u"ABC" nor the five with which an image starts.
TEST_F(Streams, FactoriesRefuseWhatMakesNoStream) {
  char bytes[8] = "\xFE";
  const struct {
    void* buffer;
    uint32_t size;
    bool write, allocate;
  } cases[] = {{nullptr, 8, false, true}, {bytes, 8, true, true},   {nullptr, 0, true, true},
               {bytes, 4, true, false},   {bytes, 4, false, false}, {bytes + 1, 7, false, false},
               {nullptr, 8, false, false}};
  for (const auto& [buffer, size, write, allocate] : cases) {
    EXPECT_EQ(StreamCreateMemStreamP(buffer, size, u"ABC", write, allocate, &result_), nullptr);
    EXPECT_EQ(result_, kBadParameter);
    EXPECT_EQ(StreamCreateZipMemStreamP(buffer, size, write, allocate, &result_), nullptr);
    EXPECT_EQ(result_, kBadParameter);
  }
  for (uint32_t pass : {0, 1, 2}) {
    FailAllocations(pass);
    EXPECT_EQ(StreamCreateZipMemStreamP(nullptr, 100, true, true, &result_), nullptr);
    EXPECT_EQ(result_, kOutOfMemory);
    platform::ClearFailurePlan();
    Shown();
  }
}

TEST_F(Streams, FilesCarrySignatureAndSize) {
  const std::string content = Prose(40000) + Utf16Bytes(u"é\U0001F600");
  for (uint32_t compression : {0u, uint32_t{kFileCompressed}}) {
    Stream stream(StreamCreateFileStreamP(u"D:\\card", u"CCB1", kFileCreate | compression, &result_));
    EXPECT_EQ(Put(stream, content), kSuccess);
    EXPECT_EQ(MemoryOf(stream), "(none)");
    stream.reset();
    // The signature takes eight bytes. A compressed file then has its content size in four bytes,
    // while a plain one goes straight on with the content.
    EXPECT_EQ(Read("card").substr(0, 12),
              Utf16Bytes(u"CCB1") + (compression ? BytesOf(40006u) : content.substr(0, 4)));
    GoOnInAnotherInstance();

    stream.reset(StreamCreateFileStreamP(u"D:\\card", u"CCB1", compression, &result_));
    // For a file the size leaves out the signature, unlike the memory stream above, whose 8 bytes
    // include it.
    EXPECT_EQ(stream->GetSizeUl(), 40006u);
    EXPECT_EQ(stream->SkipF(20001), kSuccess);
    EXPECT_TRUE(Get(stream, 20005) == content.substr(20001));
    EXPECT_EQ(stream->SkipF(1), kNotFound);
  }
  Write("short", "C");
  for (auto [path, expected] : {std::pair{u"D:\\card", 73u}, {u"D:\\short", 30u}, {u"D:\\no\\card", 3u}}) {
    EXPECT_EQ(StreamCreateFileStreamP(path, u"PCB1", kFileRead, &result_), nullptr);
    EXPECT_EQ(result_, expected);
  }
}

// The short content is still in the stream when the failure is planned, so it is the destructor
// that meets it. A destructor can't return a code and shows a message instead.
TEST_F(Streams, AFileThatCannotBeFinishedIsReported) {
  for (uint32_t pass : {0, 1, 2}) {
    Stream stream(StreamCreateFileStreamP(u"D:\\card", u"CCB1", kFileCreate | kFileCompressed, &result_));
    Put(stream, "last block");
    FailOneWrite(pass);
    stream.reset();
    EXPECT_THAT(Shown(), ElementsAre(AllOf(HasSubstr("KXStream"), HasSubstr("Code=55"))));
  }
  // Without compression the signature is written at once, so here the factory itself reports the
  // failure.
  FailOneWrite();
  EXPECT_EQ(StreamCreateFileStreamP(u"D:\\card", u"CCB1", kFileCreate, &result_), nullptr);
  EXPECT_EQ(result_, kDestinationFull);
}

// An image is the byte FE, the content size in four bytes, and blocks that each start with a
// two-byte length. The top bit of the length marks a block stored as it is: 03 80 stands before
// the three bytes of "xyz".
TEST_F(Streams, ImagesStoreWhatDoesNotShrink) {
  EXPECT_EQ(ImageOf(""), "\xFE\0\0\0\0"s);
  EXPECT_EQ(ImageOf("xyz"), "\xFE\x03\0\0\0\x03\x80xyz"s);
  EXPECT_EQ(ImageOf(kRun), "\xFE\x14\0\0\0\x07\0"s + kImplodedRun);

  const std::string content = Prose(30000) + Noise(30000);
  std::string image = ImageOf(content);
  EXPECT_LT(image.size(), 50000u);
  Stream counter(StreamCreateZipMemStreamP(nullptr, 0, true, false, &result_));
  Put(counter, content);
  EXPECT_EQ(counter->GetSizeUl(), image.size());
  counter.reset();
  GoOnInAnotherInstance();

  // Offset 5 is just behind the image's header. One of the blocks has the bit for stored data and
  // the other hasn't, and the reader must pass over both.
  image.insert(5, "\0\0\0\x80"s);  // two empty blocks
  Stream stream = ReadImage(image);
  EXPECT_EQ(stream->GetContentSizeUl(), 60000u);
  EXPECT_EQ(stream->SkipF(1000), kSuccess);
  EXPECT_TRUE(Get(stream, 59000) == content.substr(1000));
  Get(stream, 1, kNotFound);
}

// The image of "xyz" takes 5 + 2 + 3 = 10 bytes and just fits, while "wxyz" needs 11.
TEST_F(Streams, AFixedImageIsFinishedByTheDestructorOrKnownToBeShort) {
  std::string image(10, '?');
  Stream stream(StreamCreateZipMemStreamP(image.data(), 10, true, false, &result_));
  Put(stream, "xyz");
  stream.reset();
  EXPECT_EQ(image, ImageOf("xyz"));

  stream.reset(StreamCreateZipMemStreamP(image.data(), 10, true, false, &result_));
  Put(stream, "wxyz");
  EXPECT_EQ(stream->GetMemP(), nullptr);

  stream.reset(StreamCreateZipMemStreamP(nullptr, 10, true, true, &result_));
  FailAllocations();
  EXPECT_EQ(Put(stream, Noise(20000)), kOutOfMemory);
  platform::ClearFailurePlan();
  // Unlike the plain memory stream, this one stays in error after a failed growth, since a block
  // is missing from the image.
  EXPECT_EQ(Put(stream, "more"), kOutOfMemory);
  EXPECT_EQ(stream->GetMemP(), nullptr);

  // When there is no memory for the last block, the size leaves it out. Then no image is returned, since it
  // wouldn't fit that size.
  stream.reset(StreamCreateZipMemStreamP(nullptr, 10, true, true, &result_));
  Put(stream, Noise(5000));
  FailAllocations();
  EXPECT_EQ(stream->GetSizeUl(), 5u);
  platform::ClearFailurePlan();
  EXPECT_EQ(stream->GetMemP(), nullptr);
}

TEST_F(Streams, DamagedImagesAnswerACode) {
  // Both the size and the block length say 16385 (0x4001, with the top bit C001), one more than a
  // block may hold.
  std::string too_long = "\xFE\x01\x40\0\0\x01\xC0"s + Noise(16385);
  Get(ReadImage(too_long), 1, kNotFound);
  ForEachDamage(ImageOf(std::string(16384, 'a') + Prose(300)), [&](std::string image) {
    // No image holds that many bytes, so even an undamaged one answers kNotFound, and kSuccess
    // would be wrong in each case.
    if (Stream stream = ReadImage(image)) result_ = stream->SkipF(UINT32_MAX);
    EXPECT_THAT(result_, testing::AnyOf(kBadParameter, kNotFound, kAlreadyShown));
  });
}

// Two pieces of 41 bytes don't fit into one chunk of 64, so the second starts another. The text
// follows at offset 42 because 41 is rounded up to an even address.
TEST_F(Streams, ScratchMemoryUsesItsChunksAgain) {
  KXScratchMem scratch(64);
  const std::string bytes = Noise(65);
  EXPECT_EQ(scratch.AddMemP(bytes.data(), 65), nullptr);
  // Twice this count passes 32 bits and would wrap round to 2, so it must be refused and not taken
  // for a tiny text.
  EXPECT_EQ(scratch.AddStrPsz(u"x", 0x80000001), nullptr);
  void *first = scratch.AddMemP(bytes.data(), 41), *second = scratch.AddMemP(bytes.data() + 1, 41);
  const char16_t* text = scratch.AddStrPsz(u"text");
  EXPECT_EQ(static_cast<const void*>(text), static_cast<char*>(second) + 42);
  EXPECT_EQ(std::u16string_view(scratch.AddStrPsz(u"abc", 2), 2), u"ab");
  EXPECT_EQ(std::u16string_view(text), u"text");
  EXPECT_EQ(std::string(static_cast<char*>(first), 41), bytes.substr(0, 41));

  scratch.ResetV();
  // With allocations failing, the next two calls can succeed only in the old chunks. The 64 bytes
  // don't fit behind the 40 and fill the second chunk, so one more byte would need a third.
  FailAllocations();
  EXPECT_EQ(scratch.AddMemP(bytes.data(), 40), first);
  EXPECT_EQ(scratch.AddMemP(bytes.data(), 64), second);
  EXPECT_EQ(scratch.AddMemP(bytes.data(), 1), nullptr);
}

}  // namespace
