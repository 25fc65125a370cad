/*
 * Tests reading resource dictionaries from markup, finding resources by key and writing them back.
 * A TestDictionary parses its markup on construction, against a small package that also holds a
 * shared dictionary, and is then queried through Find or Rewrite. Damaged markup does not end a
 * test: the package collects the errors, and Rewrite puts them behind the written markup, so one
 * string comparison covers both. The later tests use this to check brushes, colours and how deep
 * visuals may nest.
 */
#include "XPS/Elements/ResourceDictionary.h"

#include <gtest/gtest.h>

#include "XPS/Elements/Brush.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/VisualData.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Reads a dictionary with these resources. The package also has a shared one, with the brush "shared".
class TestDictionary {
public:
  explicit TestDictionary(const std::string& resources, const std::string& attributes = "")
      : m_package(MakeParts()), m_context(*m_package) {
    const std::string markup =
        "<ResourceDictionary " + (s_page_namespaces + attributes) + ">" + resources + "</ResourceDictionary>";
    const std::vector<std::uint8_t> bytes(markup.begin(), markup.end());
    Filters::ExtBufInputFilter stream(bytes);
    // The part name is what a relative Source is resolved against: ../Resources/a.dict becomes
    // /Resources/a.dict.
    XPSXMLParser parser(stream, "/Pages/1.fpage");
    // Pushed before it is parsed, so that a resource can refer to one that stands earlier in the
    // same markup, as the brushes with {StaticResource m} do.
    m_context.PushDictionary(m_dictionary);
    parser.Advance();
    m_dictionary.ParseDictionary(parser, m_context);
  }

  template <class Resource>
  const Resource* Find(std::string_view key) {
    return m_context.Find<Resource>(key).get();
  }
  // What is written, without line ends and the dictionary's own tags, and the errors in brackets.
  std::string Rewrite(bool is_xps = true) const {
    PackageWriterContext context;
    context.SetLayout(is_xps);
    std::string written = Written([&](auto& output) { m_dictionary.Write(context, output); });
    std::erase(written, '\n');
    // Only the plain tags go, and only the first of each. A start tag with a Source attribute does
    // not match and stays, which the test of the shared dictionary relies on.
    for (const std::string tag : {"<ResourceDictionary>", "</ResourceDictionary>"}) {
      if (const std::size_t start = written.find(tag); start != std::string::npos)
        written.erase(start, tag.size());
    }
    for (const std::string& error : m_package.m_errors) written += "[" + error + "]";
    return written;
  }

  TestPackage m_package;
  ResourceDictionary m_dictionary;

private:
  static std::vector<Filters::zip::Entry> MakeParts() {
    auto parts = OnePage("");
    parts.push_back(
        {"Resources/a.dict", "<ResourceDictionary " + std::string(s_page_namespaces) +
                                 "><SolidColorBrush x:Key='shared' Color='#123456'/></ResourceDictionary>"});
    return parts;
  }

  // Declared last because it is built from the package and is given the dictionary: members are
  // destroyed in reverse order, so the context goes first.
  MarkupContext m_context;
};

const std::string s_box =
    " Viewbox=\"0,0,30,40.5\" Viewport=\"10,20,30,40\" ViewboxUnits=\"Absolute\" "
    "ViewportUnits=\"Absolute\"";
// The offsets fall and the second lies below 0, so a round trip also shows that stops are neither
// sorted nor clamped.
const std::string s_two_stops =
    "<GradientStop Color=\"#FF0000\" Offset=\"0.8\"/>"
    "<GradientStop Color=\"#800000FF\" Offset=\"-0.2\"/>";

// Each case has the writer's own attribute order, double quotes and space after the last point,
// because the output is compared character by character. A new case has to follow that form.
TEST(XPSResources, ReadBackEqual) {
  const std::string matrix = "<MatrixTransform Matrix=\"0.001,0,0,2,1234.5678,-6\" x:Key=\"m\"/>";
  const std::string cases[] = {
      "<SolidColorBrush Color=\"#80FF0000\" x:Key=\"a&quot;&lt;&amp;\"/>",
      "<ImageBrush" + s_box +
          " TileMode=\"FlipXY\" Transform=\"1,0,0,1,5,5\" ImageSource=\"/a&amp;b.png\" "
          "Opacity=\"0.12346\" x:Key=\"b\"/>",
      "<ImageBrush" + s_box + " ImageSource=\"{ColorConvertedBitmap /a.tif /b.icc}\" x:Key=\"b\"/>",
      matrix + "<ImageBrush" + s_box +
          " Transform=\"{StaticResource m}\" ImageSource=\"/a.png\" x:Key=\"b\"/>",
      matrix +
          "<LinearGradientBrush Opacity=\"0.5\" x:Key=\"b\" Transform=\"{StaticResource m}\" "
          "ColorInterpolationMode=\"&lt;&quot;\" MappingMode=\"Absolute\" SpreadMethod=\"Reflect\" "
          "StartPoint=\"1,2\" EndPoint=\"3,4\"><LinearGradientBrush.GradientStops>" +
          s_two_stops + "</LinearGradientBrush.GradientStops></LinearGradientBrush>",
      "<RadialGradientBrush x:Key=\"b\" MappingMode=\"Absolute\" Center=\"1,2\" GradientOrigin=\"3,4\" "
      "RadiusX=\"5\" RadiusY=\"6\"><RadialGradientBrush.GradientStops>" +
          s_two_stops + "</RadialGradientBrush.GradientStops></RadialGradientBrush>",
      "<VisualBrush x:Key=\"b\"" + s_box +
          "><VisualBrush.Visual><Canvas Opacity=\"0.5\">"
          "<Path Data=\"M0,0 L5,5 \"/></Canvas></VisualBrush.Visual></VisualBrush>",
      "<Path Data=\"M0,0 L5,5 \" x:Key=\"v\"/><VisualBrush x:Key=\"b\"" + s_box +
          " TileMode=\"Tile\" Visual=\"{StaticResource v}\"/>",
      matrix +
          "<PathGeometry Figures=\"M0,0 l5,5 \" FillRule=\"NonZero\" x:Key=\"g\" "
          "Transform=\"{StaticResource m}\"/>",
      "<PathGeometry FillRule=\"NonZero\" x:Key=\"g\" Transform=\"1,0,0,1,5,5\">"
      "<PathFigure StartPoint=\"0,0\" IsFilled=\"false\" IsClosed=\"true\">"
      "<PolyLineSegment Points=\"1,0 1,1 \"/><PolyLineSegment Points=\"2,2 \" IsStroked=\"false\"/>"
      "<ArcSegment Size=\"1,2\" RotationAngle=\"45\" IsLargeArc=\"true\" SweepDirection=\"Counterclockwise\" "
      "Point=\"3,3\" IsStroked=\"false\"/><PolyBezierSegment Points=\"1,2 3,4 5,6 \"/></PathFigure>"
      "<PathFigure StartPoint=\"7,7\"><PolyQuadraticBezierSegment Points=\"1,2 3,4 5,6 7,8 \"/></PathFigure>"
      "</PathGeometry>",
  };
  for (const std::string& markup : cases) EXPECT_EQ(TestDictionary(markup).Rewrite(), markup);
}

// One bad resource must neither end the reading nor leave a trace in the output. Each case is
// followed by the good brush, which has to survive, and must report exactly one error.
TEST(XPSResources, OnlyADamagedOneIsLeftOut) {
  const std::string good = "<SolidColorBrush Color=\"#123456\" x:Key=\"good\"/>";
  const std::string boxes = "Viewbox='0,0,1,1' Viewport='0,0,1,1' ";
  const std::string figure = "<PathGeometry x:Key='k'><PathFigure StartPoint='0,0'>";
  // Only the first fault is reported: a gradient whose single stop has no Offset names the stop,
  // not the missing second one. The brush that wants good as its Transform fails because good is a
  // colour, and is read only after it.
  const struct {
    std::string resource, error;
  } cases[] = {
      {"<SolidColorBrush Color='#000000'/>", "Resources: resource dictionary elements must have x:Key value"},
      {"<SolidColorBrush x:Key='k' Opacity='1'/>", "SolidColorBrush: Color is not specified"},
      {"<ImageBrush x:Key='k' " + boxes + "/>", "ImageBrush: ImageSource is not specified"},
      {"<ImageBrush x:Key='k' " + boxes + "ImageSource='{ColorConvertedBitmap a.tif }'/>",
       "ImageBrush: ImageSource string could not be parsed."},
      {"<ImageBrush x:Key='k' Transform='{StaticResource good}'/>",
       "ImageBrush: Transform with the given xKey was not found in the Resource Dictionary"},
      {"<LinearGradientBrush x:Key='k' StartPoint='0,0' EndPoint='1,1'/>",
       "LinearGradientBrush.GradientStops: Less than two GradientStops defined"},
      {"<LinearGradientBrush x:Key='k' StartPoint='0,0' EndPoint='1,1'><LinearGradientBrush.GradientStops>"
       "<GradientStop Color='#000000'/></LinearGradientBrush.GradientStops></LinearGradientBrush>",
       "GradientStop: Color and/or Offset attributes are not present"},
      {"<RadialGradientBrush x:Key='k' Center='0,0'/>",
       "RadialGradientBrush: GradientOrigin is not specified"},
      {figure + "<PolyLineSegment/></PathFigure></PathGeometry>",
       "PolyLineSegment: Points attribute is not defined"},
      {figure + "<ArcSegment Size='1,1' RotationAngle='0'/></PathFigure></PathGeometry>",
       "ArcSegment: IsLargeArc attribute is not defined"},
      {"<PathGeometry x:Key='k' Transform='{StaticResource none}'/>",
       "PathGeometry: Transform with the given xKey was not found in the Resource Dictionary"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(TestDictionary(c.resource + good).Rewrite(), good + "[" + c.error + "]");
}

TEST(XPSResources, FirstOneOfAKeyWins) {
  TestDictionary test(
      "<SolidColorBrush x:Key='k' Color='#FF0000'/><SolidColorBrush x:Key='k' Color='#00FF00'/>");
  // The red component of the first brush is 1, the green brush would give 0. Keys differ by case,
  // so K finds nothing.
  EXPECT_EQ(test.Find<SolidColorBrush>("k")->GetColor().m_components[0], 1);
  EXPECT_EQ(test.Find<SolidColorBrush>("K"), nullptr);
}

TEST(XPSResources, SharedDictionaryIsAPartOfItsOwn) {
  TestDictionary test("", "Source='../Resources/a.dict'");
  ASSERT_TRUE(test.Find<SolidColorBrush>("shared"));
  // In the XPS layout the shared dictionary stays a reference, now with its absolute name. In the
  // other layout its brush is written in place.
  EXPECT_EQ(test.Rewrite(), "<ResourceDictionary Source=\"/Resources/a.dict\"/>");
  EXPECT_EQ(test.Rewrite(false), "<SolidColorBrush Color=\"#123456\" x:Key=\"shared\"/>");

  TestDictionary broken("<SolidColorBrush x:Key='own' Color='#FF0000'/>", "Source='none.dict'");
  EXPECT_TRUE(broken.Find<SolidColorBrush>("own"));
  EXPECT_EQ(broken.m_package.m_errors.size(), 1U);
}

TEST(XPSBrush, HasNoKeyOutsideDictionaries) {
  TestDictionary test(
      "<Path x:Key='v'><Path.Fill><SolidColorBrush x:Key='k' Color='#FF0000'/></Path.Fill></Path>");
  // Inside Path.Fill the key k is dropped, and the plain colour shrinks to the Fill attribute. The
  // path keeps its own key, and the Data it lacks is written as empty.
  EXPECT_EQ(test.Rewrite(), "<Path Data=\"\" Fill=\"#FF0000\" x:Key=\"v\"/>");
}

TEST(XPSBrush, AlphaOfASolidColorIsItsOpacity) {
  TestDictionary test("<SolidColorBrush x:Key='k' Color='#33FF0000' Opacity='0.5'/>");
  const auto* const brush = test.Find<SolidColorBrush>("k");
  // 0x33 is 51, and 51 / 255 = 0.2; times the Opacity of 0.5 this gives 0.1. The alpha moves into
  // the opacity, so the colour is left with 1 and its transparency is not applied twice.
  EXPECT_DOUBLE_EQ(brush->GetOpacity(), 0.1);
  EXPECT_EQ(brush->GetColor().m_alpha, 1);
  EXPECT_EQ(SolidColorBrush(Color::ColorFromRGB(0.5, 1, 0, 0)).GetOpacity(), 0.5);
}

TEST(XPSBrush, EachSharedOneHasAnID) {
  ImageBrush brush;
  // Without a key the ID is 0. A clone takes over the key but not the ID, so two brushes with
  // equal keys can still be told apart.
  EXPECT_EQ(brush.GetID(), 0U);
  brush.SetKey("k");
  const auto copy = brush.Clone();
  EXPECT_EQ(copy->GetKey(), "k");
  EXPECT_NE(static_cast<const Brush&>(*copy).GetID(), brush.GetID());
}

std::string NestVisuals(int depth) {
  std::string markup = "<Path Data='M0,0'/>";
  // Counts down before the comparison, so the result has as many paths inside each other as depth
  // says: 1 gives the bare path, 32 wraps it 31 times.
  while (--depth > 0) {
    markup =
        "<Path Data='M0,0'><Path.Fill><VisualBrush Viewbox='0,0,1,1' "
        "Viewport='0,0,1,1'><VisualBrush.Visual>" +
        markup + "</VisualBrush.Visual></VisualBrush></Path.Fill></Path>";
  }
  // Skips the bracket and the word Path, five characters, so the key lands on the outermost path.
  return markup.insert(5, " x:Key='v'");
}

TEST(XPSVisualHostile, BoundsHowDeepVisualsNest) {
  TestDictionary allowed(NestVisuals(32));
  EXPECT_EQ(allowed.Find<VisualData>("v")->GetDepth(), 32);
  EXPECT_TRUE(allowed.m_package.m_errors.empty());
  EXPECT_EQ(TestDictionary(NestVisuals(33)).m_package.m_errors,
            std::vector<std::string>{"Visuals are nested too deep."});

  // Each draws the one before it, so that the last one would be drawn for a long time.
  std::string chain = "<Path x:Key='v0'/>";
  // Depth counts through references as well. Path v0 has depth 1 and each further pair of brush
  // and path adds one, so v31 has depth 32 and is kept, while v32 would have 33.
  for (int i = 1; i < 40; ++i) {
    const std::string number = std::to_string(i);
    chain += "<VisualBrush x:Key='b" + number +
             "' Viewbox='0,0,1,1' Viewport='0,0,1,1' Visual='{StaticResource v" + std::to_string(i - 1) +
             "}'/><Path x:Key='v" + number + "' Fill='{StaticResource b" + number + "}'/>";
  }
  TestDictionary test(chain);
  EXPECT_TRUE(test.Find<VisualData>("v31"));
  EXPECT_FALSE(test.Find<VisualData>("v32"));
}

TEST(XPSVisual, KeyStandsOnTheFirstElement) {
  TestDictionary test("<Canvas x:Key='v'><Path Data='M0,0'/></Canvas><Canvas x:Key='empty'/>");
  const auto* const visual = test.Find<VisualData>("v");
  // The three elements are the start of the canvas, the path and the end of the canvas, like the
  // three lines written below. A canvas with nothing in it leaves no elements at all.
  EXPECT_EQ(visual->GetElements().size(), 3U);
  EXPECT_TRUE(test.Find<VisualData>("empty")->GetElements().empty());
  VisualData copy(*visual);
  copy.SetKey("");
  PackageWriterContext context;
  EXPECT_EQ(Written([&](auto& output) { copy.Write(context, output); }),
            "<Canvas>\n<Path Data=\"M0,0 \"/>\n</Canvas>\n");
}

}  // namespace
}  // namespace flx::xps
