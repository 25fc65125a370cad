/*
 * Turns drawing calls into units appended to one vector, in the order in which they come. Each
 * call that isn't dropped becomes an element, a leading unit with its type and an integer,
 * followed by its payload. Subclasses and callers may then read, edit or swap the vector through
 * GetStream.
 */
#pragma once
#include <vector>

#include "Layout/Stream/StreamUnit.h"

namespace flx::Layout {

// Records every call as a stream, which can be replayed into any other handler.
class ContentBufferSink : public iContentHandler {
public:
  ContentBufferSink();

  // Writing through this reference skips the filter set by Drop, and whoever does it has to keep
  // the elements whole: a walk finds the next element only by the length of the current one.
  std::vector<StreamUnit>& GetStream() { return m_stream; }
  const std::vector<StreamUnit>& GetStream() const { return m_stream; }
  // From now on, calls of this type aren't recorded. AddElements isn't affected.
  void Drop(StreamElementType type) { m_dropped_types |= 1u << type; }

  void SetLineWidth(std::int32_t width) override;
  void SetStrokeColor(ARGB color) override;
  void SetFillColor(ARGB color) override;
  void SetCapStyle(std::uint32_t cap) override;
  void SetLineCap(std::uint32_t cap) override;
  void SetLineJoin(std::uint32_t join) override;
  void SetMiterLimit(double limit) override;
  void SetDashArray(std::span<const std::int32_t> dashes) override;
  void LineBy(std::int32_t dx, std::int32_t dy) override;
  void CubicBy(Point control1, Point control2, Point end) override;
  void QuadraticBy(Point control, Point end) override;
  void ArcBy(const Arc& arc) override;
  void ClosePath() override;
  void AddComment(std::string_view text) override;
  void MoveBy(std::int32_t dx, std::int32_t dy) override;
  void SetTextStyle(const SimpleTextStyle* style) override;
  void SetFontFace(FT::FreeTypeFace* face) override;
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override;
  void AddBoundingBox(const Rect& box) override;
  void AddImage(const ImageRecord& image) override;
  void ChangeNesting(std::int32_t change) override;
  void BeginPage(std::int32_t width, std::int32_t height) override;
  void EndPage() override;
  void BeginDoc() override;
  void EndDoc() override;
  // Appends the units as they are.
  void AddElements(std::span<const StreamUnit> units) override;
  void AddTrace(std::string_view text) override;
  void AddRefPosition(InternalRefPos reference_type, const Rect& rect) override;
  void AddInternalData(const InternalStreamData& data) override;
  void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) override;

private:
  // Null when the type is dropped.
  StreamUnit* Append(StreamElementType type, std::size_t payload_count, std::int32_t integer = 0);
  void AppendProperty(ShapeProperty property, std::uint32_t value);
  void AppendText(StreamElementType type, std::string_view text);

  // Appending may move the units, so pointers and spans into the stream don't outlast the next
  // recorded call.
  std::vector<StreamUnit> m_stream;
  // One bit for each type, so the values of the types that are dropped have to be below 32.
  std::uint32_t m_dropped_types = 0;
};

}  // namespace flx::Layout
