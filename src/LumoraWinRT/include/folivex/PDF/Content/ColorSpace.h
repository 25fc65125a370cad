#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {
class IFilter;
}
namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {
class ColorPt;
class Function;

enum class ColorSpaceType {
  e_device_gray,
  e_device_rgb,
  e_device_cmyk,
  e_cal_gray,
  e_cal_rgb,
  e_lab,
  e_icc,
  e_indexed,
  e_pattern,
  e_separation,
  e_device_n,
  // No colour space.
  e_null
};

// What becomes of colours that a device can't show.
enum class RenderingIntent {
  e_intent_absolute_colorimetric,
  e_intent_relative_colorimetric,
  e_intent_saturation,
  e_intent_perceptual,
  e_intent_unknown
};

// Says what the components of colours mean, and converts them. They go from 0 to 1, but for the L, a and b of
// Lab and the index of Indexed.
class ColorSpace : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ColorSpace";
    virtual Ref<ColorSpace> New(const Ref<SDF::Obj>& color_space) = 0;
    virtual Ref<ColorSpace> Create(const Ref<SDF::Obj>& color_space) = 0;
    virtual Ref<ColorSpace> CreateDeviceGray() = 0;
    virtual Ref<ColorSpace> CreateDeviceRGB() = 0;
    virtual Ref<ColorSpace> CreateDeviceCMYK() = 0;
    virtual Ref<ColorSpace> CreatePattern() = 0;
    virtual Ref<ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, const String& path) = 0;
    virtual Ref<ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::IFilter>& profile) = 0;
    virtual Ref<ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> profile) = 0;
    virtual std::int32_t GetComponentNum(ColorSpaceType type, const Ref<SDF::Obj>& color_space) = 0;
    virtual ColorSpaceType GetTypeOfObj(const Ref<SDF::Obj>& color_space) = 0;
  };
  // That of a name or array in a document. Whether it is one shows at the first use.
  static Ref<ColorSpace> New(const Ref<SDF::Obj>& color_space) { return Factory<Statics>().New(color_space); }
  // The same, but null gives null.
  static Ref<ColorSpace> Create(const Ref<SDF::Obj>& color_space) {
    return Factory<Statics>().Create(color_space);
  }
  static Ref<ColorSpace> CreateDeviceGray() { return Factory<Statics>().CreateDeviceGray(); }
  static Ref<ColorSpace> CreateDeviceRGB() { return Factory<Statics>().CreateDeviceRGB(); }
  static Ref<ColorSpace> CreateDeviceCMYK() { return Factory<Statics>().CreateDeviceCMYK(); }
  // For patterns that have their own colours.
  static Ref<ColorSpace> CreatePattern() { return Factory<Statics>().CreatePattern(); }
  // Adds an ICC profile to the document: from a file, from a filter, which then belongs to the kit, or its
  // bytes.
  static Ref<ColorSpace> CreateICC(const Ref<SDF::SDFDoc>& doc, const auto& profile) {
    return Factory<Statics>().CreateICC(doc, profile);
  }
  // These two look at the object alone, which may be anything.
  static std::int32_t GetComponentNum(ColorSpaceType type, const Ref<SDF::Obj>& color_space) {
    return Factory<Statics>().GetComponentNum(type, color_space);
  }
  static ColorSpaceType GetTypeOfObj(const Ref<SDF::Obj>& color_space) {
    return Factory<Statics>().GetTypeOfObj(color_space);
  }

  // A colour space that belongs to no document gives a copy, which is the app's.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // 0 for patterns, also for those that are painted in a colour.
  virtual std::int32_t GetComponentNum() = 0;
  virtual ColorSpaceType GetType() = 0;
  // Makes it the colour that content starts with.
  virtual void InitColor(const Ref<ColorPt>& color) = 0;
  // These write 1, 3 and 4 components. Both arguments may be the same object.
  virtual void Convert2Gray(const Ref<ColorPt>& in, const Ref<ColorPt>& out) = 0;
  virtual void Convert2RGB(const Ref<ColorPt>& in, const Ref<ColorPt>& out) = 0;
  virtual void Convert2CMYK(const Ref<ColorPt>& in, const Ref<ColorPt>& out) = 0;
  // Of ICCBased, Separation and DeviceN; null for the others.
  virtual Ref<ColorSpace> GetAlternateColorSpace() = 0;
  // Of Indexed, and of Pattern if it has one; null for the others.
  virtual Ref<ColorSpace> GetBaseColorSpace() = 0;
  // The highest index. Only for Indexed.
  virtual std::int32_t GetHighVal() = 0;
  // To the alternate colour space. Only for Separation and DeviceN, as the next two.
  virtual Ref<Function> GetTintFunction() = 0;
  // Whether it stands for all inks, or for none.
  virtual bool IsAll() = 0;
  virtual bool IsNone() = 0;
};

}  // namespace folivex::PDF
