/*
 * Grows a Type 0 font in a document while text is being written, and finishes it at the save. The
 * constructor registers a font with empty streams; AddGlyph collects outlines, widths and texts in
 * memory, and Update writes them into the font. Until Update runs, the document doesn't have the
 * latest glyphs. CompleteGrowingFont works on the dictionary alone, which it knows by a mark, and
 * swaps the plain streams for packed ones.
 */
#include "PDF/Font/Creation/GrowingFont.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include <freetype/freetype.h>

#include "Filters/FilterReader.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/FontSource.h"
#include "PDF/Font/FontUtil.h"
#include "PDF/Font/GlyphOutline.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"
#include "SDF/Write/SaveEdits.h"

namespace flx::PDF::Fnt {

using SDF::Obj;

namespace {

constexpr const char* s_mark = "__flxGrowing";

// A face that can't be scaled may report 0, and the result is used as a divisor.
double GetUnitsPerEm(FT_Face face) { return std::max<int>(face->units_per_EM, 1); }

std::span<const std::uint8_t> GetBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

bool IsRadical(char16_t unit) { return unit >= 0x2E80 && unit <= 0x2FDF; }

// Characters share a glyph with others that few texts have: spaces and hyphens that don't break, ligatures,
// radicals.
bool IsSimpler(std::u16string_view text, std::u16string_view other) {
  if (text.empty() || other.empty()) return !text.empty();
  // Radicals come before the common ideographs in Unicode, so the comparison below would prefer
  // U+2F00 to U+4E00. For other characters it gives the right order: U+0020 beats U+00A0, and f
  // with i beats U+FB01.
  if (IsRadical(text[0]) != IsRadical(other[0])) return IsRadical(other[0]);
  return text < other;
}

// Each subset in a document has a tag of its own.
std::string MakeSubsetTag(std::uint32_t number) {
  std::string tag = "AAAAAA+";
  // The number is written in base 26 from the right: 27 gives AAAABB+. Tags repeat only after 26
  // to the sixth, about 309 million.
  for (int i = 5; i >= 0; --i, number /= 26) tag[i] = static_cast<char>('A' + number % 26);
  return tag;
}

Obj& GetDescendant(Obj& font_dict) { return *font_dict.FindObj(SDF::e_DescendantFonts)->GetAt(0); }
Obj* FindProgram(Obj& font_dict) {
  return SDF::FindStream(SDF::FindDict(&GetDescendant(font_dict), SDF::e_FontDescriptor), SDF::e_FontFile3);
}

// The streams wait for more, and so aren't compressed yet.
Obj* CreateFont(SDF::SDFDoc& doc, FT_Face face) {
  // The tag comes from the object number, so the dictionary must exist before its name does.
  // PutIdentityEncoding copies the name and therefore has to come later.
  Obj* const font = CreateFontDict(doc, SDF::e_Type0, "");
  const std::string name = MakeSubsetTag(font->GetObjNum()) + ChooseFontName(face);
  font->PutName(SDF::e_BaseFont, name);
  font->PutBool(s_mark, true);
  font->Put(SDF::e_ToUnicode, doc.CreateIndirectStream({}));
  Obj* const descriptor = doc.CreateIndirectDict();
  PutFaceMetrics(face, *descriptor);
  descriptor->PutName(SDF::e_FontName, name);
  Obj* const program = doc.CreateIndirectStream({});
  program->PutName(SDF::e_Subtype, "CIDFontType0C");
  descriptor->Put(SDF::e_FontFile3, program);
  PutIdentityEncoding(*font, SDF::e_CIDFontType0).Put(SDF::e_FontDescriptor, descriptor);
  return font;
}

}  // namespace

GrowingFont::GrowingFont(SDF::SDFDoc& doc, FT_Face face)
    : m_doc(doc),
      mp_face(face),
      mp_font_dict(CreateFont(doc, face)),
      m_name(mp_font_dict->FindObj(SDF::e_BaseFont)->GetName()),
      m_program(1000 / GetUnitsPerEm(face)) {
  doc.PutPrivateFont(m_name.c_str(), mp_font_dict);
  // Glyph 0 is what CFF shows for missing glyphs, and a program has to have it. It gets no entry
  // in m_glyphs here, and the font still counts as up to date.
  AddOutline(0, 0, {});
}

void GrowingFont::AddGlyph(std::uint16_t glyph, double width, std::u16string_view text,
                           std::span<const Syllable::Part> parts) {
  const auto [entry, is_new] = m_glyphs.try_emplace(glyph);
  // The outline goes in at the first call. Later calls for the glyph can only change its text and
  // the width in /W.
  if (is_new) AddOutline(glyph, width, parts);
  if (!is_new && !IsSimpler(text, entry->second.text)) return;
  entry->second = {width, std::u16string(text)};
  m_is_up_to_date = false;
}

void GrowingFont::AddOutline(std::uint16_t glyph, double width, std::span<const Syllable::Part> parts) {
  GlyphOutline outline;
  try {
    const bool is_drawn = parts.empty() ? LoadGlyphOutline(mp_face, glyph, true, 0, outline, true)
                                        : LoadSyllableOutline(mp_face, parts, outline);
    if (!is_drawn) outline.Clear();
  } catch (const FT::FreeTypeException&) {
    // A glyph that can't be loaded stays blank but keeps its width, so the text around it doesn't
    // move.
    outline.Clear();
  }
  m_program.AddGlyph(glyph, width * GetUnitsPerEm(mp_face) / 1000, outline);
}

void GrowingFont::Update() {
  if (m_is_up_to_date) return;
  TextsByCode texts;
  Obj& descendant = GetDescendant(*mp_font_dict);
  Obj* const widths = descendant.PutArray(SDF::e_W);
  for (auto entry = m_glyphs.begin(); entry != m_glyphs.end();) {
    // One list for glyphs that follow each other.
    widths->PushBackNumber(entry->first);
    Obj* const list = widths->PushBackArray();
    std::uint16_t next = entry->first;
    // Glyphs 3, 4 and 7 with widths 500, 600 and 250 give [3 [500 600] 7 [250]]. After 65535 next
    // wraps to 0, but by then the map has ended.
    for (; entry != m_glyphs.end() && entry->first == next; ++entry, ++next) {
      const auto& [index, glyph] = *entry;
      list->PushBackNumber(glyph.width);
      if (!glyph.text.empty()) texts.emplace_hint(texts.end(), CharCode{index, 2}, glyph.text);
    }
  }
  mp_font_dict->FindObj(SDF::e_ToUnicode)->SetStreamData(GetBytes(FormatToUnicodeCMap(texts)), nullptr);
  FindProgram(*mp_font_dict)->SetStreamData(m_program.Write(m_name, m_name), nullptr);
  SDF::SharedResourceRegistry& fonts = m_doc.GetImpl().GetSharedResources();
  fonts.Forget(*descendant.GetDirect());
  fonts.Forget(*mp_font_dict->GetDirect());
  m_is_up_to_date = true;
}

bool GrowingFont::CanGrow() const { return m_doc.GetPrivateFont(m_name.c_str()) != nullptr; }

bool CompleteGrowingFont(Obj& font_dict, SDF::SaveEdits& edits) {
  if (!font_dict.FindObj(s_mark)) return false;
  edits.Erase(font_dict, s_mark);
  for (Obj* const stream : {SDF::FindStream(&font_dict, SDF::e_ToUnicode), FindProgram(font_dict)}) {
    std::vector<std::uint8_t> bytes;
    Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(bytes);
    Obj* const compressed = CreateFlateStream(*font_dict.GetDoc(), bytes);
    // Without its subtype, readers couldn't tell that the program is a bare CFF font for CIDs. The
    // /ToUnicode stream was made without one.
    if (const Obj* const subtype = stream->FindObj(SDF::e_Subtype))
      compressed->PutClone(SDF::e_Subtype, subtype);
    edits.Replace(static_cast<SDF::Indirect&>(*stream), static_cast<SDF::Indirect&>(*compressed));
  }
  return true;
}

}  // namespace flx::PDF::Fnt
