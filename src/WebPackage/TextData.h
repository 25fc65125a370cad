#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "PDF/Pages/Page.h"
#include "PDF/Text/Extract/Blocks.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "PDF2XPS/TextListener.h"

namespace flx::webpackage {

// Says in which order the glyphs of a page's markup are read, so that viewers can select and search its text:
// flows, paragraphs, lines, and words as ranges of glyph numbers.
class TextData final : public pdf2xps::TextListener {
public:
  // Before the page is converted.
  void BeginPage(const PDF::Page& page);
  void OnText(const PDF::Element& text, std::size_t glyph_count, bool is_page_content) override;
  void OnDiscard() override;
  // The part of the page that was converted last. Throws when its text can't be put in order.
  std::string MakePart();
  // For a page whose text can't be told.
  static std::string MakeEmptyPart();

private:
  // For a character that no glyph shows.
  static constexpr std::int32_t s_no_glyph = -3;

  std::optional<PDF::TextPool> m_pool;
  std::optional<PDF::TextExtractorImpl> m_engine;
  PDF::Rect m_clip;
  std::int32_t m_glyph_count = 0;
  // By the place of its code among the bytes of all strings.
  std::vector<std::int32_t> m_glyphs;
};

// Text and places of a page's characters on their own, for viewers of the format before this one.
std::string MakeCompatibleTextPart(const PDF::Page& page);

}  // namespace flx::webpackage
