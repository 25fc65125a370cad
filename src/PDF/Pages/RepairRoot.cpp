#include "PDF/Pages/RepairRoot.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

// Whether a page can be reached from there, or else another tree may be better. A tree may also be empty on
// purpose. Saves ask for less, see SDF::LeadsToPages: no file would be worse than one with blank pages.
bool HasReachablePage(Obj* root) {
  const Obj* const kids = SDF::FindArray(root, SDF::e_Kids);
  if (kids && kids->Size() == 0) return true;
  bool has_page = false;
  SDF::SkipDamage([&] {
    for (PageIterator page(root, kids ? 1 : 0); page.GetPageNumber() != 0 && !has_page; ++page)
      has_page = !IsPlaceholder(*page->GetSDFObj());
  });
  return has_page || (root && IsPageLeaf(*root));
}

bool HasPages(const SDFDoc& doc) {
  if (!SDF::FindUnloaded(*doc.GetTrailer(), SDF::e_Root)) return false;
  // The catalog itself may need a password, or a part of a file that is still to come.
  return doc.GetImpl().IsLocked() || doc.GetImpl().GetDownload() ||
         HasReachablePage(SDF::FindDict(SDF::FindDict(doc.GetTrailer(), SDF::e_Root), SDF::e_Pages));
}

std::vector<Obj*> FindDicts(const SDFDoc& doc, const char* type) {
  std::vector<Obj*> found;
  const SDF::XRefTable& table = doc.GetImpl().GetXRefTable();
  for (std::uint32_t obj_num = 1; obj_num < table.Size(); ++obj_num) {
    // An unreadable object is none of them.
    SDF::SkipDamage([&] {
      Obj* const obj = table.FindInUse(obj_num);
      if (obj && obj->IsDict() && SDF::IsNamed(obj->FindObj(SDF::e_Type), type)) found.push_back(obj);
    });
  }
  return found;
}

// The root of the largest page tree that is left, or else a new one for the pages that are; null without any.
Obj* FindPageTree(SDFDoc& doc) {
  Obj* largest = nullptr;
  for (Obj* const node : FindDicts(doc, "Pages")) {
    const auto count = [](const Obj* tree) { return tree ? GetPageTreeCount(*tree).value_or(0) : 0; };
    if (!SDF::FindDict(node, SDF::e_Parent) && HasReachablePage(node) &&
        (!largest || count(node) > count(largest)))
      largest = node;
  }
  if (largest) return largest;
  std::vector<Obj*> pages = FindDicts(doc, "Page");
  // Lost pages still name their place in the tree. One that was removed doesn't.
  std::erase_if(pages, [](const Obj* page) { return !SDF::FindUnloaded(*page, SDF::e_Parent); });
  if (pages.empty()) return nullptr;
  Obj* const root = doc.CreateIndirectDict();
  root->PutName(SDF::e_Type, SDF::e_Pages);
  root->PutNumber(SDF::e_Count, static_cast<double>(pages.size()));
  Obj* const kids = root->PutArray(SDF::e_Kids);
  for (Obj* const page : pages) kids->PushBack(page);
  return root;
}

}  // namespace

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocRepairRoot(std::unique_ptr<SDFDoc> doc) {
  Obj* const trailer = doc->GetTrailer();
  if (!trailer || HasPages(*doc)) return doc;
  const std::vector<Obj*> catalogs = FindDicts(*doc, "Catalog");
  const auto sound = std::find_if(catalogs.begin(), catalogs.end(), [](const Obj* catalog) {
    return HasReachablePage(SDF::FindDict(catalog, SDF::e_Pages));
  });
  if (sound != catalogs.end()) {
    trailer->Put(SDF::e_Root, *sound);
    return doc;
  }
  Obj* const pages = FindPageTree(*doc);
  if (!pages) return doc;
  Obj* catalog = SDF::FindDict(trailer, SDF::e_Root);
  if (!catalog) {
    catalog = doc->CreateIndirectDict();
    catalog->PutName(SDF::e_Type, SDF::e_Catalog);
    trailer->Put(SDF::e_Root, catalog);
  }
  catalog->Put(SDF::e_Pages, pages);
  return doc;
}

}  // namespace flx::PDF
