#pragma once
#include <functional>
#include <unordered_set>

#include "SDF/Obj.h"

namespace flx::PDF {

// The keys of a resource dictionary under which content finds names.
inline constexpr SDF::StdName s_resource_categories[] = {SDF::e_ColorSpace, SDF::e_ExtGState,  SDF::e_Font,
                                                         SDF::e_Pattern,    SDF::e_Properties, SDF::e_Shading,
                                                         SDF::e_XObject};

// What has content, and may have /Resources for it, behind a resource of this category: a form, a tiling
// pattern, a Type 3 font, or the group of a graphics state's soft mask. Null for any other resource.
SDF::Obj* FindContentHolder(SDF::StdName category, SDF::Obj& resource);

// The /Resources of such a holder, or of a page, which may inherit them. Null when there are none.
SDF::Obj* FindResources(const SDF::Obj& holder);

// The streams of an annotation for all its states, and those of all annotations of a page.
void ForEachAnnotAppearance(const SDF::Obj& annot, const std::function<void(SDF::Obj& stream)>& visit);
void ForEachAppearance(const SDF::Obj& page, const std::function<void(SDF::Obj& stream)>& visit);

// Collects what can be reached through resource dictionaries, at any depth, whether content uses it or not.
// It reads no content.
class ResourceWalk {
public:
  // Takes null, and objects of a wrong kind.
  void AddResources(const SDF::Obj* resources);
  // An appearance without /Resources reaches those of its page.
  void AddAppearances(const SDF::Obj& page);
  // What belongs to no page: the default resources of the form, and the templates.
  void AddCatalog(const SDF::SDFDoc& doc);

  // For category dictionaries, and the resources in them.
  bool Reaches(const SDF::Obj& obj) const { return m_reached.contains(obj.GetDirect()); }
  const std::unordered_set<const SDF::Obj*>& GetReached() const { return m_reached; }

private:
  std::unordered_set<const SDF::Obj*> m_reached;
  // Apart from those, since a damaged file may use one object in several roles.
  std::unordered_set<const SDF::Obj*> m_searched_resources;
};

}  // namespace flx::PDF
