// From an FDF document into a PDF document.
#include <cmath>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "FDF/AnnotCloner.h"
#include "FDF/FieldValues.h"
#include "FDF/FormData.h"
#include "FDF/XFDF/XFDFAppearance.h"
#include "FDF/XFDF/XFDFRichText.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/IO/ExtBufInputFilter.h"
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

// What the document has already of the annotations that come.
class KnownAnnots {
public:
  // Each is found only once, should two of the new ones be alike.
  void Find(Obj& page, Obj& copy) {
    const auto [names, is_new] = m_names.try_emplace(page.GetDirect());
    if (is_new) names->second = ReadNames(page);
    if (const auto found = names->second.extract(GetName(copy)))
      m_known.emplace(copy.GetDirect(), found.mapped());
  }

  // Replaces what is known. The annotation itself stays, for those that refer to it. False for a new one.
  bool Replace(const Obj& copy) {
    if (m_replaced_popups.contains(copy.GetDirect())) return true;
    const auto known = m_known.find(copy.GetDirect());
    if (known == m_known.end()) return false;
    Obj& annot = *known->second;
    Obj* appearance = nullptr;
    bool is_other = false, looks_other = false;
    for (SDF::DictIterator entry = copy.DictBegin(); entry != copy.DictEnd(); ++entry) {
      const std::string_view key = entry.Key().GetName();
      if (key == "P" || key == "Page" || key == "Popup" || key == "StructParent") continue;
      if (key == "AP") {
        appearance = entry.Value();
        continue;
      }
      const Obj* const old_value = annot.FindObj(entry.Key());
      if (old_value && IsAlike(*old_value, *entry.Value())) continue;
      if (old_value && key == "RC" && IsSameRichText(*old_value, *entry.Value())) continue;
      if (old_value && key == "DS" && IsShownStyle(annot, *entry.Value())) continue;
      // XFDF adds entries that say nothing new.
      const bool is_change = old_value || key == "C" || key == "IC" || key == "Contents";
      is_other |= is_change;
      looks_other |= is_change && key != "M" && key != "FS";
      SDF::PutValue(annot, entry.Key(), entry.Value());
    }
    // XFDF brings no appearances but coarse pictures of stamps, so the old one stays while it fits.
    if (!appearance) {
      if (looks_other) annot.Erase(SDF::e_AP);
    } else if (is_other || !annot.FindObj(SDF::e_AP) || Annot(&annot).GetType() != Annot::e_Stamp) {
      SDF::PutValue(annot, SDF::e_AP, appearance);
    }
    return true;
  }

  // Leads from the copies to what stays in their place.
  void Redirect(const std::vector<Obj*>& copies) {
    for (Obj* const copy : copies) {
      for (const char* const key : {"IRT", "Parent"}) {
        const Obj* const target = SDF::FindDict(copy, key);
        const auto known = target ? m_known.find(target->GetDirect()) : m_known.end();
        if (known != m_known.end()) copy->Put(key, known->second);
      }
      Obj* const popup = SDF::FindDict(copy, SDF::e_Popup);
      if (!popup) continue;
      const auto known = m_known.find(copy->GetDirect());
      if (known == m_known.end()) continue;
      if (SDF::FindDict(known->second, SDF::e_Popup)) {
        m_replaced_popups.insert(popup->GetDirect());
      } else {
        SDF::PutValue(*known->second, SDF::e_Popup, popup);
      }
    }
  }

private:
  using Names = std::unordered_multimap<std::u16string, Obj*>;

  // XML changes white space.
  static std::u16string GetLetters(const Obj* text) {
    std::u16string letters = SDF::GetText(text).Units();
    std::erase_if(letters, [](char16_t unit) { return unit <= u' '; });
    return letters;
  }

  // But for what a way through XFDF changes. Only the first levels are compared so.
  static bool IsAlike(const Obj& old_value, const Obj& value, int level_count = 3) {
    if (old_value.IsNumber() && value.IsNumber())
      return std::fabs(old_value.GetNumber() - value.GetNumber()) < 0.01;
    if (old_value.IsString() && value.IsString()) return GetLetters(&old_value) == GetLetters(&value);
    if (level_count > 1 && old_value.IsArray() && value.IsArray() && old_value.Size() == value.Size()) {
      for (std::size_t i = 0; i < value.Size(); ++i) {
        if (!IsAlike(*old_value.GetAt(i), *value.GetAt(i), level_count - 1)) return false;
      }
      return true;
    }
    if (level_count > 1 && old_value.IsDict() && value.IsDict()) {
      // The old one may have more to say.
      for (SDF::DictIterator entry = value.DictBegin(); entry != value.DictEnd(); ++entry) {
        const Obj* const old_entry = old_value.FindObj(entry.Key());
        if (!old_entry || !IsAlike(*old_entry, *entry.Value(), level_count - 1)) return false;
      }
      return true;
    }
    return old_value.IsValueEqual(&value);
  }

  // XFDF brings the same markup in other words.
  static bool IsSameRichText(const Obj& old_value, const Obj& value) {
    const auto markup = FDF::ToEmbeddableMarkup(SDF::GetText(&old_value).ConvertToUtf8());
    if (!markup) return false;
    const std::string file = "<text><contents-richtext>" + *markup + "</contents-richtext></text>";
    const FDF::FDFDoc data =
        FDF::FDFDoc::CreateFromXFDF(std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(file)));
    const Obj* const text = data.GetFDF()->FindObj(SDF::e_Annots)->GetAt(0)->FindObj("RC");
    return text && GetLetters(text) == GetLetters(&value);
  }

  // XFDF has the style that a free text shows, whatever its entries say.
  static bool IsShownStyle(Obj& annot, const Obj& style) {
    if (Annot(&annot).GetType() != Annot::e_FreeText) return false;
    const auto shown = FDF::AnalyzeFreeTextStyle(annot);
    return shown && FDF::FromUtf8(shown->default_style) == SDF::GetText(&style);
  }

  // Many programs give their comments no names. Those are known by what they say, and where.
  static std::u16string GetName(const Obj& annot) {
    const Obj* const name = annot.FindObj(SDF::e_NM);
    if (name && name->IsString()) return SDF::GetText(name).Units();
    std::string place = SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype));
    const Obj* const rect = SDF::FindArray(&annot, SDF::e_Rect);
    for (std::size_t i = 0; rect && i < rect->Size(); ++i)
      place += ' ' + std::to_string(Common::Round(SDF::AsNumber(rect->GetAt(i)).value_or(0)));
    return u"\n" + UString(place, UString::e_bytes).Units() + GetLetters(annot.FindObj(SDF::e_Contents));
  }

  static Names ReadNames(const Obj& page) {
    Names names;
    Obj* const annots = SDF::FindArray(&page, SDF::e_Annots);
    for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
      if (!Annot(annots->GetAt(i)).IsValid() || FDF::IsWidget(*annots->GetAt(i))) continue;
      Obj* const annot = SDF::MakeElementIndirect(*annots, i);
      names.emplace(GetName(*annot), annot);
    }
    return names;
  }

  std::unordered_map<const Obj*, Names> m_names;
  std::unordered_map<const Obj*, Obj*> m_known;
  std::unordered_set<const Obj*> m_replaced_popups;
};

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
  KnownAnnots known;
  for (std::size_t i = 0; i < copies.size(); ++i) known.Find(*places.GetPage(*annots[i]), *copies[i]);
  known.Redirect(copies);
  for (std::size_t i = 0; i < copies.size(); ++i) {
    if (!known.Replace(*copies[i])) Insert(*places.GetPage(*annots[i]), *copies[i]);
  }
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
