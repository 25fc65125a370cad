/*
 * Searches a tree of resources depth first and stops at the first thing that may blend.
 * VisitResources goes through four kinds of entries; graphics states are judged by VisitState, and
 * the others lead back to VisitResources through VisitContent. They share one set of visited
 * objects, which ends cycles and bounds the work.
 */
#include "PDF/Render/GraphicsStateVisitor.h"

#include <string_view>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// Counts the dictionaries of resources and of their kinds as well as the entries.
constexpr std::size_t s_max_objects = 1001;

}  // namespace

bool GraphicsStateVisitor::MayBlend(const SDF::Obj* resources) {
  try {
    return GraphicsStateVisitor().VisitResources(resources);
  } catch (const Common::Exception&) {
    return true;
  }
}

bool GraphicsStateVisitor::VisitResources(const SDF::Obj* resources) {
  return IsNew(resources) && (VisitAll(resources, SDF::e_ExtGState, &GraphicsStateVisitor::VisitState) ||
                              VisitAll(resources, SDF::e_XObject, &GraphicsStateVisitor::VisitContent) ||
                              VisitAll(resources, SDF::e_Pattern, &GraphicsStateVisitor::VisitContent) ||
                              VisitAll(resources, SDF::e_Font, &GraphicsStateVisitor::VisitContent));
}

bool GraphicsStateVisitor::VisitAll(const SDF::Obj* resources, const SDF::Name& kind,
                                    bool (GraphicsStateVisitor::*visit)(const SDF::Obj*)) {
  const SDF::Obj* const entries = resources->FindObj(kind);
  if (!IsNew(entries)) return false;
  for (SDF::DictIterator entry = entries->DictBegin(); entry != entries->DictEnd(); ++entry) {
    if (m_visited.size() >= s_max_objects) return true;
    if (IsNew(entry.Value()) && (this->*visit)(entry.Value())) return true;
  }
  return false;
}

bool GraphicsStateVisitor::VisitState(const SDF::Obj* state) {
  const SDF::Obj* const mode = state->FindObj(SDF::e_BM);
  // Any value but the name Normal counts, even an array that holds only Normal.
  if (mode && !(mode->IsName() && std::string_view(mode->GetName()) == "Normal")) return true;
  const SDF::Obj* const mask = state->FindObj(SDF::e_SMask);
  // A mask may also be the name None, which has no group to look into.
  const SDF::Obj* const group = mask && mask->IsDict() ? mask->FindObj(SDF::e_G) : nullptr;
  return IsNew(group) && VisitContent(group);
}

bool GraphicsStateVisitor::VisitContent(const SDF::Obj* content) {
  return VisitResources(content->FindObj(SDF::e_Resources));
}

// True for a dictionary or stream that hasn't been seen yet.
bool GraphicsStateVisitor::IsNew(const SDF::Obj* obj) {
  // The test also records the object, so a second call for the same one answers false.
  return obj && (obj->IsDict() || obj->IsStream()) && m_visited.insert(obj->GetDirect()).second;
}

}  // namespace flx::PDF
