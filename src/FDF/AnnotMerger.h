#pragma once
#include <vector>

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::FDF {

// Brings the /Annots of an FDF document onto the pages that their /Page counts, but for widgets. What the
// document knows already is updated, unless its own is newer, and each comment gets an appearance. Returns
// those for which there is no page. Data that can't be read throw before anything changes.
std::vector<SDF::Obj*> MergeAnnots(SDF::SDFDoc& doc, const SDF::Obj& annots);

}  // namespace flx::FDF
