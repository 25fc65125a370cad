#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/Font.h"

namespace flx::xps {
class Glyphs;
class Package;
class XPSFont;
}  // namespace flx::xps

namespace flx::XPSImport {
class Level;

// A face of a font part. Its codes are glyph indices.
struct ImportedFont {
  // In thousandths of the em, as viewers will take it from the PDF font.
  double GetWidth(std::uint16_t glyph);

  SDF::Obj* dict = nullptr;
  PDF::Font font;
  const xps::XPSFont* measures = nullptr;
  std::vector<float> widths;
};

struct PlacedGlyph {
  std::uint16_t glyph;
  // The origin.
  Common::Point point;
};

// A run whose glyphs have their places.
struct GlyphRun {
  ImportedFont* font = nullptr;
  double em_size = 0;
  bool is_sideways = false;
  bool is_italic = false;
  bool is_bold = false;
  std::vector<PlacedGlyph> glyphs;
  PDF::Rect box;
};

class GlyphConversion {
public:
  explicit GlyphConversion(SDF::SDFDoc& doc) : m_doc(doc) {}

  // Also remembers which text the glyphs stand for. Throws when the font can't be read.
  GlyphRun Place(const xps::Glyphs& glyphs, xps::Package& package);
  // A whole text object. Colours and the rendering mode must be set.
  static void Write(const GlyphRun& run, Level& level);
  // Into the fonts' /ToUnicode.
  void WriteTexts();

private:
  // By glyph. Empty for a glyph without a text of its own.
  using Texts = std::map<std::uint16_t, std::u16string>;
  struct FontTexts {
    // A font that was there before has texts for other pages.
    bool keeps_all = false;
    bool is_changed = false;
    Texts texts;
  };

  static void WriteStrings(const GlyphRun& run, Level& level);
  ImportedFont& GetFont(const std::string& font_uri, xps::Package& package);
  void CollectGlyphs(const xps::Glyphs& glyphs, const ImportedFont& font);
  void WriteFontTexts(SDF::Obj& font_dict, FontTexts& texts);

  // A glyph with the number of its entry in the Indices.
  struct SourceGlyph {
    std::uint16_t glyph;
    std::size_t entry;
  };

  SDF::SDFDoc& m_doc;
  // Null for fonts that can't be read.
  std::map<std::string, std::unique_ptr<ImportedFont>> m_fonts;
  // Parts with equal bytes share a font.
  std::map<SDF::Obj*, FontTexts> m_texts;
  std::vector<SourceGlyph> m_source_glyphs;
};

}  // namespace flx::XPSImport
