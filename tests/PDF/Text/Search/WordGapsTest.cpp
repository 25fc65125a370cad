/*
 * Asks WordGaps what the space between letters means and writes the answers into the text, so that
 * a whole line is compared at once. Answer lays a distance in front of every unit and builds
 * WordGaps from text and distances, or from the text alone if no widths are given. The first table
 * is about spacing within a line, the second about line ends.
 */
#include "PDF/Text/Search/WordGaps.h"

#include <gtest/gtest.h>

#include "Common/Text/UString.h"

namespace flx::PDF {
namespace {

// The text with an answer in the place of each gap: "|" between two words, "?" perhaps, and "=" in a code.
std::string Answer(const std::string& line, std::vector<LetterDistance> widths, float letter_distance = 0) {
  const std::u16string text = UString(line, UString::e_utf8).Units();
  const auto is_letter = [&](std::size_t i) {
    return text[i] != u' ' && text[i] != u'\n' && text[i] != u'-';
  };
  std::vector<LetterDistance> distances(text.size(), letter_distance);
  // Widths are used up in order, one for each letter behind a blank, line end or hyphen, and at()
  // throws if a case lists too few. The remaining units keep letter_distance.
  for (std::size_t i = 1, gap = 0; i < text.size() && !widths.empty(); ++i)
    if (is_letter(i) && !is_letter(i - 1)) distances[i] = widths.at(gap++);
  const WordGaps gaps(text, widths.empty() ? std::span<const LetterDistance>() : distances);
  std::u16string answers;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (is_letter(i)) {
      // Only the first sign behind a letter is answered for, so a hyphen and the line end behind
      // it give one answer.
      answers += text[i];
    } else if (is_letter(i - 1)) {
      // The answer serves as an index into the four signs; a "!" in the result stands for value 0.
      answers += u"!?=|"[gaps[i]];
    }
  }
  return UString(answers).ConvertToUtf8();
}

// With the distances of real pages.
TEST(WordGaps, SeesWordsAsReadersDo) {
  const struct {
    const char* name;
    std::string line;
    // A width counts in relation to its neighbours: .2 is a doubtful gap beside .37 in "Quil lon",
    // yet .14 parts two words that stand alone.
    std::vector<LetterDistance> widths;
    std::string answers;
    float letter_distance = 0;
  } cases[] = {
      {"a book", "of the open door", {.24F, .24F, .24F}, "of|the|open|door"},
      {"a line that is stretched", "of the open door", {.6F, .62F, .61F}, "of|the|open|door"},
      {"one that is squeezed", "to enter into this", {.37F, .09F, .26F}, "to|enter|into|this"},
      {"a blank behind a slanted letter", "an agenda of radical", {.23F, .23F, .14F}, "an|agenda|of|radical"},
      {"two words alone", "Neddy Buys", {.14F}, "Neddy|Buys"},
      {"a word that is spaced out",
       "by Q u i l l o n and",
       {.37F, .2F, .23F, .18F, .2F, .21F, .19F, .37F},
       "by|Q?u?i?l?l?o?n|and"},
      {"all of a line", "k e p t w o", {.2F, .2F, .2F, .45F, .2F}, "k?e?p?t|w?o", .2F},
      {"a flaw of the setting", "by Quil lon and", {.37F, .2F, .37F}, "by|Quil?lon|and"},
      {"a blank without a width", "by Quil lon", {.3F, 0}, "by|Quil?lon"},
      {"the row of a table", "STATE HOME 680 0.1%", {.25F, 3, 2.5F}, "STATE|HOME|680|0.1%"},
      {"one of single digits", "Pens 4 7 1 1", {2.6F, 3.1F, 4.9F, 4.1F}, "Pens|4|7|1|1"},
      {"numbers of one digit", "In room 3 4 men sat", {.25F, .25F, .25F, .25F, .25F}, "In|room=3=4=men|sat"},
      {"the groups of a code, and columns", "4111 1111 123 456", {.8F, 1.3F, 2}, "4111=1111|123|456"},
      {"a code in boxes", "Code 4 7 1 1", {1.4F, 1.5F, 1.5F, 1.5F}, "Code|4?7?1?1"},
      {"one of groups", "Code 4 7 1 1 0", {1.4F, .8F, 2.3F, .8F, .8F}, "Code|4?7|1?1?0"},
      {"text without places", "a Quil lon, J R Smith", {}, "a|Quil|lon,|J?R|Smith"},
      {"hyphens", "e-mail DE-12-3456", {}, "e|mail|DE=12=3456"},
  };
  for (const auto& c : cases) EXPECT_EQ(Answer(c.line, c.widths, c.letter_distance), c.answers) << c.name;
}

// Without widths the text has to decide: a hyphen right behind a letter makes the break doubtful,
// one behind a blank doesn't. An address may go on in the next line, but not after its closing
// bracket or full stop.
TEST(WordGaps, KnowsWhereLinesBreakWords) {
  const struct {
    const char *lines, *answers;
  } cases[] = {
      {"to\nmeet", "to|meet"},
      {"Quil-\nlon", "Quil?lon"},
      {"as if -\nlong ago", "as|if|long|ago"},
      {"see 12-\n34", "see=12?34"},
      {"秘密\n情報", "秘密?情報"},
      {"서울시\n청에서", "서울시?청에서"},
      {"DE89 3704\n0044", "DE89=3704|0044"},
      {"at www.exam\nple.com/find\nings by", "at|www.exam?ple.com/find?ings|by"},
      {"at www.exam.com/the-fi\nndings", "at|www.exam.com/the|fi?ndings"},
      {"john@exam\nple.com", "john@exam?ple.com"},
      {"<john@exam.com>\nto joe@exam.com\nPhone", "<john@exam.com>|to|joe@exam.com|Phone"},
      {"Ask joe@exam.com.\nThen", "Ask|joe@exam.com.|Then"},
      {"12.03.2026\n20\nto\nmeet", "12.03.2026|20|to|meet"},
      {"to x@y.de\nand", "to|x@y.de|and"},
      {"中山路5\n单元", "中山路5?单元"},
      {"ไทย 8134-2\n5 ไทย", "ไทย?8134=2?5?ไทย"},
      {"e.g.\nthese, and the end.\nThen", "e.g.|these,|and|the|end.|Then"},
      {"Q\nu\ni", "Q?u?i"},
  };
  for (const auto& c : cases) EXPECT_EQ(Answer(c.lines, {}), c.answers) << c.lines;
}

}  // namespace
}  // namespace flx::PDF
