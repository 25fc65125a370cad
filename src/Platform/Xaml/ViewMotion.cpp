/*
 * Computes a view from the time since a motion began. Each start method records a start and a
 * target through Begin, replacing any motion under way; Advance then interpolates between them and
 * ends the motion on arrival.
 */
#include "Platform/Xaml/ViewMotion.h"

#include <algorithm>
#include <cmath>

namespace folivex::Xaml {

namespace {
using Seconds = std::chrono::duration<double>;
constexpr Seconds s_ease_time{0.12};
constexpr Seconds s_fling_constant{0.325};
}  // namespace

void ViewMotion::Begin(Kind kind, const View& start, Time now) {
  m_kind = kind;
  m_start = m_target = start;
  m_start_time = now;
}

void ViewMotion::ScrollTo(const View& start, const Point& target, Time now) {
  Begin(Kind::e_scroll, start, now);
  m_target.x = target.x;
  m_target.y = target.y;
}

void ViewMotion::ZoomTo(const View& start, double factor, const Point& place, const Point& content_point,
                        Time now) {
  Begin(Kind::e_zoom, start, now);
  m_target.factor = factor;
  m_place = place;
  m_content_point = content_point;
}

void ViewMotion::Fling(const View& start, const Point& speed, Time now) {
  Begin(Kind::e_fling, start, now);
  m_speed = speed;
  // At 1000 DIPs a second the view runs 325 DIPs further; the exponential in Advance then starts
  // with just this speed.
  m_target.x += speed.x * s_fling_constant.count();
  m_target.y += speed.y * s_fling_constant.count();
}

View ViewMotion::Advance(Time now) {
  const double time = std::max(Seconds(now - m_start_time).count(), 0.0);
  double share;
  if (m_kind == Kind::e_fling) {
    share = 1 - std::exp(-time / s_fling_constant.count());
    const double rest = std::hypot(m_target.x - m_start.x, m_target.y - m_start.y) * (1 - share);
    // An exponential never quite arrives, so the last half DIP is skipped.
    if (rest < 0.5) share = 1;
  } else {
    const double rest = 1 - std::min(time / s_ease_time.count(), 1.0);
    share = 1 - rest * rest;
  }
  if (share >= 1) {
    m_kind = Kind::e_none;
    return m_target;
  }
  // The factor changes by equal ratios: from 1 to 4, a share of 0.5 gives 2.
  return {m_start.x + (m_target.x - m_start.x) * share, m_start.y + (m_target.y - m_start.y) * share,
          m_start.factor * std::pow(m_target.factor / m_start.factor, share)};
}

}  // namespace folivex::Xaml
