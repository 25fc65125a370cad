#pragma once
#include <cstdint>
#include <span>

#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"
#include "WebPackage/Flatten/ElementNumbers.h"

namespace flx::PDF {

// What becomes of an element, by its number.
struct FlattenFlag {
  enum : std::int8_t {
    // Part of the picture. Negative flags say why text is: the renderer's reasons, and the last one here.
    e_drawn = 0,
    e_kept = 1,
    // Can't be seen.
    e_omitted = 2,
    e_clipped = FlattenTracker::e_clipped,
    e_decorated_text = FlattenTracker::e_decorated_text,
    e_type3_text = FlattenTracker::e_type3_text,
    // Text that lies beyond the page's edge, where nobody would look for it.
    e_outside_viewport = -8
  };
};

// Reads a page without the text that stays text, and without what can't be seen.
class FlattenPageReader final : public IPDFElementReader {
public:
  // Both must outlive the reader.
  FlattenPageReader(ElementNumbers& numbers, std::span<const std::int8_t> flags)
      : m_numbers(numbers), m_flags(flags) {}

  void Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
             bool ignore_matrix) override;
  void Begin(const Page& page, OCG::Context* context) override;
  Element* Next() override;
  Element* Current() override { return m_reader.Current(); }

  void FormBegin() override;
  void SoftMaskBegin(bool identity) override;
  void PatternBegin(const GState* gs, bool fill, bool reset) override;
  void Type3FontBegin(const CharData* glyph, SDF::Obj* resources) override;
  void GroupFormBegin() override;
  bool End() override;
  bool IsFormEmpty() override { return m_reader.IsFormEmpty(); }
  Common::Matrix2D GetPatternMatrix(const GState* gs, bool fill) override {
    return m_reader.GetPatternMatrix(gs, fill);
  }

  GSChangesIterator ChangesBegin() override;
  GSChangesIterator ChangesEnd() override;
  bool IsChanged(int attribute) override { return m_reader.IsChanged(attribute); }
  void ClearChangeList() override { m_reader.ClearChangeList(); }

private:
  bool IsLeftOut(const Element& element);

  ElementReader m_reader;
  ElementNumbers& m_numbers;
  std::span<const std::int8_t> m_flags;
  int m_depth = 0;
};

}  // namespace flx::PDF
