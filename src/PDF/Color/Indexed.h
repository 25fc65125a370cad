#pragma once
#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Color/RelatedSpace.h"

namespace flx::PDF::Color {

// A palette of up to 256 colours of another colour space.
class Indexed final : public ColorSpaceImpl {
public:
  explicit Indexed(SDF::Obj* obj);
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_indexed; }
  int GetComponentNum() const override { return 1; }
  void InitColor(ColorPt& color) const override;
  void InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  // A pixel beyond the palette repeats the one before it.
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;

  ColorSpace GetBaseColorSpace() const override { return m_base.Get(); }
  void SetBaseColorSpace(const ColorSpace& base) override { m_base.Replace(base); }
  int GetHighVal() const override { return m_highval; }
  const std::uint8_t* GetLookupTable() const override { return m_table.data(); }
  // Leaves the colour alone when the index lies beyond the palette.
  void GetBaseColor(std::uint8_t index, ColorPt& out) const override;
  int GetBaseCompNum() const override { return m_base_comp_num; }

protected:
  void DecodePixel(const std::uint8_t* pixel, ColorPt& color) const override;

private:
  void ReadTable(const SDF::Obj& lookup);
  // The nearest colour of the palette; black, or what 0 means in the base, beyond it.
  ColorPt FindBaseColor(const ColorPt& in) const;
  void ConvertIndexes(std::span<const std::uint8_t> indexes, std::uint8_t* out, int out_size,
                      const Converter& convert) const;

  RelatedSpace m_base;
  int m_highval;
  int m_base_comp_num;
  std::vector<double> m_low, m_range;
  std::vector<std::uint8_t> m_table;
};

}  // namespace flx::PDF::Color
