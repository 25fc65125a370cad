#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/PDF/Content/GState.h>
#include <folivex/Runtime/Object.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class DoubleRef;
class Matrix2D;
}  // namespace folivex::Common
namespace folivex::Filters {
class IFilter;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class CharIterator;
class PathData;
class Rect;
class Shading;

enum class ElementType {
  e_null,
  e_path,
  e_text_begin,
  // One string.
  e_text,
  e_text_new_line,
  e_text_end,
  e_image,
  e_inline_image,
  e_shading,
  e_form,
  // Between these two, the graphics state can change without a lasting effect.
  e_group_begin,
  e_group_end,
  e_marked_content_begin,
  e_marked_content_end,
  e_marked_content_point
};

// One piece of a page's content, from an ElementReader or ElementBuilder, for an ElementWriter.
//
// All elements of one reader or builder show its newest one: read what you need, or write it, before you ask
// for the next. They can be used until that reading ends, or the builder is closed. What was set on an
// element that was read is dropped when the reader goes on.
class Element : public virtual IClosable {
public:
  virtual ElementType GetType() = 0;
  virtual Ref<GState> GetGState() = 0;
  // From the element's space to that of the page.
  virtual Ref<Common::Matrix2D> GetCTM() = 0;
  // Stores the box in the space of the page's content, whatever the clip. False when there is none.
  virtual bool GetBBox(const Ref<Rect>& out_bbox) = 0;
  virtual bool IsClippingPath() = 0;
  // These two answer for text by its rendering mode.
  virtual bool IsStroked() = 0;
  virtual bool IsFilled() = 0;
  // Otherwise by the even-odd rule.
  virtual bool IsWindingFill() = 0;
  virtual bool IsClipWindingFill() = 0;
  // By the context that the reading began with; true without one.
  virtual bool IsOCVisible() = 0;
  // The number that links the element to the logical structure; -1 when there is none.
  virtual std::int32_t GetStructMCID() = 0;

  // Paths. Those of other elements are empty.
  virtual Ref<PathData> GetPathData() = 0;
  virtual void SetPathClip(bool clip) = 0;
  virtual void SetPathStroke(bool stroke) = 0;
  virtual void SetPathFill(bool fill) = 0;
  virtual void SetWindingFill(bool winding) = 0;
  virtual void SetClipWindingFill(bool winding) = 0;
  virtual void SetPathData(const Ref<PathData>& data) = 0;

  // The stream of an image or form, or the dictionary of a shading. Null for the rest, inline images too.
  virtual Ref<SDF::Obj> GetXObject() = 0;

  // Images. A new filter, which gives the decoded samples.
  virtual Ref<Filters::IFilter> GetImageData() = 0;
  virtual std::int32_t GetImageDataSize() = 0;
  // Null for a mask.
  virtual Ref<ColorSpace> GetImageColorSpace() = 0;
  virtual std::int32_t GetImageWidth() = 0;
  virtual std::int32_t GetImageHeight() = 0;
  // An array or null.
  virtual Ref<SDF::Obj> GetDecodeArray() = 0;
  virtual std::int32_t GetBitsPerComponent() = 0;
  virtual std::int32_t GetComponentNum() = 0;
  virtual bool IsImageMask() = 0;
  virtual bool IsImageInterpolate() = 0;
  // The image that masks this one, or an array of colours that don't show, or null.
  virtual Ref<SDF::Obj> GetMask() = 0;
  virtual RenderingIntent GetImageRenderingIntent() = 0;

  // Text. Lengths and offsets are in the space of the text matrix.
  virtual String GetTextString() = 0;
  // The codes of the characters, as they stand in the content.
  virtual std::vector<std::uint8_t> GetTextData() = 0;
  virtual std::int32_t GetTextDataSize() = 0;
  virtual Ref<Common::Matrix2D> GetTextMatrix() = 0;
  virtual Ref<CharIterator> GetCharIterator() = 0;
  virtual double GetTextLength() = 0;
  // How far the string is moved back, in thousandths of the font size.
  virtual double GetPosAdjustment() = 0;
  // Whether the text matrix was set for this very element.
  virtual bool HasTextMatrix() = 0;
  // From the start of the line before.
  virtual void GetNewTextLineOffset(const Ref<Common::DoubleRef>& out_dx,
                                    const Ref<Common::DoubleRef>& out_dy) = 0;
  // The text string, positions and lengths stay as they were until UpdateTextMetrics.
  virtual void SetTextData(std::span<const std::uint8_t> text_data, std::int32_t text_data_size) = 0;
  virtual void SetTextMatrix(const Ref<Common::Matrix2D>& matrix) = 0;
  virtual void SetTextMatrix(double a, double b, double c, double d, double h, double v) = 0;
  virtual void SetPosAdjustment(double adjustment) = 0;
  virtual void UpdateTextMetrics() = 0;
  virtual void SetNewTextLineOffset(double dx, double dy) = 0;

  virtual Ref<Shading> GetShading() = 0;

  // Marked content, and what stands in it. Null when there is none. Those that the content itself holds can
  // be used until the reader goes on.
  virtual Ref<SDF::Obj> GetMCPropertyDict() = 0;
  virtual Ref<SDF::Obj> GetMCTag() = 0;
};

// One character of a text element: a copy, which the setters change alone.
class CharData : public virtual IClosable {
public:
  virtual std::uint32_t GetCharCode() = 0;
  virtual void SetCharCode(std::uint32_t code) = 0;
  // Where its glyph goes, in the space of the text matrix.
  virtual double GetX() = 0;
  virtual void SetX(double x) = 0;
  virtual double GetY() = 0;
  virtual void SetY(double y) = 0;
  // Of its code.
  virtual std::uint32_t GetByteCount() = 0;
  virtual void SetByteCount(std::uint32_t count) = 0;
};

// Walks through the characters of a text element, as they were when it was asked for:
//   for (auto position = element->GetCharIterator(); position->HasNext(); position->Next()) {
//     Use(position->Current());
//   }
class CharIterator : public virtual IClosable {
public:
  // Nothing happens at the end.
  virtual void Next() = 0;
  virtual bool HasNext() = 0;
  // At the end the last character again; all zero when there was none.
  virtual Ref<CharData> Current() = 0;
  // Whether both stand at the same character of one reader's or builder's text, or both at an end.
  virtual bool Equals(const Ref<CharIterator>& other) = 0;
};

}  // namespace folivex::PDF
