// From an FDF document into a PDF document.
#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "FDF/AnnotMerger.h"
#include "FDF/FieldValues.h"
#include "FDF/FormData.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Forms/FieldAppearance.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/Damage.h"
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

bool HasStates(Field::Type type) { return type == Field::e_check || type == Field::e_radio; }

// XFDF has only texts, while buttons need names.
std::unique_ptr<Obj> FitValue(const Field& field, const Obj* value) {
  if (!value) return nullptr;
  const Field::Type type = field.GetType();
  const bool fits = HasStates(type) ? value->IsName() : value->IsString();
  if (fits || (value->IsArray() && type == Field::e_choice)) return std::unique_ptr<Obj>(value->Clone());
  // The others have room for one value only.
  const Obj* const single = value->IsArray() && value->Size() > 0 ? value->GetAt(value->Size() - 1) : value;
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

// Empty for a button that is off.
UString GetAnswer(const Field& field) {
  UString answer = field.GetValueAsString();
  return HasStates(field.GetType()) && acroforms::IsOffStateName(answer.ConvertToUtf8().c_str()) ? UString()
                                                                                                 : answer;
}

// Files that were joined can have several fields of one name. Where their answers differ, they come from
// several people.
using Namesakes = std::vector<Field>;

// An old answer doesn't go for one that the field can't show. Notes the choice that it doesn't have, and an
// answer that is lost.
void SetValue(const Namesakes& fields, const Obj* value, acroforms::FieldRefresher& refresher,
              UnmergedData& rest) {
  std::unique_ptr<Obj> unknown;
  const UString name = fields.front().GetName(), old_answer = GetAnswer(fields.front());
  std::vector<std::pair<Field, std::unique_ptr<Obj>>> takers;
  bool is_taken = false;
  for (const Field& field : fields) {
    const UString answer = GetAnswer(field);
    if (!HasStates(field.GetType()) && !answer.IsEmpty() && answer != old_answer) continue;
    std::unique_ptr<Obj> own = FitValue(field, value);
    const Obj* const old_value = field.GetValue();
    const bool is_old = own ? own->IsValueEqual(old_value) : !old_value;
    const Obj* const choice = is_old || !own ? nullptr : FindUnknownChoice(field, *own);
    if (choice) unknown.reset(choice->Clone());
    is_taken |= !choice;
    // Of radio buttons, one goes on and the others off.
    if (!choice || HasStates(field.GetType())) takers.emplace_back(field, std::move(own));
    // An export has the value of the first. The others keep theirs until somebody changes that.
    if (is_old && &field == &fields.front()) break;
  }
  if (!is_taken) return rest.choices.push_back({name, FDF::GetTextOf(unknown.get())});
  // Of radio buttons, another one may be on.
  bool has_answer = false;
  for (const auto& [field, own] : takers) {
    refresher.SetValue(field, own.get());
    has_answer |= !GetAnswer(field).IsEmpty();
  }
  if (!old_answer.IsEmpty() && !has_answer) rest.lost_answers.push_back({name, old_answer});
}

void MergeValues(SDFDoc& doc, const Values& values, UnmergedData& rest) {
  std::unordered_map<std::u16string, Namesakes> fields;
  std::unordered_set<const Obj*> seen;
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    SDF::SkipDamage([&] {
      const Obj* const node = acroforms::FindFieldNode(leaf->GetSDFObj());
      if (node && FDF::HasValueToExchange(FDF::FindType(*leaf)) && seen.insert(node->GetDirect()).second)
        fields[leaf->GetName().Units()].push_back(*leaf);
    });
  }
  acroforms::FieldRefresher refresher;
  bool is_all_drawn = true, has_formats = false;
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    if (!FDF::HasValueToExchange(FDF::FindType(*leaf))) continue;
    try {
      // Scripts that show a number or a date as people write it.
      const Obj* const actions = SDF::FindDict(acroforms::GetFieldNode(leaf->GetSDFObj()), "AA");
      has_formats |= actions && actions->FindObj("F");
      const UString name = leaf->GetName();
      const auto value = values.find(name.Units());
      if (value != values.end()) {
        const Namesakes namesakes = std::exchange(fields[name.Units()], {});
        if (!namesakes.empty()) SetValue(namesakes, value->second.get(), refresher, rest);
      }
      refresher.DrawIfMissing(*leaf);
    } catch (const Common::Exception&) {
      // The field has its value, but a widget is too damaged to show it.
      is_all_drawn = false;
    }
  }
  if (!is_all_drawn) {
    // Other viewers may do better.
    acroforms::GetAcroForm(doc)->PutBool(SDF::e_NeedAppearances, true);
  } else if (!values.empty() && !has_formats) {
    IMPL_FLX_PDFDocCheckNeedAppearances(doc);
  }
}

}  // namespace

UnmergedData IMPL_FLX_PDFDocFDFMerge(SDFDoc& doc, const FDF::FDFDoc& data) {
  FLX_CHECK_AS(SDF::WrongPassword, !doc.GetImpl().IsLocked() && !data.GetSDFDoc().GetImpl().IsLocked(), "Document authorization failed.");
  const Obj* const annots = data.GetFDF()->FindObj(SDF::e_Annots);
  // What may fail comes first: reading the values, and copying the annotations.
  const Values values = ReadValues(data);
  UnmergedData rest;
  if (annots && annots->IsArray()) rest.annots = FDF::MergeAnnots(doc, *annots);
  MergeValues(doc, values, rest);
  return rest;
}

UnmergedData PDFDoc::FDFMerge(const FDF::FDFDoc& data) { return IMPL_FLX_PDFDocFDFMerge(*mp_doc, data); }

}  // namespace flx::PDF
