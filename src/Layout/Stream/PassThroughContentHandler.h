#pragma once
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {

// Hands everything on to another handler. Derive from it to change a few of them.
class PassThroughContentHandler : public iContentHandler {
public:
  // The target isn't owned. By default it is the one that ignores everything.
  explicit PassThroughContentHandler(iContentHandler& target = NullContentStream::Shared())
      : mp_target(&target) {}

  virtual iContentHandler& GetTarget() { return *mp_target; }
  void SetTarget(iContentHandler& target) { mp_target = &target; }

  void SetLineWidth(std::int32_t width) override { GetTarget().SetLineWidth(width); }
  void SetStrokeColor(ARGB color) override { GetTarget().SetStrokeColor(color); }
  void SetFillColor(ARGB color) override { GetTarget().SetFillColor(color); }
  void SetCapStyle(std::uint32_t cap) override { GetTarget().SetCapStyle(cap); }
  void SetLineCap(std::uint32_t cap) override { GetTarget().SetLineCap(cap); }
  void SetLineJoin(std::uint32_t join) override { GetTarget().SetLineJoin(join); }
  void SetMiterLimit(double limit) override { GetTarget().SetMiterLimit(limit); }
  void SetDashArray(std::span<const std::int32_t> dashes) override { GetTarget().SetDashArray(dashes); }
  void LineBy(std::int32_t dx, std::int32_t dy) override { GetTarget().LineBy(dx, dy); }
  void CubicBy(Point control1, Point control2, Point end) override {
    GetTarget().CubicBy(control1, control2, end);
  }
  void QuadraticBy(Point control, Point end) override { GetTarget().QuadraticBy(control, end); }
  void ArcBy(const Arc& arc) override { GetTarget().ArcBy(arc); }
  void ClosePath() override { GetTarget().ClosePath(); }
  void AddComment(std::string_view text) override { GetTarget().AddComment(text); }
  void MoveBy(std::int32_t dx, std::int32_t dy) override { GetTarget().MoveBy(dx, dy); }
  void SetTextStyle(const SimpleTextStyle* style) override { GetTarget().SetTextStyle(style); }
  void SetFontFace(FT::FreeTypeFace* face) override { GetTarget().SetFontFace(face); }
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override { GetTarget().AddGlyphs(glyphs); }
  void AddBoundingBox(const Rect& box) override { GetTarget().AddBoundingBox(box); }
  void AddImage(const ImageRecord& image) override { GetTarget().AddImage(image); }
  void ChangeNesting(std::int32_t change) override { GetTarget().ChangeNesting(change); }
  void BeginPage(std::int32_t width, std::int32_t height) override { GetTarget().BeginPage(width, height); }
  void EndPage() override { GetTarget().EndPage(); }
  void BeginDoc() override { GetTarget().BeginDoc(); }
  void EndDoc() override { GetTarget().EndDoc(); }
  void AddElements(std::span<const StreamUnit> units) override { GetTarget().AddElements(units); }
  void AddTrace(std::string_view text) override { GetTarget().AddTrace(text); }
  void AddRefPosition(InternalRefPos reference_type, const Rect& rect) override {
    GetTarget().AddRefPosition(reference_type, rect);
  }
  void AddInternalData(const InternalStreamData& data) override { GetTarget().AddInternalData(data); }
  void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) override {
    GetTarget().AddObstructingElements(id, units);
  }

private:
  iContentHandler* mp_target;
};

// Knows where the pen is, and joins consecutive moves into one.
class PositionTrackingHandler : public PassThroughContentHandler {
public:
  using PassThroughContentHandler::PassThroughContentHandler;

  // From where the target's pen was at the start, with the moves that it hasn't been told yet.
  Point GetPosition() const;
  // Tells the target about the moves that wait.
  void FlushMove();
  // Starts anew at (0, 0).
  void ResetPosition();

  void LineBy(std::int32_t dx, std::int32_t dy) override;
  void CubicBy(Point control1, Point control2, Point end) override;
  void QuadraticBy(Point control, Point end) override;
  void ArcBy(const Arc& arc) override;
  void ClosePath() override;
  void AddComment(std::string_view text) override;
  void MoveBy(std::int32_t dx, std::int32_t dy) override;
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override;
  void AddBoundingBox(const Rect& box) override;
  void AddImage(const ImageRecord& image) override;
  void ChangeNesting(std::int32_t change) override;
  void EndPage() override;
  // Replayed one by one, so that derived classes see each call.
  void AddElements(std::span<const StreamUnit> units) override;
  void AddTrace(std::string_view text) override;
  void AddRefPosition(InternalRefPos reference_type, const Rect& rect) override;
  void AddInternalData(const InternalStreamData& data) override;
  void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) override;

private:
  void Advance(Point end);

  Point m_position;
  Point m_pending_move;
  std::uint32_t m_pending_count = 0;
};

}  // namespace flx::Layout
