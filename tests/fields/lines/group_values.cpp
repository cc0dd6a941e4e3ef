// Lines of values in buffers, streams and XML.
#include <numeric>
#include <random>

#include "fields/definitions/group.h"
#include "siblings/test_hooks.h"
#include "siblings/xml.h"
#include "tests/fields/with_tables.h"

namespace {

using namespace std::string_literals;
using std::string;
using testing::ElementsAre;
using testing::HasSubstr;
using Texts = std::vector<string>;

constexpr _XMLPrefixS kPrefixes = {u"C_", u"G_", u"F_"};

string Buffer(KXGrp* group, bool values, bool db_values) {
  uint32_t needed = 0, written = 0;
  EXPECT_EQ(group->SaveToBufF(nullptr, values, db_values, &needed), kSuccess);
  string bytes(needed, '?');
  EXPECT_EQ(group->SaveToBufF(bytes.data(), values, db_values, &written), kSuccess);
  EXPECT_EQ(written, needed);
  return bytes;
}

uint32_t ReadBuffer(KXGrp* group, const string& bytes, bool values, bool db_values, bool events = false) {
  const std::vector<char> exact(bytes.begin(), bytes.end());
  return group->ReadFromBufU(exact.data(), values, db_values, 0, nullptr, nullptr, nullptr, events, true,
                             static_cast<uint32_t>(exact.size()));
}

string Stream(KXGrp* group, bool values, bool db_values, bool states = true) {
  const std::unique_ptr<KXStream> stream(StreamCreateAutoMemStreamP());
  EXPECT_EQ(group->SaveToStreamF(stream.get(), values, db_values, states), kSuccess);
  return {reinterpret_cast<char*>(stream->GetMemP()), stream->GetSizeUl()};
}

ResultCode ReadStream(KXGrp* group, string bytes, bool values, bool db_values, _FldS* only = nullptr,
                      void* buffer = nullptr, bool events = false) {
  KXStreamMem stream(bytes.data(), static_cast<uint32_t>(bytes.size()), false, false);
  return group->ReadFromStreamF(&stream, values, db_values, only, buffer, events);
}

string Xml(KXGrp* group, bool only_changed = false, bool states = true, bool by_property = false) {
  XmlInterface::Owner writer;
  XmlInterface::CreateWriterToMemF(&writer, false, false, u"UTF-8");
  writer->StartElemB(nullptr, u"L", nullptr);
  EXPECT_EQ(group->SaveToXMLF(only_changed, states, by_property, writer.get(), &kPrefixes), kSuccess);
  uint32_t size;
  void* block = writer->TakeDocumentP(&size);
  const string document(static_cast<char*>(block), size);
  MemFreeF(block);
  const size_t start = document.find("<L");
  return document.substr(start, document.rfind('>') + 1 - start);
}

ResultCode ReadXml(KXGrp* group, const string& document, bool by_property = false) {
  XmlInterface::Owner reader;
  if (ResultCode result =
          XmlInterface::CreateReaderFromMemF(document.data(), document.size(), false, &reader))
    return result;
  reader->SelectElemB();
  return group->ReadFromXMLF(by_property, reader.get(), &kPrefixes);
}

string Number(uint32_t number) { return {reinterpret_cast<char*>(&number), sizeof number}; }

class GroupValues : public WithTables {
 protected:
  GroupValues() {
    UseDateLocale(kYearMonthDay, u'/', u':');
    FillCustomer();
  }
  void FillCustomer() {
    Type(id_, u"7"), Type(name_, u"Élodie"), Type(city_, u""), Type(since_, u"2019/03/14");
    logo_->NewValue().Put("\0\0\xAB\0", 4);
    for (uint32_t state = 0x43; _FldS & field : FieldsOf(customers_)) field.state = state, state += 0x1000;
  }
  // Returns the whole screen form and the state of each field.
  static Texts Line(const KXGrp* group, bool with_states = true) {
    Texts line;
    for (_FldS& field : FieldsOf(group))
      line.push_back(BytesOf(field.Value()) + (with_states ? std::to_string(field.state) : ""));
    return line;
  }
  void Spoil(KXGrp* group) {
    for (_FldS& field : FieldsOf(group)) {
      for (const Slot& slot : {field.NewValue(), field.DbValue()}) std::ranges::fill(slot.Bytes(), 'x');
      field.state = 0;
    }
    TakeEvents();
  }
};

// ---- Buffers and streams

TEST_F(GroupValues, BuffersAndStreamsHaveOneForm) {
  _FldS *text = AddField({.name = u"TEXT"}), *raw = AddField({.name = u"RAW", .type = kFldRaw, .size = 3}),
        *day = AddField({.name = u"DAY", .type = kFldDate, .attributes = kAttrOutOfLine});
  Type(text, u"AB"), raw->NewValue().Put("\1\0\0", 3);
  text->DbValue().Put(u"C");
  text->state = 0x43, raw->state = 1, day->state = 2;
  const string ab = Number(2) + "A\0B\0"s, bytes = Number(3) + "\1\0\0"s, none = Number(0),
               packet = Number(12) + string(12, ' ');
  const struct {
    bool values, db_values;
    string line;
  } kCases[] = {
      {false, false, Number(0x43) + Number(1) + Number(2)},
      {true, false, ab + Number(0x43) + bytes + Number(1) + none + Number(2)},
      {true, true,
       ab + Number(1) + "C\0"s + Number(0x43) + bytes + Number(3) + "\0\0\0"s + Number(1) + none + packet +
           Number(2)},
      {false, true, ab + Number(0x47) + bytes + Number(5) + packet + Number(6)},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(Buffer(text->group, c.values, c.db_values), c.line);
    EXPECT_EQ(Stream(text->group, c.values, c.db_values), c.line);
  }
  EXPECT_EQ(Stream(text->group, false, false, false), string(12, '\xFF'));
}

TEST_F(GroupValues, LinesComeBackInEveryChoiceOfParts) {
  for (auto [values, db_values] : {std::pair{true, false}, {false, true}, {true, true}}) {
    const string bytes = Buffer(customers_, values, db_values);
    const Texts line = Line(customers_);
    Spoil(customers_);
    EXPECT_EQ(ReadBuffer(customers_, bytes + "more", values, db_values), bytes.size());
    EXPECT_EQ(Line(customers_), line);
    Spoil(customers_);
    EXPECT_EQ(ReadStream(customers_, bytes, values, db_values), kSuccess);
    EXPECT_EQ(Line(customers_), line);
    EXPECT_EQ(TakeEvents().empty(), values) << "only a value that is derived raises events";
    EXPECT_EQ(Buffer(customers_, values, db_values), bytes);
  }
}

TEST_F(GroupValues, ListedFieldsAreReadFromABuffer) {
  const string bytes = Buffer(customers_, true, true);
  Spoil(customers_);
  const Texts spoiled = Line(customers_);
  _FldS* const fields[] = {name_, id_, since_};
  char16_t name[11], id[6], *const buffers[] = {name, id};
  uint32_t states[2];
  for (bool pad : {true, false}) {
    EXPECT_EQ(customers_->ReadFromBufU(bytes.data(), true, true, 2, fields, buffers, states, pad, pad),
              bytes.size());
    EXPECT_EQ(platform::Utf8(name) + "|" + platform::Utf8(id), pad ? "Élodie    |7    " : "Élodie|7");
    EXPECT_THAT(states, ElementsAre(0x1043, 0x43));
  }
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 NUMBER 5", "1151 NAME 5"));
  EXPECT_EQ(Line(customers_), spoiled);

  customers_->ReadFromBufU(bytes.data(), true, true, 1, fields, nullptr, nullptr, false, false);
  EXPECT_EQ(platform::Utf8(name_->value), "Élodie");
  EXPECT_EQ(name_->state, 0x1043u);
  EXPECT_EQ(Line(customers_)[0], spoiled[0]);
}

TEST_F(GroupValues, OneFieldIsReadFromAStream) {
  const string bytes = Stream(customers_, true, false, false);
  Spoil(customers_);
  char16_t buffer[] = u"0123456789!";
  EXPECT_EQ(ReadStream(customers_, bytes, true, false, nullptr, buffer), kBadParameter);
  EXPECT_EQ(ReadStream(customers_, bytes, true, true, name_, buffer), kBadParameter);
  EXPECT_EQ(ReadStream(customers_, bytes, true, false, name_, buffer), kSuccess);
  EXPECT_EQ(platform::Utf8(buffer), "Élodie    !");
  EXPECT_NE(Shown(name_), "Élodie");

  EXPECT_EQ(ReadStream(customers_, bytes, true, false, since_, nullptr, true), kSuccess);
  EXPECT_EQ(Shown(since_), "2019/03/14");
  EXPECT_TRUE(FldIsValChgB(since_)) << "the stream holds no states";
  EXPECT_EQ(id_->state, 0u);
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 SINCE 5"));
}

TEST_F(GroupValues, ShortRawDataLeavesNothingOldBehind) {
  _FldS* raw = AddField({.type = kFldRaw, .size = 3});
  Spoil(raw->group);
  EXPECT_EQ(ReadStream(raw->group, Number(1) + "a" + Number(0), true, false), kSuccess);
  EXPECT_EQ(BytesOf(raw->Value()), "a\0\0"s);
  Spoil(raw->group);
  EXPECT_EQ(ReadXml(raw->group, "<L><F_F>62F</F_F></L>"), kSuccess);
  EXPECT_EQ(BytesOf(raw->Value()), "b\0\0"s);
}

TEST_F(GroupValues, LinesThatAreCutOrTooLongAreRefused) {
  const string bytes = Buffer(customers_, true, true);
  for (size_t size = 1; size < bytes.size(); ++size) {
    EXPECT_EQ(ReadBuffer(customers_, bytes.substr(0, size), true, true), 0u) << size;
    EXPECT_EQ(ReadStream(customers_, bytes.substr(0, size), true, true), kNotFound) << size;
  }
  for (uint32_t length : {6u, 0x80000001u}) {
    const string longer = Number(length) + bytes.substr(4);
    EXPECT_EQ(ReadBuffer(customers_, longer, true, true), 0u);
    EXPECT_EQ(ReadStream(customers_, longer, true, true), kAlreadyShown);
    EXPECT_EQ(ReadStream(customers_, longer, false, true, name_), kAlreadyShown);
    ExpectBoxes(Texts(3, "Size="));
  }
}

TEST_F(GroupValues, AFailedWriteIsNoSuccess) {
  char room[20];
  KXStreamMem stream(room, sizeof room, true, false);
  EXPECT_EQ(customers_->SaveToStreamF(&stream, true, false, true), kDestinationFull);
  ExpectBoxes({"KXGrp"});

  XmlInterface::Owner writer;
  XmlInterface::CreateWriterToMemF(&writer, false, false, u"UTF-8");
  const _XMLPrefixS no_name = {nullptr, nullptr, u"< "};
  EXPECT_EQ(customers_->SaveToXMLF(false, false, false, writer.get(), &no_name), kOutOfMemory);
}

// ---- From line to line, as rowsets move

class LineToLine : public GroupValues {
 protected:
  static void Fetch(_FldS* field, std::u16string_view db_value) {
    field->DbValue().Put(db_value);
    FldSetDbValFetchedV(field);
  }
  // Fetches a value and shows it. "9" is not in the list, and shows as nothing.
  void Load(std::u16string_view db_value, bool unchanged = true) {
    Fetch(stage_, db_value);
    FldCnvDbValToValF(stage_, unchanged);
    boxes_.Take();
  }
  void Enter(const string& line, bool from_stream, bool values = true, bool db_values = true) {
    if (from_stream) {
      EXPECT_EQ(ReadStream(group_, line, values, db_values), kSuccess);
    } else {
      EXPECT_EQ(ReadBuffer(group_, line, values, db_values), line.size());
    }
  }
  string Leave(bool to_stream) { return to_stream ? Stream(group_, true, true) : Buffer(group_, true, true); }
  string Saved() {
    EXPECT_EQ(FldGrpCnvAllValToDbValF(u"G"), kSuccess);
    return Stored(stage_);
  }

  _FldS* stage_ =
      AddField({.name = u"STAGE", .type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent"});
  KXGrp* group_ = stage_->group;
};

TEST_F(LineToLine, EachLineSavesItsOwnValueWhateverLineCameBefore) {
  const struct {
    std::function<void()> make;
    const char *from_buffer, *from_stream;
  } kLines[] = {
      {[&] { Load(u"9"); }, "9", "9"},
      {[&] { Load(u"8"); }, "8", "8"},
      {[&] { Load(u"1"); }, "1", "1"},
      {[&] { Load(u"9"), FldClearValF(stage_); }, "", ""},
      {[&] { Load(u"9"), Type(stage_, u"S"); }, "2", "2"},
      {[&] { Load(u"1"), FldChgValF(nullptr, stage_, u"", false); }, "", ""},
      {[&] { Load(u"9"), FldChgValF(nullptr, stage_, u"", false); }, "", ""},
      {[&] { Load(u"9", false); }, "9", ""},
      {[&] { Load(u"1"), Fetch(stage_, u"2"); }, "2", "1"},
  };
  for (bool stream : {false, true}) {
    for (const auto& wanted : kLines) {
      for (const auto& before : kLines) {
        SCOPED_TRACE(testing::Message() << stream << ": " << &before - kLines << " to " << &wanted - kLines);
        wanted.make();
        const uint32_t state = stage_->state;
        const string line = Leave(stream);
        before.make();
        Enter(line, stream);
        EXPECT_EQ(stage_->state, state);
        // What was fetched and not yet shown goes with the value in streams.
        if (!stream || &wanted != std::end(kLines) - 1) {
          EXPECT_EQ(Leave(stream), line);
        }
        EXPECT_EQ(Saved(), stream ? wanted.from_stream : wanted.from_buffer);
      }
    }
  }
}

TEST_F(LineToLine, OneFormAloneEndsTheSealOfTheLineBefore) {
  for (bool stream : {false, true}) {
    for (bool fetched : {false, true}) {
      Load(u"9");
      if (fetched) Fetch(stage_, u"1");
      Enter(Number(0) + Number(0x47), stream, true, false);
      EXPECT_EQ(Saved(), "");
    }
    Load(u"9");
    const string line = Buffer(group_, false, true);
    Load(u"1"), Fetch(stage_, u"2");
    Enter(line, stream, false, true);
    boxes_.Take();
    EXPECT_EQ(Saved(), "9");
  }
}

TEST_F(LineToLine, OnlyABufferTellsWhatTheFieldKeeps) {
  Load(u"1");
  const string plain = Number(1) + "O\0"s + Number(1) + "1\0"s;
  EXPECT_EQ(Leave(false), plain + Number(0x88000047));
  EXPECT_EQ(Leave(true), plain + Number(0x47));

  Load(u"9");
  const string forms = Number(0) + Number(1) + "9\0"s;
  EXPECT_EQ(Leave(false), forms + Number(0x88000047));
  EXPECT_EQ(Leave(true), forms + Number(0x47));

  // A look at another line leaves the one in the fields alone.
  char16_t value[3], *const buffers[] = {value};
  uint32_t state;
  for (const string& other : {plain + Number(0x88000047), forms + Number(0x88000047)}) {
    group_->ReadFromBufU(other.data(), true, true, 1, &stage_, buffers, &state, false, true);
    EXPECT_EQ(state, 0x47u);
    EXPECT_EQ(Saved(), "9");
  }
}

TEST_F(LineToLine, RawDataStaysWithItsLine) {
  _FldS* raw = AddField({.name = u"RAW", .type = kFldRaw, .size = kMostValueSize + 2});
  const string empty = Leave(false), screen_forms = Buffer(group_, true, false);
  std::ranges::fill(raw->DbValue().Bytes(), 'x');
  FldSetDbValFetchedV(raw);
  const string in_mid_fetch = Leave(false);
  Enter(empty, false), Enter(in_mid_fetch, false), Saved();
  EXPECT_TRUE(BytesOf(raw->DbValue()) == string(kMostValueSize + 2, 'x'));
  Enter(screen_forms, false, true, false), Saved();
  EXPECT_TRUE(raw->DbValue().IsBlank());
}

TEST_F(LineToLine, ACopyOrAStampReplacesAFetchedValue) {
  _FldS *other = AddField({.name = u"OTHER"}),
        *day = AddField({.name = u"DAY", .type = kFldDate, .attributes = kAttrStampOnUpdate});
  Type(other, u"S"), Fetch(stage_, u"1"), FldSetDbValFetchedV(day);
  EXPECT_EQ(FldCopyFldToFldF(nullptr, other, stage_, kCopyToDbForm), kSuccess);
  EXPECT_EQ(Stored(stage_), "2");
  EXPECT_EQ(FldGrpStampAllStampableFldF(u"G", kStampForUpdate), kSuccess);
  EXPECT_FALSE(day->DbValue().IsBlank());
}

// ---- XML

TEST_F(GroupValues, XmlHasAnElementForEachField) {
  EXPECT_EQ(Xml(customers_, false, false),
            "<L><F_NUMBER>7</F_NUMBER><F_NAME>Élodie</F_NAME>"
            "<F_TOWN xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xsi:nil=\"1\"/>"
            "<F_SINCE>2019-03-14</F_SINCE><F_LOGO>0000AB00</F_LOGO></L>");
  EXPECT_EQ(Xml(customers_, true), "<L/>");
  since_->state = kValChanged | kValChangedToo;
  CopyCut(since_->property_name, u"FirstOrder");
  const string changed = Xml(customers_, true, true, true);
  EXPECT_EQ(changed, "<L><F_FirstOrder FieldState=\"520\">2019-03-14</F_FirstOrder></L>");

  Spoil(customers_);
  EXPECT_EQ(ReadXml(customers_, changed, true), kSuccess);
  EXPECT_EQ(Shown(since_) + Shown(name_), "2019/03/14");
  EXPECT_EQ(since_->state, 520u);
  EXPECT_THAT(TakeEvents(), ElementsAre("1151 NUMBER 1", "1151 NAME 1", "1151 TOWN 1", "1151 SINCE 1",
                                        "1151 LOGO 1", "1151 SINCE 3"));
}

TEST_F(GroupValues, XmlHasTheCenturyThatTheDateFormatLeavesOut) {
  UseDateLocale(kDayNameYear, u'-', u':');
  const _DatePacketS day = {1950, 12, 25, 0, 0, 0};
  since_->DbValue().Put(&day, sizeof day);
  FldSetDbValFetchedV(since_);
  ASSERT_EQ(FldCnvDbValToValF(since_, true), kSuccess);
  ASSERT_EQ(Shown(since_), "25-DEC-50");
  EXPECT_THAT(Xml(customers_, false, false), HasSubstr(">1950-12-25</F_SINCE>"));
}

TEST_F(GroupValues, ElementsOfOtherWritersAreUnderstood) {
  _FldS* paid = AddField({.name = u"PAID", .type = kFldLogical, .size = 1, .choices = u"1=Y,0=N"});
  _FldS* hour = AddField({.name = u"HOUR", .type = kFldTime, .size = 8});
  _FldS* apart = AddField({.name = u"APART", .attributes = kAttrOutOfLine});
  const struct {
    _FldS* field;
    string element;
    const char16_t* program_value;
  } kCases[] = {
      {paid, "<f_paid>true</f_paid>", u"1"},
      {paid, "<F_PAID>false</F_PAID>", u"0"},
      {paid, "<F_PAID nil='0'>1</F_PAID>", u"1"},
      {hour, "<F_HOUR>08:30:15.25Z</F_HOUR>", u"08:30:15"},
      {hour, "<F_HOUR nil='TRUE'>08:30:15</F_HOUR>", u""},
      {apart, "<F_APART nil='1'/>", u""},
      {apart, "<F_APART/>", u""},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.element);
    EXPECT_EQ(FldChgValF(nullptr, c.field, c.program_value, false), kSuccess);
    const string wanted = Shown(c.field);
    Spoil(paid->group);
    EXPECT_EQ(ReadXml(paid->group, "<L>" + c.element + "</L>"), kSuccess);
    EXPECT_EQ(Shown(c.field), wanted);
    EXPECT_EQ(c.field->state, kEntered.added);
  }
}

TEST_F(GroupValues, WhatFitsNoFieldIsTracedAndPassedOver) {
  std::vector<siblings::TraceLine> lines;
  siblings::TraceSetLevel(u"Serialize\\Field", 1);
  siblings::TraceCollectLines(&lines);
  const string long_name(300, 'N');
  EXPECT_EQ(ReadXml(customers_, "<L><NAME><a><b/></a></NAME><F_" + long_name +
                                    "/><F_AGE><F_TOWN>no</F_TOWN></F_AGE><F_SINCE>soon</F_SINCE>"
                                    "<F_SINCE>2019-13-01</F_SINCE><F_LOGO>zz</F_LOGO><F_TOWN>" +
                                    string(32768, 'x') + "</F_TOWN><F_NAME>Tom</F_NAME></L>"),
            kSuccess);
  siblings::TraceCollectLines(nullptr);
  Texts traced;
  for (const auto& line : lines) traced.push_back(platform::Utf8(line.text));
  EXPECT_THAT(traced,
              ElementsAre(HasSubstr("Unknown tag NAME found in group 'CUST'"),
                          HasSubstr("Unknown tag ??? too long ??? found"),
                          HasSubstr("Unknown field AGE found in group 'CUST'"),
                          HasSubstr("Unable to convert date/time value of the field CUST.SINCE. Code = 12"),
                          HasSubstr("Unable to set the value of the field CUST.SINCE. Code = 12"),
                          HasSubstr("Unable to set the raw value of the field CUST.LOGO. Code = 12")));
  EXPECT_EQ(Shown(since_) + Shown(city_) + Shown(name_), "Tom");
}

TEST_F(GroupValues, TheLargestValuesComeBackFromXml) {
  _FldS *raw = AddField({.name = u"RAW", .type = kFldRaw, .size = kMostValueSize}),
        *memo = AddField({.name = u"MEMO", .type = kFldMemo, .size = kMostValueSize});
  std::iota(raw->NewValue().Bytes().begin(), raw->NewValue().Bytes().end(), 0);
  std::iota(memo->NewValue().Characters(), memo->NewValue().Characters() + kMostValueSize, 1);
  const Texts line = Line(raw->group);
  const string document = Xml(raw->group);
  Spoil(raw->group);
  EXPECT_EQ(ReadXml(raw->group, document), kSuccess);
  EXPECT_TRUE(Line(raw->group) == line);
}

TEST_F(GroupValues, DocumentsNameNothingOutsideThem) {
  EXPECT_EQ(ReadXml(customers_,
                    "<!DOCTYPE L [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><L><F_NAME>&e;</F_NAME></L>"),
            kBadParameter);
  EXPECT_EQ(Shown(name_), "Élodie");
}

// ---- All three

TEST_F(GroupValues, TypedValuesComeBackUnchangedUnderAnotherLocale) {
  const auto use_comma = [] { UseNumberLocale(u"$", u',', u' '), UseDateLocale(kDayMonthYear, u'.', u'h'); };
  const auto use_point = [] { UseNumberLocale(u"$", u'.', u','), UseDateLocale(kMonthDayYear, u'/', u':'); };
  const struct {
    NewField field;
    std::u16string_view typed, program_value;
  } kCases[] = {
      {{.name = u"TOTAL",
        .type = kFldCurrency,
        .size = 20,
        .decimals = 2,
        .display_mask = u"#,###,###,###,###,###.##"},
       u"9999999999999999,99",
       u"9999999999999999.99"},
      {{.name = u"UNITS", .type = kFldNumber, .size = 19}, u"-900719925474099301", u"-900719925474099301"},
      {{.name = u"DAY", .type = kFldDate}, u"03.02.2019", u"2019/02/03"},
      {{.name = u"HOUR", .type = kFldTime, .size = 8}, u"08h30h15", u"08:30:15"},
      {{.name = u"SENT", .type = kFldDateTime, .size = 19}, u"01.12.1999 23h59h58", u"1999/12/01 23:59:58"},
      {{.name = u"NOTE", .size = 30}, u" Ça <coûte> & 😀", u" Ça <coûte> & 😀"},
      {{.name = u"STAGE", .type = kFldNumericChoice, .size = 2, .choices = u"O:Open,S:Sent"}, u"S", u"2"},
      {{.name = u"ZIP", .type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"},
       u"H2X 1Y4",
       u"H2X1Y4"},
  };
  use_comma();
  for (const auto& c : kCases) Type(AddField(c.field), c.typed);
  _FldS* raw = AddField({.name = u"RAW", .type = kFldRaw, .size = 5});
  raw->NewValue().Put("\0\0 \xFF ", 5);
  Apply(*raw, kEntered);
  KXGrp* group = raw->group;
  const auto expect_values = [&](const char* way) {
    for (const auto& c : kCases) {
      char16_t buffer[40], *text;
      bool must_free;
      ASSERT_EQ(
          FldSptGetPrgValueF(nullptr, group->FindFldH(c.field.name), 0, false, buffer, 40, &text, &must_free),
          kSuccess);
      EXPECT_EQ(platform::Utf8(text), platform::Utf8(c.program_value)) << way;
    }
    EXPECT_EQ(BytesOf(raw->Value()), "\0\0 \xFF "s) << way;
  };
  ResultCode code;
  ASSERT_EQ(FldSptGrpValidAnsF(group, true, true, nullptr, &code, nullptr), kSuccess);
  ASSERT_EQ(code, kSuccess);
  expect_values("validation");

  ASSERT_EQ(Run(u"CREATE TABLE KEPT(TOTAL VARCHAR(20), UNITS INTEGER, DAY DATE, HOUR DATE, SENT DATE, "
                u"NOTE VARCHAR(30), STAGE INTEGER, ZIP VARCHAR(6), RAW BLOB)"),
            kSuccess);
  const char16_t* insert = u"INSERT INTO KEPT VALUES(:TOTAL,:UNITS,:DAY,:HOUR,:SENT,:NOTE,:STAGE,:ZIP,:RAW)";
  siblings::DbCursor writing;
  writing.Open(nullptr, insert);
  ASSERT_EQ(FldSubstSqlFldArgU(writing, insert, u"G", kSearchListedGroups), 0u);
  ASSERT_EQ(DbExecF(writing), kSuccess);
  const string stream = Stream(group, false, true), document = Xml(group);

  for (void (*use_locale)() : {+use_comma, +use_point}) {
    use_locale();
    Spoil(group);
    const char16_t* select = u"SELECT TOTAL,UNITS,DAY,HOUR,SENT,NOTE,STAGE,ZIP,RAW FROM KEPT";
    _FVSqlS* cursor = FldSqlCompileAndSubstVarH(select, 0, u"G", 0, 0);
    EXPECT_EQ(FldSqlFetchToFldF(cursor, nullptr, true), kSuccess);
    FldCloseSqlHndF(cursor);
    expect_values("database");
    Spoil(group);
    EXPECT_EQ(ReadStream(group, stream, false, true), kSuccess);
    expect_values("stream");
    Spoil(group);
    EXPECT_EQ(ReadXml(group, document), kSuccess);
    expect_values("XML");
    EXPECT_EQ(Xml(group), document);
  }
}

TEST_F(GroupValues, HandlersMayDeleteWhatIsBeingRead) {
  const std::function<void()> kDeletions[] = {
      [] { FldDelFldF(FldGrpFindFldH(u"G", u"A")); },
      [] { FldDelFldF(FldGrpFindFldH(u"G", u"B")); },
      [] { KXGrp::DelGrpF(KXGrp::FindGrpPo(u"G")); },
      [] { FldSptGrpDelGrpF(KXGrp::FindGrpPo(u"G")); },
  };
  for (const auto& deletion : kDeletions) {
    for (int way = 0; way < 5; ++way) {
      FldSptGrpDelGrpF(KXGrp::FindGrpPo(u"G"));
      for (const char16_t* name : {u"A", u"B"}) Type(AddField({.name = name}), name);
      KXGrp* group = KXGrp::FindGrpPo(u"G");
      const string bytes = Buffer(group, true, false), document = Xml(group);
      on_event_ = [&](uint32_t, _FldS*, void* reason) {
        if (way != 3 || reason == AsArgument(kReasonCaller)) deletion();
        return 0;
      };
      if (way == 0) {
        EXPECT_EQ(ReadBuffer(group, bytes, true, false, true), 0u);
      } else if (way < 3) {
        EXPECT_EQ(ReadStream(group, bytes, way == 1, way == 2, nullptr, nullptr, true), kBadHandle);
      } else {
        const ResultCode result = ReadXml(group, document);
        EXPECT_EQ(result, KXGrp::FindGrpPo(u"G") ? kSuccess : kBadHandle);
      }
      on_event_ = nullptr;
    }
  }
}

TEST_F(GroupValues, DamagedLinesEndInAResultCode) {
  UseDateLocale(kYearMonthDay, u'/', u':');
  const std::pair<NewField, const char16_t*> kMore[] = {
      {{.name = u"SUM", .type = kFldCurrency, .decimals = 2, .display_mask = u"#,###.##$"}, u"-1234.5"},
      {{.name = u"HOUR", .type = kFldTime, .size = 8}, u"08:30:15"},
      {{.name = u"SENT", .type = kFldDateTime, .size = 19}, u"2019/12/25 08:30:15"},
      {{.name = u"TICKS", .type = kFldNumericMultipleChoice, .choices = u"A:a,B:b"}, u"3"},
      {{.name = u"ZIP", .type = kFldFormattedString, .size = 6, .input_mask = u">L#>L_ #>L#"}, u"H2X1Y4"},
  };
  for (auto [field, value] : kMore) {
    field.group = u"CUST";
    ASSERT_EQ(FldChgValF(nullptr, AddField(field), value, true), kSuccess);
  }
  const string db_alone = Buffer(customers_, false, true), both = Buffer(customers_, true, true),
               document = Xml(customers_);
  std::mt19937 random(1);
  const auto damaged = [&](string bytes) {
    // The bits 16 and 64 are left out: if one of them changes in a state, a buffer can be read on and a
    // stream can't, or the other way round.
    constexpr uint8_t kDamages[] = {1, 2, 4, 8, 32, 128};
    for (uint32_t count = 1 + random() % 3; count > 0; --count)
      bytes[random() % bytes.size()] ^= kDamages[random() % std::size(kDamages)];
    return bytes;
  };
  for (int round = 0; round < 3000; ++round) {
    const bool values = round % 2;
    const string bytes = damaged(values ? both : db_alone);
    const ResultCode result = ReadStream(customers_, bytes, values, true);
    ASSERT_THAT(result, testing::AnyOf(kSuccess, kNotFound, kAlreadyShown));
    ASSERT_EQ(ReadBuffer(customers_, bytes, values, true) > 0, result == kSuccess);
    Xml(customers_);
    ASSERT_THAT(ReadXml(customers_, damaged(document)), testing::AnyOf(kSuccess, kBadParameter));
    boxes_.Take(), TakeEvents();
  }
}

TEST_F(LineToLine, ANumberThatIsTooWideComesBackWithoutAReport) {
  _FldS* wide = AddField({.name = u"WIDE", .type = kFldNumber, .display_mask = u"###"});
  Fetch(wide, u"12345");
  FldCnvDbValToValF(wide, true);
  boxes_.Take();
  Enter(Leave(true), true);
  EXPECT_THAT(boxes_.TakeTexts(), testing::IsEmpty());
  Saved();
  EXPECT_EQ(Stored(wide), "12345");
}

TEST_F(GroupValues, XmlHoldsAFormattedStringWithoutItsLiterals) {
  _FldS* phone = AddField({.type = kFldFormattedString, .size = 6, .input_mask = u"_0######"});
  Type(phone, u"0012345");
  EXPECT_EQ(ReadXml(phone->group, Xml(phone->group)), kSuccess);
  FldCnvValToDbValF(phone);
  EXPECT_EQ(Stored(phone), "012345");

  _FldS* code = AddField({.name = u"CODE",
                          .type = kFldFormattedString,
                          .size = 4,
                          .display_flags = kJustifyRight,
                          .input_mask = u"????"});
  FldChgDbValF(code, u"  34");
  FldSetDbValValidStateF(code);
  FldCnvDbValToValF(code, true);
  EXPECT_EQ(ReadXml(code->group, Xml(code->group)), kSuccess);
  FldCnvValToDbValF(code);
  EXPECT_EQ(Stored(code), "  34");
}

}  // namespace
