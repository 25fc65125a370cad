#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF2XPS/ElementSink.h"
#include "XPS/Elements/Glyphs.h"

namespace flx::pdf2xps {
class FontPart;
struct CodeRecord;

// Characters that one Glyphs element shows: of one font and paint, along one line.
class GlyphRun {
public:
  // What all characters of a run share.
  struct Style {
    FontPart* font = nullptr;
    LayerPtr layer;
    // From ems to the space of the layer, but for the place.
    Common::Matrix2D em_matrix;
    std::shared_ptr<const xps::Brush> fill;
    std::string_view blend_mode;
    bool is_vertical = false, is_invisible = false;

    bool Matches(const Style& other) const;
  };

  bool IsEmpty() const { return m_indices.empty(); }
  // Of characters that are there to be read only.
  bool IsInvisible() const { return m_style.is_invisible; }
  // False when the character has to start a new run. The place is that of its origin, in the layer's space.
  bool Append(const Style& style, const CodeRecord& character, Common::Point place);
  // Ends the run.
  void Write(ElementSink& sink);

private:
  bool PlaceOnLine(double x, double y);

  Style m_style;
  Common::Point m_origin;
  Common::Matrix2D m_to_ems;
  // In ems from the origin: the last character as viewers place it, and where they place the next.
  double m_last = 0, m_pen = 0;
  std::vector<xps::GlyphIndex> m_indices;
  std::u16string m_text;
};

}  // namespace flx::pdf2xps
