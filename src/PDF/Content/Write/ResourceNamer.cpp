#include "PDF/Content/Write/ResourceNamer.h"

#include <algorithm>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentTokens.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// No operator names them, yet they say what the device colours of images and forms mean.
constexpr SDF::StdName s_default_spaces[] = {SDF::e_DefaultGray, SDF::e_DefaultRGB, SDF::e_DefaultCMYK};

constexpr std::size_t s_max_known_names = 1000;

Obj& GetCategory(Obj& resources, SDF::StdName category) {
  Obj* const names = FindResourceCategory(&resources, category);
  return names ? *names : *resources.PutDict(category);
}

const Obj* GetIdentity(Obj& obj) {
  const Obj* const reference = SDF::GetReference(&obj);
  return reference ? reference : &obj;
}

// A stream itself, or the glyph procedures of a Type 3 font.
std::vector<const Obj*> GetContentStreams(const Obj& holder) {
  if (holder.IsStream()) return {&holder};
  std::vector<const Obj*> streams;
  const Obj* const glyphs = SDF::FindDict(&holder, SDF::e_CharProcs);
  for (auto glyph = glyphs->DictBegin(); glyph != glyphs->DictEnd(); ++glyph) {
    if (glyph.Value()->IsStream()) streams.push_back(glyph.Value());
  }
  return streams;
}

// Gives the holder those of the outer resources whose names occur in its content. Holders among them are
// added to `waiting`.
void CopyNamedResources(Obj& holder, const ContentResources& outer, std::vector<Obj*>& waiting) {
  Obj& own = *holder.PutDict(SDF::e_Resources);
  const auto copy = [&](const SDF::Name& name) {
    for (const SDF::StdName category : s_resource_categories) {
      int level = 0;
      Obj* resource = outer.Find(category, name, &level);
      if (!resource || GetCategory(own, category).FindObj(name)) continue;
      if (Obj* const inner = FindContentHolder(category, *resource)) {
        // A copy of a direct font would miss the resources that the font is about to get.
        if (!SDF::GetReference(inner))
          resource = SDF::MakeValueIndirect(*FindResourceCategory(outer.GetLevel(level), category), name);
        waiting.push_back(inner);
      }
      PutReferenceOrCopy(GetCategory(own, category), name, *resource);
    }
  };
  for (const SDF::StdName name : s_default_spaces) copy(name);
  for (const Obj* const stream : GetContentStreams(holder)) ForEachName(*stream, copy);
}

}  // namespace

void ResourceNamer::Begin(const SDF::SDFDoc& doc, Obj& resources, Obj* replaced) {
  Clear();
  mp_doc = &doc;
  mp_resources = &resources;
  mp_replaced = replaced;
  if (replaced) CopyDefaultColorSpaces();
}

void ResourceNamer::Clear() {
  mp_resources = mp_replaced = mp_source = nullptr;
  m_entries.clear();
}

void ResourceNamer::CheckDocument(const Obj& obj) const {
  const SDF::SDFDoc* const this_doc = mp_doc;
  const SDF::SDFDoc* const value_doc = obj.GetDoc() ? obj.GetDoc() : this_doc;
  FLX_CHECK(this_doc == value_doc, "Objects cannot belong to different documents");
}

SDF::Name ResourceNamer::GetResourceName(SDF::StdName category, const char* prefix, Obj& obj,
                                         const SDF::SharedResourcePtr& handle) {
  Entry& entry = GetEntries(category)[GetIdentity(obj)];
  if (handle && entry.handle.Get() == handle.Get()) return entry.name;
  // The address of a direct object may be another's by now.
  const Obj* const named =
      entry.name.empty() ? nullptr : GetCategory(*mp_resources, category).FindObj(entry.name);
  if (!named || !named->IsValueEqual(&obj)) entry.name = AddResource(category, prefix, obj).GetName();
  entry.handle = handle;
  return entry.name;
}

SDF::Name ResourceNamer::GetColorSpaceName(const ColorSpace& space) {
  if (const char* const name = space.GetDeviceName()) return name;
  return GetResourceName(SDF::e_ColorSpace, "CS", *space.GetSDFObj(), space);
}

SDF::Name ResourceNamer::AddResource(SDF::StdName category, const char* prefix, Obj& obj) {
  CheckDocument(obj);
  if (Obj* const holder = FindContentHolder(category, obj)) MakeSelfContained(*holder);
  Obj& names = GetCategory(*mp_resources, category);
  SDF::Name name(MakeName(names, prefix));
  PutReferenceOrCopy(names, name, obj);
  return name;
}

void ResourceNamer::MakeSelfContained(Obj& holder) {
  ContentResources outer;
  for (const Obj* const container : {mp_replaced, mp_source}) {
    Obj* const resources = container ? FindResources(*container) : nullptr;
    if (resources && resources->GetDirect() != mp_resources->GetDirect()) outer.Push(resources);
  }
  if (outer.Size() == 0) return;
  for (std::vector<Obj*> waiting = {&holder}; !waiting.empty();) {
    Obj& next = *waiting.back();
    waiting.pop_back();
    if (!FindResources(next)) CopyNamedResources(next, outer, waiting);
  }
}

ResourceNamer::Entries& ResourceNamer::GetEntries(SDF::StdName category) {
  const auto [entries, is_new] = m_entries.try_emplace(category);
  const Obj* const names = is_new ? FindResourceCategory(mp_resources, category) : nullptr;
  if (names) {
    // Thousands of pages may share the dictionary and add to it. A second name for an object does no harm.
    std::size_t left = s_max_known_names;
    for (auto entry = names->DictBegin(); entry != names->DictEnd() && left > 0; ++entry, --left)
      entries->second.try_emplace(entry.Value(), Entry{entry.Key().GetName(), {}});
  }
  return entries->second;
}

std::string ResourceNamer::MakeName(const Obj& names, const char* prefix) {
  for (;;) {
    std::string name = prefix + std::to_string(m_name_counter++);
    if (!names.FindObj(name)) return name;
    // Thousands of pages may share the dictionary, and each may have added a name.
    m_name_counter = std::max(m_name_counter, names.Size());
  }
}

void ResourceNamer::CopyDefaultColorSpaces() {
  const Obj* const spaces = FindResourceCategory(FindResources(*mp_replaced), SDF::e_ColorSpace);
  if (!spaces) return;
  for (const SDF::StdName name : s_default_spaces) {
    if (Obj* const space = spaces->FindObj(name))
      PutReferenceOrCopy(GetCategory(*mp_resources, SDF::e_ColorSpace), name, *space);
  }
}

void PutReferenceOrCopy(Obj& dict, const SDF::Name& key, Obj& obj) {
  // The default font, for one, is a free entry.
  Obj* const reference = SDF::GetReference(&obj);
  if (SDF::Exists(reference)) {
    dict.Put(key, reference);
  } else {
    dict.PutClone(key, obj.GetDirect());
  }
}

}  // namespace flx::PDF
