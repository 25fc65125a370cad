#include "PDF/PDFDoc.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/UString.h"
#include "Filters/Filter.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Import/KnownFields.h"
#include "PDF/Import/PageImport.h"
#include "PDF/Linearization/SDFLinarDoc.h"
#include "PDF/Pages/PageLabelShift.h"
#include "PDF/Pages/PageTreeEdit.h"
#include "PDF/Pages/RepairRoot.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/SecurityHandler.h"
#include "SDF/SignatureHandler.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocCreate() {
  auto doc = std::make_unique<SDF::SDFLinarDoc>();
  Obj* const catalog = doc->CreateIndirectDict();
  doc->GetTrailer()->Put(SDF::e_Root, catalog);
  catalog->PutName(SDF::e_Type, SDF::e_Catalog);
  catalog->PutName(SDF::e_Version, "1.4");
  Obj* const pages = doc->CreateIndirectDict();
  catalog->Put(SDF::e_Pages, pages);
  pages->PutName(SDF::e_Type, SDF::e_Pages);
  pages->PutNumber(SDF::e_Count, 0);
  pages->PutArray(SDF::e_Kids);
  return doc;
}

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocCreateFromFilter(std::unique_ptr<Filters::Filter> input) {
  return IMPL_FLX_PDFDocRepairRoot(std::make_unique<SDF::SDFLinarDoc>(std::move(input), true));
}

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocCreateFromFile(const UString& path) {
  return IMPL_FLX_PDFDocRepairRoot(std::make_unique<SDF::SDFLinarDoc>(path));
}

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocCreateFromBuffer(std::span<const std::uint8_t> file) {
  return IMPL_FLX_PDFDocRepairRoot(std::make_unique<SDF::SDFLinarDoc>(file, true));
}

Obj* IMPL_FLX_PDFDocPageCreate(SDFDoc& doc, const Rect& media_box) {
  Obj* const page = doc.CreateIndirectDict();
  page->PutName(SDF::e_Type, SDF::e_Page);
  page->PutRect(SDF::e_MediaBox, media_box.x1, media_box.y1, media_box.x2, media_box.y2);
  Obj* const procedures = page->PutDict(SDF::e_Resources)->PutArray(SDF::e_ProcSet);
  for (const char* const name : {"PDF", "Text", "ImageB", "ImageC", "ImageI"}) procedures->PushBackName(name);
  return page;
}

namespace {

// A copy that can stand in the tree beside the page. They share annotations, but not the list of them.
Obj* CopyPage(SDFDoc& doc, const Obj& page) {
  Obj* const copy = doc.AddObj(page.GetDirect()->Clone());
  const Obj* const annots = copy->FindObj(SDF::e_Annots);
  if (annots && annots->IsIndirect()) copy->Put(SDF::e_Annots, doc.AddObj(annots->GetDirect()->Clone()));
  return copy;
}

// The page itself when it is in no tree, otherwise a copy.
Obj* GetPageToInsert(KnownFieldsScope& known_fields, Obj* page) {
  SDFDoc& doc = known_fields.GetDoc();
  if (page->GetDoc() && page->GetDoc() != &doc) {
    const std::vector<Page> pl = IMPL_FLX_PDFDocImportPages(doc, {Page(page)}, false);
    FLX_CHECK(pl.size() == 1, "An error occurred during Page import");
    return pl.front().GetSDFObj();
  }
  const bool is_loose = !page->FindObj(SDF::e_Parent) && (SDF::GetReference(page) || !page->GetOwner());
  Obj* const inserted = is_loose ? doc.AddObj(page) : CopyPage(doc, *page);
  for (const SDF::StdName key : {SDF::e_MediaBox, SDF::e_Resources, SDF::e_Rotate, SDF::e_CropBox}) {
    if (inserted->FindObj(key)) continue;
    Obj* holder = nullptr;
    if (FindInheritedAttributeHolder(page, key, holder)) {
      PutInheritedValue(*inserted, key, *holder);
    } else if (key == SDF::e_Resources) {
      inserted->PutDict(key);
    }
  }
  if (!is_loose) FixCopiedPageAnnots(known_fields, *inserted, *page);
  return inserted;
}

// What the nodes above a page say about its number.
std::uint32_t GetNumberByParents(const Obj& page) {
  constexpr int max_depth = 100;
  double number = 1;
  const Obj* node = &page;
  for (int depth = 0; depth < max_depth; ++depth) {
    const Obj* const parent = SDF::FindDict(node, SDF::e_Parent);
    const Obj* const kids = parent ? SDF::FindArray(parent, SDF::e_Kids) : nullptr;
    if (!kids) break;
    number += CountPages(*kids, node);
    node = parent;
  }
  return Common::SaturatedInteger<std::uint32_t>(number);
}

// Edits may have moved the page since the iterator was made. At the end when it is gone.
PageIterator FindAgain(const PageIterator& itr) {
  const SDFDoc& doc = *itr.GetRoot()->GetDoc();
  const PageIterator unmoved = IMPL_FLX_PDFDocGetPageIterator(doc, itr.GetPageNumber());
  if (unmoved == itr) return unmoved;
  const PageIterator moved = IMPL_FLX_PDFDocGetPageIterator(doc, GetNumberByParents(*itr->GetSDFObj()));
  if (moved->GetSDFObj() == itr->GetSDFObj()) return moved;
  // Damaged nodes lead elsewhere.
  return IMPL_FLX_PDFDocGetPageIterator(doc, doc.GetImpl().GetPageNum(*itr->GetSDFObj()));
}

// The iterator moves to what was the last page, if there is one.
void AppendPage(SDFDoc& doc, PageIterator& end, Obj& page) {
  Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(doc);
  if (const std::uint32_t page_count = IMPL_FLX_PDFDocGetPageCount(doc)) end = PageIterator(root, page_count);
  if (end.GetPageNumber() != 0) return PageTreeEdit(doc, end.GetPath()).Insert(page, true);
  if (!root->FindObj(SDF::e_Kids)) root->PutArray(SDF::e_Kids);
  PageTreeEdit(doc, {{0, root}}).Insert(page, true);
}

}  // namespace

void IMPL_FLX_PDFDocPageInsert(SDFDoc& doc, PageIterator& insert_at, Obj* page_dict) {
  FLX_CHECK(page_dict, "NULL page can't be added to the document");
  FLX_CHECK(!IsPageTreeNode(*page_dict), "A node of the page tree can't be added as a page");
  const Obj* const insert_at_pd = insert_at->GetSDFObj();
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(insert_at_pd != NULL, "invalid iterator");
  KnownFieldsScope known_fields(doc);
  Obj* const page = GetPageToInsert(known_fields, page_dict);
  page->Erase(s_imported_page_key);
  const PageIterator position = insert_at.GetPageNumber() != 0 ? FindAgain(insert_at) : insert_at;
  if (position.GetPageNumber() != 0) {
    PageTreeEdit(doc, position.GetPath()).Insert(*page, false);
    AddToPageLabels(doc, position.GetPageNumber(), *page);
  } else {
    AppendPage(doc, insert_at, *page);
    AddToPageLabels(doc, IMPL_FLX_PDFDocGetPageCount(doc), *page);
  }
  known_fields.Keep();
}

void IMPL_FLX_PDFDocPagePushBack(SDFDoc& doc, Obj* page_dict) {
  PageIterator end = IMPL_FLX_PDFDocPageEnd(doc);
  IMPL_FLX_PDFDocPageInsert(doc, end, page_dict);
}

void IMPL_FLX_PDFDocPageRemove(const PageIterator& itr) {
  const bool is_on_page = itr->GetSDFObj() && itr.GetPageNumber() != 0;
  const PageIterator page_itr = is_on_page ? FindAgain(itr) : itr;
  Obj* const page_dict = page_itr->GetSDFObj();
  FLX_CHECK(page_dict && page_itr.GetPageNumber() != 0,
            "Page can't be removed. PageIterator does not point to an existing page");
  SDFDoc& doc = *page_itr.GetRoot()->GetDoc();
  PageTreeEdit(doc, page_itr.GetPath()).Remove();
  RemoveFromPageLabels(doc, page_itr.GetPageNumber(), *page_dict);
}

void IMPL_FLX_PDFDocInsertPages(SDFDoc& doc, std::uint32_t insert_before, const SDFDoc& source,
                                const PageSet& pages, InsertFlag flag) {
  const std::uint32_t sourcePageCount = IMPL_FLX_PDFDocGetPageCount(source);
  std::vector<Page> listed;
  for (auto itr = pages.GetPages().begin(); itr != pages.GetPages().end(); ++itr) {
    FLX_CHECK(*itr <= sourcePageCount && *itr > 0, "Page number out of range");
    const PageIterator p = IMPL_FLX_PDFDocGetPageIterator(source, *itr);
    // The count may promise more pages than there are.
    FLX_CHECK(p!=IMPL_FLX_PDFDocPageEnd(source), "Page number out of range");
    listed.push_back(*p);
  }
  const std::vector<Page> copies = IMPL_FLX_PDFDocImportPages(doc, listed, flag == e_insert_bookmark);
  const bool at_end = insert_before > IMPL_FLX_PDFDocGetPageCount(doc);
  std::uint32_t position = at_end ? 0 : std::max(insert_before, 1U);
  for (const Page& copy : copies) {
    PageIterator insert_at = IMPL_FLX_PDFDocGetPageIterator(doc, position);
    IMPL_FLX_PDFDocPageInsert(doc, insert_at, copy.GetSDFObj());
    if (!at_end) ++position;
  }
}

void IMPL_FLX_PDFDocMovePages(SDFDoc& doc, std::uint32_t insert_before, SDFDoc& sourceDoc,
                              const PageSet& pages, InsertFlag flag) {
  const auto sourcePageCount = std::int64_t{IMPL_FLX_PDFDocGetPageCount(sourceDoc)};
  const PageSet removed = pages.Restrict(IMPL_FLX_PDFDocGetPageCount(sourceDoc)).GetSortedUnique();
  const std::vector<std::uint32_t>& pagesToRemove = removed.GetPages();
  FLX_CHECK(sourcePageCount > int(pagesToRemove.size()), "Cannot delete all pages from PDF File");
  IMPL_FLX_PDFDocInsertPages(doc, insert_before, sourceDoc, pages, flag);
  std::vector<PageIterator> removed_pages;
  removed_pages.reserve(pagesToRemove.size());
  for (const std::uint32_t page_number : pagesToRemove) {
    const PageIterator p = IMPL_FLX_PDFDocGetPageIterator(sourceDoc, page_number);
    FLX_CHECK(p!=IMPL_FLX_PDFDocPageEnd(sourceDoc), "Page number out of range");
    removed_pages.push_back(p);
  }
  // From the last on, so that the others stay in their places.
  for (auto page = removed_pages.rbegin(); page != removed_pages.rend(); ++page)
    IMPL_FLX_PDFDocPageRemove(*page);
}

bool IMPL_FLX_PDFDocIsModified(const SDFDoc& doc) { return doc.IsModified(); }

FieldIterator IMPL_FLX_PDFDocFieldBegin(const SDFDoc& doc) { return FieldIterator(doc); }
FieldIterator IMPL_FLX_PDFDocFieldEnd() { return {}; }
FieldIterator IMPL_FLX_PDFDocGetField(const SDFDoc& doc, const UString& name) { return {doc, name}; }

namespace {

// Each radio button of a group stands for a value of its own. Its widget has no states yet that could tell.
void NameOnState(const Field& field) {
  if (field.GetType() != Field::e_radio || acroforms::FindOnStateName(field.GetSDFObj())) return;
  const std::string state(acroforms::GetStateName(field.GetValue()));
  if (!state.empty()) field.GetSDFObj()->PutName(SDF::e_AS, state);
}

}  // namespace

Field IMPL_FLX_PDFDocFieldCreate(SDFDoc& doc, const UString& name, Field::Type type, const Obj* value,
                                 const Obj* default_value) {
  Field field = acroforms::InteractiveFieldCreate(doc, name, type);
  if (value) {
    field.SetValue(value);
    NameOnState(field);
  }
  if (default_value) field.SetDefaultValue(default_value);
  return field;
}

Field IMPL_FLX_PDFDocFieldCreateFromText(SDFDoc& doc, const UString& name, Field::Type type,
                                         const UString& value, const UString& default_value) {
  Field field = acroforms::InteractiveFieldCreate(doc, name, type);
  if (!default_value.IsEmpty()) field.SetDefaultValue(default_value);
  if (!value.IsEmpty()) {
    field.SetValue(value);
    NameOnState(field);
  }
  return field;
}

PDFDoc::PDFDoc() : mp_doc(IMPL_FLX_PDFDocCreate()) {}
PDFDoc::PDFDoc(const UString& path) : mp_doc(IMPL_FLX_PDFDocCreateFromFile(path)) {}
PDFDoc::PDFDoc(std::unique_ptr<Filters::Filter> input)
    : mp_doc(IMPL_FLX_PDFDocCreateFromFilter(std::move(input))) {}
PDFDoc::PDFDoc(std::span<const std::uint8_t> file) : mp_doc(IMPL_FLX_PDFDocCreateFromBuffer(file)) {}
PDFDoc::PDFDoc(std::unique_ptr<SDFDoc> doc) : mp_doc(std::move(doc)) {}
PDFDoc::PDFDoc(PDFDoc&& other) noexcept = default;
PDFDoc& PDFDoc::operator=(PDFDoc&& other) noexcept = default;
PDFDoc::~PDFDoc() = default;

bool PDFDoc::IsModified() const { return IMPL_FLX_PDFDocIsModified(*mp_doc); }

bool PDFDoc::InitStdSecurityHandler(std::span<const std::uint8_t> password) {
  if (!mp_doc->GetImpl().TryPassword(password)) return false;
  IMPL_FLX_PDFDocCheckNeedAppearances(*mp_doc);
  return true;
}

bool PDFDoc::InitSecurityHandler(void* custom_data) {
  if (!mp_doc->GetImpl().InitSecurityHandler(custom_data, false)) return false;
  IMPL_FLX_PDFDocCheckNeedAppearances(*mp_doc);
  return true;
}

void PDFDoc::SetSecurityHandler(std::unique_ptr<SDF::SecurityHandler> handler) {
  mp_doc->SetSecurityHandler(std::move(handler));
}

std::uint64_t PDFDoc::AddSignatureHandler(std::unique_ptr<SDF::SignatureHandler> handler) {
  return mp_doc->AddSignatureHandler(std::move(handler));
}

std::uint32_t PDFDoc::GetPageCount() const { return IMPL_FLX_PDFDocGetPageCount(*mp_doc); }

Page PDFDoc::GetPage(std::uint32_t page_number) const {
  const PageIterator itr = GetPageIterator(page_number);
  FLX_CHECK(itr!=PageEnd(), "The page does not exist");
  return *itr;
}

PageIterator PDFDoc::GetPageIterator() const { return IMPL_FLX_PDFDocPageBegin(*mp_doc); }
PageIterator PDFDoc::GetPageIterator(std::uint32_t page_number) const {
  return IMPL_FLX_PDFDocGetPageIterator(*mp_doc, page_number);
}
PageIterator PDFDoc::PageEnd() const { return IMPL_FLX_PDFDocPageEnd(*mp_doc); }
Page PDFDoc::PageCreate(const Rect& media_box) { return Page(IMPL_FLX_PDFDocPageCreate(*mp_doc, media_box)); }
void PDFDoc::PageInsert(PageIterator& insert_at, const Page& page) {
  IMPL_FLX_PDFDocPageInsert(*mp_doc, insert_at, page.GetSDFObj());
}
void PDFDoc::PagePushBack(const Page& page) { IMPL_FLX_PDFDocPagePushBack(*mp_doc, page.GetSDFObj()); }
void PDFDoc::PageRemove(const PageIterator& page_itr) { IMPL_FLX_PDFDocPageRemove(page_itr); }
void PDFDoc::InsertPages(std::uint32_t insert_before, const PDFDoc& source, const PageSet& pages,
                         InsertFlag flag) {
  IMPL_FLX_PDFDocInsertPages(*mp_doc, insert_before, *source.mp_doc, pages, flag);
}
void PDFDoc::MovePages(std::uint32_t insert_before, PDFDoc& source, const PageSet& pages, InsertFlag flag) {
  IMPL_FLX_PDFDocMovePages(*mp_doc, insert_before, *source.mp_doc, pages, flag);
}
std::vector<Page> PDFDoc::ImportPages(const std::vector<Page>& pages, bool import_bookmarks) {
  return IMPL_FLX_PDFDocImportPages(*mp_doc, pages, import_bookmarks);
}
bool PDFDoc::HasOC() const { return IMPL_FLX_PDFDocHasOC(*mp_doc); }

FieldIterator PDFDoc::GetFieldIterator() const { return IMPL_FLX_PDFDocFieldBegin(*mp_doc); }
FieldIterator PDFDoc::GetFieldIterator(const UString& name) const {
  return IMPL_FLX_PDFDocGetField(*mp_doc, name);
}
FieldIterator PDFDoc::FieldEnd() const { return IMPL_FLX_PDFDocFieldEnd(); }
Field PDFDoc::FieldCreate(const UString& name, Field::Type type, const Obj* value, const Obj* default_value) {
  return IMPL_FLX_PDFDocFieldCreate(*mp_doc, name, type, value, default_value);
}
Field PDFDoc::FieldCreate(const UString& name, Field::Type type, const UString& value,
                          const UString& default_value) {
  return IMPL_FLX_PDFDocFieldCreateFromText(*mp_doc, name, type, value, default_value);
}

bool PDFDoc::HasSignatureOrPermissions() const {
  for (FieldIterator itr = GetFieldIterator(); itr != FieldEnd(); ++itr) {
    if (SDF::IsNamed(itr->FindInheritedAttribute(SDF::e_FT), "Sig")) return true;
  }
  return acroforms::HasPermissionSignature(*mp_doc);
}

Bookmark PDFDoc::GetFirstBookmark() const { return Bookmark(IMPL_FLX_PDFDocGetFirstBookmark(*mp_doc)); }
void PDFDoc::AddRootBookmark(const Bookmark& item) {
  IMPL_FLX_PDFDocAddRootBookmark(*mp_doc, item.GetSDFObj());
}

PageLabel PDFDoc::GetPageLabel(std::int32_t page_number) const {
  return IMPL_FLX_PDFDocGetPageLabel(*mp_doc, page_number);
}
void PDFDoc::SetPageLabel(std::int32_t page_number, const PageLabel& label) {
  IMPL_FLX_PDFDocSetPageLabel(*mp_doc, page_number, label.GetSDFObj());
}
void PDFDoc::RemovePageLabel(std::int32_t page_number) {
  IMPL_FLX_PDFDocRemovePageLabel(*mp_doc, page_number);
}

PDFDocInfo PDFDoc::GetDocInfo() const { return PDFDocInfo(mp_doc->GetTrailer()); }
PDFDocViewPrefs PDFDoc::GetViewPrefs() const { return PDFDocViewPrefs(mp_doc->GetRoot()); }

}  // namespace flx::PDF
