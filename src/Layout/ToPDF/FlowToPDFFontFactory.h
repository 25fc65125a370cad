#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "FontSupport/TextShaper.h"
#include "PDF/Font/Font.h"

namespace flx::FontSupport {
class FontRequest;
class iFontProvider;
}  // namespace flx::FontSupport
namespace flx::Layout {
class RunInfo;
}

namespace flx::PDF {

// The document's font for one face of the layout.
class FlowFont {
public:
  virtual ~FlowFont() = default;
  virtual Font GetFont() = 0;
  // Appends the codes that show a glyph and answers its width in thousandths of the font size. A glyph comes
  // with the records of the further characters that it shows. Counts the characters that can't be shown.
  virtual double Encode(std::span<const ShapedGlyph> glyph, std::string& codes,
                        std::uint32_t& failed_count) = 0;
  // Completes the document's font for the codes so far.
  virtual void Update() = 0;
  // False once the document was saved.
  virtual bool IsUsable() const = 0;
  // How much larger its glyphs must be drawn than the layout says.
  double GetScaleX() const { return m_scale_x; }
  double GetScaleY() const { return m_scale_y; }

protected:
  double m_scale_x = 1, m_scale_y = 1;
};

// Chooses and makes the fonts of one writer, each when its first glyph is written.
class FlowToPDFFontFactory {
public:
  FlowToPDFFontFactory(SDF::SDFDoc& doc, Layout::RunInfo* run_info) : m_doc(doc), mp_run_info(run_info) {}

  void AddFontProvider(FontSupport::iFontProvider& provider) { m_font_providers.push_back(&provider); }
  // Forgets all fonts.
  void Reset() { m_fonts.clear(); }
  // False once the document was saved, which completes all fonts. They must then be made anew.
  bool AreUsable() const;
  // An embedded font for the face or, if the face only measures text, for the best there is in its place.
  FlowFont& GetFaceFont(FT::FreeTypeFace& face);
  void UpdateFonts();

private:
  Font FindEmbeddedFont(const FontSupport::FontRequest& request);
  Font FindWithProviders(const FontSupport::FontRequest& request);
  std::unique_ptr<FlowFont> CreateBoxFaceFont(FT::FreeTypeFace& face);

  SDF::SDFDoc& m_doc;
  Layout::RunInfo* mp_run_info;
  std::vector<FontSupport::iFontProvider*> m_font_providers;
  // By the address and the length of the program, and the face's number in it. Names can be missing or
  // shared.
  std::map<std::tuple<const void*, std::size_t, std::uint32_t>, std::unique_ptr<FlowFont>> m_fonts;
};

}  // namespace flx::PDF
