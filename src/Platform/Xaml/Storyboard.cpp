/*
 * Computes the opacity of a fade from the time since it began. Begin attaches the storyboard to
 * its target, Advance then works out the value for each time it is given, and Stop detaches it.
 */
#include "Platform/Xaml/Storyboard.h"

#include <algorithm>

#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Xaml {

Storyboard::Storyboard(const Ref<Element>& target, double from, double to, std::chrono::milliseconds duration,
                       EasingMode easing)
    : m_target(target), m_from(from), m_to(to), m_duration(duration), m_easing(easing) {}

void Storyboard::Begin() {
  const Ref<Element> target(m_target.lock());
  if (!target) return;
  target->m_storyboard = RefTo(this);
  m_start = GetThreadTime();
  m_value = m_from;
  m_is_running = true;
  target->InvalidateScene();
  target->RequestFrames();
}

void Storyboard::Stop() {
  m_is_running = false;
  const Ref<Element> target(m_target.lock());
  // A newer storyboard may have taken the element over; stopping this one must then leave that one
  // in place.
  if (!target || target->m_storyboard.get() != this) return;
  target->m_storyboard = nullptr;
  target->InvalidateScene();
}

bool Storyboard::Advance(Time now) {
  if (!m_is_running) return false;
  const double time =
      std::chrono::duration<double>(now - m_start) / std::chrono::duration<double>(m_duration);
  const double share = m_duration.count() > 0 ? std::clamp(time, 0.0, 1.0) : 1;
  // Halfway, a fade from 0 to 1 stands at 0.25 with e_in and at 0.75 with the other mode.
  const double eased = m_easing == EasingMode::e_in ? share * share : 1 - (1 - share) * (1 - share);
  m_value = m_from + (m_to - m_from) * eased;
  m_is_running = share < 1;
  if (const Ref<Element> target{m_target.lock()}) target->InvalidateScene();
  return m_is_running;
}

}  // namespace folivex::Xaml
