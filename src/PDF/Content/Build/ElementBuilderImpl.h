#pragma once
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <vector>

#include "Filters/Filter.h"
#include "PDF/Content/ContentPlace.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/FormXObj.h"
#include "PDF/Content/InlineImage.h"
#include "PDF/Content/MarkedContent.h"
#include "PDF/Content/State/DefaultColorSpaces.h"
#include "PDF/Content/State/GStateStack.h"
#include "PDF/Content/TextArray.h"
#include "PDF/Image/Image.h"

namespace flx::PDF {

// The one concrete element. A reader has one for each level of nesting, the public builder has one; they call
// the operations of the content operators on it until it is ready, hand it out, and finish it before the
// next. It keeps its memory all along, as well as the graphics states and the text position.
class ElementBuilderImpl final : public Element {
public:
  using Element::GetGState;
  using Element::SetTextData;
  using Element::SetTextMatrix;

  ElementBuilderImpl();

  // Starts new content, in a copy of the state or in the default one.
  void Reset(const GStateImpl* state = nullptr);
  // The page, form or the like that is read. Its entry in the parent tree is looked up when first needed.
  void SetContainerObj(SDF::Obj* container);
  // Lets go of the states and all else of the document. Only Reset may follow.
  void Release();
  bool ElementReady() const { return m_ready; }
  // Drops the element. The next may be ready at once: a further string of a TJ, or that of a quote operator.
  void FinishElement();

  GStateImpl& GetState() const { return m_states.Current(); }
  std::size_t GetStateCount() const { return m_states.Size(); }
  void SetOCVisible(bool visible) { m_oc_visible = visible; }
  void SetType3GlyphWidth(double wx, double wy) { m_type3_glyph_width = {wx, wy}; }
  Common::Point GetType3GlyphWidth() const { return m_type3_glyph_width; }
  ContentPlace GetPlace() const;
  // Only for a string or a new line.
  TextPlace GetTextPlace() const;

  // Both also put the defaults into the colour spaces of the current state. One that doesn't fit is ignored.
  void InstallDefaultColorSpace(ColorSpace::Type device_type, const ColorSpace& space);
  void InheritDefaultColorSpaces(const ElementBuilderImpl& parent);
  ColorSpace ResolveColorSpace(const ColorSpace& space) const { return m_default_spaces.Resolve(space); }

  // q and Q. A Q too many makes no element.
  void GroupBegin();
  void GroupEnd();
  // gs. False when entries of the wrong kind had to be skipped.
  bool ApplyExtGState(SDF::Obj& dict);

  // g and G, rg and RG, k and K. They cut the components to 0..1.
  void SetColorGray(GState::Side side, double gray);
  void SetColorRGB(GState::Side side, double r, double g, double b);
  void SetColorCMYK(GState::Side side, double c, double m, double y, double k);
  // cs and CS. ColorSpace::Adopt makes the space of an operand.
  void SetColorSpace(GState::Side side, const ColorSpace& space);
  // sc and SC, and scn and SCN without a pattern.
  void SetColor(GState::Side side, std::span<const double> components);
  // The level is the one whose space the pattern is placed in.
  void SetColorN(GState::Side side, SDF::Obj* pattern, std::span<const double> components, int level);

  void MoveTo(double x, double y);
  void LineTo(double x, double y);
  void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
  void CurveToV(double x2, double y2, double x3, double y3);
  void CurveToY(double x1, double y1, double x3, double y3) { CurveTo(x1, y1, x3, y3, x3, y3); }
  void Rect(double x, double y, double width, double height);
  void ClosePath();
  // W and W*.
  void ClipPath(bool winding);
  // S, n, and with a fill rule f, f*, B and B*. After ClosePath they are s, b and b*.
  void StrokePath() { PaintPath(true, false); }
  void DiscardPath() { PaintPath(false, false); }
  void FillPath(bool winding, bool stroke);
  // Makes the path ready with the flags that it has.
  void EndPath();

  void TextBegin();
  void TextEnd() { SetReady(e_text_end); }
  void SetFont(const Font& font, double size) { GetState().SetFont(font, size); }
  // Td, TD, T* and Tm.
  void MoveTextLine(double tx, double ty);
  void MoveTextLineSetLeading(double tx, double ty);
  void TextNewLine();
  void SetTextAndLineMatrix(const Common::Matrix2D& matrix);
  // Tj, TJ and the two quote operators. They copy the text, and make no text element without a font.
  void SetTextString(std::span<const std::uint8_t> text);
  void ShowTextArray(const SDF::Obj& array);
  void NextLineShowText(std::span<const std::uint8_t> text);
  void NextLineShowTextSpaced(std::span<const std::uint8_t> text, double word_spacing, double char_spacing);
  // Takes the array over, and leaves an empty one whose memory can be used again.
  void ShowTextArray(TextArray& array);

  // Do. True when the XObject is skipped, being neither image nor form. A missing /Subtype is guessed; it is
  // written into the object only with `repair`, and while the document is checked for PDF/A.
  bool InitXObjectElement(SDF::Obj* xobject, bool repair = false);
  void InitShadingElement(SDF::Obj* shading);
  // Reads the image's samples and no more.
  void InitInlineImage(InlineImageInfo info, Filters::FilterReader& samples);

  // BMC and BDC, MP and DP, EMC. The properties are the operand, or the resource that it names.
  void BeginMarkedContent(SDF::OwnedValue tag, SDF::OwnedValue properties = nullptr,
                          SDF::Obj* resource = nullptr);
  void MarkedContentPoint(SDF::OwnedValue tag, SDF::OwnedValue properties = nullptr,
                          SDF::Obj* resource = nullptr);
  void EndMarkedContent();

  Type GetType() const override { return m_element_type; }
  GState* GetGState() override { return &GetState(); }
  const Common::Matrix2D& GetCTM() const override { return GetState().GetCTM(); }
  Struct::SElement GetParentStructElement() const override;
  int GetStructMCID() const override { return m_marked_content.GetMCID(); }
  bool IsOCVisible() const override { return m_oc_visible; }
  SDF::Obj* GetContainerObj() const override { return mp_container; }

  bool IsClippingPath() const override { return m_path_flags.clip; }
  bool IsStroked() const override;
  bool IsFilled() const override;
  bool IsWindingFill() const override { return m_path_flags.winding_fill; }
  bool IsClipWindingFill() const override { return m_path_flags.winding_clip; }
  PathView GetPath() const override { return {m_path_types, m_path_points}; }
  void SetPathClip(bool clip) override { m_path_flags.clip = clip; }
  void SetPathStroke(bool stroke) override { m_path_flags.stroke = stroke; }
  void SetPathFill(bool fill) override { m_path_flags.fill = fill; }
  void SetWindingFill(bool winding) override { m_path_flags.winding_fill = winding; }
  void SetClipWindingFill(bool winding) override { m_path_flags.winding_clip = winding; }
  void SetPathPoints(std::span<const double> points) override;
  void SetPathTypes(std::span<const std::uint8_t> types) override;

  SDF::Obj* GetXObject() const override { return mp_xobject; }
  bool SetXObject(SDF::Obj* xobject) override;
  Shading GetShading() const override;
  const FormXObj* GetFormXObj() const override;

  std::span<const std::uint8_t> GetTextBytes() const override { return m_text.string; }
  const Common::Matrix2D& GetTextMatrix() const override { return m_text.matrix; }
  bool HasTextMatrix() const override { return m_text.has_matrix; }
  CharIterator GetCharIterator() const override { return m_layout.GetCharIterator(m_text.string); }
  double GetTextLength() const override { return m_layout.length; }
  double GetPosAdjustment() const override { return m_text.adjustment; }
  void GetNewTextLineOffset(double& dx, double& dy) const override;
  void GetCurrentPoint(double& x, double& y) const override;
  void GetStartPoint(double& x, double& y) const override;
  void SetTextData(std::span<const std::uint8_t> codes) override;
  void SetTextMatrix(const Common::Matrix2D& matrix) override;
  void SetPosAdjustment(double adjustment) override { m_text.adjustment = adjustment; }
  void SetNewTextLineOffset(double dx, double dy) override { m_text.line_offset = {dx, dy}; }
  void UpdateTextLength() override;

  SDF::Obj* GetMCPropertyDict() const override;
  SDF::Obj* GetMCTag() const override;

  // These throw unless the element is an image or an inline image.
  std::unique_ptr<Filters::Filter> GetImageData() const override { return GetImage().GetImageData(); }
  std::uint32_t GetImageDataSize() const override { return GetImage().GetImageDataSize(); }
  ColorSpace GetImageColorSpace() const override;
  std::int32_t GetImageWidth() const override { return GetImage().GetImageWidth(); }
  std::int32_t GetImageHeight() const override { return GetImage().GetImageHeight(); }
  SDF::Obj* GetDecodeArray() const override { return GetImage().GetDecodeArray(); }
  std::int32_t GetBitsPerComponent() const override { return GetImage().GetBitsPerComponent(); }
  std::int32_t GetComponentNum() const override { return GetImage().GetComponentNum(); }
  bool IsImageMask() const override { return GetImage().IsImageMask(); }
  bool IsImageInterpolate() const override { return GetImage().IsImageInterpolate(); }
  std::int32_t GetImageRenderingIntent() const override;

private:
  struct PathFlags {
    bool clip = false, stroke = false, fill = false, winding_fill = false, winding_clip = false;
  };
  // The numbers at the end of a TJ array, with what they meant there. They wait for the next string, so that
  // some element carries them.
  struct PendingAdjustment {
    double amount = 0;
    Common::Point scale;
  };
  // The points are in the space of the matrix.
  struct TextState {
    Common::Matrix2D matrix;
    bool has_matrix = false;
    Common::Point old_line_start, line_start, line_offset, run_start, position;
    // In m_text_array, or m_replaced_text.
    std::span<const std::uint8_t> string;
    double adjustment = 0;
    PendingAdjustment pending;
    // The string of m_text_array that comes next; none when the array is done with.
    std::optional<std::size_t> next_string;
  };

  void SetReady(Type type) {
    // A path may have been begun on top of a form.
    if (type != e_image && type != e_form && type != e_shading) mp_xobject = nullptr;
    m_element_type = type;
    m_ready = true;
  }
  bool IsTextType() const { return m_element_type >= e_text_begin && m_element_type <= e_text_end; }
  void ApplyDefaultColorSpaces();
  void SetDeviceColor(GState::Side side, ColorSpace::Type type, const ColorPt& color);
  Shading ResolveShading(const Shading& shading) const;

  void EnsureMoveTo(double x, double y);
  void AddSegment(PathSegmentType type, std::initializer_list<double> coordinates);
  void PaintPath(bool stroke, bool fill);
  void ClearPath();

  void StartLine(Common::Point start);
  void TakeTextArray(TextArray& array);
  void TakeTextString(std::span<const std::uint8_t> text);
  void NextArrayRun();
  double TakePendingAdjustment();

  const ImageBase& GetImage() const;

  GStateStack m_states;
  Type m_element_type = e_null;
  bool m_ready = false;
  bool m_oc_visible = true;

  // Far more than drawings have. A longer path would take seconds, and is left out as a whole.
  static constexpr std::size_t s_max_segments = 1 << 21;
  std::vector<std::uint8_t> m_path_types;
  std::vector<double> m_path_points;
  // None until a path gave one.
  std::optional<Common::Point> m_current_point;
  Common::Point m_subpath_start;
  PathFlags m_path_flags;

  TextState m_text;
  TextLayout m_layout;
  // The spare one is filled while the caller's text may still lie in the other.
  TextArray m_text_array, m_spare_text_array;
  std::vector<std::uint8_t> m_replaced_text;
  Common::Point m_type3_glyph_width;

  SDF::Obj* mp_xobject = nullptr;
  Image m_image;
  FormXObj m_form;
  InlineImage m_inline_image;

  DefaultColorSpaces m_default_spaces;
  // Keeps the memory of colours with many components.
  ColorPt m_large_color;
  MarkedContentStack m_marked_content;
  SDF::Obj* mp_container = nullptr;
  // 0 until somebody asks.
  mutable std::uint64_t m_reading = 0;
  std::uint64_t m_finished_elements = 0;
  mutable std::optional<SDF::Obj*> m_struct_parents;
};

}  // namespace flx::PDF
