// From an FDF document into a PDF document.
#include <algorithm>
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
#include "SDF/Values.h"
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

bool HasState(const Field& field, const Obj& value) {
  const std::string_view state = acroforms::GetStateName(&value);
  const std::vector<Obj*> widgets = acroforms::FindWidgets(field.GetSDFObj());
  return acroforms::IsOffStateName(value.GetName()) ||
         std::any_of(widgets.begin(), widgets.end(),
                     [&](const Obj* widget) { return state == Field::GetOnStateName(widget); });
}

// Data may have the texts that a field shows for its choices, while it stores what they export. Returns one
// that isn't among them, or null.
const Obj* FitChoices(const Field& field, Obj& value) {
  const Obj* const options = field.GetOptArray();
  // Scripts fill lists that are empty.
  if (!options || options->Size() == 0 || (value.IsString() && value.Size() == 0)) return nullptr;
  const bool takes_any = field.GetFlag(Field::e_combo) && field.GetFlag(Field::e_edit);
  const std::vector<std::int32_t> indices = field.FindOptIndices(value);
  for (std::size_t i = 0; i < indices.size(); ++i) {
    Obj& choice = value.IsArray() ? *value.GetAt(i) : value;
    if (indices[i] >= 0) {
      const Obj& option = *options->GetAt(static_cast<std::size_t>(indices[i]));
      if (option.IsArray()) choice.SetString(SDF::GetText(option.GetAt(0)));
    } else if (!takes_any) {
      return &choice;
    }
  }
  return nullptr;
}

// Null when the field can take the value.
const Obj* FindUnknownChoice(const Field& field, Obj& value) {
  const Field::Type type = field.GetType();
  if (type == Field::e_choice) return FitChoices(field, value);
  return type == Field::e_text || HasState(field, value) ? nullptr : &value;
}

// An old answer doesn't go for one that the field can't show.
std::vector<UnmergedData::Choice> MergeValues(const SDFDoc& doc, Values values) {
  std::vector<UnmergedData::Choice> unknown;
  acroforms::FieldRefresher refresher;
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    if (!FDF::HasValueToExchange(FDF::FindType(*leaf))) continue;
    try {
      if (auto entry = values.extract(leaf->GetName().Units())) {
        const std::unique_ptr<Obj> value = FitValue(*leaf, std::move(entry.mapped()));
        const bool is_old = value && value->IsValueEqual(leaf->GetValue());
        if (const Obj* const choice = value && !is_old ? FindUnknownChoice(*leaf, *value) : nullptr) {
          unknown.push_back({leaf->GetName(), FDF::GetTextOf(choice)});
        } else {
          refresher.SetValue(*leaf, value.get());
        }
      }
      refresher.DrawIfMissing(*leaf);
    } catch (const Common::Exception&) {
      // The field has its value, but a widget is too damaged to show it. Other viewers may do better.
      acroforms::GetAcroForm(doc)->PutBool(SDF::e_NeedAppearances, true);
    }
  }
  return unknown;
}

}  // namespace

UnmergedData IMPL_FLX_PDFDocFDFMerge(SDFDoc& doc, const FDF::FDFDoc& data) {
  FLX_CHECK_AS(SDF::WrongPassword, !doc.GetImpl().IsLocked() && !data.GetSDFDoc().GetImpl().IsLocked(), "Document authorization failed.");
  const Obj* const annots = data.GetFDF()->FindObj(SDF::e_Annots);
  // What may fail comes first: reading the values, and copying the annotations.
  Values values = ReadValues(data);
  UnmergedData rest;
  if (annots && annots->IsArray()) rest.annots = FDF::MergeAnnots(doc, *annots);
  rest.choices = MergeValues(doc, std::move(values));
  return rest;
}

UnmergedData PDFDoc::FDFMerge(const FDF::FDFDoc& data) { return IMPL_FLX_PDFDocFDFMerge(*mp_doc, data); }

}  // namespace flx::PDF
