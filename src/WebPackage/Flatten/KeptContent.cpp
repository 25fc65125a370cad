/*
 * Walks over a page again and writes its text to the filter, visibly or as an invisible copy,
 * depending on each element's flag and the settings. WriteLevel and WriteForm call each other to
 * descend into forms, and WriteTextCopy puts out what they find. Flags are looked up by number, so
 * this walk has to count elements just as the one that set them did.
 */
#include "WebPackage/Flatten/KeptContent.h"

#include "PDF/Content/Element.h"
#include "PDF/Pages/Page.h"
#include "WebPackage/Flatten/FlattenPageReader.h"

namespace flx::PDF {

void KeptContentWriter::Write(const Page& page, OCG::Context* context) {
  m_numbers.Restart();
  m_budget.Restart(page.GetSDFObj());
  m_reader.Begin(page, context);
  WriteLevel();
  m_reader.End();
}

void KeptContentWriter::WriteLevel() {
  while (Element* const element = m_reader.Next()) {
    m_budget.CountElement();
    // Counted before the test for visibility, since hidden elements have numbers too.
    const int number = m_numbers.Count(*element);
    if (!element->IsOCVisible()) continue;
    if (element->GetType() == Element::e_form) WriteForm(*element);
    // Text without a number stands in a transparency group, which is drawn as a whole, so it
    // counts as drawn.
    if (element->GetType() == Element::e_text)
      WriteText(*element,
                number == ElementNumbers::s_none ? std::int8_t{FlattenFlag::e_drawn} : m_flags[number]);
  }
}

void KeptContentWriter::WriteForm(const Element& form) {
  const bool is_group = IsTransparencyGroupForm(form);
  // Text in a group can only become an invisible copy. If none are wanted, there is nothing to
  // read, and skipping the group doesn't disturb the numbers, as its content has none.
  if (is_group && !m_settings.copies_drawn_text) return;
  m_budget.CountStream(form.GetXObject());
  if (is_group) {
    m_reader.GroupFormBegin();
  } else {
    m_reader.FormBegin();
  }
  // This is right for groups as well: Count hasn't noted them as forms with numbers, so the new
  // level has none.
  m_numbers.Enter(true);
  WriteLevel();
  m_numbers.Leave();
  m_reader.End();
}

void KeptContentWriter::WriteText(Element& text, std::int8_t flag) {
  if (text.GetTextBytes().empty() || !text.GetGState()->GetFont()) return;
  if (flag > 0) return WriteTextCopy(text, true);
  const bool is_copied =
      m_settings.copies_type3_text || text.GetGState()->GetFont().GetType() != Font::e_Type3;
  if (m_settings.copies_drawn_text && is_copied && flag != FlattenFlag::e_outside_viewport)
    WriteTextCopy(text, false);
}

void KeptContentWriter::WriteTextCopy(Element& text, bool is_visible) {
  const CharIterator first = text.GetCharIterator();
  if (!first.HasNext()) return;
  const CharData start = *first;
  // The matrix stands before the text object.
  text.GetGState()->ResetTransform();
  OpenTextObject(text);
  m_output.Take(text);
  ShadowElement& run = m_output.MakeRun(start);
  GState& state = *run.GetGState();
  if (!is_visible) {
    state.SetTextRenderMode(GState::e_invisible_text);
    for (const GState::Side side : {GState::e_fill, GState::e_stroke}) {
      // The colour of invisible text doesn't matter, and a plain one frees the run from the
      // patterns and colour spaces of the original.
      state.SetColorSpace(side, ColorSpace::CreateDeviceRGB());
      state.SetColor(side, ColorPt());
    }
  }
  PrepareGState(state);
  m_output.Write(run);
}

void KeptContentWriter::OpenTextObject(Element& text) {
  // Runs in a row with the same matrix share one text object: matrices A, A, B open two. Before
  // the first run m_ctm is empty, and there is nothing to close.
  if (m_ctm == text.GetCTM()) return;
  if (m_ctm) CloseTextObject(text);
  m_ctm = text.GetCTM();
  // The group around the text object confines its matrix, so that the next one doesn't build on
  // it.
  TakeMark(text, Element::e_group_begin, {});
  TakeMark(text, Element::e_text_begin, *m_ctm);
}

void KeptContentWriter::CloseTextObject(Element& text) {
  TakeMark(text, Element::e_text_end, {});
  TakeMark(text, Element::e_group_end, {});
}

void KeptContentWriter::TakeMark(Element& source, Element::Type type, const Common::Matrix2D& transform) {
  m_mark.Attach(source);
  m_mark.SetType(type);
  m_mark.GetGState()->SetTransform(transform);
  m_output.Take(m_mark);
}

// The picture shows all effects already.
void KeptContentWriter::PrepareGState(GState& state) const {
  state.SetSoftMask(nullptr);
  state.SetBlendMode(GState::e_bl_normal);
  state.SetFillOverprint(false);
  state.SetStrokeOverprint(false);
  state.SetOverprintMode(0);
  state.SetStrokeAdjust(false);
  ConvertColor(state, GState::e_fill);
  ConvertColor(state, GState::e_stroke);
}

void KeptContentWriter::ConvertColor(GState& state, GState::Side side) const {
  const ColorSpace space = state.GetColorSpace(side);
  // Patterns have no single colour to convert and stay as they are. Device RGB can stay too,
  // unless the page mixes its colours as CMYK.
  const ColorSpace::Type type = space.GetType();
  if (type == ColorSpace::e_pattern || (type == ColorSpace::e_device_rgb && !m_settings.blends_in_cmyk))
    return;
  ColorPt color;
  // Here even an RGB colour makes the detour through CMYK, so that it is subject to the same
  // limits as colours mixed from inks.
  if (m_settings.blends_in_cmyk) {
    ColorPt inks;
    space.Convert2CMYK(state.GetColor(side), inks);
    ColorSpace::CreateDeviceCMYK().Convert2RGB(inks, color);
  } else {
    space.Convert2RGB(state.GetColor(side), color);
  }
  state.SetColorSpace(side, ColorSpace::CreateDeviceRGB());
  state.SetColor(side, color);
}

}  // namespace flx::PDF
