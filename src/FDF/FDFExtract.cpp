// From a PDF document to an FDF document.
#include <string>
#include <unordered_set>

#include "Common/Exception.h"
#include "FDF/AnnotCloner.h"
#include "FDF/AnnotIdentity.h"
#include "FDF/AnnotUpdate.h"
#include "FDF/FDFFieldCreator.h"
#include "FDF/FieldValues.h"
#include "FDF/FormData.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Font/Font.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Import/CloneLimits.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"
#include "SDF/WrongPassword.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

void ExportID(const SDFDoc& doc, Obj& fdf) {
  const Obj* const id = SDF::FindArray(doc.GetTrailer(), SDF::e_ID);
  if (!id) return;
  Obj* const copy = fdf.PutArray(SDF::e_ID);
  for (std::size_t i = 0; i < id->Size(); ++i) {
    if (id->GetAt(i)->IsString()) copy->PushBack(id->GetAt(i)->GetDirect()->Clone());
  }
}

void ExportFields(const SDFDoc& doc, Obj& fdf) {
  FDF::FDFFieldCreator creator(fdf);
  std::unordered_set<std::u16string> names;
  for (FieldIterator field(doc); field != FieldIterator(); ++field) {
    const Field::Type type = FDF::FindType(*field);
    const UString name = field->GetName();
    if (type == Field::e_unknown || name.IsEmpty() || !names.insert(name.Units()).second) continue;
    const Obj* const value = FDF::HasValueToExchange(type) ? field->GetValue() : nullptr;
    std::unique_ptr<Obj> copy = value ? FDF::CopyFieldValue(*value) : nullptr;
    // Without its value, the field would be cleared by a merge.
    if (value && !copy) continue;
    FDF::FDFField exported = creator.Create(name);
    if (copy) exported.SetValue(copy.release());
  }
}

// --- Pages

Common::Matrix2D GetPixelMatrix(const Obj* page) {
  constexpr double scale = 96.0 / 72;
  return Common::Matrix2D(scale, 0, 0, scale, 0, 0) *
         IMPL_FLX_PageGetDefaultMatrixForBox(page, true, Page::e_crop, Page::e_0);
}

void ExportPageMatrices(const std::vector<Obj*>& pages, Obj& fdf) {
  SDFDoc& doc = *fdf.GetDoc();
  Obj* const matrices = fdf.Put("PageMatrix", doc.CreateIndirectDict()).Value();
  if (pages.empty()) return;
  const Common::Matrix2D usual = GetPixelMatrix(pages.front());
  matrices->PutMatrix("DefaultMatrix", usual);
  Obj* exceptions = nullptr;
  for (std::size_t i = 1; i < pages.size(); ++i) {
    const Common::Matrix2D matrix = GetPixelMatrix(pages[i]);
    if (matrix == usual) continue;
    if (!exceptions) exceptions = matrices->Put("Exceptions", doc.CreateIndirectDict()).Value();
    exceptions->PutMatrix(std::to_string(i), matrix);
  }
}

// --- Widgets, which tell viewers that draw them over pictures of the pages what they need

void CopyFieldEntries(const Field& field, Obj& copy) {
  for (const SDF::StdName key : {SDF::e_FT, SDF::e_Ff, SDF::e_V}) {
    const Obj* const value = field.FindInheritedAttribute(key);
    std::unique_ptr<Obj> value_copy = value ? FDF::CopyFieldValue(*value) : nullptr;
    if (value_copy) copy.Put(key, value_copy.release());
  }
  const Obj* const parent = SDF::FindDict(field.GetSDFObj(), SDF::e_Parent);
  if (const Obj* const name = parent ? parent->FindObj(SDF::e_T) : nullptr; name && !copy.FindObj(SDF::e_T))
    copy.PutText(SDF::e_T, SDF::GetText(name));
  const bool may_have_states = parent || SDF::IsNamed(copy.FindObj(SDF::e_FT), "Btn");
  if (const char* const state = may_have_states ? acroforms::FindOnStateName(field.GetSDFObj()) : nullptr)
    copy.PutText(SDF::e_N, FDF::DecodeName(state));
}

void CopyCharacteristics(const Obj& characteristics, Obj& copy) {
  for (const char* const key : {"BC", "BG"}) {
    const Obj* const color = SDF::FindArray(&characteristics, key);
    Obj* const numbers = color ? copy.PutArray(key) : nullptr;
    for (std::size_t i = 0; color && i < color->Size(); ++i)
      numbers->PushBackNumber(SDF::AsNumber(color->GetAt(i)).value_or(0));
  }
  if (const Obj* const caption = characteristics.FindObj(SDF::e_CA))
    copy.PutText("ButtonLabel", SDF::GetText(caption));
  if (const auto rotation = SDF::AsNumber(characteristics.FindObj(SDF::e_R)))
    copy.PutNumber(SDF::e_R, *rotation);
}

void CopyFont(Field field, Obj& copy) {
  const GState& state = *field.GetDefaultAppearance();
  if (!state.GetFont()) return;
  copy.PutText("FontName", FDF::DecodeName(state.GetFont().GetName()));
  copy.PutNumber("FontSize", state.GetFontSize());
}

void DescribeWidget(Obj& widget, Obj& copy, bool with_font) {
  CopyFieldEntries(Field(&widget), copy);
  if (const Obj* const characteristics = SDF::FindDict(&widget, SDF::e_MK))
    CopyCharacteristics(*characteristics, copy);
  const bool is_whole_field = widget.FindObj(SDF::e_T) && !widget.FindObj(SDF::e_Parent);
  if (with_font && is_whole_field && widget.FindObj(SDF::e_AP)) CopyFont(Field(&widget), copy);
}

// --- Annotations

bool IsExported(Obj& annot, ExtractMode mode) {
  if (mode != e_links_only && mode != e_annots_but_links) return true;
  return (Annot(&annot).GetType() == Annot::e_Link) == (mode == e_links_only);
}

// Some programs write the index of the page, as for a destination in another document.
SDF::OwnedValue MakePageNumber(const SDFDoc& doc, const Obj& page) {
  const double number = page.IsNumber() ? page.GetNumber() + 1 : doc.GetImpl().GetPageNum(page);
  return SDF::OwnedValue(number >= 1 ? new SDF::Number(number) : nullptr);
}

// XFDF knows a comment that is answered only by its name.
void NameAnswered(const Obj& answer) {
  Obj* const answered = SDF::FindDict(&answer, "IRT");
  if (!answered) return;
  const FDF::AnnotTraits traits(*answered);
  if (traits.name.empty()) answered->PutString(SDF::e_NM, FDF::MakeName(traits));
}

void ExportAnnots(const SDFDoc& doc, const std::vector<Obj*>& pages, ExtractMode mode, Obj& fdf) {
  FDF::AnnotCloner cloner(*fdf.GetDoc(), [&doc](const Obj& page) { return MakePageNumber(doc, page); });
  std::vector<Obj*> annots;
  std::vector<double> page_indices;
  for (std::size_t index = 0; index < pages.size(); ++index) {
    const Obj* const listed = SDF::FindArray(pages[index], SDF::e_Annots);
    for (std::size_t i = 0; listed && i < listed->Size(); ++i) {
      Obj* const annot = listed->GetAt(i);
      if (!Annot(annot).IsValid() || IsInPageTree(*annot)) continue;
      IsExported(*annot, mode) ? annots.push_back(annot) : cloner.LeaveOut(*annot);
    }
    page_indices.resize(annots.size(), static_cast<double>(index));
  }
  if (annots.empty()) return;

  Obj* const exported = fdf.PutArray(SDF::e_Annots);
  const std::vector<Obj*> copies = cloner.Copy(annots);
  for (std::size_t i = 0; i < copies.size(); ++i) {
    Obj& copy = *exported->PushBack(copies[i]);
    copy.Erase(SDF::e_P);
    copy.PutNumber(SDF::e_Page, page_indices[i]);
    if (Obj* const popup = SDF::FindDict(&copy, SDF::e_Popup)) popup->PutNumber(SDF::e_Page, page_indices[i]);
    NameAnswered(copy);
    if (copy.FindObj(FDF::s_awaited)) copy.Rename(FDF::s_awaited, "IRT");
    if (FDF::IsWidget(*annots[i])) DescribeWidget(*annots[i], copy, mode == e_both);
  }
}

}  // namespace

FDF::FDFDoc IMPL_FLX_PDFDocFDFExtract(const SDFDoc& doc, ExtractMode mode) {
  FLX_CHECK_AS(SDF::WrongPassword, !doc.GetImpl().IsLocked(), "Document authorization failed.");
  FDF::FDFDoc data;
  Obj& fdf = *data.GetFDF();
  ExportID(doc, fdf);
  if (mode == e_forms_only || mode == e_both) ExportFields(doc, fdf);
  if (mode == e_forms_only || mode > e_annots_but_links) return data;
  const std::vector<Obj*> pages = FDF::ListPages(doc);
  ExportPageMatrices(pages, fdf);
  if (mode != e_page_matrices_only) ExportAnnots(doc, pages, mode, fdf);
  return data;
}

FDF::FDFDoc PDFDoc::FDFExtract(ExtractMode mode) const { return IMPL_FLX_PDFDocFDFExtract(*mp_doc, mode); }

}  // namespace flx::PDF
