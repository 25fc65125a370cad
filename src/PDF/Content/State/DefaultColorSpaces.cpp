/*
 * Replaces device colour spaces by the defaults installed for them. Install vets a default and
 * files it under its device type; Resolve then swaps a device space directly, or copies a space
 * that is built on one. The copies depend on the defaults, so they are kept only until a default
 * changes.
 */
#include "PDF/Content/State/DefaultColorSpaces.h"

#include <algorithm>

namespace flx::PDF {

namespace {

// A full cache is emptied as a whole, which bounds its size without tracking use.
constexpr std::size_t s_max_copies = 64;

// Relies on the three device types being the lowest values, which also lets them index m_defaults.
bool IsDeviceType(ColorSpace::Type type) { return type <= ColorSpace::e_device_cmyk; }

const ColorSpace& GetDeviceSpace(ColorSpace::Type type) {
  if (type == ColorSpace::e_device_gray) return ColorSpace::CreateDeviceGray();
  return type == ColorSpace::e_device_rgb ? ColorSpace::CreateDeviceRGB() : ColorSpace::CreateDeviceCMYK();
}

}  // namespace

ColorSpace GetUnderlyingSpace(const ColorSpace& space) {
  switch (space.GetType()) {
    case ColorSpace::e_indexed:
    case ColorSpace::e_pattern:
      return space.GetBaseColorSpace();
    case ColorSpace::e_separation:
    case ColorSpace::e_device_n:
      return space.GetAlternateColorSpace();
    default:
      return {};
  }
}

void DefaultColorSpaces::Clear() {
  m_defaults = {};
  m_copies.clear();
}

bool DefaultColorSpaces::Install(ColorSpace::Type device_type, const ColorSpace& space) {
  // Colours in the content were written for the device space: one for DeviceRGB has three numbers,
  // so a default with four components is refused.
  if (!space || space.GetComponentNum() != GetDeviceSpace(device_type).GetComponentNum()) return false;
  const ColorSpace::Type type = space.GetType();
  if (type == ColorSpace::e_lab || type == ColorSpace::e_indexed) return false;
  // A device space is stored as an empty slot, so that it doesn't count as a default in use.
  m_defaults[device_type] = IsDeviceType(type) ? ColorSpace() : space;
  m_copies.clear();
  return true;
}

const ColorSpace& DefaultColorSpaces::Get(ColorSpace::Type device_type) const {
  return m_defaults[device_type] ? m_defaults[device_type] : GetDeviceSpace(device_type);
}

const ColorSpace* DefaultColorSpaces::FindDefault(const ColorSpace& space) const {
  if (!space) return nullptr;
  const ColorSpace::Type type = space.GetType();
  return IsDeviceType(type) && m_defaults[type] ? &m_defaults[type] : nullptr;
}

ColorSpace DefaultColorSpaces::Resolve(const ColorSpace& space) const {
  if (!space || !IsInUse()) return space;
  if (const ColorSpace* const replacement = FindDefault(space)) return *replacement;
  // Compares what the handles refer to, not the definitions, so equal spaces from separate objects
  // count as different.
  const auto is_this_space = [&](const ColorSpace& other) { return other.Get() == space.Get(); };
  // A default may well be defined by the device space that it stands for.
  if (std::any_of(m_defaults.begin(), m_defaults.end(), is_this_space)) return space;
  for (const auto& [original, copy] : m_copies) {
    if (is_this_space(original)) return copy;
  }
  // Looks one level down. With a default for DeviceRGB, an indexed space over DeviceRGB gets here
  // and is copied with that default as its base.
  const ColorSpace* const replacement = FindDefault(GetUnderlyingSpace(space));
  if (!replacement) return space;
  if (m_copies.size() == s_max_copies) m_copies.clear();
  return m_copies.emplace_back(space, space.CopyWithUnderlyingSpace(*replacement)).second;
}

}  // namespace flx::PDF
