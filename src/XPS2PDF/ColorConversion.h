#pragma once
#include <functional>
#include <map>
#include <string>

#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::Common {
class Exception;
}
namespace flx::xps {
class Color;
class CoreProperties;
class Package;
}  // namespace flx::xps

namespace flx::XPSImport {

struct PaintColor {
  PDF::ColorSpace space;
  PDF::ColorPt components;
};

// Colours keep a CMYK profile of their own; all others become sRGB.
class ColorConversion {
public:
  explicit ColorConversion(SDF::SDFDoc& doc) : m_doc(doc) {}

  PaintColor Convert(const xps::Color& color, xps::Package& package);
  const PDF::ColorSpace& GetSRGB();

private:
  // Null when the profile isn't one for CMYK.
  const PDF::ColorSpace* FindCMYKSpace(const std::string& profile_name, xps::Package& package);

  SDF::SDFDoc& m_doc;
  PDF::ColorSpace m_srgb;
  // By the profile's part name. Empty for profiles that aren't embedded.
  std::map<std::string, PDF::ColorSpace> m_spaces;
};

// Copies what is there into the document's information. Dates that can't be read are told to the
// callback.
void ConvertCoreProperties(const xps::CoreProperties& properties, SDF::SDFDoc& doc,
                           const std::function<void(const Common::Exception& error)>& report);

}  // namespace flx::XPSImport
