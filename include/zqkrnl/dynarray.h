// Arrays that hold their first elements inside the object, and move to the heap when they outgrow that.
#pragma once

#include <algorithm>
#include <memory>
#include <string_view>

#include "zqkrnl/base.h"

template <class Element, uint32_t kInside>
class ZQ_CLASS DynArrayBase {
 public:
  DynArrayBase() = default;
  virtual ~DynArrayBase() = default;
  DynArrayBase(const DynArrayBase&) = delete;
  DynArrayBase& operator=(const DynArrayBase&) = delete;

  uint32_t GetCount() const { return count_; }
  uint32_t GetCapacity() const { return capacity_; }
  Element& operator[](uint32_t index) { return Slots()[index]; }
  const Element& operator[](uint32_t index) const { return (heap_ ? heap_.get() : inside_)[index]; }

  void Clear() { count_ = 0; }  // keeps the capacity
  // Throws std::bad_alloc, and then stays as it was.
  void Append(Element element) {
    if (count_ == capacity_) {
      auto larger = std::make_unique<Element[]>(size_t{capacity_} * 2);
      std::copy_n(Slots(), count_, larger.get());
      heap_ = std::move(larger);
      capacity_ *= 2;
    }
    Slots()[count_++] = element;
  }

 private:
  Element* Slots() { return heap_ ? heap_.get() : inside_; }

  uint32_t capacity_ = kInside, count_ = 0;
  std::unique_ptr<Element[]> heap_;
  Element inside_[kInside] = {};
};

// An array of texts, which it only borrows.
template <uint32_t kInside>
class ZQ_CLASS DynArrayPsz : public DynArrayBase<char16_t*, kInside> {
 public:
  bool Contains(std::u16string_view text) const {  // case counts
    for (uint32_t i = 0; i < this->GetCount(); ++i) {
      if (text == (*this)[i]) return true;
    }
    return false;
  }
};

extern template class DynArrayBase<char16_t*, 32>;
extern template class DynArrayPsz<32>;
