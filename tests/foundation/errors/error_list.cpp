/*
 * Tests the error list and the messages built for field errors. A KXErrors object owns the errors
 * added to it: deleting one takes it out, and deleting the list ends them all. Field error codes
 * get their text from atoms that the tests set, and the text goes into a caller's buffer or into a
 * new entry of the program's list. The last test joins both halves, as a message can also come
 * from an entry of that list.
 */
#include "zqkrnl/kxerror.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/instance.h"
#include "tests/support/modules.h"
#include "tests/support/new_field.h"
#include "tests/support/settings.h"
#include "tests/support/shown_boxes.h"
#include "zqkrnl/err.h"
#include "zqkrnl/prg.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<int32_t> Numbers(const KXErrors& errors) {
  std::vector<int32_t> numbers;
  // An index past the end gives null, which stops the loop; the list's own count must then agree.
  for (uint32_t i = 0; KXError* error = errors.GetErrorH(i); ++i) numbers.push_back(error->GetNumberI());
  EXPECT_EQ(numbers.size(), errors.CountU());
  return numbers;
}

TEST(ErrorList, KeepsItsErrorsInOrderUntilTheyAreDeleted) {
  KXErrors errors;
  EXPECT_EQ(errors.GetErrorH(0), nullptr);
  for (int32_t number : {1, 2, 3}) errors.AddH(number);
  EXPECT_THAT(Numbers(errors), ElementsAre(1, 2, 3));
  // The error takes itself out of its list when deleted, so 3 moves from index 2 to index 1.
  delete errors.GetErrorH(1);
  EXPECT_THAT(Numbers(errors), ElementsAre(1, 3));
  errors.ClearV();
  EXPECT_THAT(Numbers(errors), IsEmpty());
  errors.AddH(4);
  EXPECT_THAT(Numbers(errors), ElementsAre(4));
}

TEST(ErrorList, HandsOutWhatWasGiven) {
  KXErrors errors;
  // Only its address is stored and compared, so it needs no value.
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

  // The short form gives just a number; type and level then say that nothing was given.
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
  // There is no object at 0x10, so the check has to judge the address without reading from it. The
  // same holds for the deleted objects above.
  EXPECT_FALSE(KXError::IsHndValidB(reinterpret_cast<void*>(0x10)));

  alignas(KXErrors) std::byte place[sizeof(KXErrors)];
  // Placement new parts the object's life from its storage: after the destructor the bytes of
  // `place` still exist, yet they must no longer count as a list.
  auto* on_stack = ::new (place) KXErrors;
  EXPECT_TRUE(KXErrors::IsHndValidB(on_stack));
  on_stack->~KXErrors();
  EXPECT_FALSE(KXErrors::IsHndValidB(on_stack));
}

class FieldErrors : public WithInstance {
 protected:
  static std::string Message(ResultCode code, _FldS* field, uint32_t size = 100) {
    std::u16string buffer(size + 1, u'#');
    // `size` includes the terminator, so index `size` is the first one out of bounds and must keep
    // its '#'.
    ErrBuildFldErrMsgV(code, field, buffer.data(), size);
    EXPECT_EQ(buffer[size], u'#');
    return platform::Utf8(buffer.c_str());
  }
  ShownBoxes boxes_;
};

TEST_F(FieldErrors, TakeTheTextOfTheirCode) {
  SetAtoms({{u"$ANSID", u"This is no date"}});
  EXPECT_EQ(Message(kInvalidFieldDate, nullptr), "Error - This is no date (YYYY/MM/DD).");
  UseLanguage(1);
  EXPECT_EQ(Message(kInvalidFieldDate, nullptr), "Erreur -  This is no date (AAAA/MM/JJ).");
  // The hint in brackets follows the field's type as well as the language; without a field it is
  // the plain date.
  _FldS* moment = AddField({.type = kFldDateTime});
  EXPECT_EQ(Message(kInvalidFieldDate, moment), "Erreur -  This is no date (AAAA/MM/JJ HH:MM:SS).");
  EXPECT_EQ(Message(37, nullptr), "");
  EXPECT_EQ(Message(kInvalidFieldTime, nullptr), "") << "the application has no such text";
}

TEST_F(FieldErrors, TakeTheTextWordedForTheField) {
  _FldS* field = AddField({.group = u"CUST", .name = u"NAME"});
  const std::u16string names[] = {u"$ANSID", u"$ANSID.NAME", u"$ANSID.CUST.NAME"};
  // Goes from the general name to the most specific. The earlier atoms stay set, so each round
  // shows that the longer name wins.
  for (const std::u16string& name : names) {
    SetAtom(name, u"text of " + name);
    EXPECT_EQ(Message(kInvalidFieldDate, field),
              "Error - text of " + platform::Utf8(name) + " (YYYY/MM/DD).");
  }
  EXPECT_EQ(Message(37, field), "");
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

TEST_F(FieldErrors, AreCutBeforeTheirFullStop) {
  SetAtoms({{u"$ANSID", u"No date"}});
  struct {
    // 17 holds the 16 characters of the message without its hint, plus the terminator. Below that
    // the text is shortened but keeps its full stop, until at 9 only the prefix fits and then is
    // cut too.
    uint32_t size;
    const char* text;
  } cases[] = {{17, "Error - No date."},
               {16, "Error - No dat."},
               {11, "Error - N."},
               {10, "Error - ."},
               {9, "Error - "},
               {5, "Erro"},
               {1, ""}};
  for (auto& c : cases) EXPECT_EQ(Message(kInvalidFieldDate, nullptr, c.size), c.text) << c.size;
}

TEST_F(FieldErrors, JoinTheListOfTheProgram) {
  SetAtoms({{u"$ANSID", u"This is no date"}});
  // No real field stands behind this pointer; it serves as an address that ties the entry to the
  // later message.
  auto* field = reinterpret_cast<_FldS*>(this);
  // 37 has no text and adds nothing, so the list starts with 35.
  ErrAddFldErrToErrorListV(37, nullptr);
  ErrAddFldErrToErrorListV(kInvalidFieldDate, nullptr);
  // The list reports 5 as the number, not 14, and the undefined $X is replaced by a text that
  // names it.
  ErrAddPrgErrToErrorListV(nullptr, 14, 0, 5, kLevelError, u"Orders", kObjectField, field, u"$X");

  KXErrors* errors = PrgGetErrorListH();
  ASSERT_THAT(Numbers(*errors), ElementsAre(35, 5));
  EXPECT_EQ(errors->GetErrorH(0)->GetMsgStr(), u"This is no date");
  EXPECT_EQ(errors->GetErrorH(1)->GetMsgStr(), u"The error message $X is not defined in the dictionary.");
  EXPECT_EQ(errors->GetErrorH(1)->GetSourceStr(), u"Orders");
  // The text comes from the entry added above for the same field. It already ends in a full stop
  // and the message adds its own, hence the two.
  EXPECT_EQ(Message(kProgrammerRefused, field),
            "Error - The error message $X is not defined in the dictionary..");
  EXPECT_THAT(boxes_.Take(), IsEmpty());
}

}  // namespace
