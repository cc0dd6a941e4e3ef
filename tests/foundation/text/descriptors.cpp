#include "zqkrnl/strdesc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <random>
#include <string>
#include <vector>

namespace {

using std::u16string;
using Names = std::vector<const char16_t*>;

struct Record {
  uint8_t tag;
  char16_t name[17];
  uint8_t kind;
  int32_t count;
  int32_t behind;  // no descriptor tells of it
};
static_assert(offsetof(Record, kind) == 36 && offsetof(Record, count) == 40);

const char16_t* const kNames[] = {u"", u"Name", u"Kind", u"Count"};
const char16_t* const kDescriptors[] = {u"FIX_B=1,126", u"STRING=1,16", u"ENUM_B=Low:1,High:2", u"INT"};

Record Sample() { return {'~', u"abc", 2, -5, 77}; }

using Answer = std::pair<ResultCode, u16string>;

// Returns the result code, and the text when that is kSuccess.
Answer Get(const Record& record, const char16_t* name, uint32_t size = 20) {
  char16_t text[21] = u"####################";
  ResultCode result = StrGetStructMemberF(&record, 4, kNames, kDescriptors, name, text, size);
  EXPECT_EQ(text[20], 0);
  return {result, result == kSuccess ? text : u""};
}

struct Updated {
  ResultCode result;
  int32_t failed;
};
Updated Update(Record& record, const Names& names, const Names& values) {
  Updated updated;
  updated.result = StrUpdateStructMemberF(
      &record, sizeof record, 4, kNames, kDescriptors, static_cast<uint32_t>(values.size()),
      names.empty() ? nullptr : names.data(), values.data(), &updated.failed);
  return updated;
}

TEST(StructDescriptors, GiveTypeOffsetAndSize) {
  const Names descriptors = {u"FIX_B=1,0",   u"STRING=1,16", u"ENUM_B=Low:1,High:2", u"INT",      u"sh",
                             u"ASTRING=0,4", u"FIX_I=7",     u"BYTES=1,5",           u"ENUM=a:1", u"F=3,1",
                             u"USTRING=0,0"};
  const uint32_t count = static_cast<uint32_t>(descriptors.size());
  std::vector<uint32_t> types(count), offsets(count), sizes(count);
  EXPECT_EQ(
      StrGetStructMemberInfoF(nullptr, count, descriptors.data(), types.data(), offsets.data(), sizes.data()),
      kSuccess);
  EXPECT_EQ(types, (std::vector<uint32_t>{8, 5, 2, 1, 0, 6, 10, 11, 2, 8, 7}));
  EXPECT_EQ(offsets, (std::vector<uint32_t>{0, 2, 36, 40, 44, 46, 52, 56, 61, 62, 66}));
  EXPECT_EQ(sizes, (std::vector<uint32_t>{1, 16, 1, 4, 2, 4, 4, 5, 1, 3, 0}));
}

TEST(StructDescriptors, BadOnesAreRefused) {
  for (const char16_t* bad :
       {u"", u"=1", u"FLOAT", u"SHORTER", u"STRING", u"STRING=", u"STRING=5", u"ENUM_B", u"ENUM_B=a",
        u"ENUM_B=a:1,b", u"FIX_S", u"FIX_B=1", u"BYTES=3", u"STRING=0,-1", u"STRING=0,2147483647"}) {
    uint32_t type, offset, size;
    EXPECT_EQ(StrGetStructMemberInfoF(nullptr, 1, &bad, &type, &offset, &size), kBadRecord)
        << testing::PrintToString(u16string(bad));
  }
}

TEST(StructMembers, AreReadByName) {
  Record record = Sample();
  EXPECT_EQ(Get(record, u"name"), Answer(kSuccess, u"abc"));
  EXPECT_EQ(Get(record, u"KIND"), Answer(kSuccess, u"High"));
  EXPECT_EQ(Get(record, u"Count"), Answer(kSuccess, u"-5"));
  EXPECT_EQ(Get(record, u"name", 3), Answer(kSuccess, u"ab")) << "cut at the size";
  EXPECT_EQ(Get(record, u"Other").first, kNotFound);
  EXPECT_EQ(Get(record, u"").first, kNotFound) << "a filler has no name";
  record.kind = 3;
  EXPECT_EQ(Get(record, u"Kind").first, kBadParameter);
  std::fill(std::begin(record.name), std::end(record.name), u'x');
  EXPECT_EQ(Get(record, u"Name").second, u16string(16, u'x')) << "a text without its terminator";
}

TEST(StructMembers, ChangeAllOrNone) {
  Record record = Sample();
  Updated updated = Update(record, {u"Name", u"Kind"}, {u"", u"High"});
  EXPECT_EQ(updated.result, kBadParameter);
  EXPECT_EQ(updated.failed, 0);
  updated = Update(record, {u"Kind", u"Name"}, {u"Medium", u"new"});
  EXPECT_EQ(updated.result, kBadParameter);
  EXPECT_EQ(updated.failed, 0);
  updated = Update(record, {u"Name", u"Unknown"}, {u"new", u"x"});
  EXPECT_EQ(updated.result, kNotFound);
  EXPECT_EQ(updated.failed, -1);
  EXPECT_EQ(Update(record, {u"Name"}, {u"12345678901234567"}).result, kBadParameter);
  EXPECT_EQ(std::memcmp(record.name, Sample().name, sizeof record.name), 0);
  EXPECT_EQ(record.kind, 2);

  EXPECT_EQ(Update(record, {u"name", u"Kind"}, {u"ABC", u"LOW"}).result, kSuccess);
  EXPECT_EQ(u16string(record.name), u"ABC");
  EXPECT_EQ(record.kind, 1);
  EXPECT_EQ(record.count, -5);
  EXPECT_EQ(record.behind, 77);
}

TEST(StructMembers, AWholeRecordIsMadeAnew) {
  for (const Names& names : {Names{u"Count", u"Kind", u"Name"}, Names{}}) {
    Record record = Sample();
    record.tag = 1;
    Names values = {u"9", u"Low", u"x"};
    if (names.empty()) std::reverse(values.begin(), values.end());
    EXPECT_EQ(Update(record, names, values).result, kSuccess);
    EXPECT_EQ(record.tag, '~');
    EXPECT_EQ(u16string(record.name, 17), u"x" + u16string(16, 0));
    EXPECT_EQ(record.kind, 1);
    EXPECT_EQ(record.count, 9);
    EXPECT_EQ(record.behind, 0);
  }
  Record record = Sample();
  EXPECT_EQ(Update(record, {}, {u"x"}).result, kBadParameter) << "values are missing";
  EXPECT_EQ(record.count, -5);
}

TEST(StructMembers, NothingIsWrittenBehindTheRecord) {
  Record record = Sample();
  int32_t failed;
  const char16_t* value = u"7";
  EXPECT_EQ(StrUpdateStructMemberF(&record, 42, 4, kNames, kDescriptors, 1, kNames + 3, &value, &failed),
            kBadRecord);
  EXPECT_EQ(record.count, -5);
}

TEST(StructMembers, EveryTypeComesBack) {
  struct Case {
    const char16_t *descriptor, *value, *read;
  };
  const Case cases[] = {
      {u"SHORT", u"-32768", u"-32768"},
      {u"ENUM_S=Minus:-1,Zero:0", u"minus", u"Minus"},
      {u"ENUM_I=Big:70000,Zero:0", u"Big", u"Big"},
      {u"ENUM_B=All:255", u"All", u"All"},
      {u"ASTRING=0,8", u"été €", u"été €"},
      {u"FIX_B=3,5", u"", u"5"},
      {u"FIX_S=-7", u"", u"-7"},
      {u"BYTES=1,4", u"0AFF", u"0AFF"},
  };
  const char16_t* name = u"x";
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(u16string(c.descriptor)));
    alignas(4) uint8_t record[16];
    int32_t failed;
    EXPECT_EQ(
        StrUpdateStructMemberF(record, sizeof record, 1, &name, &c.descriptor, 1, &name, &c.value, &failed),
        kSuccess);
    char16_t text[16] = u"----";  // for BYTES, the length of the text tells that two bytes are wanted
    EXPECT_EQ(StrGetStructMemberF(record, 1, &name, &c.descriptor, name, text, 16), kSuccess);
    EXPECT_EQ(u16string(text), c.read);
  }
  const char16_t* descriptor = u"BYTES=1,4";
  for (const char16_t* bad : {u"", u"0A0", u"0a", u"0102030405"}) {
    uint8_t record[4];
    int32_t failed;
    EXPECT_EQ(StrUpdateStructMemberF(record, 4, 1, &name, &descriptor, 1, &name, &bad, &failed),
              kBadParameter);
    EXPECT_EQ(failed, 0);
  }
}

TEST(StructMembers, ANumberThatDoesNotFitIsRefused) {
  const char16_t *name = u"x", *descriptor = u"SHORT";
  for (const char16_t* value : {u"32768", u"-32769", u"70000"}) {
    int16_t member = 7;
    int32_t failed;
    EXPECT_EQ(StrUpdateStructMemberF(&member, 2, 1, &name, &descriptor, 1, &name, &value, &failed),
              kBadParameter);
    EXPECT_EQ(member, 7);
  }
}

TEST(StructDescriptors, AnyTextsGiveAnswersWithinTheRecord) {
  const char16_t* pieces[] = {u"SHORT", u"INT", u"ENUM_B", u"STRING",      u"ASTRING", u"FIX_B", u"FIX_I",
                              u"BYTES", u"=",   u"=",      u",",           u":",       u"a:1",   u"0",
                              u"1",     u"7",   u"-2",     u"99999999999", u"0AFF"};
  std::mt19937 random(11);
  auto any_text = [&] {
    u16string text;
    for (uint32_t i = random() % 6; i > 0; --i) text += pieces[random() % std::size(pieces)];
    return text;
  };
  const char16_t* names[] = {u"a", u"", u"b"};
  for (int round = 0; round < 20'000; ++round) {
    u16string descriptors[] = {any_text(), any_text(), any_text()},
              values[] = {any_text(), any_text(), any_text()};
    const char16_t* descriptor_list[] = {descriptors[0].c_str(), descriptors[1].c_str(),
                                         descriptors[2].c_str()};
    const char16_t* value_list[] = {values[0].c_str(), values[1].c_str(), values[2].c_str()};
    std::vector<uint32_t> record(random() % 8);
    auto size = static_cast<uint32_t>(record.size() * 4);
    int32_t failed;
    ResultCode result = StrUpdateStructMemberF(record.data(), size, 3, names, descriptor_list, 3,
                                               round % 2 ? names : nullptr, value_list, &failed);
    if (result != kSuccess) continue;
    std::vector<char16_t> text(1 + random() % 9);
    StrGetStructMemberF(record.data(), 3, names, descriptor_list, u"b", text.data(),
                        static_cast<uint32_t>(text.size()));
  }
}

}  // namespace
