#pragma once
#include <cstddef>
#include <unordered_map>

#include "SDF/Obj.h"

namespace flx::PDF {

// The fonts or colour spaces that one reader has used. Making a handle from an object takes a lock that all
// threads share, and the document keeps only a few of the resources that nobody holds.
template <class Handle>
class HandleCache {
public:
  // Valid until the next call.
  const Handle& Get(SDF::Obj& obj) {
    // Only for its containers does a document empty the handles when the address becomes free.
    if (!obj.IsContainer() || !obj.GetDoc()) return m_uncached = Handle(&obj);
    if (m_handles.size() >= max_size) m_handles.clear();
    Handle& handle = m_handles[obj.GetDirect()];
    if (!handle) handle = Handle(&obj);
    return handle;
  }

private:
  static constexpr std::size_t max_size = 256;

  std::unordered_map<const SDF::Obj*, Handle> m_handles;
  Handle m_uncached;
};

}  // namespace flx::PDF
