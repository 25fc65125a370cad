/*
 * Paginates whole documents into a recorder and checks which text lands on which page, and how a
 * run ends when it is cancelled, fails or cannot advance. Endless is an element put into the
 * document to provoke the hard endings: its working copy MutableEndless refuses its place, asks
 * for another page again and again, or throws. Tests that need to look between pages create the
 * pagination themselves and call PaginateNextPage; the others let Paginate run through.
 */
#include "Layout/Engine/SimplePagination.h"

#include <gtest/gtest.h>

#include <random>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/TestElements.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"

namespace flx::Layout {
namespace {

// An element of the document that is never done.
class Endless : public iContentElement {
public:
  enum Answer { eTooLarge, eGoesOn, eFails };

  Endless(iContentNode& parent, Answer answer) : iContentElement(parent), answer(answer) {}
  ElementType GetType() const override { return eFixedContentElement; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase&) const override {}

  const Answer answer;
};

// Keeps no progress, so each attempt to place it ends like the one before.
class MutableEndless : public iMutableElement {
public:
  MutableEndless(PoolSlot& slot, Endless::Answer answer) : iMutableElement(slot), m_answer(answer) {}
  void PlaceContent(const PaginationCtx&, ResultBox& result) override {
    if (m_answer == Endless::eFails) throw std::runtime_error("out of ink");
    if (m_answer == Endless::eTooLarge) {
      result.SetCannotPlace({0, 1});
    } else {
      // Names itself as the rest, so the next page gets exactly the same element again.
      result.SetOverstackNext(*this);
    }
    // The first element and the one behind the last are the same here, which makes an empty range.
    // MutableTestText passes ConstNext() as the second one when it has placed something.
    result.SetPlaced(this, this);
  }
  MutableEndless& Clone(const PaginationCtx& context) const override {
    return context.Make<MutableEndless>(m_answer);
  }

private:
  const Endless::Answer m_answer;
};

iMutableElement* Endless::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  return &MakeWorkingCopy<MutableEndless>(*this, prev, context, answer);
}

void AddEndless(SimpleFlowDocument& document, Endless::Answer answer) {
  // Naming AddNew through a derived class meets the access rule for protected members. The pointer
  // still has the type of a member of iContentNode, so it can be called on a section that is no
  // Access.
  struct Access : iContentNode {
    static void Add(iContentNode& node, Endless::Answer answer) {
      Endless& (iContentNode::*const add)(Endless::Answer&) = &Access::AddNew<Endless>;
      (node.*add)(answer);
    }
  };
  Access::Add(document.CurrentSection(), answer);
}

SimpleSectionDescription MakePages(double width, double height) {
  SimpleSectionDescription pages;
  pages.SetPageSize(width, height);
  return pages;
}

TEST(SimplePagination, KeepsEveryWordAtEveryPageHeight) {
  SimpleFlowDocument document;
  std::string text;
  for (int i = 1, number = 1; i <= 20; ++i) {
    SimpleParagraph& paragraph = document.AddParagraph();
    std::string words;
    // Paragraph i gets i * 7 % 30 words: 7 for the first, 5 for the fifth, and never none up to
    // 20. The numbers run on through the paragraphs, so a lost, doubled or misplaced word changes
    // the text.
    for (int end = number + i * 7 % 30; number < end; ++number) words += std::to_string(number) + ' ';
    paragraph.AddTextRun(words);
    text += words;
  }
  // The recorded text has no space at its end.
  text.pop_back();
  // Tries 23 heights, from 1 to about 321. The same document serves for all of them, so a run must
  // not leave anything behind in it.
  for (double height = 1; height < 400; height *= 1.3) {
    PageRecorder recorder;
    RunInfo run_info;
    EXPECT_TRUE(document.Paginate(MakePages(200, height), recorder, run_info));
    EXPECT_EQ(recorder.Text(), text) << height;
  }
}

// A chain of boxes that all wait for each other's size costs no more for each level.
TEST(SimplePaginationHostile, ReachesTheDeepestContent) {
  SimpleFlowDocument document;
  iContentNode* node = &document.CurrentSection();
  for (int i = 0; i < 120; ++i) {
    SimpleBox& box = node->AddBox();
    box.SetHorizontalScalability(BoxExpandToFill);
    box.SetVerticalScalability(BoxExpandToNeighbours);
    box.SetInnerPaddingTop(0.1);
    // The next box goes into this group, so 120 rounds make 240 elements inside each other.
    node = &box.AddGroup();
  }
  // The form feed ends the first page inside the deepest group. The rest must come out on the
  // second page, together with the paragraph behind the boxes.
  node->AddParagraph().AddTextRun("one\ftwo");
  document.AddParagraph().AddTextRun("three");
  PageRecorder recorder;
  RunInfo run_info;
  document.Paginate(MakePages(300, 300), recorder, run_info);
  EXPECT_EQ(recorder.Text(), "one two three");
  EXPECT_EQ(recorder.pages.size(), 2u);
}

TEST(SimplePagination, ShowsHowManyPagesThereAre) {
  SimpleFlowDocument document;
  // The header is for odd pages only, which is why the second page shows nothing but its own text.
  SimpleParagraph& header = document.CurrentSection().GetOrCreateHeader(eOddPages).AddParagraph();
  header.AddDynamicTextRun(DynamicContentType::PageNum);
  header.AddTextRun(" of ");
  header.AddDynamicTextRun(DynamicContentType::TotalNumPages);
  for (const char* text : {"one\f", "two\f", "three"}) document.AddParagraph().AddTextRun(text);
  PageRecorder recorder;
  RunInfo run_info;
  document.Paginate(MakePages(300, 300), recorder, run_info);
  ASSERT_EQ(recorder.pages.size(), 3u);
  // The total stands on the first page already, though it depends on where the last one ends.
  EXPECT_EQ(recorder.pages[0].Text(), "1 of 3 one");
  EXPECT_EQ(recorder.pages[1].Text(), "two");
  EXPECT_EQ(recorder.pages[2].Text(), "3 of 3 three");
}

TEST(SimplePagination, LeavesOutWhatFitsNowhere) {
  SimpleFlowDocument document;
  document.DefaultParagraphStyle().TextStyle().SetFontFace("Arial");
  document.AddParagraph().AddTextRun("before");
  AddEndless(document, Endless::eTooLarge);
  document.AddParagraph().AddTextRun("after");
  PageRecorder recorder;
  RunInfo run_info;
  document.Paginate(MakePages(300, 300), recorder, run_info);
  EXPECT_EQ(recorder.Text(), "before after");
  // Allows a few pages for attempts to place the element before it is left out. One message must
  // tell of it.
  EXPECT_LE(recorder.pages.size(), 4u);
  EXPECT_EQ(run_info.GetSink().GetMessageCount(), 1u);
}

TEST(SimplePagination, GivesUpWhenItCannotAdvance) {
  SimpleFlowDocument document;
  document.AddParagraph().AddTextRun("before");
  AddEndless(document, Endless::eGoesOn);
  document.AddParagraph().AddTextRun("after");
  PageRecorder recorder;
  RunInfo run_info;
  const PaginationDescription description;
  const auto pagination = document.CreatePagination(description, recorder, run_info);
  // Without the exception this loop would go on forever, as the element always has a rest. The
  // limit on pages below makes sure that it comes early.
  EXPECT_THROW(while (pagination->PaginateNextPage()){}, LayoutException);
  EXPECT_LE(recorder.pages.size(), 6u);
  EXPECT_FALSE(pagination->IsFinished());
  EXPECT_THROW(pagination->PaginateNextPage(), LayoutException) << "again";
}

TEST(SimplePagination, EndsThePageAfterAFailure) {
  struct Recorder : PageRecorder {
    // Fails as well while the first failure is on its way. The caller must get "out of ink", not
    // this one, and the page must be ended just once.
    void EndPage() override {
      ++ended;
      throw std::runtime_error("a second failure");
    }
    int ended = 0;
  };
  SimpleFlowDocument document;
  AddEndless(document, Endless::eFails);
  Recorder recorder;
  RunInfo run_info;
  try {
    document.Paginate(MakePages(300, 300), recorder, run_info);
    FAIL();
  } catch (const std::runtime_error& e) {
    EXPECT_STREQ(e.what(), "out of ink");
  }
  EXPECT_EQ(recorder.ended, 1);
}

TEST(SimplePagination, StopsWhenCancelled) {
  struct Recorder : PageRecorder {
    void EndPage() override {
      PageRecorder::EndPage();
      // Cancels from within the run, which is why the recorder holds the RunInfo. The second page
      // is still completed, then PaginateNextPage returns false although the document isn't
      // finished.
      if (pages.size() == 2) run_info.Cancel();
    }
    RunInfo run_info;
  };
  SimpleFlowDocument document;
  for (int i = 0; i < 9; ++i) document.AddParagraph().AddTextRun("word\f");
  Recorder recorder;
  const PaginationDescription description;
  const auto pagination = document.CreatePagination(description, recorder, recorder.run_info);
  while (pagination->PaginateNextPage()) {
  }
  EXPECT_EQ(recorder.pages.size(), 2u);
  EXPECT_FALSE(pagination->IsFinished());
  // The same RunInfo stays cancelled, so a new run with it doesn't succeed either.
  EXPECT_FALSE(document.Paginate(description, recorder, recorder.run_info));
}

TEST(SimplePagination, TellsItsProgress) {
  SimpleFlowDocument document;
  for (int i = 0; i < 4; ++i) document.AddParagraph().AddTextRun("word\f");
  PageRecorder recorder;
  RunInfo run_info;
  PaginationDescription description;
  description.SetExpectedNumPages(2);
  const auto pagination = document.CreatePagination(description, recorder, run_info);
  // One page of the expected two makes 0.5 and two make 1. The third is more than expected, and
  // the progress stays at 1.
  for (const double progress : {0.5, 1., 1.}) {
    EXPECT_TRUE(pagination->PaginateNextPage());
    EXPECT_DOUBLE_EQ(run_info.GetProgress(), progress);
  }
}

}  // namespace
}  // namespace flx::Layout
