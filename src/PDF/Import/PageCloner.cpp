/*
 * Decides what a copy of pages takes along. The constructor notes the pages, their annotations and
 * the entries of both that are to be left out. IsSkipped then answers from these sets, and by the
 * tests of CloneLimits for what the sets don't know, while MakeSubstitute says what may stand in
 * for a skipped object. The static functions clean the finished copies of entries that could not
 * be told apart while copying.
 */
#include "PDF/Import/PageCloner.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "PDF/Annots/Annot.h"
#include "PDF/Import/CloneLimits.h"
#include "PDF/Navigation/Action.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// A list of what may stay: any other entry, such as /Parent or /StructParents, is left out of the
// copy.
constexpr std::string_view s_page_keys[] = {
    "Type",      "Contents",     "Resources",    "MediaBox", "CropBox", "Rotate",
    "Thumb",     "BleedBox",     "TrimBox",      "ArtBox",   "Group",   "Annots",
    "PZ",        "LastModified", "BoxColorInfo", "Dur",      "Trans",   "Metadata",
    "PieceInfo", "Tabs",         "UserUnit",     "VP",       "AA",      "TemplateInstantiated"};

bool IsUnwantedInPage(const SDF::Name& key) {
  return std::find(std::begin(s_page_keys), std::end(s_page_keys), key.GetName()) == std::end(s_page_keys);
}

// Actions that the import makes anew, where they lead to pages that are copied too.
bool IsUnwantedAction(const Obj& action) {
  if (!SDF::Exists(&action)) return false;
  const Action::Type type = IMPL_FLX_ActionGetType(&action);
  return type == Action::e_GoTo || type == Action::e_Rendition;
}

bool IsUnwantedInAnnot(const Obj& page, Annot::Type type, const SDF::Name& key, const Obj& value) {
  const std::string_view name = key.GetName();
  // A reference to the annotation's own page is kept, while one to another page would bring that
  // page along.
  if (name == "P") return value.IsIndirect() && !value.IsEqual(&page);
  // The parent field leads to its other widgets, which may be on pages that aren't copied.
  if (type == Annot::e_Widget && name == "Parent") return value.IsIndirect();
  if (type == Annot::e_Widget && name == "Kids") return true;
  if (type == Annot::e_Link && name == "Dest") return true;
  const bool has_action = type == Annot::e_Widget || type == Annot::e_Link || type == Annot::e_Screen;
  return has_action && name == "A" && IsUnwantedAction(value);
}

template <class IsUnwanted>
void EraseEntries(Obj& dict, const IsUnwanted& is_unwanted) {
  // The keys are collected first, so that the dictionary doesn't change under its iterator.
  std::vector<SDF::Name> keys;
  for (SDF::DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry) {
    if (is_unwanted(entry.Key())) keys.push_back(entry.Key());
  }
  for (const SDF::Name& key : keys) dict.Erase(key);
}

bool IsStructureDestination(const Obj& array) {
  // A destination such as [element /Fit], whose target is a structure element instead of a page.
  // Following it would take in the structure tree.
  return array.Size() >= 2 && array.GetAt(0)->IsDict() && array.GetAt(1)->IsName() &&
         IsInStructureTree(*array.GetAt(0));
}

bool IsAnnot(const Obj& dict) {
  return SDF::IsNamed(dict.FindObj(SDF::e_Type), "Annot") ||
         (dict.FindObj(SDF::e_Subtype) && dict.FindObj(SDF::e_Rect));
}

}  // namespace

PageCloner::PageCloner(SDF::DocImpl& target, const std::vector<Page>& pages) : ImportObjClonerBase(target) {
  for (const Page& page : pages) m_pages.insert(page.GetSDFObj()->GetDirect());
  for (const Page& page : pages) AddPage(*page.GetSDFObj());
}

void PageCloner::AddPage(const Obj& page) {
  Exclude(&page, [](const SDF::Name& key, const Obj&) { return IsUnwantedInPage(key); });
  const IsUnwanted is_unwanted_action = [](const SDF::Name&, const Obj& value) {
    return IsUnwantedAction(value);
  };
  Exclude(page.FindObj(SDF::e_AA), is_unwanted_action);
  const Obj* const annots = page.FindObj(SDF::e_Annots);
  if (!annots || !annots->IsArray()) return;
  // Noted so that MakeSubstitute can tell a gap in a list of annotations from one in any other
  // array.
  m_annot_arrays.insert(annots->GetDirect());
  for (std::size_t i = 0; i < annots->Size(); ++i) {
    const Obj* const annot = annots->GetAt(i);
    // A page that is wrongly listed as an annotation must not get into m_annots, because IsSkipped
    // lets everything in there pass.
    if (!Annot(const_cast<Obj*>(annot)).IsValid() || IsInPageTree(*annot)) continue;
    m_annots.insert(annot->GetDirect());
    const Annot::Type type = Annot(const_cast<Obj*>(annot)).GetType();
    Exclude(annot, [&page, type](const SDF::Name& key, const Obj& value) {
      return IsUnwantedInAnnot(page, type, key, value);
    });
    if (type == Annot::e_Widget || type == Annot::e_Screen)
      Exclude(annot->FindObj(SDF::e_AA), is_unwanted_action);
  }
}

void PageCloner::Exclude(const Obj* dict, const IsUnwanted& is_unwanted) {
  if (!dict || !dict->IsDict()) return;
  dict = dict->GetDirect();
  // IsSkipped sees a container and a value but no key, so entries are stored as such pairs. If an
  // unwanted /Foo and /Contents both refer to object 12, the first loop excludes the pair and the
  // second allows it again, since the page needs its contents. /Foo then comes along, and
  // EraseUnwanted removes it from the copy. Direct values belong to one key and need no second
  // look.
  for (SDF::DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
    if (is_unwanted(entry.Key(), *entry.Value())) m_excluded.insert({dict, entry.Value()});
  }
  // Two keys may refer to the same object.
  for (SDF::DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
    if (entry.Value()->IsIndirect() && !is_unwanted(entry.Key(), *entry.Value()))
      m_excluded.erase({dict, entry.Value()});
  }
}

void PageCloner::EraseUnwanted(Obj& copy) { EraseEntries(copy, IsUnwantedInPage); }

void PageCloner::EraseUnwantedOfAnnot(const Obj& page, const Obj& annot, Obj& copy) {
  const Annot::Type type = Annot(const_cast<Obj*>(&annot)).GetType();
  EraseEntries(copy, [&](const SDF::Name& key) {
    // Judged by the value in the original, because references in the copy no longer lead to the
    // original page. A key that the original lacks is kept.
    const Obj* const value = annot.FindObj(key);
    return value && IsUnwantedInAnnot(page, type, key, *value);
  });
}

bool PageCloner::IsSkipped(const Obj* container, const Obj* obj) const {
  // Only entries of dictionaries are excluded, so arrays needn't be looked up.
  if (container && !container->IsArray() && m_excluded.contains({container, obj})) return true;
  if (obj->IsArray()) return IsStructureDestination(*obj);
  // Fonts and the like come up again with each page.
  if (!obj->IsDict() || (obj->IsIndirect() && FindCopy(*obj))) return false;
  const Obj* const dict = obj->GetDirect();
  // This has to come before the tests below, which would take the very pages and widgets that are
  // being copied for parts of the page tree and the form.
  if (m_pages.contains(dict) || m_annots.contains(dict)) return false;
  return IsInPageTree(*dict) || IsInForm(*dict) || IsCatalog(*dict) || IsInStructureTree(*dict) ||
         (IsAnnot(*dict) && !IsPopupOfCopiedAnnot(*dict));
}

// Pages don't always list these.
bool PageCloner::IsPopupOfCopiedAnnot(const Obj& annot) const {
  // A popup names the annotation it belongs to as its parent. It comes along only if that one is
  // copied.
  const Obj* const parent = SDF::FindDict(&annot, SDF::e_Parent);
  return parent && m_annots.contains(parent->GetDirect());
}

std::unique_ptr<Obj> PageCloner::MakeSubstitute(const Obj* container, const Obj* obj) const {
  // If the second of three annotations is skipped, a null object takes its place, so the third is
  // still found at index 2. In other containers a field may be replaced by its name.
  if (!container) return nullptr;
  // The annotations of copies are found by their place.
  if (m_annot_arrays.contains(container)) return std::make_unique<SDF::Null>();
  return MakeFieldNameFor(*container, *obj);
}

}  // namespace flx::PDF
