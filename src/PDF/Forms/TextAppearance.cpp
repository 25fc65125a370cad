/*
 * Builds the stream that shows a field's value in one widget, and keeps what the old appearance
 * draws around the text where it can. Refresh first tries to replace the marked text, then to copy
 * the old drawing without its text, and at last paints background and border itself. Each try has
 * a canvas of its own, so a failed one can be dropped, and the widget is changed once a stream is
 * complete. Frame gives the measures, and in all three ways the text goes through WriteText.
 */
#include "PDF/Forms/TextAppearance.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "Common/Exception.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Forms/FieldTextLayout.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Forms/WidgetLooks.h"

namespace flx::PDF::acroforms {

using Annots::Appearance;
using Annots::Widget;
using Common::Matrix2D;
using SDF::Obj;
using Border = Annot::BorderStyle;

namespace {

// --- Background and border

// The measures of a widget in the space of its appearance.
struct Frame {
  explicit Frame(const Widget& widget)
      : rotation(GetMKRotation(*widget.GetSDFObj())), looks(SDF::FindDict(widget.GetSDFObj(), SDF::e_MK)) {
    const UprightBox upright(widget.GetRect(), rotation);
    box = Rect(0, 0, upright.width, upright.height);
    const Border border = widget.GetBorderStyle();
    style = border.style;
    border_width = std::max(border.width, 0.0);
  }

  bool HasRelief() const { return style == Border::e_beveled || style == Border::e_inset; }
  bool HasBorderColor() const { return CountComponents(SDF::e_BC) > 0; }
  int CountComponents(SDF::StdName key) const {
    const Obj* const color = SDF::FindArray(looks, key);
    return color ? Annots::GetColorCompNum(looks, key) : 0;
  }
  // The relief lies inside the border line and is as wide as it: a width of 2 gives 2 for a solid
  // border and 4 for a beveled one.
  double GetInset() const { return HasRelief() ? 2 * border_width : border_width; }
  // Zero where no paint runs around all four sides, as with an underline or a border without a
  // colour. Then no clip is set either.
  double GetPaintedInset() const {
    return (looks && HasRelief()) || (HasBorderColor() && style != Border::e_underline) ? GetInset() : 0;
  }
  Rect Shrink(double inset) const { return {inset, inset, box.x2 - inset, box.y2 - inset}; }

  Page::Rotate rotation;
  const Obj* looks;
  Rect box;
  Border::Style style;
  double border_width;
};

// Black for a count of components that no device space has.
void UseColor(Appearance& canvas, GState::Side side, const Frame& frame, SDF::StdName key) {
  const int count = frame.CountComponents(key);
  const bool is_known = count == 1 || count == 3 || count == 4;
  canvas.SetColor(side, is_known ? Annots::GetColor(frame.looks, key) : ColorPt(), is_known ? count : 1);
}

void WriteBorder(Appearance& canvas, const Frame& frame) {
  UseColor(canvas, GState::e_stroke, frame, SDF::e_BC);
  canvas.GetState().SetLineWidth(frame.border_width);
  if (frame.style == Border::e_dashed) canvas.GetState().SetDashPattern({{3}}, 0);
  // A stroke spreads to both sides of its path, so the path lies half a width inside: with a width
  // of 2 it runs at 1, and the paint covers 0 to 2.
  const Rect line = frame.Shrink(frame.border_width / 2);
  if (frame.style == Border::e_underline) {
    canvas.AddPolyline({{{0, line.y1}, {frame.box.x2, line.y1}}});
  } else {
    canvas.AddRect(line);
  }
  canvas.Stroke();
}

// Light from the upper left, on a field that stands out or is sunk in.
void WriteRelief(Appearance& canvas, const Frame& frame) {
  // The strips lie between these two rectangles and meet along the diagonals of two corners. For a
  // box of 100 by 20 and a width of 1, `a` is 1, 1, 99, 19 and `b` is 2, 2, 98, 18. The first
  // strip covers left and top, the second right and bottom.
  const Rect a = frame.Shrink(frame.border_width), b = frame.Shrink(2 * frame.border_width);
  canvas.SetColor(GState::e_fill, ColorPt(frame.style == Border::e_beveled ? 1 : 0.50195), 1);
  canvas.AddPolygon({{{a.x1, a.y1}, {a.x1, a.y2}, {a.x2, a.y2}, {b.x2, b.y2}, {b.x1, b.y2}, {b.x1, b.y1}}});
  canvas.Fill();
  canvas.SetColor(GState::e_fill, ColorPt(0.75293), 1);
  canvas.AddPolygon({{{a.x2, a.y2}, {a.x2, a.y1}, {a.x1, a.y1}, {b.x1, b.y1}, {b.x2, b.y1}, {b.x2, b.y2}}});
  canvas.Fill();
}

// Ends with a clip that keeps the text off the border.
void WriteBackgroundAndBorder(Appearance& canvas, const Frame& frame) {
  if (frame.CountComponents(SDF::e_BG) > 0) {
    UseColor(canvas, GState::e_fill, frame, SDF::e_BG);
    canvas.AddRect(frame.box);
    canvas.Fill();
  }
  if (!frame.looks || frame.border_width == 0) return;
  if (frame.HasBorderColor()) WriteBorder(canvas, frame);
  if (frame.HasRelief()) WriteRelief(canvas, frame);
  if (frame.GetPaintedInset() == 0) return;
  const Rect inside = frame.Shrink(frame.GetPaintedInset());
  // No group is opened around the clip, so it holds for all that is written to the canvas
  // afterwards. It has to come after border and relief, which lie outside it and would be cut
  // away.
  Element* const clip =
      canvas.GetBuilder().CreateRect(inside.x1, inside.y1, inside.x2 - inside.x1, inside.y2 - inside.y1);
  clip->SetPathStroke(false);
  clip->SetPathFill(false);
  clip->SetPathClip(true);
  canvas.GetWriter().WriteElement(clip);
}

// --- What stays of the old appearance

bool NeedsNewAppearanceForm(const Obj* old, const Frame& frame) {
  // True as well when there is no old appearance; Refresh relies on that before it dereferences
  // the pointer.
  Obj* const array = SDF::FindArray(old, SDF::e_BBox);
  if (!array || array->Size() != 4) return true;
  const Rect box = Annots::Normalized(Rect(array));
  const double distance = std::max({std::fabs(box.x1), std::fabs(box.y1), std::fabs(box.x2 - frame.box.x2),
                                    std::fabs(box.y2 - frame.box.y2)});
  // The edge that is furthest off decides. For a frame of 100 by 20, a box of 0, 0, 100, 20.005 is
  // kept, while 10, 10, 110, 30 has the right size but is off by 10.
  return distance > 0.01;
}

// Copies an appearance without the text of its field.
class DecorationCopier {
public:
  // The text is what lies in the marked content /Tx; without that, all text.
  enum Mode { e_around_marker, e_without_text };
  // Takes the transform that leads back to the space of the appearance.
  using TextWriter = std::function<void(const Matrix2D&)>;

  DecorationCopier(const Field& field, Obj& old, Appearance& canvas, const TextWriter& write_text)
      : m_canvas(canvas), m_write_text(write_text) {
    Obj* const own_resources = field.FindInheritedAttribute(SDF::e_DR);
    // Resources of the field, or of one above it, go before those of the form. The old /Matrix is
    // left out of the transforms, because SetupFormXObject writes a new one for the finished
    // stream.
    m_reader.Begin(&old, own_resources ? own_resources : FindInForm(field, SDF::e_DR), nullptr,
                   /*ignore_matrix=*/true);
  }

  // False when the appearance doesn't lend itself to that; the canvas is useless then.
  bool Copy(Mode mode) { return mode == e_around_marker ? CopyAroundMarker() : CopyWithoutText(); }

private:
  static bool IsMarker(const Element& element) {
    return element.GetType() == Element::e_marked_content_begin && SDF::IsNamed(element.GetMCTag(), "Tx");
  }
  static bool IsText(Element::Type type) {
    return type >= Element::e_text_begin && type <= Element::e_text_end;
  }
  static bool IsDrawing(const Element& element) {
    if (element.GetType() == Element::e_path) return element.IsStroked() || element.IsFilled();
    return element.GetType() == Element::e_form || element.GetType() == Element::e_image;
  }
  static int GetNesting(const Element& element, Element::Type begin, Element::Type end) {
    return (element.GetType() == begin) - (element.GetType() == end);
  }

  // Null at the end, and at a "Q" too many.
  Element* Next();
  bool CopyAroundMarker();
  bool ReplaceMarkedText(Element& marker);
  bool CopyWithoutText();

  ElementReader m_reader;
  Appearance& m_canvas;
  // Only a reference, so the function must outlive the copier, as the local one in Rewrite does.
  const TextWriter& m_write_text;
  int m_open_groups = 0, m_open_texts = 0;
  bool m_has_written_text = false;
  bool m_has_drawing = false, m_has_marked_drawing = false;
};

Element* DecorationCopier::Next() {
  Element* const element = m_reader.Next();
  if (!element) return nullptr;
  m_open_groups += GetNesting(*element, Element::e_group_begin, Element::e_group_end);
  m_open_texts += GetNesting(*element, Element::e_text_begin, Element::e_text_end);
  // The count stays negative after a "Q" too many, which lets the callers tell this null from the
  // regular end.
  return m_open_groups >= 0 ? element : nullptr;
}

// What lies outside the markers is copied as it is. It fails when no marker turns up, and Refresh
// then goes on to the other mode.
bool DecorationCopier::CopyAroundMarker() {
  while (Element* const element = Next()) {
    if (!IsMarker(*element)) {
      m_has_drawing |= IsDrawing(*element);
      m_canvas.GetWriter().WriteElement(element);
    } else if (!ReplaceMarkedText(*element)) {
      return false;
    }
  }
  // Browsers put the border between the markers too, where it would go with the text.
  return m_has_written_text && m_open_groups >= 0 && (m_has_drawing || !m_has_marked_drawing);
}

bool DecorationCopier::ReplaceMarkedText(Element& marker) {
  const Matrix2D ctm = marker.GetCTM();
  // Text objects can't be nested, and a transform with a determinant of zero has no inverse to
  // lead back with.
  if (m_open_texts != 0 || ctm.m_a * ctm.m_d == ctm.m_b * ctm.m_c) return false;
  const int open_groups = m_open_groups;
  m_canvas.GetWriter().WriteElement(&marker);
  // Only the first marked content gets the text; later ones are emptied. The transforms copied so
  // far are still in force, so the text is given their inverse: under a scale of 2 it is written
  // at 0.5.
  if (!std::exchange(m_has_written_text, true)) m_write_text(ctm.Inverse());

  Element* end = &marker;
  for (int depth = 1; depth > 0;
       depth += GetNesting(*end, Element::e_marked_content_begin, Element::e_marked_content_end)) {
    end = Next();
    // Fails too when the old text closes a group that was opened before the marker, since its end
    // would be dropped while its beginning is already copied.
    if (!end || m_open_groups < open_groups) return false;
    m_has_marked_drawing |= IsDrawing(*end);
  }
  // Groups and transforms that begin in the old text may hold for what follows.
  m_canvas.GetBuilder().Reset();
  for (int i = open_groups; i < m_open_groups; ++i)
    m_canvas.GetWriter().WriteElement(m_canvas.GetBuilder().CreateGroupBegin());
  // The canvas still has the transform from the marker, as the old text's own changes were
  // dropped. If that was a shift by 10 and the old text ended at 15, a shift by 5 is written;
  // without it, what follows would be misplaced.
  end->GetGState()->SetTransform(ctm.Inverse() * end->GetCTM());
  m_canvas.GetWriter().WriteElement(end);
  return m_open_texts == 0;
}

// The old drawing goes into a group, so that its transforms and clips end with it.
bool DecorationCopier::CopyWithoutText() {
  ElementWriter& writer = m_canvas.GetWriter();
  writer.WriteElement(m_canvas.GetBuilder().CreateGroupBegin());
  while (Element* const element = Next()) {
    // A form may hold the old text.
    if (element->GetType() == Element::e_form || IsMarker(*element)) return false;
    if (!IsText(element->GetType())) writer.WriteElement(element);
  }
  writer.WriteElement(m_canvas.GetBuilder().CreateGroupEnd());
  // The group added here isn't counted. Had the old content left one open, the group end above
  // would close that one, and the outer group with its clips would reach into the new text.
  return m_open_groups == 0;
}

// --- The whole

class TextAppearance {
public:
  TextAppearance(const Field& field, FieldStyles& styles)
      : m_field(field), m_widget(field.GetSDFObj()), m_frame(m_widget), m_styles(styles) {}

  void Refresh();
  bool FitsValue() { return ShowsWholeValue(m_field, GetFieldBox({}), m_styles); }

private:
  // Null when the old one is of no use.
  Obj* Rewrite(Obj& old, DecorationCopier::Mode mode);
  Obj* CreateBlankAppearance();
  void WriteMarkedText(Appearance& canvas);
  FieldBox GetFieldBox(const Matrix2D& transform);
  void WriteText(Appearance& canvas, const Matrix2D& transform);
  void SetupFormXObject(Obj& stream) const;

  const Field& m_field;
  Widget m_widget;
  // Made from the widget, so it must stay declared after it: members are initialized in the order
  // of their declaration.
  const Frame m_frame;
  FieldStyles& m_styles;
};

void TextAppearance::Refresh() {
  Obj& widget = *m_widget.GetSDFObj();
  Obj* const old = FindTextAppearance(widget);
  Obj* stream = nullptr;
  if (!NeedsNewAppearanceForm(old, m_frame)) {
    stream = Rewrite(*old, DecorationCopier::e_around_marker);
    if (!stream) stream = Rewrite(*old, DecorationCopier::e_without_text);
  }
  if (!stream) {
    // Drawn before /AP is erased, so that a widget whose text can't be written keeps its old
    // appearance when the exception leaves.
    stream = CreateBlankAppearance();
    widget.Erase(SDF::e_AP);
  }
  SetupFormXObject(*stream);
  UnshareAppearances(widget);
  m_widget.SetAppearance(stream);
}

Obj* TextAppearance::Rewrite(Obj& old, DecorationCopier::Mode mode) {
  Appearance canvas(m_widget, Appearance::e_new_stream);
  try {
    const DecorationCopier::TextWriter write_text = [&](const Matrix2D& to_form) {
      WriteText(canvas, to_form);
    };
    if (!DecorationCopier(m_field, old, canvas, write_text).Copy(mode)) return nullptr;
  } catch (const Common::Exception&) {
    // The old content is damaged; or the text is to blame, and fails again in the blank appearance.
    return nullptr;
  }
  // In the other mode the copier has written the text already. Here it comes after the old drawing
  // and so lies on top, within markers of its own that the next refresh can find.
  if (mode == DecorationCopier::e_without_text) WriteMarkedText(canvas);
  return canvas.GetWriter().End();
}

Obj* TextAppearance::CreateBlankAppearance() {
  Appearance canvas(m_widget, Appearance::e_new_stream);
  WriteBackgroundAndBorder(canvas, m_frame);
  WriteMarkedText(canvas);
  return canvas.GetWriter().End();
}

void TextAppearance::WriteMarkedText(Appearance& canvas) {
  canvas.GetWriter().WriteString("/Tx BMC\n");
  WriteText(canvas, {});
  canvas.GetWriter().WriteString("EMC\n");
}

FieldBox TextAppearance::GetFieldBox(const Matrix2D& transform) {
  // A widget that doesn't say how it is turned has its text upright on the page.
  const bool is_turned = m_frame.looks && m_frame.looks->FindObj(SDF::e_R);
  // With /R, even one of 0, the form's /Matrix does the turning and the box is upright as it is.
  // Otherwise the rotation of the page is made up for here.
  const UprightBox upright(m_frame.box, is_turned ? Page::e_0 : m_widget.GetPageRotation());
  // A point of the text goes through the upright box first and then through `transform`, which
  // undoes what the copied content has in force.
  return {upright.width, upright.height, m_frame.GetInset(), m_frame.GetPaintedInset(),
          transform * upright.to_page};
}

void TextAppearance::WriteText(Appearance& canvas, const Matrix2D& transform) {
  WriteFieldContent(m_field, GetFieldBox(transform), m_styles, canvas.GetBuilder(), canvas.GetWriter());
}

void TextAppearance::SetupFormXObject(Obj& stream) const {
  // The content is drawn in an unturned box that starts at zero, and this matrix turns it as the
  // widget's /MK asks.
  stream.PutMatrix(SDF::e_Matrix, UprightBox(m_frame.box, m_frame.rotation).to_page);
  Annot::AddDefaultApp(&stream, m_frame.box);
}

bool HasRect(const Field& field) {
  const Obj* const rect = SDF::FindArray(field.GetSDFObj(), SDF::e_Rect);
  return rect && rect->Size() == 4;
}

}  // namespace

Obj* FindTextAppearance(const Obj& widget) {
  return SDF::FindStream(SDF::FindDict(&widget, SDF::e_AP), SDF::e_N);
}

void RefreshTextAppearance(const Field& field, FieldStyles& styles) {
  // Without a rectangle there is nothing to measure or draw in, so the widget is passed over
  // without an error.
  if (HasRect(field)) TextAppearance(field, styles).Refresh();
}

bool FitsTextAppearance(const Field& field, FieldStyles& styles) {
  // A widget without a rectangle counts as fitting, as it shows no value that could be cut.
  return !HasRect(field) || TextAppearance(field, styles).FitsValue();
}

}  // namespace flx::PDF::acroforms
