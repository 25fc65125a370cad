#pragma once
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "Layout/Stream/ContentHandler.h"
#include "Layout/ToPDF/FlowPen.h"

namespace flx::PDF {
class ElementBuilder;
class ElementWriterImpl;

// Collects segments into one path, and writes it when it is closed or when the next ones are painted
// otherwise.
class FlowPathWriter {
public:
  // All of them outlive the path writer, which moves the pen.
  FlowPathWriter(ElementBuilder& builder, ElementWriterImpl& writer, FlowPen& pen)
      : m_builder(builder), m_writer(writer), m_pen(pen) {}

  void SetLineWidth(std::int32_t width) { Set(m_line_width, width); }
  void SetStrokeColor(Layout::ARGB color) { Set(m_stroke_color, color); }
  void SetFillColor(Layout::ARGB color) { Set(m_fill_color, color); }
  void SetLineCap(std::uint32_t cap) { Set(m_line_cap, cap); }
  void SetLineJoin(std::uint32_t join) { Set(m_line_join, join); }
  void SetMiterLimit(double limit) { Set(m_miter_limit, limit); }
  void SetDashArray(std::span<const std::int32_t> dashes);

  void MoveBy(Layout::Point offset);
  void LineBy(Layout::Point offset);
  void CubicBy(Layout::Point control1, Layout::Point control2, Layout::Point end);
  void QuadraticBy(Layout::Point control, Layout::Point end);
  void ArcBy(const Layout::Arc& arc);
  // Writes the path too. The pen stays where it is.
  void ClosePath() { WritePath(true); }

  bool IsPathPending() const { return !m_subpaths.empty(); }
  void FlushPath() { WritePath(false); }
  // Forgets the segments that wait, but not how they are painted.
  void DropPath();

private:
  struct Subpath {
    std::int64_t start_x, start_y;
    // In m_types.
    std::size_t end;
    bool ends_at_start;
  };

  template <class Value>
  void Set(Value& member, Value value) {
    if (member == value) return;
    FlushPath();
    member = value;
  }
  void StartSegment();
  void AddSegment(std::uint8_t type, std::initializer_list<Common::Point> points, Layout::Point end);
  void WritePath(bool is_closed);

  ElementBuilder& m_builder;
  ElementWriterImpl& m_writer;
  FlowPen& m_pen;

  std::int32_t m_line_width = 480;
  Layout::ARGB m_stroke_color = 0x77777777;
  Layout::ARGB m_fill_color = 0;
  std::uint32_t m_line_cap = Layout::eCapNotSet;
  std::uint32_t m_line_join = Layout::eJoinNotSet;
  // 0 when it isn't set.
  double m_miter_limit = 0;
  // In points.
  std::vector<double> m_dashes;

  // The next segment starts a subpath if the pen was moved.
  bool m_has_moved = false;
  std::vector<Subpath> m_subpaths;
  std::vector<std::uint8_t> m_types;
  std::vector<double> m_points;
};

}  // namespace flx::PDF
