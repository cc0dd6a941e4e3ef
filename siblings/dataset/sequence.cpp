// The order of a data set's elements.
//
//   branch   up to 64 nodes, and how many elements lie below each
//   leaf     up to 64 elements, each of which knows its leaf
//
// All leaves lie at one depth. An index is found from the root down by subtracting counts, the index of an
// element from its leaf up by adding them. A full node is split before an element goes in below it. Nodes are
// not joined, only dropped when they are empty: the depth stays logarithmic in the number of insertions.
#include <algorithm>
#include <numeric>

#include "siblings/dataset/store.h"

namespace siblings {

constexpr uint32_t kNodeRoom = 64;

struct SequenceBranch;

struct SequenceNode {
  const bool is_leaf;
  uint32_t used = 0;
  SequenceBranch* parent = nullptr;
};

struct SequenceLeaf : SequenceNode {
  SequenceLeaf() : SequenceNode{true} {}
  Element* elements[kNodeRoom];
};

struct SequenceBranch : SequenceNode {
  SequenceBranch() : SequenceNode{false} {}
  uint32_t PlaceOf(const SequenceNode* node) const { return std::find(nodes, nodes + used, node) - nodes; }
  uint32_t counts[kNodeRoom];
  SequenceNode* nodes[kNodeRoom];
};

namespace {

using Node = SequenceNode;
using Leaf = SequenceLeaf;
using Branch = SequenceBranch;

Leaf& AsLeaf(Node* node) { return *static_cast<Leaf*>(node); }
Branch& AsBranch(Node* node) { return *static_cast<Branch*>(node); }

template <class Item>
void PutIn(Item* items, uint32_t used, uint32_t place, Item item) {
  std::copy_backward(items + place, items + used, items + used + 1);
  items[place] = item;
}

template <class Item>
void TakeOut(Item* items, uint32_t used, uint32_t place) {
  std::copy(items + place + 1, items + used, items + place);
}

// Finds the leaf of an index, which becomes the place in that leaf. The count of all elements leads to the
// end of the last leaf.
Leaf& Descend(Node* node, uint32_t& index) {
  while (!node->is_leaf) {
    Branch& branch = AsBranch(node);
    uint32_t place = 0;
    while (place + 1 < branch.used && index >= branch.counts[place]) index -= branch.counts[place++];
    node = branch.nodes[place];
  }
  return AsLeaf(node);
}

void CountUpwards(Node* node, int32_t change) {
  for (; node->parent; node = node->parent) node->parent->counts[node->parent->PlaceOf(node)] += change;
}

// Calls `visit` for every node, the leaves in their order and each branch after what lies below it.
template <class Visit>
void Walk(Node* node, Visit visit) {
  if (!node) return;
  for (uint32_t i = 0; !node->is_leaf && i < node->used; ++i) Walk(AsBranch(node).nodes[i], visit);
  visit(node);
}

void Delete(Node* node) { node->is_leaf ? delete &AsLeaf(node) : delete &AsBranch(node); }

// Moves all but the first `kept` places of a node into a new neighbour. The parent must have room for it.
void SplitNode(Node* node, uint32_t kept) {
  uint32_t moved = node->used - kept, count = moved;
  Node* neighbour;
  if (node->is_leaf) {
    auto* leaf = new Leaf;
    std::copy_n(AsLeaf(node).elements + kept, moved, leaf->elements);
    for (Element* element : std::span(leaf->elements, moved)) element->leaf = leaf;
    neighbour = leaf;
  } else {
    auto* branch = new Branch;
    std::copy_n(AsBranch(node).nodes + kept, moved, branch->nodes);
    std::copy_n(AsBranch(node).counts + kept, moved, branch->counts);
    for (Node* below : std::span(branch->nodes, moved)) below->parent = branch;
    count = std::accumulate(branch->counts, branch->counts + moved, 0u);
    neighbour = branch;
  }
  node->used = kept;
  neighbour->used = moved;
  Branch& parent = *(neighbour->parent = node->parent);
  uint32_t place = parent.PlaceOf(node);
  parent.counts[place] -= count;
  PutIn(parent.counts, parent.used, place + 1, count);
  PutIn(parent.nodes, parent.used++, place + 1, neighbour);
}

}  // namespace

Sequence::Sequence(std::span<Element* const> elements) : Sequence() {
  for (Element* element : elements) Insert(count_, *element);
}

Sequence::Sequence(Sequence&& other) noexcept { *this = std::move(other); }

Sequence& Sequence::operator=(Sequence&& other) noexcept {
  std::swap(root_, other.root_);
  std::swap(count_, other.count_);
  recent_ = other.recent_ = nullptr;
  return *this;
}

Sequence::~Sequence() { Walk(root_, Delete); }

// Finds a leaf as Descend does, and remembers it: lines are mostly visited in their order, each several
// times.
Leaf& Sequence::Locate(uint32_t& index) const {
  if (!recent_ || index < recent_first_ || index - recent_first_ >= recent_->used) {
    uint32_t place = index;
    recent_ = &Descend(root_, place);
    recent_first_ = index - place;
  }
  index -= recent_first_;
  return *recent_;
}

Element& Sequence::operator[](uint32_t index) const {
  Leaf& leaf = Locate(index);
  return *leaf.elements[index];
}

uint32_t Sequence::IndexOf(const Element& element) const {
  const Leaf& leaf = *element.leaf;
  uint32_t index = std::find(leaf.elements, leaf.elements + leaf.used, &element) - leaf.elements;
  for (const Node* node = &leaf; node->parent; node = node->parent) {
    for (uint32_t place = 0; node->parent->nodes[place] != node; ++place)
      index += node->parent->counts[place];
  }
  return index;
}

std::vector<Element*> Sequence::Range(uint32_t first, uint32_t end) const {
  std::vector<Element*> elements;
  elements.reserve(end - first);
  while (first < end) {
    uint32_t place = first;
    Leaf& leaf = Locate(place);
    uint32_t count = std::min(leaf.used - place, end - first);
    elements.insert(elements.end(), leaf.elements + place, leaf.elements + place + count);
    first += count;
  }
  return elements;
}

// Makes one step towards room at an index: splits the highest of the full nodes right above it.
void Sequence::Split(uint32_t index) {
  bool is_at_end = index == count_;
  Node* node = &Locate(index);
  while (node->parent && node->parent->used == kNodeRoom) node = node->parent;
  if (!node->parent) {
    auto* root = new Branch;
    root->used = 1;
    root->counts[0] = count_;
    root->nodes[0] = node;
    root_ = node->parent = root;
  }
  // Lines mostly come in their order: leaves that are filled that way stay nearly full.
  SplitNode(node, node->is_leaf && is_at_end ? kNodeRoom - 4 : kNodeRoom / 2);
}

void Sequence::Insert(uint32_t index, Element& element) {
  if (!root_) root_ = new Leaf;
  while (true) {
    uint32_t place = index;
    Leaf& leaf = Locate(place);
    if (leaf.used < kNodeRoom) {
      PutIn(leaf.elements, leaf.used++, place, &element);
      element.leaf = &leaf;
      CountUpwards(&leaf, 1);
      count_ += 1;
      return;
    }
    Split(index);
  }
}

void Sequence::Remove(uint32_t index) noexcept {
  Leaf& leaf = Locate(index);
  TakeOut(leaf.elements, leaf.used--, index);
  CountUpwards(&leaf, -1);
  count_ -= 1;
  if (leaf.used == 0) recent_ = nullptr;
  for (Node* node = &leaf; node && node->used == 0;) {
    Branch* parent = node->parent;
    if (parent) {
      uint32_t place = parent->PlaceOf(node);
      TakeOut(parent->counts, parent->used, place);
      TakeOut(parent->nodes, parent->used--, place);
    } else {
      root_ = nullptr;
    }
    Delete(std::exchange(node, parent));
  }
  while (root_ && !root_->is_leaf && root_->used == 1) {
    Delete(std::exchange(root_, AsBranch(root_).nodes[0]));
    root_->parent = nullptr;
  }
}

void Sequence::Replace(uint32_t index, Element& element) noexcept {
  Leaf& leaf = Locate(index);
  leaf.elements[index] = &element;
  element.leaf = &leaf;
}

void Sequence::Claim() noexcept {
  Walk(root_, [](Node* node) {
    for (uint32_t i = 0; node->is_leaf && i < node->used; ++i) AsLeaf(node).elements[i]->leaf = &AsLeaf(node);
  });
}

}  // namespace siblings
