/*
 * Fills pages from trees of groups and checks which words each page gets and where. A group sets
 * its children in a row or a column, and a text that may split can leave lines for the next page,
 * so every part has to go on from where it stopped. Small trees pin down one rule each; random
 * ones check that no word is lost, doubled or out of order.
 */
#include "Layout/Engine/MutableElementGroup.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "Layout/Engine/TestElements.h"

namespace flx::Layout {
namespace {

// Leaves the last number used in the caller's variable, so numbers go on from call to call: from
// 3, a count of 2 gives 4 and 5.
std::vector<std::string> Words(int& number, int count) {
  std::vector<std::string> words;
  for (; count > 0; --count) words.push_back(std::to_string(++number));
  return words;
}

std::vector<std::string> PageTexts(const TestPages& pages) {
  std::vector<std::string> texts;
  for (const PageRecorder::Page& page : pages.recorder.pages) texts.push_back(page.Text());
  return texts;
}

using Texts = std::vector<std::string>;

TEST(MutableElementGroup, FillsPagesInOrder) {
  TestGroup body(false);
  int number = 0;
  // Three of these fit into 1000; a fourth would end at 1200.
  for (int i = 0; i < 7; ++i) body.Add<TestText>(Words(number, 1), 300, false);
  TestPages pages({1000, 1000});
  pages.Fill(body);
  EXPECT_EQ(PageTexts(pages), (Texts{"1 2 3", "4 5 6", "7"}));
  EXPECT_EQ(pages.recorder.pages[1].words[2].position, (Point{0, 600}));
}

TEST(MutableElementGroup, CollapsesMargins) {
  TestGroup body(false);
  int number = 0;
  for (const int margin : {10, 30, -5}) body.Add<TestText>(Words(number, 1), 100, false).margin = margin;
  TestPages pages({1000, 1000});
  pages.Fill(body);
  ASSERT_EQ(pages.recorder.pages.size(), 1u);
  const auto& words = pages.recorder.pages[0].words;
  // A margin also counts at the top of the page. Where two meet, the larger wins, 30 over 10, and
  // a negative one is taken off: 30 - 5 = 25.
  EXPECT_EQ(words[0].position.y, 10);
  EXPECT_EQ(words[1].position.y, 10 + 100 + 30);
  EXPECT_EQ(words[2].position.y, 10 + 100 + 30 + 100 + 25);
}

TEST(MutableElementGroup, MovesOnOnlyWhatDoesNotFit) {
  const struct {
    const char* name;
    // The second text may stick out by a tenth of its height: 50 too many is within 55, but 60 is
    // more than 56. A text higher than the page is placed all the same.
    std::int32_t first, second;
    Texts pages;
  } cases[] = {
      {"a tenth too high", 500, 550, {"1 2"}},
      {"more", 500, 560, {"1", "2"}},
      {"higher than any page", 2000, 100, {"1", "2"}},
      {"the second higher than any page", 100, 2000, {"1", "2"}},
  };
  for (const auto& c : cases) {
    TestGroup body(false);
    body.Add<TestText>(Texts{"1"}, c.first, false);
    // Being wider than the page must not move it on.
    body.Add<TestText>(Texts{"2"}, c.second, false).width = 5000;
    TestPages pages({1000, 1000});
    pages.Fill(body);
    EXPECT_EQ(PageTexts(pages), c.pages) << c.name;
  }
}

TEST(MutableElementGroup, GoesOnAfterABreak) {
  TestGroup body(false);
  body.Add<TestText>(Texts{"1"}, 100).has_break = true;
  TestGroup& inner = body.Add<TestGroup>(false);
  // This break ends the inner group too and has to reach the body, or 3 would follow on the same
  // page.
  inner.Add<TestText>(Texts{"2"}, 100).has_break = true;
  // A break at the very end must not add an empty page.
  body.Add<TestText>(Texts{"3"}, 100).has_break = true;
  TestPages pages({1000, 1000});
  pages.Fill(body);
  EXPECT_EQ(PageTexts(pages), (Texts{"1", "2", "3"}));
}

TEST(MutableElementGroup, SplitsRowsAndAlignsTheirChildren) {
  TestGroup body(false);
  TestGroup& row = body.Add<TestGroup>(true);
  row.Add<TestText>(Texts{"a1", "a2", "a3"}, 100);
  row.Add<TestText>(Texts{"b1"}, 100);
  row.Add<TestText>(Texts{"c1", "c2", "c3", "c4", "c5"}, 100);
  body.Add<TestText>(Texts{"end"}, 100);
  TestPages pages({1000, 200});
  pages.Fill(body);
  // Two lines fit on a page. Each child goes on from its own next line, and "end" waits for the
  // longest child.
  EXPECT_EQ(PageTexts(pages), (Texts{"a1 a2 b1 c1 c2", "a3 c3 c4", "c5 end"}));
  EXPECT_EQ(pages.recorder.pages[0].words[4].position, (Point{200, 100}));

  TestGroup bottom(true);
  bottom.series.alignment.vertical = SeriesPlacementEnd;
  bottom.Add<TestText>(Texts{"low"}, 50);
  bottom.Add<TestText>(Texts{"high"}, 150);
  TestPages other_pages({1000, 200});
  other_pages.Fill(bottom);
  // The row is as high as its highest child, so "low" begins at 150 - 50.
  EXPECT_EQ(other_pages.recorder.pages[0].words[0].position.y, 100);
  EXPECT_EQ(other_pages.recorder.pages[0].words[1].position.y, 0);
}

TEST(MutableElementGroup, RunsInAnyDirection) {
  TestGroup row(true);
  row.series.inline_direction = eLeftDir;
  row.series.block_direction = eUpDir;
  for (const char* word : {"1", "2"}) row.Add<TestText>(Texts{word}, 50);
  TestPages pages({1000, 200});
  pages.Fill(row);
  // The row begins at the right edge, and each text is 100 wide.
  EXPECT_EQ(pages.recorder.pages[0].words[0].position, (Point{900, 0}));
  EXPECT_EQ(pages.recorder.pages[0].words[1].position, (Point{800, 0}));
}

TEST(MutableElementGroup, NeedsNoMoreMemoryForMorePages) {
  const auto get_memory = [](int word_count) {
    TestGroup body(false);
    int number = 0;
    while (number < word_count) body.Add<TestGroup>(true).Add<TestText>(Words(number, 3), 100);
    TestPages pages({1000, 1000});
    pages.Fill(body, 10000);
    return pages.core.GetPools().GetMemoryUse();
  };
  // A hundred times as many words must not raise the memory use, so finished pages may leave
  // nothing behind that adds up.
  EXPECT_EQ(get_memory(30000), get_memory(300));
}

// A tree of groups with numbered words, and the order in which they may come out.
struct RandomTree {
  // The members, root included, are ready before the body of the constructor runs.
  explicit RandomTree(unsigned seed) : random(seed) { Fill(root, 0); }

  // Both ends count, so Random(2) == 0 is true one time in three.
  int Random(int most) { return std::uniform_int_distribution(0, most)(random); }

  // Gives a row 1 to 4 children and a column 1 to 9. Groups within a row are columns, and at depth
  // 5 only texts are added, which ends the recursion.
  void Fill(TestGroup& group, int depth) {
    const bool is_row = group.series.alignment.horizontal == SeriesPlacementNextTo;
    const int first_word = number;
    std::vector<int> ends;
    for (int count = Random(is_row ? 3 : 8); count >= 0; --count) {
      if (depth < 5 && Random(2) == 0) {
        Fill(group.Add<TestGroup>(!is_row && Random(1) == 0), depth + 1);
      } else {
        const bool splits = Random(3) > 0;
        // A text that may split has 0 to 6 words, so it can be empty; the others have one.
        auto& text = group.Add<TestText>(Words(number, splits ? Random(6) : 1), 50 + Random(100), splits);
        text.margin = Random(60) - 20;
        text.has_break = Random(15) == 0;
      }
      ends.push_back(number);
    }
    // The children of a row go on side by side from page to page, which mixes their words, so only
    // columns have an order to check.
    if (!is_row) columns.push_back({first_word, ends});
  }

  // Of each column, the numbers before the first child and after each.
  struct Column {
    int begin;
    // With begin 3 and ends 5, 5 and 6, the children hold 4 and 5, nothing, and 6.
    std::vector<int> ends;
  };

  std::mt19937 random;
  int number = 0;
  std::vector<Column> columns;
  TestGroup root{false};
};

TEST(MutableElementGroup, KeepsEveryWordOfRandomTrees) {
  for (unsigned seed = 1; seed <= 300; ++seed) {
    RandomTree tree(seed);
    // Heights go from 1 to 601, so some pages are lower than a single line.
    TestPages pages({1000, tree.Random(600) + 1});
    pages.tries_twice = seed % 2 == 0;
    pages.Fill(tree.root);

    std::map<int, int> places;
    int place = 0;
    for (const PageRecorder::Page& page : pages.recorder.pages) {
      for (const PageRecorder::Word& word : page.words) {
        EXPECT_TRUE(places.emplace(std::stoi(word.text), place++).second) << word.text << " in " << seed;
      }
    }
    // Stops here if a word is missing, because the lookups below would add it with place 0.
    ASSERT_EQ(static_cast<int>(places.size()), tree.number) << seed;
    for (const RandomTree::Column& column : tree.columns) {
      int last_place = -1;
      int word = column.begin;
      for (const int end : column.ends) {
        // Starting from last_place lets a child without words leave the bound as it is.
        int last_of_child = last_place;
        for (; word < end; ++word) {
          // Compares with the children before, not with the word before, since a row inside this
          // child may mix its words.
          EXPECT_GT(places[word + 1], last_place) << "word " << word + 1 << " in " << seed;
          last_of_child = std::max(last_of_child, places[word + 1]);
        }
        last_place = last_of_child;
      }
    }
    if (HasFailure()) break;
  }
}

}  // namespace
}  // namespace flx::Layout
