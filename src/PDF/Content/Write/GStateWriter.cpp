/*
 * Writes the operators that lead from the graphics state left by the content so far to the state
 * that an element wants. WriteChanges compares the element's state with the top of a stack of
 * written states, emits what differs and records it there, so the record and the output must
 * change together. Begin has to come first, as it pushes the state that the comparisons start
 * from. Save and Restore move that stack along with "q" and "Q". Transforms and text positions are
 * tracked apart from it, by their place in the content that the elements were read from, so that
 * elements can be left out without shifting the later ones.
 */
#include "PDF/Content/Write/GStateWriter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/ShadowElement.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

std::array<double, 6> ToArray(const Matrix2D& m) { return {m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v}; }
// A determinant that overflowed or is NaN passes the test against zero, so it needs the test for
// finiteness too.
bool IsInvertible(const Matrix2D& m) {
  const double determinant = m.m_a * m.m_d - m.m_b * m.m_c;
  return determinant != 0 && std::isfinite(determinant);
}

// What is left of a matrix times its inverse.
bool IsNearlyIdentity(const Matrix2D& matrix) {
  const std::array<double, 6> numbers = ToArray(matrix), identity = ToArray({});
  // The tolerance is absolute, so it suits numbers near 0 and 1, which rounding has moved a
  // little. A NaN fails the comparison and so never counts as identity.
  return std::equal(numbers.begin(), numbers.end(), identity.begin(),
                    [](double a, double b) { return std::fabs(a - b) < 1e-9; });
}

// What was written before may be gone by now, and only its address counts.
bool IsSameObj(SDF::Obj* wanted, const SDF::Obj* written) {
  // The written pointer is compared but never followed. The same object may have been recorded
  // directly or through its reference, so the wanted one is tried in both forms.
  if (!wanted || !written) return wanted == written;
  return written == wanted || written == wanted->GetDirect() || written == SDF::GetReference(wanted);
}

// The element as it was read, whatever was set in a snapshot. Null for one that was built.
const ElementBuilderImpl* FindRead(const Element& element) {
  // A snapshot may have been taken of another snapshot, so this goes on until it reaches an
  // element that isn't one.
  if (const auto* const snapshot = dynamic_cast<const ShadowElement*>(&element))
    return FindRead(snapshot->GetSource());
  return element.GetContainerObj() ? dynamic_cast<const ElementBuilderImpl*>(&element) : nullptr;
}

bool IsUncolored(const PatternColor& pattern) {
  return pattern.GetType() == PatternColor::e_uncolored_tiling_pattern;
}

void PutOrName(SDF::Dict& parameters, SDF::StdName key, SDF::Obj* value, SDF::StdName name_for_null) {
  // A null value still gets its key, with a name such as /None or /Default. Without the key, the
  // value that an earlier "gs" set would stay in force.
  if (value) return PutReferenceOrCopy(parameters, key, *value);
  parameters.PutName(key, name_for_null);
}

// The stroking and the filling form of an operator.
const char* Choose(GState::Side side, const char* stroke, const char* fill) {
  return side == GState::e_fill ? fill : stroke;
}

// Null for the spaces that have no operator of their own.
const char* FindDeviceOperator(GState::Side side, ColorSpace::Type type) {
  if (type == ColorSpace::e_device_gray) return Choose(side, "G", "g");
  if (type == ColorSpace::e_device_rgb) return Choose(side, "RG", "rg");
  return type == ColorSpace::e_device_cmyk ? Choose(side, "K", "k") : nullptr;
}

}  // namespace

void GStateWriter::Begin(bool inherits_state, const SDF::Obj* existing_stream) {
  Clear();
  m_inherits_state = inherits_state;
  mp_existing_stream = existing_stream;
  // The default state is the bottom level, so Size is 1 and GetSavedCount 0 here. For inherited
  // content its values are placeholders until they are set, which is what IsKnown tells.
  m_written.Push(GStateImpl());
  // These belong to single elements, so nothing of them is inherited.
  m_written.Current().RecordChange(GState::e_transform);
  m_written.Current().RecordChange(GState::e_text_pos_offset);
}

void GStateWriter::Clear() {
  m_written.Clear();
  m_places.clear();
  m_text = {};
  // The names belong to the resources of one target, so they must not outlast it.
  m_ext_gstates.clear();
}

void GStateWriter::Save() {
  m_output.WriteOperator("q");
  // The copy is what the content goes on with. Changes after the "q" are recorded in it alone, and
  // the state below it is what the matching "Q" brings back.
  m_written.Push(m_written.Current());
}

void GStateWriter::Restore() {
  m_output.WriteOperator("Q");
  // The surplus "Q" has been written, but the bottom level must stay, since the other methods read
  // Current without asking.
  if (GetSavedCount() == 0) return;
  // The "Q" also takes back the transforms written since its "q". From level 2 this leaves Size at
  // 1, so places noted at level 2 are dropped and those of level 1 count again.
  m_written.Pop();
  while (!m_places.empty() && m_places.back().level > m_written.Size()) m_places.pop_back();
}

void GStateWriter::WriteChanges(const Element& element) {
  mp_wanted = element.GetGState();
  // So it is for most elements.
  if (IsAllWritten()) {
    // The transform and the text matrix belong to the element rather than to the lasting state, so
    // they are due even when all the values agree.
    WriteTransform(TakeTransform(element));
    return WriteTextMatrix(element);
  }
  CheckDocument();
  // MustWrite needs this before the first value is taken, and it holds for this element alone.
  m_is_written_in_place = mp_existing_stream && IsSameObj(element.GetContainerObj(), mp_existing_stream);

  // This must run once for each element written, because it also notes the element's place. A
  // second call would find that place already noted and return the bare transform.
  Matrix2D transform = TakeTransform(element);
  SDF::Dict parameters;
  CollectTransparency(parameters);
  // A new mask may need part of the transform in force before its "gs". That part is written at
  // once, and what is returned is left for the "cm" behind the "gs".
  if (CollectSoftMask(parameters)) transform = MoveToSoftMaskSpace(transform, element.GetCTM());
  CollectDeviceControls(parameters);
  if (parameters.Size() > 0) WriteExtGState(parameters);
  WriteTransform(transform);

  if (const auto intent =
          Take(GState::e_rendering_intent, &GState::GetRenderingIntent, &GState::SetRenderingIntent))
    m_output.WriteOperator(SDF::Name(GetRenderingIntentName(*intent)), "ri");
  WritePaint(GState::e_stroke);
  WritePaint(GState::e_fill);
  WriteLineStyle();
  WriteTextMatrix(element);
  WriteTextState();
}

// A dictionary of parameters belongs to no document, and so would take anything.
void GStateWriter::CheckDocument() const {
  const SoftMask* const mask = mp_wanted->GetSoftMask();
  for (const SDF::Obj* const obj :
       {mask ? mask->GetSDFObj() : nullptr, mp_wanted->GetTransferFunct(), mp_wanted->GetBlackGenFunct(),
        mp_wanted->GetUCRFunct(), mp_wanted->GetHalftone()})
    if (obj) m_namer.CheckDocument(*obj);
}

// Equal values aren't enough for inherited content: each attribute that the element sets must also
// have been written, or the caller's value would still hold. Uncoloured patterns take the long
// way, as WritePattern always writes them anew.
bool GStateWriter::IsAllWritten() const {
  const GStateImpl* const wanted = mp_wanted->GetImpl();
  const GStateImpl& written = m_written.Current();
  return wanted && wanted->HasSameValues(written) && !IsUncolored(wanted->GetFillPattern()) &&
         !IsUncolored(wanted->GetStrokePattern()) &&
         (!m_inherits_state || written.GetSetAttributes().ContainsAll(wanted->GetSetAttributes()));
}

// The element's transform, behind those of elements that were left out. Say the first image is left out of
//   2 0 0 2 0 0 cm /A Do 1 0 0 1 5 0 cm /B Do
// Then nothing is in force where the second counts on a scale of 2, so it gets both at once:
//   2 0 0 2 10 0 cm /B Do
Matrix2D GStateWriter::TakeTransform(const Element& element) {
  const Matrix2D& transform = mp_wanted->GetTransform();
  const ElementBuilderImpl* const read = FindRead(element);
  if (m_ignores_places || !read) return transform;
  const ContentPlace place = read->GetPlace();
  const auto written = std::find_if(m_places.rbegin(), m_places.rend(), [&](const WrittenPlace& other) {
    // Searching from the back finds the innermost place of the same content. Places of other
    // content say nothing about this one's transforms.
    return other.place.reading == place.reading;
  });
  // If nothing of this content has been written yet, none of its transforms is in force, which is
  // the identity.
  const Matrix2D in_force = written != m_places.rend() ? written->place.after : Matrix2D();
  const bool is_written_again = written != m_places.rend() && written->place.element == place.element;
  // This may grow the vector and so invalidate the iterator, which is why both values above are
  // worked out first. It comes before the early return because the place has to be noted in either
  // case.
  NotePlace(place);
  // The bare transform is right if the one in force is just what the element was read behind. It
  // is also used for an element that is written again, for a transform that was given, and where
  // nothing can be undone because the one in force has no inverse.
  if (is_written_again || mp_wanted->IsTransformGiven() || in_force == place.before ||
      !IsInvertible(in_force))
    return transform;
  // The rightmost matrix applies first, so in_force times this result equals place.before times
  // transform, which is where the element stood in its content.
  const Matrix2D all = in_force.Inverse() * place.before * transform;
  // Rounding could leave almost the identity, which WriteTransform, with its exact comparison,
  // would write as a needless "cm".
  return IsNearlyIdentity(all) ? Matrix2D() : all;
}

void GStateWriter::NotePlace(const ContentPlace& place) {
  const std::size_t level = m_written.Size();
  // Just the places of the current level may be overwritten. One from a lower level has to
  // survive, since a later "Q" makes it valid again, so the same content gets a second entry up
  // here.
  for (auto other = m_places.rbegin(); other != m_places.rend() && other->level == level; ++other) {
    if (other->place.reading == place.reading) {
      other->place = place;
      return;
    }
  }
  m_places.push_back({level, place});
}

void GStateWriter::WriteTransform(const Matrix2D& transform) {
  if (transform != Matrix2D()) m_output.WriteOperator(transform, "cm");
}

// The same for text, whose "Tm" goes with it when it is left out. Without its first string,
//   1 0 0 1 40 90 Tm (First) Tj 0 -25 Td (Second) Tj
// is written as
//   1 0 0 1 40 90 Tm 0 -25 Td (Second) Tj
void GStateWriter::WriteTextMatrix(const Element& element) {
  const Element::Type type = element.GetType();
  // "BT" puts the matrix back to the identity and the line and the pen to the origin, which are
  // the defaults of the record.
  if (type == Element::e_text_begin) m_text = {};
  if (type != Element::e_text && type != Element::e_text_new_line) return;
  const bool has_matrix = element.HasTextMatrix();
  if (has_matrix) m_output.WriteOperator(element.GetTextMatrix(), "Tm");
  if (m_ignores_places) return;

  const ElementBuilderImpl* const read = FindRead(element);
  if (!read) {
    // The matrix of a built element starts a new line at its own origin. Where the pen ends up
    // isn't known, so it is cleared in both cases.
    if (has_matrix) m_text = {element.GetTextMatrix()};
    return m_text.pen.reset();
  }
  const TextPlace place = read->GetTextPlace();
  const bool is_string = type == Element::e_text;
  // A string starts at the pen, but a move to a new line counts from the start of the current
  // line. With an unknown pen the string's own start is assumed, so that alone doesn't cause a
  // "Tm".
  const Point start = is_string ? m_text.pen.value_or(place.start) : m_text.line;
  if (has_matrix || !is_string) m_text.line = place.line;
  if (!has_matrix && (place.matrix != m_text.matrix || place.start != start)) {
    // Moves the matrix to where the element started in its content. A matrix of 1 0 0 1 40 90 and
    // a start of 30 0 give 1 0 0 1 70 90 Tm.
    m_output.WriteOperator(place.matrix * Matrix2D(1, 0, 0, 1, place.start.x, place.start.y), "Tm");
    // A "Tm" also sets the start of the line. For a new line the element's own move follows and
    // leads to place.line, which was recorded above.
    if (is_string) m_text.line = place.start;
  }
  m_text.matrix = place.matrix;
  m_text.pen = place.end;
}

// Decides whether a value is due, given whether it differs from the record. If a form sets its
// line width to the default, the record agrees, yet the "w" is needed, because the caller may have
// left another width.
bool GStateWriter::MustWrite(GState::Attribute attribute, bool differs) const {
  if (!m_inherits_state) return differs;
  // Until the content has written a value, the caller's holds, and that may be anything.
  if (mp_wanted->IsSet(attribute)) return differs || !IsKnown(attribute);
  // A form must not keep for good what it inherited from the caller that it was read through.
  return differs && !m_is_written_in_place;
}

template <class Value>
std::optional<Value> GStateWriter::Take(GState::Attribute attribute, Value (GState::*get)() const,
                                        void (GState::*set)(Value)) {
  GState& written = m_written.Current();
  const Value value = (mp_wanted->*get)();
  // Nothing is recorded when the value isn't due, so that an unwritten attribute of inherited
  // content stays unknown.
  if (!MustWrite(attribute, value != (written.*get)())) return std::nullopt;
  (written.*set)(value);
  return value;
}

template <class Value>
void GStateWriter::WriteNumber(GState::Attribute attribute, Value (GState::*get)() const,
                               void (GState::*set)(Value), const char* keyword) {
  if (const std::optional<Value> value = Take(attribute, get, set))
    m_output.WriteOperator({static_cast<double>(*value)}, keyword);
}

// --- What only a parameter dictionary can set

void GStateWriter::CollectTransparency(SDF::Dict& parameters) {
  if (const auto mode = Take(GState::e_blend_mode, &GState::GetBlendMode, &GState::SetBlendMode))
    parameters.PutName(SDF::e_BM, GetBlendModeName(*mode));
  if (const auto opacity = Take(GState::e_opacity_fill, &GState::GetFillOpacity, &GState::SetFillOpacity))
    parameters.PutNumber(SDF::e_ca, *opacity);
  if (const auto opacity =
          Take(GState::e_opacity_stroke, &GState::GetStrokeOpacity, &GState::SetStrokeOpacity))
    parameters.PutNumber(SDF::e_CA, *opacity);
  if (const auto is_shape = Take(GState::e_alpha_is_shape, &GState::GetAISFlag, &GState::SetAISFlag))
    parameters.PutBool(SDF::e_AIS, *is_shape);
  if (const auto knockout = Take(GState::e_text_knockout, &GState::IsTextKnockout, &GState::SetTextKnockout))
    parameters.PutBool(SDF::e_TK, *knockout);
}

// True when a mask is set, not taken away.
bool GStateWriter::CollectSoftMask(SDF::Dict& parameters) {
  GStateImpl& written = m_written.Current();
  const SoftMask* const mask = mp_wanted->GetSoftMask();
  const SoftMask* const old = written.GetSoftMask();
  // Two masks are the same only if both object and transform agree, as one mask object set under
  // another CTM covers another area. If either is null, they differ unless both are.
  const bool differs = mask && old ? !IsSameObj(mask->GetSDFObj(), old->GetSDFObj()) ||
                                         mp_wanted->GetSoftMaskTransform() != written.GetSoftMaskTransform()
                                   : mask != old;
  if (!MustWrite(GState::e_soft_mask, differs)) return false;
  written.SetSoftMask(mask);
  written.SetSoftMaskTransform(mp_wanted->GetSoftMaskTransform());
  PutOrName(parameters, SDF::e_SMask, mask ? mask->GetSDFObj() : nullptr, SDF::e_None);
  // Taking a mask away needs no position, so the caller then leaves the transform whole.
  return mask != nullptr;
}

void GStateWriter::CollectDeviceControls(SDF::Dict& parameters) {
  // Both are taken before the test. Inside the condition, a changed stroke flag would skip the
  // second call and leave the fill flag unrecorded.
  const auto stroke =
      Take(GState::e_stroke_overprint, &GState::GetStrokeOverprint, &GState::SetStrokeOverprint);
  const auto fill = Take(GState::e_fill_overprint, &GState::GetFillOverprint, &GState::SetFillOverprint);
  // /OP alone would stand for both.
  if (stroke || fill) {
    parameters.PutBool(SDF::e_OP, mp_wanted->GetStrokeOverprint());
    parameters.PutBool(SDF::e_op, mp_wanted->GetFillOverprint());
  }
  if (const auto mode = Take(GState::e_overprint_mode, &GState::GetOverprintMode, &GState::SetOverprintMode))
    parameters.PutNumber(SDF::e_OPM, *mode);
  if (const auto adjust = Take(GState::e_stroke_adjust, &GState::GetStrokeAdjust, &GState::SetStrokeAdjust))
    parameters.PutBool(SDF::e_SA, *adjust);
  if (const auto tolerance =
          Take(GState::e_smoothness, &GState::GetSmoothnessTolerance, &GState::SetSmoothnessTolerance))
    parameters.PutNumber(SDF::e_SM, *tolerance);
  // The condition asks whether the value is due, not whether it is null. A null function that is
  // due goes out as /Default and so replaces an earlier one.
  if (const auto function =
          Take(GState::e_transfer_funct, &GState::GetTransferFunct, &GState::SetTransferFunct))
    PutOrName(parameters, SDF::e_TR2, *function, SDF::e_Default);
  if (const auto function =
          Take(GState::e_black_gen_funct, &GState::GetBlackGenFunct, &GState::SetBlackGenFunct))
    PutOrName(parameters, SDF::e_BG2, *function, SDF::e_Default);
  if (const auto function = Take(GState::e_ucr_funct, &GState::GetUCRFunct, &GState::SetUCRFunct))
    PutOrName(parameters, SDF::e_UCR2, *function, SDF::e_Default);
  if (const auto halftone = Take(GState::e_halftone, &GState::GetHalftone, &GState::SetHalftone))
    PutOrName(parameters, SDF::e_HT, *halftone, SDF::e_Default);
}

// A mask stays where the CTM was when it was set. Returns what is left of the element's transform from there.
Matrix2D GStateWriter::MoveToSoftMaskSpace(const Matrix2D& transform, const Matrix2D& ctm) {
  // The CTM in force is ctm without the element's transform, and this matrix takes it to the
  // mask's. From the identity, with a transform that moves by 10 and a mask set at 4, it moves by
  // 4, and the rest of 6 follows the "gs".
  const Matrix2D to_mask = transform * ctm.Inverse() * mp_wanted->GetSoftMaskTransform();
  // If the mask belongs where the CTM already is, or can't be reached by an invertible matrix,
  // nothing is written here and the whole transform follows the "gs".
  if (!IsInvertible(ctm) || !IsInvertible(to_mask) || IsNearlyIdentity(to_mask)) return transform;
  const Matrix2D rest = to_mask.Inverse() * transform;
  const bool is_all = IsNearlyIdentity(rest);
  // If the mask was set right at the element's CTM, its transform goes out as it was given,
  // without the rounding of the products.
  m_output.WriteOperator(is_all ? transform : to_mask, "cm");
  return is_all ? Matrix2D() : rest;
}

void GStateWriter::WriteExtGState(SDF::Dict& parameters) {
  m_ext_gstate_text.Clear();
  m_ext_gstate_text.WriteOperand(parameters);
  const std::span<const std::uint8_t> text = m_ext_gstate_text.GetData();
  // Dictionaries with the same text share one resource. A new text gets an empty name here, which
  // the next line takes as the sign to add the resource.
  std::string& name = m_ext_gstates[{text.begin(), text.end()}];
  if (name.empty()) name = m_namer.AddResource(SDF::e_ExtGState, "G", parameters).GetName();
  m_output.WriteOperator(SDF::Name(name), "gs");
}

// --- Colours

void GStateWriter::WritePaint(GState::Side side) {
  GStateImpl& written = m_written.Current();
  const ColorSpace& space = mp_wanted->GetColorSpace(side);
  const bool space_differs = space.Get() != written.GetColorSpace(side).Get();
  const ColorSpace::Type type = space.GetType();
  const int count = space.GetComponentNum();
  const double* const color = mp_wanted->GetColor(side).Data();
  // The colours are compared only within one space, because in another the numbers mean something
  // else and their count may differ.
  const bool color_differs =
      space_differs || !std::equal(color, color + count, written.GetColor(side).Data());

  const bool needs_color = MustWrite(GState::ColorAttribute(side), color_differs);
  // Numbers alone would be taken in the space of whoever draws the content.
  const bool is_first_color = needs_color && !IsKnown(GState::ColorSpaceAttribute(side));
  // A first colour counts as a difference of the space too, so that the space is written ahead of
  // the numbers.
  const bool needs_space = MustWrite(GState::ColorSpaceAttribute(side), space_differs || is_first_color);

  // A device operator sets space and colour at once, as in "1 0 0 rg", so no "cs" is written and
  // both are recorded.
  if (const char* const keyword = needs_space ? FindDeviceOperator(side, type) : nullptr) {
    written.SetColorSpace(side, space);
    WriteComponents(side, count);
    return m_output.WriteOperator(keyword);
  }
  if (needs_space) WriteColorSpace(side);
  // Selecting the space drops the pattern that was in force, so a new space makes the pattern due
  // even if it is the same object.
  if (type == ColorSpace::e_pattern) return WritePattern(side, needs_space);
  // "cs" resets the colour to the initial one of its space, so the components follow a new space
  // even if the colour alone wasn't due.
  if (!needs_space && !needs_color) return;
  WriteComponents(side, count);
  m_output.WriteOperator(Choose(side, "SCN", "scn"));
}

void GStateWriter::WriteColorSpace(GState::Side side) {
  const ColorSpace& space = mp_wanted->GetColorSpace(side);
  m_output.WriteOperator(m_namer.GetColorSpaceName(space), Choose(side, "CS", "cs"));
  m_written.Current().SetColorSpace(side, space);
}

void GStateWriter::WritePattern(GState::Side side, bool is_new_space) {
  GStateImpl& written = m_written.Current();
  const PatternColor& pattern = mp_wanted->GetPattern(side);
  const bool is_uncolored = IsUncolored(pattern);
  // An uncoloured pattern always counts as different, since its object doesn't tell in which
  // colour it is painted.
  const bool differs =
      is_new_space || is_uncolored || !IsSameObj(pattern.GetSDFObj(), written.GetPattern(side).GetSDFObj());
  if (!pattern.IsValid() || !MustWrite(GState::ColorAttribute(side), differs)) return;
  const SDF::Name name = m_namer.GetResourceName(SDF::e_Pattern, "PT", *pattern.GetSDFObj());
  // The components of the paint come before the pattern's name, and their count is that of the
  // colour, not of the pattern.
  if (is_uncolored) WriteComponents(side, CountColorComponents(mp_wanted->GetColorSpace(side)));
  m_output.WriteOperator(name, Choose(side, "SCN", "scn"));
  written.SetPattern(side, pattern);
}

void GStateWriter::WriteComponents(GState::Side side, int count) {
  const ColorPt& color = mp_wanted->GetColor(side);
  m_output.WriteOperands({color.Data(), static_cast<std::size_t>(count)});
  m_written.Current().SetColor(side, color);
}

// --- Lines and text

void GStateWriter::WriteLineStyle() {
  WriteNumber(GState::e_flatness, &GState::GetFlatness, &GState::SetFlatness, "i");
  WriteNumber(GState::e_line_cap, &GState::GetLineCap, &GState::SetLineCap, "J");
  WriteNumber(GState::e_line_join, &GState::GetLineJoin, &GState::SetLineJoin, "j");
  WriteNumber(GState::e_line_width, &GState::GetLineWidth, &GState::SetLineWidth, "w");
  WriteNumber(GState::e_miter_limit, &GState::GetMiterLimit, &GState::SetMiterLimit, "M");

  GStateImpl& written = m_written.Current();
  const std::span<const double> dashes = mp_wanted->GetDashes(), old = written.GetDashes();
  const double phase = mp_wanted->GetPhase();
  // This form of the comparison also takes the lengths into account, so 3 differs from 3 1, and
  // two solid lines with no dashes agree.
  const bool differs =
      phase != written.GetPhase() || !std::equal(dashes.begin(), dashes.end(), old.begin(), old.end());
  if (!MustWrite(GState::e_dash_pattern, differs)) return;
  // The brackets go straight to the writer because the dashes are a single array operand. Dashes 3
  // 1 with phase 0 make [3 1] 0 d.
  m_output.GetWriter().WriteUChar('[');
  m_output.WriteOperands(dashes);
  m_output.GetWriter().WriteString("] ");
  m_output.WriteOperator({phase}, "d");
  written.SetDashPattern(dashes, phase);
}

void GStateWriter::WriteTextState() {
  WriteNumber(GState::e_char_spacing, &GState::GetCharSpacing, &GState::SetCharSpacing, "Tc");
  WriteNumber(GState::e_word_spacing, &GState::GetWordSpacing, &GState::SetWordSpacing, "Tw");
  WriteNumber(GState::e_horizontal_scale, &GState::GetHorizontalScale, &GState::SetHorizontalScale, "Tz");
  WriteNumber(GState::e_leading, &GState::GetLeading, &GState::SetLeading, "TL");

  GStateImpl& written = m_written.Current();
  const Font& font = mp_wanted->GetFont();
  const double size = mp_wanted->GetFontSize();
  // An element without a font leaves the written one in force. "Tf" takes font and size together,
  // so a change of the size alone writes both.
  if (font &&
      MustWrite(GState::e_font, font.Get() != written.GetFont().Get() || size != written.GetFontSize())) {
    m_output.WriteOperand(m_namer.GetResourceName(SDF::e_Font, "F", *font.GetSDFObj(), font));
    m_output.WriteOperator({size}, "Tf");
    written.SetFont(font, size);
  }

  WriteNumber(GState::e_text_render_mode, &GState::GetTextRenderMode, &GState::SetTextRenderMode, "Tr");
  WriteNumber(GState::e_text_rise, &GState::GetTextRise, &GState::SetTextRise, "Ts");
}

}  // namespace flx::PDF
