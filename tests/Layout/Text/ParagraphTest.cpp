/*
 * Sets text in a fixed-width font, so that positions can be counted in characters, and compares
 * the words that land on each page. A test fills a Document, Paginate lays it out on pages of the
 * given size and records them, and ToLines turns the record into one string for each line. Tests
 * of heights and spaces measure between recorded baselines instead, in units of 40 to a point. The
 * last test uses random text to check that the page height has no influence on where lines break.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {

namespace {

// In Courier at 10 points, so each character is 6 points wide.
constexpr double s_character_width = 6;
// The same 6 points in the units of recorded positions, 6 * 40.
constexpr std::int32_t s_character = 240;

class Document : public CourierDocument {
public:
  SimpleParagraph& AddText(std::string_view text) {
    SimpleParagraph& paragraph = AddParagraph();
    paragraph.AddTextRun(text);
    return paragraph;
  }
};

// The width is in characters, and the height in points.
PageRecorder Paginate(const SimpleFlowDocument& document, double width, double height = 1000) {
  SimpleSectionDescription description;
  // The 0.05 points are two units of slack, so that rounding doesn't break a line that fills the
  // column exactly.
  description.SetPageSize(width * s_character_width + 0.05, height);
  PageRecorder recorder;
  RunInfo run_info;
  // ASSERT_TRUE would not compile here, since it returns without a value. The recorder comes back
  // even after a failure.
  EXPECT_TRUE(document.Paginate(description, recorder, run_info));
  return recorder;
}

// With each word behind its column, as in "0:one 4:two".
std::vector<std::string> ToLines(const PageRecorder& recorder) {
  std::vector<std::string> lines;
  for (const PageRecorder::Page& page : recorder.pages) {
    const PageRecorder::Word* previous = nullptr;
    for (const PageRecorder::Word& word : page.words) {
      // A new height begins a line, and so does a new page, because previous starts empty there.
      // Words in two columns at the same height share a line.
      if (!previous || previous->position.y != word.position.y) {
        lines.emplace_back();
      } else {
        lines.back() += ' ';
      }
      // Adding half a character rounds to the nearest column: 1679 and 1681 both give 7.
      lines.back() += std::to_string((word.position.x + s_character / 2) / s_character) + ':' + word.text;
      previous = &word;
    }
  }
  return lines;
}

using Lines = std::vector<std::string>;

}  // namespace

TEST(Paragraph, BreaksLinesAtSpacesAndHyphens) {
  // Lines hold 8 characters. "one two-" just fits, while "one two5-" would need 9, so the word
  // moves with its hyphen. Spaces are dropped where a line breaks for width but kept behind a line
  // end, and "\r\n" and "\n\r" each count as one line end.
  const struct {
    const char* name;
    std::string text;
    Lines lines;
  } cases[] = {
      {"words", "one two three", {"0:one 4:two", "0:three"}},
      {"spaces at the end begin no line", "one two    three", {"0:one 4:two", "0:three"}},
      {"spaces after a line end stay", "one\n  two", {"0:one", "2:two"}},
      {"a hyphen stays with its word", "one two-four", {"0:one 4:two-", "0:four"}},
      {"a hyphen that doesn't fit takes the word along", "one two5-four", {"0:one", "0:two5-", "0:four"}},
      {"a long word is cut where the line is full", "a verylongword b", {"0:a", "0:verylong", "0:word 5:b"}},
      {"all kinds of line ends", "a\nb\r\nc\n\rd", {"0:a", "0:b", "0:c", "0:d"}},
  };
  for (const auto& c : cases) {
    Document document;
    document.AddText(c.text);
    EXPECT_EQ(ToLines(Paginate(document, 8)), c.lines) << c.name;
  }
}

// Only what is wider than the whole column reaches out of it.
TEST(Paragraph, StaysInNarrowColumns) {
  // Four digits fill the first column, so the hyphen gets a line of its own. In half a character
  // nothing fits, yet each letter is placed, one to a line, and the space leaves no empty line.
  const struct {
    const char* name;
    double width;
    std::string text;
    Lines lines;
  } cases[] = {
      {"a hyphen that doesn't fit", 4, "2023-2024", {"0:2023", "0:-", "0:2024"}},
      {"a space that is wider than the line", 0.5, " ab", {"0:a", "0:b"}},
  };
  for (const auto& c : cases) {
    Document document;
    document.AddText(c.text);
    EXPECT_EQ(ToLines(Paginate(document, c.width)), c.lines) << c.name;
  }
  Document document;
  SimpleParagraph& paragraph = document.AddParagraph();
  for (const char* const letter : {"a", "b", "c", "d", "e"}) {
    // Odd letters are italic, so the style changes at each letter. Lines still fill up to two, and
    // a pair counts as one word.
    paragraph.AddTextRun(letter).TextStyle().SetItalic(*letter % 2 != 0);
  }
  EXPECT_EQ(ToLines(Paginate(document, 2)), Lines({"0:ab", "0:cd", "0:e"}));
}

TEST(Paragraph, KeepsWordsTogetherAcrossStyles) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("one tw");
  paragraph.AddTextRun("o").TextStyle().SetItalic(true);
  paragraph.AddTextRun(", four");
  // "one two," takes 8 characters. At 7 the break falls before "tw", though that belongs to the
  // first run and the rest of the word to two others.
  EXPECT_EQ(ToLines(Paginate(document, 7)), Lines({"0:one", "0:two,", "0:four"}));
  EXPECT_EQ(ToLines(Paginate(document, 8)), Lines({"0:one 4:two,", "0:four"}));
  // No line can hold these words together.
  paragraph.AddTextRun(" a b").TextStyle().SetBold(true);
  paragraph.AddTextRun("verylongword");
  // "bverylongword" has 13 characters and must be cut anyway. The cut comes where the style
  // changes, which fills the second line with "four a b", and then again after 8 characters.
  EXPECT_EQ(ToLines(Paginate(document, 8)),
            Lines({"0:one 4:two,", "0:four 5:a 7:b", "0:verylong", "0:word"}));
}

TEST(Paragraph, BreaksEastAsianTextBetweenCharacters) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("a 水仙");
  paragraph.AddTextRun("花，水。").TextStyle().SetItalic(true);
  // Each of them is 10 points wide, and stops begin no line.
  std::string text;
  // A line holds 33 points, and "a 水仙" takes 6 + 6 + 10 + 10 = 32. On the second line a third
  // character would fit but not the stop behind it, so both move on. The loop strips columns and
  // spaces to leave only the text.
  for (const std::string& line : ToLines(Paginate(document, 5.5))) {
    for (const char c : line)
      if (c != ' ' && c != ':' && (c < '0' || c > '9')) text += c;
    text += '|';
  }
  EXPECT_EQ(text, "a水仙|花，|水。|");
}

// A stop belongs to the word before it, but not what follows.
TEST(Paragraph, FillsEastAsianLinesAcrossStyles) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("中华");
  paragraph.AddTextRun("北京").TextStyle().SetItalic(true);
  paragraph.AddTextRun("，是中国的首都");
  // Six of them fit.
  EXPECT_EQ(Paginate(document, 10.5).pages.at(0).words.at(0).text, "中华北京，是");
}

// Default stops are 6 characters apart. Text at a right stop ends there, 10 - 3 = 7, and at a
// centred one it lies around it, 10 - 4 / 2 = 8. Text too long for its right stop begins one
// character behind the "a". A right stop beyond the line acts at the line's end, 20 - 3 = 17,
// while a left one sends the text to the next line.
TEST(Paragraph, StopsAtTabs) {
  const struct {
    const char* name;
    std::string text;
    std::vector<std::pair<std::int32_t, TabAlignment>> stops;
    Lines lines;
  } cases[] = {
      {"default stops", "a\tb\tc", {}, {"0:a 6:b 12:c"}},
      {"left, and one without alignment", "a\tb\tc", {{5, eTabLeft}, {9, eTabNone}}, {"0:a 5:b 9:c"}},
      {"right", "a\tbcd\te", {{10, eTabRight}}, {"0:a 7:bcd 12:e"}},
      {"decimal is right", "a\tbcd", {{10, eTabDecimal}}, {"0:a 7:bcd"}},
      {"centre", "a\tbcde", {{10, eTabCenter}}, {"0:a 8:bcde"}},
      {"text that is too long for its right stop", "a\tbcdef", {{4, eTabRight}}, {"0:a 2:bcdef"}},
      {"a right stop beyond the line", "a\tbcd", {{100, eTabRight}}, {"0:a 17:bcd"}},
      {"a left stop beyond the line", "a\tbcd", {{100, eTabLeft}}, {"0:a", "0:bcd"}},
  };
  for (const auto& c : cases) {
    Document document;
    SimpleParagraphStyle& style = document.AddText(c.text).ParagraphStyle();
    for (const auto& [column, alignment] : c.stops) {
      Tab stop;
      stop.position = column * s_character;
      stop.alignment = alignment;
      style.AddTabStop(stop);
    }
    EXPECT_EQ(ToLines(Paginate(document, 20)), c.lines) << c.name;
  }
}

TEST(Paragraph, LeadsToStops) {
  // Dots end one character before the text at the stop and begin two behind the text before it:
  // from 3 to 9 are six dots. At the start of a line they begin at once, which makes nine. Behind
  // "abcdefgh" no room is left for one. The second tab in "ab\tc\td" leads to a default stop,
  // which has no dots.
  const struct {
    const char* text;
    TabAlignment alignment;
    Lines lines;
  } cases[] = {
      {"a\tb", eTabLeft, {"0:a 3:...... 10:b"}},  {"ab\tc\td", eTabLeft, {"0:ab 4:..... 10:c 12:d"}},
      {"a\tbcd", eTabRight, {"0:a 3:... 7:bcd"}}, {"abcdefgh\ti", eTabLeft, {"0:abcdefgh 10:i"}},
      {"\ta", eTabLeft, {"0:......... 10:a"}},
  };
  for (const auto& c : cases) {
    Document document;
    Tab stop;
    stop.position = 10 * s_character;
    stop.alignment = c.alignment;
    stop.fill_string = ".";
    document.AddText(c.text).ParagraphStyle().AddTabStop(stop);
    EXPECT_EQ(ToLines(Paginate(document, 20)), c.lines) << c.text;
  }
}

TEST(Paragraph, CountsSpacesForTabs) {
  Document document;
  document.AddText("a\tb\t\tc").ParagraphStyle().SetSpacesPerTab(4);
  // Stops are 4 characters apart. From 5, behind the "b", the first tab leads to 8 and the second
  // to 12.
  EXPECT_EQ(ToLines(Paginate(document, 20)), Lines({"0:a 4:b 12:c"}));
}

TEST(Paragraph, AlignsWithoutSpacesAtTheEnd) {
  Document document;
  document.AddText("one two   three").ParagraphStyle().SetJustificationMode(TextJustifyRight);
  document.AddText("one two   three").ParagraphStyle().SetJustificationMode(TextJustifyEnd);
  document.AddText("one two   three").ParagraphStyle().SetJustificationMode(TextJustifyCenter);
  // The three spaces at the break don't count: "one two" begins at 9 - 7 = 2 on the right and at 1
  // in the centre. Right and end are the same for text that runs from the left.
  EXPECT_EQ(ToLines(Paginate(document, 9)),
            Lines({"2:one 6:two", "4:three", "2:one 6:two", "4:three", "1:one 5:two", "2:three"}));
}

TEST(Paragraph, IndentsOnlyTheFirstLineOfAll) {
  Document document;
  document.AddText("one two three four")
      .ParagraphStyle()
      .SetStartIndent(s_character_width)
      .SetTextIndent(2 * s_character_width)
      .SetEndIndent(s_character_width);
  // The first line begins at 1 + 2 = 3 and the others at 1. With one character kept free at the
  // end, 5 and then 7 remain, too few for two of these words.
  const Lines lines = {"3:one", "1:two", "1:three", "1:four"};
  EXPECT_EQ(ToLines(Paginate(document, 9)), lines);
  // With a line on each page.
  const PageRecorder recorder = Paginate(document, 9, 12);
  // Each page continues the same paragraph, so the text indent must not come back at its top.
  EXPECT_EQ(recorder.pages.size(), 4u);
  EXPECT_EQ(ToLines(recorder), lines);
}

TEST(Paragraph, GivesAnEmptyParagraphALine) {
  Document document;
  document.AddText("one");
  document.AddParagraph();
  document.AddText("");
  document.AddText("two");
  const PageRecorder recorder = Paginate(document, 20);
  ASSERT_EQ(recorder.Text(), "one two");
  document.AddParagraph();
  const std::vector<PageRecorder::Word>& words = recorder.pages[0].words;
  document.AddText("three\nfour");
  const std::vector<PageRecorder::Word> more = Paginate(document, 20).pages[0].words;
  // Between "one" and "two" lie two empty paragraphs, one without a run and one with an empty run,
  // so the distance is three lines. The line height is measured between "three" and "four", which
  // share a paragraph.
  EXPECT_EQ(words[1].position.y - words[0].position.y, 3 * (more[3].position.y - more[2].position.y));
}

// Each line has a page of its own.
TEST(Paragraph, HasALineBehindEachLineBreak) {
  // A line end always has a line behind it, even an empty one. A page break at the very end adds
  // nothing, but in "\f\n" it is followed by two empty lines, 1 + 2 = 3.
  const struct {
    const char* text;
    std::size_t line_count;
  } cases[] = {{"", 1}, {"a", 1}, {"\n", 2}, {"a\n", 2}, {"a\nb\n\n", 4}, {"a\f", 1}, {"\f\n", 3}};
  for (const auto& c : cases) {
    Document document;
    document.AddText(c.text);
    EXPECT_EQ(Paginate(document, 20, 12).pages.size(), c.line_count) << c.text;
  }
}

TEST(Paragraph, KeepsEmptyParagraphsForTheNextPage) {
  Document document;
  for (int i = 0; i < 10; ++i) document.AddParagraph();
  document.AddText("end");
  const PageRecorder tall = Paginate(document, 20);
  // Ten empty lines stand above "end", and its baseline lies about 0.8 of a line further down,
  // hence 10.8. A page of 4.5 lines holds four, so eleven lines need three pages.
  const double line = tall.pages.at(0).words.at(0).position.y / 40. / 10.8;
  const PageRecorder low = Paginate(document, 20, 4.5 * line);
  ASSERT_EQ(low.pages.size(), 3u);
  EXPECT_EQ(low.pages[2].Text(), "end");
}

TEST(Paragraph, KeepsItsHeightWithManyMarkedWords) {
  std::vector<std::int32_t> positions;
  for (const int count : {1, 12}) {
    Document document;
    document.EnableCompatibility();
    SimpleParagraph& paragraph = document.AddParagraph();
    for (int i = 0; i < count; ++i) {
      paragraph.AddTextRun("a").TextStyle().SetTextBackgroundColor(0xFFFFFF00);
      paragraph.AddTextRun(" ");
    }
    document.AddText("below");
    // Both counts fit on one line of 40 characters, so "below" must stand at the same height,
    // however many backgrounds there are.
    positions.push_back(Paginate(document, 40).pages.at(0).words.back().position.y);
  }
  EXPECT_EQ(positions[0], positions[1]);
}

TEST(Paragraph, IsAsHighAsALineAroundALowBox) {
  std::vector<std::int32_t> positions;
  for (const bool has_box : {false, true}) {
    Document document;
    SimpleParagraph& paragraph = document.AddParagraph();
    if (has_box) {
      SimpleBox& box = paragraph.AddBox();
      box.SetWidth(6);
      box.SetHeight(2);
    }
    document.AddText("below");
    // A paragraph that holds only a box of 2 points is compared with an empty one. The box must
    // not make the line lower.
    positions.push_back(Paginate(document, 20).pages.at(0).words.at(0).position.y);
  }
  EXPECT_EQ(positions[0], positions[1]);
}

// The font asks for some 11 points.
TEST(Paragraph, KeepsItsLinesOnAGrid) {
  const auto get_distance = [](auto&& set) {
    Document document;
    SimpleParagraph& paragraph = document.AddText("one\ntwo");
    set(paragraph.ParagraphStyle());
    const PageRecorder recorder = Paginate(document, 20);
    return recorder.pages[0].words[1].position.y - recorder.pages[0].words[0].position.y;
  };
  // The distance without a grid, which the last case needs.
  const std::int32_t natural = get_distance([](SimpleParagraphStyle&) {});
  EXPECT_EQ(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(18); }), 720);
  // One step of 8 points is too low for the font, so the line takes two: 2 * 8 * 40 = 640.
  EXPECT_EQ(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(8); }), 640);
  // An exact height switches the grid off, 12 * 40 = 480. A minimum keeps it: 12 is raised to 18,
  // but 20 stays 20 and isn't rounded up to 36.
  EXPECT_EQ(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(18).SetLineHeightExact(12); }), 480);
  EXPECT_EQ(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(18).SetLineHeightAtLeast(12); }), 720);
  EXPECT_EQ(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(18).SetLineHeightAtLeast(20); }), 800);
  // The first line's worth comes from the grid, and what the multiplier adds is a natural line.
  // One unit is allowed for rounding.
  EXPECT_NEAR(get_distance([](SimpleParagraphStyle& s) { s.SetLinePitch(18).SetLineHeightMultiplier(2); }),
              720 + natural, 1);
}

TEST(Paragraph, SharesSpaceWithTheNextUnlessTheyAddUp) {
  const auto get_distance = [](double after, double before, bool adds_up) {
    Document document;
    document.AddText("one").ParagraphStyle().SetSpaceAfter(after).SetAddsUpSpaces(adds_up);
    document.AddText("two").ParagraphStyle().SetSpaceBefore(before);
    const PageRecorder recorder = Paginate(document, 20);
    return recorder.pages[0].words[1].position.y - recorder.pages[0].words[0].position.y;
  };
  const std::int32_t line = get_distance(0, 0, false);
  // The larger space wins, 10 * 40 = 400. Added up they are 16 points, 640.
  EXPECT_EQ(get_distance(10, 6, false), line + 400);
  EXPECT_EQ(get_distance(10, 6, true), line + 640);
}

TEST(Paragraph, HasNoSpaceAboveItWhereThePageBeforeIsFull) {
  const auto get_top = [](std::string_view first, double space) {
    Document document;
    document.AddText(first);
    document.AddText("two").ParagraphStyle().SetSpaceBefore(space);
    // A page of 20 points holds one line, so "two" moves to the second page with or without a
    // break.
    const PageRecorder recorder = Paginate(document, 20, 20);
    return recorder.pages.at(1).words.at(0).position.y;
  };
  const std::int32_t top = get_top("one", 0);
  EXPECT_EQ(get_top("one", 5), top);
  // Behind a break that was asked for, the space stays: 5 * 40 = 200.
  EXPECT_EQ(get_top("one\f", 5), top + 200) << "behind a break";
}

TEST(Paragraph, RunsFromTheRight) {
  const auto get_lines = [](bool is_right_to_left) {
    Document document;
    SimpleParagraph& paragraph = document.AddText("a \u05D0 b c");
    paragraph.ParagraphStyle().SetRightToLeft(is_right_to_left).SetTextIndent(2 * s_character_width);
    paragraph.ParagraphStyle().SetJustificationMode(is_right_to_left ? TextJustifyRight : TextJustifyLeft);
    return ToLines(Paginate(document, 7));
  };
  EXPECT_EQ(get_lines(false), (Lines{"2:a 4:\u05D0 6:b", "0:c"}));
  // From the right, the indent takes columns 5 and 6, so "a" stands at 4 and the next words to its
  // left. The second line has no indent and begins at the right edge, at 6.
  EXPECT_EQ(get_lines(true), (Lines{"0:b 2:\u05D0 4:a", "6:c"}));
}

TEST(Paragraph, BreaksPages) {
  Document document;
  document.AddText("one\ftwo");
  document.AddText("\f");
  document.AddText("three");
  const PageRecorder recorder = Paginate(document, 20);
  // The paragraph with nothing but a break ends the page of "two" and leaves no empty page behind.
  ASSERT_EQ(recorder.pages.size(), 3u);
  EXPECT_EQ(recorder.pages[0].Text(), "one");
  EXPECT_EQ(recorder.pages[1].Text(), "two");
  EXPECT_EQ(recorder.pages[2].Text(), "three");
}

TEST(Paragraph, BeginsAPageUnlessItIsTheFirstOnOne) {
  Document document;
  for (const char* text : {"one", "two\f", "three"})
    document.AddText(text).ParagraphStyle().SetBeginsPage(true);
  document.AddText("four");
  const PageRecorder recorder = Paginate(document, 20);
  // "one" is first on its page anyway, and the break behind "two" has already begun a page for
  // "three", so neither causes an empty page.
  ASSERT_EQ(recorder.pages.size(), 3u);
  EXPECT_EQ(recorder.pages[0].Text(), "one");
  EXPECT_EQ(recorder.pages[1].Text(), "two");
  EXPECT_EQ(recorder.pages[2].Text(), "three four");
}

TEST(Paragraph, BreaksColumnsAndPages) {
  Document document;
  document.CurrentSection().AddRelativeColumn(1, false, 0);
  document.CurrentSection().AddRelativeColumn(1, false, 0);
  document.AddText("one\rtwo");
  document.AddText("three\ffour");
  document.AddText("five\fsix");
  const PageRecorder recorder = Paginate(document, 40);
  ASSERT_EQ(recorder.pages.size(), 3u);
  // Each column is 20 characters wide. "\r" goes on to the second column, where "three" follows
  // below "two". "\f" leaves the page from either column: "four" skips nothing, and "six" doesn't
  // go to the second column beside "five".
  EXPECT_EQ(ToLines(recorder), Lines({"0:one 20:two", "20:three", "0:four", "0:five", "0:six"}));
}

TEST(Paragraph, TakesTheWholeLineAlongWithATallBox) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("one\ntwo ");
  SimpleBox& box = paragraph.AddBox();
  box.SetWidth(6 * s_character_width);
  box.SetHeight(50);
  paragraph.AddTextRun("three");
  // The first line and the box of 50 points don't fit into 60 together. "two" moves with the box
  // although it would fit by itself, and "three" stands behind both, at 4 + 6 = 10.
  const PageRecorder recorder = Paginate(document, 20, 60);
  ASSERT_EQ(recorder.pages.size(), 2u);
  EXPECT_EQ(ToLines(recorder), Lines({"0:one", "0:two 10:three"}));
  // The box stands on the baseline.
  EXPECT_EQ(recorder.pages[1].words[0].position.y, 50 * 40);
}

// What stands beside the box stays with its first part.
TEST(Paragraph, SplitsABoxThatIsTallerThanItsPage) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("one ");
  SimpleBox& box = paragraph.AddBox();
  box.SetWidth(6 * s_character_width);
  box.SetVerticalScalability(BoxExpandToContents);
  SimpleParagraph& inner = box.AddGroup().AddParagraph();
  inner.AddTextRun("a b c d e f g h");
  paragraph.AddTextRun("two");
  const PageRecorder recorder = Paginate(document, 20, 15);  // room for a line
  // The box holds 6 characters to a line, so its text makes three lines, one for each page. "two"
  // comes after the first of them, not after the whole box.
  EXPECT_EQ(recorder.Text(), "one a b c two d e f g h");
}

TEST(Paragraph, ShowsPageNumbers) {
  Document document;
  SimpleParagraph& paragraph = document.AddText("one\fpage ");
  paragraph.AddDynamicTextRun(DynamicContentType::PageNum).SetNumberFormating(NumberFormat::LowerRoman);
  paragraph.AddTextRun(" of ");
  paragraph.AddDynamicTextRun(DynamicContentType::TotalNumPages);
  // Both numbers stand on the second page. Only the page number has a format, so the total stays
  // in digits.
  EXPECT_EQ(Paginate(document, 20).Text(), "one page ii of 2");
}

TEST(Paragraph, SetsCapitals) {
  Document document;
  // The literals are split before the "e", which would otherwise be read as another digit of the
  // escape "\x9F".
  document
      .AddText(
          "f\xC3\xBCr stra\xC3\x9F"
          "e")
      .ParagraphStyle();
  SimpleParagraph& paragraph = document.AddParagraph();
  paragraph
      .AddTextRun(
          "f\xC3\xBCr stra\xC3\x9F"
          "e")
      .TextStyle()
      .SetAllCaps(true);
  // The u with dots gets its capital, but the sharp s stays as it is and doesn't become two
  // letters.
  EXPECT_EQ(Paginate(document, 40).Text(),
            "f\xC3\xBCr stra\xC3\x9F"
            "e F\xC3\x9CR STRA\xC3\x9F"
            "E");
}

TEST(Paragraph, DecoratesOnlyWhatAsksForIt) {
  Document document;
  SimpleParagraph& paragraph = document.AddParagraph();
  paragraph.AddTextRun("ab").TextStyle().SetUnderline(true);
  paragraph.AddTextRun("cd").TextStyle().SetStrikeThrough(true);
  const PageRecorder recorder = Paginate(document, 20);
  const std::int32_t baseline = recorder.pages[0].words[0].position.y;
  ASSERT_EQ(recorder.pages[0].lines.size(), 2u);
  const PageRecorder::Line& underline = recorder.pages[0].lines[0];
  const PageRecorder::Line& strike = recorder.pages[0].lines[1];
  // Lines run only under or through their own run, two characters each, and lie 2 points, 80
  // units, below and above the baseline.
  EXPECT_EQ(underline.from, (Point{0, baseline + 80}));
  EXPECT_EQ(underline.to, (Point{2 * s_character, baseline + 80}));
  EXPECT_EQ(strike.from, (Point{2 * s_character, baseline - 80}));
  EXPECT_EQ(strike.to, (Point{4 * s_character, baseline - 80}));
}

TEST(Paragraph, SharesAFrameWithItsNeighbour) {
  for (const bool is_shared : {true, false}) {
    Document document;
    for (const char* const text : {"a", "b"}) {
      SimpleParagraphStyle& style = document.AddText(text).ParagraphStyle();
      style.SetSpaceBefore(10).SetSpaceAfter(5);
      SimpleBorder line;
      line.SetThickness(40);
      line.SetColor(s_black);
      style.MutableBorders().SetBorder(eLeftDir, line);
      // With only a line at the left, the neighbours share one frame. A line below each keeps
      // their frames apart.
      if (!is_shared) style.MutableBorders().SetBorder(eDownDir, line);
    }
    const PageRecorder recorder = Paginate(document, 20);
    std::vector<PageRecorder::Line> sides;
    for (const PageRecorder::Line& line : recorder.pages[0].lines)
      if (line.from.x == line.to.x) sides.push_back(line);
    ASSERT_EQ(sides.size(), 2u);
    // A side may be recorded upwards or downwards, so its ends are sorted first. The gap closes
    // only if the side also runs along the 10 points of space between the paragraphs.
    const std::int32_t gap =
        std::min(sides[1].from.y, sides[1].to.y) - std::max(sides[0].from.y, sides[0].to.y);
    EXPECT_EQ(gap > 0, !is_shared);
  }
}

// Hebrew within English, and the other way round. The letters come in the order in which they stand on the
// page.
TEST(Paragraph, OrdersRightToLeftText) {
  Document document;
  document.AddText("a \xD7\x90\xD7\x91 \xD7\x92\xD7\x93 b");
  document.AddText("\xD7\x90\xD7\x91 (c) \xD7\x92");
  // Of the letters seen, lam, alef and meem, the two in the middle share a glyph.
  document.AddText("\xD8\xB3\xD9\x84\xD8\xA7\xD9\x85");
  // Two letters with marks, which stay with them.
  document.AddText("\u05D1\u05B0\u05BC\u05E8\u05B5");
  // Hebrew words and their letters are turned round, while the Latin "(c)" keeps its order and its
  // brackets. Lam and alef stay in reading order, since their shared glyph is recorded as a whole.
  // Marks are recorded before the letter they belong to.
  EXPECT_EQ(Paginate(document, 40).Text(),
            "a \xD7\x93\xD7\x92 \xD7\x91\xD7\x90 b \xD7\x92 (c) \xD7\x91\xD7\x90 "
            "\xD9\x85\xD9\x84\xD8\xA7\xD8\xB3 "
            "\u05B5\u05E8\u05BC\u05B0\u05D1");
}

TEST(Paragraph, RunsInOneDirectionUpToALineEnd) {
  Document document;
  // In two lines each, of which the second begins with the other script.
  document.AddText("abcdefg \xD7\x90 b.\n\xD7\x91 c.");
  document.AddText("\xD7\x90\xD7\x91\xD7\x92\xD7\x93 abc \xD7\x94");
  EXPECT_EQ(ToLines(Paginate(document, 7)),
            Lines({"0:abcdefg", "0:\xD7\x90 2:b.", "0:.c 3:\xD7\x91", "0:\xD7\x93\xD7\x92\xD7\x91\xD7\x90",
                   "0:\xD7\x94 2:abc"}));
}

TEST(Paragraph, ShowsTheTextOfOtherScripts) {
  Document document;
  const std::string text =
      "\xD0\x9F\xD1\x80\xD0\xB8\xD0\xB2\xD0\xB5\xD1\x82 \xE4\xBD\xA0\xE5\xA5\xBD office \xCE\xB1\xCC\x81";
  document.AddText(text);
  SimpleParagraph& paragraph = document.AddParagraph();
  SimpleTextStyle& style = paragraph.AddTextRun("office waffle").TextStyle();
  style.SetFontFace("Carlito").SetStandardLigatures(true);
  // The text has to come back as it was given, whatever glyphs show it. That includes letters that
  // may share a ligature, as in "office" and "waffle", and an accent that follows its letter as a
  // character of its own.
  EXPECT_EQ(Paginate(document, 60).Text(), text + " office waffle");
}

// Where lines break doesn't depend on the pages, and nothing is lost or doubled.
TEST(Paragraph, HasTheSameLinesAtAnyPageHeight) {
  Document document;
  // The fixed seed gives the same numbers on each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::string all_text;
  for (int i = 0; i < 40; ++i) {
    SimpleParagraph& paragraph = document.AddParagraph();
    paragraph.ParagraphStyle().SetTextIndent(random() % 3 * 10.0).SetSpaceAfter(random() % 2 * 5.0);
    for (int run = 0; run < 5; ++run) {
      std::string text;
      for (int word = 0; word < 8; ++word) {
        // The empty gap joins words into longer ones, and at the end of a run it joins them across
        // styles. Blanks are listed more than once to make them more frequent.
        const char* const gaps[] = {" ", "  ", "\t", "\n", "", " ", " "};
        text += std::string(random() % 10, static_cast<char>('a' + random() % 26));
        text += gaps[random() % std::size(gaps)];
      }
      SimpleTextStyle& style = paragraph.AddTextRun(text).TextStyle();
      style.SetItalic(random() % 2 != 0).SetPointSize(random() % 4 == 0 ? 12 : 10);
      all_text += text;
    }
  }
  const auto get_letters = [](std::string text) {
    // Drops blanks, tabs and line ends, which the record doesn't keep as they were. What is left
    // shows whether a letter was lost, doubled or moved.
    std::erase_if(text, [](char c) { return c <= ' '; });
    return text;
  };
  const PageRecorder tall = Paginate(document, 30, 100000);
  EXPECT_EQ(get_letters(tall.Text()), get_letters(all_text));
  // The lowest page is lower than a line, which must still be placed. The line strings hold
  // columns and text but no heights, so they can be compared across page sizes.
  for (const double height : {10.0, 13.0, 25.0, 40.0, 77.0, 300.0}) {
    EXPECT_EQ(ToLines(Paginate(document, 30, height)), ToLines(tall)) << height;
  }
}

}  // namespace flx::Layout
