/*
 * Fills a document with blank pages and exchanges them for the real ones as these arrive.
 * InitPlaceholderPages either appends blanks to an empty document or swaps a substitute catalog
 * and page tree into one that is read from a file. OnPageDownloaded then settles one page at a
 * time, and OnDownloadComplete swaps back what is left and frees the helper objects. In between,
 * m_pending holds the pages still awaited and m_own_objs what must be freed.
 */
#include "PDF/Download/PlaceholderPages.h"

#include <cmath>
#include <set>

#include "Common/ScopeExit.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::Download {

using SDF::Indirect;
using SDF::Obj;

namespace {

// Objects that are made or freed meanwhile leave no trace in the list of free object numbers.
auto SetFreeListAside(SDF::DocImpl& doc) {
  Indirect* const head = doc.GetObj(0);
  const std::uint64_t first_free = head->GetOffset();
  head->SetOffset(0);
  return Common::ScopeExit([head, first_free, was_modified = head->IsModified()] {
    head->SetOffset(first_free);
    head->SetModified(was_modified);
  });
}

bool IsPage(const Obj& obj) { return obj.IsDict() && SDF::IsNamed(obj.FindObj(SDF::e_Type), "Page"); }

// Compares width and height only: [0 0 612 792] and [10 10 622 802] have the same size.
bool HasSameSize(const Rect& a, const Rect& b) {
  return std::abs((a.x2 - a.x1) - (b.x2 - b.x1)) <= 0.0001 &&
         std::abs((a.y2 - a.y1) - (b.y2 - b.y1)) <= 0.0001;
}

void PutRotation(Obj& page, Page::Rotate rotation) {
  page.PutNumber(SDF::e_Rotate, 90.0 * static_cast<int>(rotation));
}

void CopyEntry(const Obj& from, Obj& to, const SDF::Name& key) {
  if (const Obj* const value = SDF::FindUnloaded(from, key)) to.PutClone(key, value);
}

}  // namespace

PlaceholderPages::PlaceholderPages(SDF::SDFDoc& doc, LinearHandler& handler)
    : m_owner(doc), m_doc(doc.GetImpl()), m_handler(handler) {}

void PlaceholderPages::InitPlaceholderPages(bool is_complete) {
  const bool is_from_file = m_handler.IsReadFromFile();
  // Must come first, since SetDocument and the page count below both depend on whether the handler
  // is still linearized.
  if (is_from_file && m_handler.IsLinearized() && !HasSoundObjNums()) m_handler.Invalidate();
  m_handler.SetDocument(m_owner);
  const std::uint32_t page_count =
      m_handler.IsLinearized() ? m_handler.GetPageCount() : IMPL_FLX_PDFDocGetPageCount(m_owner);
  if (!is_from_file) {
    for (std::uint32_t page = 1; page <= page_count; ++page)
      IMPL_FLX_PDFDocPagePushBack(m_owner, AddPlaceholder(page));
  } else if (!is_complete && m_doc.GetRoot()->IsIndirect() && page_count < m_doc.GetXRefTable().Size()) {
    // Reached only if the catalog has an object number to swap, and if there are fewer pages than
    // entries in the cross-reference table, as each page needs an object of its own.
    InstallSubstitute(page_count);
  }
}

// Each page needs an object in use that is no other page's, nor object 0, the catalog or the
// encryption dictionary. Swapping one of those would break the document. A page whose number is
// unknown gives 0 and so fails.
bool PlaceholderPages::HasSoundObjNums() const {
  std::set<const Obj*> taken = {m_doc.GetObj(0), m_doc.GetRoot(),
                                SDF::FindUnloaded(*m_doc.GetTrailer(), SDF::e_Encrypt)};
  for (std::uint32_t page = 1; page <= m_handler.GetPageCount(); ++page) {
    const Indirect* const entry = m_doc.GetObj(m_handler.GetPageObjNum(page));
    if (entry->IsFree() || !taken.insert(entry).second) return false;
  }
  return true;
}

void PlaceholderPages::InstallSubstitute(std::uint32_t page_count) {
  const auto free_list = SetFreeListAside(m_doc);
  Obj* const tree = Adopt(m_owner.CreateIndirectDict());
  tree->PutName(SDF::e_Type, SDF::e_Pages);
  tree->PutNumber(SDF::e_Count, page_count);
  Obj* const kids = tree->PutArray(SDF::e_Kids);
  for (std::uint32_t page = 1; page <= page_count; ++page) {
    AddPlaceholder(page)->Put(SDF::e_Parent, tree);
    StandIn& placeholder = m_pending[page];
    // If page 3 is object 12 and its placeholder object 40, then 12 now shows the blank page and
    // 40 keeps the file's contents. The parent must be set before this, while the placeholder
    // still has its own contents.
    if (m_handler.IsLinearized()) Park(placeholder, m_doc.GetObj(m_handler.GetPageObjNum(page)));
    kids->PushBack(&placeholder.GetShown());
  }

  Obj* const catalog = m_catalog.own = Adopt(m_owner.CreateIndirectDict());
  catalog->PutName(SDF::e_Type, SDF::e_Catalog);
  catalog->PutName(SDF::e_Version, "1.4");
  catalog->PutNull(SDF::e_FolivexDummy);
  catalog->Put(SDF::e_Pages, tree);
  Park(m_catalog, m_doc.GetObj(m_doc.GetRoot()->GetObjNum()));
  // Works only after the catalog is parked, because Publish does nothing until then.
  for (const char* const key : {"PageMode", "OpenAction", SDF::DocImpl::s_private_key}) Publish(key);
  m_doc.GetPageTreeCache().Clear();
}

Obj* PlaceholderPages::AddPlaceholder(std::uint32_t page) {
  Indirect* const placeholder = Adopt(IMPL_FLX_PDFDocPageCreate(m_owner, m_handler.GetPageBox(page)));
  placeholder->PutBool(SDF::e_FolivexDummy, true);
  PutRotation(*placeholder, m_handler.GetPageRotation());
  m_pending[page].own = placeholder;
  return placeholder;
}

Indirect* PlaceholderPages::Adopt(Obj* obj) {
  return m_own_objs.emplace_back(m_doc.GetObj(obj->GetObjNum()));
}

// The modified flag is noted before the swap, so that Restore can put it back.
void PlaceholderPages::Park(StandIn& stand_in, Indirect* real) {
  stand_in.real = real;
  stand_in.was_modified = real->IsModified();
  m_doc.Swap(stand_in.own->GetObjNum(), real->GetObjNum());
}

// Swapping the same two numbers again undoes Park. An object that was freed in the meantime is
// left alone.
void PlaceholderPages::Restore(const StandIn& stand_in) {
  if (!stand_in.real || stand_in.real->IsFree()) return;
  m_doc.Swap(stand_in.own->GetObjNum(), stand_in.real->GetObjNum());
  stand_in.real->SetModified(stand_in.was_modified);
}

bool PlaceholderPages::OnPageDownloaded(std::uint32_t page, std::uint32_t obj_num) {
  const auto found = m_pending.find(page);
  if (found == m_pending.end()) return false;
  const StandIn placeholder = found->second;
  // A parked page of the file lies under the placeholder's number, and one that a handler made
  // under obj_num.
  Obj& arrived = placeholder.real ? *placeholder.own : *m_doc.GetObj(obj_num);
  if (!IsPage(arrived)) return false;
  // Both boxes and the rotation must be read before the swap below, which exchanges the contents
  // of these objects.
  const Rect guessed_box = IMPL_FLX_PageGetCropBox(&placeholder.GetShown());
  const Rect box = IMPL_FLX_PageGetCropBox(&arrived);
  const Page::Rotate rotation = IMPL_FLX_PageGetRotation(&arrived);

  if (placeholder.real) {
    Restore(placeholder);
  } else {
    // A page that the handler made moves into the tree for good, and leaves the blank one behind.
    CopyEntry(*placeholder.own, arrived, SDF::e_Parent);
    // With placeholder 5 and a new page 30, object 5 becomes the page and keeps its place in the
    // tree, while 30 becomes the blank one and takes over the slot to be freed. The index fits
    // because such placeholders are adopted in page order, before anything else.
    m_doc.Swap(placeholder.own->GetObjNum(), obj_num);
    m_own_objs[page - 1] = m_doc.GetObj(obj_num);
  }
  // Erased before the resizing, which would otherwise overwrite the box of the page that has just
  // arrived.
  m_pending.erase(found);
  // A package states the size of each page, though rounded.
  if (m_handler.IsReadFromFile() && !HasSameSize(box, guessed_box)) ResizePlaceholders(box, rotation);
  return true;
}

// The last page that arrived is the best guess for the others.
void PlaceholderPages::ResizePlaceholders(const Rect& box, Page::Rotate rotation) {
  for (const auto& [page, placeholder] : m_pending) {
    // Only the size is taken over: a box of [10 20 622 812] gives [0 0 612 792].
    IMPL_FLX_PageSetBox(&placeholder.GetShown(), Page::e_media, Rect(0, 0, box.x2 - box.x1, box.y2 - box.y1));
    PutRotation(placeholder.GetShown(), rotation);
  }
}

void PlaceholderPages::Publish(const SDF::Name& key) {
  if (m_catalog.real) CopyEntry(*m_catalog.own, *m_catalog.real, key);
}

void PlaceholderPages::OnNamesDownloaded() {
  Publish(SDF::e_Names);
  Publish(SDF::e_Dests);
}

void PlaceholderPages::OnDownloadComplete() {
  for (const auto& [page, placeholder] : m_pending) {
    Restore(placeholder);
    // One that its handler failed to make stays blank.
    if (!m_handler.IsReadFromFile()) m_own_objs[page - 1] = nullptr;
  }
  // Fonts that were made meanwhile must still be finished by the next save.
  if (m_catalog.real) CopyEntry(*m_catalog.real, *m_catalog.own, SDF::DocImpl::s_private_key);
  Restore(m_catalog);

  const auto free_list = SetFreeListAside(m_doc);
  for (Indirect* const obj : m_own_objs) {
    if (!obj) continue;
    m_doc.FreeObj(obj);
    obj->SetOffset(0);
    obj->SetModified(false);
  }
  m_doc.GetPageTreeCache().Clear();
  // With everything cleared, a late OnPageDownloaded returns false and Publish does nothing.
  m_catalog = {};
  m_pending.clear();
  m_own_objs.clear();
}

}  // namespace flx::PDF::Download
