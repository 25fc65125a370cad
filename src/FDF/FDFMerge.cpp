// From an FDF document into a PDF document.
#include <optional>
#include <string>
#include <unordered_map>

#include "Common/Exception.h"
#include "FDF/AnnotCloner.h"
#include "FDF/FieldValues.h"
#include "FDF/FormData.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Forms/FieldAppearance.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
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

// --- Annotations

// The page that a number stands for, of which the first page has `first`. Null when there is none.
Obj* FindPage(const std::vector<Obj*>& pages, const Obj* number, int first) {
  const double index = SDF::AsNumber(number).value_or(-1) - first;
  return index >= 0 && index < static_cast<double>(pages.size()) ? pages[static_cast<std::size_t>(index)]
                                                                 : nullptr;
}

// Where the entries of an FDF's /Annots go.
class AnnotPlaces {
public:
  AnnotPlaces(const Obj& annots, const std::vector<Obj*>& pages) {
    for (std::size_t i = 0; i < annots.Size(); ++i) {
      Obj* const annot = annots.GetAt(i);
      if (!Annot(annot).IsValid()) continue;
      Obj* const page = FDF::IsWidget(*annot) ? nullptr : FindPage(pages, annot->FindObj(SDF::e_Page), 0);
      if (m_pages.emplace(annot->GetDirect(), page).second) m_annots.push_back(annot);
    }
    for (Obj* const annot : m_annots) {
      Follow(SDF::FindDict(annot, SDF::e_Popup), annot);
      Follow(annot, SDF::FindDict(annot, SDF::e_Parent));
    }
  }

  const std::vector<Obj*>& GetAnnots() const { return m_annots; }
  // Null for one that is left out.
  Obj* GetPage(const Obj& annot) const { return m_pages.at(annot.GetDirect()); }

private:
  void Follow(Obj* popup, const Obj* parent) {
    if (!popup || !parent || Annot(popup).GetType() != Annot::e_Popup) return;
    const auto place = m_pages.find(parent->GetDirect());
    if (place != m_pages.end()) m_pages[popup->GetDirect()] = place->second;
  }

  std::vector<Obj*> m_annots;
  std::unordered_map<const Obj*, Obj*> m_pages;
};

// In FDF a reply may have the name of the annotation that it answers.
void FixFDFAnnotReplyTo(const std::vector<Obj*>& annots) {
  std::unordered_map<std::u16string, Obj*> by_name;
  for (Obj* const annot : annots) {
    if (const Obj* const name = annot->FindObj(SDF::e_NM)) by_name.emplace(SDF::GetText(name).Units(), annot);
  }
  for (Obj* const annot : annots) {
    const Obj* const name = annot->FindObj("IRT");
    if (!name || !name->IsString()) continue;
    const auto answered = by_name.find(SDF::GetText(name).Units());
    if (answered != by_name.end() && answered->second != annot) annot->Put("IRT", answered->second);
  }
}

void Insert(Obj& page, Obj& annot) {
  for (Obj* const dict : {&annot, SDF::FindDict(&annot, SDF::e_Popup)}) {
    if (!dict) continue;
    dict->Erase(SDF::e_Page);
    dict->Erase("StructParent");
  }
  if (!SDF::FindArray(&page, SDF::e_Annots)) page.Erase(SDF::e_Annots);
  Page(&page).AnnotPushBack(Annot(&annot));
}

void MergeAnnots(SDFDoc& doc, const Obj& listed) {
  const std::vector<Obj*> pages = FDF::ListPages(doc);
  FDF::AnnotCloner cloner(doc, [&pages](const Obj& number) {
    Obj* const page = FindPage(pages, &number, 1);
    return SDF::OwnedValue(page ? SDF::GetReference(page) : nullptr);
  });
  const AnnotPlaces places(listed, pages);
  std::vector<Obj*> annots;
  for (Obj* const annot : places.GetAnnots())
    places.GetPage(*annot) ? annots.push_back(annot) : cloner.LeaveOut(*annot);

  const std::vector<Obj*> copies = cloner.Copy(annots);
  FixFDFAnnotReplyTo(copies);
  for (std::size_t i = 0; i < copies.size(); ++i) Insert(*places.GetPage(*annots[i]), *copies[i]);
}

}  // namespace

void IMPL_FLX_PDFDocFDFMerge(SDFDoc& doc, const FDF::FDFDoc& data) {
  FLX_CHECK_AS(SDF::WrongPassword, !doc.GetImpl().IsLocked() && !data.GetSDFDoc().GetImpl().IsLocked(), "Document authorization failed.");
  const Obj* const annots = data.GetFDF()->FindObj(SDF::e_Annots);
  // What may fail comes first: reading the values, and copying the annotations.
  Values values = ReadValues(data);
  if (annots && annots->IsArray()) MergeAnnots(doc, *annots);
  MergeValues(doc, std::move(values));
}

void PDFDoc::FDFMerge(const FDF::FDFDoc& data) { IMPL_FLX_PDFDocFDFMerge(*mp_doc, data); }

}  // namespace flx::PDF
