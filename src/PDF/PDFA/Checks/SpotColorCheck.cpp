/*
 * Compares the descriptions of spot colours across a document and reports those that are missing
 * or disagree. Check sends a Separation space to a comparison with the first one of the same
 * colorant name, and a DeviceN space to a search for a description of each spot colorant. Verdicts
 * are kept per space, so a space that is used again is neither examined nor reported twice.
 */
#include "PDF/PDFA/Checks/SpotColorCheck.h"

#include "PDF/Color/DeviceN.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

constexpr std::size_t s_alternate_index = 2, s_tint_transform_index = 3;

// Where a default colour space stands in for the alternate of a DeviceN space, it does for that of the
// colorant too.
ColorSpace WithDefaultOf(const ColorSpace& device_n, const ColorSpace& colorant) {
  // The array holds the alternate as written, while GetAlternateColorSpace may give its default.
  // If both spaces state DeviceCMYK, say, the colorant takes over the alternate that the DeviceN
  // space really uses.
  const ColorSpace stated(device_n.GetSDFObj()->GetAt(s_alternate_index));
  const bool is_same_device_space =
      stated.GetDeviceName() && stated.GetType() == colorant.GetAlternateColorSpace().GetType();
  return is_same_device_space ? colorant.CopyWithUnderlyingSpace(device_n.GetAlternateColorSpace())
                              : colorant;
}

}  // namespace

ContentUse SpotColorCheck::Check(const ColorSpace& space) {
  if (const auto known = m_verdicts.find(&space.Impl()); known != m_verdicts.end()) return known->second.use;
  ContentUse use;
  if (space.GetType() == ColorSpace::e_separation)
    CheckSeparation(space);
  else
    use = CheckDeviceN(space);
  m_verdicts.emplace(&space.Impl(), Verdict{space, use});
  return use;
}

void SpotColorCheck::CheckSeparation(const ColorSpace& space) {
  const Obj& array = *space.GetSDFObj();
  const Obj* const alternate = array.GetAt(s_alternate_index);
  const Obj* const tint_transform = array.GetAt(s_tint_transform_index);
  const std::string name = space.GetColorantNames().front();
  const auto first = m_separations.find(name);
  // The first description stays the reference. With A, B, A for one name, only B is reported.
  if (first == m_separations.end()) {
    m_separations[name] = {SDF::OwnedValue(alternate->Clone()), SDF::OwnedValue(tint_transform->Clone())};
    return;
  }
  if (!first->second.alternate->IsValueEqual(alternate)) m_context.Report(e_alternate_spaces_differ, &array);
  if (!first->second.tint_transform->IsValueEqual(tint_transform))
    m_context.Report(e_tint_transforms_differ, &array);
}

ContentUse SpotColorCheck::CheckDeviceN(const ColorSpace& space) {
  const auto& device_n = static_cast<const Color::DeviceN&>(space.Impl());
  const Obj* const colorants = device_n.GetColorantsDict();
  ContentUse use;
  for (const std::string& name : space.GetColorantNames()) {
    if (device_n.IsProcessColorant(name)) continue;
    // Without a Colorants dictionary this space is empty, so each spot colorant is reported in
    // turn.
    const ColorSpace colorant(colorants ? colorants->FindObj(name) : nullptr);
    if (colorant && colorant.GetType() == ColorSpace::e_separation)
      m_context.CheckColorSpace(WithDefaultOf(space, colorant), use, space.GetSDFObj());
    else
      m_context.Report(e_devicen_colorants, space.GetSDFObj());
  }
  return use;
}

}  // namespace flx::PDF::PDFA
