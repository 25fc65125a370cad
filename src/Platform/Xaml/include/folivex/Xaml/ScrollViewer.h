#pragma once
#include <optional>

#include <folivex/Xaml/Panels.h>

namespace folivex::Xaml {

enum class ScrollBarVisibility { e_disabled = 0, e_auto = 1, e_hidden = 2, e_visible = 3 };
enum class ScrollMode { e_disabled = 0, e_enabled = 1, e_auto = 2 };
enum class ZoomMode { e_disabled = 0, e_enabled = 1 };

struct ScrollViewerViewChangingEventArgs {
  // The view goes on by itself after the finger has left it.
  bool is_inertial = false;
};
struct ScrollViewerViewChangedEventArgs {
  // A finger, a button or an animation still holds the view.
  bool is_intermediate = false;
};

// A window over its content, which it can move and magnify. Offsets, extents and viewports are in DIPs of the
// viewer, after the zoom.
class ScrollViewer : public virtual ContentControl {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.ScrollViewer";
    virtual Ref<ScrollViewer> New() = 0;
  };
  static Ref<ScrollViewer> New() { return Factory<Statics>().New(); }

  virtual double GetHorizontalOffset() = 0;
  virtual double GetVerticalOffset() = 0;
  virtual double GetZoomFactor() = 0;
  virtual double GetViewportWidth() = 0;
  virtual double GetViewportHeight() = 0;
  virtual double GetExtentWidth() = 0;
  virtual double GetExtentHeight() = 0;
  // The highest offsets.
  virtual double GetScrollableWidth() = 0;
  virtual double GetScrollableHeight() = 0;

  // These end any animation, keep within the present content, and take effect at once; the events follow with
  // the next frame.
  virtual void ScrollToHorizontalOffset(double offset) = 0;
  virtual void ScrollToVerticalOffset(double offset) = 0;
  virtual void ZoomToFactor(double factor) = 0;
  // What isn't given stays.
  virtual void ChangeView(std::optional<double> horizontal_offset, std::optional<double> vertical_offset,
                          std::optional<double> zoom_factor) = 0;

  // The limits and modes bind the user alone, never the calls above.
  virtual double GetMinZoomFactor() = 0;
  virtual void SetMinZoomFactor(double factor) = 0;
  virtual double GetMaxZoomFactor() = 0;
  virtual void SetMaxZoomFactor(double factor) = 0;
  virtual void SetZoomMode(ZoomMode mode) = 0;
  virtual void SetHorizontalScrollMode(ScrollMode mode) = 0;
  virtual void SetVerticalScrollMode(ScrollMode mode) = 0;
  virtual ScrollBarVisibility GetHorizontalScrollBarVisibility() = 0;
  virtual void SetHorizontalScrollBarVisibility(ScrollBarVisibility visibility) = 0;
  virtual ScrollBarVisibility GetVerticalScrollBarVisibility() = 0;
  virtual void SetVerticalScrollBarVisibility(ScrollBarVisibility visibility) = 0;
  // Whether keys reach the viewer.
  virtual bool GetIsTabStop() = 0;
  virtual void SetIsTabStop(bool is_tab_stop) = 0;

  // In this order, once a frame. Every gesture ends with exactly one change that isn't intermediate.
  Event<const ScrollViewerViewChangingEventArgs&> ViewChanging;
  Event<const ScrollViewerViewChangedEventArgs&> ViewChanged;
};

}  // namespace folivex::Xaml
