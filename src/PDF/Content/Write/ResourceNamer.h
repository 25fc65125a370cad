#pragma once
#include <map>
#include <string>
#include <unordered_map>

#include "SDF/Obj.h"
#include "SDF/SharedResource.h"

namespace flx::PDF {
class ColorSpace;

// Gives the objects that new content refers to their names in its resource dictionary. Objects of another
// document are refused.
class ResourceNamer {
public:
  // The resources belong to the document, or will. When they will take the place of those of a page or a
  // stream, that is `replaced`; else null.
  void Begin(const SDF::SDFDoc& doc, SDF::Obj& resources, SDF::Obj* replaced);
  // Lets go of all that was named.
  void Clear();
  // The page or stream that the next objects were read from; null when they were built.
  void SetSource(SDF::Obj* container) { mp_source = container; }

  // Throws for an object of another document.
  void CheckDocument(const SDF::Obj& obj) const;
  // An object that has a name keeps it, unless it is one of thousands. The handle, if one was built from the
  // object, saves comparing a direct object with its copy.
  SDF::Name GetResourceName(SDF::StdName category, const char* prefix, SDF::Obj& obj,
                            const SDF::SharedResourcePtr& handle = {});
  // Device spaces need no resource.
  SDF::Name GetColorSpaceName(const ColorSpace& space);
  // Always a new name.
  SDF::Name AddResource(SDF::StdName category, const char* prefix, SDF::Obj& obj);
  // Content without /Resources finds its names in those around it, where they will be gone or different. So
  // it gets its own, with just what it names.
  void MakeSelfContained(SDF::Obj& holder);

private:
  struct Entry {
    std::string name;
    SDF::SharedResourcePtr handle;
  };
  // By the reference to the object, or by a direct object itself.
  using Entries = std::unordered_map<const SDF::Obj*, Entry>;

  Entries& GetEntries(SDF::StdName category);
  std::string MakeName(const SDF::Obj& names, const char* prefix);
  void CopyDefaultColorSpaces();

  const SDF::SDFDoc* mp_doc = nullptr;
  SDF::Obj* mp_resources = nullptr;
  SDF::Obj* mp_replaced = nullptr;
  SDF::Obj* mp_source = nullptr;
  std::map<SDF::StdName, Entries> m_entries;
  // One for all categories and all targets.
  std::size_t m_name_counter = 0;
};

// Stores a reference to the object if a saved file can have one, else a copy. The object stays its owner's.
void PutReferenceOrCopy(SDF::Obj& dict, const SDF::Name& key, SDF::Obj& obj);

}  // namespace flx::PDF
