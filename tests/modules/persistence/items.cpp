/*
 * Checks how persistent items are kept in memory, collected from tools, applied to them and
 * carried through a file section. Create adds items directly, while Register puts the fixture's
 * callbacks behind a category: Enumerate and GetData feed PersCollectItemsF, Apply receives items
 * from PersApplyItemsF, and Check can turn an item away as it is added. The tests steer the
 * callbacks through state_, failing_tool_ and applying_deletes_all_ and read applied_ afterwards.
 * Applying matching items needs a registered category; Create does not.
 */
#include "tests/support/stored_items.h"
#include "zqkrnl/mem.h"

namespace {

// Copies the bytes into a MemAllocP block without a terminator. The callbacks hand such blocks
// over and do not free them, so whoever calls the callbacks has to.
void* BlockOf(std::string_view bytes) {
  auto* block = static_cast<char*>(MemAllocP(bytes.size()));
  bytes.copy(block, bytes.size());
  return block;
}

class PersistenceItems : public WithStoredItems {
 protected:
  static ResultCode Create(uint32_t category, std::string_view tag, std::string_view user_data,
                           std::string_view data, uint32_t type = 7) {
    const siblings::BlobHandle blob = NewData(data);
    const ResultCode result = PersCreateItemF(category, type, tag.data(), tag.size(), "v", 1, blob,
                                              user_data.data(), user_data.size());
    // A refused item does not take over its blob, so it is freed here; after a success the blob
    // must be left alone.
    if (result != kSuccess) siblings::BlobFreeF(blob);
    return result;
  }

  // Registers a component with the tools A, B and C.
  ResultCode Register(uint32_t category) {
    // GetData and Apply get the fixture as their context. Enumerate and Check get null and must
    // not use theirs.
    return PersAddPersistenceTypeF(category, 7, Enumerate, nullptr, GetData, this, Apply, this, Check,
                                   nullptr);
  }
  static ResultCode Enumerate(void*, void*** tags, uint32_t** sizes, uint32_t* count) {
    *count = 3;
    *tags = static_cast<void**>(MemAllocP(3 * sizeof(void*)));
    *sizes = static_cast<uint32_t*>(MemAllocP(3 * sizeof(uint32_t)));
    for (int i = 0; i < 3; ++i) {
      (*tags)[i] = BlockOf({&"ABC"[i], 1});
      (*sizes)[i] = 1;
    }
    return kSuccess;
  }
  static ResultCode GetData(void* context, const void* tag, uint32_t, void** data, uint32_t* size,
                            void** valid, uint32_t* valid_size) {
    const auto& self = *static_cast<PersistenceItems*>(context);
    const char tool = *static_cast<const char*>(tag);
    // Fails before any output is set, so this tool leaves no block behind for the collector to
    // free.
    if (tool == self.failing_tool_) return kInputOutputError;
    *data = BlockOf(tool + self.state_);
    *size = 1 + self.state_.size();
    *valid = BlockOf("v");
    *valid_size = 1;
    return kSuccess;
  }
  static ResultCode Apply(void* context, _PersItemS* item) {
    auto& self = *static_cast<PersistenceItems*>(context);
    self.applied_.push_back(DataOf(item));
    // Deletes the items while PersApplyItemsF is still walking through them.
    if (self.applying_deletes_all_) Forget();
    return kSuccess;
  }
  // The comparison doubles as the result code: "stale" gives a nonzero code, which refuses the
  // item.
  static ResultCode Check(void*, _PersItemS* item, bool) { return DataOf(item) == "stale"; }

  std::string state_ = "1";
  char failing_tool_ = 0;
  bool applying_deletes_all_ = false;
  Texts applied_;
};

TEST_F(PersistenceItems, TheKeyIsTypeTagAndUserData) {
  EXPECT_EQ(Create(1, "tag", "ann", "first"), kSuccess);
  EXPECT_EQ(Create(2, "tag", "ann", "other category"), kAlreadyExists);
  // Empty user data clashes with the item of "ann", whereas "anna" below is a key of its own. The
  // category is not part of the key.
  EXPECT_EQ(Create(1, "tag", "", "no user data"), kAlreadyExists);
  EXPECT_EQ(Create(2, "tag", "anna", "second"), kSuccess);
  EXPECT_EQ(Create(1, "tag", "ann", "other type", 8), kSuccess);
  // Null user data matches whatever an item has, so this finds "second" although it was stored
  // under "anna".
  EXPECT_EQ(DataOf(PersFindPersistenceH(nullptr, 7, "tag", 3, nullptr, 0)), "second");
  _PersItemS* first = PersFindPersistenceH(nullptr, 7, "tag", 3, "ann", 3);
  char user_data[4] = {};
  EXPECT_EQ(PersGetUserDataF(first, user_data, nullptr), kSuccess);
  EXPECT_STREQ(user_data, "ann");
  // Takes both items of category 1, of type 7 and of type 8. The handle in first is stale from
  // here on and must be refused.
  PersDelAllPersistenceV(1);
  EXPECT_EQ(AllData(), Texts{"second"});
  EXPECT_EQ(PersDelPersistenceF(first), kBadHandle);
}

TEST_F(PersistenceItems, ARefusedItemVanishesInSilence) {
  ASSERT_EQ(Register(2), kSuccess);
  EXPECT_EQ(Register(2), kAlreadyExists);
  EXPECT_EQ(Create(2, "tag", "", "stale"), kSuccess);
  EXPECT_EQ(AllData(), Texts());
}

TEST_F(PersistenceItems, CollectingReplacesStopsAtAFailureAndFreesAll) {
  Register(1);
  Register(2);
  Register(3);
  ASSERT_EQ(PersCollectItemsF(2, "ann", 3), kSuccess);
  state_ = "2";
  failing_tool_ = 'B';
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  EXPECT_EQ(PersCollectItemsF(2, "ann", 3), kInputOutputError);
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
  // A was replaced before B failed, and C was not reached: it would have become "C2".
  EXPECT_EQ(AllData(), (Texts{"A2", "B1", "C1"}));
}

TEST_F(PersistenceItems, ApplyingTakesExactlyItsKeyAndSurvivesDeletions) {
  Create(2, "A", "ann", "a");
  Create(2, "B", "ann", "b");
  Create(2, "A", "bob", "not hers");
  // No item has empty user data, so there is nothing to apply and a missing component does not
  // matter. With "ann" two items match, and the same lack gives kNotFound.
  EXPECT_EQ(PersApplyItemsF(2, nullptr, 0), kSuccess);
  EXPECT_EQ(PersApplyItemsF(2, "ann", 3), kNotFound);
  Register(2);
  EXPECT_EQ(PersApplyItemsF(2, "ann", 3), kSuccess);
  applying_deletes_all_ = true;
  EXPECT_EQ(PersApplyItemsF(2, "ann", 3), kSuccess);
  // The newer item is applied first: "b" and "a" in the first run. In the second, applying "b"
  // deletes everything, so "a" does not follow.
  EXPECT_EQ(applied_, (Texts{"b", "a", "b"}));
}

TEST_F(PersistenceItems, ASectionHoldsWhatCanBeReadBack) {
  const auto write = [](_BufFileS* file) { return PersSaveCatToUVltF(file, 0, nullptr, 0); };
  PersAddToolFormatF(0, 7, "U", 1, kPersUser, u"ANN", nullptr, 0, "local", 5);
  Create(0, std::string(kPersMostTag + 1, 't'), "", "too large");
  Create(2, "other", "", "other category");
  PersAddToolFormatF(0, 7, "S", 1, kPersSystem, u"TILL", nullptr, 0, "shared", 6);
  Create(0, "tag", {"\1\0\0\0", 4}, "no level");
  const std::string section = WriteSection(write);
  EXPECT_EQ(boxes_.Take().size(), 1u);
  // The item added last comes first. After ten leading bytes follow type 7, tag length 3 with
  // "tag", length 1 with "v", and 4 as the length of the user data, each number in four bytes with
  // the lowest first.
  EXPECT_EQ(section.substr(0, 30),
            std::string("\xFF\xFF\xFF\xFF\x58\1\0\0\0\0\7\0\0\0\3\0\0\0tag\1\0\0\0v\4\0\0\0", 30));
  EXPECT_EQ(ReadSection(section, PersReadItemsF), kSuccess) << "they take the places of those in memory";
  Forget();
  EXPECT_EQ(ReadSection(section, PersReadItemsF), kSuccess);
  EXPECT_EQ(AllData(), (Texts{"no level", "shared"}));
  ExpectDamageIsSurvived(section, PersReadItemsF);
}

}  // namespace
