#include "PDF/Linearization/PagePreparation.h"

#include <string_view>
#include <unordered_set>

#include "PDF/Page.h"
#include "PDF/PageIterator.h"
#include "PDF/PageTreeEdit.h"
#include "PDF/ParentChain.h"
#include "SDF/DocImpl.h"
#include "SDF/DocWriter.h"
#include "SDF/Ownership.h"
#include "SDF/Stream.h"

namespace flx::SDF::lindetail {

namespace {

constexpr StdName s_inheritable_keys[] = {e_Resources, e_MediaBox, e_CropBox, e_Rotate};

Indirect* GetPageObj(DocImpl& doc, Obj& page, std::uint32_t page_number) {
  if (Obj* const reference = GetReference(&page)) return static_cast<Indirect*>(reference);
  const PDF::PageIterator position(doc.GetRoot()->FindObj(e_Pages), page_number);
  if (position.GetPath().empty()) return nullptr;
  const auto& [kids_index, node] = position.GetPath().back();
  return static_cast<Indirect*>(
      MakeElementIndirect(*node->FindObj(e_Kids), static_cast<std::size_t>(kids_index)));
}

// Many files leave it out, and then a reader of the first page can't tell where the page ends.
void PutType(DocWriter& writer, Obj& node, std::string_view type) {
  const Obj* const present = node.FindObj(e_Type);
  if (present && present->IsName() && present->GetName() == type) return;
  writer.GetEdits().Remember(node, e_Type);
  node.PutName(e_Type, Name(type));
}

void PushDownAttributes(DocWriter& writer, Obj& page) {
  for (const StdName key : s_inheritable_keys) {
    if (page.FindObj(key)) continue;
    Obj* holder = nullptr;
    const bool is_inherited = PDF::FindInheritedAttributeHolder(&page, key, holder) != nullptr;
    if (!is_inherited && key != e_Resources && key != e_MediaBox) continue;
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
}

void StripAncestors(DocWriter& writer, const std::vector<Indirect*>& pages) {
  std::unordered_set<const Obj*> seen(pages.begin(), pages.end());
  for (Indirect* const page : pages) {
    PDF::ParentChain chain(page);
    for (chain.MoveUp(); chain.GetNode() && seen.insert(GetReference(chain.GetNode())).second;
         chain.MoveUp()) {
      PutType(writer, *chain.GetNode(), "Pages");
      for (const StdName key : s_inheritable_keys) writer.GetEdits().Erase(*chain.GetNode(), key);
    }
  }
}

}  // namespace

std::vector<Indirect*> GetPages(DocWriter& writer) {
  DocImpl& doc = writer.GetDoc();
  std::vector<Indirect*> pages;
  std::unordered_set<const Obj*> seen;
  for (std::uint32_t i = 0; i < writer.GetPages().size(); ++i) {
    Indirect* const page = GetPageObj(doc, *writer.GetPages()[i], i + 1);
    // Where the tree is damaged, readers see a blank page that isn't in the file.
    if (page && !doc.GetXRefTable().IsShared(page) && seen.insert(page).second) pages.push_back(page);
  }
  return pages;
}

void PreparePages(DocWriter& writer) {
  const std::vector<Indirect*> pages = GetPages(writer);
  if (pages.empty()) return;
  // Some files have it in the trailer itself.
  if (!writer.GetDoc().GetRoot()->IsIndirect()) {
    Obj& trailer = *writer.GetDoc().GetTrailer();
    MakeValueIndirect(trailer.IsStream() ? static_cast<Stream&>(trailer).GetDict() : trailer, e_Root);
  }
  for (Indirect* const page : pages) {
    PutType(writer, *page, "Page");
    PushDownAttributes(writer, *page);
  }
  StripAncestors(writer, pages);
}

}  // namespace flx::SDF::lindetail
