// From an FDF document into a PDF document.
#include <string>
#include <unordered_map>
#include <vector>

#include "Common/Exception.h"
#include "FDF/AnnotMerger.h"
#include "FDF/FieldValues.h"
#include "FDF/FormData.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Forms/FieldAppearance.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/WrongPassword.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

// --- Values

// By full names. Null clears the field.
using Values = std::unordered_map<std::u16string, std::unique_ptr<Obj>>;

Values ReadValues(const FDF::FDFDoc& data) {
  Values values;
  for (FDF::FDFFieldIterator field = data.GetFieldIterator(); field->GetSDFObj(); ++field) {
    const Obj* const value = field->GetValue();
    std::unique_ptr<Obj> copy = value ? FDF::CopyFieldValue(*value) : nullptr;
    if (copy || !value) values[field.GetCurrentName().Units()] = std::move(copy);
  }
  values.erase(u"");
  return values;
}

// XFDF has only texts, while buttons need names.
std::unique_ptr<Obj> FitValue(const Field& field, std::unique_ptr<Obj> value) {
  if (!value) return nullptr;
  const Field::Type type = field.GetType();
  const bool has_states = type == Field::e_check || type == Field::e_radio;
  if (has_states ? value->IsName() : value->IsString()) return value;
  if (value->IsArray() && type == Field::e_choice) return value;
  // The others have room for one value only.
  const Obj* const single =
      value->IsArray() && value->Size() > 0 ? value->GetAt(value->Size() - 1) : value.get();
  const SDF::Str text(FDF::GetTextOf(single));
  return field.MakeValue({text.GetBuffer(), text.Size()});
}

void MergeValues(const SDFDoc& doc, Values values) {
  acroforms::FieldRefresher refresher;
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    if (!FDF::HasValueToExchange(FDF::FindType(*leaf))) continue;
    try {
      if (auto value = values.extract(leaf->GetName().Units()))
        refresher.SetValue(*leaf, FitValue(*leaf, std::move(value.mapped())).get());
      refresher.DrawIfMissing(*leaf);
    } catch (const Common::Exception&) {
      // The field has its value, but a widget is too damaged to show it. Other viewers may do better.
      acroforms::GetAcroForm(doc)->PutBool(SDF::e_NeedAppearances, true);
    }
  }
}

}  // namespace

std::vector<Obj*> IMPL_FLX_PDFDocFDFMerge(SDFDoc& doc, const FDF::FDFDoc& data) {
  FLX_CHECK_AS(SDF::WrongPassword, !doc.GetImpl().IsLocked() && !data.GetSDFDoc().GetImpl().IsLocked(), "Document authorization failed.");
  const Obj* const annots = data.GetFDF()->FindObj(SDF::e_Annots);
  // What may fail comes first: reading the values, and copying the annotations.
  Values values = ReadValues(data);
  std::vector<Obj*> homeless;
  if (annots && annots->IsArray()) homeless = FDF::MergeAnnots(doc, *annots);
  MergeValues(doc, std::move(values));
  return homeless;
}

std::vector<Obj*> PDFDoc::FDFMerge(const FDF::FDFDoc& data) { return IMPL_FLX_PDFDocFDFMerge(*mp_doc, data); }

}  // namespace flx::PDF
