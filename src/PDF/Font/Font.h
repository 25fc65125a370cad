#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>

#include "PDF/Font/GlyphOutline.h"
#include "SDF/SharedResource.h"

namespace flx {
class UString;
}
namespace flx::Filters {
class Filter;
class FilterWriter;
}  // namespace flx::Filters
namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class FontCharCodeIterator;
class FontImpl;
class Rect;

// A handle on the font of a font dictionary, shared by all who use that dictionary. Copy it freely; an empty
// one throws "Bad font". Threads may use one font at once. Making a handle from a dictionary takes a lock
// that the whole process shares, so keep it rather than make it again for each glyph.
//
// A code is what a string holds for a glyph: one byte for a simple font, what `MapToCID` reads for a Type 0
// font. Widths and other measures are in thousandths of the font size, but in glyph space for a Type 3 font.
class Font : public SDF::SharedResourcePtr {
public:
  enum Type : int { e_Type1, e_TrueType, e_MMType1, e_Type3, e_Type0, e_CIDType0, e_CIDType2 };
  enum StandardType1Font : int {
    e_times_roman,
    e_times_bold,
    e_times_italic,
    e_times_bold_italic,
    e_helvetica,
    e_helvetica_bold,
    e_helvetica_oblique,
    e_helvetica_bold_oblique,
    e_courier,
    e_courier_bold,
    e_courier_oblique,
    e_courier_bold_oblique,
    e_symbol,
    e_zapf_dingbats,
    e_null
  };
  // What the codes of a new Type 0 font are: UTF-16 units, or the glyph indices of its program.
  enum Encoding : int { e_IdentityH, e_Indices };
  // What `GetCmapInfo` reports.
  enum CmapFlags : std::uint32_t {
    e_windows_unicode_cmap = 1,
    e_windows_symbol_cmap = 2,
    e_mac_roman_cmap = 4
  };

  Font() = default;
  // Empty when there is no dictionary. Flaws in it are passed over, unless the document is checked for PDF/A.
  explicit Font(SDF::Obj* font_dict);

  // --- New fonts in a document, whose exclusive lock the caller holds

  static Font CreateStandardType1Font(SDF::SDFDoc& doc, StandardType1Font type, bool embed = false);

  // Until the next save, asking again for the same program gives the same font, whatever the flags. The save,
  // or an import of the document's pages into another, cuts a font with `subset` down to the codes that were
  // written with it: make the font anew for further text. Fonts that aren't TrueType are always cut down.
  //
  // One byte for each character: in the program's own encoding, and for TrueType mostly in WinAnsiEncoding.
  static Font CreateType1Font(SDF::SDFDoc& doc, const UString& path, bool embed = true);
  static Font CreateTrueTypeFont(SDF::SDFDoc& doc, const UString& path, bool embed = true,
                                 bool subset = true);
  static Font CreateTrueTypeFont(SDF::SDFDoc& doc, Filters::Filter& input, bool embed = true,
                                 bool subset = true);
  static Font CreateTrueTypeFont(SDF::SDFDoc& doc, std::span<const std::uint8_t> bytes, bool embed = true,
                                 bool subset = true);
  // Two bytes for each character, the high one first.
  static Font CreateCIDTrueTypeFont(SDF::SDFDoc& doc, const UString& path, bool embed = true,
                                    bool subset = true, Encoding encoding = e_IdentityH,
                                    std::uint32_t collection_index = 0);
  // With `e_Indices` and embedded: as a subset from bytes, whole from a filter.
  static Font CreateCIDTrueTypeFont(SDF::SDFDoc& doc, std::span<const std::uint8_t> bytes);
  static Font CreateCIDTrueTypeFont(SDF::SDFDoc& doc, Filters::Filter& input,
                                    std::uint32_t collection_index = 0);
  // With `e_IdentityH`, for any text: each character comes from the installed font that has it and is most
  // like the one named. The save embeds the glyphs that were used.
  static Font CreateFromName(SDF::SDFDoc& doc, const char* name, const UString* sample_text = nullptr);
  static Font CreateFromFont(SDF::SDFDoc& doc, const Font& model, const UString* sample_text = nullptr);

  // --- What the font is

  // These two are null for an empty handle.
  FontImpl* GetImpl() const;
  SDF::Obj* GetSDFObj() const;
  // A key for caches: no other font of the process ever has this number. Never 0.
  std::uint64_t GetSerial() const;
  Type GetType() const;
  // Whether each code is one byte.
  bool IsSimple() const;
  // Null when there is none.
  SDF::Obj* GetDescriptor() const;
  // Reads the descriptor again after a change. Nobody else may be using the font.
  void ReadFontDescriptor();
  // Names last as long as the font.
  const char* GetName() const;
  const char* GetFamilyName() const;
  StandardType1Font GetStandardType1FontType() const;
  bool IsFixedWidth() const;
  bool IsSerif() const;
  bool IsSymbolic() const;
  bool IsItalic() const;
  bool IsAllCap() const;
  bool IsForceBold() const;
  // Whether the name starts with the tag of a subset.
  bool IsSubsetted() const;

  // --- Measures

  double GetWidth(std::uint32_t code) const;
  double GetMaxWidth() const;
  double GetMissingWidth() const;
  // Those of the embedded program, if there is one.
  double GetAscent() const;
  double GetDescent() const;
  const Rect& GetBBox() const;

  // --- Text

  // Stores at most `capacity` UTF-16 units. False when the text of the code isn't known; one unit, mostly for
  // private use, then stands in.
  bool MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                    bool use_to_unicode = true) const;
  // The glyph name of each code of a simple font; null where there is none.
  const std::array<const char*, 256>& GetEncoding() const;

  // --- Outlines. Type 3 fonts have glyph streams instead.

  std::uint16_t GetUnitsPerEm() const;
  // From the embedded program or, without a usable one, from a substitute. False when there is no such glyph.
  // Outlines are made anew for each call.
  bool GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                    const Common::Matrix2D* transform = nullptr, bool code_is_glyph_index = false,
                    std::uint32_t* out_glyph_index = nullptr) const;
  // From the embedded program only. An unknown name gives false, and the outline of glyph 0.
  bool GetGlyphPath(const char* glyph_name, GlyphOutline& outline, bool conics_to_cubics,
                    const Common::Matrix2D* transform = nullptr) const;
  // Whether the glyph draws anything.
  bool IsVisible(std::uint32_t code) const;

  // --- Type 3 fonts

  // Null when the code has no glyph.
  SDF::Obj* GetType3GlyphStream(std::uint32_t code) const;
  // The identity for other fonts.
  Common::Matrix2D GetType3FontMatrix() const;

  // --- Type 0 fonts

  bool IsHorizontalMode() const;
  void SetHMode(bool horizontal);
  // The displacement in vertical writing, and where the glyph's origin for it lies.
  double GetVerticalAdvance(std::uint32_t code, double& origin_x, double& origin_y) const;
  Font GetDescendant() const;
  // Reads the code that the bytes start with, and returns its length. That may exceed `size` when the string
  // ends inside a code.
  int MapToCID(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& cid) const;
  std::uint32_t MapToCID(std::uint32_t code) const;

  // --- The embedded program

  // Turns false once the program was tried and can't be read.
  bool IsEmbedded() const;
  // Its stream, or null. That of a Type 0 font is the descendant's to give.
  SDF::Obj* GetEmbeddedFont() const;
  // The size that the stream claims for the decoded program.
  std::uint32_t GetEmbeddedFontBufSize() const;
  bool IsCFF() const;
  // The codes of the program's character map, which aren't those of the PDF font.
  FontCharCodeIterator CharCodeBegin() const;
  FontCharCodeIterator CharCodeEnd() const;
  // A Type 0 font takes a CID here.
  bool GetGlyphIndex(std::uint32_t code, std::uint32_t& glyph_index) const;
  // These two don't open the program, and answer -1 and zeros until something else has. The width is in the
  // program's own units.
  double GetBuiltInWidth(std::uint32_t code) const;
  void GetCmapInfo(std::uint32_t& count, std::uint32_t& flags) const;
  // -1 without a program.
  double GetGIDHorzAdvance(std::uint32_t glyph_index) const;
  double GetGIDVertAdvance(std::uint32_t glyph_index) const;
  double GetGIDDescender(std::uint32_t glyph_index) const;
  // Writes a /CIDToGIDMap for CIDs that are UTF-16 units, and flushes. All zeros without a program.
  void WriteFontEncodingSimple(Filters::FilterWriter& writer) const;

  // --- The substitute for a missing program

  // Writes its descriptor into the document, and returns that.
  SDF::Obj* InitSubstFontDescriptor();
  double GetSubstGlyphWidth(std::uint32_t code) const;

  // For callers who make several calls that others of their kind must not come between.
  std::recursive_mutex& GetFontMutex() const;

private:
  explicit Font(std::unique_ptr<FontImpl> impl);
};

// A position in the character map of a font's embedded program. It keeps the font alive.
class FontCharCodeIterator {
public:
  // The end.
  FontCharCodeIterator() = default;

  std::uint32_t operator*() const { return m_code; }
  FontCharCodeIterator& operator++();
  bool operator==(const FontCharCodeIterator& other) const { return m_code == other.m_code; }

private:
  friend class Font;
  static constexpr std::uint32_t s_end = 0xFFFFFFFF;

  FontCharCodeIterator(Font font, std::optional<std::uint32_t> code)
      : m_font(std::move(font)), m_code(code.value_or(s_end)) {}

  Font m_font;
  std::uint32_t m_code = s_end;
};

}  // namespace flx::PDF
