/*
 * Copies annotations by an import in which this class decides, object by object, what comes along.
 * Copy notes the chosen annotations and hands itself to ImportObjs; IsSkipped and MakeSubstitute
 * hold the rules, and MapDestination gives a link its page in the target. Fonts, repeated
 * annotations and /Dest entries are seen to afterwards, once the copies exist. LeaveOut has to be
 * called before Copy, since the rules read the sets that both fill.
 */
#include "FDF/AnnotCloner.h"

#include <algorithm>

#include "PDF/Forms/Field.h"
#include "PDF/Import/CloneLimits.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

// Compares pointers, so only the very object under /D counts, and only where /S makes the
// dictionary a GoTo action.
bool IsGoToTarget(const Obj* container, const Obj* obj) {
  return container && container->IsDict() && container->FindObj(SDF::e_D) == obj &&
         SDF::IsNamed(container->FindObj(SDF::e_S), "GoTo");
}

// The field type may stand in a parent of the widget, hence the inherited lookup: a widget without
// its own /FT below a /Sig field keeps its /AP.
bool IsUnwantedInWidget(const Obj& widget, const Obj* value) {
  if (value == widget.FindObj(SDF::e_AP))
    return !SDF::IsNamed(PDF::Field(const_cast<Obj*>(&widget)).FindInheritedAttribute(SDF::e_FT), "Sig");
  constexpr SDF::StdName keys[] = {SDF::e_Parent, SDF::e_Kids, SDF::e_V, SDF::e_MK};
  return std::any_of(std::begin(keys), std::end(keys),
                     [&](auto key) { return value == widget.FindObj(key); });
}

bool LeadsToWholeDocument(const Obj& dict) {
  return dict.FindObj(SDF::e_FDF) || PDF::IsCatalog(dict) || PDF::IsInPageTree(dict) || PDF::IsInForm(dict) ||
         PDF::IsInStructureTree(dict);
}

}  // namespace

bool IsWidget(const Obj& annot) {
  return annot.IsDict() && SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "Widget");
}

std::vector<Obj*> ListPages(const SDF::SDFDoc& doc) {
  std::vector<Obj*> pages;
  PDF::PageIterator page(SDF::FindDict(doc.GetRoot(), SDF::e_Pages), 1);
  for (; page.GetPageNumber() != 0 && page->IsValid(); ++page) pages.push_back(page->GetSDFObj());
  return pages;
}

AnnotCloner::AnnotCloner(SDF::SDFDoc& target, PageMapper map_page)
    : ImportObjClonerBase(target.GetImpl()), m_doc(target), m_map_page(std::move(map_page)) {}

std::vector<Obj*> AnnotCloner::Copy(const std::vector<Obj*>& annots) {
  if (annots.empty()) return {};
  for (const Obj* const annot : annots) m_chosen.insert(annot->GetDirect());
  const std::list<Obj*> imported = m_doc.GetImpl().ImportObjs({annots.begin(), annots.end()}, *this);
  AdoptLibraryFonts(*annots.front()->GetDoc());

  std::vector<Obj*> copies(imported.begin(), imported.end());
  std::unordered_set<const Obj*> seen;
  // An annotation listed twice comes back as the same copy twice. The first place keeps it and the
  // next gets a clone, so that copies[i] stays the counterpart of annots[i].
  for (std::size_t i = 0; i < copies.size(); ++i) {
    // Several pages may show one annotation.
    if (!seen.insert(copies[i]).second) copies[i] = m_doc.AddObj(copies[i]->GetDirect()->Clone());
    TurnDestIntoAction(*annots[i], *copies[i]);
  }
  return copies;
}

// The order of the tests matters. A GoTo target is skipped exactly when MakeSubstitute has a
// mapped one for it. A chosen annotation is settled before the last line, so its own place in a
// form or page tree can't hold it back.
bool AnnotCloner::IsSkipped(const Obj* container, const Obj* obj) const {
  if (IsGoToTarget(container, obj)) return MapDestination(obj) != nullptr;
  if (container && IsWidget(*container) && IsUnwantedInWidget(*container, obj)) return true;
  if (!obj->IsDict()) return false;
  const Obj& dict = *obj->GetDirect();
  // The copy of a widget belongs to no field, so it is of no use to an action.
  if (m_chosen.contains(&dict)) return container && IsWidget(dict);
  return m_left_out.contains(&dict) || LeadsToWholeDocument(dict);
}

std::unique_ptr<Obj> AnnotCloner::MakeSubstitute(const Obj* container, const Obj* obj) const {
  if (IsGoToTarget(container, obj)) return MapDestination(obj);
  return container ? PDF::MakeFieldNameFor(*container, *obj) : nullptr;
}

// An explicit one, since the other document needn't know the name.
std::unique_ptr<Obj> AnnotCloner::MapDestination(const Obj* destination) const {
  const PDF::Destination resolved(const_cast<Obj*>(destination));
  if (!resolved.IsValid()) return nullptr;
  const Obj& array = *resolved.GetExplicitDestObj();
  SDF::OwnedValue page = m_map_page(*array.GetAt(0));
  if (!page) return nullptr;
  auto copy = std::make_unique<SDF::Array>(array.Size());
  copy->PushBack(page.release());
  // Entry 0 is the page, which is replaced already. A container becomes null, so that it brings
  // nothing else along; [page /XYZ 0 700 null] keeps its last four entries.
  for (std::size_t i = 1; i < array.Size(); ++i) {
    const Obj& parameter = *array.GetAt(i)->GetDirect();
    parameter.IsContainer() ? copy->PushBackNull() : copy->PushBack(parameter.Clone());
  }
  return copy;
}

// Without a page in the target, /Dest stays as it was copied. Otherwise it goes, and an /A that is
// there already wins over it.
void AnnotCloner::TurnDestIntoAction(const Obj& annot, Obj& copy) const {
  std::unique_ptr<Obj> destination = MapDestination(annot.FindObj(SDF::e_Dest));
  if (!destination) return;
  copy.Erase(SDF::e_Dest);
  if (copy.FindObj(SDF::e_A)) return;
  Obj* const action = copy.PutDict(SDF::e_A);
  action->PutName(SDF::e_S, SDF::e_GoTo);
  action->Put(SDF::e_D, destination.release());
}

// Fonts that the kit made are completed when their document is saved, which must know them for that.
void AnnotCloner::AdoptLibraryFonts(const SDF::SDFDoc& source) const {
  const Obj* const fonts = source.GetImpl().GetLibraryFonts(false);
  if (!fonts) return;
  for (SDF::DictIterator font = fonts->DictBegin(); font != fonts->DictEnd(); ++font) {
    if (Obj* const copy = FindCopy(*font.Value()))
      m_doc.PutPrivateFont(("Copy" + std::to_string(copy->GetObjNum())).c_str(), copy);
  }
}

}  // namespace flx::FDF
