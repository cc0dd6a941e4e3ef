#include "zqkrnl/strhtml.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Text = std::u16string;

// Returns what a function writes that is first asked for the length and then for the text.
template <class Writer>
Text Written(Writer writer) {
  uint32_t length = writer(nullptr);
  Text output(length + 1, u'#');
  EXPECT_EQ(writer(output.data()), length);
  return output;
}

TEST(Html, EscapesMarkupAndNamedCharacters) {
  const char16_t* text = u"a<b & é\u00A6€\"";
  EXPECT_EQ(Written([&](char16_t* output) { return StrCnvStrToHtmlU(text, output); }),
            Text(u"a&lt;b &amp; &eacute;&brkbar;€&quot;") + u'\0');
  EXPECT_EQ(Written([&](char16_t* output) { return StrExCnvStrToHtmlU(text, output, true); }),
            Text(u"a&lt;b &amp; é\u00A6€&quot;") + u'\0');
}

TEST(Html, EveryCharacterComesBackFromItsEntity) {
  for (char16_t c = 1; c < 0x180; ++c) {
    char16_t itself[2];
    const char16_t* html = StrCnvChrToHtmlPsz(c, itself);
    if (html == itself)
      EXPECT_EQ(Text(html), Text(1, c));
    else
      EXPECT_EQ(StrCnvHtmlToChrC(html), c);
  }
}

TEST(Html, ReadsEntities) {
  struct Case {
    const char16_t* text;
    char16_t character;
  };
  for (const Case& c : {Case{u"&#233;x", 233},
                        {u"&eacute;x", 233},
                        {u"&Eacute;", 201},
                        {u"&brvbar;", 166},
                        {u"&die;", 168},
                        {u"&hibar;", 175},
                        {u"&unknown;", 0},
                        {u"amp;", 0},
                        {u"&amp", 0},
                        {u"&", 0},
                        {u"", 0},
                        {u"&#;", 0},
                        {u"&#65536;", 0},
                        {u"&#4294967361;", 0}})
    EXPECT_EQ(StrCnvHtmlToChrC(c.text), c.character) << testing::PrintToString(Text(c.text));
}

TEST(Html, WritesTagsWithoutTerminator) {
  EXPECT_EQ(Written([](char16_t* output) {
              return StrCreateHtmlTagU(nullptr, u"TD", nullptr, true, output, true);
            }),
            u"</TD>\r\n#");
  EXPECT_EQ(
      Written([](char16_t* output) { return StrCreateHtmlTagU(u"x:", u"a<b", u" y", false, output, false); }),
      u"<x:a&lt;b y>#");
  EXPECT_EQ(Written([](char16_t* output) {
              return StrCreateHtmlNumValInTagU(-42, nullptr, u"B", nullptr, output);
            }),
            u"<B>-42<B>#");
}

TEST(XmlTag, GoesBothWays) {
  struct Case {
    Text name, tag;
  };
  for (const Case& c : {Case{u"1abc", u"_.11abc"},
                        {u"a$b", u"_.1a.b"},
                        {u"ns:a$b", u"ns:_.1a.b"},
                        {u"ns:1abc", u"ns:1abc"},
                        {u"a.b", u"a.b"},
                        {u"a.b$c", u"_.1a_x002E_b.c"},
                        {u"A B&C#", u"_.1A_x0020_B_x0026_C_x0023_"},
                        {u"a_x0020_b", u"a_x0020_b"},
                        {u"a$:b", u"a$:b"},
                        {u"", u""}}) {
    auto size = static_cast<uint32_t>(c.tag.size() + 1);
    Text tag(size, u'#'), name(c.name.size() + 1, u'#');
    EXPECT_EQ(StrEncodeXmlTagPsz(c.name.c_str(), tag.data(), size), tag.data());
    EXPECT_EQ(tag.c_str(), c.tag);
    EXPECT_EQ(c.name.size() + StrGetXmlTagEncodingSizeU(c.name.c_str()), c.tag.size());

    EXPECT_EQ(StrDecodeXmlTagF(tag.c_str(), name.data(), static_cast<uint32_t>(name.size())), kSuccess);
    EXPECT_EQ(name.c_str(), c.name);
    EXPECT_EQ(StrDecodeXmlTagF(tag.c_str(), tag.data(), size), kSuccess);
    EXPECT_EQ(tag.c_str(), c.name);
  }
}

TEST(XmlTag, IsCutAtTheOutputsSize) {
  char16_t output[16];
  for (uint32_t size = 1; size < 10; ++size) {
    StrEncodeXmlTagPsz(u"ns:a$b", output, size);
    EXPECT_LT(Text(output).size(), size);
  }
  EXPECT_EQ(StrEncodeXmlTagPsz(u"ns:a$b", output, 8), output);
  EXPECT_EQ(output, Text(u"ns:_.1a"));

  EXPECT_EQ(StrDecodeXmlTagF(u"ns:_.1a.b", output, 6), kDestinationFull);
  EXPECT_EQ(output, Text(u"ns:a$"));
  EXPECT_EQ(StrDecodeXmlTagF(u"ns:ab", output, 5), kDestinationFull);
  EXPECT_EQ(StrDecodeXmlTagF(u"ns:ab", output, 2), kDestinationFull);

  char16_t plain[] = u"name";
  EXPECT_EQ(StrDecodeXmlTagF(plain, plain, 4), kDestinationFull);
  EXPECT_EQ(plain, Text(u"name")) << "in place there is nothing to write";
}

TEST(XmlName, LosesForeignCharacters) {
  Text text = u"a-b c.é_:9×€";
  EXPECT_EQ(StrRemoveIllegalXMLNameCharV(text.data()), 7u);
  EXPECT_EQ(text.c_str(), Text(u"abcé_:9"));
}

}  // namespace
