/*
 * Works out the text style and the font that a field's content is written with. A field's /DA
 * string is run through an element builder, whose graphics state is then the default appearance.
 * FieldStyles keeps these states and the fonts made for them, so that fields with equal settings
 * share one. The references it hands out point into its maps and last as long as it does.
 */
#include "PDF/Forms/FieldStyles.h"

#include "Common/Text/Uni.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/DAParser.h"
#include "PDF/Forms/FieldFont.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

// The state belongs to the builder that the field keeps, so later calls return the same pointer
// without parsing again.
GState* Field::GetDefaultAppearance() {
  if (mp_default_appearance) return &mp_default_appearance->GetImpl().GetState();
  const Obj* const da = acroforms::FindDefaultAppearance(*this);
  mp_default_appearance = std::make_shared<ElementBuilder>();
  ElementBuilderImpl& builder = mp_default_appearance->GetImpl();
  DAParser parser;
  if (da)
    parser.ParseLeniently(builder, *da, acroforms::FindInForm(*this, SDF::e_DR),
                          FindInheritedAttribute(SDF::e_DR));
  GState& state = builder.GetState();
  // The size holds also when the resources lack the font.
  if (!state.GetFont()) state.SetFont(Font(), parser.GetFontSize());
  return &state;
}

namespace acroforms {

const Obj* FindDefaultAppearance(const Field& field) {
  // An entry of the field that is no string doesn't hide that of the form.
  for (const Obj* const da : {field.FindInheritedAttribute(SDF::e_DA), FindInForm(field, SDF::e_DA)}) {
    if (da && da->IsString()) return da;
  }
  return nullptr;
}

// Defined here because destroying the font maps needs the complete FieldFont, which the header
// only declares.
FieldStyles::FieldStyles() = default;
FieldStyles::~FieldStyles() = default;

const GState& FieldStyles::GetDefaultAppearance(const Field& field) {
  const Obj* const da = FindDefaultAppearance(field);
  // Strings are compared by their bytes but resources by address, so equal dictionaries at two
  // places get two entries.
  const std::pair key(da ? std::string(da->GetBuffer(), da->GetBuffer() + da->Size()) : "",
                      field.FindInheritedAttribute(SDF::e_DR));
  return *m_appearances.try_emplace(key, field.GetSDFObj()).first->second.GetDefaultAppearance();
}

FieldFont& FieldStyles::ChooseFont(SDF::SDFDoc& doc, const Font& preferred, const UString& text) {
  const std::uint64_t serial = preferred ? preferred.GetSerial() : 0;
  if (preferred && preferred.IsEmbedded() && (preferred.IsSimple() || preferred.IsHorizontalMode())) {
    // If creating the font throws, the entry stays null and the next call tries again.
    std::unique_ptr<FieldFont>& font = m_embedded_fonts[serial];
    if (!font) font = std::make_unique<FieldFont>(preferred, FieldFont::e_embedded);
    if (font->CanShow(text.Units())) return *font;
  }
  // Reached also when an embedded font lacks a character of this text. The text that comes first
  // for a font and character set creates the substitute, and later texts of that set reuse it.
  std::unique_ptr<FieldFont>& font = m_substitutes[{serial, Uni::DetectCharSet(text.Units()).char_set}];
  if (!font) {
    font = std::make_unique<FieldFont>(preferred ? Font::CreateFromFont(doc, preferred, &text)
                                                 : Font::CreateFromName(doc, "Arial Unicode MS", &text),
                                       FieldFont::e_substitute);
  }
  return *font;
}

}  // namespace acroforms
}  // namespace flx::PDF
