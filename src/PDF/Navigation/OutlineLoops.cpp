/*
 * Finds the /First and /Next links that lead to an outline item already reached, so that a walk
 * that skips them comes to an end. CheckOutlineLoops builds a new set of such links and puts it in
 * place under the mutex; the two queries take the current set and search it without holding the
 * lock. Before the first check, or when no loops were found, there is no set and no link is
 * ignored.
 */
#include "PDF/Navigation/OutlineLoops.h"

#include <vector>

#include "PDF/Navigation/Bookmark.h"
#include "SDF/CacheIdentifier.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF {

using SDF::Obj;

OutlineLoops::OutlineLoops(SDF::DocImpl& doc) : m_doc(doc) {}
// Defined here because the header only declares SkipPagesCacheIdentifier, and unique_ptr needs the
// full type to delete it.
OutlineLoops::~OutlineLoops() = default;

std::shared_ptr<const OutlineLoops::IgnoredLinks> OutlineLoops::GetIgnoredLinks() const {
  const std::lock_guard lock(m_mutex);
  return mp_ignored;
}

bool OutlineLoops::IsFirstIgnored(const Obj& item) const {
  const auto ignored = GetIgnoredLinks();
  return ignored && ignored->first.contains(item.GetDirect());
}

bool OutlineLoops::IsNextIgnored(const Obj& item) const {
  const auto ignored = GetIgnoredLinks();
  return ignored && ignored->next.contains(item.GetDirect());
}

void OutlineLoops::CheckOutlineLoops(Obj& outlines, Obj& first_item) {
  const std::lock_guard lock(m_mutex);
  // The identifier itself would ask for the document's lock, which comes before this mutex.
  if (mp_identifier && mp_outlines == &outlines && !m_doc.GetCacheInvalidator().IsInvalidated(*mp_identifier))
    return;
  mp_outlines = &outlines;
  mp_identifier.reset();
  // A direct outlines object gets no identifier, so it is walked again at every call.
  if (outlines.IsIndirect()) mp_identifier = std::make_unique<SDF::SkipPagesCacheIdentifier>(&outlines);

  // An item to look at, the one whose /Next led to it, and the one above.
  struct Step {
    const Obj* item;
    const Obj* previous;
    const Obj* parent;
  };
  IgnoredLinks ignored;
  std::unordered_set<const Obj*> seen;
  std::vector<Step> steps = {{&first_item, nullptr, &first_item}};
  while (!steps.empty()) {
    const auto [item, previous, parent] = steps.back();
    steps.pop_back();
    if (!IMPL_FLX_BookmarkIsValid(item)) continue;
    if (seen.insert(item->GetDirect()).second) {
      // Pushed first and so popped last: children are walked before later siblings. With A /First
      // B and B /Next A, the second visit to A comes from B, so B goes into `next`.
      steps.push_back({item->FindObj(SDF::e_Next), item, parent});
      steps.push_back({item->FindObj(SDF::e_First), nullptr, item});
    } else if (previous) {
      ignored.next.insert(previous->GetDirect());
    } else {
      ignored.first.insert(parent->GetDirect());
    }
  }
  const bool has_loops = !ignored.first.empty() || !ignored.next.empty();
  if (has_loops && m_doc.GetPDFALevel() != 0) m_doc.GetPDFAErrors().AddError(PDFA::e_corrupt_document);
  mp_ignored = has_loops ? std::make_shared<const IgnoredLinks>(std::move(ignored)) : nullptr;
}

}  // namespace flx::PDF

// The result holds a plain reference to this document and must not be used after it is gone.
std::shared_ptr<flx::PDF::OutlineLoops> flx::SDF::DocImpl::MakeOutlineLoops() {
  return std::make_shared<PDF::OutlineLoops>(*this);
}
