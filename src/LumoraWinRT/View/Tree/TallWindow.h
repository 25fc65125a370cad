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
  // Moves on when the view has come near an end of the canvas. It then shows the same at another offset.
  void FollowView(double canvas_offset);
  // The same for a jump to a position in the document.
  void FollowJump(double position);

private:
  double m_offset = 0, m_range = 0;
};

}  // namespace folivex::Internal
