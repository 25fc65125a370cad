// How pages look.
#include <folivex/PDF/OCG/Group.h>

#include "LumoraWinRT/Content/ViewContext.h"
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "PDF/OCG/Context.h"

namespace folivex::Internal {

// --- Drawing

void PDFViewCtrlImpl::ChangeDrawing(const std::function<void(ViewEngine&)>& change) {
  // The pages keep their places, so a refresh is enough and the tree stays. If the change throws,
  // there is no refresh.
  CallEngine([&](ViewEngine& engine) {
    change(engine);
    // The engine has dropped its tiles.
    RefreshView();
  });
}

void PDFViewCtrlImpl::SetAntiAliasing(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetAntiAliasing(on); });
}

void PDFViewCtrlImpl::SetPathHinting(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetPathHinting(on); });
}

void PDFViewCtrlImpl::SetThinLineAdjustment(bool grid_fit, bool stroke_adjust) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetThinLineMode(grid_fit, stroke_adjust); });
}

void PDFViewCtrlImpl::SetGamma(double gamma) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetGamma(gamma); });
}

void PDFViewCtrlImpl::SetOverprint(std::int32_t mode) {
  ChangeDrawing([&](ViewEngine& engine) {
    // Other values leave the engine's mode as it is and are not reported to the caller.
    if (mode >= 0 && mode <= 2)
      engine.SetOverprint(static_cast<flx::PDF::RasterizerBase::OverprintMode>(mode));
  });
}

void PDFViewCtrlImpl::SetImageSmoothing(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetImageSmoothing(on); });
}

void PDFViewCtrlImpl::SetCaching(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetCaching(on); });
}

void PDFViewCtrlImpl::SetDrawAnnotations(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetDrawAnnotations(on); });
}

void PDFViewCtrlImpl::SetHighlightFields(bool on) {
  ChangeDrawing([&](ViewEngine& engine) { engine.SetHighlightFields(on); });
}

void PDFViewCtrlImpl::SetTileMemoryBudget(std::uint64_t megabytes) {
  constexpr double megabyte = 1 << 20;
  // The engine takes bytes as a double: 256 megabytes become 268435456. The product is formed in
  // floating point, so a huge number can't wrap around.
  CallEngine([&](ViewEngine& engine) { engine.SetMemoryBudget(static_cast<double>(megabytes) * megabyte); });
}

// --- Layers

void PDFViewCtrlImpl::SetOCGContext(const Ref<PDF::OCG::Context>& context) {
  ChangeDrawing([&](ViewEngine& engine) {
    // Null is allowed and takes the engine's layers away.
    const flx::PDF::OCG::Context* const core_context = context ? &Use(context) : nullptr;
    const LifetimePtr owner = context ? HolderBase::Of(*context).GetLifetime() : LifetimePtr();
    // Two objects belong to the same document when their lifetimes have the same root, which is
    // compared by address. Without an open document each context but null is refused. The check
    // comes before the first change, so a refused context leaves the old layers in use.
    if (context && (!mp_binding || &owner->GetRoot() != &mp_binding->GetLifetime()->GetRoot()))
      throw Exception(E_INVALIDARG, "The layers belong to another document");
    // Cuts off the objects that GetOCGContext has handed out: their weak pointers find nothing
    // from now on, and they answer null instead of reaching for the layers that are being
    // replaced.
    mp_layers_link.reset();
    engine.SetOCGContext(core_context);
  });
}

Ref<PDF::OCG::Context> PDFViewCtrlImpl::GetOCGContext() {
  return CallEngine([&](ViewEngine& engine) -> Ref<PDF::OCG::Context> {
    if (!mp_binding || !engine.GetOCGContext()) return nullptr;
    // Made on the first request and shared by the later ones, so that a single reset ends them
    // all.
    if (!mp_layers_link) mp_layers_link = std::make_shared<ViewEngine*>(&engine);
    return Guard(mp_binding->GetDoc(), [&] {
      // The app's object holds neither the engine nor its layers. It looks them up through the
      // link at each use, and so may outlive both.
      return MakeViewContext([weak = std::weak_ptr(mp_layers_link)] {
        const auto link = weak.lock();
        return link ? (*link)->GetOCGContext() : nullptr;
      });
    });
  });
}

// --- Around the pages

void PDFViewCtrlImpl::ChangeLayout(const std::function<void(ViewEngine&)>& change) {
  // For settings that may move or resize pages. The engine is changed first, since the content is
  // built from its new layout.
  CallEngine([&](ViewEngine& engine) {
    change(engine);
    RebuildContent();
  });
}

void PDFViewCtrlImpl::SetPageBorderVisibility(bool visible) {
  ChangeLayout([&](ViewEngine& engine) { engine.SetDrawPageBorders(visible); });
}

void PDFViewCtrlImpl::SetPageBackdropMode(bool on) {
  ChangeLayout([&](ViewEngine& engine) { engine.SetPageTransparency(on); });
}

void PDFViewCtrlImpl::SetPageColor(const Color& color) {
  ChangeLayout([&](ViewEngine& engine) {
    // The engine gets no alpha. The whole colour is kept in m_page_color, which has to be set
    // before the background under the tiles is updated.
    engine.SetDefaultPageColor(color.r, color.g, color.b);
    m_page_color = color;
    UpdatePageBackground();
  });
}

void PDFViewCtrlImpl::SetBackgroundColor(const Color& color) {
  // The background belongs to the tree alone, so this works without an engine too, as long as the
  // control isn't closed.
  Call([&] { m_tree.GetRoot()->SetBackground(Xaml::SolidColorBrush::New(color)); });
}

void PDFViewCtrlImpl::SetHorizontalAlign(std::int32_t alignment) {
  ChangeLayout([&](ViewEngine& engine) { engine.SetHorizontalAlign(alignment); });
}

void PDFViewCtrlImpl::SetVerticalAlign(std::int32_t alignment) {
  ChangeLayout([&](ViewEngine& engine) { engine.SetVerticalAlign(alignment); });
}

void PDFViewCtrlImpl::SetPageSpacing(std::int32_t column_gap, std::int32_t row_gap,
                                     std::int32_t horizontal_margin, std::int32_t vertical_margin) {
  ChangeLayout([&](ViewEngine& engine) {
    // The app gives the distances in units of the view, but the engine lays out in pixels.
    engine.SetPageSpacing(m_context.ToPixels(column_gap), m_context.ToPixels(row_gap),
                          m_context.ToPixels(horizontal_margin), m_context.ToPixels(vertical_margin));
  });
}

void PDFViewCtrlImpl::SetRightToLeftLanguage(bool right_to_left) {
  CallEngine([&](ViewEngine& engine) {
    // The flip items and the engine each have their own direction. Both must be changed before
    // FollowLayout brings the view in line with them.
    m_items.SetRightToLeft(right_to_left);
    engine.SetRightToLeftLanguage(right_to_left);
    FollowLayout();
  });
}

bool PDFViewCtrlImpl::GetRightToLeftLanguage() {
  // Answered by the items, so no engine is needed.
  return Call([&] { return m_items.IsRightToLeft(); });
}

// --- Scrolling

void PDFViewCtrlImpl::SetScrollBarMode(Xaml::ScrollBarVisibility mode) {
  CallEngine([&](ViewEngine&) {
    // The mode is handed to the scroll bar host in any case. Only outside of continuous mode does
    // the current viewer get it for its own bars as well.
    m_scroll_bars.SetMode(mode);
    const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
    if (m_context.IsContinuous() || !viewer) return;
    viewer->SetHorizontalScrollBarVisibility(mode);
    viewer->SetVerticalScrollBarVisibility(mode);
  });
}

void PDFViewCtrlImpl::SetScrollViewerIsTabStop(bool is_tab_stop) {
  Call([&] {
    // Kept even when there is no viewer at the moment to take it.
    m_is_tab_stop = is_tab_stop;
    if (const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer)
      viewer->SetIsTabStop(is_tab_stop);
  });
}

}  // namespace folivex::Internal
