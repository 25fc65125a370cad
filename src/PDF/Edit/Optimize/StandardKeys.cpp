/*
 * Reduces a catalog, page or form dictionary to a fixed list of keys. StripUnlistedKeys picks the
 * list by kind and erases every entry whose key isn't in it, so a key that must survive has to be
 * added to its list.
 */
#include "PDF/Edit/Optimize/StandardKeys.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "SDF/DocImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF::optimizer {

namespace {

// clang-format off
constexpr std::string_view s_catalog_keys[] = {
    "Type", "Version", "Extensions", "Pages", "PageLabels", "Names", "Dests", "ViewerPreferences",
    "PageLayout", "PageMode", "Outlines", "Threads", "OpenAction", "AA", "URI", "AcroForm", "Metadata",
    "StructTreeRoot", "MarkInfo", "Lang", "SpiderInfo", "OutputIntents", "OCProperties", "Perms", "Legal",
    "Requirements", "Collection", "NeedsRendering", "AF", "DSS", "DPartRoot", SDF::DocImpl::s_private_key};
// Thumbnails (Thumb), beads (B) and PieceInfo are standard page keys too, but are left out here
// and so get dropped.
constexpr std::string_view s_page_keys[] = {
    "Type", "Parent", "LastModified", "Resources", "MediaBox", "CropBox", "BleedBox", "TrimBox", "ArtBox",
    "BoxColorInfo", "Contents", "Rotate", "Group", "Dur", "Trans", "Annots", "AA", "Metadata",
    "StructParents", "ID", "PZ", "SeparationInfo", "Tabs", "TemplateInstantiated", "PresSteps", "UserUnit",
    "VP", "AF", "OutputIntents", "DPart"};
// A form is a stream, so the keys that describe its data must stay, or it could no longer be
// decoded.
constexpr std::string_view s_form_keys[] = {
    "Length", "Filter", "DecodeParms", "F", "FFilter", "FDecodeParms", "DL", "Type", "Subtype", "FormType",
    "BBox", "Matrix", "Resources", "Group", "Ref", "Metadata", "LastModified", "StructParent",
    "StructParents", "OPI", "OC", "Name", "AF", "Measure", "PtData"};
// clang-format on

std::span<const std::string_view> GetKeys(KeyList list) {
  // The span points into constant arrays that outlive each caller.
  if (list == KeyList::catalog) return s_catalog_keys;
  if (list == KeyList::page) return s_page_keys;
  return s_form_keys;
}

}  // namespace

void StripUnlistedKeys(KeyList list, SDF::Obj& dict) {
  const std::span<const std::string_view> keys = GetKeys(list);
  for (SDF::DictIterator next = dict.DictBegin(); next != dict.DictEnd();) {
    const SDF::DictIterator entry = next;
    // Moves on before the entry is erased, since the loop can't continue from an erased one.
    ++next;
    if (std::find(keys.begin(), keys.end(), entry.Key().GetName()) == keys.end()) dict.Erase(entry);
  }
}

}  // namespace flx::PDF::optimizer
