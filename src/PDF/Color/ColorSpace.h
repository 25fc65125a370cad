#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "SDF/SharedResource.h"

namespace flx {
class UString;
}
namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {
class ColorPt;
class Function;
namespace Color {
class ColorSpaceImpl;
}

// A handle on the colour space of a PDF object, shared by all who use that object. Copy it freely; an empty
// one throws "NULL ColorSpace". Threads may convert through one colour space at once.
//
// Single colours are in the units of the colour space: 0 to 1, but for the L, a and b of Lab and the index of
// Indexed. Rows have one byte for each component of a pixel; bytes of an unfinished last pixel are ignored.
// Results are 0 to 1, or one byte for each gray, RGB or CMYK component. The output may be the input when its
// pixels aren't larger.
class ColorSpace : public SDF::SharedResourcePtr {
public:
  enum Type : int {
    e_device_gray = 0,
    e_device_rgb = 1,
    e_device_cmyk = 2,
    e_cal_gray = 3,
    e_cal_rgb = 4,
    e_lab = 5,
    e_icc = 6,
    e_indexed = 7,
    e_pattern = 8,
    e_separation = 9,
    e_device_n = 10,
    e_null = 11
  };

  ColorSpace() = default;
  // Empty when there is no object. Throws when the object is no colour space.
  explicit ColorSpace(SDF::Obj* obj);
  static const ColorSpace& CreateDeviceGray();
  static const ColorSpace& CreateDeviceRGB();
  static const ColorSpace& CreateDeviceCMYK();
  // Without a base: for coloured patterns.
  static const ColorSpace& CreatePattern();
  // One of the four above, by the name that content streams use; null for any other name.
  static const ColorSpace* FindDeviceSpace(std::string_view name);
  // For an object that belongs to no document, such as an operand: it lives as long as the colour space.
  static ColorSpace Adopt(std::shared_ptr<SDF::Obj> obj);
  // Adds the ICC profile to the document, with a colour space array that uses it.
  static ColorSpace CreateICC(SDF::SDFDoc& doc, std::span<const std::uint8_t> profile);
  static ColorSpace CreateICC(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> profile);
  static ColorSpace CreateICC(SDF::SDFDoc& doc, const UString& profile_path);

  // Null for an empty handle, and for the colour spaces above that stand for no object.
  SDF::Obj* GetSDFObj() const;
  // The name that stands for a device space, or for a pattern space without base. Null for the others.
  const char* GetDeviceName() const;
  Type GetType() const;
  // 0 for a pattern without base.
  int GetComponentNum() const;
  // The colour that the graphics state starts with.
  void InitColor(ColorPt& color) const;
  // What images decode to without a /Decode array: from low to low + range.
  void InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const;

  void Convert2Gray(const ColorPt& in, ColorPt& out) const;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const;
  // Converts one pixel.
  void Convert2Gray(const std::uint8_t* pixel, std::uint8_t* out) const;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const;

  // Of ICCBased, Separation and DeviceN; empty for the others.
  ColorSpace GetAlternateColorSpace() const;
  // Ignored unless the component count is that of the present one.
  void SetAlternateColorSpace(const ColorSpace& alternate) const;
  // Of Indexed and Pattern; empty for the others.
  ColorSpace GetBaseColorSpace() const;
  void SetBaseColorSpace(const ColorSpace& base) const;
  // The same colour space with another base or alternate. Unlike the setters, it affects no other handle.
  ColorSpace CopyWithUnderlyingSpace(const ColorSpace& underlying) const;

  // Indexed only; the others throw.
  int GetHighVal() const;
  const std::uint8_t* GetLookupTable() const;
  void GetBaseColor(std::uint8_t index, ColorPt& out) const;
  int GetBaseCompNum() const;

  // Separation and DeviceN only; the others throw.
  Function GetTintFunction() const;
  bool IsAll() const;
  bool IsNone() const;
  std::vector<std::string> GetColorantNames() const;
  // Null when none of the colorants is a process colour.
  // The colorant number, from 1, of cyan, magenta, yellow and black; 0 for those that aren't there.
  const std::int32_t* GetCmykChannelMap() const;
  // The CMYK channel, from 0, of each colorant; -1 for spot colours.
  const std::int32_t* GetChannelCmykMap() const;

  // For whoever converts single pixels in a loop.
  const Color::ColorSpaceImpl& Impl(const char* method = __builtin_FUNCTION(),
                                    int line = __builtin_LINE()) const;

private:
  explicit ColorSpace(SDF::SharedResourcePtr resource) : SDF::SharedResourcePtr(std::move(resource)) {}
};

}  // namespace flx::PDF
