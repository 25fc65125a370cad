#pragma once
#include "Platform/Xaml/FlipView.h"

namespace folivex::Internal {

// A scroll viewer and the canvases in it.
struct Layers {
  // For a viewer without content.
  static Layers Make(Ref<Xaml::ScrollViewerImpl> viewer);
  // Of the canvases.
  void SetSize(double width, double height) const;

  Ref<Xaml::ScrollViewerImpl> viewer;
  // The viewer's content. The others lie in it, from back to front: the paper of the pages, their tiles, and
  // what the app adds.
  Ref<Xaml::CanvasImpl> content, pages, tiles, overlay;
};

// The elements around the pages. In the continuous modes all pages lie in one scroll viewer; otherwise each
// item of the flip view has its own.
class ContentTree {
public:
  // The bars lie above the continuous viewer.
  explicit ContentTree(const Ref<Xaml::GridImpl>& scroll_bar_host);

  // The control's content.
  const Ref<Xaml::GridImpl>& GetRoot() const { return m_root; }
  // Those that are shown and scrolled now. Without a viewer before the first document.
  const Layers& GetCurrent() const { return m_current; }
  void SetCurrent(const Layers& layers);
  const Layers& GetContinuous() const { return m_continuous; }
  // Also of the standby viewer.
  void SetSize(double width, double height);

  // These two replace all that was shown.
  void ShowItems(const Ref<Xaml::FlipView>& flip_view);
  // With new canvases. The flip view stays in the tree, unseen.
  void ShowContinuous(const Ref<Xaml::FlipView>& flip_view);

  // --- A second viewer that waits, unseen, to take the place of the continuous one (StandbyLayers.cpp)

  static Ref<Xaml::ScrollViewerImpl> MakeContinuousViewer();
  void PrepareStandby();
  // The old viewer stays behind the new one until it is dropped.
  void SwapInStandby();
  bool HasRetired() const { return m_retired.viewer != nullptr; }
  void ScrollRetired(double dx, double dy);
  void DropRetired();

private:
  Ref<Xaml::GridImpl> m_root;
  // Holds all of the continuous modes.
  Ref<Xaml::GridImpl> m_outer_grid;
  Layers m_current, m_continuous, m_standby, m_retired;
};

}  // namespace folivex::Internal
