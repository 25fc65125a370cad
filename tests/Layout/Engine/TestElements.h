/*
 * Provides elements and a page loop for testing the layout engine directly. TestText and TestGroup
 * play the document; their AsMutable makes the working copies that get laid out. TestPages::Fill
 * asks such a copy to place itself on one page after another, carries on with the rest it reports,
 * and sweeps the pools in between. The elements of the document must outlive the working copies,
 * which refer to them.
 */
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "FontSupport/TextShaper.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Engine/MutableElementGroup.h"
#include "Layout/PageRecorder.h"

// Small elements to lay out without fonts and documents.
namespace flx::Layout {

// Numbered words, each on a line of the same height. Splits between lines, as a paragraph does.
class TestText final : public iConstElement {
public:
  TestText(std::vector<std::string> words, std::int32_t line_height, bool splits = true)
      : words(std::move(words)), line_height(line_height), splits(splits) {}

  const iConstElement* ConstNext() const override { return next; }
  ElementType GetType() const override { return eParagraph; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase&) const override {}

  const std::vector<std::string> words;
  const std::int32_t line_height;
  // If false, the text is a single block as high as one line that shows only its first word, so
  // there must be at least one.
  const bool splits;
  // Ends the page or column behind the text.
  bool has_break = false;
  // The width is only reported in the shape. Glyphs are drawn 5 apart whatever it is.
  std::int32_t width = 100, margin = 0;
  const iConstElement* next = nullptr;
};

class MutableTestText final : public iMutableElement {
public:
  MutableTestText(PoolSlot& slot, const TestText& text, std::size_t first_word)
      : iMutableElement(slot), m_text(text), m_word(first_word) {}

  // A text that splits draws lines while there is room. With lines of 10 and room for 25 it draws
  // at 0 and 10, stops since 20 + 10 is too much, and reports a height of 20 and itself as the
  // rest, with m_word at the next word.
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override {
    Shape& shape = result.GetShape();
    shape.margins = {0, m_text.margin, 0, m_text.margin};
    if (!m_text.splits) {
      shape.extents = {0, 0, m_text.width, m_text.line_height};
      // Nothing has been drawn yet, so m_word is unchanged and the text can be placed later.
      if (!FitsRequest(*this, request, result)) return;
      Draw(result, 0);
    } else {
      result.SetPlaced(this, ConstNext());
      // Takes the shape into account, so the margins must be in it by now.
      const std::int32_t room = RoomLeft(request.room, shape).y;
      // If forced, the first line is drawn even without room for it. Otherwise a page lower than a
      // line would never get the text any further.
      const bool is_forced = request.flags_along.vertical.HasAny(RequestFlags(eForce) | eForceFirst);
      std::int32_t y = 0;
      while (m_word < m_text.words.size() && (y + m_text.line_height <= room || (is_forced && y == 0))) {
        Draw(result, y);
        y += m_text.line_height;
      }
      shape.extents = {0, 0, m_text.width, y};
      if (y == 0) result.Flags().Set(eNoContent);
      if (m_word < m_text.words.size()) {
        result.SetOverstackNext(*this);
        // Leaves before the break is reported, which belongs behind the last line only.
        return;
      }
    }
    if (m_text.has_break) result.Flags().Set(eContinues);
  }
  // The copy starts at the same word but without the kept glyphs, which belong to what this one
  // has drawn.
  MutableTestText& Clone(const PaginationCtx& context) const override {
    return context.Make<MutableTestText>(m_text, m_word);
  }

private:
  // Uses up one word with each call and moves the pen back to where it was. The letters of "word"
  // stand at 0, 5, 10 and 15 and the closing space at 20.
  void Draw(ResultBox& result, std::int32_t y) {
    ContentBlock& block = result.Block();
    block.MoveBy(0, y);
    m_glyphs.clear();
    std::int32_t x = 0;
    for (const char c : m_text.words[m_word]) {
      m_glyphs.push_back({x, 0, 1, 5, static_cast<char32_t>(c), 1});
      x += 5;
    }
    m_glyphs.push_back({x, 0, 1, 5, ' ', 1});
    // Adding to a deque leaves its other elements in place, so glyphs handed out for earlier lines
    // stay where they are.
    m_kept.push_back(m_glyphs);
    block.AddGlyphs(m_kept.back());
    block.MoveBy(0, -y);
    ++m_word;
    result.CountTaken(1);
  }

  const TestText& m_text;
  std::size_t m_word;
  std::vector<ShapedGlyph> m_glyphs;
  // Until the page is out.
  std::deque<std::vector<ShapedGlyph>> m_kept;
};

inline iMutableElement* TestText::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  return &MakeWorkingCopy<MutableTestText>(*this, prev, context, *this, 0);
}

// A series of other elements.
class TestGroup final : public iConstElement {
public:
  explicit TestGroup(bool is_row) {
    if (is_row) series.alignment = {SeriesPlacementNextTo, SeriesPlacementStart};
  }

  // Links the new child behind the last one by way of its next, so T needs such a member that can
  // be written from here. The children live on the heap, and pointers to them stay good when the
  // vector grows.
  template <class T, class... Args>
  T& Add(Args&&... args) {
    auto child = std::make_unique<T>(std::forward<Args>(args)...);
    T& added = *child;
    if (mp_next_of_last) *mp_next_of_last = &added;
    mp_next_of_last = &added.next;
    m_children.push_back(std::move(child));
    return added;
  }

  const iConstElement* ConstNext() const override { return next; }
  ElementType GetType() const override { return eGroup; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override {
    return &MakeWorkingCopy<MutableElementGroup>(*this, prev, context, series, First());
  }
  void Serialize(KeyValueSerializerBase&) const override {}
  const iConstElement* First() const { return m_children.empty() ? nullptr : m_children.front().get(); }

  MutableElementGroup::Series series;
  const iConstElement* next = nullptr;

private:
  std::vector<std::unique_ptr<iConstElement>> m_children;
  const iConstElement** mp_next_of_last = nullptr;
};

// Lays an element out into pages, until nothing is left or there are too many.
struct TestPages {
  explicit TestPages(Point page_size) : size(page_size) {}

  // Expects that nothing is left at the end; most_pages keeps an element that never gets done from
  // running forever.
  void Fill(const iConstElement& body, std::size_t most_pages = 1000) {
    iMutableElement* rest = body.AsMutable(nullptr, PaginationCtx(core));
    while (rest && recorder.pages.size() < most_pages) {
      recorder.BeginPage(size.x, size.y);
      {
        PaginationCtx request(core);
        request.room.extents = {0, 0, size.x, size.y};
        // Lets the first element of a page in even if it is too large, so that each page can make
        // progress.
        request.SetFlags(eForceFirst);
        ResultBox page(core.GetStream());
        page.OpenRootContent();
        if (tries_twice) {
          // Must be copied before the attempt, because placing an element moves it on. The
          // original is used up for a box that is never added, and the copy goes on from the same
          // state.
          iMutableElement& copy = rest->CloneMutablePart(request);
          ResultBox given_up = page.OpenChild();
          rest->PlaceContent(request, given_up);
          rest = &copy;
        }
        ResultBox result = page.OpenChild();
        rest->PlaceContent(request, result);
        rest = result.HasOverstackNext() ? result.TakeOverstackNext() : nullptr;
        for (const Direction d : {eRightDir, eDownDir}) result.PlaceAt(d, 0);
        page.AddChild(result);
        page.Release();
      }
      recorder.EndPage();
      // Only after the end of the page, as elements hold the glyphs drawn on it. What the rest
      // doesn't need is freed.
      core.GetPools().CollectGarbage(rest);
    }
    EXPECT_EQ(rest, nullptr) << "after " << most_pages << " pages";
  }

  const Point size;
  // Lays out each page once for nothing, as floats can make necessary.
  bool tries_twice = false;
  PageRecorder recorder;
  RunInfo run_info;
  // Comes last because it refers to the recorder and the RunInfo, which must exist before it and
  // outlive it.
  PaginationContextCore core{nullptr, nullptr, recorder, run_info};
};

}  // namespace flx::Layout
