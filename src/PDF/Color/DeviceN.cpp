/*
 * Reads a colour space of several inks from its array: element 1 lists the ink names, element 4
 * may hold attributes. The constructor settles the ink count and the None flag once; names and
 * attributes are looked up again at each call. Both dictionary getters share one lookup, and the
 * test for process colorants builds on the stricter of them.
 */
#include "PDF/Color/DeviceN.h"

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

DeviceN::DeviceN(SDF::Obj* obj)
    : TintedSpace(obj), m_component_num(ColorSpaceImpl::GetComponentNum(ColorSpace::e_device_n, obj)) {
  FLX_CHECK(m_component_num <= 32, "Corrupt DeviceN ColorSpace - too many channels");
  // No inks at all don't count as None. [None None] keeps the flag, [None Cyan] clears it.
  m_is_none = m_component_num > 0;
  const SDF::Obj& names = *obj->GetAt(1);
  for (std::size_t i = 0; i < names.Size(); ++i) {
    const SDF::Obj* const name = names.GetAt(i);
    if (name->IsName() && std::string_view(name->GetName()) != "None") m_is_none = false;
  }
}

std::vector<std::string> DeviceN::GetColorantNames() const {
  const SDF::Obj& names = *GetSDFObj()->GetAt(1);
  std::vector<std::string> result(static_cast<std::size_t>(m_component_num));
  for (std::size_t i = 0; i < result.size(); ++i) result[i] = names.GetAt(i)->GetName();
  return result;
}

SDF::Obj* DeviceN::FindAttribute(const char* key) const {
  const SDF::Obj* const array = GetSDFObj();
  // An array of four elements has no attributes, so the size is tested before element 4 is
  // touched.
  if (array->Size() < 5 || !array->GetAt(4)->IsDict()) return nullptr;
  SDF::Obj* const attribute = array->GetAt(4)->FindObj(key);
  return attribute && attribute->IsDict() ? attribute : nullptr;
}

SDF::Obj* DeviceN::GetColorantsDict() const { return FindAttribute("Colorants"); }

SDF::Obj* DeviceN::GetProcessDict() const {
  SDF::Obj* const process = FindAttribute("Process");
  const bool is_complete =
      process && process->FindObj(SDF::e_ColorSpace) && process->FindObj(SDF::e_Components);
  return is_complete ? process : nullptr;
}

bool DeviceN::IsProcessColorant(std::string_view name) const {
  for (const char* const process_colorant : {"Cyan", "Magenta", "Yellow", "Black"}) {
    if (name == process_colorant) return true;
  }
  // GetProcessDict gives only a dictionary that has Components, so the reference below is never to
  // null.
  const SDF::Obj* const process = GetProcessDict();
  if (!process) return false;
  const SDF::Obj& components = *process->FindObj(SDF::e_Components);
  for (std::size_t i = 0; i < components.Size(); ++i) {
    if (name == components.GetAt(i)->GetName()) return true;
  }
  return false;
}

}  // namespace flx::PDF::Color
