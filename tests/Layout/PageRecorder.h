#pragma once
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "FontSupport/TextShaper.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/StandardFontProvider.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Stream/ContentHandler.h"
#include "PDF/Font/Font.h"

namespace flx::Layout {

// Notes what arrives on each page, with its position, and checks that every page leaves the pen where it
// found it.
class PageRecorder : public NullContentStream {
public:
  struct Word {
    std::string text;
    Point position;
  };
  struct Line {
    Point from, to;
  };
  struct Page {
    std::int32_t width = 0, height = 0;
    // What spaces, other lines or gaps part. Words that share a line are in the order in which they came.
    std::vector<Word> words;
    // Straight segments, curves as the straight way to their end.
    std::vector<Line> lines;
    std::vector<Rect> images;
    // Everything in between was a space.
    std::string Text() const {
      std::string text;
      for (const Word& word : words) text += (text.empty() ? "" : " ") + word.text;
      return text;
    }
  };
  std::vector<Page> pages;

  // Of all pages.
  std::string Text() const {
    std::string text;
    for (const Page& page : pages) {
      if (!text.empty() && !page.words.empty()) text += ' ';
      text += page.Text();
    }
    return text;
  }

  // As "x,y" in points, with "|" between pages.
  std::string GetImages() const {
    std::string places;
    for (const Page& page : pages) {
      if (!places.empty()) places += "| ";
      for (const Rect& image : page.images)
        places += std::to_string(image.x / 40) + ',' + std::to_string(image.y / 40) + ' ';
    }
    return places;
  }

  void BeginPage(std::int32_t width, std::int32_t height) override {
    EXPECT_FALSE(m_in_page);
    m_in_page = true;
    m_in_word = false;
    m_pen = {};
    pages.push_back({width, height, {}, {}, {}});
  }
  void EndPage() override {
    EXPECT_TRUE(m_in_page);
    EXPECT_EQ(m_pen, Point()) << "page " << pages.size();
    EXPECT_EQ(m_nesting, 0) << "page " << pages.size();
    m_in_page = false;
  }
  void ChangeNesting(std::int32_t change) override { m_nesting += change; }

  void MoveBy(std::int32_t dx, std::int32_t dy) override { m_pen += {dx, dy}; }
  void LineBy(std::int32_t dx, std::int32_t dy) override { AddLine({dx, dy}); }
  void CubicBy(Point, Point, Point end) override { AddLine(end); }
  void QuadraticBy(Point, Point end) override { AddLine(end); }
  void ArcBy(const Arc& arc) override { AddLine(arc.end); }
  void AddImage(const ImageRecord& image) override {
    ASSERT_TRUE(m_in_page);
    pages.back().images.push_back(
        {m_pen.x, m_pen.y, ToLayoutUnits(image.width), ToLayoutUnits(image.height)});
  }
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override {
    ASSERT_TRUE(m_in_page);
    for (const ShapedGlyph& glyph : glyphs) AddGlyph(glyph);
  }

private:
  static std::string ToUTF8(char32_t c) {
    if (c < 0x80) return {static_cast<char>(c)};
    std::string text;
    for (; text.empty() || c >= 0x40u >> text.size(); c >>= 6) {
      text.insert(text.begin(), static_cast<char>(0x80 | (c & 0x3F)));
    }
    const unsigned lead = 0xFF00 >> (text.size() + 1) & 0xFF;
    return static_cast<char>(lead | c) + text;
  }
  void AddLine(Point end) {
    ASSERT_TRUE(m_in_page);
    pages.back().lines.push_back({m_pen, m_pen + end});
    m_pen += end;
  }
  void AddGlyph(const ShapedGlyph& glyph) {
    const Point position = m_pen + Point{glyph.x, glyph.y};
    if (glyph.code_point <= ' ' || glyph.code_point == 0xA0) {
      m_in_word = false;
      return;
    }
    // The further characters of a ligature stand nowhere of their own.
    const bool is_copy = glyph.glyph_index == 0 && glyph.byte_count == 0;
    const Point gap = position - m_word_end;
    const bool continues = m_in_word && gap.y == 0 && gap.x >= -s_tolerance && gap.x <= s_tolerance;
    if (!is_copy && !continues) pages.back().words.push_back({"", position});
    if (pages.back().words.empty()) return;
    pages.back().words.back().text += ToUTF8(glyph.code_point);
    m_in_word = true;
    if (!is_copy) m_word_end = position + Point{glyph.advance, 0};
  }

  // Each advance is rounded.
  static constexpr std::int32_t s_tolerance = 8;
  Point m_pen, m_word_end;
  std::int32_t m_nesting = 0;
  bool m_in_page = false;
  bool m_in_word = false;
};

// Text is in Courier at 10 points, so each character is 6 points wide. The document brings the font, since
// those that are installed differ in the height of their lines.
class CourierDocument : public SimpleFlowDocument {
public:
  CourierDocument() {
    AddEmbeddedFont("Courier", GetStandardFontProgram(PDF::Font::e_courier));
    DefaultParagraphStyle().TextStyle().SetFontFace("Courier").SetPointSize(10);
  }
};

// Pages of 400 points without margins. Pictures, whose sizes are exact, show where things are.
class PicturePages : public testing::Test {
protected:
  static void AddImage(iContentNode& node, double height, double width = 10) {
    SimpleImage& image = node.AddImage();
    image.SetImageWidth(width);
    image.SetImageHeight(height);
  }

  PageRecorder Paginate() {
    SimpleSectionDescription pages;
    pages.SetPageSize(400, 400);
    PageRecorder recorder;
    RunInfo run_info;
    EXPECT_TRUE(m_document.Paginate(pages, recorder, run_info));
    return recorder;
  }

  SimpleFlowDocument m_document;
};

}  // namespace flx::Layout
