#pragma once
#include <string_view>

#include "PDF/Color/TintedSpace.h"

namespace flx::PDF::Color {

// Up to 32 inks.
class DeviceN final : public TintedSpace {
public:
  explicit DeviceN(SDF::Obj* obj);
  ColorSpace::Type GetType() const override { return ColorSpace::e_device_n; }
  int GetComponentNum() const override { return m_component_num; }
  // Whether all inks are called None.
  bool IsNone() const override { return m_is_none; }

  // Dictionaries of the attributes; null when missing or incomplete.
  SDF::Obj* GetColorantsDict() const;
  SDF::Obj* GetProcessDict() const;
  bool IsProcessColorant(std::string_view name) const;

protected:
  std::vector<std::string> GetColorantNames() const override;

private:
  SDF::Obj* FindAttribute(const char* key) const;

  int m_component_num;
  bool m_is_none;
};

}  // namespace flx::PDF::Color
