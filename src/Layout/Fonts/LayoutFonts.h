#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "FontSupport/TextShaper.h"

namespace flx::Layout {
class LayoutFontImpl;
class LayoutFontsImpl;
class RunInfo;
class SimpleFlowDocument;
class SimpleTextStyle;
struct LineMetrics;

// Glyphs in layout units, where y grows downwards, from the start of the text on the baseline. Superscripts
// and subscripts are in their place already.
struct ShapedText {
  // The next glyphs, which share a face: another one wherever the font lacks a character. A content handler
  // gets the style and the face before the glyphs of each piece.
  struct Piece {
    FT::FreeTypeFace* face = nullptr;
    std::size_t glyph_count = 0;
  };

  std::span<const ShapedGlyph> glyphs;
  std::span<const Piece> pieces;
  // With the spacing after the last glyph. More exact than the sum of the advances, which are rounded.
  std::int32_t width = 0;
};

// The font of a text style, at its size and with its features.
class LayoutFont {
public:
  explicit LayoutFont(std::unique_ptr<LayoutFontImpl> impl);
  ~LayoutFont();

  // The one that the style asks for. Never null.
  FT::FreeTypeFace* GetFace() const;
  // For `SimpleTextStyle::GetLineHeight`.
  const LineMetrics& GetLineMetrics() const;
  // The text is UTF-8, and no longer than some lines: it is shaped as a whole. Known words cost next to
  // nothing. The answer holds until any font of the same LayoutFonts shapes the next text.
  ShapedText ShapeText(std::string_view text);

private:
  std::unique_ptr<LayoutFontImpl> mp_impl;
};

// All fonts of one pagination, for its thread alone: those that the document brings, then the installed ones,
// then the standard fonts of the kit, so that there always is one.
class LayoutFonts {
public:
  // Both outlive the fonts, and either may be null. The run hears which fonts were found.
  explicit LayoutFonts(const SimpleFlowDocument* document = nullptr, RunInfo* run_info = nullptr);
  LayoutFonts(const LayoutFonts&) = delete;
  LayoutFonts& operator=(const LayoutFonts&) = delete;
  // Faces end here, so whatever recorded them must have been replayed.
  ~LayoutFonts();

  // Never null, and valid as long as the fonts are. Quick for a style that was seen before, also as a copy.
  LayoutFont* GetFont(const SimpleTextStyle& style);

private:
  std::unique_ptr<LayoutFontsImpl> mp_impl;
};

// The width and height, in 64ths of a point, at which a face shows text of the style: superscripts,
// subscripts and small capitals are smaller than the style says.
std::pair<std::uint32_t, std::uint32_t> ActualPointSize(const SimpleTextStyle& style,
                                                        const FT::FreeTypeFace& face);

}  // namespace flx::Layout
