/*
 * Declares a tinted space with one component, whose name decides the path of a conversion. Each
 * conversion asks IsAll first and otherwise falls back on TintedSpace, which also reads the
 * alternate and the function from the same array.
 */
#pragma once
#include "PDF/Color/TintedSpace.h"

namespace flx::PDF::Color {

// One ink. The name All stands for every ink of the printer at once.
class Separation final : public TintedSpace {
public:
  explicit Separation(SDF::Obj* obj);
  using TintedSpace::Convert2CMYK;
  using TintedSpace::Convert2Gray;
  using TintedSpace::Convert2RGB;
  ColorSpace::Type GetType() const override { return ColorSpace::e_separation; }
  int GetComponentNum() const override { return 1; }
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
  Function GetTintFunction() const override { return GetFunction(); }
  bool IsAll() const override { return m_name == "All"; }
  // The conversions don't ask this: None goes through the alternate like an ordinary ink.
  bool IsNone() const override { return m_name == "None"; }

protected:
  // Feeds the channel maps of TintedSpace. For Black they come out as {0, 0, 0, 1} and {3}.
  std::vector<std::string> GetColorantNames() const override { return {m_name}; }

private:
  std::string m_name;
};

}  // namespace flx::PDF::Color
