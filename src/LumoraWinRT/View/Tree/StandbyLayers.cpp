// The viewer that takes the place of a magnified one.
#include <utility>

#include "LumoraWinRT/View/Tree/ContentTree.h"

namespace folivex::Internal {

namespace {

// Home and End are for the control, since a canvas may show a part of the document only.
class ContinuousViewer final : public Xaml::ScrollViewerImpl {
public:
  bool OnKey(Xaml::Key key, const Xaml::Modifiers& modifiers) override {
    return key != Xaml::Key::e_home && key != Xaml::Key::e_end && ScrollViewerImpl::OnKey(key, modifiers);
  }
};

}  // namespace

Ref<Xaml::ScrollViewerImpl> ContentTree::MakeContinuousViewer() {
  const Ref<Xaml::ScrollViewerImpl> viewer(Make<ContinuousViewer>());
  viewer->SetHorizontalScrollBarVisibility(Xaml::ScrollBarVisibility::e_hidden);
  viewer->SetVerticalScrollBarVisibility(Xaml::ScrollBarVisibility::e_hidden);
  viewer->SetHorizontalScrollMode(Xaml::ScrollMode::e_enabled);
  viewer->SetVerticalScrollMode(Xaml::ScrollMode::e_enabled);
  viewer->SetZoomMode(Xaml::ZoomMode::e_enabled);
  return viewer;
}

// Above the present one and below the bars.
void ContentTree::PrepareStandby() {
  m_standby = Layers::Make(MakeContinuousViewer());
  m_standby.viewer->SetOpacity(0);
  m_standby.viewer->SetIsHitTestVisible(false);
  m_outer_grid->InsertAt(m_outer_grid->GetChildrenCount() - 1, m_standby.viewer);
}

void ContentTree::SwapInStandby() {
  DropRetired();
  m_retired = std::exchange(m_continuous, m_standby);
  m_continuous.viewer->SetWidth(m_retired.viewer->GetWidth());
  m_continuous.viewer->SetHeight(m_retired.viewer->GetHeight());
  m_continuous.viewer->SetOpacity(1);
  m_continuous.viewer->SetIsHitTestVisible(true);
  // What the app has added comes along.
  m_retired.content->Remove(m_retired.overlay);
  m_continuous.content->Remove(m_continuous.overlay);
  m_continuous.overlay = std::exchange(m_retired.overlay, nullptr);
  m_continuous.content->Append(m_continuous.overlay);
  PrepareStandby();
}

void ContentTree::ScrollRetired(double dx, double dy) {
  if (!m_retired.viewer) return;
  m_retired.viewer->ChangeView(m_retired.viewer->GetHorizontalOffset() + dx,
                               m_retired.viewer->GetVerticalOffset() + dy, {});
}

void ContentTree::DropRetired() {
  if (m_retired.viewer) m_outer_grid->Remove(m_retired.viewer);
  m_retired = {};
}

}  // namespace folivex::Internal
