/*
 * Reads the font tables into a map by styled name and loads a font's data only when a style first
 * asks for it. Loaded fonts go to the flow document, and the replacing of symbols looks there:
 * where the font is found, the text keeps its codes, otherwise they turn into Unicode characters.
 * EnsureFontRegistered therefore needs to run for a style before ReplaceSymbols does.
 */
#include "OOXML/Flow/DocumentFonts.h"

#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "Common/Text/Uni.h"
#include "FontSupport/FontRequest.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Schema/Schema.h"
#include "PDF/Font/Encoding/Encodings.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/Substitutes/SymbolFamily.h"
#include "ZIP/OPC.h"

namespace flx::OOXML {
namespace {

std::string GetStyledName(std::string_view face, bool is_bold, bool is_italic) {
  return FontSupport::FontStyleKey{std::string(face), is_bold, is_italic}.GetStyledName();
}

// Both runs of marks are answered first: 211 is one past 210 and 227 one past 226, so each gives
// ©. Other codes go through their glyph name, and one without a name or a known character becomes
// a bullet.
char32_t SymbolToUnicode(std::uint8_t code) {
  // The names of these glyphs tell of serifs, and lead to codes that other fonts lack.
  constexpr std::u32string_view marks = U"®©™";
  constexpr std::uint8_t with_serifs = 210, without_serifs = 226;
  for (const std::uint8_t first : {with_serifs, without_serifs})
    if (code >= first && code < first + marks.size()) return marks[code - first];
  const char* const name = PDF::Fnt::GetEncodingTable(PDF::Fnt::e_symbol_encoding)[code];
  const std::u16string_view text = name ? PDF::Fnt::GlyphNameToUnicode(name) : std::u16string_view();
  return text.empty() ? U'•' : text.front();
}

// Of the fonts that are mostly ornaments, documents need arrows, bullets, numbers, and the boxes and ticks of
// forms. 0 for all others.
char32_t OrnamentToUnicode(std::string_view face, std::uint8_t code) {
  // The characters stand for consecutive codes from the first one on: in "Wingdings 2", 0x52 is
  // three past 0x4F and gives ☑. A code in a gap between rows falls through to 0.
  struct Row {
    std::uint8_t first;
    std::u32string_view characters;
  };
  constexpr Row wingdings_2[] = {
      {0x4F, U"✗✓☒☑☒☒"}, {0x69, U"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿"}, {0x97, U"●●○○"}, {0xA0, U"▪■■☐"}, {0xAE, U"◆"}};
  constexpr Row wingdings_3[] = {
      {0x21, U"←→↑↓↖↗↙↘"}, {0x70, U"▲▼△▽◀▶◁▷◣◢◤◥◀▶▲"}, {0xC5, U"←→↑↓"}, {0xD1, U"←→↑↓↖↗↙↘←→↑↓↖↗↙↘⇦⇨⇧⇩"}};
  constexpr Row webdings[] = {{0x33, U"◀▶▲▼"}, {0x3C, U"■●"}, {0x59, U"♥"}, {0x61, U"✓"}, {0x63, U"☐"},
                              {0x67, U"■"},    {0x6E, U"●"},  {0x72, U"✗"}, {0xC5, U"✆"}, {0xF1, U"✈"}};
  std::span<const Row> rows;
  if (face == "Wingdings 2") rows = wingdings_2;
  if (face == "Wingdings 3") rows = wingdings_3;
  if (face == "Webdings") rows = webdings;
  for (const Row& row : rows)
    if (code >= row.first && code < row.first + row.characters.size())
      return row.characters[code - row.first];
  return 0;
}

}  // namespace

DocumentFonts::DocumentFonts(ConversionContext& context) : m_context(context) {
  // The order counts, since merging keeps the entries that are already there.
  ReadFontTable(context.GetPackage());
  if (DocxFile* const more_fonts = context.GetResourcePackage()) ReadFontTable(*more_fonts);
}

void DocumentFonts::ReadFontTable(DocxFile& package) {
  const FontTableParserRoot* const font_table = package.GetFontTable();
  const CT::FontsList* const fonts = font_table ? font_table->GetRootElement()->Child_fonts() : nullptr;
  if (!fonts) return;
  std::map<std::string, EmbeddedFont, std::less<>> found;
  for (const ParserBranch* const child : fonts->Children()) {
    const CT::Font& font = *As<CT::Font>(child);
    // A later entry with the same styled name replaces an earlier one of this table.
    const auto add = [&](const CT::FontRel* reference, bool is_bold, bool is_italic) {
      if (reference) found[GetStyledName(font.name, is_bold, is_italic)] = {&package, font_table, reference};
    };
    add(font.Child_embedRegular(), false, false);
    add(font.Child_embedBold(), true, false);
    add(font.Child_embedItalic(), false, true);
    add(font.Child_embedBoldItalic(), true, true);
  }
  // The document's own fonts come before further ones.
  m_fonts.merge(found);
}

void DocumentFonts::EnsureFontRegistered(const Layout::SimpleTextStyle& style) {
  if (m_fonts.empty()) return;
  const auto found = m_fonts.find(GetStyledName(style.GetFontFace(), style.GetBold(), style.GetItalic()));
  if (found == m_fonts.end() || !found->second.mp_reference) return;
  // The reference is taken out before the reading is tried, so a font that can't be read or
  // decoded isn't tried again.
  const CT::FontRel& reference = *std::exchange(found->second.mp_reference, nullptr);
  std::shared_ptr<std::vector<std::uint8_t>> font =
      found->second.mp_package->ReadRelatedPart(*found->second.mp_font_table, reference.id);
  if (font && opc::DeobfuscateFont(*font, reference.fontKey))
    m_context.GetFlowDocument().AddEmbeddedFont(found->first, std::move(font));
}

DocumentFonts::Codes DocumentFonts::FindCodes(std::string_view face) {
  const auto found = m_codes.find(face);
  if (found != m_codes.end()) return found->second;
  Codes codes = Codes::e_letters;
  const PDF::Fnt::SymbolFamily family = PDF::Fnt::FindSymbolFamily(face);
  if (family == PDF::Fnt::SymbolFamily::e_symbol) {
    codes = Codes::e_symbol;
  } else if (family == PDF::Fnt::SymbolFamily::e_wingdings) {
    codes = Codes::e_wingdings;
  } else if (face.starts_with("Wingdings ") || face == "Webdings") {
    // These faces have codes of their own, and the tables of OrnamentToUnicode hold only a part of
    // them.
    codes = Codes::e_unknown_symbols;
  }
  return m_codes.emplace(face, codes).first->second;
}

bool DocumentFonts::ReplaceSymbols(const Layout::SimpleTextStyle& style, std::string& text) {
  constexpr char32_t first_symbol = 0xF020, last_symbol = 0xF0FF;
  const std::string_view face = style.GetFontFace();
  const Codes codes = FindCodes(face);
  // The first byte of all symbol codes.
  if (codes == Codes::e_letters && text.find('\xEF') == std::string::npos) return false;
  const Layout::SimpleFlowDocument& document = m_context.GetFlowDocument();
  // A font under the bare face name is enough for a bold or italic style too, as the codes in the
  // text are then meant for it.
  if (document.FindEmbeddedFont(GetStyledName(face, style.GetBold(), style.GetItalic())) ||
      document.FindEmbeddedFont(face)) {
    return false;
  }

  std::string replaced;
  bool is_changed = false;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view before = rest;
    const std::optional<char32_t> character = Uni::TakeUTF8(rest);
    // Text that can't be decoded stays whole, because the result is only moved into it at the end.
    if (!character) return false;
    const bool is_symbol = *character >= first_symbol && *character <= last_symbol;
    // In a font of letters only 0xF020 to 0xF0FF are symbols. In a symbol font plain codes from
    // 0x21 to 0xFF are too, while spaces and characters beyond keep their bytes.
    if (!is_symbol && (codes == Codes::e_letters || *character <= ' ' || *character > 0xFF)) {
      replaced += before.substr(0, before.size() - rest.size());
      continue;
    }
    is_changed = true;
    // The low byte is the font's code: 0xF0B7 and 0xB7 both give 0xB7.
    const auto code = static_cast<std::uint8_t>(*character & 0xFF);
    switch (codes) {
      case Codes::e_symbol:
        Uni::AppendUTF8(SymbolToUnicode(code), replaced);
        break;
      case Codes::e_wingdings:
        Uni::AppendUTF8(PDF::Fnt::WingdingsToUnicode(code), replaced);
        break;
      // Symbols in a font of letters land here too; they match no table and become dots with a
      // warning.
      default: {
        const char32_t ornament = OrnamentToUnicode(face, code);
        if (ornament == 0) m_context.Warn("Symbols that only their own font has are shown as dots");
        Uni::AppendUTF8(ornament == 0 ? U'•' : ornament, replaced);
      }
    }
  }
  if (is_changed) text = std::move(replaced);
  return is_changed;
}

}  // namespace flx::OOXML
