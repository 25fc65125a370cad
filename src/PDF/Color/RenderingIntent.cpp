/*
 * Translates rendering intents to their PDF names and back by position in one table.
 */
#include "PDF/Color/RenderingIntent.h"

#include <algorithm>
#include <array>

namespace flx::PDF {

namespace {
// The order must be that of the enum, whose values are the indexes.
constexpr std::array<const char*, e_unknown_intent> s_names = {"AbsoluteColorimetric", "RelativeColorimetric",
                                                               "Saturation", "Perceptual"};
}

RenderingIntent RenderingIntentFromName(std::string_view name) {
  // A name that isn't found gives the end, position 4, which is e_unknown_intent.
  return static_cast<RenderingIntent>(std::find(s_names.begin(), s_names.end(), name) - s_names.begin());
}

const char* GetRenderingIntentName(RenderingIntent intent) {
  return s_names[intent >= 0 && intent < e_unknown_intent ? intent : e_relative_colorimetric];
}

}  // namespace flx::PDF
