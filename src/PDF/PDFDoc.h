#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Forms/FieldIterator.h"
#include "PDF/Navigation/Bookmark.h"
#include "PDF/PDFDocInfo.h"
#include "PDF/PDFDocViewPrefs.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageIterator.h"
#include "PDF/Pages/PageLabel.h"
#include "PDF/Pages/PageSet.h"
#include "SDF/SDFDoc.h"

namespace flx::FDF {
class FDFDoc;
}

namespace flx::PDF {
enum ExtractMode : std::uint32_t;
struct UnmergedData;

// For code that works on the SDF document; see also Catalog.h.

// A catalog and a page tree without pages.
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreate();
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromFilter(std::unique_ptr<Filters::Filter> input);
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromFile(const UString& path);
// Copies the bytes.
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromBuffer(std::span<const std::uint8_t> file);

// A blank page, which isn't in the page tree yet.
SDF::Obj* IMPL_FLX_PDFDocPageCreate(SDF::SDFDoc& doc, const Rect& media_box);
// Puts a page in front of the iterator's, or behind the last one. A page that is in the tree already is
// copied, and so is one of another document. Only an iterator at the end stays good: it moves to the last
// page before the new one.
void IMPL_FLX_PDFDocPageInsert(SDF::SDFDoc& doc, PageIterator& insert_at, SDF::Obj* page_dict);
void IMPL_FLX_PDFDocPagePushBack(SDF::SDFDoc& doc, SDF::Obj* page_dict);
// The page can be inserted again. The iterator is useless afterwards. Bookmarks and links that still lead to
// the page keep its contents in saved files; whoever must not pass them on copies the other pages instead.
void IMPL_FLX_PDFDocPageRemove(const PageIterator& page_itr);

// What comes along with pages of another document.
enum InsertFlag : std::uint32_t { e_insert_none, e_insert_bookmark };
// Copies of another document's pages, in the order of the set, go in front of the page of this number.
void IMPL_FLX_PDFDocInsertPages(SDF::SDFDoc& doc, std::uint32_t insert_before, const SDF::SDFDoc& source,
                                const PageSet& pages, InsertFlag flag);
// The same, and the source loses the pages. It must keep at least one.
void IMPL_FLX_PDFDocMovePages(SDF::SDFDoc& doc, std::uint32_t insert_before, SDF::SDFDoc& source,
                              const PageSet& pages, InsertFlag flag);

bool IMPL_FLX_PDFDocIsModified(const SDF::SDFDoc& doc);

// The interactive form. Fields go by their full, dotted names.
FieldIterator IMPL_FLX_PDFDocFieldBegin(const SDF::SDFDoc& doc);
FieldIterator IMPL_FLX_PDFDocFieldEnd();
FieldIterator IMPL_FLX_PDFDocGetField(const SDF::SDFDoc& doc, const UString& name);
// A field that exists gets another widget. The values may be null.
Field IMPL_FLX_PDFDocFieldCreate(SDF::SDFDoc& doc, const UString& name, Field::Type type,
                                 const SDF::Obj* value = nullptr, const SDF::Obj* default_value = nullptr);
// Empty texts are no values.
Field IMPL_FLX_PDFDocFieldCreateFromText(SDF::SDFDoc& doc, const UString& name, Field::Type type,
                                         const UString& value, const UString& default_value);

// A PDF document. Threads that share it hold its lock, see DocLock.
class PDFDoc {
public:
  PDFDoc();
  explicit PDFDoc(const UString& path);
  explicit PDFDoc(std::unique_ptr<Filters::Filter> input);
  explicit PDFDoc(std::span<const std::uint8_t> file);
  explicit PDFDoc(std::unique_ptr<SDF::SDFDoc> doc);
  PDFDoc(PDFDoc&& other) noexcept;
  PDFDoc& operator=(PDFDoc&& other) noexcept;
  ~PDFDoc();

  // Objects and saving.
  SDF::SDFDoc& GetSDFDoc() const { return *mp_doc; }
  bool IsModified() const;

  // False when the password is wrong.
  bool InitStdSecurityHandler(std::span<const std::uint8_t> password);
  bool InitSecurityHandler(void* custom_data = nullptr);
  void SetSecurityHandler(std::unique_ptr<SDF::SecurityHandler> handler);
  std::uint64_t AddSignatureHandler(std::unique_ptr<SDF::SignatureHandler> handler);

  std::uint32_t GetPageCount() const;
  // Counts from 1. Throws when there is no such page.
  Page GetPage(std::uint32_t page_number) const;
  PageIterator GetPageIterator() const;
  PageIterator GetPageIterator(std::uint32_t page_number) const;
  PageIterator PageEnd() const;
  // US Letter unless told otherwise.
  Page PageCreate(const Rect& media_box = Rect(0, 0, 612, 792));
  void PageInsert(PageIterator& insert_at, const Page& page);
  void PagePushBack(const Page& page);
  void PageRemove(const PageIterator& page_itr);
  void InsertPages(std::uint32_t insert_before, const PDFDoc& source, const PageSet& pages, InsertFlag flag);
  void MovePages(std::uint32_t insert_before, PDFDoc& source, const PageSet& pages, InsertFlag flag);
  // Copies pages of one other document, which still have to be inserted.
  std::vector<Page> ImportPages(const std::vector<Page>& pages, bool import_bookmarks = false);
  bool HasOC() const;

  FieldIterator GetFieldIterator() const;
  FieldIterator GetFieldIterator(const UString& name) const;
  FieldIterator FieldEnd() const;
  Field FieldCreate(const UString& name, Field::Type type, const SDF::Obj* value = nullptr,
                    const SDF::Obj* default_value = nullptr);
  Field FieldCreate(const UString& name, Field::Type type, const UString& value,
                    const UString& default_value = UString());
  // Values and annotations as a document of their own, and back; see FDF/FormData.h.
  FDF::FDFDoc FDFExtract(ExtractMode mode) const;
  UnmergedData FDFMerge(const FDF::FDFDoc& data);
  // Whether a signature field is there, or a signature that restricts what may be done with the document.
  bool HasSignatureOrPermissions() const;

  // Not valid when there is none.
  Bookmark GetFirstBookmark() const;
  void AddRootBookmark(const Bookmark& item);

  PageLabel GetPageLabel(std::int32_t page_number) const;
  void SetPageLabel(std::int32_t page_number, const PageLabel& label);
  void RemovePageLabel(std::int32_t page_number);

  PDFDocInfo GetDocInfo() const;
  PDFDocViewPrefs GetViewPrefs() const;

private:
  std::unique_ptr<SDF::SDFDoc> mp_doc;
};

}  // namespace flx::PDF
