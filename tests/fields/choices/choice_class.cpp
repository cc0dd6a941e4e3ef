/*
 * Checks the object that owns a choice list and wraps the plain functions for it. Its life has
 * stages: CreateF sets the type, PutChoiceListF or SetChoiceV then provides the text, and
 * SetFldV(nullptr) or the end of the data instance takes it back to the start. Fill runs the first
 * two steps, and ExpectNotCreated describes how an object without a type answers. Edited lists are
 * read again with the plain functions to show that both agree on the format.
 */
#include "zqkrnl/kxchoicelst.h"

#include <memory>
#include <string>

#include "foundation/text/text_block.h"
#include "platform/failure_plan.h"
#include "tests/support/instance.h"

namespace {

using std::u16string;
using ChoiceObject = WithInstance;

void Fill(KXChoiceLst& object, const char16_t* list, uint32_t type = kFldAlphanumericChoice) {
  ASSERT_EQ(object.CreateF(type), kSuccess);
  // The object takes over the text, so no test frees it.
  ASSERT_EQ(object.PutChoiceListF(NewText(std::u16string_view(list))), kSuccess);
}

void ExpectNotCreated(KXChoiceLst& object) {
  char16_t text[] = u"A";
  uint32_t index;
  bool is_valid;
  EXPECT_EQ(object.GetTypeU(), 0u);
  EXPECT_EQ(object.GetChoiceListPsz(), nullptr);
  EXPECT_EQ(object.GetCountU(), 0u);
  EXPECT_EQ(object.AddChoiceU(nullptr, u"X", nullptr, 0), kNoChoice);
  EXPECT_EQ(object.RemoveChoiceF(0), kNotFound);
  EXPECT_EQ(object.ExtractChoiceI(0, text, 2, text, 2, text, 2), -1);
  // The list pointer passed here is an array on the stack, so the object has to refuse before it
  // takes hold of it.
  for (ResultCode result :
       {object.PutChoiceListF(text), object.GetNValueF(0, text, 2), object.GetNCodeF(0, text, 2),
        object.GetNDescF(0, text, 2), object.IsCodeValidF(text, &is_valid),
        object.IsValueValidF(text, &is_valid), object.FindValueF(text, &index, 0),
        object.FindCodeF(text, &index, 0), object.FindDescF(text, &index, 0),
        object.ConvertValueToCodeF(u"A", text, 2), object.ConvertCodeToValueF(u"A", text, 2),
        object.MergeChoiceListF(0, &object), object.SortChoiceListF(0, 0), object.BuildFromDbF(nullptr),
        object.BuildFromDbF(nullptr, u"", 0, 0), object.PopupF(nullptr, text, nullptr, 2, 0)})
    EXPECT_EQ(result, kBadHandle);
}

TEST_F(ChoiceObject, NeedsATypeAndThenAText) {
  KXChoiceLst object;
  ExpectNotCreated(object);
  // The type must be one with choices; a plain alphanumeric field is refused and leaves the object
  // uncreated.
  EXPECT_EQ(object.CreateF(kFldAlphanumeric), kBadParameter);
  EXPECT_EQ(object.CreateF(kFldLogical), kSuccess);
  EXPECT_EQ(object.CreateF(kFldLogical), kAlreadyExists);
  EXPECT_EQ(object.AddChoiceU(nullptr, u"A", nullptr, 0), kNoChoice);
  object.SetChoiceV(NewText(uint64_t{0}));
  // A position past the end appends, so 7 becomes index 0 in an empty list.
  EXPECT_EQ(object.AddChoiceU(nullptr, u"A", nullptr, 7), 0u);
  object.SetFldV(nullptr);
  ExpectNotCreated(object);
}

TEST_F(ChoiceObject, EditsAColourListThatThePlainFunctionsRead) {
  // The count is compared after the inner block has destroyed both objects, which shows that
  // replaced lists and the final ones are freed.
  const uint32_t blocks = MemGetHeapInfoP()->blocks;
  {
    KXChoiceLst colours, more;
    Fill(colours, u"1=R:Red,2=X:Gone");
    Fill(more, u"9=r:Again,\"5,0\"=W:White");
    EXPECT_EQ(colours.AddChoiceU(u"3", u"É:1", u"Écru, \"raw\"", kNoChoice), 2u);
    EXPECT_EQ(colours.AddChoiceU(u"4", u"B", u"Blue: deep", 1), 1u);
    // The code is already present apart from its case, so it is not added again.
    EXPECT_EQ(colours.AddChoiceU(u"8", u"é:1", nullptr, 0), kNoChoice);
    EXPECT_EQ(colours.AddChoiceU(nullptr, nullptr, nullptr, kNoChoice), kNoChoice);
    // The entries are now R, B, X and É:1, so this removes X and leaves three, which is why index
    // 3 is not found next.
    EXPECT_EQ(colours.RemoveChoiceF(2), kSuccess);
    EXPECT_EQ(colours.RemoveChoiceF(3), kNotFound);
    EXPECT_EQ(colours.SortChoiceListF(true, kSortByCode), kSuccess);
    // The union skips r, which equals R when case is ignored, and appends W.
    EXPECT_EQ(colours.MergeChoiceListF(kMergeUnion | kMergeIgnoreCase, &more), kSuccess);
    // Merging an object with itself has to work while its own list is being replaced.
    EXPECT_EQ(colours.MergeChoiceListF(kMergeIntersection, &colours), kSuccess);

    const char16_t* list = colours.GetChoiceListPsz();
    // Parts are quoted where reading would otherwise split them: a colon in a code needs quotes,
    // while one in a description does not.
    EXPECT_EQ(u16string(list), uR"(4=B:Blue: deep,1=R:Red,3="É:1":"Écru, ""raw""","5,0"=W:White)");
    char16_t code[kChoicePartLength + 1];
    EXPECT_EQ(ChoiceCnvDescToIndexU(list, u"Écru, \"raw\"", code, kCompareByCode), 2u);
    EXPECT_EQ(u16string(code), u"É:1");
    EXPECT_EQ(ChoiceCnvValToIndexU(list, colours.GetTypeU(), u"5,0", code, kCompareByCode), 3u);
  }
  EXPECT_EQ(MemGetHeapInfoP()->blocks, blocks);
}

TEST_F(ChoiceObject, ReadsSearchesAndConverts) {
  KXChoiceLst object;
  Fill(object, u"A:x,Bee:y,C", kFldNumericMultipleChoice);
  char16_t text[8], description[8];
  // The call to the object is the argument, so it has finished before the text is read here.
  auto answer = [&](ResultCode result) { return std::pair(result, u16string(text)); };
  auto is = [](ResultCode result, u16string expected) { return std::pair(result, expected); };
  EXPECT_EQ(answer(object.GetNValueF(2, text, 8)), is(kSuccess, u"4"));
  EXPECT_EQ(answer(object.GetNValueF(3, text, 8)), is(kNotFound, u""));
  // The size includes the terminating zero, so 3 leaves room for two characters, unlike in the
  // plain functions.
  EXPECT_EQ(answer(object.GetNCodeF(1, text, 3)), is(kSuccess, u"Be"));
  EXPECT_EQ(answer(object.GetNDescF(2, text, 8)), is(kSuccess, u""));
  EXPECT_EQ(answer(object.GetNDescF(3, text, 8)), is(kNotFound, u""));
  EXPECT_EQ(answer(object.ConvertCodeToValueF(u"A,C", text, 8)), is(kSuccess, u"5"));
  EXPECT_EQ(answer(object.ConvertValueToCodeF(u"3", text, 8)), is(kSuccess, u"A,Bee"));
  // No entry has bit 8, yet this reports success with an empty text, where the plain conversion of
  // such a value fails.
  EXPECT_EQ(answer(object.ConvertValueToCodeF(u"9", text, 8)), is(kSuccess, u""));
  EXPECT_EQ(object.GetNCodeF(0, text, 0), kBadParameter);
  EXPECT_EQ(object.FindCodeF(u"A", nullptr, 0), kBadParameter);

  uint32_t by_value, by_code, by_description;
  object.FindValueF(u"4", &by_value, 0);
  object.FindCodeF(u"bee", &by_code, 0);
  object.FindDescF(u"z", &by_description, 0);
  EXPECT_EQ(std::tuple(by_value, by_code, by_description), std::tuple(2u, 1u, kNoChoice));
  bool code_is_valid, value_is_valid;
  object.IsCodeValidF(u16string(u"c,a").data(), &code_is_valid);
  object.IsValueValidF(u"8", &value_is_valid);
  EXPECT_TRUE(code_is_valid && !value_is_valid);

  // Positions are offsets into the text: "Bee" starts at 4, and the returned 10 is where the next
  // entry, C, starts. The text has 11 characters, so 11 is already outside.
  EXPECT_EQ(object.ExtractChoiceI(4, nullptr, 0, text, 8, description, 8), 10);
  EXPECT_EQ(u16string(text) + description, u"Beey");
  for (int32_t outside : {-1, 11, 500})
    EXPECT_EQ(object.ExtractChoiceI(outside, text, 8, text, 8, text, 8), -1);
}

TEST_F(ChoiceObject, KeepsItsListWithoutMemory) {
  KXChoiceLst object;
  Fill(object, u"B,A");
  // Even removing and sorting need memory here, and when they fail the old list must still be in
  // place.
  platform::PlanFailure({platform::Operation::kHeap});
  EXPECT_EQ(object.AddChoiceU(nullptr, u"C", nullptr, 0), kNoChoice);
  EXPECT_EQ(object.RemoveChoiceF(0), kOutOfMemory);
  EXPECT_EQ(object.SortChoiceListF(0, 0), kOutOfMemory);
  EXPECT_EQ(object.MergeChoiceListF(0, nullptr), kOutOfMemory);
  platform::ClearFailurePlan();
  EXPECT_EQ(u16string(object.GetChoiceListPsz()), u"B,A");
}

TEST(ChoiceObjectLife, MayOutlastItsDataInstance) {
  struct Listener : KXChoiceLst {
    // Detach runs while the list can still be counted, which is what the sums below rely on.
    void Detach() override { entries_seen += GetCountU(); }
    uint32_t entries_seen = 0;
  };
  struct SelfDeleting : KXChoiceLst {
    // The object is gone when Detach returns, so the ending instance must not touch it afterwards.
    void Detach() override { delete this; }
  };
  Listener made_before;
  std::unique_ptr<Listener> made_inside;
  {
    DataInstance instance;
    new SelfDeleting;
    // Declared after the instance, this one is destroyed before it and must no longer be told of
    // its end.
    auto short_lived = std::make_unique<KXChoiceLst>();
    made_inside = std::make_unique<Listener>();
    Fill(*made_inside, u"A,B");
    // The object is older than the instance but gets its list inside it, so it is detached along
    // with the others.
    Fill(made_before, u"A,B,C");
  }
  EXPECT_EQ(made_inside->entries_seen, 2u);
  EXPECT_EQ(made_before.entries_seen, 3u);
  ExpectNotCreated(made_before);

  DataInstance next;
  KXChoiceLst other;
  Fill(other, u"X,Y");
  // An object made inside the ended instance cannot be created again, even with a new instance
  // running. Deleting it must leave the new instance's objects and memory intact.
  EXPECT_EQ(made_inside->CreateF(kFldLogical), kBadHandle);
  made_inside.reset();
  EXPECT_EQ(u16string(other.GetChoiceListPsz()), u"X,Y");
  EXPECT_EQ(MemCheckStatusF(other.GetChoiceListPsz()), kSuccess);
}

}  // namespace
