#pragma once
#include <string_view>

namespace flx::PDF {

enum RenderingIntent : int {
  e_absolute_colorimetric,
  e_relative_colorimetric,
  e_saturation,
  e_perceptual,
  e_unknown_intent
};

// Names compare exactly.
RenderingIntent RenderingIntentFromName(std::string_view name);
// An unknown intent is "RelativeColorimetric", as viewers treat it.
const char* GetRenderingIntentName(RenderingIntent intent);

}  // namespace flx::PDF
