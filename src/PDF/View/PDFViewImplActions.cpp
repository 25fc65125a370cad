// What links and bookmarks ask of a view.
#include <algorithm>
#include <array>
#include <string>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/PDFViewImpl.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Point;

// A destination, read out of the document.
struct PDFViewImpl::Jump {
  // None when it is damaged, or leads to no page.
  static std::optional<Jump> Read(const Action& action);

  int page = 0;
  Destination::FitType fit = Destination::e_Fit;
  std::array<std::optional<double>, 4> parameters = {};
  // Of the types that fit the page's content.
  Rect content = {};
};

namespace {

// Up to here, and above all as 0, a destination's zoom stands for the view's own.
constexpr double s_least_zoom = 0.001;

DocLock LockToRead(const Action& action) { return {action.GetSDFObj()->GetDoc(), false}; }

Action::Type ReadType(const Action& action) {
  const DocLock lock = LockToRead(action);
  try {
    return action.GetType();
  } catch (const Common::Exception&) {
    return Action::e_Unknown;
  }
}

UString ReadURI(const Action& action) {
  const DocLock lock = LockToRead(action);
  return SDF::GetText(action.GetSDFObj()->Get(SDF::e_URI).Value());
}

std::string ReadName(const Action& action) {
  const DocLock lock = LockToRead(action);
  const SDF::Obj* const name = action.GetSDFObj()->FindObj(SDF::e_N);
  return name && name->IsName() ? name->GetName() : "";
}

bool FitsContent(Destination::FitType fit) {
  return fit == Destination::e_FitB || fit == Destination::e_FitBH || fit == Destination::e_FitBV;
}

Rect GetContentBox(const Page& page) {
  const Rect box = IMPL_FLX_PageGetVisibleContentBox(page.GetSDFObj());
  return box.x2 - box.x1 < 1 || box.y2 - box.y1 < 1 ? page.GetBox(Page::e_media) : box;
}

}  // namespace

std::optional<PDFViewImpl::Jump> PDFViewImpl::Jump::Read(const Action& action) {
  const DocLock lock = LockToRead(action);
  try {
    const Destination dest = action.GetDest();
    const Page page(dest.IsValid() ? dest.GetPage() : nullptr);
    if (!page.IsValid() || page.GetIndex() < 1) return std::nullopt;
    Jump jump{page.GetIndex(), dest.GetFitType()};
    const SDF::Obj& array = *dest.GetExplicitDestObj();
    for (std::size_t i = 0; i < jump.parameters.size() && i + 2 < array.Size(); ++i) {
      if (array.GetAt(i + 2)->IsNumber()) jump.parameters[i] = array.GetAt(i + 2)->GetNumber();
    }
    if (FitsContent(jump.fit)) jump.content = GetContentBox(page);
    return jump;
  } catch (const Common::Exception&) {
    return std::nullopt;
  }
}

// --- Actions

void PDFViewImpl::ExecuteAction(const Action& action) {
  const auto callback = m_callbacks.action;
  if ((callback && callback.data && callback.proc(action, callback.data)) || !action.IsValid()) return;
  switch (ReadType(action)) {
    case Action::e_GoTo:
      if (const auto jump = Jump::Read(action); jump && m_viewport.HasPage(jump->page)) GoTo(*jump);
      break;
    case Action::e_URI:
      LaunchDefaultBrowser(ReadURI(action));
      break;
    case Action::e_Named:
      GoToNamedPage(ReadName(action));
      break;
    case Action::e_SubmitForm:
      action.Execute();
      break;
    case Action::e_Hide:
    case Action::e_ResetForm:
    case Action::e_ImportData:
    case Action::e_SetOCGState:
      ExecuteChange(action);
      break;
    default:
      break;
  }
}

void PDFViewImpl::LaunchDefaultBrowser(const UString&) {
  FLX_CHECK(false, "Unable to launch local browser.");
}

void PDFViewImpl::GoToNamedPage(std::string_view name) {
  if (name == "PrevPage") GotoPreviousPage();
  if (name == "NextPage") GotoNextPage();
  if (name == "FirstPage") GotoFirstPage();
  if (name == "LastPage") GotoLastPage();
}

void PDFViewImpl::ExecuteChange(const Action& action) {
  try {
    const DocLock lock = LockDoc();
    action.Execute(GetOCGContext());
  } catch (...) {
    // Locking may have cut a pass short.
    Update(true);
    throw;
  }
  Update(true);
}

// --- Destinations

void PDFViewImpl::GoTo(const Jump& jump) {
  const auto& [p0, p1, p2, p3] = jump.parameters;
  if (jump.fit == Destination::e_FitB) {
    ShowRect(jump.page, jump.content);
  } else if (jump.fit != Destination::e_FitR) {
    // The zoom moves the view, so this comes first.
    const Point corner = FindCorner(jump);
    ZoomFor(jump);
    ShowPagePoint(jump.page, corner.x, corner.y);
  } else if (p0 && p1 && p2 && p3) {
    ShowRect(jump.page, {*p0, *p1, *p2, *p3});
  } else {
    SetCurrentPage(jump.page);
  }
}

// The point for the view's top left corner, as ShowPagePoint takes it.
Point PDFViewImpl::FindCorner(const Jump& jump) const {
  const PagePlacement placement = m_viewport.GetPlacement(jump.page);
  const Point start = placement.GetShownCorner(FitsContent(jump.fit) ? jump.content : placement.box);
  // A coordinate that is left open stays as it is on the page that the reader leaves.
  const std::optional<PagePoint> shown = FindPagePoint(0, 0);
  const Point kept = shown ? shown->point : start;
  const std::optional<double> first = jump.parameters[0], second = jump.parameters[1];
  switch (jump.fit) {
    case Destination::e_XYZ:
      // Many programs write this for the top of the page.
      if (first == 0 && second == 0) return {};
      return placement.Clamp({first.value_or(kept.x), second.value_or(kept.y)});
    case Destination::e_FitH:
    case Destination::e_FitBH:
      return placement.Clamp({start.x, first.value_or(kept.y)});
    case Destination::e_FitV:
    case Destination::e_FitBV:
      return placement.Clamp({first.value_or(kept.x), start.y});
    default:
      return {};
  }
}

// Draws nothing, as the view isn't in its place yet.
void PDFViewImpl::ZoomFor(const Jump& jump) {
  const double zoom = jump.parameters[2].value_or(0);
  if (jump.fit == Destination::e_XYZ && !Common::DefinitelyLessThan(s_least_zoom, zoom)) return;
  DiscardPicture();
  // It is the current page that is fitted, and a tiled view that turned to it later would fit it anew.
  m_viewport.GoToPage(jump.page);
  if (jump.fit == Destination::e_XYZ) return m_viewport.ZoomAt({}, std::max(zoom, Viewport::s_min_zoom));
  if (jump.fit == Destination::e_Fit) return m_viewport.SetViewMode(e_fit_page);
  if (jump.fit == Destination::e_FitH) return m_viewport.SetViewMode(e_fit_width);
  if (jump.fit == Destination::e_FitV) return m_viewport.SetViewMode(e_fit_height);
  const Rect content = m_viewport.GetPlacement(jump.page).Turn(jump.content);
  m_viewport.SetViewMode(e_free_zoom);
  m_viewport.SetZoom(jump.fit == Destination::e_FitBH ? m_viewport.GetZoomToFit(content.x2 - content.x1, 1)
                                                      : m_viewport.GetZoomToFit(1, content.y2 - content.y1));
}

// --- Saved states

void PDFViewImpl::PushViewState() { m_saved_states.push_back({m_viewport, m_style.has_frames}); }

void PDFViewImpl::PopViewState(bool restore) {
  if (m_saved_states.empty()) return;
  if (restore) {
    DiscardPicture();
    const int width = GetViewWidth(), height = GetViewHeight();
    const bool right_to_left = m_viewport.IsRightToLeft();
    m_viewport = std::move(m_saved_states.back().viewport);
    m_style.has_frames = m_saved_states.back().has_frames;
    // These are the window's and the reader's, and no part of the state.
    m_viewport.SetRightToLeft(right_to_left);
    if (width != GetViewWidth() || height != GetViewHeight()) m_viewport.SetSize(width, height);
  }
  m_saved_states.pop_back();
}

}  // namespace flx::PDF
