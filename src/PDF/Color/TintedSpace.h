/*
 * Declares the common part of colour spaces whose components are inks. Derived classes supply the
 * component count and the ink names, and this class does the conversions through the function and
 * the alternate. The function is fixed at construction, whereas the alternate can be exchanged for
 * one with as many components.
 */
#pragma once
#include <mutex>
#include <string>

#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Color/RelatedSpace.h"
#include "PDF/Function/Function.h"

namespace flx::PDF::Color {

// Amounts of named inks. A function says which colour of the alternate colour space looks like them.
class TintedSpace : public ColorSpaceImpl {
public:
  using ColorSpaceImpl::Convert2Gray;
  // Full ink.
  void InitColor(ColorPt& color) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
  ColorSpace GetAlternateColorSpace() const override { return m_alternate.Get(); }
  void SetAlternateColorSpace(const ColorSpace& alternate) override { m_alternate.Replace(alternate); }
  // For cyan, magenta, yellow and black in turn: the position of the ink counted from 1, or 0.
  // Null when none of them is there.
  const std::int32_t* GetCmykChannelMap() const override;
  // For each ink its process channel from 0 to 3, or -1. Null in the same case.
  const std::int32_t* GetChannelCmykMap() const override;

protected:
  explicit TintedSpace(SDF::Obj* obj);
  const Function& GetFunction() const { return m_function; }

private:
  class Tinter;
  void BuildChannelMaps() const;

  Function m_function;
  RelatedSpace m_alternate;

  // Guards the three members below, which are written once and only read afterwards.
  mutable std::once_flag m_maps_built;
  mutable std::int32_t m_cmyk_indices[4] = {};
  mutable std::vector<std::int32_t> m_channels;
  mutable int m_process_count = 0;
};

}  // namespace flx::PDF::Color
