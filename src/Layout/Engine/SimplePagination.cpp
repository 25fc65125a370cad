/*
 * Lays out the body of a flow document page by page and streams the pages to a content handler.
 * The constructor makes a working copy of the first section; each PaginateNextPage then fills one
 * page from m_body and puts in its place whatever the result names as next, until m_body is null.
 * When the body shows the total page count, a complete silent run comes first to learn it. A
 * failure is kept and thrown again by later calls, so layout never goes on from a half-changed
 * state.
 */
#include "Layout/Engine/SimplePagination.h"

#include <algorithm>

#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleTextRun.h"
#include "Layout/Stream/PromiseSink.h"

namespace flx::Layout {

namespace {

// Whether the test holds for any element of the chain or anything inside. Headers and footers count.
template <class Test>
bool HasAny(const iConstElement* element, const Test& test) {
  // The loop takes the siblings and the recursion what is inside them; the first match ends both.
  for (; element; element = element->ConstNext()) {
    if (test(*element)) return true;
    const auto* const node = dynamic_cast<const iContentNode*>(element);
    if (node && HasAny(node->Children(), test)) return true;
    const auto* const section = element->As<DocumentSection>();
    // For anything but a section the pointer is null, which ends this loop before its first round.
    for (std::uint32_t role = eFirstPage; section && role <= eOddPages; ++role) {
      if (HasAny(section->GetHeader(role), test) || HasAny(section->GetFooter(role), test)) return true;
    }
  }
  return false;
}

bool HasFloatingBox(const iConstElement* element) {
  return HasAny(element, [](const iConstElement& el) { return el.GetType() == eFloatingBox; });
}

// Decides whether the extra run of CountPages is needed.
bool ShowsTotalPageCount(const iConstElement* element) {
  return HasAny(element, [](const iConstElement& el) {
    const auto* const run = el.As<SimpleDynamicTextRun>();
    return run && run->GetContentType() == DynamicContentType::TotalNumPages;
  });
}

// A page of the stream, which ends in any case.
class PageEnder {
public:
  PageEnder(PromiseStream& stream, Point size) : m_stream(stream) { m_stream.BeginPage(size.x, size.y); }
  PageEnder(const PageEnder&) = delete;
  PageEnder& operator=(const PageEnder&) = delete;
  ~PageEnder() {
    if (m_has_ended) return;
    try {
      m_stream.EndPage();
    } catch (...) {
      // The page ends because something else failed, and that is the failure to tell.
    }
  }

  void End() {
    // Set before the call, so that the destructor doesn't end the page a second time when EndPage
    // throws.
    m_has_ended = true;
    m_stream.EndPage();
  }

private:
  PromiseStream& m_stream;
  bool m_has_ended = false;
};

}  // namespace

// The count has to be known before the first page is laid out, so it is worked out while
// delegating. Documents that don't show it are spared the second layout and get 0.
SimplePagination::SimplePagination(const SimpleFlowDocument& document,
                                   const PaginationDescription& description, iContentHandler& handler,
                                   RunInfo& run_info)
    : SimplePagination(document, description, handler, run_info,
                       ShowsTotalPageCount(document.GetBody().Children())
                           ? CountPages(document, description, run_info)
                           : 0) {}

SimplePagination::SimplePagination(const SimpleFlowDocument& document,
                                   const PaginationDescription& description, iContentHandler& handler,
                                   RunInfo& run_info, std::uint32_t total_page_count)
    : m_run_info(run_info),
      m_core(std::make_unique<PaginationContextCore>(&document, &description, handler, run_info)) {
  const iContentElement* const sections = document.GetBody().Children();
  // The core gets these settings before the first section is cloned, because the clone is made
  // with a context on this core.
  m_core->SetTotalPageCount(total_page_count);
  m_core->SetCompatible(document.IsCompatible());
  m_core->SetHasFloats(HasFloatingBox(sections));
  m_core->GetStream().BeginDoc();
  iMutableElement* const first = sections->AsMutable(nullptr, PaginationCtx(*m_core));
  FLX_LAYOUT_CHECK(first);
  m_body = first->As<iPageSection>();
  // All is ready for the first page.
  m_core->GetStream().EndDoc();
}

SimplePagination::~SimplePagination() = default;

std::uint32_t SimplePagination::CountPages(const SimpleFlowDocument& document,
                                           const PaginationDescription& description,
                                           const RunInfo& run_info) {
  RunInfo quiet_run(&run_info);
  // The private constructor with a count of 0 is used on purpose: the public one would call
  // CountPages again, without end. Fields with the total therefore see 0 during this run.
  SimplePagination pagination(document, description, NullContentStream::Shared(), quiet_run, 0);
  // Ends on cancellation too, and then the count covers only the pages done so far.
  while (pagination.PaginateNextPage()) {
  }
  return pagination.GetPageCount();
}

bool SimplePagination::PaginateNextPage() {
  if (mp_failure) std::rethrow_exception(mp_failure);
  if (IsFinished() || m_run_info.IsCancelled()) return false;
  const TimedWork work(m_run_info.GetTimeStats(), TimeCategory::LayoutGeneral);
  try {
    LayoutPage();
  } catch (const PaginationCancelled&) {
    // Cancellation isn't kept as a failure. m_body stays set, so IsFinished stays false.
    return false;
  } catch (...) {
    mp_failure = std::current_exception();
    throw;
  }
  return true;
}

void SimplePagination::LayoutPage() {
  // Read before the page is filled, since FillPage moves m_body on to another section or to null.
  const Point size = m_body->GetPageSize();
  PaginationCtx context(*m_core);
  context.room.extents = {0, 0, size.x, size.y};
  context.SetFlags(eForceFirst);

  PageEnder page_ender(m_core->GetStream(), size);
  // Checked while the page is still open: if this throws, the destructor of page_ender closes the
  // page.
  CheckProgress(FillPage(context));
  page_ender.End();

  // Sections compare their own page number with this one in FillPage, so it goes up only when the
  // page is complete.
  m_core->SetActualPageNum(m_core->GetActualPageNum() + 1);
  m_core->ForgetGlyphs();
  m_core->GetPools().CollectGarbage(m_body);
  // Without an expected number, 0, no progress is told. With 20 expected pages, each one adds
  // 0.05.
  if (const std::uint32_t expected = m_core->GetDescription()->GetExpectedNumPages()) {
    m_run_info.AdvanceProgress(1.0 / expected);
  }
}

// Returns how much it took from the document.
std::uint64_t SimplePagination::FillPage(PaginationCtx& context) {
  const std::uint32_t actual_page_num = m_core->GetActualPageNum();
  FLX_CHECK_WITH_TEXT(LayoutAssertException, actual_page_num <= m_body->ActualPageNum(),
                      "(page_ender.m_actual_page_num <= m_body->ActualPageNum())",
                      "page_ender.m_actual_page_num <= m_body->ActualPageNum()");
  // A page that stays empty before a section, as the section asks for, is progress too.
  if (m_body->ActualPageNum() > actual_page_num) return 1;
  std::uint64_t taken = 0;
  // Several sections can share a page. The loop ends when the next one starts on a later page or
  // nothing is left.
  while (m_body && m_body->ActualPageNum() == actual_page_num) {
    m_core->SetDisplayedPageNum(m_body->DisplayPageNum());
    ResultBox result(m_core->GetStream());
    result.OpenRootContent();
    m_body->PlaceContent(context, result);
    // Only the first section on the page is laid out with this flag.
    context.SetFlags(eForceFirst, false);
    result.Release();
    taken += result.GetTaken();
    GoOnAfter(result, context);
  }
  return taken;
}

void SimplePagination::GoOnAfter(ResultBox& result, const PaginationCtx& context) {
  iMutableElement* next = nullptr;
  // An overstack is the working copy of what is left over and goes first. A plain next element
  // still belongs to the document and has to be cloned.
  if (result.HasOverstackNext()) {
    next = result.TakeOverstackNext();
  } else if (result.Next()) {
    next = result.Next()->AsMutable(result.Prev(), context);
  }
  m_body = next ? next->As<iPageSection>() : nullptr;
  // Null is fine at the end of the document, but a next element that isn't a page section is an
  // error.
  FLX_LAYOUT_CHECK(m_body || !next);
  iMutableElement::DetachFromPrev(m_body);
}

void SimplePagination::CheckProgress(std::uint64_t taken) {
  constexpr std::uint32_t most_starved_pages = 4;
  // Counts pages in a row that took nothing; one that took something, or the last page, sets it
  // back to 0. Three such pages pass with 1, 2 and 3, and the fourth throws.
  const std::uint32_t starved = taken > 0 || !m_body ? 0 : m_core->GetStarvedPages() + 1;
  FLX_CHECK_AS(LayoutException, starved < most_starved_pages,
               "Pagination has produced too many pages, something is likely wrong");
  m_core->SetStarvedPages(starved);
}

}  // namespace flx::Layout
