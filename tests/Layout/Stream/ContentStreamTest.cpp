/*
 * Checks the binary form of drawing streams: how calls are laid out in 64-bit units, and that a
 * replay gives back the same units. It also covers handlers that pass calls on, join moves or
 * measure a bounding box, and streams that are cut short or carry unknown types. Units are
 * compared as plain numbers through Words and Pair, so a change of the layout shows up here.
 */
#include <gmock/gmock.h>

#include "Common/Exception.h"
#include "Layout/Stream/BBoxFindingStream.h"
#include "Layout/Stream/ContentBufferSink.h"
#include "Layout/Stream/PassThroughContentHandler.h"

namespace flx::Layout {
namespace {

std::vector<std::uint64_t> Words(const std::vector<StreamUnit>& units) {
  std::vector<std::uint64_t> words;
  for (const StreamUnit& unit : units) words.push_back(unit.m_word);
  return words;
}

// Puts two integers into one unit, the first in the low half. The casts to unsigned keep a
// negative low value from filling the high half with ones: Pair(40, -40) is 0xFFFFFFD800000028.
std::uint64_t Pair(std::int32_t low, std::int32_t high) {
  return static_cast<std::uint32_t>(low) | std::uint64_t{static_cast<std::uint32_t>(high)} << 32;
}

// Feeds both the direct recording and the pass-through handler, whose units can be equal only if
// the calls are the same. An operation left out here is covered by neither comparison.
void CallEverything(iContentHandler& handler) {
  handler.BeginDoc();
  handler.EndDoc();
  handler.BeginPage(24480, 31680);
  handler.SetLineWidth(40);
  handler.SetStrokeColor(0xFF112233);
  handler.SetFillColor(0x80445566);
  handler.SetCapStyle(eCapRound);
  handler.SetLineCap(eCapButt);
  handler.SetLineJoin(eJoinBevel);
  handler.SetMiterLimit(95.0);
  handler.SetDashArray(std::vector<std::int32_t>{30, 20, 10});
  handler.MoveBy(10, -20);
  handler.LineBy(30, 40);
  handler.CubicBy({1, 2}, {3, 4}, {5, 6});
  handler.QuadraticBy({7, 8}, {9, 10});
  handler.ArcBy({{100, 50}, {200, 0}, 0.5, CCWSmall});
  handler.ClosePath();
  handler.AddComment("nine char");
  handler.AddBoundingBox({1, 2, 3, 4});
  const std::uint8_t image[] = {1, 2, 3};
  // Static, so that the bytes outlive this call and are the same object in each one; the recorded
  // streams are read after the function has returned.
  static const std::vector<std::uint8_t> kept(std::begin(image), std::end(image));
  handler.AddImage({kept, 100, 50, 0, {0.25, 0, -0.5, 0}});
  handler.ChangeNesting(-1);
  handler.AddTrace("");
  handler.AddRefPosition(InternalRefPos::eParagraph, {5, 6, 7, 8});
  handler.AddInternalData(InternalStreamData::FromRect({-1, 2, 3, 4}));
  StreamUnit embedded;
  embedded.m_op_and_int = {eClosePath, 0};
  handler.AddObstructingElements(42, {&embedded, 1});
  handler.EndPage();
}

// An element begins with a unit that has its type in the low half and a number in the high half,
// such as the length of a text (17, 9) or the count of dashes (8, 3). Its data follows in whole
// units.
TEST(ContentStream, RecordsElementsAsUnits) {
  const struct {
    const char* name;
    void (*call)(ContentBufferSink&);
    std::vector<std::uint64_t> units;
  } cases[] = {
      {"move and line",
       [](ContentBufferSink& sink) { sink.MoveBy(40, -40), sink.LineBy(0, 80); },
       {Pair(1, 0), Pair(40, -40), Pair(2, 0), Pair(0, 80)}},
      {"miter limit",
       [](ContentBufferSink& sink) { sink.SetMiterLimit(1.0); },
       {Pair(7, 8), 0x3FF0000000000000}},
      {"three dashes",
       [](ContentBufferSink& sink) {
         // Two dashes share a unit, so the third is padded with a 0. The count of 3 tells that the
         // 0 is no dash.
         sink.SetDashArray(std::vector<std::int32_t>{1, 2, 3});
       },
       {Pair(8, 3), Pair(1, 2), Pair(3, 0)}},
      {"no dashes", [](ContentBufferSink& sink) { sink.SetDashArray({}); }, {Pair(8, 0)}},
      {"padded text",
       [](ContentBufferSink& sink) { sink.AddComment("abcdefghi"); },
       {Pair(17, 9), 0x6867666564636261, 'i'}},
      {"size of an image",
       [](ContentBufferSink& sink) {
         // Sizes are stored times 40 as whole numbers: 50.012 * 40 = 2000.48 becomes 2000.
         sink.AddImage({{}, 100, 50.012, 0});
       },
       {Pair(20, 0), 0, Pair(4000, 2000), 0, 0, 0, 0x3FF0000000000000}},
  };
  for (const auto& c : cases) {
    ContentBufferSink sink;
    c.call(sink);
    EXPECT_EQ(Words(sink.GetStream()), c.units) << c.name;
  }
}

TEST(ContentStream, ReplaysWhatWasRecorded) {
  ContentBufferSink recorded, replayed;
  CallEverything(recorded);
  // Element by element, through every operation.
  replayed.iContentHandler::AddElements(recorded.GetStream());
  EXPECT_EQ(Words(replayed.GetStream()), Words(recorded.GetStream()));

  ContentBufferSink passed_on;
  PassThroughContentHandler pass_through(passed_on);
  CallEverything(pass_through);
  EXPECT_EQ(Words(passed_on.GetStream()), Words(recorded.GetStream()));
}

TEST(ContentStream, BasicReplayStepsOverPages) {
  ContentBufferSink recorded, replayed;
  recorded.BeginPage(100, 100);
  recorded.LineBy(1, 2);
  recorded.EndPage();
  replayed.AddBasicElements(recorded.GetStream());
  EXPECT_EQ(Words(replayed.GetStream()), (std::vector<std::uint64_t>{Pair(2, 0), Pair(1, 2)}));
}

TEST(ContentStream, DropsWhatIsNotWanted) {
  ContentBufferSink comment, sink;
  comment.AddComment("text");
  sink.Drop(eComment);
  sink.AddComment("text");
  EXPECT_TRUE(sink.GetStream().empty());
  // Drop filters single calls but not whole streams, so the recorded comment gets in, with its
  // header and one unit of text.
  sink.AddElements(comment.GetStream());
  EXPECT_EQ(sink.GetStream().size(), 2u);
}

TEST(ContentStreamHostile, RefusesDamagedStreams) {
  // The expected conditions are the texts of the failing checks themselves, so rewording a check
  // means changing them here too.
  const struct {
    std::uint32_t type;
    std::int32_t integer;
    const char* condition;
  } cases[] = {
      {eInvalidElement, 0, "(num_els > 0)"},
      {24, 0, "(op < eNumElementTypes && op != eInvalidElement)"},
      {eLineRelative, 0, "(index == els.size())"},
      {eComment, 1000, "(index == els.size())"},
      {eDashArray, -1, "(index == els.size())"},
  };
  for (const auto& c : cases) {
    // A move comes first, and is still replayed.
    std::vector<StreamUnit> units(3);
    // Units 0 and 1 are a complete move, and unit 2 is a damaged header with nothing behind it. So
    // a line lacks its operand, and a comment of 1000 characters runs past the end.
    units[0].m_op_and_int = {eMoveRelative, 0};
    units[2].m_op_and_int = {c.type, c.integer};
    ContentBufferSink sink;
    PassThroughContentHandler counter(sink);
    try {
      counter.iContentHandler::AddElements(units);
      ADD_FAILURE() << c.condition;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetCondition(), c.condition);
      EXPECT_EQ(e.GetSourceFile(), "ContentStreamImpl.cpp");
    }
    EXPECT_EQ(sink.GetStream().size(), 2u);
  }
  EXPECT_THROW(MakeInternalData(2, 0, 0), Common::Exception);
}

TEST(PositionTrackingHandler, JoinsMoves) {
  ContentBufferSink sink;
  PositionTrackingHandler handler(sink);
  handler.MoveBy(1, 2);
  handler.MoveBy(3, 4);
  handler.MoveBy(5, 6);
  // Moves are held back until something is drawn. Then 1 + 3 + 5 and 2 + 4 + 6 make the single
  // move (9, 12).
  EXPECT_TRUE(sink.GetStream().empty());
  handler.LineBy(10, 20);
  EXPECT_EQ(Words(sink.GetStream()),
            (std::vector<std::uint64_t>{Pair(1, 0), Pair(9, 12), Pair(2, 0), Pair(10, 20)}));
  EXPECT_EQ(handler.GetPosition(), (Point{19, 32}));
}

TEST(BBoxFindingStream, MeasuresDrawings) {
  const struct {
    const char* name;
    void (*draw)(iContentHandler&);
    Rect box;
  } cases[] = {
      {"moves only", [](iContentHandler& h) { h.MoveBy(100, 100); }, {0, 0, 0, 0}},
      {"line", [](iContentHandler& h) { h.MoveBy(100, 100), h.LineBy(50, 0); }, {100, 100, 50, 0}},
      {"cubic",
       [](iContentHandler& h) {
         h.CubicBy({0, 500}, {10, 500}, {10, 0});
       },
       {0, 0, 10, 0}},
      {"quadratic",
       [](iContentHandler& h) {
         h.QuadraticBy({5, 500}, {10, 0});
       },
       {0, 0, 10, 500}},
      {"arc through positive y",
       [](iContentHandler& h) {
         // Half a circle around (1000, 0), so y runs from 0 to 1000. The box of an arc has one
         // unit more on each side: from -1 to 1001 makes a height of 1002.
         h.ArcBy({{1000, 1000}, {2000, 0}, 0, CWLarge});
       },
       {-1, -1, 2002, 1002}},
      {"arc through negative y",
       [](iContentHandler& h) {
         h.ArcBy({{1000, 1000}, {2000, 0}, 0, CCWLarge});
       },
       {-1, -1001, 2002, 1002}},
      {"arc without radius",
       [](iContentHandler& h) {
         // With a radius of 0 there is no curve to follow, and the box is that of a straight line
         // to the end, without the extra unit.
         h.ArcBy({{0, 9}, {20, 10}, 0, CWLarge});
       },
       {0, 0, 20, 10}},
      {"arc without length",
       [](iContentHandler& h) {
         h.ArcBy({{9, 9}, {}, 0, CWLarge});
       },
       {0, 0, 0, 0}},
      {"image",
       [](iContentHandler& h) {
         h.MoveBy(10, 10), h.AddImage({{}, 72, 36, 0});
       },
       {10, 10, 2880, 1440}},
      {"mirrored image",
       [](iContentHandler& h) {
         // A negative width reaches to the left of the pen, -10 * 40 = -400, but the box still
         // gets a positive width.
         h.AddImage({{}, -10, 5, 0});
       },
       {-400, 0, 400, 200}},
  };
  for (const auto& c : cases) {
    ContentBufferSink sink;
    c.draw(sink);
    EXPECT_EQ(ComputeElementsBBox(sink.GetStream()), c.box) << c.name;
  }
}

}  // namespace
}  // namespace flx::Layout
