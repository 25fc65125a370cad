#pragma once
#include <cstddef>
#include <vector>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF {

// Content names what isn't there, so that nothing is drawn by any program.
class MissingResourceException : public Common::Exception {
public:
  using Exception::Exception;
};

// What the names in content stand for. Content nests, and each level may bring a resource dictionary; a name
// is looked for from the innermost outwards. The document owns all objects.
class ContentResources {
public:
  // The document gives the default font.
  explicit ContentResources(SDF::SDFDoc* doc = nullptr) : mp_doc(doc) {}
  void SetDoc(SDF::SDFDoc* doc) { mp_doc = doc; }

  // Null, and all but dictionaries and streams, make a level without resources.
  void Push(SDF::Obj* resources) { m_levels.push_back(resources); }
  void Pop() { m_levels.pop_back(); }
  void Clear() { m_levels.clear(); }
  std::size_t Size() const { return m_levels.size(); }
  SDF::Obj* GetLevel(int level) const { return m_levels[level]; }

  // The category is a key of resource dictionaries, such as SDF::e_XObject. Null when no level has the name.
  // `level` receives where it was found, from 0 for the outermost, or -1.
  SDF::Obj* Find(SDF::StdName category, const SDF::Name& name, int* level = nullptr) const;
  // The same, but throws MissingResourceException.
  SDF::Obj* GetResource(SDF::StdName category, const SDF::Name& name, int* level = nullptr) const;
  // A missing font is the document's default font; without a document that throws.
  SDF::Obj* GetFont(const SDF::Name& name) const;

private:
  std::vector<SDF::Obj*> m_levels;
  SDF::SDFDoc* mp_doc;
};

// The dictionary of one category. Null when it, or the resources, are missing or of a wrong kind.
SDF::Obj* FindResourceCategory(const SDF::Obj* resources, SDF::StdName category);

}  // namespace flx::PDF
