/*
 * Checks how field values are laid out, sized, coloured and cut off. Most tests build a FormPage
 * from the source of one field's entries, refresh the appearance and compare its runs, each
 * written as text@x,y and parted by spaces. Later tests save and reopen a document to see which
 * font is used, and feed in extreme measures that the layout has to survive.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/FormPage.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {
namespace {

using testing::StartsWith;

// Cases append entries to these strings, and a repeated key takes the later value: /MaxLen 2 after
// s_comb overrides its 5.
const std::string s_text = "/FT /Tx /Rect [0 0 100 20] ", s_lines = "/FT /Tx /Ff 4096 /Rect [0 0 40 50] ";
const std::string s_comb = s_text + "/Ff 16777216 /MaxLen 5 ",
                  s_combo = "/FT /Ch /Ff 131072 /Rect [0 0 100 20] ";
const std::string s_list = "/FT /Ch /Rect [0 0 100 44] /Opt [(a) (b) [(x) (c)] (d) (e)] ";

// A character is 6 wide at size 10, so "abc" is 18 and, centred in 100, starts at (100 - 18) / 2 =
// 41. With 2 Tc and 50 Tz each takes (6 + 2) / 2 = 4, which puts "a b" at 99 - 12 = 87. Five comb
// cells are 20 wide each, so "1" starts at 10 - 3 = 7. A list starts at its first selected option,
// but not so far down that rows stay empty: for "e" it starts at "c".
TEST(FieldText, IsLaidOut) {
  const struct {
    std::string entries;
    const char* runs;
  } cases[] = {
      {s_text + "/V (abc)", "abc@1,6.5"},
      {s_text + "/DV (abc) /Q 1", "abc@41,6.5"},
      {s_text + "/V (abc) /Q 2 /BS << /S /B /W 2 >>", "abc@78,6.5"},
      {s_text + "/V (a b) /Q 2 /DA (/C 10 Tf 2 Tc 50 Tz)", "a b@87,6.5"},
      {s_text + "/V (abc) /DA (/Missing 10 Tf 1 0 0 1 50 50 Tm rg)", "abc@1,6.5"},
      {s_text + "/V (a\\r\\nb)", "a b@1,6.5"},
      {s_text + "/V (abc) /Ff 8192", "***@1,6.5"},
      {s_text + "/V /Name", ""},
      {s_comb + "/V (12)", "1@7,6.5 2@27,6.5"},
      {s_comb + "/V (12) /Q 1", "1@67,6.5 2@87,6.5"},
      {s_comb + "/V (123) /MaxLen 2", "1@22,6.5 2@72,6.5"},
      {s_comb + "/V (12) /MaxLen 0", "12@1,6.5"},
      {s_lines + "/V (ab)", "ab@3,36.5"},
      {s_lines + "/V (a\\r\\nb\\r\\rc)", "a@3,42 b@3,30 c@3,6"},
      {s_lines + "/V (ab cd efghijklm) /Rect [0 0 41 50]", "ab cd @3,42 efghij@3,30 klm@3,18"},
      {s_lines + "/V (a\\nb) /Q 2 /DA (/C 10 Tf 20 TL)", "a@31,42 b@31,22"},
      {s_lines + "/V (a\\nb) /MK << /BC [0] >>", "a@3,41 b@3,29"},
      {s_lines + "/V (abcdefgh) /Rect [0 0 2 20]", "a@3,12 b@3,0"},
      {s_combo + "/Opt [(a) [(x) (Yes)]] /V (x)", "Yes@1,6.5"},
      {s_combo + "/Opt [(a) (b)] /V [(b) (a)]", "b@1,6.5"},
      {s_combo + "/Opt [(a) (b)] /V ()", ""},
      {s_list + "/V (nothing)", "a@3,30.5 b@3,18.5 c@3,6.5 d@3,-5.5"},
      {s_list + "/V [(d) (b)]", "b@3,30.5 c@3,18.5 d@3,6.5 e@3,-5.5"},
      {s_list + "/V (e)", "c@3,30.5 d@3,18.5 e@3,6.5"},
      {"/FT /Ch /V (a)", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(FormPage(c.entries).Refresh().GetRuns(), c.runs) << c.entries;
  EXPECT_EQ(FormPage(s_text + "/V (abc)", "/Q 1").Refresh().GetRuns(), "abc@41,6.5");
}

TEST(FieldText, ComesFromAStream) {
  for (const std::string text : {"", "abc"}) {
    FormPage page(s_text + "/V 6 0 R");
    page.AddStream(6, "", text);
    EXPECT_EQ(page.Refresh().GetRuns(), text.empty() ? "" : "abc@1,6.5");
  }
}

TEST(FieldText, KeepsItsCapitalsInALowBox) {
  FormPage page("/FT /Tx /Rect [0 0 40 27] /V (T) /DA (/Missing 30 Tf)");
  FormPage tall("/FT /Tx /V (T) /DA (/Missing 30 Tf)");
  EXPECT_NEAR(page.Refresh().GetInk(), tall.Refresh().GetInk(), 2);
}

// A size of 0 asks for a fitted one. In this box a line starts at 17 and shrinks by 5 percent at a
// time: ten digits are 102 wide at 17 and 96.9 at 16.15, both too much, but 92.1 at 15.34. Very
// long texts stop at 4.
TEST(FieldText, GetsASizeThatFits) {
  const struct {
    std::string entries;
    double size;
  } cases[] = {
      {s_text + "/V (abc)", 17},
      {s_text + "/V (0123456789)", 17 * 0.95 * 0.95},
      {s_lines + "/V (a)", 12},
      {s_lines + "/V (" + std::string(1000, 'a') + ")", 4},
      {s_list, 12},
      {s_list + "/Opt [[(x) (" + std::string(20, 'a') + ")]]", 8},
      {s_list + "/Opt [(" + std::string(999, 'a') + ")]", 4},
  };
  for (const auto& c : cases) {
    FormPage page(c.entries + " /DA (/C 0 Tf)");
    // Fetching the runs has to come before the size is read, so the call is needed although its
    // result is unused.
    page.Refresh().GetRuns();
    EXPECT_NEAR(page.size, c.size, 0.001) << c.entries;
  }
}

// Each document has one field, so the number of cut values is 0 or 1 and can be compared with a
// bool. Seventeen characters need 102 of a width of 100, but sixteen only 96, and the spaces after
// them don't count. A password field isn't reported, however long its value.
TEST(FieldText, TellsWhichValuesAreCutOff) {
  const std::string long_line = s_text + "/V (" + std::string(17, 'a') + ") ";
  const struct {
    std::string entries;
    bool is_cut;
  } cases[] = {
      {s_text + "/V (" + std::string(16, 'a') + "  )", false},
      {long_line, true},
      {long_line + "/DA (/C 0 Tf)", false},
      {long_line + "/Ff 8192", false},
      {s_combo + "/V (" + std::string(17, 'a') + ")", true},
      {s_comb + "/V (12345)", false},
      {s_comb + "/V (123456)", true},
      {s_lines + "/V (ab cd efghijklm op)", false},
      {s_lines + "/V (a\nb\nc\nd\ne)", true},
      {s_list, false},
  };
  for (const auto& c : cases) {
    FormPage page(c.entries);
    EXPECT_EQ(acroforms::FindCutValues(page.GetDoc().GetSDFDoc()).size(), c.is_cut) << c.entries;
  }
}

TEST(Certification, AllowsSomeChanges) {
  using acroforms::AllowedChanges;
  // With no /P among the parameters the standard's default of 2 applies, which allows values to be
  // filled in.
  const auto certify = [](const std::string& parameters) {
    return "/Perms << /DocMDP << /Type /Sig /Reference [<< /TransformMethod /DocMDP " + parameters +
           " >>] >> >>";
  };
  const struct {
    std::string catalog_entries;
    AllowedChanges allowed;
  } cases[] = {
      {"", AllowedChanges::all},
      {"/Perms << /UR3 << /Type /Sig >> >>", AllowedChanges::all},
      {certify(""), AllowedChanges::values},
      {certify("/TransformParams << /P 1 >>"), AllowedChanges::none},
      {certify("/TransformParams << /P 3 >>"), AllowedChanges::comments},
  };
  for (const auto& c : cases) {
    FormPage page("", "", "", c.catalog_entries);
    EXPECT_EQ(acroforms::GetAllowedChanges(page.GetDoc().GetSDFDoc()), c.allowed) << c.catalog_entries;
  }
}

// The values select the third and the first row, the latter through its export value "x". "none"
// matches no option and must not disturb the others.
TEST(FieldText, HighlightsTheSelection) {
  FormPage page("/FT /Ch /Opt [[(x) (a)] (b) (c)] /V [(c) (none) (x)]");
  page.Refresh();
  constexpr RGB highlight = {153, 191, 217};
  EXPECT_EQ(page.At(30, 30), highlight);
  EXPECT_EQ(page.At(30, 18), white);
  EXPECT_EQ(page.At(30, 6), highlight);
}

// The expected runs are in the order seen from left to right. The digits of 120 keep their own
// order, the bracket is mirrored, and each line is reordered by itself after the text is broken.
TEST(FieldText, RunsFromRightToLeft) {
  const struct {
    const char16_t* value;
    const char* shown;
  } cases[] = {
      {u"\u05D0\u05D1\u05D2\u05D3\u05D4 120", "120 \u05D4\u05D3\u05D2\u05D1\u05D0@"},
      {u"abcd \u05D0\u05D1", "abcd \u05D1\u05D0@"},
      {u"\u05D0\u05D1(\u05D2", "\u05D2)\u05D1\u05D0@"},
      // An initial seen, lam with alef, and a lone meem.
      {u"\u0633\u0644\u0627\u0645", "\uFEE1\uFEFC\uFEB3@"},
      {u"\u05D0\u05D1\n\u05D2\u05D3", "\u05D1\u05D0@3,42 \u05D3\u05D2@3,30"},
  };
  for (const auto& c : cases) {
    FormPage page(s_lines + "/Rect [0 0 200 50]");
    page.GetField().SetValue(UString(c.value));
    EXPECT_THAT(page.Refresh().GetRuns(), StartsWith(c.shown));
  }
}

TEST(FieldText, UsesAnEmbeddedFontOnlyIfItHasAllCharacters) {
  // The save embeds the glyphs of the first value.
  FormPage first(s_text + "/V (abc)");
  first.Refresh().GetRuns();
  SDF::Obj* const font = first.font.GetSDFObj();
  // The form's /DR offers the saved font to the reopened field under the name C. It may be used
  // again for "cab", but "cad" needs a "d" that was not embedded with "abc".
  first.GetObj(5)->PutDict(SDF::e_DR)->PutDict(SDF::e_Font)->Put("C", font);
  const std::span<const std::uint8_t> file = first.GetDoc().GetSDFDoc().Save(0, nullptr, "%PDF-1.7");

  for (const auto& [value, is_embedded] : {std::pair{"cab", true}, {"cad", false}}) {
    PDFDoc doc(file);
    Field field = *doc.GetFieldIterator();
    field.SetValue(UString(value, UString::e_bytes));
    field.RefreshAppearance();
    const SDF::Obj* const resources = Annot(field.GetSDFObj()).GetAppearance()->FindObj(SDF::e_Resources);
    EXPECT_EQ(resources->FindObj(SDF::e_Font)->DictBegin().Value()->GetObjNum() == font->GetObjNum(),
              is_embedded);

    // Flattening puts the appearance into the page's content, where the extractor can read the
    // text back.
    IMPL_FLX_PDFDocFlattenAnnotations(doc.GetSDFDoc(), true);
    PDFDoc saved(doc.GetSDFDoc().Save(SDF::SaveIncremental, nullptr, "%PDF-1.7"));
    TextExtractor extractor;
    extractor.Begin(saved.GetPage(1));
    UString text;
    extractor.GetAsText(text, false);
    EXPECT_THAT(text.ConvertToUtf8(), StartsWith(value));
  }
}

// The measures come last and so override those in each kind. They bring an empty box, numbers of
// 300 digits, a negative size and a zero scale, and laying out 200000 characters must still end
// with an appearance.
TEST(FieldTextHostile, EndsWithAnyMeasures) {
  const std::string huge(300, '9'), value = "/V (" + std::string(200000, 'a') + ") ";
  for (const std::string& kind : {s_text, s_lines, s_comb + "/MaxLen 2000000000 ", s_list}) {
    for (const std::string& measures :
         {std::string("/Rect [0 0 0 0]"), "/Rect [0 0 " + huge + " " + huge + "]",
          "/BS << /W " + huge + " >>", std::string("/DA (/C -0.000001 Tf -5 TL 0 Tz)")}) {
      FormPage page(kind + value + "/DA (/C 0 Tf) " + measures);
      EXPECT_NE(page.Refresh().GetAppearance(), nullptr);
    }
  }
}

}  // namespace
}  // namespace flx::PDF
