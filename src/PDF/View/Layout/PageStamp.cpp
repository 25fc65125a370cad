/*
 * Ties the address of a page's object to a cache identifier, to tell later whether a page is the
 * same one and whether it has changed.
 */
#include "PDF/View/Layout/PageStamp.h"

#include "PDF/Pages/Page.h"
#include "SDF/CacheIdentifier.h"
#include "SDF/Obj.h"

namespace flx::PDF {

PageStamp::PageStamp(const Page& page) : mp_page(page.GetSDFObj()) {
  if (mp_page->IsIndirect()) mp_identifier = std::make_unique<SDF::ThumbCacheIdentifier>(page.GetSDFObj());
}

// Defined here because the unique_ptr needs the complete identifier type to destroy it.
PageStamp::PageStamp(PageStamp&&) noexcept = default;
PageStamp& PageStamp::operator=(PageStamp&&) noexcept = default;
PageStamp::~PageStamp() = default;

bool PageStamp::IsOf(const Page& page) const {
  // A new page may have the address of one that is gone.
  return page.GetSDFObj() == mp_page && (!mp_identifier || mp_identifier->GetRoot());
}

bool PageStamp::Matches(const Page& page) const {
  return IsOf(page) && !(mp_identifier && mp_identifier->IsInvalidated());
}

}  // namespace flx::PDF
