// Justified formatted strings. On the screen they stand beside the places of their mask, and the blanks in
// front look like its empty places.
#include "fields/values/formatted_strings.h"
#include "tests/fields/with_fields.h"
#include "zqkrnl/fldvalid.h"

namespace {

using std::string, std::u16string;

class JustifiedStrings : public WithFields, public testing::WithParamInterface<uint32_t> {
 protected:
  static _FldS* Add(const char16_t* mask, const char16_t* name = u"F") {
    return AddField({.name = name,
                     .type = kFldFormattedString,
                     .size = 4,
                     .display_flags = GetParam(),
                     .input_mask = mask});
  }
  static void Load(_FldS* field, const u16string& stored) {
    FldChgDbValF(field, stored.c_str());
    FldSetDbValValidStateF(field);
    FldCnvDbValToValF(field, true);
  }
  static string Saved(_FldS* field) {
    EXPECT_EQ(FldExCnvValToDbValF(field, false, false), kSuccess);
    return Stored(field);
  }
  // Returns the text with a 7 for its n-th character that is neither a blank nor a literal, or nothing when
  // it has fewer.
  static u16string Edited(u16string text, size_t n) {
    for (char16_t& c : text) {
      if (c == u' ' || c == u'-' || n-- > 0) continue;
      c = u'7';
      return text;
    }
    return u"";
  }
};
INSTANTIATE_TEST_SUITE_P(Justified, JustifiedStrings, testing::Range(0u, 4u));

TEST_P(JustifiedStrings, KeepTheirPlacesWhenOneIsEdited) {
  for (const char16_t* mask : {u"????", u"?_-???", u"??_-??", u"???_-?", u"_-??_-??", u"?###"}) {
    _FldS* field = Add(mask);
    for (const char16_t* stored : {u"1", u"12", u"123", u"1234", u"1 3", u"1  4", u" 2", u" 23", u" 2 4",
                                   u" 234", u"  3", u"  34", u"   4"}) {
      for (size_t n = 0; !Edited(stored, n).empty(); ++n) {
        SCOPED_TRACE(platform::Utf8(Edited(stored, n) + u" under " + mask));
        Load(field, stored);
        const EditInPlace edit(*field, false);
        Type(field, Edited(field->value, n));
        edit.Finish(*field);
        EXPECT_EQ(Saved(field), platform::Utf8(Edited(stored, n)));
        if (FldValidValF(nullptr, nullptr, field) != kSuccess) continue;  // "#" takes no blank
        const string shown = Shown(field);
        EXPECT_EQ(Saved(field), platform::Utf8(Edited(stored, n))) << "validated";
        FldCnvDbValToValF(field, true);
        EXPECT_EQ(Shown(field), shown);
      }
    }
    FldDelFldF(field);
  }
}

TEST_P(JustifiedStrings, AreReadAsTheyWereTyped) {
  const struct {
    const char16_t *mask, *typed;
    const char* stored;  // null: refused
  } cases[] = {
      {u"??_-??", u"  -34", "  34"}, {u"??_-??", u"12-", "12"},      {u"??_-??", u" 2-", " 2"},
      {u"##_-##", u"12-", "12"},     {u"##_-##", u"  -34", nullptr}, {u">L#_-??", u"a1-", "A1"},
      {u"_(##_)", u"(12)", "12"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::Utf8(c.typed));
    _FldS *field = Add(c.mask), *copy = Add(c.mask, u"COPY");
    Type(field, c.typed);
    EXPECT_EQ(FldValidValF(nullptr, nullptr, field), c.stored ? kSuccess : kInvalidCharacter);
    if (c.stored) {
      EXPECT_EQ(Saved(field), c.stored);
      EXPECT_EQ(FldIsThisValValidF(nullptr, nullptr, field, 0, field->value, nullptr), kSuccess);
      EXPECT_EQ(FldCopyFldToFldF(nullptr, field, copy, 0), kSuccess);
      EXPECT_EQ(Saved(copy), c.stored);
      char16_t buffer[20], *program_value;
      bool caller_frees;
      FldCnvTxtToPrgValF(field, field->value, buffer, std::size(buffer), &program_value, &caller_frees);
      EXPECT_EQ(platform::Utf8(program_value), c.stored);
    }
    FldDelFldF(field);
    FldDelFldF(copy);
  }
}

TEST_P(JustifiedStrings, KeepTheirPlacesInCopiesDefaultsAndScripts) {
  _FldS *source = Add(u"????", u"SOURCE"), *copy = Add(u"????");
  for (const char16_t* stored : {u"12", u" 2", u"  34"}) {
    Load(source, stored);
    EXPECT_EQ(FldCopyFldToFldF(nullptr, source, copy, 0), kSuccess);
    EXPECT_EQ(Saved(copy), platform::Utf8(stored));
    char16_t buffer[20], *program_value;
    bool caller_frees;
    FldCnvTxtToPrgValF(source, source->value, buffer, std::size(buffer), &program_value, &caller_frees);
    EXPECT_EQ(platform::Utf8(program_value), platform::Utf8(stored));
  }
}

}  // namespace
