/*
 * Checks how DAParser reads a default appearance string, the short run of operators that sets font
 * and colour for form fields, into the state of an ElementBuilderImpl. The fixture passes each
 * string on with two resource dictionaries and returns the builder's state. Font name and size are
 * then asked of the parser, and the rest of that state.
 */
#include "PDF/Content/Read/DAParser.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

class DAParserTest : public testing::Test {
protected:
  DAParserTest() {
    m_doc.Add(2,
              "<< /Font << /A << /Subtype /Type1 /BaseFont /Helvetica >> /B << /Subtype /Type1 /BaseFont "
              "/Symbol >> >> "
              "/ExtGState << /Half << /ca 0.5 >> >> /Pattern << /P << /PatternType 1 /PaintType 2 >> >> "
              "/ColorSpace << /C [/Pattern /DeviceGray] >> >>");
    m_doc.Add(3, "<< /Font << /A << /Subtype /Type1 /BaseFont /Courier >> >> >>");
  }
  const GState& Parse(const char* text) {
    // Both dictionaries have a font /A, and the Courier of object 3 wins over the Helvetica of
    // object 2. What is found in just one of them, such as /B, is used from there.
    m_parser.Parse(m_builder, SDF::Str(text), m_doc.GetObj(2), m_doc.GetObj(3));
    return m_builder.GetState();
  }

  SmallDoc m_doc;
  ElementBuilderImpl m_builder;
  DAParser m_parser;
};

TEST_F(DAParserTest, FindsTheFont) {
  EXPECT_STREQ(Parse("BT /A 9 Tf ET").GetFont().GetName(), "Courier");
  // A font that isn't found leaves the last one in the state, but the parser still reports the
  // name and size asked for.
  EXPECT_STREQ(Parse("/B 9 Tf /Missing 12 Tf").GetFont().GetName(), "Symbol");
  EXPECT_EQ(m_parser.GetFontName(), "Missing");
  EXPECT_EQ(m_parser.GetFontSize(), 12);
  EXPECT_STREQ(Parse("//B 14 Tf").GetFont().GetName(), "Symbol");
  EXPECT_EQ(m_parser.GetFontName(), "B");
  EXPECT_EQ(m_parser.GetFontSize(), 14);
  // The builder is the same as before, so this shows that a new string starts without the font of
  // the last one.
  EXPECT_FALSE(Parse("").GetFont());
  EXPECT_EQ(m_parser.GetFontName(), "");
}

TEST_F(DAParserTest, SetsTheState) {
  // The width of 2 is still there after Q, so q and Q save and restore nothing here. The miter
  // limit stays at 10 in spite of 9 M. A cm with two operands, a missing /None and a bare ri don't
  // stop the parser.
  const GState& state = Parse(
      "q 2 w 9 M 1 2 cm Q 50 Tz /Half gs /None gs ri /DeviceRGB CS 0 0 1 SC /C cs 0.5 /P scn 1 0 0 1 4 5 Tm");
  EXPECT_EQ(state.GetLineWidth(), 2);
  EXPECT_EQ(state.GetMiterLimit(), 10);
  EXPECT_EQ(state.GetHorizontalScale(), 50);
  EXPECT_EQ(state.GetFillOpacity(), 0.5);
  EXPECT_EQ(state.GetStrokeColorSpace().GetType(), ColorSpace::e_device_rgb);
  EXPECT_EQ(state.GetStrokeColor(), ColorPt(0, 0, 1));
  EXPECT_TRUE(state.GetFillPattern().IsTiling());
  EXPECT_EQ(state.GetFillColor(), ColorPt(0.5));
  EXPECT_EQ(m_builder.GetTextMatrix().m_v, 5);
}

TEST_F(DAParserTest, StopsAtWrongOperands) {
  const struct {
    const char *text, *condition, *message;
  } cases[] = {{"1 2 rg", "m_operand_stack.size() == 3", "rg"},
               {"/B Tf", "m_operand_stack.size() == 2", "Tf"},
               {"1 2 G", "m_operand_stack.size() == 1", "G"},
               {"scn", "m_operand_stack.size() > 0", "scn"},
               {"1 2 SC", "false", "Invalid number of arguments for SC operator."},
               {"/Nowhere cs", "res", "Missing resource"}};
  for (const auto& c : cases) {
    try {
      // A size of 7 at the end shows that what came before the wrong operator holds and that the 8
      // after it was not reached.
      Parse((std::string("/A 7 Tf ") + c.text + " /B 8 Tf").c_str());
      ADD_FAILURE() << c.text;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetCondition(), c.condition);
      EXPECT_EQ(e.GetMessage(), c.message);
      EXPECT_EQ(m_builder.GetState().GetFontSize(), 7);
    }
  }
}

}  // namespace
}  // namespace flx::PDF
