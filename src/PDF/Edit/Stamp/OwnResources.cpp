#include "PDF/Edit/Stamp/OwnResources.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentTokens.h"
#include "PDF/Content/Write/PageContents.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "SDF/Dict.h"
#include "SDF/Ownership.h"

namespace flx::PDF::stamper {

using SDF::Obj;

namespace {

// Some programs list the resources of all pages in one dictionary. A whole copy of that for each page would
// grow with the square of their number.
constexpr std::size_t s_max_copied_names = 64;

bool IsStampCategory(SDF::StdName category) {
  return std::count(std::begin(s_stamp_categories), std::end(s_stamp_categories), category) > 0;
}

// With those that content without resources of its own takes from the page. None where that can't be told.
std::optional<std::set<std::string>> FindNeededNames(const Obj& page, const Obj& resources) {
  std::set<std::string> needed = CollectContentNames(page);
  std::vector<std::string> waiting(needed.begin(), needed.end());
  std::set<const Obj*> borrowers;
  bool is_known = true;
  const auto add_borrower = [&](const Obj& holder) {
    if (FindResources(holder) || !borrowers.insert(holder.GetDirect()).second) return;
    is_known &= holder.IsStream();
    if (!is_known) return;
    ForEachName(holder, [&](const SDF::Name& name) {
      if (needed.insert(name.GetName()).second) waiting.emplace_back(name.GetName());
    });
  };
  ForEachAppearance(page, add_borrower);
  while (is_known && !waiting.empty()) {
    const std::string name = std::move(waiting.back());
    waiting.pop_back();
    for (const SDF::StdName category : s_resource_categories) {
      const Obj* const names = FindResourceCategory(&resources, category);
      Obj* const resource = names ? names->FindObj(name) : nullptr;
      if (const Obj* const holder = resource ? FindContentHolder(category, *resource) : nullptr)
        add_borrower(*holder);
    }
  }
  if (!is_known) return std::nullopt;
  return needed;
}

// Null for a category that the resources lack.
std::unique_ptr<Obj> CopyCategory(const Obj& page, const Obj& resources, SDF::StdName category) {
  const Obj* const names = FindResourceCategory(&resources, category);
  if (!names) return nullptr;
  auto copy = std::make_unique<SDF::Dict>();
  const auto needed = names->Size() > s_max_copied_names ? FindNeededNames(page, resources) : std::nullopt;
  if (!needed) {
    for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry)
      copy->PutClone(entry.Key(), entry.Value());
    return copy;
  }
  for (const std::string& name : *needed) {
    if (const Obj* const resource = names->FindObj(name)) copy->PutClone(name, resource);
  }
  return copy;
}

Obj& CopyResources(Obj& page, Obj& shared) {
  auto copy = std::make_unique<SDF::Dict>();
  for (const SDF::StdName category : s_resource_categories) {
    const Obj* const names = FindResourceCategory(&shared, category);
    if (!names) continue;
    if (IsStampCategory(category)) {
      copy->Put(category, CopyCategory(page, shared, category).release());
    } else {
      if (names->Size() > s_max_copied_names) SDF::MakeValueIndirect(shared, category);
      copy->PutClone(category, shared.FindObj(category));
    }
  }
  if (const Obj* const procedures = shared.FindObj("ProcSet")) copy->PutClone("ProcSet", procedures);
  return *page.Put(SDF::e_Resources, copy.release()).Value();
}

}  // namespace

Obj& MakeResourcesOwn(Obj& page) {
  Obj* const resources = FindResources(page);
  if (!resources) return *page.PutDict(SDF::e_Resources);
  if (resources->IsIndirect() || resources != page.FindObj(SDF::e_Resources))
    return CopyResources(page, *resources);
  for (const SDF::StdName category : s_stamp_categories) {
    const Obj* const names = FindResourceCategory(resources, category);
    if (names && names->IsIndirect())
      resources->Put(category, CopyCategory(page, *resources, category).release());
  }
  return *resources;
}

std::set<std::string> CollectContentNames(const Obj& page) {
  std::set<std::string> names;
  for (const Obj* const stream : GetPageContentStreams(page))
    ForEachName(*stream, [&](const SDF::Name& name) { names.insert(name.GetName()); });
  return names;
}

}  // namespace flx::PDF::stamper
