// Wrappers of kernel objects.
#include <gmock/gmock.h>

#include <deque>

#include "tests/support/instance.h"
#include "tests/support/new_field.h"
#include "zqkrnl/attr.h"
#include "zqkrnl/card.h"
#include "zqkrnl/fld.h"
#include "zqkrnl/htmlfile.h"

namespace {

// Stands in for a wrapper object and starts with the one reference that its creator hands over.
struct Counted {
  int references = 1, detached = 0;
};
// A deque, because Create gives out pointers to its elements and these must stay valid while more
// are appended.
std::deque<Counted> made;

void* Create(void*, _WrpClassS*) { return &made.emplace_back(); }
void Detach(void* wrapper) { ++static_cast<Counted*>(wrapper)->detached; }
void AddReference(void* wrapper) { ++static_cast<Counted*>(wrapper)->references; }
void Release(void* wrapper) { --static_cast<Counted*>(wrapper)->references; }

TEST(Wrappers, TheFirstRegistrationWinsCallbackByCallback) {
  made.clear();
  _WrpClassS table = {};
  void* wrappers[kWrapperKinds] = {};
  EXPECT_EQ(WrpGetWrapperObjP(&table, &table, 2, wrappers), nullptr);
  WrpRegisterWrapperV(&table, 2, Create, nullptr, AddReference, Release);
  // Only Detach is new here. The swapped AddReference and Release must be ignored, or the counts
  // below would run the wrong way.
  WrpRegisterWrapperV(&table, 2, nullptr, Detach, Release, AddReference);
  WrpRegisterWrapperV(&table, 3, Create, Detach, AddReference, Release);
  // Kind 3 gets no wrapper even after its registration.
  EXPECT_EQ(WrpGetWrapperObjP(&table, &table, 3, wrappers), nullptr);

  void* first = WrpGetWrapperObjP(&table, &table, 2, wrappers);
  EXPECT_EQ(WrpGetWrapperObjP(&table, &table, 2, wrappers), first);
  // One reference belongs to the slot and one to each of the two calls: 1 + 1 + 1.
  EXPECT_EQ(made.at(0).references, 3);
  Counted other;
  WrpSetWrapperObjV(&table, 2, wrappers, &other);
  // Replacing the wrapper gives back the slot's reference, while those of the two callers remain.
  EXPECT_EQ(made[0].references, 2);
  WrpDetachFromWrapperV(&table, wrappers);
  // The slot's reference to the new wrapper is returned as well, so other is back at the one it
  // started with.
  EXPECT_TRUE(other.references == 1 && other.detached == 1 && !wrappers[2]);
}

TEST(Wrappers, AllHearOfTheEndOfTheInstanceOnce) {
  made.clear();
  // Each of the six kinds of object keeps its own registration, so each has to be enrolled before
  // any wrapper is asked for.
  for (auto enrol : {ModRegisterWrapperV, AttrRegisterWrapperV, FldRegisterWrapperV, GrpRegisterWrapperV,
                     ModHTMLFileRegisterWrapperV, HTMLFileRegisterWrapperV})
    enrol(1, Create, Detach, AddReference, Release);
  {
    DataInstance instance;
    _FldS* field = AddField({});
    _ModHTMLFileS* container = ModHTMLFileCreateH(ModuleNamed(), u"V1.00");
    _HTMLFileS* file = ModHTMLFileAddHTMLFileH(container, u"a.htm", nullptr, false, nullptr);
    KXGrp* group = KXGrp::FindGrpPo(u"G");
    _CardDefS* card = nullptr;
    CardDefCreateCardF(ModuleNamed(), u"CARD", 0, &card);
    _CardGrpS* card_group = nullptr;
    ASSERT_EQ(CardGrpCreateCardGrpF(card, nullptr, group, 1, 0, 0, 0, 0, 0, 0, nullptr, 0, &card_group),
              kSuccess);
    // Gives back the reference that each call added. The one left belongs to the object and must
    // be released when the instance ends.
    for (void* wrapper :
         {ModGetWrapperObjP(ModuleNamed(), 1), FldGetWrapperObjP(field, 1), group->GetWrapperObjP(1),
          ModHTMLFileGetWrapperObjP(container, 1), HTMLFileGetWrapperObjP(file, 1)})
      Release(wrapper);
    for (_ListHeaderS* attributes :
         {ModGetAttrListP(ModuleNamed()), HTMLFileGetAttrListP(file), FldGetAttrListP(field),
          group->GetAttrListP(), CardDefGetAttrListP(card), CardGrpGetAttrListP(card_group)})
      Release(AttrGetWrapperObjP(AttrAddAttrH(attributes, u"A", u"1"), 1));
  }
  // Five objects and six attributes, one wrapper each. The list is global and can therefore be
  // examined after the instance is gone.
  ASSERT_EQ(made.size(), 11u);
  for (const Counted& wrapper : made) EXPECT_TRUE(wrapper.references == 0 && wrapper.detached == 1);
}

TEST(Wrappers, WorldsWithFormsAreAskedInTurnWithinOneInstance) {
  static int form;
  // Static, because lambdas that are stored as plain function pointers cannot capture anything.
  static std::vector<uint32_t> events;
  const auto note = [](uint32_t event, uint64_t) { events.push_back(event); };
  // This world answers null for the form and has no function for the focus, so the search must
  // skip it and go on to the next.
  const _WrpClassFnsS without = {[](_FldS*) -> void* { return nullptr; }, nullptr, note};
  const _WrpClassFnsS with = {[](_FldS*) -> void* { return &form; }, [](void*, void*) { return 1; }, note};
  {
    DataInstance instance;
    WrpRegisterClassV(1, &without);
    EXPECT_FALSE(WrpFindFormByFldH(nullptr) || WrpSetFocusToFldCtlB(nullptr, nullptr));
    WrpRegisterClassV(2, &with);
    EXPECT_EQ(WrpFindFormByFldH(nullptr), &form);
    EXPECT_TRUE(WrpSetFocusToFldCtlB(nullptr, nullptr));
  }
  EXPECT_THAT(events, testing::ElementsAre(10, 10)) << "the end of the instance";
  DataInstance next;
  // The registrations ended with the first instance.
  EXPECT_EQ(WrpFindFormByFldH(nullptr), nullptr);
}

}  // namespace
