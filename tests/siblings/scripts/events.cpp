// These tests tell where scripts hear each event.
#include "siblings/scripts/events.h"

#include "siblings/scripts.h"
#include "tests/siblings/forms/with_forms.h"
#include "zqkrnl/fldinst.h"

namespace {

using namespace siblings;

class ScriptEvents : public WithForms {
 protected:
  ScriptEvents() {
    // Takes away a handler registered earlier, so that only scripts answer the events raised here.
    PrgRegisterEventHandlerP(nullptr);
    SptSetNativeEngineF();
  }

  // Attaches a script to the event at this place. Returns whether the event can happen there.
  bool Attach(uint32_t event, const std::u16string& place) {
    const std::u16string name = u"$EVENT" + platform::Utf16(std::to_string(event)) + place;
    // Each script adds its place and a blank. The script without a place adds the blank alone,
    // which is why the expected texts end in two blanks.
    SptRegisterNativeF(name.c_str(),
                       [this, place](uint32_t, void*, void*, uint64_t&) { heard_ += place + u' '; });
    SptSetSourceF(ScriptKind::kScript, name.c_str(), (u"native " + name).c_str());
    uint32_t errors = 0;
    SptExCompileAllSptF(0, 0, 0, &errors);
    // A script that was refused is taken out again. Otherwise it would be counted as an error in
    // each later compilation, and Attach would return false for good places too.
    if (errors) SptSetSourceF(ScriptKind::kScript, name.c_str(), nullptr);
    return errors == 0;
  }
  std::string Raise(uint32_t event, const void* object) {
    PrgTriggerEventUl(event, object, nullptr);
    return platform::Utf8(std::exchange(heard_, {}));
  }

 private:
  std::u16string heard_;
};

// The numbers are those of all events that the program's parts raise.
TEST_F(ScriptEvents, EachIsHeardEverywhereAndWhereItsObjectIs) {
  Form* form = RecordForm();
  _GrpInstS* instance = FormGetGInstH(form);
  const _FldEventInfoS pair = {nullptr, name_};
  const _DelayReadInfoS reading = {instance, nullptr, 0};
  _FldInstS* const entry = FldInstFillStructV(nullptr, instance, name_, false);
  // Each row gives objects to raise its events with, and the places expected to hear them, from
  // the narrowest to the widest. The last row's events belong to no group, so even the object
  // u"CUST" reaches just the script without a place.
  const struct {
    std::vector<const void*> objects;
    std::string heard;
    std::vector<uint32_t> events;
  } cases[] = {
      {{&pair},
       ".CUST.NAME .CUST  ",
       {1125, 1128, 1142, 1143, 1144, 1145, 1146, 1151, 1178, 1194, 1196, 1205, 1211, 1216, 1230, 1233, 1236,
        1237, 1245}},
      {{name_}, ".CUST.NAME .CUST  ", {1126}},
      {{entry}, ".CUST.NAME .CUST  ", {1241}},
      {{u"CUST"}, ".CUST  ", {1139, 1147, 1148, 1149, 1150, 1188, 1189, 1193, 1224, 1225}},
      {{&reading}, ".CUST  ", {1239}},
      {{form, instance}, ".CUST  ", {1130, 1131, 1132, 1133, 1134, 1135, 1136, 1137, 1155, 1158,
                                     1159, 1160, 1161, 1170, 1171, 1172, 1175, 1176, 1177, 1183,
                                     1184, 1229, 1234, 1235, 1240, 1242, 1243, 1244}},
      {{nullptr, EventNumber(7), u"CUST"},
       " ",
       {1127, 1129, 1138, 1152, 1153, 1154, 1156, 1157, 1173, 1174, 1179, 1181, 1185, 1186, 1187, 1190,
        1191, 1192, 1197, 1198, 1199, 1200, 1203, 1204, 1206, 1207, 1208, 1215, 1221, 1222, 1223, 1238}},
  };
  for (const auto& [objects, heard, events] : cases) {
    for (const uint32_t event : events) {
      SCOPED_TRACE(event);
      EXPECT_TRUE(Attach(event, u""));
      // The expected text also tells where attaching has to work. For 1139 it is ".CUST  ", so
      // .CUST is accepted and .CUST.NAME has to be refused.
      EXPECT_EQ(Attach(event, u".CUST"), heard.find(".CUST ") != heard.npos);
      EXPECT_EQ(Attach(event, u".CUST.NAME"), heard.find(".NAME ") != heard.npos);
      // Event 1241 may also come with a group instance in place of a field's entry, and is then
      // heard by the group but not by the field.
      EXPECT_TRUE(event != 1241 || Raise(event, instance) == ".CUST  ");
      for (const void* object : objects) EXPECT_EQ(Raise(event, object), heard);
    }
  }
}

}  // namespace
