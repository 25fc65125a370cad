#pragma once
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {

// Hands everything on to another handler, and counts the calls. Derive from it to change a few of them.
class PassThroughContentHandler : public iContentHandler {
public:
  // The target isn't owned. By default it is the one that ignores everything.
  explicit PassThroughContentHandler(iContentHandler& target = NullContentStream::Shared())
      : mp_target(&target) {}

  virtual iContentHandler& GetTarget() { return *mp_target; }
  void SetTarget(iContentHandler& target) { mp_target = &target; }
  std::uint32_t GetCallCount() const { return m_call_count; }

  void SetLineWidth(std::int32_t width) override { Forward().SetLineWidth(width); }
  void SetStrokeColor(ARGB color) override { Forward().SetStrokeColor(color); }
  void SetFillColor(ARGB color) override { Forward().SetFillColor(color); }
  void SetCapStyle(std::uint32_t cap) override { Forward().SetCapStyle(cap); }
  void SetLineCap(std::uint32_t cap) override { Forward().SetLineCap(cap); }
  void SetLineJoin(std::uint32_t join) override { Forward().SetLineJoin(join); }
  void SetMiterLimit(double limit) override { Forward().SetMiterLimit(limit); }
  void SetDashArray(std::span<const std::int32_t> dashes) override { Forward().SetDashArray(dashes); }
  void LineBy(std::int32_t dx, std::int32_t dy) override { Forward().LineBy(dx, dy); }
  void CubicBy(Point control1, Point control2, Point end) override {
    Forward().CubicBy(control1, control2, end);
  }
  void QuadraticBy(Point control, Point end) override { Forward().QuadraticBy(control, end); }
  void ArcBy(const Arc& arc) override { Forward().ArcBy(arc); }
  void ClosePath() override { Forward().ClosePath(); }
  void AddComment(std::string_view text) override { Forward().AddComment(text); }
  void MoveBy(std::int32_t dx, std::int32_t dy) override { Forward().MoveBy(dx, dy); }
  void SetTextStyle(const SimpleTextStyle* style) override { Forward().SetTextStyle(style); }
  void SetFontFace(FT::FreeTypeFace* face) override { Forward().SetFontFace(face); }
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override { Forward().AddGlyphs(glyphs); }
  void AddBoundingBox(const Rect& box) override { Forward().AddBoundingBox(box); }
  void AddImage(const ImageRecord& image) override { Forward().AddImage(image); }
  void ChangeNesting(std::int32_t change) override { Forward().ChangeNesting(change); }
  void BeginPage(std::int32_t width, std::int32_t height) override { Forward().BeginPage(width, height); }
  void EndPage() override { Forward().EndPage(); }
  void BeginDoc() override { Forward().BeginDoc(); }
  void EndDoc() override { Forward().EndDoc(); }
  void AddElements(std::span<const StreamUnit> units) override { Forward().AddElements(units); }
  void AddTrace(std::string_view text) override { Forward().AddTrace(text); }
  // The engine's own marks don't count.
  void AddRefPosition(InternalRefPos reference_type, const Rect& rect) override {
    GetTarget().AddRefPosition(reference_type, rect);
  }
  void AddInternalData(const InternalStreamData& data) override { GetTarget().AddInternalData(data); }
  void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) override {
    GetTarget().AddObstructingElements(id, units);
  }

protected:
  iContentHandler& Forward() {
    ++m_call_count;
    return GetTarget();
  }

private:
  iContentHandler* mp_target;
  std::uint32_t m_call_count = 0;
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
