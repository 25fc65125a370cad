#include "PDF/Linearization/ObjPlacer.h"

#include "SDF/Indirect.h"
#include "SDF/ObjParser.h"

namespace flx::SDF::lindetail {

namespace {

// Images and embedded fonts.
bool IsHeavy(const ObjLoader& loader, const Obj& target) {
  if (!target.IsStream()) return false;
  for (const char* const subtype : {"Image", "Type1C", "CIDFontType0C", "OpenType"})
    if (HasName(loader, target, e_Subtype, subtype)) return true;
  return FindUnloaded(target, e_Length1) && !FindValue(loader, target, e_Subtype);
}

}  // namespace

bool ObjPlacer::PlaceObject(Indirect& obj) {
  if (m_placed[obj.GetObjNum()]) return false;
  m_placed[obj.GetObjNum()] = true;
  mp_list->push_back(&obj);
  return true;
}

void ObjLinVisitor::SetSection(Section section, std::uint32_t page) {
  m_section = section;
  m_page = page;
}

void ObjLinVisitor::PlaceTree(const Obj& dict, const Name& key) {
  const Obj* const value = FindUnloaded(dict, key);
  if (!value) return;
  StartWalk();
  VisitValue(*const_cast<Obj*>(value));
  Finish();
}

bool ObjLinVisitor::OnFound(Indirect& obj, const Obj& target) {
  if (IsPage(m_loader, target)) return false;
  const ObjUsers& users = m_shared_objects.GetUsers(obj);
  if (users.GetSection() != m_section || (m_section == Section::e_page && users.page != m_page)) return false;
  m_placer.PlaceObject(obj);
  return true;
}

bool ResourceLinVisitor::OnFound(Indirect& obj, const Obj& target) {
  return !IsHeavy(m_loader, target) && ObjLinVisitor::OnFound(obj, target);
}

bool RemainingObjLinearizer::OnFound(Indirect& obj, const Obj&) {
  m_placer.PlaceObject(obj);
  return true;
}

}  // namespace flx::SDF::lindetail
