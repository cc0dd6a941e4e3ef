/*
 * Tests the error list KXErrors and its entries. The list owns the errors that AddH creates:
 * deleting one takes it out of the list, and deleting the list deletes the rest. IsHndValidB tells
 * whether a pointer is a living object of its type.
 */
#include "zqkrnl/kxerror.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<int32_t> Numbers(const KXErrors& errors) {
  std::vector<int32_t> numbers;
  // GetErrorH returns null past the end, which ends the loop; the number found must agree with
  // CountU.
  for (uint32_t i = 0; KXError* error = errors.GetErrorH(i); ++i) numbers.push_back(error->GetNumberI());
  EXPECT_EQ(numbers.size(), errors.CountU());
  return numbers;
}

TEST(ErrorList, KeepsItsErrorsInOrderUntilTheyAreDeleted) {
  KXErrors errors;
  EXPECT_EQ(errors.GetErrorH(0), nullptr);
  for (int32_t number : {1, 2, 3}) errors.AddH(number);
  EXPECT_THAT(Numbers(errors), ElementsAre(1, 2, 3));
  // The error removes itself from its list, and those behind it move up by one index.
  delete errors.GetErrorH(1);
  EXPECT_THAT(Numbers(errors), ElementsAre(1, 3));
  errors.ClearV();
  EXPECT_THAT(Numbers(errors), IsEmpty());
  errors.AddH(4);
  EXPECT_THAT(Numbers(errors), ElementsAre(4));
}

TEST(ErrorList, HandsOutWhatWasGiven) {
  KXErrors errors;
  // Its address is compared and its value never read, so it needs none.
  int object;
  KXError* error = errors.AddH(1, 35, kLevelError, u"Wrong date", u"Orders", kObjectField, &object);
  EXPECT_EQ(error, errors.GetErrorH(0));
  EXPECT_EQ(error->IsTavrixB(), 1);
  EXPECT_EQ(error->GetNumberI(), 35);
  EXPECT_EQ(error->GetLevelE(), kLevelError);
  EXPECT_EQ(error->GetObjTypeE(), kObjectField);
  EXPECT_EQ(error->GetObjP(), &object);
  EXPECT_EQ(error->GetMsgStr(), u"Wrong date");
  error->SetMsgV(u"Wrong time");
  error->SetSourceV(u"Invoices");
  EXPECT_EQ(std::u16string(error->GetMsgPsz()), u"Wrong time");
  EXPECT_EQ(std::u16string(error->GetSourcePsz()), u"Invoices");

  // With a single argument, that is the number, and the other properties have defaults.
  KXError* plain = errors.AddH(7);
  EXPECT_EQ(plain->GetNumberI(), 7);
  EXPECT_EQ(plain->GetObjTypeE(), kObjectNone);
  EXPECT_EQ(plain->GetLevelE(), kLevelNotGiven);
}

TEST(ErrorList, AndErrorsAreRecognisedWhileTheyLive) {
  auto* errors = new KXErrors;
  KXError* error = errors->AddH(1);
  EXPECT_TRUE(KXErrors::IsHndValidB(errors));
  EXPECT_TRUE(KXError::IsHndValidB(error));
  delete errors;
  EXPECT_FALSE(KXErrors::IsHndValidB(errors));
  EXPECT_FALSE(KXError::IsHndValidB(error)) << "gone with its list";
  EXPECT_FALSE(KXErrors::IsHndValidB(nullptr));
  // An address that cannot be read: the answer must come without following the pointer.
  EXPECT_FALSE(KXError::IsHndValidB(reinterpret_cast<void*>(0x10)));

  // The storage outlives the object, so the last answer must turn false through the destructor and
  // not because memory was given back.
  alignas(KXErrors) std::byte place[sizeof(KXErrors)];
  auto* on_stack = ::new (place) KXErrors;
  EXPECT_TRUE(KXErrors::IsHndValidB(on_stack));
  on_stack->~KXErrors();
  EXPECT_FALSE(KXErrors::IsHndValidB(on_stack));
}

}  // namespace
