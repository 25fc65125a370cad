#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "PDF/Color/ColorSpace.h"

namespace flx::PDF::Color {

// What the colour spaces have in common. Conversions may run on many threads at once.
class ColorSpaceImpl : public SDF::SharedResource {
public:
  // e_null for a name that is no colour space. Throws when the object can't name one at all.
  static ColorSpace::Type GetTypeOfObj(const SDF::Obj* obj);
  static std::unique_ptr<ColorSpaceImpl> Create(SDF::Obj* obj);
  // Another of the same object, as that describes it.
  std::unique_ptr<ColorSpaceImpl> Rebuild() const;
  static std::unique_ptr<ColorSpaceImpl> CreateOwning(std::shared_ptr<SDF::Obj> obj);
  // Without building the colour space. A pattern has as many components as its base.
  static int GetComponentNum(ColorSpace::Type type, const SDF::Obj* obj);

  SDF::Obj* GetSDFObj() const override { return mp_obj; }
  virtual ColorSpace::Type GetType() const = 0;
  virtual int GetComponentNum() const = 0;
  virtual void InitColor(ColorPt& color) const = 0;
  virtual void InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const;

  void Convert2Gray(std::span<const std::uint8_t> pixels, std::uint8_t* out) const;
  virtual void Convert2Gray(const ColorPt& in, ColorPt& out) const = 0;
  virtual void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const = 0;
  virtual void Convert2RGB(const ColorPt& in, ColorPt& out) const = 0;
  virtual void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const = 0;
  virtual void Convert2CMYK(const ColorPt& in, ColorPt& out) const = 0;

  virtual ColorSpace GetAlternateColorSpace() const { return {}; }
  virtual void SetAlternateColorSpace(const ColorSpace&) {}
  virtual ColorSpace GetBaseColorSpace() const { return {}; }
  virtual void SetBaseColorSpace(const ColorSpace&) {}
  virtual int GetHighVal() const;
  virtual const std::uint8_t* GetLookupTable() const;
  virtual void GetBaseColor(std::uint8_t index, ColorPt& out) const;
  virtual int GetBaseCompNum() const;
  virtual Function GetTintFunction() const;
  virtual bool IsAll() const;
  virtual bool IsNone() const;
  virtual std::vector<std::string> GetColorantNames() const;
  virtual const std::int32_t* GetCmykChannelMap() const { return nullptr; }
  virtual const std::int32_t* GetChannelCmykMap() const { return nullptr; }

protected:
  explicit ColorSpaceImpl(SDF::Obj* obj) : mp_obj(obj) {}
  // The colour that a pixel of a row stands for. The colour has room for all components.
  virtual void DecodePixel(const std::uint8_t* pixel, ColorPt& color) const;
  // Converts a row pixel by pixel, but recent colours only once.
  using Converter = std::function<void(const ColorPt& in, ColorPt& out)>;
  void ConvertPixels(std::span<const std::uint8_t> pixels, std::uint8_t* out, int out_size,
                     const Converter& convert) const;
  // The same with the class's conversion of single colours.
  void ConvertPixels2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const;
  void ConvertPixels2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const;

private:
  SDF::Obj* mp_obj;
  // The same, unless a document owns it.
  std::shared_ptr<SDF::Obj> mp_owned_obj;
};

}  // namespace flx::PDF::Color
