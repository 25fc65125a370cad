#include "PDF/Edit/Stamp/StampMarks.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentTokens.h"
#include "PDF/Content/Write/PageContents.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Stamp/OwnResources.h"
#include "PDF/PDFDoc.h"
#include "PDF/Pages/PageSet.h"
#include "SDF/Date.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::stamper {

using SDF::Obj;

namespace {

using ObjSet = std::unordered_set<const Obj*>;

bool IsMarked(const Obj& dict) { return SDF::FindDict(&dict, SDF::e_FOLIVEX) != nullptr; }

bool IsStampXObject(const Obj& xobject) {
  const Obj* const piece_info = SDF::FindDict(&xobject, SDF::e_PieceInfo);
  return piece_info && IsMarked(*piece_info);
}

Obj& GetOrAddArray(Obj& dict, const SDF::Name& key) {
  Obj* const array = SDF::FindArray(&dict, key);
  return array ? *array : *dict.PutArray(key);
}

Obj& CreateGroup(SDF::SDFDoc& doc, bool show_on_screen, bool show_on_print) {
  Obj& group = *doc.CreateIndirectDict();
  group.PutName(SDF::e_Type, "OCG");
  group.PutText(SDF::e_Name, UString(u"Watermark"));
  MarkAsStamp(group);
  Obj& usage = *group.PutDict("Usage");
  usage.PutDict("PageElement")->PutName(SDF::e_Subtype, "FG");
  usage.PutDict("View")->PutName("ViewState", show_on_screen ? "ON" : "OFF");
  usage.PutDict("Print")->PutName("PrintState", show_on_print ? "ON" : "OFF");
  return group;
}

std::vector<Obj*> GetExistingPages(const PDFDoc& doc, const PageSet& set) {
  const PageSet numbers = set.GetSortedUnique().Restrict(doc.GetPageCount());
  std::vector<Obj*> pages;
  for (const std::uint32_t number : numbers.GetPages()) pages.push_back(doc.GetPage(number).GetSDFObj());
  return pages;
}

// Searches a dictionary that many pages share only once.
class StampFinder {
public:
  bool OffersStamps(const Obj& page) {
    const Obj* const xobjects = FindResourceCategory(FindResources(page), SDF::e_XObject);
    if (!xobjects || m_without_stamps.contains(xobjects)) return false;
    for (auto entry = xobjects->DictBegin(); entry != xobjects->DictEnd(); ++entry) {
      if (IsStampXObject(*entry.Value())) return true;
    }
    m_without_stamps.insert(xobjects);
    return false;
  }

private:
  ObjSet m_without_stamps;
};

std::vector<Obj*> FindStampedPages(const PDFDoc& doc, const PageSet& set) {
  std::vector<Obj*> pages = GetExistingPages(doc, set);
  StampFinder finder;
  std::erase_if(pages, [&](const Obj* page) { return !finder.OffersStamps(*page); });
  return pages;
}

void DeleteStampsOfPage(Obj& page) {
  const std::vector<Obj*> streams = GetPageContentStreams(page);
  if (std::none_of(streams.begin(), streams.end(), [](const Obj* stream) { return IsMarked(*stream); }))
    return;
  Obj& resources = MakeResourcesOwn(page);
  std::set<std::string> unused;
  for (const Obj* const stream : streams) {
    if (IsMarked(*stream))
      ForEachName(*stream, [&](const SDF::Name& name) { unused.insert(name.GetName()); });
  }
  RemovePageContent(page, IsMarked);
  for (const std::string& name : CollectContentNames(page)) unused.erase(name);
  for (const SDF::StdName category : s_stamp_categories) {
    Obj* const names = FindResourceCategory(&resources, category);
    if (!names) continue;
    for (const std::string& name : unused) names->Erase(name);
    if (names->Size() == 0) resources.Erase(category);
  }
}

ResourceWalk FindAllResources(const PDFDoc& doc) {
  ResourceWalk walk;
  walk.AddCatalog(doc.GetSDFDoc());
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page) {
    walk.AddResources(FindResources(*page->GetSDFObj()));
    walk.AddAppearances(*page->GetSDFObj());
  }
  return walk;
}

// Those that content names, or that XObjects belong to, in the order of the file.
std::vector<Obj*> FindLayers(const PDFDoc& doc) {
  std::map<std::uint32_t, Obj*> layers;
  const auto add = [&](Obj* group) {
    Obj* const reference = group ? SDF::GetReference(group) : nullptr;
    if (reference && SDF::Exists(reference) && reference->IsDict() &&
        SDF::IsNamed(reference->FindObj(SDF::e_Type), "OCG"))
      layers.emplace(reference->GetObjNum(), reference);
  };
  const auto add_membership = [&](Obj* membership) {
    if (!membership || !(membership->IsDict() || membership->IsStream())) return;
    add(membership);
    Obj* const groups = membership->FindObj(SDF::e_OCGs);
    for (std::size_t i = 0; groups && groups->IsArray() && i < groups->Size(); ++i) add(groups->GetAt(i));
    if (groups && !groups->IsArray()) add(groups);
  };
  const ResourceWalk walk = FindAllResources(doc);
  for (const Obj* const resource : walk.GetReached()) {
    add_membership(const_cast<Obj*>(resource));
    if (resource->IsDict() || resource->IsStream()) add_membership(resource->FindObj(SDF::e_OC));
  }
  std::vector<Obj*> ordered;
  for (const auto& [number, layer] : layers) ordered.push_back(layer);
  return ordered;
}

void ListGroup(PDFDoc& pdf, Obj& group) {
  SDF::SDFDoc& doc = pdf.GetSDFDoc();
  Obj& catalog = SDF::Require(doc.GetRoot());
  Obj* properties = SDF::FindDict(&catalog, SDF::e_OCProperties);
  if (!properties) {
    // Some viewers show only listed layers once there is a list.
    const std::vector<Obj*> layers = FindLayers(pdf);
    properties = catalog.Put(SDF::e_OCProperties, doc.CreateIndirectDict()).Value();
    for (Obj* const layer : layers) GetOrAddArray(*properties, SDF::e_OCGs).PushBack(layer);
  }
  GetOrAddArray(*properties, SDF::e_OCGs).PushBack(&group);
  Obj* config = SDF::FindDict(properties, SDF::e_D);
  if (!config) config = properties->PutDict(SDF::e_D);
  GetOrAddArray(*config, "ON").PushBack(&group);
  for (const char* const event : {"Print", "View"}) {
    Obj& application = *GetOrAddArray(*config, SDF::e_AS).PushBackDict();
    application.PutArray("Category")->PushBackName(event);
    application.PutName("Event", event);
    application.PutArray(SDF::e_OCGs)->PushBack(&group);
  }
}

// Stamps remain as annotations, on other pages, and inside pages that have become forms.
ObjSet FindGroupsInUse(const PDFDoc& doc) {
  ObjSet groups;
  const ResourceWalk walk = FindAllResources(doc);
  for (const Obj* const resource : walk.GetReached()) {
    if (const Obj* const group = SDF::FindDict(SDF::FindDict(resource, SDF::e_OC), SDF::e_OCGs))
      groups.insert(group->GetDirect());
  }
  return groups;
}

// An array that this empties goes too, and then the answer is true.
template <class Predicate>
bool EraseElements(Obj* dict, const SDF::Name& key, const Predicate& must_go) {
  Obj* const array = SDF::FindArray(dict, key);
  if (!array || array->Size() == 0) return false;
  for (std::size_t i = array->Size(); i-- > 0;) {
    if (must_go(*array->GetAt(i))) array->EraseAt(i);
  }
  if (array->Size() > 0) return false;
  dict->Erase(key);
  return true;
}

void UnlistUnusedGroups(const PDFDoc& doc) {
  Obj* const catalog = doc.GetSDFDoc().GetRoot();
  Obj* const properties = SDF::FindDict(catalog, SDF::e_OCProperties);
  const ObjSet in_use = FindGroupsInUse(doc);
  const auto is_unused = [&](const Obj& group) {
    return IsMarked(group) && !in_use.contains(group.GetDirect());
  };
  if (EraseElements(properties, SDF::e_OCGs, is_unused)) return catalog->Erase(SDF::e_OCProperties);
  Obj* const config = SDF::FindDict(properties, SDF::e_D);
  EraseElements(config, "ON", is_unused);
  EraseElements(config, SDF::e_AS,
                [&](Obj& application) { return EraseElements(&application, SDF::e_OCGs, is_unused); });
}

}  // namespace

void MarkAsStamp(Obj& dict) { dict.PutDict(SDF::e_FOLIVEX)->PutName("Private", "Watermark"); }

void MarkXObject(Obj& xobject) {
  Obj& piece_info = *xobject.PutDict(SDF::e_PieceInfo);
  MarkAsStamp(piece_info);
  Date now;
  now.SetCurrentTime();
  now.Update(piece_info.FindObj(SDF::e_FOLIVEX)->PutString("LastModified", ""));
}

void AddWatermarkOptionalContent(PDFDoc& pdf, Obj& xobject, bool show_on_screen, bool show_on_print) {
  SDF::SDFDoc& doc = pdf.GetSDFDoc();
  Obj& membership = *xobject.Put(SDF::e_OC, doc.CreateIndirectDict()).Value();
  membership.PutName(SDF::e_Type, "OCMD");
  Obj& group = CreateGroup(doc, show_on_screen, show_on_print);
  membership.Put(SDF::e_OCGs, &group);
  ListGroup(pdf, group);
}

bool HasStamps(const PDFDoc& doc, const PageSet& pages) { return !FindStampedPages(doc, pages).empty(); }

void DeleteStamps(PDFDoc& doc, const PageSet& pages) {
  const std::vector<Obj*> stamped = FindStampedPages(doc, pages);
  for (Obj* const page : stamped) DeleteStampsOfPage(*page);
  if (!stamped.empty() && pages.GetPages().size() >= doc.GetPageCount()) UnlistUnusedGroups(doc);
}

}  // namespace flx::PDF::stamper
