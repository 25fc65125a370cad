/*
 * Numbers the glyphs as text is converted and then writes them out in reading order. BeginPage
 * clears the state of the page before. After it, each OnText call records which glyph each
 * character code belongs to and hands page content to the extraction engine. MakePart comes last:
 * it takes lines and words from the engine and turns their content offsets back into glyph numbers
 * through m_glyphs. That lookup only works while offsets in m_glyphs and in the engine advance
 * together.
 */
#include "WebPackage/TextData.h"

#include "Common/Numbers.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "WebPackage/PartText.h"
#include "XPS/Namespaces.h"

namespace flx::webpackage {
namespace {

std::string MakeStart() {
  return std::string(s_declaration) + "<TextData xmlns=\"" + std::string(xps::s_web_namespace) + "\">";
}

// Neighbours in the markup are one range: 5:2 stands for 5, 6 and 7.
void AppendGlyphs(const std::vector<std::int32_t>& glyphs, std::string& part) {
  // Glyphs 5, 6, 7, 9 give "5:2,9": the inner loop stops at 9, and the number after the colon
  // counts only the followers. Repeated -3 entries never join, as they don't ascend.
  for (std::size_t first = 0, end = 0; first < glyphs.size(); first = end) {
    for (end = first + 1; end < glyphs.size() && glyphs[end] == glyphs[end - 1] + 1;) ++end;
    if (first > 0) part += ',';
    part += std::to_string(glyphs[first]);
    if (end - first > 1) part += ':' + std::to_string(end - first - 1);
  }
}

}  // namespace

void TextData::BeginPage(const PDF::Page& page) {
  OnDiscard();
  m_clip = page.GetBox(PDF::Page::e_crop);
  m_clip.Normalize();
}

void TextData::OnDiscard() {
  // The engine was given the pool, so it is destroyed before the pool is replaced.
  m_engine.reset();
  m_pool.emplace();
  m_engine.emplace(PDF::ExtractionOptions(), *m_pool, nullptr);
  m_glyph_count = 0;
  m_glyphs.clear();
}

void TextData::OnText(const PDF::Element& text, std::size_t glyph_count, bool is_page_content) {
  if (is_page_content) {
    const std::size_t start = m_glyphs.size();
    // One entry per byte, not per character. With 10 glyphs so far, two codes of two bytes each
    // add 10, -3, 11, -3.
    m_glyphs.resize(start + text.GetTextDataSize(), s_no_glyph);
    std::size_t offset = start, count = 0;
    for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext() && count < glyph_count; ++it, ++count) {
      if (offset < m_glyphs.size()) m_glyphs[offset] = m_glyph_count + static_cast<std::int32_t>(count);
      offset += it->bytes;
    }
    m_engine->CollectText(text, m_clip);
  }
  // Advances for text outside the page content too, as its glyphs also take up numbers.
  m_glyph_count += static_cast<std::int32_t>(glyph_count);
}

std::string TextData::MakeEmptyPart() { return MakeStart() + "</TextData>"; }

std::string TextData::MakePart() {
  PDF::TextExtractorData data;
  data.Reset({});
  m_engine->FillStore(data);
  std::string part = MakeStart();
  std::uint32_t flow = 0, paragraph = 0;
  std::vector<std::int32_t> glyphs;
  for (const auto& line : data.GetLines()) {
    if (line.word_count == 0) continue;
    // Here 0 means that no flow is open yet. A new flow also starts a new paragraph, even if the
    // paragraph number happens to be the same.
    const bool is_new_flow = flow == 0 || line.flow != flow;
    const bool is_new_paragraph = is_new_flow || line.paragraph != paragraph;
    if (is_new_paragraph && flow != 0) part += "</P>";
    if (is_new_flow) part += flow != 0 ? "</F><F>" : "<F>";
    if (is_new_paragraph) part += "<P>";
    flow = line.flow;
    paragraph = line.paragraph;

    part += "<L>";
    for (std::uint32_t i = 0; i < line.word_count; ++i) {
      const auto& word = data.GetWords()[line.first_word + i];
      glyphs.clear();
      std::optional<std::uint32_t> last_offset;
      for (const std::uint32_t offset : data.GetContentOffsets().subspan(word.first_char, word.char_count)) {
        // A ligature is one glyph, whatever its letters.
        if (last_offset == offset) continue;
        last_offset = offset;
        // An offset beyond the recorded bytes counts as a character without a glyph.
        glyphs.push_back(offset < m_glyphs.size() ? m_glyphs[offset] : s_no_glyph);
      }
      if (i > 0) part += ' ';
      AppendGlyphs(glyphs, part);
    }
    part += "</L>";
  }
  if (flow != 0) part += "</P></F>";
  return part + "</TextData>";
}

}  // namespace flx::webpackage
