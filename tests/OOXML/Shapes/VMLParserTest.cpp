/*
 * Pins down how VML attribute text becomes numbers, colours, points and style values. The parsers
 * of lengths, stroke weights, colours and fractions take a fallback for text they can't read, and
 * the tests show when it is used. StyleDataStorage splits a whole style attribute into such
 * values.
 */
#include "OOXML/Shapes/VMLParser.h"

#include <gtest/gtest.h>

#include "OOXML/Shapes/StyleDataStorage.h"

namespace flx::OOXML {
namespace {
using VMLParser::BareNumber;

TEST(VMLParser, ReadsLengths) {
  // Results are twips, 20 to a point. A bare number is either pixels, 96 * 15 = 1440, or a
  // coordinate left as it is. A number too big for a double gives the fallback, while a readable
  // but huge length is held to 1e9.
  const struct {
    const char* text;
    double pixels, coordinates;
  } cases[] = {
      {"10pt", 200, 200},
      {"0.5in", 720, 720},
      {" 2.54cm ", 1440, 1440},
      {"25.4mm", 1440, 1440},
      {"96px", 1440, 1440},
      {"1pc", 240, 240},
      {"914400emu", 1440, 1440},
      {"-.5pt", -10, -10},
      {"96", 1440, 96},
      {"", 7, 7},
      {"pt", 7, 7},
      {"1,5pt", 7, 7},
      {"1e999pt", 7, 7},
      {"1e300in", 1e9, 1e9},
      {"010", 150, 10},
  };
  for (const auto& c : cases) {
    EXPECT_DOUBLE_EQ(VMLParser::ParseLength(c.text, BareNumber::e_pixel, 7), c.pixels) << c.text;
    EXPECT_DOUBLE_EQ(VMLParser::ParseLength(c.text, BareNumber::e_coordinate, 7), c.coordinates) << c.text;
  }
}

TEST(VMLParser, ReadsStrokeWeights) {
  // A bare 4 is pixels, 4 * 0.75 = 3 points, but a bare 12700 is taken as EMU, which makes 1
  // point. Negative weights become 0.
  const struct {
    const char* text;
    double points;
  } cases[] = {{"2pt", 2}, {"4", 3}, {"12700", 1}, {"0", 0}, {"-1pt", 0}, {"thick", 0.75}};
  for (const auto& c : cases)
    EXPECT_DOUBLE_EQ(VMLParser::ParseStrokeWeight(c.text, 0.75), c.points) << c.text;
}

TEST(VMLParser, ReadsColors) {
  // Three digits are doubled, f08 to FF0088, and of eight digits the last six count. A colour name
  // is still found after other words.
  const struct {
    const char* text;
    std::uint32_t color;
  } cases[] = {
      {"#FF0000", 0xFF0000},
      {"#f08", 0xFF0088},
      {"Red", 0xFF0000},
      {"#4f81bd [3204]", 0x4F81BD},
      {"white[3212]", 0xFFFFFF},
      {"windowText", 0},
      {"window", 0xFFFFFF},
      {"#12345678", 0x345678},
      {"this fill green", 0x008000},
      {"fill darken(118)", 7},
      {"#12", 7},
      {"", 7},
  };
  for (const auto& c : cases) EXPECT_EQ(VMLParser::ParseColor(c.text, 7), c.color) << c.text;
}

TEST(VMLParser, ReadsFractionsAndAngles) {
  // The suffixes f and fd mark 65536ths: 32768 / 65536 = 0.5 and 5898240 / 65536 = 90 degrees.
  EXPECT_EQ(VMLParser::ParseFraction("32768f", 1), 0.5);
  EXPECT_EQ(VMLParser::ParseFraction("50%", 1), 0.5);
  EXPECT_EQ(VMLParser::ParseFraction(".75", 1), 0.75);
  EXPECT_EQ(VMLParser::ParseFraction("much", 1), 1);
  EXPECT_EQ(VMLParser::ParseAngle("5898240fd"), 90);
  EXPECT_EQ(VMLParser::ParseAngle("-30.5"), -30.5);
}

TEST(VMLParser, KeepsThePlacesOfEmptyItems) {
  const std::vector<std::optional<double>> inset =
      VMLParser::ParseLengthList(",7.2pt,,1in", BareNumber::e_pixel);
  EXPECT_EQ(inset, (std::vector<std::optional<double>>{{}, 144, {}, 1440}));

  const std::vector<Common::Point> points =
      VMLParser::ParsePoints("1 2, 3,,5 , 6 7", BareNumber::e_coordinate);
  // The empty item makes the second point 3,0, and the 7 left without a partner is dropped.
  ASSERT_EQ(points.size(), 3u);
  EXPECT_EQ(points[1].x, 3);
  EXPECT_EQ(points[1].y, 0);
  EXPECT_EQ(points[2].y, 6);
}

TEST(StyleDataStorage, ReadsDeclarations) {
  // The later width wins, 192 pixels giving 2880 twips. An unreadable height stays unset, an empty
  // anchor reads as top, and the wrap distance, not given here, is 180.
  const StyleDataStorage style(
      "position:absolute; margin-left : 5pt ;left:10pt;width:96;rotation:1.5;flip:x;height:x;"
      "v-text-anchor:;mso-width-percent:400;mso-fit-shape-to-text:t;width:192",
      BareNumber::e_pixel);
  EXPECT_EQ(style.position, "absolute");
  EXPECT_FALSE(style.IsInline());
  EXPECT_EQ(style.margin_left, 100);
  EXPECT_EQ(style.left, 200);
  EXPECT_EQ(style.width, 2880);
  EXPECT_FALSE(style.height);
  EXPECT_EQ(style.rotation, 1.5);
  EXPECT_EQ(style.flip, "x");
  EXPECT_EQ(style.text_anchor, "top");
  EXPECT_EQ(style.width_percent, 400);
  EXPECT_EQ(style.wrap_distance_left, 180);
  EXPECT_TRUE(style.is_fit_to_text);
}

}  // namespace
}  // namespace flx::OOXML
