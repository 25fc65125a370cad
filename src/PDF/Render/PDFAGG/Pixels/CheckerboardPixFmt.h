#pragma once
#include <array>
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// The gray of the checkerboard that marks transparency, at a distance from its origin.
std::uint8_t CheckerboardGray(std::int64_t dx, std::int64_t dy);

// Fills rows of a BGRA surface, without blending: with a colour, or with the checkerboard.
class CheckerboardPixFmt {
public:
  CheckerboardPixFmt(const Surface& surface, bool checkerboard, int x_origin, int y_origin)
      : m_surface(surface), m_checkerboard(checkerboard), m_x_origin(x_origin), m_y_origin(y_origin) {}

  // The pixels lie inside the surface. The checkerboard ignores the colour.
  void copy_hline(int x, int y, int length, const std::array<std::uint8_t, 4>& rgba) const;

private:
  Surface m_surface;
  bool m_checkerboard;
  int m_x_origin, m_y_origin;
};

}  // namespace flx::PDF
