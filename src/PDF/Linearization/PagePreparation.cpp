#include "PDF/Linearization/PagePreparation.h"

#include <string_view>
#include <unordered_set>

#include "PDF/Base/ParentChain.h"
#include "PDF/Linearization/ThumbVisitor.h"
#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageIterator.h"
#include "PDF/Pages/PageTreeEdit.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/Stream.h"
#include "SDF/Write/DocWriter.h"

namespace flx::SDF::lindetail {

namespace {

constexpr StdName s_inheritable_keys[] = {e_Resources, e_MediaBox, e_CropBox, e_Rotate};

// Where a page stands in the tree.
struct PagePlace {
  std::size_t page_index;
  Obj* node;
  std::size_t kids_index;
};

std::vector<PagePlace> FindPlaces(const DocImpl& doc, const std::vector<std::size_t>& page_indexes) {
  std::vector<PagePlace> places;
  PDF::PageIterator position(doc.GetRoot()->FindObj(e_Pages), 1);
  for (const std::size_t page_index : page_indexes) {
    while (position.GetPageNumber() != 0 && position.GetPageNumber() <= page_index) ++position;
    if (position.GetPageNumber() == 0 || position.GetPath().empty()) continue;
    const PDF::KidsIndexEntry& last = position.GetPath().back();
    places.push_back({page_index, last.node, static_cast<std::size_t>(last.kids_index)});
  }
  return places;
}

// The same page may occur again, and where the tree is damaged, readers see a blank page that isn't in the
// file. But the hints need an object for each.
void GiveEachPlaceAPage(DocWriter& writer) {
  std::vector<Obj*>& pages = writer.GetPages();
  const XRefTable& table = writer.GetDoc().GetXRefTable();
  std::unordered_set<const Obj*> seen;
  const auto is_repeated = [&](Obj* page) {
    return table.IsShared(static_cast<Indirect*>(page)) || !seen.insert(page).second;
  };
  std::vector<std::size_t> repeated;
  for (std::size_t i = 0; i < pages.size(); ++i)
    if (is_repeated(pages[i])) repeated.push_back(i);
  if (repeated.empty()) return;
  std::vector<PagePlace> places = FindPlaces(writer.GetDoc(), repeated);
  // Nodes inside their parents would move along with the lists that change.
  std::erase_if(places, [](const PagePlace& place) { return !GetReference(place.node); });
  std::unordered_set<const Obj*> changed_nodes;
  for (const PagePlace& place : places) {
    if (changed_nodes.insert(place.node).second) {
      writer.GetEdits().Remember(*place.node, e_Kids);
      place.node->PutClone(e_Kids, place.node->FindObj(e_Kids)->GetDirect());
    }
    Obj*& page = pages[place.page_index];
    page = writer.GetDoc().GetOwner().AddObj(page->GetDirect()->Clone());
    writer.GetEdits().RememberAdded(static_cast<Indirect&>(*page));
    if (!page->FindObj(e_Parent)) page->Put(e_Parent, GetReference(place.node));
    place.node->FindObj(e_Kids)->Replace(place.kids_index, page);
  }
  seen.clear();
  std::erase_if(pages, is_repeated);
}

// Many files leave it out, and then a reader of the first page can't tell where the page ends.
void PutType(DocWriter& writer, Obj& node, std::string_view type) {
  const Obj* const present = node.FindObj(e_Type);
  if (present && present->IsName() && present->GetName() == type) return;
  writer.GetEdits().Remember(node, e_Type);
  node.PutName(e_Type, Name(type));
}

void PushDownAttribute(DocWriter& writer, Obj& page, StdName key) {
  if (page.FindObj(key)) return;
  Obj* holder = nullptr;
  const bool is_inherited = PDF::FindInheritedAttributeHolder(&page, key, holder) != nullptr;
  if (!is_inherited && key != e_Resources && key != e_MediaBox) return;
  writer.GetEdits().Remember(page, key);
  if (is_inherited) {
    PDF::PutInheritedValue(page, key, *holder);
  } else if (key == e_MediaBox) {
    page.PutRect(key, 0, 0, 612, 792);
  } else {
    Obj* const resources = writer.GetDoc().GetOwner().CreateIndirectDict();
    writer.GetEdits().RememberAdded(static_cast<Indirect&>(*resources));
    page.Put(key, resources);
  }
}

void StripAncestors(DocWriter& writer, Obj& page, std::unordered_set<const Obj*>& seen) {
  PDF::ParentChain chain(&page);
  for (chain.MoveUp(); chain.GetNode() && seen.insert(GetReference(chain.GetNode())).second; chain.MoveUp()) {
    PutType(writer, *chain.GetNode(), "Pages");
    for (const StdName key : s_inheritable_keys) writer.GetEdits().Erase(*chain.GetNode(), key);
  }
}

void PrepareThumbnail(DocWriter& writer, const Obj& page) {
  Obj* const thumbnail = page.FindObj(e_Thumb);
  if (thumbnail && thumbnail->IsStream()) ThumbVisitor(*thumbnail, writer.GetEdits()).Visit();
}

// Some files have a page in place of the tree.
void MakeTree(DocWriter& writer, Obj& page) {
  Obj& catalog = *writer.GetDoc().GetRoot();
  if (catalog.FindObj(e_Pages) != &page) return;
  Obj* const root = writer.GetDoc().GetOwner().CreateIndirectDict();
  writer.GetEdits().RememberAdded(static_cast<Indirect&>(*root));
  root->PutName(e_Type, e_Pages);
  root->PutNumber(e_Count, 1);
  root->PutArray(e_Kids)->PushBack(&page);
  writer.GetEdits().Remember(catalog, e_Pages);
  catalog.Put(e_Pages, root);
  writer.GetEdits().Remember(page, e_Parent);
  page.Put(e_Parent, root);
}

}  // namespace

void PreparePages(DocWriter& writer) {
  std::vector<Obj*>& pages = writer.GetPages();
  if (pages.empty()) return;
  // Some files have it in the trailer itself.
  if (!writer.GetDoc().GetRoot()->IsIndirect()) {
    Obj& trailer = *writer.GetDoc().GetTrailer();
    MakeValueIndirect(trailer.IsStream() ? static_cast<Stream&>(trailer).GetDict() : trailer, e_Root);
  }
  // Some files have a page in place of the tree, and inside the catalog.
  if (!GetReference(pages[0])) pages[0] = MakeValueIndirect(*writer.GetDoc().GetRoot(), e_Pages);
  GiveEachPlaceAPage(writer);
  // What can't be read stays as it is: it will be null in the file.
  for (Obj* const page : pages) {
    SkipDamage([&] { PutType(writer, *page, "Page"); });
    for (const StdName key : s_inheritable_keys) SkipDamage([&] { PushDownAttribute(writer, *page, key); });
    SkipDamage([&] { PrepareThumbnail(writer, *page); });
  }
  std::unordered_set<const Obj*> seen(pages.begin(), pages.end());
  for (Obj* const page : pages) SkipDamage([&] { StripAncestors(writer, *page, seen); });
  if (!pages.empty()) MakeTree(writer, *pages[0]);
}

}  // namespace flx::SDF::lindetail
