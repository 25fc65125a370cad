#include "PDF/PDFDoc.h"

#include <string_view>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/UString.h"
#include "Filters/Filter.h"
#include "PDF/PDFAcroFormsImpl.h"
#include "SDF/DocImpl.h"
#include "SDF/ObjParser.h"
#include "SDF/SDFLinarDoc.h"
#include "SDF/SecurityHandler.h"
#include "SDF/SignatureHandler.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

bool IsCatalog(const Obj& obj) {
  if (!obj.IsDict()) return false;
  const Obj* const type = obj.FindObj(SDF::e_Type);
  const Obj* const pages = obj.FindObj(SDF::e_Pages);
  return type && type->IsName() && type->GetName() == std::string_view("Catalog") && pages && pages->IsDict();
}

// Some damaged files keep their catalog but have no trailer that names it.
std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocRepairRoot(std::unique_ptr<SDFDoc> doc) {
  Obj* const trailer = doc->GetTrailer();
  // The catalog itself may need a password.
  if (!trailer || SDF::FindUnloaded(*trailer, SDF::e_Root)) return doc;
  const std::size_t size = doc->GetImpl().GetXRefTable().Size();
  for (std::uint32_t obj_num = 1; obj_num < size; ++obj_num) {
    try {
      Obj* const obj = doc->GetObj(obj_num);
      if (obj->IsFree() || !IsCatalog(*obj)) continue;
      trailer->Put(SDF::e_Root, obj);
      break;
    } catch (const Common::Exception&) {
      // An unreadable object is no catalog.
    }
  }
  return doc;
}

Obj* FindInCatalog(const SDFDoc& doc, SDF::StdName key) { return doc.GetRoot()->FindObj(key); }

}  // namespace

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

Obj* IMPL_FLX_PDFDocGetPageTreeRoot(const SDFDoc& doc) { return doc.GetRoot()->Get(SDF::e_Pages).Value(); }

std::uint32_t IMPL_FLX_PDFDocGetPageCount(const SDFDoc& doc) {
  const Obj* const count = IMPL_FLX_PDFDocGetPageTreeRoot(doc)->FindObj(SDF::e_Count);
  return count ? Common::SaturatedInteger<std::uint32_t>(count->GetNumber()) : 1;
}

PageIterator IMPL_FLX_PDFDocPageBegin(const SDFDoc& doc) {
  return IMPL_FLX_PDFDocGetPageIterator(doc, IMPL_FLX_PDFDocGetPageCount(doc) == 0 ? 0 : 1);
}

PageIterator IMPL_FLX_PDFDocPageEnd(const SDFDoc& doc) { return IMPL_FLX_PDFDocGetPageIterator(doc, 0); }

PageIterator IMPL_FLX_PDFDocGetPageIterator(const SDFDoc& doc, std::uint32_t page_number) {
  return {IMPL_FLX_PDFDocGetPageTreeRoot(doc), page_number};
}

Obj* IMPL_FLX_PDFDocGetOpenAction(const SDFDoc& doc) { return FindInCatalog(doc, SDF::e_OpenAction); }

bool IMPL_FLX_PDFDocIsTagged(const SDFDoc& doc) {
  const Obj* const info = FindInCatalog(doc, SDF::e_MarkInfo);
  const Obj* const marked = info && info->IsDict() ? info->FindObj(SDF::e_Marked) : nullptr;
  return marked && marked->IsBool() && marked->GetBool();
}

Obj* IMPL_FLX_PDFDocGetStructTreeRoot(const SDFDoc& doc) { return FindInCatalog(doc, SDF::e_StructTreeRoot); }

Obj* IMPL_FLX_PDFDocGetOCGs(const SDFDoc& doc) {
  const Obj* const properties = FindInCatalog(doc, SDF::e_OCProperties);
  Obj* const groups = properties && properties->IsDict() ? properties->FindObj(SDF::e_OCGs) : nullptr;
  return groups && groups->IsArray() ? groups : nullptr;
}

Obj* IMPL_FLX_PDFDocGetOCGConfig(const SDFDoc& doc) {
  const Obj* const properties = FindInCatalog(doc, SDF::e_OCProperties);
  Obj* const config = properties && properties->IsDict() ? properties->FindObj(SDF::e_D) : nullptr;
  return config && config->IsDict() ? config : nullptr;
}

bool IMPL_FLX_PDFDocHasOC(const SDFDoc& doc) {
  const Obj* const groups = IMPL_FLX_PDFDocGetOCGs(doc);
  return groups && groups->Size() > 0 && IMPL_FLX_PDFDocGetOCGConfig(doc);
}

bool IMPL_FLX_PDFDocIsModified(const SDFDoc& doc) { return doc.IsModified(); }

FieldIterator IMPL_FLX_PDFDocFieldBegin(const SDFDoc& doc) { return FieldIterator(doc); }
FieldIterator IMPL_FLX_PDFDocFieldEnd() { return {}; }
FieldIterator IMPL_FLX_PDFDocGetField(const SDFDoc& doc, const UString& name) { return {doc, name}; }

Field IMPL_FLX_PDFDocFieldCreate(SDFDoc& doc, const UString& name, Field::Type type, const Obj* value,
                                 const Obj* default_value) {
  Field field = acroforms::InteractiveFieldCreate(doc, name, type);
  if (value) field.SetValue(value);
  if (default_value) field.SetDefaultValue(default_value);
  return field;
}

Field IMPL_FLX_PDFDocFieldCreateFromText(SDFDoc& doc, const UString& name, Field::Type type,
                                         const UString& value, const UString& default_value) {
  Field field = acroforms::InteractiveFieldCreate(doc, name, type);
  if (!default_value.IsEmpty()) field.SetDefaultValue(default_value);
  if (!value.IsEmpty()) field.SetValue(value);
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
  try {
    return mp_doc->GetImpl().InitStdSecurityHandler(password);
  } catch (const Common::Exception& e) {
    if (e.GetMessage() != "Document authorization failed.") throw;
    return false;
  }
}

bool PDFDoc::InitSecurityHandler(void* custom_data) {
  return mp_doc->GetImpl().InitSecurityHandler(custom_data, false);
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
    const Obj* const type = itr->FindInheritedAttribute(SDF::e_FT);
    if (type && type->IsName() && type->GetName() == std::string_view("Sig")) return true;
  }
  const Obj* const permissions = FindInCatalog(*mp_doc, SDF::e_Perms);
  return permissions && permissions->IsDict() &&
         (permissions->FindObj(SDF::e_DocMDP) || permissions->FindObj(SDF::e_UR3));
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
