#pragma once
#include <folivex/Xaml/ScrollViewer.h>

#include "Platform/Xaml/Panels.h"
#include "Platform/Xaml/ViewMotion.h"

namespace folivex::Xaml {
class ScrollBar;

class ScrollViewerImpl : public ContentControlImpl, public virtual ScrollViewer {
public:
  ScrollViewerImpl();

  double GetHorizontalOffset() override { return GetView().x; }
  double GetVerticalOffset() override { return GetView().y; }
  double GetZoomFactor() override { return m_view.factor; }
  double GetViewportWidth() override { return GetActualWidth(); }
  double GetViewportHeight() override { return GetActualHeight(); }
  double GetExtentWidth() override { return GetContentSize().width * m_view.factor; }
  double GetExtentHeight() override { return GetContentSize().height * m_view.factor; }
  double GetScrollableWidth() override;
  double GetScrollableHeight() override;

  void ScrollToHorizontalOffset(double offset) override { ChangeView(offset, {}, {}); }
  void ScrollToVerticalOffset(double offset) override { ChangeView({}, offset, {}); }
  void ZoomToFactor(double factor) override { ChangeView({}, {}, factor); }
  void ChangeView(std::optional<double> horizontal_offset, std::optional<double> vertical_offset,
                  std::optional<double> zoom_factor) override;

  double GetMinZoomFactor() override { return m_min_factor; }
  void SetMinZoomFactor(double factor) override { m_min_factor = factor; }
  double GetMaxZoomFactor() override { return m_max_factor; }
  void SetMaxZoomFactor(double factor) override { m_max_factor = factor; }
  ZoomMode GetZoomMode() const { return m_zoom_mode; }
  void SetZoomMode(ZoomMode mode) override { m_zoom_mode = mode; }
  ScrollMode GetHorizontalScrollMode() const { return m_horizontal_mode; }
  void SetHorizontalScrollMode(ScrollMode mode) override { m_horizontal_mode = mode; }
  ScrollMode GetVerticalScrollMode() const { return m_vertical_mode; }
  void SetVerticalScrollMode(ScrollMode mode) override { m_vertical_mode = mode; }
  ScrollBarVisibility GetHorizontalScrollBarVisibility() override { return m_horizontal_bar_visibility; }
  void SetHorizontalScrollBarVisibility(ScrollBarVisibility visibility) override;
  ScrollBarVisibility GetVerticalScrollBarVisibility() override { return m_vertical_bar_visibility; }
  void SetVerticalScrollBarVisibility(ScrollBarVisibility visibility) override;
  bool GetIsTabStop() override { return m_is_tab_stop; }
  void SetIsTabStop(bool is_tab_stop) override { m_is_tab_stop = is_tab_stop; }

  // A drag by fingers or a button. Its final event comes after the end, whatever happened meanwhile.
  void BeginGesture();
  // Answers what of the movement the viewer couldn't use.
  Point PanBy(const Point& movement);
  // Magnifies about a place of the viewport.
  void PinchBy(double ratio, const Point& place);
  // With the speed of the view, in DIPs a second.
  void EndGesture(const Point& speed);
  void StopMotion();
  bool CanPan(bool is_horizontal);
  // What of the content lies at a place of the viewport.
  Point GetContentPoint(const Point& place) const;

  Size Measure(const Size& available) override;
  void Arrange(const Size& size) override;
  void AddToScene(SceneBuilder& scene, const SceneSpace& space) override;
  bool OnFrame(Time now) override;
  void RaiseEvents(FrameStep step) override;
  void OnPointerWheelChanged(PointerRoutedEventArgs& args) override;
  bool OnKey(Key key, const Modifiers& modifiers) override;

protected:
  bool IsHit(const Point& point) override { return IsInside(point); }
  Placement GetPlacement(const Element& child) const override;
  // The present view, within what the content allows.
  virtual View GetView() const;
  virtual bool IsBusy() const { return m_is_held || m_motion.IsMoving(); }
  // The final event comes also if nothing moved.
  void OweFinalEvent() { m_owes_final_event = true; }

private:
  Size GetContentSize() const;
  View Limit(const View& view) const;
  // The place of the content's corner while it is smaller than the viewport.
  Point GetCentring(double factor) const;
  View GetViewAround(const Point& place, const Point& content_point, double factor) const;
  double LimitFactor(double factor) const;
  void SetView(const View& view);
  bool EaseBy(const Point& movement);
  void EaseZoomBy(double ratio, const Point& place);
  void ShowBar(Ref<ScrollBar>& bar, bool is_horizontal, ScrollBarVisibility visibility);
  void UpdateBars();
  bool HasBothBars() const;

  View m_view, m_reported_view;
  ViewMotion m_motion;
  double m_min_factor = 0.1, m_max_factor = 10;
  // Limits that exclude the factor at which a gesture begins give way to it.
  double m_gesture_factor = 1;
  ZoomMode m_zoom_mode = ZoomMode::e_disabled;
  ScrollMode m_horizontal_mode = ScrollMode::e_auto, m_vertical_mode = ScrollMode::e_auto;
  ScrollBarVisibility m_horizontal_bar_visibility = ScrollBarVisibility::e_disabled;
  ScrollBarVisibility m_vertical_bar_visibility = ScrollBarVisibility::e_visible;
  Ref<ScrollBar> m_horizontal_bar, m_vertical_bar;
  bool m_is_updating_bars = false;
  bool m_is_tab_stop = true;
  bool m_is_held = false;
  bool m_owes_final_event = false;
};

}  // namespace folivex::Xaml
