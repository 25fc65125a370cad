/*
 * Checks that NormalizeGradientStops sorts stops and makes them run from offset 0 to 1, adding or
 * interpolating colours at the ends. Normalize turns pairs of grey and offset into stops and the
 * result into text for the table.
 */
#include "XPS/Elements/GradientStops.h"

#include <gtest/gtest.h>

#include <sstream>

#include "XPS/Elements/Brush.h"

namespace flx::xps {
namespace {

// A stop for each pair of a grey and its offset.
std::string Normalize(const std::vector<std::pair<double, double>>& greys, Color::Kind kind = Color::e_srgb) {
  std::vector<GradientStop> stops;
  for (const auto& [grey, offset] : greys) {
    // The grey is used for alpha as well, so the comparison below shows that both are interpolated
    // alike.
    stops.push_back({Color::ColorFromRGB(grey, grey, grey, grey), offset});
    stops.back().color.m_kind = kind;
  }
  std::ostringstream text;
  for (const GradientStop& stop : NormalizeGradientStops(stops, nullptr)) {
    EXPECT_EQ(stop.color.m_alpha, stop.color.m_components[1]);
    text << stop.color.m_alpha << '@' << stop.offset << ' ';
  }
  return text.str();
}

TEST(XPSGradientStops, RunFromZeroToOne) {
  // "Across" runs from 0 at -1 to 1 at 3, so offset 0 is a quarter of the way and offset 1 half.
  // Of several stops in one place, the first and last remain. If all lie on one side, the nearest
  // colour fills the range.
  const struct {
    const char* name;
    std::vector<std::pair<double, double>> greys;
    const char* stops;
  } cases[] = {
      {"none", {}, ""},
      {"one", {{0.5, 0.5}}, "0.5@0 0.5@0.5 0.5@1 "},
      {"inside", {{0, 0.2}, {1, 0.8}}, "0@0 0@0.2 1@0.8 1@1 "},
      {"out of order", {{1, 1}, {0, 0}}, "0@0 1@1 "},
      {"from before", {{0, -1}, {1, 1}}, "0.5@0 1@1 "},
      {"to beyond", {{0, 0}, {1, 2}}, "0@0 0.5@1 "},
      {"across", {{0, -1}, {1, 3}}, "0.25@0 0.5@1 "},
      {"beyond one at the end", {{0, 0}, {1, 1}, {0, 1.5}}, "0@0 1@1 "},
      {"many in one place", {{0.1, 0.5}, {0.2, 0.5}, {0.3, 0.5}, {0.4, 0.5}}, "0.1@0 0.1@0.5 0.4@0.5 0.4@1 "},
      {"all before", {{0.1, -2}, {0.2, -1}}, "0.2@0 0.2@1 "},
      {"all beyond", {{0.1, 3}, {0.2, 2}}, "0.2@0 0.2@1 "},
  };
  for (const auto& c : cases) EXPECT_EQ(Normalize(c.greys), c.stops) << c.name;
}

TEST(XPSGradientStops, InsertedOnesAreSRGB) {
  GradientStop black{Color::ColorFromRGB(1, 0, 0, 0), -1};
  GradientStop white{Color(), 1};
  black.color.m_kind = white.color.m_kind = Color::e_scrgb;
  const auto stops = NormalizeGradientStops({black, white}, nullptr);
  ASSERT_EQ(stops.size(), 2U);
  // Offset 0 lies halfway between -1 and 1, so this stop is computed, while the one given at 1
  // keeps its kind.
  EXPECT_EQ(stops[0].color.m_kind, Color::e_srgb);
  EXPECT_NEAR(stops[0].color.m_components[0], 0.5, 1e-6);
  EXPECT_EQ(stops[1].color.m_kind, Color::e_scrgb);
}

}  // namespace
}  // namespace flx::xps
