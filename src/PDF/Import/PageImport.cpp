/*
 * Clones pages of another document in one pass, then mends what a clone can't carry over: layers,
 * inherited page attributes, links, widgets, form resources, calculation order, scripts and
 * outline. IMPL_FLX_PDFDocImportPages runs these steps and fills a map from source pages to
 * copies, by which AnnotFixer and PageImport translate destinations. Fixing starts once that map
 * is complete. Default appearances are finished last of the annotation work, because they need the
 * font names that merging the form resources yields. An import for drawing returns before anything
 * of the form, scripts or outline is merged.
 */
#include "PDF/Import/PageImport.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Forms/Field.h"
#include "PDF/Forms/FieldAppearance.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Import/KnownFields.h"
#include "PDF/Import/PageCloner.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Bookmark.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Group.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/PageTree.h"
#include "SDF/Array.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Document/NameTree.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

// Element 0 is the page of the old destination, so the loop starts at 1 and the given page takes
// its place: [old /XYZ 0 700 null] becomes [page /XYZ 0 700 null]. Elements that are neither
// numbers, names nor nulls are dropped.
Obj* CreateDestForPage(Obj* dest, Obj& page, SDFDoc& doc) {
  Obj* const copy = doc.CreateIndirectArray();
  copy->PushBack(&page);
  const Obj* const explicit_dest = IMPL_FLX_DestinationGetExplicitDestObj(dest);
  for (std::size_t i = 1; i < explicit_dest->Size(); ++i) {
    const Obj& element = *explicit_dest->GetAt(i);
    // Resolved before it is cloned, so that an element held by reference arrives as a plain value
    // and not as a link into the source.
    if (element.IsNumber() || element.IsName()) copy->PushBack(element.GetDirect()->Clone());
    // Viewers read a null as "keep the current value". Leaving it out would shift the parameters
    // behind it.
    if (element.IsNull()) copy->PushBackNull();
  }
  return copy;
}

namespace {

// Where the action leads, as a destination of this document. Null unless that is a page that was copied.
Obj* FindCopiedDest(Obj* action, const PageMap& pages, SDFDoc& doc) {
  if (!IMPL_FLX_ActionIsValid(action) || IMPL_FLX_ActionGetType(action) != Action::e_GoTo) return nullptr;
  const Destination dest(IMPL_FLX_ActionGetDest(action));
  if (!dest.IsValid()) return nullptr;
  // The map is keyed by direct dictionaries, while a destination may hold its page by reference.
  const auto page = pages.find(dest.GetPage()->GetDirect());
  return page == pages.end() ? nullptr : CreateDestForPage(dest.GetSDFObj(), *page->second, doc);
}

// Null for what would take the rest of its document along.
Obj* Import(SDFDoc& doc, Obj* obj, SDF::ImportObjClonerBase& cloner) {
  return cloner.IsSkipped(nullptr, obj) ? nullptr : doc.GetImpl().ImportObjs({obj}, cloner).front();
}

// Fields refer to their fonts by name, and other documents may mean another font by the same one.
using FontNames = std::map<std::string, std::string, std::less<>>;

// What the resource is called among those of the same kind, or is to be called.
std::string FindNameFor(const Obj& resource, const std::string& name, const Obj& known) {
  // Tries the name itself, then name_2, name_3 and so on, until one is free or already stands for
  // an equal resource. If F1 is another font here, but F1_2 is the same one from an earlier
  // import, F1_2 is returned and the caller finds it present.
  std::string result = name;
  for (int i = 2;; ++i) {
    const Obj* const other = known.FindObj(SDF::Name(result));
    if (!other || other->IsValueEqual(&resource)) return result;
    result = name + '_' + std::to_string(i);
  }
}

// Replaces the names within the default appearance string. With Helv now called Helv_2, "/Helv 12
// Tf 0 g" becomes "/Helv_2 12 Tf 0 g". A dictionary without such a string of its own is left
// alone.
void RenameFonts(Obj& field, const FontNames& other_names) {
  const Obj* const appearance = field.FindObj(SDF::e_DA);
  if (other_names.empty() || !appearance || !appearance->IsString()) return;
  std::string operators(Common::AsText({appearance->GetBuffer(), appearance->Size()}));
  for (std::size_t start = operators.find('/'); start != std::string::npos;
       start = operators.find('/', start)) {
    // Moves start past the slash, then looks for the white space or delimiter that ends the name.
    // A name at the very end has none, and the minimum turns that result into the size of the
    // string.
    const std::size_t end = std::min(operators.find_first_of(" \t\r\n\f/[(<", ++start), operators.size());
    const auto other = other_names.find(std::string_view(operators).substr(start, end - start));
    if (other != other_names.end()) operators.replace(start, end - start, other->second);
  }
  field.PutString(SDF::e_DA, operators);
}

// By the fields of the source, those that were made for them, or their widgets.
using FieldMap = std::unordered_map<const Obj*, Obj*>;

// Gives the annotations of copied pages the links and the fields that they had.
class AnnotFixer {
public:
  // Without a cloner the pages stay in their document. The map may be null.
  AnnotFixer(KnownFieldsScope& known_fields, const PageMap* pages, SDF::ImportObjClonerBase* cloner,
             bool for_drawing = false)
      : m_doc(known_fields.GetDoc()),
        m_known_fields(known_fields),
        mp_pages(pages),
        mp_cloner(cloner),
        m_for_drawing(for_drawing) {}

  // Annotations are paired by their index, so the copy's array must still have the order of the
  // source's. The shorter array limits the walk.
  void Fix(Obj& copy, const Obj& source) {
    Obj* const annots = copy.FindObj(SDF::e_Annots);
    const Obj* const source_annots = source.FindObj(SDF::e_Annots);
    if (!annots || !annots->IsArray() || !source_annots || !source_annots->IsArray()) return;
    for (std::size_t i = 0; i < std::min(annots->Size(), source_annots->Size()); ++i) {
      Obj* const annot = source_annots->GetAt(i);
      if (!Annot(annots->GetAt(i)).IsValid() || !Annot(annot).IsValid()) continue;
      // The others can still be mended.
      SDF::SkipDamage([&] {
        // The copy's element is fetched by index at each step, since merging a widget may put
        // another object in its place.
        if (mp_cloner) PageCloner::EraseUnwantedOfAnnot(source, *annot, *annots->GetAt(i));
        const Annot::Type type = Annot(annot).GetType();
        if (type == Annot::e_Widget && m_for_drawing) {
          MakeFieldOfItsOwn(*SDF::MakeElementIndirect(*annots, i), *annot);
        } else if (type == Annot::e_Widget) {
          MergeWidget(copy, *annots, i, *annot);
        }
        if (mp_pages && (type == Annot::e_Widget || type == Annot::e_Link || type == Annot::e_Screen))
          RemapLinks(*annot, *annots->GetAt(i), type);
      });
      // Importing may write streams to a file, and such a failure must be reported.
      for (const auto& [field, key, value] : std::exchange(m_values_to_import, {}))
        if (Obj* const copy = Import(m_doc, value, *mp_cloner)) field->Put(key, copy);
    }
  }

  // Stays false in an import for drawing, and when no widget could be merged. The form then has no
  // new fields to calculate or draw.
  bool HasMergedWidgets() const { return !m_merged.empty(); }
  const FieldMap& GetNewFields() const { return m_new_fields; }
  // Comes last. Widgets of one field may look different, and keep their own style for that.
  void FinishStyles(const FontNames& other_names) {
    // Goes in the order in which styles were put, so a new field has its fonts renamed before its
    // later widgets are compared with it. A widget whose string then equals that of its field
    // drops it and inherits the same text.
    for (Obj* const styled : m_styled) {
      Obj* const field = acroforms::GetFieldNode(styled);
      // A field that got another widget has taken its style along.
      RenameFonts(styled->FindObj(SDF::e_DA) ? *styled : *field, other_names);
      const Obj* const own = styled == field ? nullptr : styled->FindObj(SDF::e_DA);
      if (own && own->IsValueEqual(field->FindObj(SDF::e_DA))) styled->Erase(SDF::e_DA);
    }
  }

private:
  // An attribute whose value still belongs to the source. PutFieldAttributes queues it while
  // damage is being skipped, and Fix imports it after that, before the next annotation. If the
  // import yields null, the field goes without the key.
  struct FieldValue {
    Obj* field;
    SDF::StdName key;
    Obj* value;
  };

  void MergeWidget(Obj& page, Obj& annots, std::size_t index, Obj& source);
  const UString& ChooseName(Obj& source);
  void MakeFieldOfItsOwn(Obj& widget, Obj& source);
  void PutFieldAttributes(Obj& widget, Obj& source, bool is_new_field);
  void RemapLinks(Obj& source, Obj& annot, Annot::Type type);

  SDFDoc& m_doc;
  KnownFieldsScope& m_known_fields;
  // Null leaves links as they are.
  const PageMap* const mp_pages;
  // Null means that source and copy are in one document: widgets are then always cloned, names
  // stay, and values need no import.
  SDF::ImportObjClonerBase* const mp_cloner;
  const bool m_for_drawing;
  // By the field in its document, what it is called here.
  std::unordered_map<const Obj*, UString> m_chosen_names;
  // Pages may share a widget, but a widget has only one page.
  std::unordered_set<const Obj*> m_merged;
  // Keeps the first entry for a source field, as its further widgets find the field already there.
  FieldMap m_new_fields;
  // Dictionaries that were given a default appearance, be it a field or a single widget. Their
  // fonts still have the names of the source until FinishStyles.
  std::vector<Obj*> m_styled;
  std::vector<FieldValue> m_values_to_import;
};

// Asks once for each source field and remembers the answer. All its widgets thus join the same
// field here, even if names added in between would have led to another choice.
const UString& AnnotFixer::ChooseName(Obj& source) {
  const Obj* const field = acroforms::GetFieldNode(&source);
  const auto chosen = m_chosen_names.find(field);
  if (chosen != m_chosen_names.end()) return chosen->second;
  const std::shared_ptr<KnownFields> known = m_known_fields.Get();
  const UString name = known->ChooseName(Field(&source));
  // MergeCalculationOrder reads this flag and then leaves the totals of this source out.
  if (name != Field(&source).GetName()) known->GetSourceForm(*source.GetDoc()).has_other_names = true;
  // References to elements of an unordered_map survive later insertions, so the caller may hold on
  // to the result.
  return m_chosen_names.emplace(field, name).first->second;
}

// Makes the widget at this index part of the field of its name, which is created if need be. The
// annotation array is changed only after that has worked, so a failure leaves the page its old
// widget.
void AnnotFixer::MergeWidget(Obj& page, Obj& annots, std::size_t index, Obj& source) {
  const std::shared_ptr<KnownFields> known = m_known_fields.Get();
  acroforms::FieldNames& names = known->names;
  const UString name = mp_cloner ? ChooseName(source) : Field(&source).GetName();
  const Field::Type type = Field(&source).GetType();
  UString remainder;
  // Has to be asked before the field is created, as the names are handed to that call. If a.b is
  // known, a.b.c leaves a remainder and is new, while a.b leaves none.
  const bool is_new_field = !names.FindDeepest(name, remainder) || !remainder.IsEmpty();

  Obj* widget = SDF::MakeElementIndirect(annots, index);
  // In that case the dictionary already serves another page, and changing its field or page entry
  // would take it away from there. A clone is merged instead.
  const bool is_in_use = !mp_cloner || m_merged.contains(widget);
  if (is_in_use) widget = m_doc.AddObj(widget->GetDirect()->Clone());
  try {
    bool split;
    acroforms::InteractiveFieldCreate(m_doc, name, type, split, widget, &names);
  } catch (...) {
    // The creation may have stopped halfway, so what is known of the fields can't be relied on any
    // more.
    m_known_fields.Distrust();
    // The clone isn't in the annotation array yet and would be left over in the document.
    if (is_in_use) m_doc.GetImpl().FreeObj(static_cast<SDF::Indirect*>(widget));
    throw;
  }
  // The next page that shares this widget will find it here and get a clone.
  m_merged.insert(widget);
  if (is_in_use) annots.Replace(index, widget);
  widget->Put(SDF::e_P, &page);
  PutFieldAttributes(*widget, source, is_new_field);
}

// For its appearance, which may have to be made. No form lists the field, so its name doesn't matter.
void AnnotFixer::MakeFieldOfItsOwn(Obj& widget, Obj& source) {
  // Stands in for the form's list of fields and is gone on return, so the document's form isn't
  // touched.
  SDF::Array unlisted;
  acroforms::CreateFieldNodes(unlisted, UString(u"field"), Field(&source).GetType(), &widget);
  // Passed as new, so no attribute gives way to one that is already there.
  PutFieldAttributes(widget, source, true);
}

// What a field inherited in its document has no place to come from in this one. Fields that were here before
// keep their own.
void AnnotFixer::PutFieldAttributes(Obj& widget, Obj& source, bool is_new_field) {
  // Puts what the source field has or inherits on the field here. Plain values are cloned at once
  // and containers are queued for import, while a default appearance may go to the widget instead.
  Obj* const field = acroforms::GetFieldNode(&widget);
  const Obj& source_field = *acroforms::GetFieldNode(&source)->GetDirect();
  // Keyed by the direct dictionary, as MergeCalculationOrder looks it up. The stored object may
  // later become a mere widget, when the field gets a second one, so readers must go through
  // GetFieldNode again.
  if (is_new_field) m_new_fields.emplace(&source_field, field);
  // Widgets don't inherit these.
  Obj* const actions = source_field.FindObj(SDF::e_AA);
  // Where field and widget are one dictionary, the clone may have its actions already, and those
  // stay.
  if (is_new_field && actions && mp_cloner && !field->FindObj(SDF::e_AA))
    m_values_to_import.push_back({field, SDF::e_AA, actions});
  const Obj* const description = source_field.FindObj(SDF::e_TU);
  if (is_new_field && description) field->PutClone(SDF::e_TU, description->GetDirect());
  for (const SDF::StdName key :
       {SDF::e_Ff, SDF::e_V, SDF::e_DV, SDF::e_DA, SDF::e_Q, SDF::e_Opt, SDF::e_MaxLen, SDF::e_DR}) {
    // Else the form's own hold.
    if (key == SDF::e_DR && !m_for_drawing) continue;
    // The clone may still carry the key from a source where widget and field were one dictionary.
    // Left there, it would hide the value of the field.
    if (field != &widget) widget.Erase(key);
    // Searches from the source widget upwards, since the copy no longer has the parents that may
    // hold the value.
    Obj* value = Field(&source).FindInheritedAttribute(key);
    // Those of the whole form.
    const Obj* const form = !value && (key == SDF::e_DA || key == SDF::e_Q || key == SDF::e_DR) && mp_cloner
                                ? acroforms::GetAcroForm(*source.GetDoc())
                                : nullptr;
    if (form) value = form->FindObj(key);
    // A field that was here before keeps its value. The default appearance goes on nevertheless,
    // because the new widget may look different from the others.
    const bool is_taken = !is_new_field && field->FindObj(key);
    if (!value || (is_taken && key != SDF::e_DA)) continue;
    if (key == SDF::e_DA) {
      // If the field is set in 12 points and this widget in 14, the widget gets a string of its
      // own and the field keeps 12.
      m_styled.push_back(is_taken ? &widget : field);
      // With a cloner the value is from another document, so a reference to it must be resolved
      // first. Within one document it can be cloned as it stands.
      m_styled.back()->PutClone(key, mp_cloner ? value->GetDirect() : value);
      continue;
    }
    // A container, such as the array of choices, may refer to further objects of the source, which
    // a mere clone would still point to. Numbers, names and strings can't.
    const bool needs_import = mp_cloner && value->GetDirect()->IsContainer();
    if (needs_import) {
      m_values_to_import.push_back({field, key, value});
    } else {
      field->PutClone(key, mp_cloner ? value->GetDirect() : value);
    }
  }
}

// Writes destinations anew from the source annotation, because the copy can't name pages of the
// other document. What leads elsewhere or isn't a jump is left as it was cloned.
void AnnotFixer::RemapLinks(Obj& source, Obj& annot, Annot::Type type) {
  const auto put_action = [](Obj& dict, const SDF::Name& key, Obj* dest) {
    // The action is built from its type and destination alone, so nothing else of the source's
    // action comes along.
    Obj* const action = dict.PutDict(key);
    action->PutName(SDF::e_S, SDF::e_GoTo);
    action->Put(SDF::e_D, dest);
  };
  // An action takes precedence over a destination, as the two exclude each other in an annotation.
  Obj* const action = source.FindObj(SDF::e_A);
  if (Obj* const dest = FindCopiedDest(action ? action : source.FindObj(SDF::e_Dest), *mp_pages, m_doc)) {
    // Only links may have a destination of their own.
    if (type == Annot::e_Link) {
      annot.Put(SDF::e_Dest, dest);
    } else {
      put_action(annot, SDF::e_A, dest);
    }
  }
  const Obj* const source_actions = source.FindObj(SDF::e_AA);
  Obj* const actions = annot.FindObj(SDF::e_AA);
  if (!source_actions || !source_actions->IsDict() || !actions || !actions->IsDict()) return;
  // The keys are the events that trigger the actions, so each new action must go back under the
  // key of its source.
  for (SDF::DictIterator entry = source_actions->DictBegin(); entry != source_actions->DictEnd(); ++entry) {
    if (Obj* const dest = FindCopiedDest(entry.Value(), *mp_pages, m_doc))
      put_action(*actions, entry.Key(), dest);
  }
}

// --- The parts of the document that pages rely on

Obj& GetOrPutDict(Obj& dict, const SDF::Name& key) {
  // A value of another type counts as missing and is replaced, so callers can rely on getting a
  // dictionary.
  Obj* const known = dict.FindObj(key);
  return known && known->IsDict() ? *known : *dict.PutDict(key);
}

Obj& GetOrPutArray(Obj& dict, const SDF::Name& key) {
  Obj* const known = dict.FindObj(key);
  return known && known->IsArray() ? *known : *dict.PutArray(key);
}

// Without an array in the source nothing happens, and the target doesn't get an empty one either.
void AppendElements(Obj& target, const Obj& source, const SDF::Name& key) {
  const Obj* const elements = source.FindObj(key);
  if (!elements || !elements->IsArray()) return;
  Obj& array = GetOrPutArray(target, key);
  for (std::size_t i = 0; i < elements->Size(); ++i)
    SDF::InsertValue(array, array.Size(), elements->GetAt(i));
}

// Adds copied layers, and the configuration that came with them, to those of the document.
void MergeLayers(SDFDoc& doc, Obj& config, const Obj& groups) {
  // Both arguments are copies that already belong to this document, so their elements can be
  // listed here without another import.
  Obj& properties = GetOrPutDict(*doc.GetRoot(), SDF::e_OCProperties);
  Obj& all_groups = GetOrPutArray(properties, SDF::e_OCGs);
  for (std::size_t i = 0; i < groups.Size(); ++i)
    SDF::InsertValue(all_groups, all_groups.Size(), groups.GetAt(i));
  Obj& target = GetOrPutDict(properties, SDF::e_D);
  for (const char* const key : {"Order", "RBGroups", "Locked", "AS"}) AppendElements(target, config, key);

  const OCG::Config source_config(&config), target_config(&target);
  // A base state other than OFF counts as visible.
  const auto hides_unlisted = [](const OCG::Config& c) {
    return c.GetInitBaseState() == std::string_view("OFF");
  };
  // With equal base states the lists mean the same in both configurations and can be joined.
  // Otherwise each group is set by itself: if the source hides all but A, and this document shows
  // what isn't listed, B has to be turned off explicitly.
  if (hides_unlisted(source_config) == hides_unlisted(target_config)) {
    for (const char* const key : {"ON", "OFF"}) AppendElements(target, config, key);
    return;
  }
  // What isn't listed would change its state here.
  for (std::size_t i = 0; i < groups.Size(); ++i) {
    const OCG::Group group(groups.GetAt(i));
    group.SetInitialState(target_config, group.GetInitialState(source_config));
  }
}

// The page import, once the pages themselves are copied.
class PageImport {
public:
  // Holds references only, so the documents, the map and the cloner must outlive it.
  PageImport(SDFDoc& doc, const SDFDoc& source, const PageMap& pages, PageCloner& cloner)
      : m_doc(doc), m_source(source), m_pages(pages), m_cloner(cloner) {}

  // Where the source leaves that to viewers. Asked to do it here, they would draw the fields of all other
  // documents anew as well, and some leave signatures blank.
  void DrawValues(const std::vector<Page>& copies) {
    if (!acroforms::NeedsAppearances(m_source)) return;
    acroforms::FieldRefresher refresher;
    refresher.KeepArtwork();
    refresher.KeepXFA();
    try {
      for (const Page& copy : copies) acroforms::DrawValues(copy, true, refresher);
    } catch (const Common::Exception&) {
      // Viewers have to draw the values after all. The form exists by now, as this runs only after
      // a widget was merged.
      acroforms::GetAcroForm(m_doc)->PutBool(SDF::e_NeedAppearances, true);
    }
  }

  // Returns those that have other names now.
  FontNames MergeFormResources() {
    Obj* const form = acroforms::GetAcroForm(m_doc);
    const Obj* const source_form = acroforms::GetAcroForm(m_source);
    // Null if either document has no form, and then no names change.
    const Obj* const source_resources = form && source_form ? source_form->FindObj(SDF::e_DR) : nullptr;
    if (!source_resources || !source_resources->IsDict()) return {};
    Obj& resources = GetOrPutDict(*form, SDF::e_DR);
    FontNames other_names;
    for (SDF::DictIterator kind = source_resources->DictBegin(); kind != source_resources->DictEnd();
         ++kind) {
      if (!kind.Value()->IsDict()) continue;
      Obj& target = GetOrPutDict(resources, kind.Key());
      for (SDF::DictIterator entry = kind.Value()->DictBegin(); entry != kind.Value()->DictEnd(); ++entry) {
        const std::string old_name = entry.Key().GetName(),
                          name = FindNameFor(*entry.Value(), old_name, target);
        if (name != old_name) other_names.emplace(old_name, name);
        // FindNameFor returns a name in use only if its resource is an equal one, so there is
        // nothing to import.
        if (target.FindObj(SDF::Name(name))) continue;
        if (Obj* const copy = Import(m_doc, entry.Value(), m_cloner)) target.Put(SDF::Name(name), copy);
      }
    }
    return other_names;
  }

  // Viewers calculate only the fields that this lists. Their scripts find fields by name, and would take the
  // values of another document where some have other names now.
  void MergeCalculationOrder(const FieldMap& new_fields, KnownFields::SourceForm& source) {
    Obj& form = *acroforms::GetAcroForm(m_doc);
    // Earlier imports from this source may have listed totals while its names were still
    // unchanged. These are taken out again and nothing is added.
    if (source.has_other_names) {
      Obj* const order = source.totals.empty() ? nullptr : SDF::FindArray(&form, SDF::e_CO);
      // Runs backwards, because erasing an element moves those behind it.
      for (std::size_t i = order ? order->Size() : 0; i-- > 0;)
        if (source.totals.contains(order->GetAt(i)->GetDirect())) order->EraseAt(i);
      return source.totals.clear();
    }
    const Obj* const source_form = acroforms::GetAcroForm(m_source);
    const Obj* const order = source_form ? SDF::FindArray(source_form, SDF::e_CO) : nullptr;
    for (std::size_t i = 0; order && i < order->Size(); ++i) {
      // Follows the order of the source, as a total may depend on an earlier one. Fields that were
      // here before aren't in the map and keep their place.
      const auto field = new_fields.find(order->GetAt(i)->GetDirect());
      if (field == new_fields.end()) continue;
      Obj* const total = acroforms::GetFieldNode(field->second);
      GetOrPutArray(form, SDF::e_CO).PushBack(total);
      // Stored as the direct dictionary, which is what a later removal compares with.
      source.totals.insert(total->GetDirect());
    }
  }

  void MergeScripts() {
    const SDF::NameTree source_scripts(SDF::NameTree::FindTree(m_source, SDF::e_JavaScript));
    if (!source_scripts.IsValid()) return;
    // Created only once the source is known to have scripts, so that other imports leave the
    // document without a new tree.
    SDF::NameTree scripts = SDF::NameTree::Create(m_doc, SDF::e_JavaScript);
    for (SDF::NameTreeIterator itr = source_scripts.GetIterator(); itr.HasNext(); itr.Next()) {
      if (Obj* const copy = Import(m_doc, itr.Value(), m_cloner))
        scripts.Put({itr.Key()->GetBuffer(), itr.Key()->Size()}, copy);
    }
  }

  void CopyOutline() {
    // Handles each top-level item along with all that is below it. Trees of which nothing remains
    // aren't added.
    for (Bookmark item(IMPL_FLX_PDFDocGetFirstBookmark(m_source)); item.IsValid(); item = item.GetNext()) {
      const Bookmark copy = CopyBookmarkForPages(item);
      if (copy.IsValid()) IMPL_FLX_PDFDocAddRootBookmark(m_doc, copy.GetSDFObj());
    }
  }

private:
  // Not valid when neither the item nor any below it leads to a copied page or does something else.
  Bookmark CopyBookmarkForPages(const Bookmark& root);
  // False for an item that only led to a page that wasn't copied.
  bool CopyAction(const Bookmark& item, Bookmark& copy);

  SDFDoc& m_doc;
  const SDFDoc& m_source;
  const PageMap& m_pages;
  PageCloner& m_cloner;
};

// Creates the copy only when there is an action to give it. An item without one returns false as
// well, but may still be kept for its children.
bool PageImport::CopyAction(const Bookmark& item, Bookmark& copy) {
  Obj* const action = item.GetAction();
  if (!IMPL_FLX_ActionIsValid(action)) return false;
  Obj* copied_action = nullptr;
  if (IMPL_FLX_ActionGetType(action) == Action::e_GoTo) {
    Obj* const dest = FindCopiedDest(action, m_pages, m_doc);
    if (!dest) return false;
    copied_action = Action::CreateGoto(Destination(dest)).GetSDFObj();
  } else {
    copied_action = Import(m_doc, action, m_cloner);
    if (!copied_action) return false;
  }
  // The copy exists already if one of the children needed a parent.
  if (!copy.IsValid()) copy = Bookmark::Create(m_doc, UString());
  copy.SetAction(copied_action);
  return true;
}

// Walks the tree with a stack of its own, children before parents, because an item's fate depends
// on what remains below it.
Bookmark PageImport::CopyBookmarkForPages(const Bookmark& root) {
  // Outlines of damaged files may be very deep.
  struct OpenItem {
    Bookmark item, copy, next_child;
  };
  std::vector<OpenItem> open = {{root, Bookmark(), root.GetFirstChild()}};
  while (true) {
    OpenItem& last = open.back();
    if (last.next_child.IsValid()) {
      const Bookmark child = last.next_child;
      // Has to move on before the push, which may reallocate the vector and leave last dangling.
      last.next_child = child.GetNext();
      open.push_back({child, Bookmark(), child.GetFirstChild()});
      continue;
    }
    // Taken out of the stack entry, which is removed below while both are still needed.
    const Bookmark item = last.item;
    Bookmark copy = last.copy;
    // The result isn't needed: a copy that children made necessary stays, even without an action.
    CopyAction(item, copy);
    if (copy.IsValid()) {
      copy.SetTitle(item.GetTitle());
      double red, green, blue;
      item.GetColor(red, green, blue);
      copy.SetColor(red, green, blue);
      copy.SetFlags(item.GetFlags());
      // Adding its children opened it.
      if (copy.IsOpen() && item.GetOpenCount() < 0)
        copy.GetSDFObj()->PutNumber(SDF::e_Count, -copy.GetOpenCount());
    }
    open.pop_back();
    if (open.empty()) return copy;
    if (!copy.IsValid()) continue;
    Bookmark& parent = open.back().copy;
    // A chapter whose own page wasn't copied, but one of whose sections leads to a copied page, is
    // kept as a heading. Its title follows when its own turn comes.
    if (!parent.IsValid()) parent = Bookmark::Create(m_doc, UString());
    parent.AddChild(copy);
  }
}

// Boxes and rotations are a page's own, as it may change them.
void PutNumbers(Obj& page, const SDF::Name& key, const Obj& value) {
  // Builds a new value from numbers alone. References are resolved and other elements dropped, and
  // a value that is neither number nor array puts nothing.
  if (value.IsNumber()) {
    page.PutClone(key, value.GetDirect());
  } else if (value.IsArray()) {
    Obj* const array = page.PutArray(key);
    for (std::size_t i = 0; i < value.Size(); ++i) {
      if (value.GetAt(i)->IsNumber()) array->PushBack(value.GetAt(i)->GetDirect()->Clone());
    }
  }
}

}  // namespace

// Neither map nor cloner is needed within one document. No font has another name, yet FinishStyles
// must still remove the styles that widgets share with their field. Keeping the known fields is
// left to the caller.
void FixCopiedPageAnnots(KnownFieldsScope& known_fields, Obj& copy, const Obj& source) {
  AnnotFixer fixer(known_fields, nullptr, nullptr);
  fixer.Fix(copy, source);
  fixer.FinishStyles({});
}

std::vector<Page> IMPL_FLX_PDFDocImportPages(SDFDoc& doc, const std::vector<Page>& listed_pages,
                                             bool import_bookmarks, bool for_drawing) {
  // Returns before the document is touched.
  if (listed_pages.empty()) return {};
  std::vector<Page> pages;
  for (const Page& page : listed_pages) {
    // Files may have pages inside their parents.
    Obj* const reference = SDF::GetReference(page.GetSDFObj());
    // Prefers the reference, where there is one, to the dictionary that the caller passed.
    pages.emplace_back(reference ? reference : page.GetSDFObj());
    const Obj* const page_dict = pages.back().GetSDFObj();
    // A page without a reference is accepted only inside an array or directly inside a node of the
    // page tree.
    const Obj* const owner = page_dict && !reference ? page_dict->GetOwner() : page_dict;
    FLX_CHECK(owner && (reference || owner->IsArray() || IsPageTreeNode(*owner)),
              "Page dictionary must be indirect object");
    FLX_CHECK(!IsPageTreeNode(*page_dict), "A node of the page tree can't be added as a page");
  }
  // Taken from the first page. The others must belong to the same document.
  const SDFDoc* const src_doc = pages.front().GetSDFObj()->GetDoc();
  const SDFDoc* const mp_sdf_doc = &doc;
  FLX_CHECK(mp_sdf_doc != src_doc, "Same doc");
  KnownFieldsScope known_fields(doc);
  // Both change the source, so they come before its objects are cloned.
  src_doc->GetImpl().CompressJBIG2Images();
  src_doc->GetImpl().FinalizeLibraryFonts();

  // Pages first, then the resources that they inherit.
  std::list<Obj*> import_list;
  // Pages that inherit the same dictionary share one entry, so it is imported once and their
  // copies share it too.
  std::map<Obj*, Obj*> inherited_resources;
  for (const Page& page : pages) {
    import_list.push_back(page.GetSDFObj());
    if (page.GetSDFObj()->FindObj(SDF::e_Resources)) continue;
    if (Obj* const inherited = IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), SDF::e_Resources))
      inherited_resources.emplace(inherited, nullptr);
  }
  // The results are told apart by position alone: pages, then these in the order of the map, then
  // the two objects for the layers. Whatever is added to the list must be taken off the results in
  // the same order.
  for (const auto& [resources, copy] : inherited_resources) import_list.push_back(resources);
  Obj* const layer_config = IMPL_FLX_PDFDocGetOCGConfig(*src_doc);
  Obj* const layers = layer_config ? IMPL_FLX_PDFDocGetOCGs(*src_doc) : nullptr;
  if (layers) import_list.insert(import_list.end(), {layer_config, layers});

  PageCloner cloner(doc.GetImpl(), pages);
  std::list<Obj*> in_list;
  try {
    in_list = doc.GetImpl().ImportObjs(import_list, cloner);
  } catch (const Common::Exception& e) {
    FLX_CHECK(false, "An error occurred during page import: " + e.GetMessage());
  } catch (...) {
    FLX_CHECK(false, "An unknown error occurred during page import");
  }
  cloner.Keep();

  if (layers) {
    // The last two results are the configuration and the groups. Once they are removed, pages and
    // resources are left.
    MergeLayers(doc, **std::prev(in_list.end(), 2), *in_list.back());
    in_list.resize(in_list.size() - 2);
  }
  auto result_itr = in_list.begin();
  std::vector<Page> copies;
  PageMap page_map;
  for (const Page& page : pages) {
    FLX_CHECK(result_itr!=in_list.end(), "Bad import list");
    copies.emplace_back(*result_itr);
    // A page that is listed twice keeps its first entry here, while copies gets an element for
    // each listing.
    page_map.emplace(page.GetSDFObj()->GetDirect(), *result_itr++);
  }
  for (auto& [resources, copy] : inherited_resources) copy = *result_itr++;

  // Comes after the loop above, because a link on the first page may lead to the last one.
  AnnotFixer fixer(known_fields, &page_map, &cloner, for_drawing);
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const Obj& source = *pages[i].GetSDFObj();
    Obj& copy = *copies[i].GetSDFObj();
    // The same page may be listed twice.
    if (copy.FindObj(s_imported_page_key)) continue;
    PageCloner::EraseUnwanted(copy);
    for (const SDF::StdName key : {SDF::e_MediaBox, SDF::e_Rotate, SDF::e_CropBox}) {
      const Obj* const inherited = IMPL_FLX_PageFindInheritedAttribute(&source, key);
      // The copy will get another parent. If the old one turned its pages by 90 degrees, the copy
      // needs that rotation itself, whereas values of the source page's own were cloned with it.
      if (inherited && !source.FindObj(key)) PutNumbers(copy, key, *inherited);
    }
    if (!source.FindObj(SDF::e_Resources)) {
      const auto resources =
          inherited_resources.find(IMPL_FLX_PageFindInheritedAttribute(&source, SDF::e_Resources));
      if (resources != inherited_resources.end()) copy.Put(SDF::e_Resources, resources->second);
    }
    copy.PutBool(s_imported_page_key, true);
    fixer.Fix(copy, source);
  }

  // Layers were merged even so, while the styles keep the font names of the source, whose
  // resources each field received.
  if (for_drawing) {
    known_fields.Keep();
    return copies;
  }
  PageImport import(doc, *src_doc, page_map, cloner);
  // Must precede the drawing of values, which relies on default appearances whose font names exist
  // in this form.
  fixer.FinishStyles(import.MergeFormResources());
  if (fixer.HasMergedWidgets()) {
    import.MergeCalculationOrder(fixer.GetNewFields(), known_fields.Get()->GetSourceForm(*src_doc));
    import.DrawValues(copies);
  }
  import.MergeScripts();
  if (import_bookmarks) import.CopyOutline();
  // Reached only if nothing above has thrown.
  known_fields.Keep();
  return copies;
}

}  // namespace flx::PDF
