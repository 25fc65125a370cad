#pragma once

namespace folivex::Internal {

// No canvas is taller than s_max_height DIPs. It shows such a part of a taller document, which slides along
// as the user scrolls: a place of the document less the offset is its place on the canvas.
class TallWindow {
public:
  static constexpr double s_max_height = 2'000'000;

  double GetOffset() const { return m_offset; }
  // The highest offset; 0 when the window isn't needed.
  double GetRange() const { return m_range; }
  // Puts the window around a position in a document of that height.
  void Reset(double document_height, double position);
  // For the modes that have no window.
  void Clear() { m_offset = m_range = 0; }

private:
  double m_offset = 0, m_range = 0;
};

}  // namespace folivex::Internal
