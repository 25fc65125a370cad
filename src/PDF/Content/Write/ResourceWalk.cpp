/*
 * Gathers the objects that content can name, starting from resource dictionaries and following
 * forms, patterns, Type 3 fonts and soft masks into theirs. AddResources does the search, while
 * AddAppearances and AddCatalog only find more places for it to start. All three add to the same
 * two sets, so they can be called in any order and a dictionary that was searched before costs
 * nothing more.
 */
#include "PDF/Content/Write/ResourceWalk.h"

#include <vector>

#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Pages/Page.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// An appearance is a stream, or a dictionary with one for each state.
void ForEachState(Obj& appearance, const std::function<void(Obj&)>& visit) {
  if (appearance.IsStream()) return visit(appearance);
  if (!appearance.IsDict()) return;
  for (auto state = appearance.DictBegin(); state != appearance.DictEnd(); ++state) {
    if (state.Value()->IsStream()) visit(*state.Value());
  }
}

}  // namespace

Obj* FindContentHolder(SDF::StdName category, Obj& resource) {
  switch (category) {
    case SDF::e_XObject:
      // Any stream that doesn't call itself an image counts as a form, also one whose /Subtype is
      // missing.
      return resource.IsStream() && !SDF::IsNamed(resource.FindObj(SDF::e_Subtype), "Image") ? &resource
                                                                                             : nullptr;
    case SDF::e_Pattern:
      return resource.IsStream() ? &resource : nullptr;
    case SDF::e_Font:
      return SDF::FindDict(&resource, SDF::e_CharProcs) ? &resource : nullptr;
    case SDF::e_ExtGState:
      return SDF::FindStream(SDF::FindDict(&resource, SDF::e_SMask), SDF::e_G);
    default:
      return nullptr;
  }
}

Obj* FindResources(const Obj& holder) {
  Obj* resources = holder.FindObj(SDF::e_Resources);
  // Only a missing entry is looked up among the ancestors. An entry of a wrong kind hides theirs,
  // and the result is null.
  if (!resources) resources = IMPL_FLX_PageFindInheritedAttribute(&holder, SDF::e_Resources);
  return resources && (resources->IsDict() || resources->IsStream()) ? resources : nullptr;
}

void ForEachAnnotAppearance(const Obj& annot, const std::function<void(Obj&)>& visit) {
  const Obj* const appearances = SDF::FindDict(&annot, SDF::e_AP);
  if (!appearances) return;
  // Goes through every entry of /AP, so the rollover and down appearances are visited as well as
  // the normal one.
  for (auto entry = appearances->DictBegin(); entry != appearances->DictEnd(); ++entry)
    ForEachState(*entry.Value(), visit);
}

void ForEachAppearance(const Obj& page, const std::function<void(Obj&)>& visit) {
  const Obj* const annots = SDF::FindArray(&page, SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) ForEachAnnotAppearance(*annots->GetAt(i), visit);
}

void ResourceWalk::AddResources(const Obj* resources) {
  // In place of the call stack, which a long chain of forms would exhaust.
  std::vector<const Obj*> waiting = {resources};
  while (!waiting.empty()) {
    const Obj* const next = waiting.back();
    waiting.pop_back();
    // Marked before its entries are read, so forms that refer to each other in a circle end the
    // loop. Direct objects are compared, so two references to one dictionary count once. The null
    // of a holder without resources is dropped here too.
    if (!SDF::Exists(next) || !m_searched_resources.insert(next->GetDirect()).second) continue;
    for (const SDF::StdName category : s_resource_categories) {
      const Obj* const names = FindResourceCategory(next, category);
      if (!names) continue;
      m_reached.insert(names->GetDirect());
      for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry) {
        if (entry.Value()->IsNull()) continue;
        m_reached.insert(entry.Value()->GetDirect());
        // A holder without /Resources adds nothing: its names are found in the dictionaries around
        // it, which are walked in any case.
        if (const Obj* const holder = FindContentHolder(category, *entry.Value()))
          waiting.push_back(FindResources(*holder));
      }
    }
  }
}

void ResourceWalk::AddAppearances(const Obj& page) {
  ForEachAppearance(page, [&](const Obj& stream) {
    const Obj* const own = FindResources(stream);
    AddResources(own ? own : FindResources(page));
  });
}

void ResourceWalk::AddCatalog(const SDF::SDFDoc& doc) {
  AddResources(SDF::FindDict(SDF::FindDict(doc.GetRoot(), SDF::e_AcroForm), SDF::e_DR));
  const SDF::NameTree templates(SDF::NameTree::FindTree(doc, SDF::e_Templates));
  // The form's default resources must be added before this, since a document without templates
  // ends here.
  if (!templates.IsValid()) return;
  for (auto entry = templates.GetIterator(); entry.HasNext(); entry.Next()) {
    if (!entry.Value()->IsDict()) continue;
    AddResources(FindResources(*entry.Value()));
    AddAppearances(*entry.Value());
  }
}

}  // namespace flx::PDF
