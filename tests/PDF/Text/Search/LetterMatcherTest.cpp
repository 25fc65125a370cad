/*
 * Runs patterns against short texts and compares the stretches that LetterMatcher takes for hits.
 * FindAll turns both strings into UString, builds a matcher for the pattern and copies the units
 * that a hit points at back into UTF-8. The tables thus show the text as it stands in the
 * document, with its hyphens, line ends and odd glyphs. Plain patterns and expressions have
 * separate tables, and the last tests cover input that could run too long or can match nothing.
 */
#include "PDF/Text/Search/LetterMatcher.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"

namespace flx::PDF {
namespace {

UString U(const std::string& text) { return UString(text, UString::e_utf8); }

// The hits are compared in the order in which Find gives them. A pattern that the matcher refuses
// throws from its constructor, before Find runs.
std::vector<std::string> FindAll(const std::string& text, const std::string& pattern, bool is_expression) {
  const std::u16string units = U(text).Units();
  std::vector<std::string> hits;
  for (const LetterMatcher::Hit& hit : LetterMatcher(U(pattern), is_expression).Find(units)) {
    std::u16string found;
    // The indices count UTF-16 units, so they fit units and not the UTF-8 bytes of text.
    for (const std::uint32_t index : hit) found += units[index];
    hits.push_back(UString(found).ConvertToUtf8());
  }
  return hits;
}

// One glyph can cover several typed letters, as U+FB03 does for the ffi of office, and SS covers
// one ß. Marks, stretching strokes and soft hyphens that the pattern lacks are passed over but
// stay in the hit.
TEST(LetterMatcher, FindsLettersInAllTheirForms) {
  const struct {
    const char* name;
    // A Latin accent of the pattern may be absent from a capital, but not from a small letter:
    // Núñez finds NUNEZ and not Nunez, Émile finds Emile and not emile. With über, UBER is a hit
    // and Uber isn't. In the other direction NUNEZ, typed in capitals, finds Núñez.
    std::string text, pattern;
    std::vector<std::string> hits;
  } cases[] = {
      {"capitals", "a WEISSMANN b", "Weißmann", {"WEISSMANN"}},
      {"the last sigma", "ΟΔΥΣΣΕΥΣ", "Οδυσσευς", {"ΟΔΥΣΣΕΥΣ"}},
      {"Greek without accents", "ΜΑΪΟΥ Μαΐου", "ΜΑΪΟΥ", {"ΜΑΪΟΥ", "Μαΐου"}},
      {"Greek capitals", "ΓΙΩΡΓΟΣ Γιω\u0301ργος", "Γιώργος", {"ΓΙΩΡΓΟΣ", "Γιω\u0301ργος"}},
      {"ligatures", "o\uFB03ce", "office", {"o\uFB03ce"}},
      {"full width", "\uFF21\uFF22\uFF11", "ab1", {"\uFF21\uFF22\uFF11"}},
      {"radicals", "使\u2F64在\u2F00\u2F45 \u2ED3", "使用在一方", {"使\u2F64在\u2F00\u2F45"}},
      {"a radical without a decomposition", "\u2ED3", "长", {"\u2ED3"}},
      {"presentation forms", "\uFB58\uFE8E\uFB90", "پاک", {"\uFB58\uFE8E\uFB90"}},
      {"a ligature of Arabic letters", "\uFEB3\uFEFC\uFEE1", "سلام", {"\uFEB3\uFEFC\uFEE1"}},
      {"a stretched word with vowel marks", "مُحَمـــد", "محمد", {"مُحَمـــد"}},
      {"glyphs that the font doesn't explain",
       "هنگ\uFFFDام م\x17اگنه",
       "هنگام",
       {"هنگ\uFFFDام", "م\x17اگنه"}},
      {"characters without width", "Qu\u200Bil\u00ADlon", "Quillon", {"Qu\u200Bil\u00ADlon"}},
      {"a soft hyphen that was copied along", "Quillon", "Quil\u00ADlon", {"Quillon"}},
      {"digits of other scripts", "۱۲۳۴ ١٢٣٤", "1234", {"۱۲۳۴", "١٢٣٤"}},
      {"marks in any order", "Vi\u00EA\u0323t e\u0323\u0302", "Vi\u1EC7t", {"Vi\u00EA\u0323t"}},
      {"an accent before a letter without a dot", "Garc\u00B4\u0131a", "García", {"Garc\u00B4\u0131a"}},
      {"an accent behind its letter", "Jose\u00B4 B", "José", {"Jose\u00B4"}},
      {"other letters", "Jose josé", "José", {"josé"}},
      {"capitals without accents", "NUNEZ Nunez LODZ Emile", "Núñez", {"NUNEZ"}},
      {"one capital without its accent", "Emile emile", "Émile", {"Emile"}},
      {"a small letter with one", "Uber UBER USA Uber über", "über", {"UBER", "über"}},
      {"strokes", "LODZ Lodz", "Łódź", {"LODZ"}},
      {"typed in capitals", "Núñez NU\u0301ÑEZ", "NUNEZ", {"Núñez", "NU\u0301ÑEZ"}},
      {"a capital at the start", "über Uber", "Uber", {"Uber"}},
      {"Russian without dots",
       "Семенов СЕМЁНОВ Семе\u0308нов",
       "Семёнов",
       {"Семенов", "СЕМЁНОВ", "Семе\u0308нов"}},
      {"a Russian letter of its own", "воина", "война", {}},
      {"an alef without its hamza",
       "احمد أحمد ا\u0654حمد \uFE83حمد",
       "أحمد",
       {"احمد", "أحمد", "ا\u0654حمد", "\uFE83حمد"}},
      {"letters of other keyboards", "علي علی كرك کرک", "علی", {"علي", "علی"}},
      {"a Romanian s", "Ştefan ŞTEFAN Stefan", "Ștefan", {"Ştefan", "ŞTEFAN", "Stefan"}},
      {"the order in which Hebrew is drawn", "12 םולש", "שלום", {"םולש"}},
      {"letters that come with their points", "םול\uFB2A", "שלום", {"םול\uFB2A"}},
      {"a number in a line from the right", "أو ٣٢١-٠٢ ١٢٣-٢٠", "٠٢-٣٢١", {"٣٢١-٠٢"}},
      {"a part of another number", "عام ٢٠٠٦-٢٠٠٥", "٢٠٠٥-٠٦", {}},
      {"numbers below each other", "عام\n١٤\n٢٧٤", "٢٧٤ ١٤", {}},
      {"the same in English", "321-02", "02-321", {}},
      {"in Hebrew", "ת 321-02 ת 02-321 ת", "02-321", {"02-321"}},
      {"alone in a cell", "ת\n972-54-771+\n514-22 (03)", "+972-54-771", {"972-54-771+"}},
      {"with brackets", "ת\n972-54-771+\n514-22 (03)", "(03) 514-22", {"514-22 (03)"}},
      {"its brackets", "םולש (02) 321", "(02) 321", {"(02) 321"}},
      {"other quotes and dashes",
       "O\u2019Neil 12\u201334\u221256",
       "o'neil 12-34-56",
       {"O\u2019Neil 12\u201334\u221256"}},
  };
  // Text from the right may hold its groups in drawing order, so +972-54-771 is found as
  // 972-54-771+ and (03) 514-22 as 514-22 (03). Whole groups change places, within one line: in
  // Arabic digits, 2005-06 isn't found in 2006-2005, where 06 is a part of 2006.
  for (const auto& c : cases) EXPECT_EQ(FindAll(c.text, c.pattern, false), c.hits) << c.name;
}

// A hyphen at a line end can vanish, so Quillon is found over two lines, but not in Quil-lon
// within one. Without a hyphen the line end parts words, and "and" above "realize" gives no
// Andrea; a web address may break without one.
TEST(LetterMatcher, LooksAcrossLines) {
  const struct {
    const char* name;
    // Long numbers go by their digits: 555-123-4567 is found with blanks or nothing between its
    // groups. Short ones are stricter, as 12 34 isn't 1234 and 815.60 isn't 81560. In 9 (999)
    // 999-999 the digits would also fit from the lone 9 on, but the hit begins at the bracket.
    std::string text, pattern;
    // A typed blank may have no counterpart: John Smith finds JohnSmith, and johnsmith in a mail
    // address, yet Ed Ward doesn't find Edward. In reverse, a blank of the text keeps Theo from
    // being found in "the open".
    std::vector<std::string> hits;
  } cases[] = {
      {"a hyphen that breaks the word", "Quil-\nlon", "Quillon", {"Quil-\nlon"}},
      {"in a comment", "Quil-\r\nlon Quil-\rlon", "Quillon", {"Quil-\r\nlon", "Quil-\rlon"}},
      {"a quoted mail", "> to John\n> > Smith", "John Smith", {"John\n> > Smith"}},
      {"the first line of a comment", "Quillon\r\nlon", "Quillon", {"Quillon"}},
      {"with a blank behind it", "Quil- \nlon", "Quillon", {"Quil- \nlon"}},
      {"a hyphen of its own", "Smith-\nJones 123-45-\n6789", "smith-jones", {"Smith-\nJones"}},
      {"in a number", "123-45-\n6789", "123-45-6789", {"123-45-\n6789"}},
      {"a number in Chinese", "在 2006 年", "在2006年", {"在 2006 年"}},
      {"Japanese", "これは秘密\n情報です", "秘密情報", {"秘密\n情報"}},
      {"no hyphen", "to\nmeet, and\nrealize", "Andrea", {}},
      {"an address", "http://a.org/quil\nlon", "Quillon", {"quil\nlon"}},
      {"an account", "DE89 3704\n0044", "DE8937040044", {"DE89 3704\n0044"}},
      {"two words", "John\nSmith JohnSmith", "John Smith", {"John\nSmith", "JohnSmith"}},
      {"an address without accents", "jose.nunez@a.org jose", "José Núñez", {"jose.nunez"}},
      {"two words in an address", "johnsmith@a.org Edward", "John Smith", {"johnsmith"}},
      {"two words that only make another", "Edward, Ed Ward", "Ed Ward", {"Ed Ward"}},
      {"letters that are spaced out", "a Q u i l l o n b", "Quillon", {"Q u i l l o n"}},
      {"a number in groups",
       "DE89 3704 0044 DE8937040044 12 34",
       "DE89 37040044",
       {"DE89 3704 0044", "DE8937040044"}},
      {"in place of hyphens", "555 123 4567, 5551234567", "555-123-4567", {"555 123 4567", "5551234567"}},
      {"hyphens in their place", "555-123-4567, DE-12-3456", "555 123 4567", {"555-123-4567"}},
      {"other signs between the digits",
       "(404) 815-6095. 404.815.6095",
       "404-815-6095",
       {"(404) 815-6095", "404.815.6095"}},
      {"digits that repeat themselves", "9 (999) 999-999", "(999) 999-999", {"(999) 999-999"}},
      {"fewer digits than seven", "815.60", "81560", {}},
      {"a long number with a word between", "DE8937 Rent\n0044", "DE89370044", {}},
      {"below each other", "DE8937\n0044", "DE89370044", {"DE8937\n0044"}},
      {"Chinese beside a digit", "中山北路203号5\n单元", "203号5单元", {"203号5\n单元"}},
      {"Korean beside other letters", "KB 국민은행", "KB국민은행", {"KB 국민은행"}},
      {"a stretched Arabic word", "الملAAAAف عام2025م", "الملف", {"الملAAAAف"}},
      {"a stretched number", "الAرقم (02)AA 4689 3363 بين", "(02) 46893363", {"(02)AA 4689 3363"}},
      {"letters in a number", "DE 12 3456, DE-123456", "DE123456", {"DE 12 3456", "DE-123456"}},
      {"numbers side by side", "12 34", "1234", {}},
      {"a range", "12, 1-2", "1-2", {"1-2"}},
      {"hyphens within a line", "Quil-lon e-mail", "Quillon", {}},
      {"words that only follow each other", "the open door", "Theo", {}},
      {"words that look long enough", "and realize", "Andrea", {}},
      {"a blank where a short word has none", "William", "i am", {}},
      {"a name in two words", "김 민수는 김민수", "김민수", {"김 민수", "김민수"}},
      {"over a line end", "(عبد\nالله) وعبد الله", "عبدالله", {"عبد\nالله", "عبد الله"}},
      {"the end of a word and the start of the next", "이용 자격, 나이 상관없이", "이용자", {}},
      {"the same in Arabic", "كتاب المدير كتاب اتفاق", "بالمدير", {}},
      {"with a word that goes on", "كتاب اتفاق", "كتابات", {}},
      {"a dash between the words", "The Buried Moon -\nA Tale", "Moon A Tale", {"Moon -\nA Tale"}},
      {"hyphens alone", "a -- b", "--", {"--"}},
      {"a hyphen at the start", "5 -5", "-5", {"-5"}},
      {"a minus before a number", "Rent -1.234,56", "-1.234,56", {"-1.234,56"}},
      {"a minus behind it", "1.234,56- Rent", "1.234,56-", {"1.234,56-"}},
  };
  for (const auto& c : cases) EXPECT_EQ(FindAll(c.text, c.pattern, false), c.hits) << c.name;
}

// An expression sees the lines already joined. A hyphen that breaks a word is gone, so quil\w*
// takes in both halves; in 123-45- the hyphen stays and just the line end goes. Any other line end
// reads as a blank, which stops \w* and satisfies $, but between Chinese characters it counts as
// nothing.
TEST(LetterMatcher, SeesAnExpressionAsSearchesDo) {
  const struct {
    std::string text, pattern;
    std::vector<std::string> hits;
  } cases[] = {
      {"a Quillon\nb Quillon", "Quillon$", {"Quillon", "Quillon"}},
      {"one\ntwo", "one two", {"one\ntwo"}},
      {"123-45-\n6789", "\\d+-\\d+-\\d{4}", {"123-45-\n6789"}},
      {"Quil-\nlon", "quil\\w*", {"Quil-\nlon"}},
      {"Quil\nlon", "quillon", {}},
      {"Quillon\nlongs", "quil\\w*", {"Quillon"}},
      {"秘密\n情報", "秘密情.", {"秘密\n情報"}},
      {"ABCdef", "[^A-Z]+", {"def"}},
      {"Jose\u00B4", "jos\u00E9", {"Jose\u00B4"}},
  };
  for (const auto& c : cases) EXPECT_EQ(FindAll(c.text, c.pattern, true), c.hits) << c.pattern;
}

// U+FFFD may stand for ff in Christoffersen or fi in Fischer. It also passes for the one letter ü
// among the nine of Müllerson, but not for the o of Tom, and three such glyphs between T and s are
// too little evidence for Thomas.
TEST(LetterMatcher, TakesAGlyphThatNothingExplainsForALigature) {
  const struct {
    const char* name;
    std::string text, pattern;
    std::vector<std::string> hits;
  } cases[] = {
      {"inside a name", "Christo\uFFFDersen Ho\uFFFDmann", "Christoffersen", {"Christo\uFFFDersen"}},
      {"at its start", "Herr \uFFFDscher", "Fischer", {"\uFFFDscher"}},
      {"at its end", "Herr Gra\uFFFD Gra\uFFFDiti", "Graff", {"Gra\uFFFD"}},
      {"two of them", "Ste\uFFFD Ho\uFFFDmann", "Steffi Hoffmann", {"Ste\uFFFD Ho\uFFFDmann"}},
      {"a letter in a long name", "M\uFFFDllerson", "Müllerson", {"M\uFFFDllerson"}},
      {"other letters in a short one", "to \uFFFD T\uFFFDm a\uFFFDnity", "Tom", {}},
      {"nothing but such glyphs", "T\uFFFD\uFFFD\uFFFDs", "Thomas", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(FindAll(c.text, c.pattern, false), c.hits) << c.name;
}

TEST(LetterMatcherHostile, GivesUpOnGlyphsThatNothingExplains) {
  std::u16string text;
  // A glyph that may stand for one letter or for several multiplies the ways to lay 60 letters
  // over the text. The matcher has to come back with no hit instead of trying them all.
  for (int i = 0; i < 5'000; ++i) text += u"a\uFFFD";
  EXPECT_TRUE(LetterMatcher(U(std::string(60, 'a') + "b"), false).Find(text).empty());
}

TEST(LetterMatcher, RefusesWhatMatchesNothing) {
  // Blanks and characters without width leave no letter to look for, so they are refused like an
  // empty pattern.
  for (const char* const pattern : {"", "  ", "\u200B"})
    EXPECT_THROW(LetterMatcher(U(pattern), false), Common::Exception) << pattern;
  EXPECT_THROW(LetterMatcher(U("("), true), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF
