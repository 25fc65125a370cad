#pragma once
#include <array>
#include <utility>
#include <vector>

#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {

// The base or the alternate, which a default can replace; empty for the others. That of an ICC profile is
// only a fallback, and stays.
ColorSpace GetUnderlyingSpace(const ColorSpace& space);

// What the three device colour spaces stand for in some content: themselves, or the DefaultGray, DefaultRGB
// and DefaultCMYK of its resources.
class DefaultColorSpaces {
public:
  void Clear();
  // False, and nothing changes, when the space is of a kind that can't stand for the device space.
  bool Install(ColorSpace::Type device_type, const ColorSpace& space);
  bool IsInUse() const { return m_defaults[0] || m_defaults[1] || m_defaults[2]; }

  const ColorSpace& Get(ColorSpace::Type device_type) const;
  // The default for a device space. For a space whose base or alternate is one, a copy with the default in
  // its place: other pages share the original. Any other space as it is.
  ColorSpace Resolve(const ColorSpace& space) const;

private:
  const ColorSpace* FindDefault(const ColorSpace& space) const;

  // By device type; empty where the device space stands for itself.
  std::array<ColorSpace, 3> m_defaults;
  // Recent originals with their copies.
  mutable std::vector<std::pair<ColorSpace, ColorSpace>> m_copies;
};

}  // namespace flx::PDF
