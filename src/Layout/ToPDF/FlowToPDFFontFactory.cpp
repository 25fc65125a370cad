/*
 * Turns the faces of a layout into fonts of the document, and glyphs into the codes that show
 * them. GetFaceFont looks a face up by its program and makes a font only the first time. A box
 * font is replaced by a font that is found by name and scaled to similar proportions; any other
 * face is embedded, with glyph indices as codes. Encode appends codes and tells the font what it
 * must hold, so UpdateFonts has to follow the last glyphs to complete the fonts. The factory owns
 * the fonts until Reset.
 */
#include "Layout/ToPDF/FlowToPDFFontFactory.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>

#include <freetype/freetype.h>
#include <freetype/ftadvanc.h>

#include "Common/Numbers.h"
#include "Common/Text/StringSlice.h"
#include "Common/Text/Uni.h"
#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontFinders.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeFace.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/CodeMap.h"
#include "PDF/Content/Write/UsedCodeRecorder.h"
#include "PDF/Font/Creation/GrowingFont.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using FontSupport::FontRequest;
using FT::FreeTypeFace;

namespace {

// Its codes are glyph indices.
class EmbeddedFaceFont final : public FlowFont {
public:
  // The table starts with an entry for each glyph of the face. Encode falls back on glyph 0, hence
  // at least one entry, and codes of two bytes can't tell more than 0x10000 glyphs apart.
  EmbeddedFaceFont(SDF::SDFDoc& doc, FreeTypeFace& face)
      : m_face(face),
        m_font(doc, face.Get()),
        m_glyphs(std::clamp<FT_Long>(face.Get()->num_glyphs, 1, 0x10000)) {}

  Font GetFont() override {
    if (!m_handle) m_handle = m_font.GetFont();
    return m_handle;
  }
  double Encode(std::span<const ShapedGlyph> glyph, std::string& codes, std::uint32_t& failed_count) override;
  void Update() override { m_font.Update(); }
  bool IsUsable() const override { return m_font.CanGrow(); }

private:
  struct Glyph {
    double width = 0;
    // What the font was last told about it.
    char32_t character = 0;
    // Stays 0 until the first Describe. A glyph comes with at least one record, so its first use
    // differs from this and gets it described.
    std::size_t character_count = 0;
  };

  void Describe(std::uint16_t index, std::span<const ShapedGlyph> glyph);

  FreeTypeFace& m_face;
  Fnt::GrowingFont m_font;
  Font m_handle;
  std::vector<Glyph> m_glyphs;
};

// Expects at least one record. The first gives the index, and the others only add characters to
// the same glyph.
double EmbeddedFaceFont::Encode(std::span<const ShapedGlyph> glyph, std::string& codes,
                                std::uint32_t& failed_count) {
  std::uint32_t index = glyph[0].glyph_index;
  // Syllables may have indices behind the face's own glyphs. With 500 glyphs and a syllable at 510
  // the table grows to 511 entries; an index without a syllable becomes 0.
  if (index >= m_glyphs.size()) {
    index = m_face.FindSyllable(index) ? index : 0;
    m_glyphs.resize(std::max<std::size_t>(m_glyphs.size(), index + 1));
  }
  // Counts once, however many characters the glyph stands for. Its code is written all the same.
  if (index == 0) ++failed_count;
  // Taken only after the table has grown, which may move the entries. Describe changes the entry
  // in place, so the width answered below is the new one.
  const Glyph& known = m_glyphs[index];
  // A cheap test for a change of text: only the first character and the number of characters are
  // compared. A glyph that serves two characters in turn is described again at each change.
  if (known.character_count != glyph.size() || known.character != glyph[0].code_point)
    Describe(static_cast<std::uint16_t>(index), glyph);
  // The high byte comes first: index 0x0123 becomes the bytes 0x01 and 0x23.
  codes += static_cast<char>(index >> 8);
  codes += static_cast<char>(index);
  return known.width;
}

void EmbeddedFaceFont::Describe(std::uint16_t index, std::span<const ShapedGlyph> glyph) {
  // A syllable brings its own advance; FreeType is asked only about other glyphs, and answers in
  // unscaled font units.
  const Syllable* const syllable = m_face.FindSyllable(index);
  FT_Fixed advance = syllable ? syllable->advance : 0;
  if (!syllable) FT_Get_Advance(m_face.Get(), index, FT_LOAD_NO_SCALE, &advance);
  // The 1000 keeps a face without a size from dividing by zero. An advance of 1139 at 2048 units
  // per em becomes 55615 hundredths after rounding, so a width of 556.15.
  const double units_per_em = m_face.Get()->units_per_EM > 0 ? m_face.Get()->units_per_EM : 1000;
  // Two decimals are enough for a line of text.
  m_glyphs[index] = {std::round(static_cast<double>(advance) * 100000 / units_per_em) / 100,
                     glyph[0].code_point, glyph.size()};
  // Stays empty for glyph 0, since a single text can't be right for all the characters that end up
  // there.
  std::u16string text;
  for (const ShapedGlyph& character : glyph) {
    // Glyph 0 stands for all that the font lacks.
    if (index == 0 || character.code_point == 0) continue;
    // Some of these decide which form a syllable has.
    if (!syllable && IsIgnorable(character.code_point)) continue;
    // A character beyond U+FFFF takes two units, the others one.
    char16_t units[2];
    text.append(units, Uni::CodePoint_to_UTF16Nat(character.code_point, units, std::size(units)));
  }
  m_font.AddGlyph(
      index, m_glyphs[index].width, text,
      syllable ? std::span<const Syllable::Part>(syllable->parts) : std::span<const Syllable::Part>());
}

// One byte for each character.
class SimpleFaceFont final : public FlowFont {
public:
  // The code map must fit the encoding of the font, or the bytes would show other characters.
  explicit SimpleFaceFont(Font font)
      : m_font(std::move(font)),
        m_code_map(Layout::CodeMap::Get(m_font.GetStandardType1FontType() == Font::e_symbol
                                            ? Layout::CodeMap::e_symbol
                                            : Layout::CodeMap::e_1252)) {}

  Font GetFont() override { return m_font; }
  // Goes by characters and ignores the glyph index, which belongs to the replaced face. A ligature
  // with records for "f" and "i" therefore gives two codes, and its width is the sum of both.
  double Encode(std::span<const ShapedGlyph> glyph, std::string& codes,
                std::uint32_t& failed_count) override {
    double width = 0;
    // The string may already hold codes of earlier glyphs; only those from here on are recorded
    // below.
    const std::size_t start = codes.size();
    for (const ShapedGlyph& character : glyph) {
      if (character.code_point == 0) continue;
      const std::optional<std::uint8_t> code = m_code_map.FindByte(character.code_point);
      // Counts each character, unlike the embedded font, and adds neither a code nor a width for
      // it.
      if (!code) ++failed_count;
      if (!code) continue;
      codes += static_cast<char>(*code);
      width += m_font.GetWidth(*code);
    }
    m_used_codes.Record(m_font,
                        {reinterpret_cast<const std::uint8_t*>(codes.data()) + start, codes.size() - start});
    return width;
  }
  void Update() override {}
  bool IsUsable() const override { return static_cast<bool>(m_font); }
  void SetScale(double x, double y) {
    m_scale_x = x;
    m_scale_y = y;
  }

private:
  const Font m_font;
  const Layout::CodeMap& m_code_map;
  UsedCodeRecorder m_used_codes;
};

// --- Fonts in place of those that only measure text

enum StandardFamily {
  e_times = Font::e_times_roman,
  e_helvetica = Font::e_helvetica,
  e_courier = Font::e_courier
};

// Relies on the four styles of a family following each other as regular, bold, italic and bold
// italic: Courier with both styles is e_courier + 3.
Font::StandardType1Font AddStyle(StandardFamily family, const FontRequest& request) {
  return static_cast<Font::StandardType1Font>(family + (request.HasStyle(FontRequest::e_bold) ? 1 : 0) +
                                              (request.HasStyle(FontRequest::e_italic) ? 2 : 0));
}

bool Equals(std::string_view family, std::initializer_list<std::string_view> names) {
  return std::any_of(names.begin(), names.end(),
                     [&](std::string_view name) { return StringSlice::EqualsNoCase(family, name); });
}

// Only names that mean these very fonts. Arial isn't among them, so font providers are asked about
// it first. Symbol has no styles.
Font::StandardType1Font FindExactBase14(const FontRequest& request) {
  const std::string_view family = request.GetRequestName();
  if (Equals(family, {"Times", "Times-Roman", "Times New Roman"})) return AddStyle(e_times, request);
  if (Equals(family, {"Helvetica"})) return AddStyle(e_helvetica, request);
  if (Equals(family, {"Courier", "Courier New"})) return AddStyle(e_courier, request);
  return Equals(family, {"Symbol"}) ? Font::e_symbol : Font::e_null;
}

// The last resort, which accepts a font that merely looks related. A family of neither class that
// has no exact match gives e_null.
Font::StandardType1Font FindBase14ByClass(const FontRequest& request) {
  const std::string_view family = request.GetRequestName();
  if (FontSupport::IsSerifFamily(family)) return AddStyle(e_times, request);
  if (FontSupport::IsSansFamily(family)) return AddStyle(e_helvetica, request);
  return FindExactBase14(request);
}

// Letters that occur twice in the sample, such as "A" and "S", weigh double.
double GetAverageWidth(const Font& font) {
  constexpr std::string_view sample = "AEOURSMWXAGSaouierstlnLabczy";
  double sum = 0;
  for (const char character : sample) sum += font.GetWidth(static_cast<std::uint8_t>(character));
  return sum / static_cast<double>(sample.size());
}

std::optional<double> FindCapHeight(const Font& font) {
  const SDF::Obj* const descriptor = font.GetDescriptor();
  return SDF::AsNumber(descriptor ? descriptor->FindObj("CapHeight") : nullptr);
}

// 1 when the two can't be compared.
double GetRatio(double replaced, double replacement) {
  // A replaced width of 600 and a replacement of 500 give 1.2. A replacement of 0 gives infinity
  // or no number, and so 1.
  const double ratio = replaced / replacement;
  return std::isfinite(ratio) && ratio > 0 ? ratio : 1;
}

// Not embedded, and with a descriptor that says that its codes are letters.
Font CreateMeasuringFont(SDF::SDFDoc& doc, const FreeTypeFace& face) {
  constexpr int nonsymbolic_flag = 32;
  Font font = Font::CreateTrueTypeFont(doc, face.GetBytes(), false, false);
  if (SDF::Obj* const descriptor = font.GetDescriptor()) {
    // A missing entry counts as 0. The other flags are kept: 4 becomes 36.
    const int flags = Common::Round(SDF::AsNumber(descriptor->FindObj(SDF::e_Flags)).value_or(0));
    descriptor->PutNumber(SDF::e_Flags, flags | nonsymbolic_flag);
    // Makes the font take in the flags that were just changed.
    font.ReadFontDescriptor();
  }
  return font;
}

}  // namespace

// One unusable font is enough for false; without fonts the answer is true.
bool FlowToPDFFontFactory::AreUsable() const {
  return std::all_of(m_fonts.begin(), m_fonts.end(),
                     [](const auto& entry) { return entry.second->IsUsable(); });
}

// The answer stays valid until Reset, as the map holds pointers and adding fonts doesn't move
// them.
FlowFont& FlowToPDFFontFactory::GetFaceFont(FreeTypeFace& face) {
  const std::tuple key(static_cast<const void*>(face.GetBytes().data()), face.GetBytes().size(),
                       face.GetFaceIndex());
  if (const auto known = m_fonts.find(key); known != m_fonts.end()) return *known->second;
  auto font = face.IsBoxFont() ? CreateBoxFaceFont(face) : std::make_unique<EmbeddedFaceFont>(m_doc, face);
  return *m_fonts.emplace(key, std::move(font)).first->second;
}

void FlowToPDFFontFactory::UpdateFonts() {
  for (const auto& [key, font] : m_fonts) font->Update();
}

std::unique_ptr<FlowFont> FlowToPDFFontFactory::CreateBoxFaceFont(FreeTypeFace& face) {
  const Font replaced = CreateMeasuringFont(m_doc, face);
  const Font replacement = FindEmbeddedFont(FontRequest(face.GetPostScriptName()));
  // Without a replacement the measuring font itself is used, not embedded and at its own size.
  auto font = std::make_unique<SimpleFaceFont>(replacement ? replacement : replaced);
  if (!replacement) return font;
  const std::optional<double> replaced_height = FindCapHeight(replaced), height = FindCapHeight(replacement);
  const bool have_heights = replaced_height && height;
  // Cap heights count only if both fonts state them; otherwise ascents are compared with ascents,
  // never one kind with the other. Mean widths of 550 and 500 draw the glyphs 1.1 times as wide.
  font->SetScale(GetRatio(GetAverageWidth(replaced), GetAverageWidth(replacement)),
                 have_heights ? GetRatio(*replaced_height, *height)
                              : GetRatio(replaced.GetAscent(), replacement.GetAscent()));
  return font;
}

// The order matters: an exact standard font, then what the providers have, and only then a
// standard font of the same class. Empty when all three fail.
Font FlowToPDFFontFactory::FindEmbeddedFont(const FontRequest& request) {
  const auto create = [&](Font::StandardType1Font type) {
    return type == Font::e_null ? Font() : Font::CreateStandardType1Font(m_doc, type, true);
  };
  if (Font font = create(FindExactBase14(request))) return font;
  if (Font font = FindWithProviders(request)) return font;
  return create(FindBase14ByClass(request));
}

// Asks the providers in the order they were added. The first face wins, even under another name,
// which the run is then told.
Font FlowToPDFFontFactory::FindWithProviders(const FontRequest& request) {
  constexpr std::uint32_t size = 64000, resolution = 300;
  for (FontSupport::iFontProvider* const provider : m_font_providers) {
    const FreeTypeFace* const face = provider->FindFont(request, size, resolution);
    if (!face) continue;
    const FontRequest found(face->GetPostScriptName());
    if (mp_run_info && !(found == request)) {
      mp_run_info->GetSink().AddMessage(
          "Embedded " + found.GetStyledName() + " in place of " + request.GetStyledName(), 0, 290,
          "FlowToPDFFontFactory", Layout::eInfo);
    }
    return Font::CreateTrueTypeFont(m_doc, face->GetBytes());
  }
  return {};
}

}  // namespace flx::PDF
