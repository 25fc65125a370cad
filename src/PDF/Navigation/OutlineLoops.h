#pragma once
#include <memory>
#include <mutex>
#include <unordered_set>

namespace flx::SDF {
class DocImpl;
class Obj;
class SkipPagesCacheIdentifier;
}  // namespace flx::SDF

namespace flx::PDF {

// Where a walk through a document's outline must stop, because the links of damaged files lead back to items
// that it has seen. Readers share it.
class OutlineLoops {
public:
  explicit OutlineLoops(SDF::DocImpl& doc);
  ~OutlineLoops();

  // Looks for loops from the first item on, unless the outline hasn't changed since the last time.
  void CheckOutlineLoops(SDF::Obj& outlines, SDF::Obj& first_item);
  bool IsFirstIgnored(const SDF::Obj& item) const;
  bool IsNextIgnored(const SDF::Obj& item) const;

private:
  // Both by the direct objects.
  struct IgnoredLinks {
    std::unordered_set<const SDF::Obj*> first, next;
  };
  std::shared_ptr<const IgnoredLinks> GetIgnoredLinks() const;

  SDF::DocImpl& m_doc;
  mutable std::mutex m_mutex;
  std::shared_ptr<const IgnoredLinks> mp_ignored;
  const SDF::Obj* mp_outlines = nullptr;
  std::unique_ptr<SDF::SkipPagesCacheIdentifier> mp_identifier;
};

}  // namespace flx::PDF
