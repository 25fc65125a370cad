#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {

// Called after a page was inserted or removed: all others keep their labels. A page that comes back has the
// one that it had. Labels that only count pages go on with that.
void AddToPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, SDF::Obj& page);
void RemoveFromPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, SDF::Obj& page);

}  // namespace flx::PDF
