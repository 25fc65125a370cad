#pragma once
#include "Layout/Base/Units.h"

namespace flx::Layout {
class iContentHandler;

// The line along one side of a box, or around text.
class SimpleBorder {
public:
  // In layout units, as is the offset. Nothing is drawn at 0 or less.
  std::int32_t GetThickness() const { return m_thickness; }
  void SetThickness(std::int32_t thickness) { m_thickness = CutLength(thickness); }
  // How far the line stands outside the edge.
  std::int32_t GetOffset() const { return m_offset; }
  void SetOffset(std::int32_t offset) { m_offset = CutLength(offset); }
  ARGB GetColor() const { return m_color; }
  void SetColor(ARGB color) { m_color = color; }

  // Whether both look the same; their offsets may differ.
  friend bool operator==(const SimpleBorder& a, const SimpleBorder& b) {
    return a.m_thickness == b.m_thickness && a.m_color == b.m_color;
  }

  // From the handler's current point, which moves by the length. The extensions lengthen the line beyond its
  // ends.
  void Draw(Direction d, std::int32_t length, double start_extension, double end_extension,
            iContentHandler& handler) const;

private:
  std::int32_t m_thickness = 0, m_offset = 0;
  ARGB m_color = 0;
};

}  // namespace flx::Layout
