#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Layout/Base/Units.h"

namespace flx {
struct ShapedGlyph;
namespace FT {
class FreeTypeFace;
}
}  // namespace flx

namespace flx::Layout {
class SimpleTextStyle;
union StreamUnit;

enum LineCap : std::uint32_t { eCapNotSet, eCapRound, eCapButt, eCapSquare };
enum LineJoin : std::uint32_t { eJoinNotSet, eJoinRound, eJoinMiter, eJoinBevel };

// Which of the four arcs between two points of an ellipse. The "CW" ones run from (0, 0) to (2000, 0) through
// positive y, which is counterclockwise on the page, where y grows downwards.
enum EllipticCurveType : std::uint32_t { eEllipticCurveTypeInvalid, CWLarge, CCWLarge, CWSmall, CCWSmall };

// An elliptical arc from the current point.
struct Arc {
  Point radii;
  Point end;
  // Of the ellipse's x axis, in radians.
  double rotation = 0;
  EllipticCurveType curve_type = eEllipticCurveTypeInvalid;
};

// An encoded image file, which the record doesn't own, and its size in points.
struct ImageRecord {
  std::span<const std::uint8_t> data;
  // A negative size mirrors the image: it then lies to the left of the current point, or above it.
  double width = 0;
  double height = 0;
  // About the current point, in radians, clockwise on the page. Only drawings that were turned have one.
  double rotation = 0;
  // How much of the picture each side loses, as a part of the whole. The size is that of the rest.
  PerSide<double> crop = {};
  double opacity = 1;
};

// What the engine tells itself through a stream.
struct InternalStreamData {
  static constexpr std::int32_t kNumTypes = 2;
  // The type whose words are a rectangle.
  static constexpr std::int32_t s_rect = 1;
  static InternalStreamData FromRect(const Rect& rect);
  Rect ToRect() const;

  std::uint64_t first = 0;
  std::uint64_t second = 0;
  std::int32_t data_type = 0;
};

// Receives drawings. All lengths are layout units, y grows downwards, and every point is relative to the
// current point at the time of the call. Colours are 0xAARRGGBB; nothing is painted with alpha 0.
//
// Styles, faces, glyphs and image data are passed by address and must outlive whatever records them.
class iBasicContentHandler {
public:
  virtual ~iBasicContentHandler() = default;

  virtual void SetLineWidth(std::int32_t width) = 0;
  virtual void SetStrokeColor(ARGB color) = 0;
  virtual void SetFillColor(ARGB color) = 0;
  // Either sets the cap of both ends; the last call counts.
  virtual void SetCapStyle(std::uint32_t cap) = 0;
  virtual void SetLineCap(std::uint32_t cap) = 0;
  virtual void SetLineJoin(std::uint32_t join) = 0;
  virtual void SetMiterLimit(double limit) = 0;
  // Solid lines when empty.
  virtual void SetDashArray(std::span<const std::int32_t> dashes) = 0;

  // These move the current point to their end.
  virtual void LineBy(std::int32_t dx, std::int32_t dy) = 0;
  virtual void CubicBy(Point control1, Point control2, Point end) = 0;
  virtual void QuadraticBy(Point control, Point end) = 0;
  virtual void ArcBy(const Arc& arc) = 0;
  virtual void ClosePath() = 0;

  virtual void AddComment(std::string_view text) = 0;
  virtual void MoveBy(std::int32_t dx, std::int32_t dy) = 0;

  virtual void SetTextStyle(const SimpleTextStyle* style) = 0;
  virtual void SetFontFace(FT::FreeTypeFace* face) = 0;
  // At their offsets from the current point, which stays where it is.
  virtual void AddGlyphs(std::span<const ShapedGlyph> glyphs) = 0;
  // Declares that the rectangle is covered; draws nothing.
  virtual void AddBoundingBox(const Rect& box) = 0;
  // With its top left corner at the current point, which stays where it is.
  virtual void AddImage(const ImageRecord& image) = 0;
  // Opens (+1) or closes (-1) a level of the content.
  virtual void ChangeNesting(std::int32_t change) = 0;
  // Replays a recorded stream. What only an iContentHandler understands is left out.
  virtual void AddBasicElements(std::span<const StreamUnit> units);

  // Replays the first element of the units and returns its length. One that is longer than the units isn't
  // replayed.
  static std::size_t DispatchBasicElement(iBasicContentHandler& handler, std::span<const StreamUnit> units);
};

// Receives whole documents, page by page.
class iContentHandler : public iBasicContentHandler {
public:
  virtual void BeginPage(std::int32_t width, std::int32_t height) = 0;
  virtual void EndPage() = 0;
  // Comes once, when pagination starts.
  virtual void BeginDoc() = 0;
  // Comes once everything is ready for the first page, not after the last.
  virtual void EndDoc() = 0;
  // Replays a recorded stream.
  virtual void AddElements(std::span<const StreamUnit> units);
  virtual void AddTrace(std::string_view text) = 0;
  // Marks a rectangle that floats and borders can be positioned against.
  virtual void AddRefPosition(InternalRefPos reference_type, const Rect& rect) = 0;
  virtual void AddInternalData(const InternalStreamData& data) = 0;
  // Embeds the content of an obstacle to the text.
  virtual void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) = 0;

  static std::size_t DispatchElement(iContentHandler& handler, std::span<const StreamUnit> units);
};

// Ignores everything, but still refuses damaged streams.
class NullContentStream : public iContentHandler {
public:
  // One for all, since it has no state.
  static NullContentStream& Shared();

  void SetLineWidth(std::int32_t) override {}
  void SetStrokeColor(ARGB) override {}
  void SetFillColor(ARGB) override {}
  void SetCapStyle(std::uint32_t) override {}
  void SetLineCap(std::uint32_t) override {}
  void SetLineJoin(std::uint32_t) override {}
  void SetMiterLimit(double) override {}
  void SetDashArray(std::span<const std::int32_t>) override {}
  void LineBy(std::int32_t, std::int32_t) override {}
  void CubicBy(Point, Point, Point) override {}
  void QuadraticBy(Point, Point) override {}
  void ArcBy(const Arc&) override {}
  void ClosePath() override {}
  void AddComment(std::string_view) override {}
  void MoveBy(std::int32_t, std::int32_t) override {}
  void SetTextStyle(const SimpleTextStyle*) override {}
  void SetFontFace(FT::FreeTypeFace*) override {}
  void AddGlyphs(std::span<const ShapedGlyph>) override {}
  void AddBoundingBox(const Rect&) override {}
  void AddImage(const ImageRecord&) override {}
  void ChangeNesting(std::int32_t) override {}
  void BeginPage(std::int32_t, std::int32_t) override {}
  void EndPage() override {}
  void BeginDoc() override {}
  void EndDoc() override {}
  void AddTrace(std::string_view) override {}
  void AddRefPosition(InternalRefPos, const Rect&) override {}
  void AddInternalData(const InternalStreamData&) override {}
  void AddObstructingElements(std::uint64_t, std::span<const StreamUnit>) override {}
};

}  // namespace flx::Layout
