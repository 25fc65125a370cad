#include "PDF/Edit/Redact/DrawnObjects.h"

#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Pages/Page.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

bool RepeatsText(const Obj* properties) {
  return properties && properties->GetDoc() &&
         (properties->FindObj(SDF::e_ActualText) || properties->FindObj(SDF::e_Alt) ||
          properties->FindObj(SDF::e_E));
}

}  // namespace

Obj* GetIdentity(Obj* obj) {
  Obj* const reference = obj ? SDF::GetReference(obj) : nullptr;
  return reference ? reference : obj;
}

const PatternColor* FindPaintedPattern(const Element& element, GState::Side side) {
  const bool is_image = element.GetType() == Element::e_image || element.GetType() == Element::e_inline_image;
  const bool paints = side == GState::e_stroke ? element.IsStroked()
                                               : element.IsFilled() || (is_image && element.IsImageMask());
  const GState& state = *element.GetGState();
  const PatternColor& pattern = state.GetPattern(side);
  return paints && pattern.IsValid() && state.GetColorSpace(side).GetType() == ColorSpace::e_pattern
             ? &pattern
             : nullptr;
}

void DrawnObjects::Add(Obj* obj) {
  if (obj) m_objects.insert(GetIdentity(obj));
}

template <class Begin>
void DrawnObjects::Enter(IElementReader& reader, Obj* content, Begin begin) {
  auto& entered = content->FindObj(SDF::e_Resources) ? m_entered : m_entered_on_page;
  if (!entered.insert(GetIdentity(content)).second) return;
  try {
    begin();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // What can't be opened draws nothing.
    return;
  }
  while (const Element* const element = NextSkippingErrors(reader)) AddElement(reader, *element);
  reader.End();
}

void DrawnObjects::AddPage(const Page& page) {
  StartPage();
  ElementReader reader;
  Enter(reader, page.GetSDFObj(), [&] { reader.Begin(page); });
}

void DrawnObjects::AddAppearance(Obj& stream, const Obj& page) {
  Add(&stream);
  ElementReader reader;
  Enter(reader, &stream, [&] { reader.Begin(&stream, FindResources(page)); });
}

void DrawnObjects::AddElement(IElementReader& reader, const Element& element) {
  const GState& state = *element.GetGState();
  switch (element.GetType()) {
    case Element::e_marked_content_begin:
    case Element::e_marked_content_point:
      if (RepeatsText(element.GetMCPropertyDict())) Add(element.GetMCPropertyDict());
      return;
    case Element::e_form:
      Enter(reader, element.GetXObject(), [&] { reader.FormBegin(); });
      break;
    case Element::e_image:
      AddImageParts(*element.GetXObject());
      break;
    case Element::e_text:
      if (state.GetFont().GetType() == Font::e_Type3) AddGlyphs(reader, element);
      break;
    case Element::e_path:
    case Element::e_inline_image:
    case Element::e_shading:
      break;
    default:
      return;
  }
  Add(element.GetXObject());
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    if (FindPaintedPattern(element, side)) AddPattern(reader, state, side);
  }
  if (const SoftMask* const mask = state.GetSoftMask()) {
    Add(mask->GetGroupForm());
    Enter(reader, mask->GetGroupForm(), [&] { reader.SoftMaskBegin(); });
  }
}

void DrawnObjects::AddImageParts(const Obj& image) {
  Add(SDF::FindStream(&image, SDF::e_SMask));
  Add(SDF::FindStream(&image, SDF::e_Mask));
  const Obj* const alternates = SDF::FindArray(&image, SDF::e_Alternates);
  for (std::size_t i = 0; alternates && i < alternates->Size(); ++i)
    Add(SDF::FindStream(alternates->GetAt(i), SDF::e_Image));
}

void DrawnObjects::AddPattern(IElementReader& reader, const GState& state, GState::Side side) {
  const PatternColor& pattern = state.GetPattern(side);
  Add(pattern.GetSDFObj());
  if (pattern.IsTiling())
    return Enter(reader, pattern.GetSDFObj(), [&] { reader.PatternBegin(&state, side == GState::e_fill); });
  // A direct one lives and dies with its pattern.
  Obj* const shading = pattern.GetSDFObj()->FindObj(SDF::e_Shading);
  if (shading && shading->IsIndirect()) Add(shading);
}

void DrawnObjects::AddGlyphs(IElementReader& reader, const Element& text) {
  for (CharIterator character = text.GetCharIterator(); character.HasNext(); ++character) {
    if (Obj* const procedure = text.GetGState()->GetFont().GetType3GlyphStream(character->char_code))
      Enter(reader, procedure, [&] { reader.Type3FontBegin(&*character); });
  }
}

}  // namespace flx::PDF
