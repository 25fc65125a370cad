#pragma once
#include <chrono>
#include <optional>

#include <folivex/Xaml/Geometry.h>

namespace folivex::Xaml {

// Offsets and magnification of a viewer.
struct View {
  double x = 0, y = 0, factor = 1;

  friend bool operator==(const View&, const View&) = default;
};

// Moves a view over time. It knows nothing of the content and its limits.
class ViewMotion {
public:
  using Time = std::chrono::steady_clock::time_point;

  // Eases to these offsets.
  void ScrollTo(const View& start, const Point& target, Time now);
  // Eases to a factor. The viewer keeps a point of the content in place, both of which are only remembered
  // here.
  void ZoomTo(const View& start, double factor, const Point& place, const Point& content_point, Time now);
  // Runs out, from a speed in DIPs a second.
  void Fling(const View& start, const Point& speed, Time now);
  void Stop() { m_kind = Kind::e_none; }

  bool IsMoving() const { return m_kind != Kind::e_none; }
  bool IsScrolling() const { return m_kind == Kind::e_scroll; }
  bool IsZooming() const { return m_kind == Kind::e_zoom; }
  bool IsInertial() const { return m_kind == Kind::e_fling; }
  // Where an eased motion ends.
  const View& GetTarget() const { return m_target; }
  const Point& GetPlace() const { return m_place; }
  const Point& GetContentPoint() const { return m_content_point; }

  // The view at that time. Once it has arrived, the motion is over.
  View Advance(Time now);

private:
  enum class Kind { e_none, e_scroll, e_zoom, e_fling };

  void Begin(Kind kind, const View& start, Time now);

  Kind m_kind = Kind::e_none;
  Time m_start_time;
  View m_start, m_target;
  Point m_place, m_content_point, m_speed;
};

}  // namespace folivex::Xaml
