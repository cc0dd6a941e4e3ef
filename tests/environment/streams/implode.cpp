#include <bit>

#include "platform/memory.h"
#include "tests/environment/files/file_fixture.h"
#include "zqkrnl/zip.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// ---- Another encoder: the format's rules, bit by bit, with the longest repetition that there is.

class PlainEncoder {
 public:
  static std::string Encode(const std::string& data, int type, int dictionary_bits) {
    PlainEncoder out;
    out.Bits(type, 8);
    out.Bits(dictionary_bits, 8);
    for (size_t at = 0; at < data.size();) {
      size_t length = 0, distance = 0;
      for (size_t back = 1; back <= std::min<size_t>(at, 64 << dictionary_bits); ++back) {
        size_t same = 0;
        while (same < 518 && at + same < data.size() && data[at + same] == data[at + same - back]) ++same;
        if (same > length && same >= (back <= 256 ? 2u : 3u)) length = same, distance = back;
      }
      out.Bits(length > 0, 1);
      if (length == 0) {
        const auto byte = static_cast<uint8_t>(data[at++]);
        type == 0 ? out.Bits(byte, 8) : out.Symbol(kLiterals, byte);
        continue;
      }
      const int low_bits = length == 2 ? 2 : dictionary_bits;
      out.Length(length);
      out.Symbol(kDistances, (distance - 1) >> low_bits);
      out.Bits(distance - 1, low_bits);
      at += length;
    }
    out.Bits(1, 1);
    out.Length(519);
    return out.bytes_;
  }

 private:
  // Code lengths by symbol, as hexadecimal digits.
  static constexpr std::string_view kLengths = "2333444555566677";
  static constexpr std::string_view kDistances =
      "2445555666666666666666777777777777777777777777778888888888888888";
  static constexpr std::string_view kLiterals =
      "BCCCCCCCC87CC7CCCCCCCCCCCCDCCCCC4A8CACA87789767876777787788CB79B"
      "C676657886B967667B66679899B8B9C8C566656665B756556A55558788ABBCCC"
      "DDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDDCCCCCCCCCCCCCCCC"
      "CCCCCCCCCCCCCCCCCCCCCCCCCCCCCCCCDCDDDCDDDCDDDDCDDDCCCDDDDDDDDDDD";

  void Bits(size_t value, int size) {
    for (int bit = 0; bit < size; ++bit, ++count_) {
      if (count_ % 8 == 0) bytes_ += '\0';
      bytes_.back() = static_cast<char>(bytes_.back() | (value >> bit & 1) << count_ % 8);
    }
  }
  void Symbol(std::string_view sizes, size_t symbol) {
    auto size_of = [&](size_t of) { return sizes[of] <= '9' ? sizes[of] - '0' : sizes[of] - 'A' + 10; };
    const int size = size_of(symbol);
    size_t code = 0;
    for (size_t other = 0; other < sizes.size(); ++other) {
      if (size_of(other) < size || (size_of(other) == size && other < symbol))
        code += 1 << (size - size_of(other));
    }
    for (int bit = size - 1; bit >= 0; --bit) Bits(~code >> bit, 1);
  }
  void Length(size_t length) {
    if (length < 10) return Symbol(kLengths, length < 4 ? 3 - length : length - 2);
    const int extra_bits = std::bit_width(length - 8) - 1;
    Symbol(kLengths, 7 + extra_bits);
    Bits(length - 8, extra_bits);
  }

  std::string bytes_;
  size_t count_ = 0;
};

// ---- Callbacks over texts

struct Pipe {
  std::string input;
  uint32_t most_at_once = UINT32_MAX;
  size_t at = 0;
  std::string output = {};
  std::vector<uint32_t> pieces = {};
  int calls_until_failure = -1;

  static uint32_t Read(void* buffer, uint32_t* size, void* user) {
    auto& pipe = *static_cast<Pipe*>(user);
    const size_t count =
        pipe.input.copy(static_cast<char*>(buffer), std::min(*size, pipe.most_at_once), pipe.at);
    pipe.at += count;
    return count;
  }
  static void Write(void* data, uint32_t* size, void* user) {
    auto& pipe = *static_cast<Pipe*>(user);
    pipe.output.append(static_cast<char*>(data), *size);
    pipe.pieces.push_back(*size);
  }
  static ResultCode ReadBlock(void* user, void* buffer, uint32_t capacity, uint32_t* count) {
    if (static_cast<Pipe*>(user)->calls_until_failure-- == 0) return kInputOutputError;
    *count = Read(buffer, &capacity, user);
    return *count ? kSuccess : kNotFound;
  }
  static ResultCode WriteBlock(void* user, const void* data, uint32_t size) {
    if (static_cast<Pipe*>(user)->calls_until_failure-- == 0) return kDestinationFull;
    Write(const_cast<void*>(data), &size, user);
    return kSuccess;
  }
};

uint32_t Explode(Pipe& pipe) {
  std::vector<char> area(kZipEngineAreaSize + 1);
  return ZipExplodeF(Pipe::Read, Pipe::Write, area.data() + 1, &pipe);
}

std::string AllLengthsAndBytes() {
  std::string data = Noise(4096, 9);
  data += data.substr(0, 30);  // the bytes that lie as far back as a copy can reach
  for (int byte = 0; byte < 256; ++byte) data += static_cast<char>(byte);
  for (int length = 1; length < 530; length += 1 + length / 8) {
    for (int i = 0; i <= length; ++i) data += static_cast<char>(length + i % (1 + length % 19));
  }
  return data + std::string(1200, 'x') + Prose(6000);
}

class Zip : public FileFormatTest {
 protected:
  void SetUp() override {
    FileFormatTest::SetUp();
    ASSERT_EQ(ZipAcquireBuffersF(), kSuccess);
  }
  void TearDown() override {
    ZipReleaseBuffersV();
    FileFormatTest::TearDown();
  }
  // Converts into a destination of exactly that capacity.
  std::string Convert(decltype(ZipZipMemF) convert, const std::string& source, uint32_t capacity) {
    std::vector<char> exact(source.begin(), source.end()), destination(capacity, '#');
    uint32_t size = 999;
    result_ = convert(exact.data(), destination.data(), source.size(), capacity, &size);
    EXPECT_LE(size, capacity);
    return {destination.data(), result_ == kBufferTooShort ? capacity : size};
  }
  std::string Compress(const std::string& source, uint32_t capacity) {
    return Convert(ZipCompressMemCoreF, source, capacity);
  }
  std::string Expand(const std::string& source, uint32_t capacity) {
    return Convert(ZipUncompressMemCoreF, source, capacity);
  }
  std::string ToBlocks(const std::string& content, uint32_t mode = 1, const std::string& trailer = "") {
    Pipe in{content, 999}, out;
    uint32_t read = 0, written = 0;
    EXPECT_EQ(ZipBlockCompressF(mode, 1000, Pipe::ReadBlock, &in, Pipe::WriteBlock, &out, "head", 4,
                                trailer.data(), trailer.size(), &read, &written),
              kSuccess);
    EXPECT_EQ(std::pair(read, written), std::pair(uint32_t(content.size()), uint32_t(out.output.size())));
    return out.output;
  }
  std::string FromBlocks(Pipe in, Pipe out = {}, uint32_t mode = 1) {
    result_ = ZipBlockUncompressF(mode, 1000, Pipe::ReadBlock, &in, Pipe::WriteBlock, &out, nullptr, 4,
                                  nullptr, 0, nullptr, nullptr);
    return out.output;
  }
  std::string ThroughObject(decltype(ZipZipObjH) convert, const std::string& bytes) {
    using namespace platform;
    Handle source = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
    bytes.copy(static_cast<char*>(GlobalLock(source)), bytes.size());
    Handle made = convert(source, &result_);
    EXPECT_EQ(made != nullptr, result_ == kSuccess);
    std::string converted = made ? std::string(static_cast<char*>(GlobalLock(made)), GlobalSize(made)) : "";
    GlobalFree(source);
    if (made) GlobalFree(made);
    return converted;
  }

  ResultCode result_ = 999;
};

TEST_F(Zip, ExpandsTheStreamsOfAnotherEncoder) {
  EXPECT_EQ(Expand("\x00\x04\x82\x24\x25\x8F\x80\x7F"s, 13), "AIAIAIAIAIAIA");
  const std::string data = AllLengthsAndBytes();
  for (int type : {0, 1}) {
    for (int dictionary_bits : {4, 5, 6}) {
      const std::string stream = PlainEncoder::Encode(data, type, dictionary_bits);
      EXPECT_TRUE(Expand(stream, data.size()) == data);
      EXPECT_EQ(result_, kSuccess);
      Pipe pipe{stream, type ? 1u : UINT32_MAX};
      EXPECT_EQ(Explode(pipe), 0u);
      EXPECT_TRUE(pipe.output == data);
      pipe.pieces.pop_back();
      EXPECT_THAT(pipe.pieces, testing::Each(4096u));
    }
  }
}

TEST_F(Zip, EveryVariantComesBackThroughCallbacks) {
  const std::string data = AllLengthsAndBytes() + Prose(200000);
  std::vector<char> area(kZipEngineAreaSize + 1);
  for (uint32_t type : {kZipBinary, kZipAscii}) {
    for (uint32_t dictionary : {1024, 2048, 4096}) {
      Pipe packing{data, dictionary - 1};
      EXPECT_EQ(ZipImplodeF(Pipe::Read, Pipe::Write, area.data() + 1, &packing, type, dictionary), 0u);
      EXPECT_LT(packing.output.size(), data.size() / 2);
      packing.pieces.pop_back();
      EXPECT_THAT(packing.pieces, testing::Each(2048u));
      Pipe expanding{packing.output};
      EXPECT_EQ(ZipStreamUncompressF(Pipe::Read, Pipe::Write, &expanding), kSuccess);
      EXPECT_TRUE(expanding.output == data);
    }
  }
  EXPECT_EQ(ZipImplodeF(nullptr, nullptr, nullptr, nullptr, 1, 512), kZipBadDictionary);
  EXPECT_EQ(ZipImplodeF(nullptr, nullptr, nullptr, nullptr, 2, 1024), kZipBadType);
}

TEST_F(Zip, TheDecoderSaysWhatIsWrong) {
  const std::pair<std::string, uint32_t> cases[] = {
      {"\x01\x06\x01\xFF", kZipTooShort},
      {"\x02\x07xyz", kZipBadDictionary},
      {"\x02\x06xyz", kZipBadType},
      {"\x00\x04\x82\x24\x25\x8F\x80"s, kZipDamaged},
      {"\x00\x04\x1F\x02\xFE\x01"s, kZipDamaged},  // a copy from before the start
  };
  for (const auto& [stream, fault] : cases) {
    Pipe pipe{stream};
    EXPECT_EQ(Explode(pipe), fault);
    Expand(stream, 100);
    EXPECT_EQ(result_, kAlreadyShown);
  }
  // Both decoders treat any damaged stream alike.
  ForEachDamage(Compress(Prose(1500), 1500), [&](const std::string& stream) {
    Pipe pipe{stream, 7};
    const uint32_t fault = Explode(pipe);
    EXPECT_TRUE(Expand(stream, 100000) == pipe.output);
    EXPECT_EQ(result_ == kSuccess, fault == 0);
  });
}

TEST_F(Zip, MemoryIsStoredWhenItMustBeAndNeverOverrun) {
  const std::string prose = Prose(5000), packed = Compress(prose, 5000), noise = Noise(16384);
  EXPECT_EQ(packed.substr(0, 2), "\x01\x06");
  EXPECT_EQ(Compress(prose, packed.size() + 1), packed);
  EXPECT_EQ(Compress(prose, packed.size()), std::string(packed.size(), '#'));
  EXPECT_EQ(result_, kBufferTooShort);
  EXPECT_TRUE(Compress(noise, 16384) == noise);
  EXPECT_TRUE(Expand(noise, 16384) == noise);
  EXPECT_EQ(Compress("eeeeeee", 100), "eeeeeee");  // imploded it has seven bytes, too
  EXPECT_EQ(Compress("", 100), "");
  EXPECT_EQ(result_, kSuccess);

  EXPECT_THAT(prose, testing::StartsWith(Expand(packed, 4999)));
  EXPECT_EQ(result_, kAlreadyShown);
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("ZIPINTF")));

  for (const std::string& half_noise :
       {Noise(8000) + std::string(8384, 'x'), Noise(4096) + Noise(4096) + Noise(4096)})
    EXPECT_LT(Compress(half_noise, half_noise.size()).size(), half_noise.size());
  // The encoder takes these rows for noise, which it would store as it is. Without room for that, it must
  // implode them all the same.
  std::string rows;
  for (char row = 0; row < 8; ++row) {
    rows += {'\0', row, 'r', 'o', 'w'};
    for (char byte : Noise(1000)) rows += static_cast<char>(byte | 0x80);
  }
  EXPECT_TRUE(Expand(Compress(rows, rows.size() - 1), rows.size()) == rows);
  for (uint32_t size = 1; size < 700; ++size) {
    const std::string data = Prose(size, size);
    EXPECT_EQ(Expand(Compress(data, 2000), size), data);
  }
}

TEST_F(Zip, TheMemoryCallbacksKeepToTheCapacity) {
  const std::string prose = Prose(10000);
  std::string packed(10000, '#'), expanded(10000, '#');
  _ZipMemIoS io{prose.data(), packed.data(), 10000, 10000, 0, 0, 0};
  EXPECT_EQ(ZipStreamCompressF(ZipGetu, ZipPut1v, &io), kSuccess);
  const uint32_t size = io.destination_position;
  io = {prose.data(), packed.data(), 10000, size, 0, 0, 0};
  ZipStreamCompressF(ZipGetu, ZipPut1v, &io);
  EXPECT_EQ(std::pair(io.destination_position, io.overflow), std::pair(size, ~0u));

  io = {packed.data(), expanded.data(), size, 6000, 0, 0, 0};
  ZipStreamUncompressF(ZipGetu, ZipPut2v, &io);
  EXPECT_EQ(io.destination_position, 4096u);
  EXPECT_TRUE(expanded == prose.substr(0, 4096) + std::string(5904, '#'));
  EXPECT_THAT(Shown(), ElementsAre(HasSubstr("ZIPINTF")));
}

TEST_F(Zip, WorkBuffersLiveAsLongAsTheirReferences) {
  ZipReleaseBuffersV();
  ZipReleaseBuffersV();
  EXPECT_EQ(ZipStreamCompressF(nullptr, nullptr, nullptr), kNotOpened);
  Compress("abc", 10);
  EXPECT_EQ(result_, kNotOpened);
  platform::PlanFailure({.operation = platform::Operation::kHeap, .pass = 1, .fail = 1});
  EXPECT_EQ(ZipAcquireBuffersF(), kOutOfMemory);
  EXPECT_EQ(ZipGetWorkAreaP(), nullptr);

  EXPECT_EQ(Convert(ZipUnZipMemF, Convert(ZipZipMemF, "abc", 10), 3), "abc");
  ZipReleaseBuffersV();
  EXPECT_NE(ZipGetWorkAreaP(), nullptr);
}

TEST_F(Zip, BlockStreamsMarkWhatIsCompressed) {
  EXPECT_EQ(ToBlocks("plain", 0, "tail"), "headplain\0\0tail"s);
  EXPECT_EQ(FromBlocks({"headplain"}, {}, 0), "plain");
  EXPECT_EQ(ToBlocks("eeeeeee"), "head\x07\0eeeeeee"s);
  EXPECT_EQ(ToBlocks(kRun, 1, "tail"), "head\x07\x80" + kImplodedRun + "\0\0tail"s);
  EXPECT_EQ(ToBlocks("e").substr(0, 8), "head\x05\x80\x01\x06");

  const std::string content = Noise(16384) + Prose(40000) + Utf16Bytes(u"é\U0001F600");
  Pipe in{ToBlocks(content, 1, "tail")}, out;
  char header[5] = {}, trailer[5] = {};
  uint32_t written = 0, read = 0;
  EXPECT_EQ(ZipBlockUncompressF(1, 77, Pipe::ReadBlock, &in, Pipe::WriteBlock, &out, header, 4, trailer, 4,
                                &written, &read),
            kSuccess);
  EXPECT_TRUE(out.output == content);
  EXPECT_EQ(header + ", "s + trailer, "head, tail");
  EXPECT_EQ(std::pair(written, read), std::pair(56390u, uint32_t(in.input.size())));

  // This stream lacks its last block and all that follows.
  Pipe cut{in.input.substr(0, 4 + 2 + 16384)};
  EXPECT_EQ(ZipBlockUncompressF(1, 77, Pipe::ReadBlock, &cut, Pipe::WriteBlock, &out, header, 4, trailer, 4,
                                nullptr, nullptr),
            kBadRecord);
}

TEST_F(Zip, ABlockStreamAnswersItsFirstFailure) {
  const std::string first = "head\xE2\x03"s + std::string(994, 'a'),
                    second = "\x01\0b"s;  // 1000 bytes, then more
  EXPECT_EQ(FromBlocks({first + second}).size(), 995u);
  EXPECT_EQ(result_, kSuccess);
  EXPECT_EQ(FromBlocks({.input = first + second, .calls_until_failure = 1}).size(), 994u);
  EXPECT_EQ(result_, kInputOutputError);
  EXPECT_EQ(FromBlocks({ToBlocks(Prose(5000))}, {.input = "", .calls_until_failure = 2}), Prose(2000));
  EXPECT_EQ(result_, kDestinationFull);
  for (const std::string& damaged :
       {"hea"s, first + "\x01", first + "\x02\0b"s, first + "\x01\x40", first + "\x05\x80wrong"}) {
    FromBlocks({damaged});
    EXPECT_EQ(result_, kBadRecord);
  }
  ForEachDamage(ToBlocks(Prose(500)), [&](const std::string& damaged) {
    FromBlocks({damaged});
    EXPECT_THAT(result_, testing::AnyOf(kSuccess, kBadRecord));
  });

  for (bool reading_fails : {true, false}) {
    Pipe in{Noise(50000)}, out;
    (reading_fails ? in : out).calls_until_failure = 20;
    EXPECT_EQ(ZipBlockCompressF(1, 1000, Pipe::ReadBlock, &in, Pipe::WriteBlock, &out, nullptr, 0, "tail", 4,
                                nullptr, nullptr),
              reading_fails ? kInputOutputError : kDestinationFull);
    EXPECT_THAT(out.output, testing::Not(testing::EndsWith("tail")));
  }
}

TEST_F(Zip, ObjectsComeBackOrAreRefused) {
  EXPECT_EQ(ThroughObject(ZipZipObjH, "xyz"), "\x03\0\0\0\x03\0xyz"s);
  EXPECT_EQ(ThroughObject(ZipZipObjH, kRun), "\x14\0\0\0\x07\0"s + kImplodedRun);
  const std::string noise = Noise(16384);
  EXPECT_TRUE(ThroughObject(ZipZipObjH, noise + kRun) ==
              "\x14\x40\0\0\0\x40"s + noise + "\x07\0"s + kImplodedRun);
  for (const std::string& content : {""s, Noise(32768), Prose(20000) + Noise(20000)})
    EXPECT_TRUE(ThroughObject(ZipUnZipObjH, ThroughObject(ZipZipObjH, content)) == content);

  const std::string sound = ThroughObject(ZipZipObjH, Prose(500));
  for (const std::string& damaged :
       {"\0\0\0"s, BytesOf(~0u) + sound.substr(4), BytesOf(499) + sound.substr(4),
        BytesOf(501) + sound.substr(4), BytesOf(20000) + "\x20\x4E" + Noise(20000)}) {
    ThroughObject(ZipUnZipObjH, damaged);
    EXPECT_EQ(result_, kBadRecord);
  }
  ForEachDamage(sound, [&](const std::string& damaged) {
    const size_t size = ThroughObject(ZipUnZipObjH, damaged).size();
    EXPECT_EQ(size, result_ == kBadRecord ? 0u : 500u);
  });

  for (auto [operation, pass, result] : {std::tuple{platform::Operation::kGlobalMemory, 1u, kOutOfMemory},
                                         {platform::Operation::kLockGlobal, 1, kMemoryNotLocked},
                                         {platform::Operation::kLockGlobal, 2, kMemoryNotLocked}}) {
    platform::PlanFailure({.operation = operation, .pass = pass, .fail = 1});
    ThroughObject(ZipZipObjH, "xyz");
    EXPECT_EQ(result_, result);
  }
}

}  // namespace
