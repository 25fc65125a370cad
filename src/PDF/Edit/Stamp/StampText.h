#pragma once
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Edit/Stamp/Stamper.h"

namespace flx::PDF::stamper {

// The lines of a text, aligned and turned. One layout serves all sizes, and both measuring and writing.
class StampText {
public:
  // The font's codes are UTF-16 units. Throws for a text of which nothing can be seen.
  StampText(const UString& text, const Font& font, Stamper::TextAlignment alignment,
            const Common::Matrix2D& rotation);

  Rect GetBox(double size) const { return m_box.Transform({size, 0, 0, size, 0, 0}); }
  // It lacks its /BBox.
  SDF::Obj& CreateForm(SDF::SDFDoc& doc, double size, const ColorPt& rgb) const;

private:
  // Lengths are those at size 1, before the rotation.
  struct Line {
    std::u16string text;
    // From the line's own start.
    Rect box = {};
    double indent = 0;
  };

  void MeasureLines();
  // Whether any glyph shows.
  bool IsVisible() const;
  void AlignLines(Stamper::TextAlignment alignment);
  Rect UniteLines() const;

  Font m_font;
  Common::Matrix2D m_rotation;
  std::vector<Line> m_lines;
  Rect m_box;
};

}  // namespace flx::PDF::stamper
