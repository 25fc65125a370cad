// Selecting and searching text.
#include "LumoraWinRT/View/Companions.h"
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "Platform/Xaml/Display.h"

namespace folivex::Internal {

using flx::PDF::PageSelection;

// --- Selecting

void PDFViewCtrlImpl::SelectAll() {
  // The zeros stand where SelectByPages gives its points and pages.
  CallEngine(
      [](ViewEngine& engine) { engine.SelectByPagePoints(true, flx::PDF::e_select_rect, 0, 0, 0, 0, 0, 0); });
}

bool PDFViewCtrlImpl::SelectByRect(double x1, double y1, double x2, double y2) {
  return CallEngine([&](ViewEngine& engine) {
    const double scale = m_context.scale;
    return engine.SelectByPoints(engine.GetTextSelectionMode(), x1 * scale, y1 * scale, x2 * scale,
                                 y2 * scale);
  });
}

bool PDFViewCtrlImpl::SelectTextRange(double x1, double y1, double x2, double y2, bool snap_start,
                                      bool snap_end) {
  return CallEngine([&](ViewEngine& engine) {
    const double scale = m_context.scale;
    // Follows the flow of the text whatever SetSelectionMode has set, while SelectByRect uses the
    // mode that is set.
    return engine.SelectByPoints(flx::PDF::e_select_flow, x1 * scale, y1 * scale, x2 * scale, y2 * scale,
                                 snap_start, snap_end);
  });
}

bool PDFViewCtrlImpl::SelectByPages(double x1, double y1, std::int32_t page1, double x2, double y2,
                                    std::int32_t page2) {
  return CallEngine([&](ViewEngine& engine) {
    // These are page coordinates, so the scale stays out. The engine takes both points first and
    // then both pages, unlike the parameters here.
    return engine.SelectByPagePoints(false, flx::PDF::e_select_flow, x1, y1, x2, y2, page1, page2);
  });
}

bool PDFViewCtrlImpl::SelectByHighlights(const Ref<PDF::Highlights>& highlights) {
  return CallEngine([&](ViewEngine& engine) {
    return FollowSelection([&] { return engine.SelectByHighlights(Use(highlights)); });
  });
}

bool PDFViewCtrlImpl::SelectBySelection(const Ref<PDF::PDFViewCtrlSelection>& selection) {
  return CallEngine([&](ViewEngine& engine) {
    return FollowSelection([&] { return engine.SetSelection(Use(selection)); });
  });
}

bool PDFViewCtrlImpl::FollowSelection(const std::function<bool()>& select) {
  const ViewEngine& engine = *m_context.engine;
  // Read before select runs, as showing the selection may change the zoom; FollowLayoutFrom
  // compares the two to decide whether to send OnScale.
  const double old_zoom = engine.GetZoom();
  // Without a selection the view and the requested page stay as they are.
  if (!select()) return false;
  m_requested_page = engine.GetCurrentPage();
  FollowLayoutFrom(old_zoom);
  return true;
}

void PDFViewCtrlImpl::ClearSelection() {
  CallEngine([](ViewEngine& engine) { engine.ClearSelection(); });
}

// Pages count from 1, so 0 or less means that nothing is selected.
bool PDFViewCtrlImpl::HasSelection() { return GetFirstSelectedPage() > 0; }

bool PDFViewCtrlImpl::HasSelectionOnPage(std::int32_t page) {
  return CallEngine([&](ViewEngine& engine) { return engine.HasSelection(page); });
}

std::int32_t PDFViewCtrlImpl::GetFirstSelectedPage() {
  return CallEngine([](ViewEngine& engine) { return engine.GetSelectionBeginPage(); });
}

std::int32_t PDFViewCtrlImpl::GetLastSelectedPage() {
  return CallEngine([](ViewEngine& engine) { return engine.GetSelectionEndPage(); });
}

Ref<PDF::PDFViewCtrlSelection> PDFViewCtrlImpl::GetSelection() { return GetPageSelection(-1); }

Ref<PDF::PDFViewCtrlSelection> PDFViewCtrlImpl::GetPageSelection(std::int32_t page) {
  return CallEngine([&](ViewEngine& engine) { return MakeSelection(engine.GetSelection(page)); });
}

void PDFViewCtrlImpl::CopySelectionToClipboard() {
  CallEngine([](ViewEngine& engine) {
    const int first = engine.GetSelectionBeginPage(), last = engine.GetSelectionEndPage();
    // The clipboard keeps what it has when nothing is selected.
    if (first < 1) return;
    // The range holds the codes 9 to 13: tab, line feed, vertical tab, form feed and carriage
    // return.
    const auto is_space = [](char16_t unit) { return unit == ' ' || (unit >= '\t' && unit <= '\r'); };
    std::u16string text;
    for (int page = first; page <= last; ++page) {
      std::u16string page_text = engine.GetSelection(page).text;
      // On a page a line ends with a carriage return too, which other programs here would show or double.
      std::erase(page_text, u'\r');
      // The texts of pages have no end of their own.
      if (!text.empty() && !page_text.empty() && !is_space(text.back())) text += '\n';
      // "one" and "two" become two lines, "one " and "two" become "one two", and a page without
      // text adds nothing, not even an empty line.
      text += page_text;
    }
    Xaml::SetClipboardText(WrapPageText(text));
  });
}

void PDFViewCtrlImpl::SetSelectionMode(std::int32_t mode) {
  CallEngine([&](ViewEngine& engine) {
    // The cast takes the number as it is, so callers have to pass a value of TextSelectionMode.
    engine.SetTextSelectionMode(static_cast<flx::PDF::TextSelectionMode>(mode));
  });
}

// --- Searching

Ref<IAsyncOperation<Ref<PDF::PDFViewCtrlSelection>>> PDFViewCtrlImpl::FindTextAsync(
    const String& pattern, bool match_case, bool match_whole_word, bool search_up, bool reg_exp) {
  return CallEngine([&](ViewEngine& engine) -> Ref<IAsyncOperation<Ref<PDF::PDFViewCtrlSelection>>> {
    // Null tells the caller that no search was started. There is one at a time: m_is_searching
    // stays set until Take gets the report.
    if (m_is_searching || m_is_suspended || !mp_binding) return nullptr;
    // Converted before a match is expected, so a pattern that throws here leaves nothing waiting
    // for a report.
    const flx::UString core_pattern = Use(pattern);
    // It completes also when the control has gone, since the engine reports every search.
    const std::shared_future<PageSelection> match = mp_inbox->ExpectMatch();
    // Comes after ExpectMatch, so even a report that arrives at once finds its future.
    engine.FindText(core_pattern, match_case, match_whole_word, search_up, reg_exp);
    // Set after FindText has returned; if that throws, later searches aren't blocked.
    m_is_searching = true;
    // The lambda holds its own copy of the future and not the control. A plain std::future
    // couldn't be copied, nor could get be called on a const one.
    return RunAsync([match] { return MakeSelection(match.get()); });
  });
}

void PDFViewCtrlImpl::Take(const EngineInbox::SearchReport& report) {
  // Cleared for every report, also one without a match or an outdated one, as FindTextAsync would
  // otherwise go on returning null. It happens before the selection is shown, so a handler called
  // from there can start the next search.
  m_is_searching = false;
  if (report.found && !report.is_outdated)
    FollowSelection([&] { return m_context.engine->SetSelection(report.match); });
}

void PDFViewCtrlImpl::CancelFindText() {
  Call([&] {
    // m_is_searching isn't touched here. Until the report reaches Take, FindTextAsync still
    // returns null.
    if (m_context.engine) m_context.engine->CancelFindText();
  });
}

std::int32_t PDFViewCtrlImpl::GetFindTextProgress() {
  // The fraction is cut off, not rounded: 0.999 gives 99, so 100 appears only when the ratio has
  // reached 1.
  return static_cast<std::int32_t>(GetFindTextProgressRatio() * 100);
}

double PDFViewCtrlImpl::GetFindTextProgressRatio() {
  return Call([&] { return m_context.engine ? m_context.engine->GetFindTextProgress() : 0; });
}

}  // namespace folivex::Internal
