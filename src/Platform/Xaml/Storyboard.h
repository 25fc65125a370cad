#pragma once
#include <chrono>
#include <memory>

#include "Platform/Xaml/Element.h"

namespace folivex::Xaml {

enum class EasingMode { e_out = 0, e_in = 1 };

// Fades an element, with a quadratic ease, and then holds its last opacity. Made by Make<Storyboard>(...).
class Storyboard final : public Object, private folivex::Internal::LiveObject {
public:
  using Time = Element::Time;

  Storyboard(const Ref<Element>& target, double from, double to, std::chrono::milliseconds duration,
             EasingMode easing);

  // Ends another one of the same element.
  void Begin();
  // Gives the element its own opacity back.
  void Stop();

private:
  friend class Element;

  // False at the end.
  bool Advance(Time now);

  const std::weak_ptr<Element> m_target;
  const double m_from, m_to;
  const std::chrono::milliseconds m_duration;
  const EasingMode m_easing;
  Time m_start;
  double m_value = 0;
  bool m_is_running = false;
};

}  // namespace folivex::Xaml
