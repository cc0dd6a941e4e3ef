// The implode format: encoder and decoder.
//
//   type (0: literals as eight bits, 1: coded) | d (4 to 6: a dictionary of 64 << d bytes) | bits
//
// Bits fill each byte from its least significant one on:
//
//   0, literal
//   1, length symbol, extra bits, distance symbol, low bits (2 for length 2, else d)
//   1, length 519: the end
//
// Symbols have canonical codes, which are sent from their most significant bit on and inverted. The tables
// here hold them as they lie in the stream.
#include "environment/streams/implode.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

namespace {

// ---- The codes

// clang-format off
constexpr uint8_t kLengthCodeSizes[16] = {2, 3, 3, 3, 4, 4, 4, 5,  5,  5,  5,  6,  6,  6,   7,   7};
constexpr uint16_t kLengthBases[16]    = {3, 2, 4, 5, 6, 7, 8, 9, 10, 12, 16, 24, 40, 72, 136, 264};
constexpr uint8_t kLengthExtraBits[16] = {0, 0, 0, 0, 0, 0, 0, 0,  1,  2,  3,  4,  5,  6,   7,   8};

constexpr uint8_t kDistanceCodeSizes[64] = {
  2, 4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 6, 6, 6, 6, 6,
  6, 6, 6, 6, 6, 6, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7,
  7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7,
  8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8,
};

constexpr uint8_t kLiteralCodeSizes[256] = {
  11, 12, 12, 12, 12, 12, 12, 12, 12,  8,  7, 12, 12,  7, 12, 12,
  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 13, 12, 12, 12, 12, 12,
   4, 10,  8, 12, 10, 12, 10,  8,  7,  7,  8,  9,  7,  6,  7,  8,
   7,  6,  7,  7,  7,  7,  8,  7,  7,  8,  8, 12, 11,  7,  9, 11,
  12,  6,  7,  6,  6,  5,  7,  8,  8,  6, 11,  9,  6,  7,  6,  6,
   7, 11,  6,  6,  6,  7,  9,  8,  9,  9, 11,  8, 11,  9, 12,  8,
  12,  5,  6,  6,  6,  5,  6,  6,  6,  5, 11,  7,  5,  6,  5,  5,
   6, 10,  5,  5,  5,  5,  8,  7,  8,  8, 10, 11, 11, 12, 12, 12,
  13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13,
  13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13,
  13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13,
  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12,
  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12,
  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12,
  13, 12, 13, 13, 13, 12, 13, 13, 13, 12, 13, 13, 13, 13, 12, 13,
  13, 13, 12, 12, 12, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13, 13,
};
// clang-format on

constexpr uint32_t kEndLength = 519;
constexpr uint32_t kLongestWritten = 516;
constexpr uint32_t kLargestDictionary = 4096;
constexpr uint32_t kFarthestPair = 256;
constexpr int kMostTokenBits = 1 + 7 + 8 + 8 + 6;

struct Code {
  uint16_t bits;
  uint16_t size;
};

template <size_t kCount>
constexpr std::array<Code, kCount> CanonicalCodes(const uint8_t (&sizes)[kCount]) {
  std::array<Code, kCount> codes{};
  uint32_t next = 0;
  for (uint16_t size = 1; size <= 13; ++size, next <<= 1) {
    for (size_t symbol = 0; symbol < kCount; ++symbol) {
      if (sizes[symbol] != size) continue;
      codes[symbol].size = size;
      for (int bit = 0; bit < size; ++bit) codes[symbol].bits |= (~next >> bit & 1) << (size - 1 - bit);
      ++next;
    }
  }
  return codes;
}

constexpr auto kLengthCodes = CanonicalCodes(kLengthCodeSizes);
constexpr auto kDistanceCodes = CanonicalCodes(kDistanceCodeSizes);
constexpr auto kLiteralCodes = CanonicalCodes(kLiteralCodeSizes);

// The encoder takes the literals of both types and all lengths from these tables, each with the bit in front
// of it.
constexpr auto kLiteralTokens = [] {
  std::array<std::array<Code, 256>, 2> tokens{};
  for (uint16_t byte = 0; byte < 256; ++byte) {
    tokens[kZipBinary][byte] = {uint16_t(byte << 1), 9};
    tokens[kZipAscii][byte] = {uint16_t(kLiteralCodes[byte].bits << 1),
                               uint16_t(kLiteralCodes[byte].size + 1)};
  }
  return tokens;
}();

constexpr auto kLengthTokens = [] {
  std::array<Code, kEndLength + 1> tokens{};
  for (size_t symbol = 0; symbol < kLengthCodes.size(); ++symbol) {
    const Code code = kLengthCodes[symbol];
    for (uint32_t extra = 0; extra < 1u << kLengthExtraBits[symbol]; ++extra) {
      tokens[kLengthBases[symbol] + extra] = {uint16_t((extra << code.size | code.bits) << 1 | 1),
                                              uint16_t(1 + code.size + kLengthExtraBits[symbol])};
    }
  }
  return tokens;
}();

// The decoder looks up here which symbol the next bits of a stream begin with.
template <class Entry, int kBits>
struct ByNextBits {
  Entry entries[1 << kBits];
  constexpr const Entry& operator[](uint64_t bits) const { return entries[bits % (1 << kBits)]; }
};

struct Symbol {
  uint8_t value, size;
};
template <int kBits, size_t kCount>
constexpr ByNextBits<Symbol, kBits> SymbolsByBits(const std::array<Code, kCount>& codes) {
  ByNextBits<Symbol, kBits> symbols{};
  for (size_t value = 0; value < kCount; ++value) {
    for (size_t bits = codes[value].bits; bits < 1 << kBits; bits += size_t{1} << codes[value].size)
      symbols.entries[bits] = {uint8_t(value), uint8_t(codes[value].size)};
  }
  return symbols;
}

constexpr auto kLiteralSymbols = SymbolsByBits<13>(kLiteralCodes);
constexpr auto kDistanceSymbols = SymbolsByBits<8>(kDistanceCodes);

struct LengthSymbol {
  uint16_t base;
  uint8_t extra_mask;
  uint8_t code_size, whole_size;  // without and with the extra bits
  uint8_t unused[3] = {};
};
constexpr auto kLengthSymbols = [] {
  ByNextBits<LengthSymbol, 7> lengths{};
  const auto symbols = SymbolsByBits<7>(kLengthCodes);
  for (size_t bits = 0; bits < std::size(lengths.entries); ++bits) {
    const auto [value, size] = symbols[bits];
    lengths.entries[bits] = {kLengthBases[value], uint8_t((1 << kLengthExtraBits[value]) - 1), size,
                             uint8_t(size + kLengthExtraBits[value])};
  }
  return lengths;
}();

// ---- Encoder

struct Match {
  uint32_t length = 0, distance = 0;
};

uint32_t CommonLength(const uint8_t* at, uint32_t distance, uint32_t known, uint32_t most) {
  const uint8_t* earlier = at - distance;
  for (; known + 8 <= most; known += 8) {
    if (uint64_t difference =
            LoadLittleEndian<uint64_t>(at + known) ^ LoadLittleEndian<uint64_t>(earlier + known))
      return known + std::countr_zero(difference) / 8;
  }
  while (known < most && at[known] == earlier[known]) ++known;
  return known;
}

// Remembers where four bytes were seen the last two times, and where two bytes were seen last. Positions
// count modulo 65536: an entry is only a hint, the bytes themselves decide.
class MatchFinder {
 public:
  static constexpr uint32_t kBytesLookedAt = 4;

  void Remember(const uint8_t* at, uint16_t position) {
    const auto bytes = LoadLittleEndian<uint32_t>(at);
    uint32_t& places = fours_[HashOfFour(bytes)];
    places = places << 16 | position;
    pairs_[HashOfPair(bytes)] = position;
  }

  // Finds a repetition of at most `most` bytes that lies at most `reach` bytes back. Its length is 0 when
  // there is none.
  Match FindAndRemember(const uint8_t* at, uint16_t position, uint32_t reach, uint32_t most) {
    const auto bytes = LoadLittleEndian<uint32_t>(at);
    const uint32_t places = fours_[HashOfFour(bytes)];
    const uint32_t pair_distance = uint16_t(position - pairs_[HashOfPair(bytes)]);
    Remember(at, position);

    Match best;
    for (uint32_t distance : {uint16_t(position - places), uint16_t(position - (places >> 16))}) {
      if (distance - 1 >= reach || LoadLittleEndian<uint32_t>(at - distance) != bytes) continue;
      const uint32_t length = CommonLength(at, distance, 4, most);
      if (length > best.length) best = {length, distance};
    }
    if (best.length || pair_distance - 1 >= reach) return best;
    const uint32_t length = std::countr_zero(LoadLittleEndian<uint32_t>(at - pair_distance) ^ bytes) / 8;
    return length >= (pair_distance <= kFarthestPair ? 2u : 3u) ? Match{length, pair_distance} : Match{};
  }

 private:
  static uint32_t HashOfFour(uint32_t bytes) { return bytes * 0x9E3779B1u >> 20; }
  static uint32_t HashOfPair(uint32_t bytes) { return (bytes << 16) * 0x9E3779B1u >> 22; }

  uint32_t fours_[4096] = {};
  uint16_t pairs_[1024] = {};
};

// Writes bits. Every step stores eight bytes, of which only the full ones stay.
struct BitWriter {
  uint8_t* out;
  uint64_t bits = 0;
  uint32_t count = 0;

  void Put(uint64_t value, uint32_t size) {
    bits |= value << count;
    count += size;
    StoreLittleEndian(out, bits);
    out += count / 8;
    bits >>= count & ~7u;
    count &= 7;
  }
  void Put(Code code) { Put(code.bits, code.size); }
  void Put(Match match, uint32_t dictionary_bits) {
    const uint32_t low_bits = match.length == 2 ? 2 : dictionary_bits;
    const Code length = kLengthTokens[match.length];
    const Code high = kDistanceCodes[(match.distance - 1) >> low_bits];
    const uint64_t low = (match.distance - 1) & ((1u << low_bits) - 1);
    Put((low << high.size | high.bits) << length.size | length.bits, length.size + high.size + low_bits);
  }
};

// Hands the stream to sink(data, size) in pieces of 2048 bytes and a last shorter one. The sink returns
// whether to go on.
template <class Sink>
class Encoder {
 public:
  Encoder(uint32_t type, uint32_t dictionary_bits, Sink sink)
      : literals_(kLiteralTokens[type].data()), dictionary_bits_(dictionary_bits), sink_(sink) {
    writer_.Put(type | dictionary_bits << 8, 16);
  }
  Encoder(const Encoder&) = delete;

  // Encodes what starts in [at, stop) of the window, whose first byte has that position in the whole input.
  // Returns where to go on, or null when the sink has had enough.
  const uint8_t* Encode(ByteView window, uint32_t window_position, const uint8_t* at, const uint8_t* stop) {
    const uint8_t *const begin = window.data(), *const end = begin + window.size();
    const uint32_t dictionary_bits = dictionary_bits_;
    const Code* const literals = literals_;
    auto position_of = [=](const uint8_t* place) { return uint16_t(window_position + (place - begin)); };
    BitWriter writer = writer_;
    while (at < stop) {
      const size_t left = end - at;
      Match match;
      if (left >= MatchFinder::kBytesLookedAt) [[likely]] {
        match =
            finder_.FindAndRemember(at, position_of(at), std::min<size_t>(at - begin, 64 << dictionary_bits),
                                    std::min<size_t>(left, kLongestWritten));
      }
      if (match.length == 0) {
        writer.Put(literals[*at++]);
      } else {
        writer.Put(match, dictionary_bits);
        const uint8_t* const next = at + match.length;
        // Of the bytes inside a repetition, only those at its borders are worth finding again.
        if (size_t(end - next) >= MatchFinder::kBytesLookedAt) {
          for (const uint8_t* place : {at + 1, next - 2, next - 1})
            finder_.Remember(place, position_of(place));
        }
        at = next;
      }
      if (!PassFullPiece(writer)) return nullptr;
    }
    writer_ = writer;
    return at;
  }

  bool Finish() {
    writer_.Put(kLengthTokens[kEndLength]);
    writer_.Put(0, 7);
    return PassFullPiece(writer_) &&
           (writer_.out == output_ || sink_(output_, uint32_t(writer_.out - output_)));
  }

 private:
  static constexpr uint32_t kPieceSize = 2048;

  bool PassFullPiece(BitWriter& writer) {
    if (writer.out < output_ + kPieceSize) [[likely]]
      return true;
    if (!sink_(output_, kPieceSize)) return false;
    std::memcpy(output_, output_ + kPieceSize, 8);
    writer.out -= kPieceSize;
    return true;
  }

  const Code* literals_;
  uint32_t dictionary_bits_;
  Sink sink_;
  MatchFinder finder_;
  uint8_t output_[kPieceSize + 16];
  BitWriter writer_{output_};
};

// Returns whether the data seems to be compressed or enciphered already, and would grow by half. A glance
// tells: its zero bytes are spread evenly, never the same bytes follow two of them, and a sample of its bytes
// has long codes. An error here costs only room.
bool LooksLikeNoise(ByteView data) {
  constexpr size_t kWidestGap = 2560, kSamples = 64, kLeastCodeSize = 9;
  if (data.size() < 2 * kWidestGap) return false;

  size_t sampled_bits = 0;
  const size_t stride = (data.size() / kSamples - 1) | 1;
  for (size_t i = 0; i < kSamples; ++i) sampled_bits += kLiteralCodeSizes[data[i * stride]];
  if (sampled_bits < kSamples * kLeastCodeSize) return false;

  uint32_t seen[256] = {};
  const uint8_t* const last = data.data() + data.size() - sizeof(uint32_t);
  size_t zeros = 0;
  for (const uint8_t* at = data.data(); at < last; ++at, ++zeros) {
    const size_t left = last - at;
    at = static_cast<const uint8_t*>(std::memchr(at, 0, std::min(left, kWidestGap)));
    if (!at && left > kWidestGap) return false;
    if (!at) break;
    const auto bytes = LoadLittleEndian<uint32_t>(at);
    if (std::exchange(seen[bytes * 0x9E3779B1u >> 24], bytes) == bytes) return false;
  }
  return zeros < data.size() / 128;
}

// ---- Decoder

// Copies bytes that may overlap their own copy. With room to spare it moves whole words, and a few bytes too
// many.
void Repeat(uint8_t* out, uint32_t distance, uint32_t length, size_t room) {
  const uint8_t* from = out - distance;
  uint8_t* const end = out + length;
  if (room < length + 32) [[unlikely]] {
    while (out < end) *out++ = *from++;
  } else if (distance >= 16) [[likely]] {
    do {
      std::memcpy(out, from, 16);
      std::memcpy(out + 16, from + 16, 16);
      out += 32, from += 32;
    } while (out < end);
  } else {
    // A short period: each step doubles it, until words no longer overlap.
    for (; out - from < 8; out += out - from) StoreLittleEndian(out, LoadLittleEndian<uint64_t>(from));
    for (; out < end; out += 8, from += 8) StoreLittleEndian(out, LoadLittleEndian<uint64_t>(from));
  }
}

class Decoder {
 public:
  enum class Stop { kEnd, kDamage, kNeedsInput, kReachedMark, kNoRoom };
  static constexpr uint32_t kLeastStart = 5;

  // Takes the first bytes of a stream. Returns 0, or what is wrong with them.
  uint32_t Start(ByteView input, bool more_follows) {
    if (input.size() < kLeastStart) return kZipTooShort;
    if (input[1] < 4 || input[1] > 6) return kZipBadDictionary;
    if (input[0] > kZipAscii) return kZipBadType;
    coded_literals_ = input[0] == kZipAscii;
    dictionary_bits_ = input[1];
    Feed(input.subspan(2), more_follows);
    return 0;
  }
  void Feed(ByteView input, bool more_follows) {
    reader_.in = input.data();
    reader_.end = input.data() + input.size();
    more_follows_ = more_follows;
  }

  // Expands into the window after its first `size` bytes, which hold the output so far, until `size` has
  // reached the mark.
  Stop Expand(ByteRoom window, size_t& size, size_t mark) {
    BitReader reader = reader_;
    size_t at = size;
    const Stop stop = Expand(reader, window, at, mark);
    reader_ = reader;
    size = at;
    return stop;
  }

 private:
  struct BitReader {
    const uint8_t *in = nullptr, *end = nullptr;
    uint64_t bits = 0;
    int count = 0;  // below 0: more was taken than there is

    // Returns whether there are now bits enough for any token.
    bool Refill() {
      if (end - in >= 8) [[likely]] {
        bits |= LoadLittleEndian<uint64_t>(in) << count;
        in += (63 - count) / 8;
        count |= 56;
        return true;
      }
      for (; in < end && count < 56; count += 8) bits |= uint64_t{*in++} << count;
      return count >= kMostTokenBits;
    }
    void Drop(int size) {
      bits >>= size;
      count -= size;
    }
  };

  [[gnu::always_inline]] Stop Expand(BitReader& reader, ByteRoom window, size_t& at, size_t mark) const {
    const bool coded_literals = coded_literals_;
    const uint32_t dictionary_bits = dictionary_bits_;
    while (at < mark) {
      if (!reader.Refill() && more_follows_) return Stop::kNeedsInput;
      const uint64_t bits = reader.bits >> 1;
      if (!(reader.bits & 1)) {
        const Symbol literal = coded_literals ? kLiteralSymbols[bits] : Symbol{uint8_t(bits), 8};
        reader.Drop(1 + literal.size);
        if (reader.count < 0) return Stop::kDamage;
        if (at == window.size()) return Stop::kNoRoom;
        window[at++] = literal.value;
        continue;
      }
      const LengthSymbol& symbol = kLengthSymbols[bits];
      const uint32_t length = symbol.base + (bits >> symbol.code_size & symbol.extra_mask);
      reader.Drop(1 + symbol.whole_size);
      if (length == kEndLength) return reader.count < 0 ? Stop::kDamage : Stop::kEnd;

      const Symbol high = kDistanceSymbols[reader.bits];
      const uint32_t low_bits = length == 2 ? 2 : dictionary_bits;
      const uint32_t distance =
          (high.value << low_bits) + (reader.bits >> high.size & ((1u << low_bits) - 1)) + 1;
      reader.Drop(high.size + low_bits);
      if (reader.count < 0 || distance > at) return Stop::kDamage;
      if (length > window.size() - at) return Stop::kNoRoom;
      Repeat(window.data() + at, distance, length, window.size() - at);
      at += length;
    }
    return Stop::kReachedMark;
  }

  BitReader reader_;
  bool more_follows_ = false;
  bool coded_literals_ = false;
  uint32_t dictionary_bits_ = 0;
};

// ---- Between callbacks

// Returns the place of a state in a host's engine area, which may lie at any address.
template <class State>
void* PlaceFor(void* engine_area) {
  static_assert(sizeof(State) + alignof(State) <= kZipEngineAreaSize);
  size_t room = kZipEngineAreaSize;
  return std::align(alignof(State), sizeof(State), engine_area, room);
}

uint32_t ReadPiece(ZipReadFunc read, void* user, uint8_t* buffer, uint32_t most) {
  uint32_t size = most;
  return std::min(read(buffer, &size, user), most);
}

struct CallbackSink {
  ZipWriteFunc write;
  void* user;
  bool operator()(uint8_t* data, uint32_t size) const {
    write(data, &size, user);
    return true;
  }
};

struct StreamEncoder {
  Encoder<CallbackSink> encoder;
  uint8_t window[3 * kLargestDictionary] = {};
};

struct StreamDecoder {
  uint8_t input[2048];
  // The window holds the last piece, the next one, and a copy that passes its end.
  uint8_t window[2 * kLargestDictionary + 1024];
};

}  // namespace

uint32_t Implode(ByteView source, uint8_t* destination, uint32_t capacity) {
  const bool can_be_stored = source.size() <= capacity;
  if (can_be_stored && source.size() + source.size() / 4 >= capacity && LooksLikeNoise(source)) return 0;
  uint32_t size = 0;
  Encoder encoder(kZipAscii, 6, [&](const uint8_t* piece, uint32_t piece_size) {
    if (piece_size >= capacity - size) return false;
    if (destination) std::memcpy(destination + size, piece, piece_size);
    size += piece_size;
    return true;
  });
  return encoder.Encode(source, 0, source.data(), source.data() + source.size()) && encoder.Finish() ? size
                                                                                                     : 0;
}

Expansion Explode(ByteView source, ByteRoom destination) {
  Decoder decoder;
  if (decoder.Start(source, false) != 0) return {Expansion::kDamaged, 0};
  size_t size = 0;
  const Decoder::Stop stop = decoder.Expand(destination, size, SIZE_MAX);
  return {stop == Decoder::Stop::kEnd      ? Expansion::kWhole
          : stop == Decoder::Stop::kNoRoom ? Expansion::kTooLong
                                           : Expansion::kDamaged,
          uint32_t(size)};
}

uint32_t ZipImplodeF(ZipReadFunc read, ZipWriteFunc write, void* engine_area, void* user, uint32_t type,
                     uint32_t dictionary_size) {
  if (dictionary_size != 1024 && dictionary_size != 2048 && dictionary_size != 4096) return kZipBadDictionary;
  if (type > kZipAscii) return kZipBadType;
  auto& [encoder, window] = *new (PlaceFor<StreamEncoder>(engine_area)) StreamEncoder{
      {type, uint32_t(std::countr_zero(dictionary_size / 64)), {write, user}}};

  uint32_t position = 0, filled = 0, done = 0;
  while (uint32_t count =
             ReadPiece(read, user, window + filled, std::min<uint32_t>(4096, sizeof window - filled))) {
    filled += count;
    if (filled < sizeof window) continue;
    const uint8_t* next = encoder.Encode(window, position, window + done, window + filled - kLongestWritten);
    const uint32_t forgotten = uint32_t(next - window) - kLargestDictionary;
    filled -= forgotten;
    std::memmove(window, window + forgotten, filled);
    position += forgotten;
    done = kLargestDictionary;
  }
  encoder.Encode({window, filled}, position, window + done, window + filled);
  encoder.Finish();
  return 0;
}

uint32_t ZipExplodeF(ZipReadFunc read, ZipWriteFunc write, void* engine_area, void* user) {
  auto& [input, window] = *new (PlaceFor<StreamDecoder>(engine_area)) StreamDecoder;
  const CallbackSink sink{write, user};
  Decoder decoder;
  uint32_t first = 0;
  while (first < Decoder::kLeastStart) {
    const uint32_t count = ReadPiece(read, user, input + first, sizeof input - first);
    if (count == 0) break;
    first += count;
  }
  if (uint32_t fault = decoder.Start({input, first}, true)) return fault;

  size_t size = 0, passed = 0;
  for (;;) {
    const Decoder::Stop stop = decoder.Expand(window, size, passed + kLargestDictionary);
    if (stop == Decoder::Stop::kNeedsInput) {
      const uint32_t count = ReadPiece(read, user, input, sizeof input);
      decoder.Feed({input, count}, count > 0);
    } else if (stop == Decoder::Stop::kReachedMark) {
      size -= passed;
      std::memmove(window, window + passed, size);
      sink(window, kLargestDictionary);
      passed = kLargestDictionary;
    } else {
      if (size > passed) sink(window + passed, uint32_t(size - passed));
      return stop == Decoder::Stop::kEnd ? 0u : kZipDamaged;
    }
  }
}
