#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "PDF/FieldIterator.h"
#include "PDF/PDFDocInfo.h"
#include "PDF/PDFDocViewPrefs.h"
#include "PDF/Page.h"
#include "PDF/PageIterator.h"
#include "PDF/PageLabel.h"

namespace flx {
class UString;
namespace Filters {
class Filter;
}
namespace SDF {
class Obj;
class SDFDoc;
class SecurityHandler;
class SignatureHandler;
}  // namespace SDF
}  // namespace flx

namespace flx::PDF {

// What a document's catalog says, for code that works on the SDF document.

// A catalog and a page tree without pages.
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreate();
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromFilter(std::unique_ptr<Filters::Filter> input);
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromFile(const UString& path);
// Copies the bytes.
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocCreateFromBuffer(std::span<const std::uint8_t> file);

SDF::Obj* IMPL_FLX_PDFDocGetPageTreeRoot(const SDF::SDFDoc& doc);
// What the root of the page tree says.
std::uint32_t IMPL_FLX_PDFDocGetPageCount(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocPageBegin(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocPageEnd(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocGetPageIterator(const SDF::SDFDoc& doc, std::uint32_t page_number);
// An action or a destination. Null when there is none, as with the following.
SDF::Obj* IMPL_FLX_PDFDocGetOpenAction(const SDF::SDFDoc& doc);
bool IMPL_FLX_PDFDocIsTagged(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetStructTreeRoot(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetOCGs(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetOCGConfig(const SDF::SDFDoc& doc);
bool IMPL_FLX_PDFDocHasOC(const SDF::SDFDoc& doc);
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
  bool HasOC() const;

  FieldIterator GetFieldIterator() const;
  FieldIterator GetFieldIterator(const UString& name) const;
  FieldIterator FieldEnd() const;
  Field FieldCreate(const UString& name, Field::Type type, const SDF::Obj* value = nullptr,
                    const SDF::Obj* default_value = nullptr);
  Field FieldCreate(const UString& name, Field::Type type, const UString& value,
                    const UString& default_value = UString());
  // Whether a signature field is there, or a signature that restricts what may be done with the document.
  bool HasSignatureOrPermissions() const;

  PageLabel GetPageLabel(std::int32_t page_number) const;
  void SetPageLabel(std::int32_t page_number, const PageLabel& label);
  void RemovePageLabel(std::int32_t page_number);

  PDFDocInfo GetDocInfo() const;
  PDFDocViewPrefs GetViewPrefs() const;

private:
  std::unique_ptr<SDF::SDFDoc> mp_doc;
};

}  // namespace flx::PDF
