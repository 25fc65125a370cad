#pragma once
#include <unordered_set>

namespace flx::SDF {
class Name;
class Obj;
}  // namespace flx::SDF

namespace flx::PDF {

// Looks for blend modes in resources, and in those of the forms, patterns, masks and Type 3 fonts among them.
class GraphicsStateVisitor {
public:
  // Also true when the resources are too many to tell, or damaged. They may be null.
  static bool MayBlend(const SDF::Obj* resources);

private:
  bool VisitResources(const SDF::Obj* resources);
  bool VisitState(const SDF::Obj* state);
  // Of a form, pattern or font.
  bool VisitContent(const SDF::Obj* content);
  bool VisitAll(const SDF::Obj* resources, const SDF::Name& kind,
                bool (GraphicsStateVisitor::*visit)(const SDF::Obj*));
  bool IsNew(const SDF::Obj* obj);

  std::unordered_set<const SDF::Obj*> m_visited;
};

}  // namespace flx::PDF
