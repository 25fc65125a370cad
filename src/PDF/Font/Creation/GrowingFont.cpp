#include "PDF/Font/Creation/GrowingFont.h"

#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/FontSource.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

using SDF::Obj;

namespace {

bool IsRadical(char16_t unit) { return unit >= 0x2E80 && unit <= 0x2FDF; }

// Characters share a glyph with others that few texts have: spaces and hyphens that don't break, ligatures,
// radicals.
bool IsSimpler(std::u16string_view text, std::u16string_view other) {
  if (text.empty() || other.empty()) return !text.empty();
  if (IsRadical(text[0]) != IsRadical(other[0])) return IsRadical(other[0]);
  return text < other;
}

// A font of the same program can share its copy, which may be large.
Obj* CreateFont(SDF::SDFDoc& doc, const FontSource& source, const Obj* similar_font) {
  Obj* const font = CreateFontDict(doc, SDF::e_Type0, source.GetName());
  Obj& descendant = PutIdentityEncoding(*font, SDF::e_CIDFontType2);
  descendant.PutName(SDF::e_CIDToGIDMap, "Identity");
  const std::string text = FormatToUnicodeCMap({});
  font->Put(SDF::e_ToUnicode,
            doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}));
  Obj* descriptor = similar_font
                        ? SDF::FindDict(Font(const_cast<Obj*>(similar_font)).GetDescendant().GetSDFObj(),
                                        SDF::e_FontDescriptor)
                        : nullptr;
  if (descriptor) {
    font->PutArray(SDF::e_private_Subst);
  } else {
    descriptor = source.CreateDescriptor(doc);
    source.EmbedAsTrueType(*font, *descriptor, true);
  }
  descendant.Put(SDF::e_FontDescriptor, descriptor);
  return font;
}

}  // namespace

GrowingFont::GrowingFont(SDF::SDFDoc& doc, std::span<const std::uint8_t> program, std::uint32_t face_index)
    : m_doc(doc) {
  const FontSource source(program, face_index);
  const std::string key = source.GetKey() + "_growing";
  // Each writer lists its own glyphs.
  m_key = key;
  for (int i = 1; doc.GetPrivateFont(m_key.c_str()); ++i) m_key = key + std::to_string(i);
  mp_font_dict = CreateFont(doc, source, doc.GetPrivateFont(key.c_str()));
  doc.PutPrivateFont(m_key.c_str(), mp_font_dict);
}

void GrowingFont::AddGlyph(std::uint16_t glyph, double width, std::u16string_view text) {
  const auto [entry, is_new] = m_glyphs.try_emplace(glyph);
  if (!is_new && !IsSimpler(text, entry->second.text)) return;
  entry->second = {width, std::u16string(text)};
  m_is_up_to_date = false;
}

void GrowingFont::Update() {
  if (m_is_up_to_date) return;
  TextsByCode texts;
  Obj* const used_codes = mp_font_dict->PutArray(SDF::e_private_Subst);
  Obj* const widths = mp_font_dict->FindObj(SDF::e_DescendantFonts)->GetAt(0)->PutArray(SDF::e_W);
  for (const auto& [index, glyph] : m_glyphs) {
    // The code's length, and its bytes from the top of 32 bits.
    used_codes->PushBackNumber(static_cast<double>((std::uint64_t{2} << 32) + (std::uint64_t{index} << 16)));
    widths->PushBackNumber(index);
    widths->PushBackArray()->PushBackNumber(glyph.width);
    if (!glyph.text.empty()) texts.emplace_hint(texts.end(), CharCode{index, 2}, glyph.text);
  }
  const std::string text = FormatToUnicodeCMap(texts);
  mp_font_dict->FindObj(SDF::e_ToUnicode)
      ->SetStreamData({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, nullptr);
  SDF::SharedResourceRegistry& fonts = m_doc.GetImpl().GetSharedResources();
  fonts.Forget(*mp_font_dict->FindObj(SDF::e_DescendantFonts)->GetAt(0)->GetDirect());
  fonts.Forget(*mp_font_dict->GetDirect());
  m_is_up_to_date = true;
}

bool GrowingFont::CanGrow() const { return m_doc.GetPrivateFont(m_key.c_str()) == mp_font_dict; }

}  // namespace flx::PDF::Fnt
