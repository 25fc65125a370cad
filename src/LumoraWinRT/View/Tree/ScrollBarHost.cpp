/*
 * Hosts a horizontal and a vertical scroll bar of its own, keeps them in step with a scroll viewer
 * and fades them in and out. FollowView carries the viewer's position to the bars, and
 * OnValueChanged carries a user's move back through on_moved. Both take the m_is_updating flag, so
 * that neither direction sets off the other. Apart from that, the mode decides whether the bars
 * are visible at all, while m_is_shown and the hide timer govern the fading of the whole host.
 */
#include "LumoraWinRT/View/Tree/ScrollBarHost.h"

#include <atomic>
#include <utility>

#include "Common/ScopeExit.h"

namespace folivex::Internal {

using Xaml::ScrollBarVisibility;
using Xaml::ScrollingIndicatorMode;

ScrollBarHost::ScrollBarHost()
    : m_host(Make<Xaml::GridImpl>()),
      m_horizontal(Make<Xaml::ScrollBar>()),
      m_vertical(Make<Xaml::ScrollBar>()),
      m_corner(Make<Xaml::RectangleImpl>()),
      m_hide_timer(DispatcherTimer::New()) {
  // The first column and row take the remaining space, the second ones just what the bars need.
  constexpr Xaml::GridLength rest = {}, own = {0, Xaml::GridLength::Unit::e_auto};
  m_host->SetColumns({rest, own});
  m_host->SetRows({rest, own});
  m_horizontal->SetOrientation(Xaml::Orientation::e_horizontal);
  m_horizontal->SetGridRow(1);
  m_vertical->SetGridColumn(1);
  m_corner->SetGridRow(1);
  m_corner->SetGridColumn(1);
  // Fills the square where the two bars meet, in the colour of their tracks.
  m_corner->SetFill(Xaml::SolidColorBrush::New(Xaml::s_track_color));
  m_host->Append(m_vertical);
  m_host->Append(m_horizontal);
  m_host->Append(m_corner);
  UpdateVisibility();
  m_horizontal_token = m_horizontal->ValueChanged.Add([this](double) { OnValueChanged(); });
  m_vertical_token = m_vertical->ValueChanged.Add([this](double) { OnValueChanged(); });

  // Gives each host its own number, so that names and resource keys differ between controls.
  static std::atomic<unsigned> counter = 0;
  const std::string name = "PDFViewCtrlScrollBarHost" + std::to_string(counter++);
  constexpr std::chrono::milliseconds fade_time{300};
  m_fade_in = Make<Xaml::Storyboard>(m_host, 0, 1, fade_time, Xaml::EasingMode::e_in);
  m_fade_out = Make<Xaml::Storyboard>(m_host, 1, 0, fade_time, Xaml::EasingMode::e_out);
  m_host->SetName(name);
  m_host->AddResource(name + "FadeInAnimation", m_fade_in);
  // Apps may look it up by this spelling.
  m_host->AddResource(name + "FadeOutAnuimation", m_fade_out);
  m_hide_timer->SetInterval(std::chrono::seconds(3));
  m_hide_timer->Tick.Add([this] { OnHideTimer(); });
}

// An app may still hold the elements.
ScrollBarHost::~ScrollBarHost() {
  // The timer and the bars call back into this object, so they have to be cut off before it is
  // gone.
  m_hide_timer->Stop();
  m_horizontal->ValueChanged.Remove(m_horizontal_token);
  m_vertical->ValueChanged.Remove(m_vertical_token);
}

void ScrollBarHost::SetMode(ScrollBarVisibility mode) {
  m_mode = mode;
  UpdateVisibility();
  // Bars already on show when the mode becomes automatic would otherwise stay until the next Show.
  if (mode == ScrollBarVisibility::e_auto && m_is_shown) m_hide_timer->Start();
  if (mode == ScrollBarVisibility::e_visible) FadeIn();
}

void ScrollBarHost::SetTouchStyle(bool is_touch) {
  // The exchange stores the new style and yields the old one, so an unchanged style costs nothing.
  if (std::exchange(m_is_touch_style, is_touch) == is_touch) return;
  const auto mode = is_touch ? ScrollingIndicatorMode::e_touch : ScrollingIndicatorMode::e_mouse;
  m_horizontal->SetIndicatorMode(mode);
  m_vertical->SetIndicatorMode(mode);
  // Without the corner piece, each bar runs on through the cell it filled.
  m_horizontal->SetGridColumnSpan(is_touch ? 2 : 1);
  m_vertical->SetGridRowSpan(is_touch ? 2 : 1);
  m_corner->SetVisibility(is_touch ? Xaml::Visibility::e_collapsed : Xaml::Visibility::e_visible);
}

void ScrollBarHost::SetSize(double width, double height) {
  constexpr double small_share = 0.2, large_share = 0.9;
  // An arrow moves by a fifth of the view; a page step moves by nine tenths, which leaves a strip
  // of the former view to read on from.
  m_horizontal->SetSmallChange(width * small_share);
  m_horizontal->SetLargeChange(width * large_share);
  m_vertical->SetSmallChange(height * small_share);
  m_vertical->SetLargeChange(height * large_share);
}

void ScrollBarHost::FollowView(Xaml::ScrollViewerImpl& viewer, const TallWindow& window) {
  // Setting the bars below raises ValueChanged, and the flag keeps OnValueChanged from scrolling
  // the viewer in return.
  if (std::exchange(m_is_updating, true)) return;
  const flx::Common::ScopeExit leave([this] { m_is_updating = false; });
  const double factor = viewer.GetZoomFactor();
  // The value last, or else a smaller range would cut the old one.
  m_vertical->SetMaximum(viewer.GetScrollableHeight() + factor * window.GetRange());
  m_vertical->SetViewportSize(viewer.GetViewportHeight());
  // The bar spans the whole document, though the viewer sees only the window. The window's offset
  // is unzoomed and is scaled first: at factor 2, an offset of 700,000 and a scroll position of
  // 500 give 1,400,500.
  m_vertical->SetValue(viewer.GetVerticalOffset() + factor * window.GetOffset());
  m_horizontal->SetMaximum(viewer.GetScrollableWidth());
  m_horizontal->SetViewportSize(viewer.GetViewportWidth());
  m_horizontal->SetValue(viewer.GetHorizontalOffset());
  UpdateVisibility();
}

void ScrollBarHost::OnValueChanged() {
  // A FollowView caused by on_moved returns at once, so the bar isn't reset under the user's hand.
  if (!on_moved || std::exchange(m_is_updating, true)) return;
  const flx::Common::ScopeExit leave([this] { m_is_updating = false; });
  // The vertical value still includes the scaled window offset, which the receiver has to take
  // into account.
  on_moved(m_horizontal->GetValue(), m_vertical->GetValue());
}

void ScrollBarHost::UpdateVisibility() {
  for (const Ref<Xaml::ScrollBar>& bar : {m_horizontal, m_vertical}) {
    // A bar with nothing to scroll appears only in the visible mode, and the hidden mode overrides
    // both reasons.
    const bool is_needed = bar->GetMaximum() > 0 || m_mode == ScrollBarVisibility::e_visible;
    bar->SetVisibility(is_needed && m_mode != ScrollBarVisibility::e_hidden ? Xaml::Visibility::e_visible
                                                                            : Xaml::Visibility::e_collapsed);
  }
}

// --- Fading

void ScrollBarHost::FadeIn() {
  // Begins only on the change from hidden to shown, so repeated calls don't restart the animation.
  if (!std::exchange(m_is_shown, true)) m_fade_in->Begin();
}

void ScrollBarHost::Show() {
  FadeIn();
  m_hide_timer->Start();
}

void ScrollBarHost::ShowAtOnce() {
  // Stopped here, so the host stays until Show or SetMode starts the countdown again.
  m_hide_timer->Stop();
  // Both fades are stopped, or a running one would go on changing the opacity.
  m_fade_in->Stop();
  m_fade_out->Stop();
  m_is_shown = true;
}

void ScrollBarHost::OnHideTimer() {
  // The timer would keep ticking, and one tick is enough.
  m_hide_timer->Stop();
  // In the other modes the host stays as it is, and m_is_shown with it.
  if (m_is_shown && m_mode == ScrollBarVisibility::e_auto) {
    m_is_shown = false;
    m_fade_out->Begin();
  }
}

}  // namespace folivex::Internal
