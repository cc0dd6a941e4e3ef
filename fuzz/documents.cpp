// Fuzzes documents of records, in all three forms. The first byte tells the form.
#include "fuzz/fixture.h"
#include "siblings/test_hooks.h"
#include "tests/rowsets/with_trees.h"
#include "zqkrnl/ginstfile.h"
#include "zqkrnl/mem.h"

namespace {

constexpr uint32_t kEverything = kDocInstanceState | kDocLineStates | kDocValueStates | kDocAllowances;

class Documents : public ReaderOn<WithTrees> {
 public:
  Documents() {
    StartOrders();
    order_ = ReadOrder(u"1");
    EditEverywhere(order_);
    siblings::TraceCollectLines(&checks_);
  }

 private:
  std::vector<std::string> Seeds() override {
    std::vector<std::string> seeds;
    for (const char form : {0, 1, 2}) {
      void* block = nullptr;
      uint32_t size = 0;
      GinstSaveGInstToBufF(CardInstGetRootGInstH(order_), &block, form == 1, true, false, false, form == 2,
                           nullptr, kEverything, nullptr, nullptr, &size);
      seeds.push_back(form + std::string(static_cast<char*>(block), size));
      MemFreeF(block);
    }
    return seeds;
  }

  void Read(const std::string& bytes) override {
    checks_.clear();
    if (bytes.empty()) return;
    GinstReadGInstFromBufF(CardInstGetRootGInstH(order_), bytes.data() + 1,
                           static_cast<uint32_t>(bytes.size() - 1), bytes[0] == 1, false, bytes[0] == 2,
                           kEverything, nullptr, nullptr, nullptr);
    Describe(order_);
  }

  _CardInstS* order_ = nullptr;
  // The trace lines of the current document. Those of all documents would fill the memory.
  std::vector<siblings::TraceLine> checks_;
};

}  // namespace

std::unique_ptr<Reader> MakeReader() { return std::make_unique<Documents>(); }
