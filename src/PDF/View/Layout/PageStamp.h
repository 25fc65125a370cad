#pragma once
#include <memory>

namespace flx::SDF {
class Obj;
class ThumbCacheIdentifier;
}  // namespace flx::SDF

namespace flx::PDF {
class Page;

// Tells whether what was read off a page still holds. Annotations don't count. Callers hold the document's
// lock, and the stamp goes before the document does.
class PageStamp {
public:
  // The page must be valid.
  explicit PageStamp(const Page& page);
  PageStamp(PageStamp&&) noexcept;
  PageStamp& operator=(PageStamp&&) noexcept;
  ~PageStamp();

  // Whether it is that page, changed or not.
  bool IsOf(const Page& page) const;
  // And unchanged. This may read all that the page refers to.
  bool Matches(const Page& page) const;

private:
  const SDF::Obj* mp_page;
  // Null for a page that is no object of its own: its changes go unnoticed.
  std::unique_ptr<SDF::ThumbCacheIdentifier> mp_identifier;
};

}  // namespace flx::PDF
