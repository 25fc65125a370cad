#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

namespace flx::PDF {
class Stroker;

// Cuts polylines into dashes. Takes no time for what lies outside the view.
class Dasher {
public:
  // The lengths aren't negative. A dash of length 0 becomes one of `dot_length`, so that its caps have a
  // direction.
  void Reset(std::span<const double> lengths, double phase, double scale, double dot_length,
             const CurveView& view);
  double period() const { return m_ends.back(); }
  // The share of the pattern that is drawn, when the caps lengthen each dash by so much.
  double GetInkShare(double cap_length) const;
  // About how many dashes Add would make.
  double CountDashes(const Polylines& lines) const;

  void Add(std::span<const Common::Point> points, bool closed, Stroker& stroker);

private:
  bool IsInDash() const { return m_index % 2 == 0; }
  void Seek(double position);
  bool CutToView(Common::Point& from, Common::Point& to) const;
  void AddLine(Common::Point from, Common::Point to, Stroker& stroker);
  void AddVisibleLine(Common::Point from, Common::Point to, Stroker& stroker);
  void Skip(double length, Stroker& stroker);
  void EndDash(Stroker& stroker);

  CurveView m_view;
  std::vector<double> m_ends;  // of dashes and gaps in turn, from the start of the pattern
  double m_phase = 0;
  double m_position = 0;    // in the pattern
  std::size_t m_index = 0;  // of the dash or gap there
  std::vector<Common::Point> m_dash;
};

}  // namespace flx::PDF
