#pragma once
#include <map>
#include <string>
#include <string_view>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class SimpleTextStyle;
}

namespace flx::OOXML {
class ConversionContext;
class DocxFile;
class ParserRoot;

// The fonts that come with the document, or with the package of further fonts. `GetState` of the context
// gives them.
class DocumentFonts {
public:
  explicit DocumentFonts(ConversionContext& context);

  // Gives the style's font to the flow document, if a package has it in this style.
  void EnsureFontRegistered(const Layout::SimpleTextStyle& style);
  // A font for symbols that no package has gives way to characters that other fonts have too. False when the
  // text stays as it is.
  bool ReplaceSymbols(const Layout::SimpleTextStyle& style, std::string& text);

private:
  // What the codes of a font mean.
  enum class Codes { e_letters, e_symbol, e_wingdings, e_unknown_symbols };
  struct EmbeddedFont {
    DocxFile* mp_package;
    const ParserRoot* mp_font_table;
    const CT::FontRel* mp_reference;
  };

  void ReadFontTable(DocxFile& package);
  Codes FindCodes(std::string_view face);

  ConversionContext& m_context;
  // By styled names. Those that are registered have no reference any more.
  std::map<std::string, EmbeddedFont, std::less<>> m_fonts;
  std::map<std::string, Codes, std::less<>> m_codes;
};

}  // namespace flx::OOXML
