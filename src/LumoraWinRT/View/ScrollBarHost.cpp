/*
 * Holds an empty grid for the scroll bars and a hide timer set to three seconds, and remembers the
 * visibility mode; the other calls draw nothing.
 */
#include "LumoraWinRT/View/ScrollBarHost.h"

namespace folivex::Internal {

ScrollBarHost::ScrollBarHost() : m_host(Make<Xaml::GridImpl>()), m_hide_timer(DispatcherTimer::New()) {
  m_hide_timer->SetInterval(std::chrono::seconds(3));
}

void ScrollBarHost::SetMode(Xaml::ScrollBarVisibility mode) { m_mode = mode; }
void ScrollBarHost::SetTouchStyle(bool /*is_touch*/) {}
void ScrollBarHost::SetSize(double /*width*/, double /*height*/) {}
void ScrollBarHost::FollowView(Xaml::ScrollViewerImpl& /*viewer*/, const TallWindow& /*window*/) {}
void ScrollBarHost::Show() {}
void ScrollBarHost::ShowAtOnce() {}

}  // namespace folivex::Internal
