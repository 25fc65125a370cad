/*
 * Builds the order of objects in two parts: ObjLinVisitor walks the references and picks what
 * belongs to the current section, and ObjPlacer appends it to the list last set, each object once
 * at most.
 */
#include "PDF/Linearization/ObjPlacer.h"

#include "SDF/Indirect.h"

namespace flx::SDF::lindetail {

bool ObjPlacer::PlaceObject(std::uint32_t obj_num) {
  if (m_placed[obj_num]) return false;
  m_placed[obj_num] = true;
  mp_list->push_back(&m_graph.GetObj(obj_num));
  return true;
}

void ObjLinVisitor::SetSection(Section section, std::uint32_t page) {
  m_section = section;
  m_page = page;
}

void ObjLinVisitor::PlaceTree(const Obj& dict, const Name& key) {
  StartWalk();
  Visit(m_graph.FindRefs(dict, key));
}

bool ObjLinVisitor::OnFound(std::uint32_t obj_num) {
  const ObjUsers& users = m_shared_objects.GetUsers(obj_num);
  if (m_graph.IsPage(obj_num) || users.GetSection() != m_section) return false;
  if (m_section == Section::e_page && users.page != m_page) return false;
  // The result is ignored, so the walk also goes on through an object that has its place already.
  m_placer.PlaceObject(obj_num);
  return true;
}

}  // namespace flx::SDF::lindetail
