// What the binary and the XML form of documents share: the walk that writes the lines of a tree, the state
// word and the signatures.
#pragma once

#include <memory>

#include "rowsets/cards/card.h"
#include "rowsets/lines/visiting.h"
#include "zqkrnl/ginstfile.h"

class KXStream;
class XmlInterface;

namespace documents {

// What the caller of an exported operation asks for.
struct Settings {
  uint32_t options = 0;  // _DocumentOptionE
  bool with_children = false, only_modified = false, screen_values = false;
  const char16_t* name_space = nullptr;
  _XMLPrefixS prefixes = {};

  bool Has(uint32_t option) const { return options & option; }
};

// What a document says about an instance before its lines. A record has only the last two.
struct InstanceHeader {
  uint32_t line_count = 0, current_line = 0, deleted_lines = 0;
  uint32_t changed_since_reset = 1;
  uint32_t state_word = 1;
};
// Bits of the state word, whose other bits are the allowances. Only records have the last two.
inline constexpr uint32_t kAllLinesRead = 1, kLacksRow = 0x80, kIsNewRecord = 0x100;
void TakeAllowances(_GrpInstS& instance, uint32_t state_word);
void TakeRecordState(_GrpInstS& record, uint32_t state_word);

// Reads a record whose key was edited. It stands in the document twice, first under the key of its row; this
// reads the second.
template <class Read>
ResultCode ReadUnderEditedKey(_GrpInstS& record, Read read) {
  // The first stays if the second can't be read.
  if (ResultCode result = StoreCurrentLine(record)) return result;
  const LineKey key = OldKeyOf(record);
  const ResultCode result = read();
  if (!result) OldKeyOf(record) = key;
  return result;
}

// These return a number that stands for the layout of lines. Stored files hold it, and readers refuse a
// document with another one.
uint32_t SignatureOf(const _GrpInstS& instance);
uint32_t SignatureOf(const _CardGrpS& card_group);

// Leads the lines of a tree through the fields, from which the binary or the XML writer takes them. The first
// failure ends the walk.
class Writer {
 public:
  explicit Writer(const Settings& settings) : settings_(settings) {}
  virtual ~Writer() = default;

 protected:
  // Both make the instance active meanwhile, and leave it as it was.
  ResultCode WriteInstance(_GrpInstS& instance, bool with_children, bool only_modified);
  ResultCode WriteCurrentLine(_GrpInstS& instance);  // writes nothing when there is none

  virtual ResultCode BeginInstance(_GrpInstS& instance, const InstanceHeader& header) = 0;
  virtual ResultCode WriteValues(_GrpInstS& instance, uint32_t state, bool with_children) = 0;
  // Writes a record whose key was edited, while the fields hold the key of its row. WriteValues follows.
  virtual ResultCode WriteValuesOfRow(_GrpInstS& record) = 0;
  virtual ResultCode BeginChild(bool is_present) = 0;  // for each slot
  // Writes the entries of the deleted-line list, when it has any. The instance has no current line meanwhile.
  virtual ResultCode WriteDeletedLines(_GrpInstS& list) = 0;
  virtual ResultCode EndInstance() = 0;

  const Settings settings_;

 private:
  ResultCode WriteUnderKeyOfRow(_GrpInstS& record);
  ResultCode WriteLine(_GrpInstS& instance, bool with_children, bool only_modified);
  ResultCode WriteList(_GrpInstS& list, InstanceHeader header, bool with_children, bool only_modified);
};

// ---- For both readers

// While a document is read into a card, handlers that ask for details get what is there by then: those in the
// database belong to other values.
class FilledCard {
 public:
  explicit FilledCard(const _CardInstS* card) : outer_(std::exchange(card_, card)) {}
  ~FilledCard() { card_ = outer_; }
  FilledCard(const FilledCard&) = delete;
  static bool Is(const _CardInstS& card) { return card_ == &card; }

 private:
  static inline thread_local const _CardInstS* card_ = nullptr;
  const _CardInstS* const outer_;
};

// Empties an instance, with all below it and its saved positions.
ResultCode EmptyForReading(_GrpInstS& instance);
// Returns the child in that slot of the current line, and makes it if need be. The instance must be active.
// Returns null after a failure.
_GrpInstS* ChildToRead(_GrpInstS& instance, uint32_t slot);

// Takes care of the current line of an active instance, which has been saved, while a reader fills the
// fields. A list is on line 0 for that long, so that no handler meets half a line.
class ReplacedLine {
 public:
  explicit ReplacedLine(_GrpInstS& instance);
  // Makes the fields the new content of the line, unless `result` is a failure. That is handed back, and the
  // line is as it was.
  ResultCode Conclude(ResultCode result) const;

 private:
  _GrpInstS& instance_;
  const InstanceRef living_;
  const HeldLine line_;
};

// ---- The two forms. Readers are called with the line events frozen; that of a line with the instance active
// and on a line.

enum class Subject { kLine, kInstance, kCard };

// What a document is written from or read into. For a card, `instance` is its root, and may be null.
struct Document {
  Subject subject;
  _GrpInstS* instance;
  _CardInstS* card = nullptr;
};

ResultCode WriteBinary(const Document& document, KXStream& stream, const Settings& settings);
ResultCode ReadBinary(const Document& document, KXStream& stream, const Settings& settings);
ResultCode WriteXml(const Document& document, XmlInterface& writer, const Settings& settings);
// Reads an XML document. With `checks_signature` one whose signature does not fit the instance is refused;
// one without a signature is read.
ResultCode ReadXml(const Document& document, XmlInterface& reader, const Settings& settings,
                   bool checks_signature);

}  // namespace documents
