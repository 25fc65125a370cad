#pragma once
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Coverage/CellBand.h"
#include "PDF/Render/PDFAGG/Coverage/CoverTable.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

// Turns polygons in device space into the share of each pixel that they cover. Keeps its memory from shape
// to shape. A shape with a coordinate that isn't finite covers nothing.
class Rasterizer final : public ICoverage {
public:
  // Begins a shape. What lies outside the box, which needn't be on whole pixels, is cut off.
  void Reset(const Rect& clip_box, FillRule rule = FillRule::e_non_zero);
  const Rect& clip_box() const { return m_clip_box; }

  // Contours close themselves.
  void MoveTo(double x, double y);
  void LineTo(double x, double y);
  void AddPolygon(std::span<const Common::Point> corners);

  // Applies when the rows are read, and holds for all later shapes too.
  void SetGamma(const CoverTable& gamma) { m_gamma = gamma; }
  const CoverTable& gamma() const { return m_gamma; }
  // Lightens this shape to a share from 0 to 1.
  void SetDensity(double share) { m_density = share; }

  // Of all shapes since the last call.
  std::size_t TakeEdgeCount() { return std::exchange(m_edge_count, 0); }

  // A shape can be read any number of times.
  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;

private:
  class ClippedLineSink;

  bool IsInside(double x, double y) const {
    return x >= m_clip_box.x1 && x <= m_clip_box.x2 && y >= m_clip_box.y1 && y <= m_clip_box.y2;
  }
  void CloseContour();
  void AddClippedLine(Common::Point from, Common::Point to);
  void AddEdge(const Edge& edge);
  IntBox FindBounds() const;
  int BandOf(int y) const { return (y - m_bounds.y1) / CellBand::e_rows; }
  void SortEdgesByBand();
  void FillBand(int first_row);

  Rect m_clip_box;
  FillRule m_rule = FillRule::e_non_zero;
  CoverTable m_gamma;
  double m_density = 1;
  CoverTable m_lightened_gamma;

  Common::Point m_start, m_current;
  bool m_finite = true;
  std::vector<Edge> m_edges;
  std::size_t m_edge_count = 0;

  IntBox m_bounds;
  int m_next_row = 0;
  CellBand m_band;
  // Only for shapes higher than a band:
  std::vector<Edge> m_sorted_edges;      // by the band that they begin in
  std::vector<std::size_t> m_band_ends;  // of each band, in m_sorted_edges
  std::size_t m_finished_edges = 0;      // these lie above the band, and have moved to the front
};

}  // namespace flx::PDF
