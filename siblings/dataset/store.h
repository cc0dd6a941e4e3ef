// The store behind a data set. For the module's own files only.
#pragma once

#include <array>
#include <cstdlib>
#include <span>
#include <unordered_map>

#include "siblings/common/module.h"
#include "siblings/dataset.h"

namespace siblings {

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
using RawBytes = std::unique_ptr<std::byte[], FreeMemory>;
RawBytes NewRawBytes(size_t size);  // untouched; throws std::bad_alloc

struct SequenceNode;
struct SequenceLeaf;

struct Element {
  using Wrappers = std::array<void*, kDsetWrapperKinds>;
  RawBytes bytes;               // the header, then the data
  uint32_t size = 0, room = 0;  // of the data
  uint64_t bookmark = 0;
  std::unique_ptr<Wrappers> wrappers;  // null as long as all three are
  SequenceLeaf* leaf = nullptr;
};

// Elements in their order, as a tree of small arrays in which each branch knows how many lie below it. It
// only points to them. What throws std::bad_alloc has changed nothing.
class Sequence {
 public:
  Sequence() = default;
  explicit Sequence(std::span<Element* const> elements);
  Sequence(Sequence&& other) noexcept;
  Sequence& operator=(Sequence&& other) noexcept;
  ~Sequence();

  uint32_t count() const { return count_; }
  Element& operator[](uint32_t index) const;
  uint32_t IndexOf(const Element& element) const;
  std::vector<Element*> Range(uint32_t first, uint32_t end) const;

  void Insert(uint32_t index, Element& element);
  void Remove(uint32_t index) noexcept;
  void Replace(uint32_t index, Element& element) noexcept;
  // Makes its elements know their places again after they stood in another sequence.
  void Claim() noexcept;

 private:
  SequenceLeaf& Locate(uint32_t& index) const;
  void Split(uint32_t index);

  SequenceNode* root_ = nullptr;
  uint32_t count_ = 0;
  // The leaf that was used last, or null, and the index of its first element. Every change begins by locating
  // its own leaf, whose first index it does not move.
  mutable SequenceLeaf* recent_ = nullptr;
  mutable uint32_t recent_first_ = 0;
};

struct DataSet {
  // Makes an element with a bookmark, which is not in the sequence yet. A null header gives zeros.
  std::unique_ptr<Element> NewElement(const void* header, const void* data, uint32_t size);
  std::byte* DataOf(const Element& element) const { return element.bytes.get() + header_size; }
  std::byte* WorkBuffer();

  uint32_t record_size, header_size;
  uint32_t buffer_size;                // the largest record size so far: no element is longer
  bool has_outgrown_elements = false;  // some were written for a smaller record
  RawBytes buffer = {};                // made on first use
  std::unordered_map<uint64_t, std::unique_ptr<Element>> elements = {};  // by bookmark
  Sequence order = {};
  uint64_t last_bookmark = 0;
  uint64_t changes = 0;  // counts what adds, removes or moves elements
};

using DataSets = LiveObjects<DataSet, DsetHandle>;
extern InstanceBlocks<DataSets> data_sets;
DataSet* FindDataSet(DsetHandle handle);

}  // namespace siblings
