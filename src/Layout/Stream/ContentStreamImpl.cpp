/*
 * Turns handler calls into a flat array of stream units and back again. Recording appends a unit
 * with the element's type and one integer, then the payload; replaying finds the length from that
 * unit, calls the matching method and steps on by the length. The recording methods, the replay
 * and ElementLength must therefore agree on each element's layout, or the walk goes astray at the
 * next element. The position tracking handler at the end sits in front of another handler: it
 * holds moves back and passes their sum on before the next call that depends on the position.
 */
#include <algorithm>
#include <cstring>

#include "FontSupport/TextShaper.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Stream/ContentBufferSink.h"
#include "Layout/Stream/PassThroughContentHandler.h"

namespace flx::Layout {
namespace {

// Arrays lie in the payload as they are.
template <class T>
std::span<const T> ArrayAt(const StreamUnit* payload, std::int32_t count) {
  // An empty array has no payload unit to point at, so the span gets no address either.
  if (count == 0) return {};
  // The span points into the stream itself and holds only until the units are moved or freed.
  return {reinterpret_cast<const T*>(payload), static_cast<std::size_t>(count)};
}

std::string_view TextAt(const StreamUnit* payload, std::int32_t length) {
  const std::span<const char> text = ArrayAt<char>(payload, length);
  return {text.data(), text.size()};
}

// The corner lies in the first unit, the width and height in the second. PutRect writes them the
// same way.
Rect RectAt(const StreamUnit* payload) {
  return {payload[0].m_point.x, payload[0].m_point.y, payload[1].m_point.x, payload[1].m_point.y};
}

void PutRect(StreamUnit* payload, const Rect& rect) {
  payload[0].m_point = {rect.x, rect.y};
  payload[1].m_point = {rect.width, rect.height};
}

// Crops are recorded as counts of such parts.
constexpr double s_crop_parts = 1'000'000;

// Left and up share the first unit, right and down the second, as AddImage writes them. A recorded
// 250000 comes back as 250000 / 1000000 = 0.25.
PerSide<double> CropAt(const StreamUnit* payload) {
  return {payload[0].m_point.x / s_crop_parts, payload[0].m_point.y / s_crop_parts,
          payload[1].m_point.x / s_crop_parts, payload[1].m_point.y / s_crop_parts};
}

template <class T>
T* AddressAt(const StreamUnit* payload) {
  // The unit keeps a pointer to const for all kinds of objects. T must be the type that was
  // recorded, and decides whether const comes back.
  return static_cast<T*>(const_cast<void*>(payload->m_address));
}

void SetProperty(iBasicContentHandler& handler, std::int32_t property, const StreamUnit& value) {
  switch (property) {
    case eLineWidthProperty:
      // SetLineWidth records the width as unsigned, so the cast back restores a negative one.
      return handler.SetLineWidth(static_cast<std::int32_t>(value.m_value));
    case eStrokeColorProperty:
      return handler.SetStrokeColor(value.m_value);
    case eFillColorProperty:
      return handler.SetFillColor(value.m_value);
    case eCapStyleProperty:
      return handler.SetCapStyle(value.m_value);
    case eLineCapProperty:
      return handler.SetLineCap(value.m_value);
    case eLineJoinProperty:
      return handler.SetLineJoin(value.m_value);
    case eMiterLimitProperty:
      // The limit is a double and fills the unit, while the other properties use its 32-bit value.
      return handler.SetMiterLimit(value.m_number);
    // An unknown property is passed over. Its element still has two units, so the replay goes on
    // behind it.
    default:
      return;
  }
}

// What both kinds of handlers understand.
void ReplayBasicElement(iBasicContentHandler& handler, const StreamUnit* element) {
  const std::int32_t integer = element->m_op_and_int.m_int;
  const StreamUnit* const payload = element + 1;
  switch (element->m_element_type) {
    case eMoveRelative:
      return handler.MoveBy(payload->m_point.x, payload->m_point.y);
    case eLineRelative:
      return handler.LineBy(payload->m_point.x, payload->m_point.y);
    case eCubicRelative:
      return handler.CubicBy(payload[0].m_point, payload[1].m_point, payload[2].m_point);
    case eQuadraticRelative:
      return handler.QuadraticBy(payload[0].m_point, payload[1].m_point);
    case eArcRelative:
      // The curve type travels in the integer beside the element type, which leaves three payload
      // units for the rest.
      return handler.ArcBy({payload[0].m_point, payload[1].m_point, payload[2].m_number,
                            static_cast<EllipticCurveType>(integer)});
    case eClosePath:
      return handler.ClosePath();
    case eShapeProperty:
      return SetProperty(handler, integer, *payload);
    case eDashArray:
      return handler.SetDashArray(ArrayAt<std::int32_t>(payload, integer));
    case eTextStyle:
      return handler.SetTextStyle(AddressAt<const SimpleTextStyle>(payload));
    case eFontFace:
      return handler.SetFontFace(AddressAt<FT::FreeTypeFace>(payload));
    case eGlyphArray:
      return handler.AddGlyphs(
          std::span(AddressAt<const ShapedGlyph>(payload), std::size_t{payload[1].m_value}));
    case eBoundingBox:
      return handler.AddBoundingBox(RectAt(payload));
    case eComment:
      return handler.AddComment(TextAt(payload, integer));
    case eNesting:
      return handler.ChangeNesting(integer);
    case eImage:
      // The byte count goes through an unsigned type first. A size of 2^31 or more is negative as
      // a 32-bit integer and would otherwise widen to a wrong, enormous count.
      return handler.AddImage({{AddressAt<const std::uint8_t>(payload),
                                static_cast<std::size_t>(static_cast<std::uint32_t>(integer))},
                               ToPoints(payload[1].m_point.x),
                               ToPoints(payload[1].m_point.y),
                               payload[2].m_number,
                               CropAt(payload + 3),
                               payload[5].m_number});
    // Types that have a length but no basic call, such as eBeginPage, get here from
    // DispatchBasicElement and are stepped over in silence.
    default:
      return;
  }
}

}  // namespace

// The length includes the type unit. An unknown type gives 0, which the dispatchers refuse, since
// a step of 0 would keep their callers' loops at the same element forever.
std::size_t ElementLength(const StreamUnit& first) {
  // A negative integer becomes a huge count, -1 for instance 4294967295. The element is then
  // longer than the units that are left, and the dispatchers don't replay it.
  const std::size_t n = static_cast<std::uint32_t>(first.m_op_and_int.m_int);
  switch (first.m_element_type) {
    case eClosePath:
    case eEndPage:
    case eBeginDoc:
    case eEndDoc:
    case eNesting:
      return 1;
    case eMoveRelative:
    case eLineRelative:
    case eShapeProperty:
    case eTextStyle:
    case eFontFace:
    case eBeginPage:
      return 2;
    case eQuadraticRelative:
    case eGlyphArray:
    case eBoundingBox:
    case eRefPosition:
    case eInternalData:
      return 3;
    case eCubicRelative:
    case eArcRelative:
      return 4;
    case eImage:
      return 7;
    case eDashArray:
      // Two dashes share a unit and an odd last one gets its own: 5 dashes need 1 + 6 / 2 = 4
      // units.
      return 1 + (n + 1) / 2;
    case eComment:
    case eTrace:
      // Eight characters share a unit, rounded up: 9 characters need 1 + 16 / 8 = 3 units, an
      // empty text just the first.
      return 1 + (n + 7) / 8;
    case eObstructingElements:
      // The type unit, the id and then the n embedded units.
      return 2 + n;
    default:
      return 0;
  }
}

InternalStreamData MakeInternalData(std::int32_t data_type, std::uint64_t first, std::uint64_t second) {
  // Valid types are 0 and 1. A recorded element with another type fails here, before the handler
  // sees it.
  FLX_LAYOUT_CHECK(data_type < InternalStreamData::kNumTypes && data_type >= 0);
  return {first, second, data_type};
}

// Lays the rectangle out as PutRect does in a stream and reads the two units as plain words, so
// that ToRect gets the same four numbers back.
InternalStreamData InternalStreamData::FromRect(const Rect& rect) {
  StreamUnit words[2];
  PutRect(words, rect);
  return {words[0].m_word, words[1].m_word, s_rect};
}

// Doesn't look at data_type, so the caller must know that the words are a rectangle.
Rect InternalStreamData::ToRect() const {
  StreamUnit words[2];
  words[0].m_word = first;
  words[1].m_word = second;
  return RectAt(words);
}

// The units must not be empty, because the type is read from the first one.
std::size_t iBasicContentHandler::DispatchBasicElement(iBasicContentHandler& handler,
                                                       std::span<const StreamUnit> units) {
  const std::size_t num_els = ElementLength(units.front());
  FLX_LAYOUT_CHECK(num_els > 0);
  // The payload of an element that was cut short would be read beyond the end. The length is
  // returned all the same, which takes the caller's index past the end and so reveals the damage.
  if (num_els <= units.size()) ReplayBasicElement(handler, units.data());
  return num_els;
}

void iBasicContentHandler::AddBasicElements(std::span<const StreamUnit> els) {
  std::size_t index = 0;
  while (index < els.size()) index += DispatchBasicElement(*this, els.subspan(index));
  // Fails when the last element was cut short: with 3 units left of a curve that needs 4, the
  // index ends 1 too far. The elements before it have been replayed by then.
  FLX_LAYOUT_CHECK(index == els.size());
}

std::size_t iContentHandler::DispatchElement(iContentHandler& handler, std::span<const StreamUnit> units) {
  const std::uint32_t op = units.front().m_element_type;
  // The invalid type fails by its length.
  constexpr const char* condition = "(op < eNumElementTypes && op != eInvalidElement)";
  FLX_CHECK_WITH_TEXT(LayoutAssertException, op < eNumElementTypes, condition, condition);
  const std::size_t num_els = ElementLength(units.front());
  FLX_LAYOUT_CHECK(num_els > 0);
  // Has to come before the payload is touched, for the same reason as in DispatchBasicElement.
  if (num_els > units.size()) return num_els;

  const std::int32_t integer = units.front().m_op_and_int.m_int;
  const StreamUnit* const payload = units.data() + 1;
  switch (op) {
    case eBeginPage:
      handler.BeginPage(payload->m_point.x, payload->m_point.y);
      break;
    case eEndPage:
      handler.EndPage();
      break;
    case eBeginDoc:
      handler.BeginDoc();
      break;
    case eEndDoc:
      handler.EndDoc();
      break;
    case eTrace:
      handler.AddTrace(TextAt(payload, integer));
      break;
    case eRefPosition:
      handler.AddRefPosition(static_cast<InternalRefPos>(integer), RectAt(payload));
      break;
    case eObstructingElements:
      // The id is the first payload unit, so the embedded units start at index 2. With 3 of them
      // the element has 5 units, and the subspan takes 5 - 2 = 3. They are handed over whole, not
      // replayed one by one.
      handler.AddObstructingElements(payload->m_word, units.subspan(2, num_els - 2));
      break;
    case eInternalData:
      handler.AddInternalData(MakeInternalData(integer, payload[0].m_word, payload[1].m_word));
      break;
    default:
      // ReplayBasicElement doesn't check lengths itself and relies on the check above.
      ReplayBasicElement(handler, units.data());
  }
  return num_els;
}

void iContentHandler::AddElements(std::span<const StreamUnit> els) {
  std::size_t index = 0;
  while (index < els.size()) index += DispatchElement(*this, els.subspan(index));
  FLX_LAYOUT_CHECK(index == els.size());
}

NullContentStream& NullContentStream::Shared() {
  // Made at the first call, and C++ sees to it that this happens once even with several threads.
  static NullContentStream instance;
  return instance;
}

ContentBufferSink::ContentBufferSink() { m_stream.reserve(64); }

// Adds an element with room for its payload and returns the first payload unit, or null if this
// sink drops the type. The payload must be filled in before the stream grows again, as growing can
// move the units. With a payload count of 0 the pointer lies past the last unit and must not be
// written through.
StreamUnit* ContentBufferSink::Append(StreamElementType type, std::size_t payload_count,
                                      std::int32_t integer) {
  // One bit for each type: a mask of 4 drops type 2, because 4 >> 2 & 1 is 1.
  if (m_dropped_types >> type & 1) return nullptr;
  const std::size_t index = m_stream.size();
  m_stream.resize(index + 1 + payload_count);
  m_stream[index].m_op_and_int = {type, integer};
  return m_stream.data() + index + 1;
}

void ContentBufferSink::AppendProperty(ShapeProperty property, std::uint32_t value) {
  if (StreamUnit* const payload = Append(eShapeProperty, 1, property)) payload->m_value = value;
}

void ContentBufferSink::AppendText(StreamElementType type, std::string_view text) {
  // The exact length goes into the integer, since the rounded number of units can't tell 9
  // characters from 16.
  StreamUnit* const payload = Append(type, (text.size() + 7) / 8, static_cast<std::int32_t>(text.size()));
  if (payload && !text.empty()) std::memcpy(&payload->m_word, text.data(), text.size());
}

void ContentBufferSink::SetLineWidth(std::int32_t width) {
  AppendProperty(eLineWidthProperty, static_cast<std::uint32_t>(width));
}
void ContentBufferSink::SetStrokeColor(ARGB color) { AppendProperty(eStrokeColorProperty, color); }
void ContentBufferSink::SetFillColor(ARGB color) { AppendProperty(eFillColorProperty, color); }
void ContentBufferSink::SetCapStyle(std::uint32_t cap) { AppendProperty(eCapStyleProperty, cap); }
void ContentBufferSink::SetLineCap(std::uint32_t cap) { AppendProperty(eLineCapProperty, cap); }
void ContentBufferSink::SetLineJoin(std::uint32_t join) { AppendProperty(eLineJoinProperty, join); }

void ContentBufferSink::SetMiterLimit(double limit) {
  if (StreamUnit* const payload = Append(eShapeProperty, 1, eMiterLimitProperty)) payload->m_number = limit;
}

void ContentBufferSink::SetDashArray(std::span<const std::int32_t> dashes) {
  StreamUnit* const payload =
      Append(eDashArray, (dashes.size() + 1) / 2, static_cast<std::int32_t>(dashes.size()));
  // Null means that the type is dropped; without dashes there is no payload unit to copy into.
  if (payload && !dashes.empty()) std::memcpy(&payload->m_word, dashes.data(), dashes.size_bytes());
}

void ContentBufferSink::LineBy(std::int32_t dx, std::int32_t dy) {
  if (StreamUnit* const payload = Append(eLineRelative, 1)) payload->m_point = {dx, dy};
}

void ContentBufferSink::CubicBy(Point control1, Point control2, Point end) {
  StreamUnit* const payload = Append(eCubicRelative, 3);
  if (!payload) return;
  payload[0].m_point = control1;
  payload[1].m_point = control2;
  payload[2].m_point = end;
}

void ContentBufferSink::QuadraticBy(Point control, Point end) {
  StreamUnit* const payload = Append(eQuadraticRelative, 2);
  if (!payload) return;
  payload[0].m_point = control;
  payload[1].m_point = end;
}

void ContentBufferSink::ArcBy(const Arc& arc) {
  StreamUnit* const payload = Append(eArcRelative, 3, static_cast<std::int32_t>(arc.curve_type));
  if (!payload) return;
  payload[0].m_point = arc.radii;
  payload[1].m_point = arc.end;
  payload[2].m_number = arc.rotation;
}

void ContentBufferSink::ClosePath() { Append(eClosePath, 0); }
void ContentBufferSink::AddComment(std::string_view text) { AppendText(eComment, text); }

void ContentBufferSink::MoveBy(std::int32_t dx, std::int32_t dy) {
  if (StreamUnit* const payload = Append(eMoveRelative, 1)) payload->m_point = {dx, dy};
}

void ContentBufferSink::SetTextStyle(const SimpleTextStyle* style) {
  if (StreamUnit* const payload = Append(eTextStyle, 1)) payload->m_address = style;
}

void ContentBufferSink::SetFontFace(FT::FreeTypeFace* face) {
  if (StreamUnit* const payload = Append(eFontFace, 1)) payload->m_address = face;
}

void ContentBufferSink::AddGlyphs(std::span<const ShapedGlyph> glyphs) {
  StreamUnit* const payload = Append(eGlyphArray, 2);
  if (!payload) return;
  payload[0].m_address = glyphs.data();
  payload[1].m_value = static_cast<std::uint32_t>(glyphs.size());
}

void ContentBufferSink::AddBoundingBox(const Rect& box) {
  if (StreamUnit* const payload = Append(eBoundingBox, 2)) PutRect(payload, box);
}

void ContentBufferSink::AddImage(const ImageRecord& image) {
  StreamUnit* const payload = Append(eImage, 6, static_cast<std::int32_t>(image.data.size()));
  if (!payload) return;
  payload[0].m_address = image.data.data();
  // Sizes are kept in layout units, so the points that come back can differ a little from those
  // given.
  payload[1].m_point = {ToLayoutUnits(image.width), ToLayoutUnits(image.height)};
  payload[2].m_number = image.rotation;
  // The numbers of a point are integers, so crops are kept to a millionth: 0.25 becomes 250000.
  const auto to_parts = [](double part) { return Common::Round(part * s_crop_parts); };
  payload[3].m_point = {to_parts(image.crop.left), to_parts(image.crop.up)};
  payload[4].m_point = {to_parts(image.crop.right), to_parts(image.crop.down)};
  payload[5].m_number = image.opacity;
}

void ContentBufferSink::ChangeNesting(std::int32_t change) { Append(eNesting, 0, change); }

void ContentBufferSink::BeginPage(std::int32_t width, std::int32_t height) {
  if (StreamUnit* const payload = Append(eBeginPage, 1)) payload->m_point = {width, height};
}

void ContentBufferSink::EndPage() { Append(eEndPage, 0); }
void ContentBufferSink::BeginDoc() { Append(eBeginDoc, 0); }
void ContentBufferSink::EndDoc() { Append(eEndDoc, 0); }

// Copies the units as they are, without a look at m_dropped_types or at where elements begin and
// end. Damage shows up when the stream is replayed.
void ContentBufferSink::AddElements(std::span<const StreamUnit> units) {
  m_stream.insert(m_stream.end(), units.begin(), units.end());
}

void ContentBufferSink::AddTrace(std::string_view text) { AppendText(eTrace, text); }

void ContentBufferSink::AddRefPosition(InternalRefPos reference_type, const Rect& rect) {
  if (StreamUnit* const payload = Append(eRefPosition, 2, static_cast<std::int32_t>(reference_type)))
    PutRect(payload, rect);
}

void ContentBufferSink::AddInternalData(const InternalStreamData& data) {
  StreamUnit* const payload = Append(eInternalData, 2, data.data_type);
  if (!payload) return;
  payload[0].m_word = data.first;
  payload[1].m_word = data.second;
}

void ContentBufferSink::AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) {
  // The count of embedded units goes into the integer, from which ElementLength learns how far to
  // step over them.
  StreamUnit* const payload =
      Append(eObstructingElements, 1 + units.size(), static_cast<std::int32_t>(units.size()));
  if (!payload) return;
  payload->m_word = id;
  std::copy(units.begin(), units.end(), payload + 1);
}

// m_position is what the target has been told; the waiting moves come on top.
Point PositionTrackingHandler::GetPosition() const { return m_position + m_pending_move; }

// Sends the waiting moves as one. After MoveBy(10, 0) and MoveBy(5, 3), a LineBy(2, 2) makes the
// target see MoveBy(15, 3) and then the line, and the position ends at (17, 5).
void PositionTrackingHandler::FlushMove() {
  // Moves that cancel each other out are still sent, as MoveBy(0, 0), because the count isn't 0
  // then.
  if (m_pending_count == 0 && m_pending_move == Point()) return;
  const Point move = m_pending_move;
  Advance(move);
  // Cleared before the target is called, so that GetPosition doesn't count the move twice if it is
  // asked meanwhile.
  m_pending_move = {};
  m_pending_count = 0;
  // The class's own MoveBy would only put the move back among the waiting ones.
  PassThroughContentHandler::MoveBy(move.x, move.y);
}

// Waiting moves are forgotten, not sent. Call FlushMove first if the target needs them.
void PositionTrackingHandler::ResetPosition() {
  m_position = m_pending_move = {};
  m_pending_count = 0;
}

void PositionTrackingHandler::Advance(Point end) { m_position += end; }

// The target hears nothing yet, and the joined move counts as one call. The style setters aren't
// overridden here: they don't depend on the position, so a change of colour goes straight through
// and doesn't split the moves.
void PositionTrackingHandler::MoveBy(std::int32_t dx, std::int32_t dy) {
  m_pending_move += {dx, dy};
  ++m_pending_count;
}

void PositionTrackingHandler::LineBy(std::int32_t dx, std::int32_t dy) {
  // The target measures dx and dy from its own pen, which must have caught up first.
  FlushMove();
  PassThroughContentHandler::LineBy(dx, dy);
  Advance({dx, dy});
}

void PositionTrackingHandler::CubicBy(Point control1, Point control2, Point end) {
  FlushMove();
  PassThroughContentHandler::CubicBy(control1, control2, end);
  // The control points are relative to the start as well and have no part in where the pen ends.
  Advance(end);
}

void PositionTrackingHandler::QuadraticBy(Point control, Point end) {
  FlushMove();
  PassThroughContentHandler::QuadraticBy(control, end);
  Advance(end);
}

void PositionTrackingHandler::ArcBy(const Arc& arc) {
  FlushMove();
  PassThroughContentHandler::ArcBy(arc);
  Advance(arc.end);
}

void PositionTrackingHandler::ClosePath() {
  FlushMove();
  PassThroughContentHandler::ClosePath();
}

void PositionTrackingHandler::AddComment(std::string_view text) {
  FlushMove();
  PassThroughContentHandler::AddComment(text);
}

// Glyphs need the pen in the right place but don't move it, so there is a flush and no Advance.
// The same goes for boxes and images.
void PositionTrackingHandler::AddGlyphs(std::span<const ShapedGlyph> glyphs) {
  FlushMove();
  PassThroughContentHandler::AddGlyphs(glyphs);
}

void PositionTrackingHandler::AddBoundingBox(const Rect& box) {
  FlushMove();
  PassThroughContentHandler::AddBoundingBox(box);
}

void PositionTrackingHandler::AddImage(const ImageRecord& image) {
  FlushMove();
  PassThroughContentHandler::AddImage(image);
}

void PositionTrackingHandler::ChangeNesting(std::int32_t change) {
  FlushMove();
  PassThroughContentHandler::ChangeNesting(change);
}

void PositionTrackingHandler::EndPage() {
  // A move that still waits belongs to this page and would otherwise reach the target after its
  // end.
  FlushMove();
  PassThroughContentHandler::EndPage();
}

// Skips the inherited version, which hands the units on whole: the moves and lines in them would
// then bypass the position.
void PositionTrackingHandler::AddElements(std::span<const StreamUnit> units) {
  iContentHandler::AddElements(units);
}

void PositionTrackingHandler::AddTrace(std::string_view text) {
  FlushMove();
  PassThroughContentHandler::AddTrace(text);
}

void PositionTrackingHandler::AddRefPosition(InternalRefPos reference_type, const Rect& rect) {
  FlushMove();
  PassThroughContentHandler::AddRefPosition(reference_type, rect);
}

void PositionTrackingHandler::AddInternalData(const InternalStreamData& data) {
  FlushMove();
  PassThroughContentHandler::AddInternalData(data);
}

// The embedded units are passed on unread, so moves inside them don't change the position.
void PositionTrackingHandler::AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) {
  FlushMove();
  PassThroughContentHandler::AddObstructingElements(id, units);
}

}  // namespace flx::Layout
