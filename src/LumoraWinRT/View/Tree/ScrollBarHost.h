#pragma once
#include <functional>

#include <folivex/Runtime/Dispatcher.h>

#include "LumoraWinRT/View/Tree/TallWindow.h"
#include "Platform/Xaml/ScrollBar.h"
#include "Platform/Xaml/ScrollViewer.h"
#include "Platform/Xaml/Storyboard.h"

namespace folivex::Internal {

// The bars of the continuous modes. They stand for the whole document, and fade out when nobody scrolls.
class ScrollBarHost {
public:
  ScrollBarHost();
  ~ScrollBarHost();

  // Lies above the viewer.
  const Ref<Xaml::GridImpl>& GetElement() const { return m_host; }
  Xaml::ScrollBarVisibility GetMode() const { return m_mode; }
  void SetMode(Xaml::ScrollBarVisibility mode);
  // Thin bars that only show the place, or such as the mouse can take hold of.
  void SetTouchStyle(bool is_touch);
  // The control has another size.
  void SetSize(double width, double height);

  // Sets the bars from the viewer, without any event.
  void FollowView(Xaml::ScrollViewerImpl& viewer, const TallWindow& window);
  // The user has moved a bar to these offsets in the document.
  std::function<void(double horizontal, double vertical)> on_moved;

  // For a while, unless the mode says otherwise.
  void Show();
  // Without an animation, and for good.
  void ShowAtOnce();
  void StopTimer() { m_hide_timer->Stop(); }

private:
  void OnValueChanged();
  void OnHideTimer();
  void FadeIn();
  void UpdateVisibility();

  Ref<Xaml::GridImpl> m_host;
  Ref<Xaml::ScrollBar> m_horizontal, m_vertical;
  Ref<Xaml::RectangleImpl> m_corner;
  Ref<Xaml::Storyboard> m_fade_in, m_fade_out;
  Event<double>::Token m_horizontal_token, m_vertical_token;
  Xaml::ScrollBarVisibility m_mode = Xaml::ScrollBarVisibility::e_auto;
  Ref<DispatcherTimer> m_hide_timer;
  bool m_is_shown = true, m_is_touch_style = false;
  // The bars are being set from the view, or the view from them.
  bool m_is_updating = false;
};

}  // namespace folivex::Internal
