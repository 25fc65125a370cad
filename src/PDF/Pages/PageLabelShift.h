#pragma once

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class Page;

// Called before another page is inserted in front of this one, or before this one is removed: all others keep
// their labels.
void MakeRoomInPageLabels(SDF::SDFDoc& doc, const Page& page);
void RemoveFromPageLabels(SDF::SDFDoc& doc, const Page& page);

}  // namespace flx::PDF
