#pragma once
#include <cstdint>
#include <span>

#include "PDF/Base/PathData.h"
#include "PDF/Content/CharIterator.h"
#include "PDF/Content/FormXObj.h"
#include "PDF/Content/SElement.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Image/ImageBase.h"

namespace flx::PDF {

// One piece of a page's content, with the graphics state that it is drawn in. A reader or builder owns it,
// and all that it refers to, and changes it for the next piece: copy what you want to keep.
//
// The operations of ImageBase are for images and inline images.
class Element : public ImageBase {
public:
  enum Type : int {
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
    // "q" and "Q".
    e_group_begin,
    e_group_end,
    e_marked_content_begin,
    e_marked_content_end,
    e_marked_content_point
  };

  virtual Type GetType() const = 0;
  virtual GState* GetGState() = 0;
  const GState* GetGState() const { return const_cast<Element*>(this)->GetGState(); }
  // From the element's space to the page's, through all enclosing forms, patterns and glyphs.
  virtual const Common::Matrix2D& GetCTM() const = 0;
  // In the page's space, whatever the clip. False when the element has none.
  bool GetBBox(Rect& box) const;
  // What owns the marked content that the element is in; not valid, and -1, when nothing does.
  virtual Struct::SElement GetParentStructElement() const = 0;
  virtual int GetStructMCID() const = 0;
  // By the reader's optional-content context; true without one.
  virtual bool IsOCVisible() const = 0;
  // The page, form, pattern or glyph procedure that the element was read from; null for a built element.
  virtual SDF::Obj* GetContainerObj() const = 0;

  // Paths. Text answers IsStroked and IsFilled by its rendering mode.
  virtual bool IsClippingPath() const = 0;
  virtual bool IsStroked() const = 0;
  virtual bool IsFilled() const = 0;
  // Otherwise by the even-odd rule.
  virtual bool IsWindingFill() const = 0;
  virtual bool IsClipWindingFill() const = 0;
  virtual PathView GetPath() const = 0;
  // The two halves of GetPath: null when empty, and the count is that of numbers, two for each point.
  const std::uint8_t* GetPathTypes() const { return DataOrNull(GetPath().types); }
  int GetPathTypesCount() const { return static_cast<int>(GetPath().types.size()); }
  const double* GetPathPoints() const { return DataOrNull(GetPath().points); }
  int GetPathPointCount() const { return static_cast<int>(GetPath().points.size()); }
  virtual void SetPathClip(bool clip) = 0;
  virtual void SetPathStroke(bool stroke) = 0;
  virtual void SetPathFill(bool fill) = 0;
  virtual void SetWindingFill(bool winding) = 0;
  virtual void SetClipWindingFill(bool winding) = 0;
  virtual void SetPathPoints(std::span<const double> points) = 0;
  virtual void SetPathTypes(std::span<const std::uint8_t> types) = 0;

  // The stream of an image or form, or the dictionary of a shading. Null for the rest, inline images too.
  virtual SDF::Obj* GetXObject() const = 0;
  virtual bool SetXObject(SDF::Obj* xobject) = 0;
  SDF::Obj* GetElementObj() const { return GetXObject(); }
  SDF::Obj* GetSDFObj() const final { return GetXObject(); }
  SDF::Obj* GetMask() const final;
  SDF::Obj* GetSoftMask() const final;
  virtual Shading GetShading() const = 0;
  // Throws unless the element is a form.
  virtual const FormXObj* GetFormXObj() const = 0;

  // Text. Positions and lengths are in the space of the text matrix.
  UString GetTextString() const;
  // The character codes, as they stand in the content.
  virtual std::span<const std::uint8_t> GetTextBytes() const = 0;
  const std::uint8_t* GetTextData() const { return DataOrNull(GetTextBytes()); }
  std::uint32_t GetTextDataSize() const { return static_cast<std::uint32_t>(GetTextBytes().size()); }
  // As "Tm" last set it. New lines and strings move the points, not the matrix.
  virtual const Common::Matrix2D& GetTextMatrix() const = 0;
  // Whether it was set for this very element.
  virtual bool HasTextMatrix() const = 0;
  virtual CharIterator GetCharIterator() const = 0;
  static CharIterator GetCharIteratorEnd() { return {}; }
  // How far the string moves the text position.
  virtual double GetTextLength() const = 0;
  // The number before the string in a "TJ" array: thousandths of the font size, backwards.
  virtual double GetPosAdjustment() const = 0;
  // Of a new line: from the start of the line before.
  virtual void GetNewTextLineOffset(double& dx, double& dy) const = 0;
  // Where the string ends and starts; for a path the current point and the start of its subpath.
  virtual void GetCurrentPoint(double& x, double& y) const = 0;
  virtual void GetStartPoint(double& x, double& y) const = 0;
  virtual void SetTextData(std::span<const std::uint8_t> codes) = 0;
  // For fonts whose codes are UTF-16 units: each becomes two bytes, the high one first.
  void SetTextData(const UString& text);
  virtual void SetTextMatrix(const Common::Matrix2D& matrix) = 0;
  void SetTextMatrix(double a, double b, double c, double d, double h, double v) {
    SetTextMatrix({a, b, c, d, h, v});
  }
  virtual void SetPosAdjustment(double adjustment) = 0;
  virtual void SetNewTextLineOffset(double dx, double dy) = 0;
  // Lays the string out anew. Until then, positions, length and end are those from before any change of the
  // text or the state.
  virtual void UpdateTextLength() = 0;

  // Marked content. The elements inside a sequence answer its properties too. Null when there are none.
  virtual SDF::Obj* GetMCPropertyDict() const = 0;
  virtual SDF::Obj* GetMCTag() const = 0;

private:
  template <class Item>
  static const Item* DataOrNull(std::span<const Item> items) {
    return items.empty() ? nullptr : items.data();
  }
};

}  // namespace flx::PDF
