#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Edit/ContentFilter.h"
#include "WebPackage/Flatten/ElementNumbers.h"

namespace flx::PDF {

struct KeptContentSettings {
  // Text that has become part of the picture stays, invisible, so that it can be found and selected.
  bool copies_drawn_text = true;
  // But for that in Type 3 fonts.
  bool copies_type3_text = true;
  // The page's colours are mixed as CMYK.
  bool blends_in_cmyk = false;
};

// Writes the text of a page for its place above the page's picture. That of forms goes straight into the
// page: nothing else of them remains.
class KeptContentWriter {
public:
  // The flags are those of the page's elements, by number.
  KeptContentWriter(ContentFilter& output, ElementNumbers& numbers, WalkBudget& budget,
                    std::span<const std::int8_t> flags, const KeptContentSettings& settings)
      : m_output(output), m_numbers(numbers), m_budget(budget), m_flags(flags), m_settings(settings) {}

  void Write(const Page& page, OCG::Context* context);

private:
  void WriteLevel();
  void WriteForm(const Element& form);
  void WriteText(Element& text, std::int8_t flag);
  void WriteTextCopy(Element& text, bool is_visible);
  void OpenTextObject(Element& text);
  void CloseTextObject(Element& text);
  void TakeMark(Element& source, Element::Type type, const Common::Matrix2D& transform);
  void PrepareGState(GState& state) const;
  void ConvertColor(GState& state, GState::Side side) const;

  ContentFilter& m_output;
  ElementNumbers& m_numbers;
  WalkBudget& m_budget;
  const std::span<const std::int8_t> m_flags;
  const KeptContentSettings m_settings;
  ElementReader m_reader;
  ShadowElement m_mark;
  // That of the text object which is open.
  std::optional<Common::Matrix2D> m_ctm;
};

}  // namespace flx::PDF
