/*
 * Carries out operations on all fields of a document: refreshing appearances, flattening,
 * resetting, and reporting on signatures and on values that don't show. Most of them iterate over
 * the leaves of the field tree or the annotations of each page and leave the drawing to one
 * FieldRefresher for the whole run. Order matters where the form is changed: appearances are drawn
 * before annotations are flattened, and the form's own entries change only after that.
 */
#include "PDF/Forms/FormOperations.h"

#include <exception>
#include <functional>
#include <set>
#include <string>
#include <unordered_set>

#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/Forms/FieldAppearance.h"
#include "PDF/Forms/FieldIterator.h"
#include "PDF/Forms/FieldStyles.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Forms/TextAppearance.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using acroforms::FieldRefresher;
using SDF::Obj;
using SDF::SDFDoc;

namespace {

// A widget that fails doesn't keep the others from being refreshed. The first failure is thrown
// again at the end, so the caller still learns that the result is incomplete.
void RefreshAllWidgets(const SDFDoc& doc, FieldRefresher& refresher) {
  std::exception_ptr first_failure;
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    try {
      refresher.RefreshWidget(*leaf);
    } catch (const Common::Exception&) {
      if (!first_failure) first_failure = std::current_exception();
    }
  }
  if (first_failure) std::rethrow_exception(first_failure);
}

// A signature field counts only once it has a value; an empty one is still waiting to be signed.
bool IsSigned(const SDFDoc& doc) {
  for (FieldIterator leaf(doc); leaf != FieldIterator(); ++leaf) {
    if (SDF::IsNamed(leaf->FindInheritedAttribute(SDF::e_FT), "Sig") &&
        leaf->FindInheritedAttribute(SDF::e_V))
      return true;
  }
  return acroforms::HasPermissionSignature(doc);
}

// The fields that an action lists, with all below them.
class ListedFields {
public:
  // An entry may be a name or a field dictionary. Both end up as full names, so one lookup serves
  // for either.
  explicit ListedFields(const Obj* list) {
    for (std::size_t i = 0; list && i < list->Size(); ++i) {
      Obj* const entry = list->GetAt(i);
      if (entry->IsString()) m_names.insert(SDF::GetText(entry).Units());
      if (entry->IsDict()) m_names.insert(Field(entry).GetName().Units());
    }
  }

  bool IsEmpty() const { return m_names.empty(); }
  bool Contains(const Field& field) const {
    const UString full_name = field.GetName();
    // Tries the name and then each of its parents: for "a.b.c" also "a.b" and "a". The view points
    // into full_name, which therefore has to stay alive.
    for (std::u16string_view name = full_name.Units(); !m_names.contains(name);) {
      const std::size_t dot = name.rfind(u'.');
      if (dot == name.npos) return false;
      name = name.substr(0, dot);
    }
    return true;
  }

private:
  // The transparent comparison lets Contains look up a view without building a string.
  std::set<std::u16string, std::less<>> m_names;
};

}  // namespace

bool acroforms::NeedsAppearances(const SDFDoc& doc) {
  const Obj* const form = GetAcroForm(doc);
  const Obj* const flag = form ? form->FindObj(SDF::e_NeedAppearances) : nullptr;
  return flag && flag->IsBool() && flag->GetBool();
}

void acroforms::DrawValues(const Page& page, bool draws_all, FieldRefresher& refresher) {
  const Obj* const annots = SDF::FindArray(page.GetSDFObj(), SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
    Annot annot(annots->GetAt(i));
    if (!annot.IsValid() || annot.GetType() != Annot::e_Widget || annot.GetFlag(Annot::e_hidden)) continue;
    // Text must stand upright on this page.
    if (SDF::GetReference(page.GetSDFObj())) annot.SetPage(page);
    const Field widget(annot.GetSDFObj());
    // Drawing all replaces appearances that exist, while the other branch only fills gaps.
    draws_all ? refresher.RefreshWidget(widget) : refresher.DrawIfMissing(widget);
  }
}

void IMPL_FLX_PDFDocRefreshFieldAppearances(SDFDoc& doc) {
  FieldRefresher refresher;
  RefreshAllWidgets(doc, refresher);
}

void IMPL_FLX_PDFDocCheckNeedAppearances(SDFDoc& doc) {
  try {
    // New appearances would alter a signed document or one that declares PDF/A conformance, so
    // both are left alone.
    if (doc.GetImpl().GetPDFALevel() != 0 || !acroforms::NeedsAppearances(doc) || IsSigned(doc)) return;
    FieldRefresher refresher;
    refresher.KeepXFA();
    refresher.KeepArtwork();
    RefreshAllWidgets(doc, refresher);
    // Another viewer may have a font for what can't be seen.
    if (Fnt::CountMissingCharacters(doc) > 0) return;
    // Reached only if no widget failed. The form exists, since its flag was found above.
    acroforms::GetAcroForm(doc)->PutBool(SDF::e_NeedAppearances, false);
  } catch (const std::exception&) {
    // The form goes on asking, so other viewers will try.
  }
}

void IMPL_FLX_PDFDocFlattenAnnotations(SDFDoc& doc, bool widgets_only, bool keeps_hidden_comments) {
  // Read once for all pages, while the form is still there.
  const bool needs_appearances = acroforms::NeedsAppearances(doc);
  FieldRefresher refresher;
  refresher.KeepArtwork();
  const auto is_chosen = [=](const Annot& annot) {
    // A page can't hold where a link leads, nor a file.
    if (annot.GetType() == Annot::e_Link || annot.GetType() == Annot::e_FileAttachment) return false;
    // With widgets_only, hidden annotations of other types are chosen too, unless the caller keeps
    // them.
    return !widgets_only || annot.GetType() == Annot::e_Widget ||
           (!keeps_hidden_comments && annot.GetFlag(Annot::e_hidden));
  };
  for (PageIterator page(SDF::FindDict(doc.GetRoot(), SDF::e_Pages), 1); page.GetPageNumber() != 0; ++page) {
    // A value that no appearance shows would be lost.
    acroforms::DrawValues(*page, needs_appearances, refresher);
    Annots::FlattenAnnotations(*page, is_chosen);
  }
  // Comes last, because drawing the values still looks up the form's default appearance and
  // resources.
  doc.GetRoot()->Erase(SDF::e_AcroForm);
}

void acroforms::ResetForm(const Obj& action) {
  const ListedFields listed(SDF::FindArray(&action, SDF::e_Fields));
  const Obj* const flags = action.FindObj(SDF::e_Flags);
  // The lowest bit turns the list around: the listed fields are then the ones to leave alone.
  const bool excludes = flags && flags->IsNumber() && (SDF::GetInteger(flags) & 1) != 0;
  FieldRefresher refresher;
  std::unordered_set<const Obj*> seen;
  for (FieldIterator leaf(*action.GetDoc()); leaf != FieldIterator(); ++leaf) {
    const Obj* const field = FindFieldNode(leaf->GetSDFObj());
    // Several widgets can belong to one field, which is reset only once.
    if (!field || !seen.insert(field).second) continue;
    // An empty list means all fields, whatever the flag says. Otherwise a listed field is reset
    // when the flag is off, and an unlisted one when it is on.
    if (listed.IsEmpty() || listed.Contains(*leaf) != excludes)
      refresher.SetValue(*leaf, leaf->FindInheritedAttribute(SDF::e_DV));
  }
}

// Either kind counts: a certifying signature under DocMDP or one that grants usage rights under
// UR3.
bool acroforms::HasPermissionSignature(const SDFDoc& doc) {
  const Obj* const permissions = SDF::FindDict(doc.GetRoot(), SDF::e_Perms);
  return permissions && (permissions->FindObj(SDF::e_DocMDP) || permissions->FindObj(SDF::e_UR3));
}

// True if the field has at least one visible widget with an area and none of those paints
// anything. Without such a widget the answer is false, as there is no place that could be blank.
bool acroforms::IsBlank(const Field& field) {
  ElementReader reader;
  // A std::function, because the lambda calls itself for forms nested in the appearance.
  const std::function<bool()> shows_anything = [&] {
    while (const Element* const element = reader.Next()) {
      if (element->GetType() != Element::e_form) {
        if (IsPaintingElement(*element)) return true;
        continue;
      }
      reader.FormBegin();
      const bool is_shown = shows_anything();
      // Closes the nested form even when something was found, so that the reader is back at the
      // outer level.
      reader.End();
      if (is_shown) return true;
    }
    return false;
  };
  bool has_place = false;
  for (Obj* const widget : FindWidgets(field.GetSDFObj())) {
    const Annot annot(widget);
    const Rect box = annot.GetRect();
    if (box.x1 == box.x2 || box.y1 == box.y2 || annot.GetFlag(Annot::e_hidden)) continue;
    has_place = true;
    Obj* const appearance = annot.GetAppearance();
    if (!appearance || !appearance->IsStream()) continue;
    reader.Begin(appearance);
    const bool is_shown = shows_anything();
    // Closes whatever is still open before the next widget begins.
    while (!reader.End()) {
    }
    if (is_shown) return false;
  }
  return has_place;
}

// Without a certifying signature everything is allowed. Level 1 permits no changes, 2 permits
// values and 3 also comments.
acroforms::AllowedChanges acroforms::GetAllowedChanges(const SDFDoc& doc) {
  const Obj* const signature = SDF::FindDict(SDF::FindDict(doc.GetRoot(), SDF::e_Perms), SDF::e_DocMDP);
  if (!signature) return AllowedChanges::all;
  const Obj* const references = SDF::FindArray(signature, "Reference");
  for (std::size_t i = 0; references && i < references->Size(); ++i) {
    const Obj* const reference = references->GetAt(i);
    if (!reference->IsDict() || !SDF::IsNamed(reference->FindObj("TransformMethod"), "DocMDP")) continue;
    const Obj* const parameters = SDF::FindDict(reference, "TransformParams");
    // A missing level counts as 2, and so does a signature without a matching reference, which
    // ends at the last return.
    const double level = SDF::AsNumber(parameters ? parameters->FindObj(SDF::e_P) : nullptr).value_or(2);
    return level < 2 ? AllowedChanges::none : level < 3 ? AllowedChanges::values : AllowedChanges::comments;
  }
  return AllowedChanges::values;
}

std::vector<UString> acroforms::FindCutValues(const SDFDoc& doc) {
  std::vector<UString> names;
  // Shared by all widgets, so that fonts and styles are prepared once and not for each field.
  FieldStyles styles;
  for (FieldIterator widget(doc); widget != FieldIterator(); ++widget) {
    if (!widget->IsValid() || !widget->IsMergedWithWidget()) continue;
    const Field::Type type = widget->GetType();
    // Compares with the last name only, which is enough for widgets of one field that follow each
    // other.
    if ((type == Field::e_text || type == Field::e_choice) && !FitsTextAppearance(*widget, styles) &&
        (names.empty() || names.back() != widget->GetName()))
      names.push_back(widget->GetName());
  }
  return names;
}

}  // namespace flx::PDF
