#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "Common/Lazy.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/Encoding/Encodings.h"
#include "PDF/Font/Font.h"
#include "SDF/PDFAErrors.h"

namespace flx::PDF {
namespace Fnt {
class CMap;
class FontProgram;
class FontSubst;
}  // namespace Fnt

// What all kinds of font share: the descriptor, the embedded program and its substitute. `Font` describes the
// operations that it forwards.
//
// Constructors run under the resource mutex and read little. Programs, CMaps and tables come at first use,
// and are read without a lock from then on.
class FontImpl : public SDF::SharedResource {
public:
  enum DescriptorFlag : std::uint32_t {
    e_fixed_pitch = 1,
    e_serif = 2,
    e_symbolic = 4,
    e_nonsymbolic = 0x20,
    e_italic = 0x40,
    e_all_cap = 0x10000,
    e_force_bold = 0x40000
  };

  static std::unique_ptr<FontImpl> Create(SDF::Obj* font_dict);
  static std::unique_ptr<FontImpl> Create(SDF::SDFDoc& doc, Font::StandardType1Font type, bool embed);
  static Font::Type GetTypeFromSubtype(const SDF::Obj* font_dict);
  ~FontImpl() override;

  SDF::Obj* GetSDFObj() const override { return mp_font_dict; }
  std::uint64_t GetSerial() const { return m_serial; }
  std::recursive_mutex& GetFontMutex() const { return m_font_mutex; }
  virtual Font::Type GetType() const = 0;
  virtual bool IsSimple() const { return false; }
  SDF::Obj* GetDescriptor() const { return GetGlyphSource().mp_font_descriptor; }
  virtual void ReadFontDescriptor();
  virtual const char* GetName() const;
  const char* GetFamilyName() const;
  virtual const char* GetDescriptorFontName() const;
  virtual Font::StandardType1Font GetStandardType1FontType() const { return Font::e_null; }
  bool IsFixedWidth() const { return HasFlag(e_fixed_pitch); }
  bool IsSerif() const { return HasFlag(e_serif); }
  bool IsSymbolic() const { return HasFlag(e_symbolic) && !HasFlag(e_nonsymbolic); }
  bool IsItalic() const { return HasFlag(e_italic); }
  bool IsAllCap() const { return HasFlag(e_all_cap); }
  bool IsForceBold() const { return HasFlag(e_force_bold); }
  bool IsSubsetted() const;

  virtual double GetWidth(std::uint32_t code) const = 0;
  virtual double GetMaxWidth() const = 0;
  virtual double GetMissingWidth() const { return m_missing_width; }
  double GetAscent() const;
  double GetDescent() const;
  const Rect& GetBBox() const { return GetGlyphSource().m_bbox; }

  virtual bool MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                            bool use_to_unicode) const = 0;
  // The first code whose glyph name stands for the character.
  virtual bool MapFromUnicode(char16_t /*character*/, std::uint32_t& /*code*/) const { return false; }
  virtual const Fnt::GlyphNameTable& GetEncoding() const = 0;

  virtual std::uint16_t GetUnitsPerEm() const;
  // These two leave transforming to the caller. The first takes an empty outline.
  virtual bool GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                            bool code_is_glyph_index, std::uint32_t* out_glyph_index) const;
  // `advance` gets the glyph's, in the units of the outline.
  bool GetGlyphPath(const char* glyph_name, GlyphOutline& outline, bool conics_to_cubics,
                    double* advance = nullptr) const;
  bool IsVisible(std::uint32_t code) const;

  virtual SDF::Obj* GetType3GlyphStream(std::uint32_t /*code*/) const { return nullptr; }
  virtual Common::Matrix2D GetType3FontMatrix() const { return {}; }

  virtual bool IsHorizontalMode() const = 0;
  virtual void SetHMode(bool /*horizontal*/) {}
  virtual double GetVerticalAdvance(std::uint32_t code, double& origin_x, double& origin_y) const;
  virtual Font GetDescendant() const;
  virtual int MapToCID(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& cid) const;
  virtual std::uint32_t MapToCID(std::uint32_t code) const;

  virtual bool IsEmbedded() const;
  virtual SDF::Obj* GetEmbeddedFont() const;
  // Whether there is one that can be read, and is of a kind that this type of font may have.
  bool HasSuitableProgram() const;
  virtual std::uint32_t GetEmbeddedFontBufSize() const;
  virtual bool IsCFF() const { return false; }
  // The embedded program, opened at the first call. Null when there is none that can be read.
  const Fnt::FontProgram* LoadFontFace() const;
  // Whether the glyphs of a font of this name come out right only with their hints.
  virtual bool IsTrickyFont(const char* /*name*/) const { return false; }
  // The lowest code of the program's character map that isn't below the given one.
  std::optional<std::uint32_t> FindCharCode(std::uint32_t from) const;
  virtual bool GetGlyphIndex(std::uint32_t code, std::uint32_t& glyph_index) const;
  virtual double GetBuiltInWidth(std::uint32_t code) const;
  void GetCmapInfo(std::uint32_t& count, std::uint32_t& flags) const;
  double GetGIDHorzAdvance(std::uint32_t glyph_index) const;
  double GetGIDVertAdvance(std::uint32_t glyph_index) const;
  double GetGIDDescender(std::uint32_t glyph_index) const;

  // The substitute, chosen at the first call. It guards its own state.
  Fnt::FontSubst& LoadSubstFace() const;
  virtual SDF::Obj* InitSubstFontDescriptor();
  double GetSubstGlyphWidth(std::uint32_t code) const;

protected:
  static constexpr char16_t s_private_use_area = 0xE000;

  explicit FontImpl(SDF::Obj* font_dict);
  // The font that has the descriptor and the glyphs: this one, or the descendant of a Type 0 font.
  virtual const FontImpl& GetGlyphSource() const { return *this; }
  // The index of the program's character map that the font goes by; -1 for none.
  virtual int GetCharMap(const Fnt::FontProgram& program) const;
  bool HasFlag(DescriptorFlag flag) const { return (GetGlyphSource().m_flags & flag) != 0; }
  // Whether flaws in the dictionary are errors: only while the document is checked for PDF/A. Constructors
  // then read at once what they would leave for later.
  bool IsStrict() const { return m_is_strict; }
  // `CMap::Create`, once for each stream of a document.
  static std::shared_ptr<const Fnt::CMap> LoadCMap(SDF::Obj* obj);
  // Empty unless it is an array; what isn't a number in it counts as 0.
  Rect ReadBBox(const SDF::Obj* array) const;
  // None when the array has no number there, unless that is an error.
  std::optional<double> ReadNumberAt(const SDF::Obj& array, std::size_t index) const;
  // Null when the font has no /ToUnicode that can be read.
  const Fnt::CMap* LoadToUnicode() const;
  // The two ends of `MapToUnicode`. The second is always false.
  static bool MapThrough(const Fnt::CMap& cmap, std::uint32_t code, char16_t* text, int capacity, int& count);
  static bool MapToStandIn(std::uint32_t stand_in, char16_t* text, int& count);

  SDF::Obj* const mp_font_dict;
  SDF::Obj* mp_font_descriptor = nullptr;
  double m_missing_width = 0, m_ascent = 0, m_descent = 0;
  Rect m_bbox;

private:
  void ReportPDFAError(PDFA::ErrorCode id) const;
  std::shared_ptr<const Fnt::FontProgram> OpenProgram() const;
  // Null unless the program is open already.
  const Fnt::FontProgram* PeekProgram() const;

  const std::uint64_t m_serial;
  const bool m_is_strict;
  std::uint32_t m_flags = 0;
  bool m_embedded = false;
  mutable std::recursive_mutex m_font_mutex;
  Common::Lazy<std::string> m_name, m_family_name;
  Common::Lazy<std::shared_ptr<const Fnt::FontProgram>> m_program;
  Common::Lazy<bool> m_tricky;
  Common::Lazy<std::shared_ptr<const Fnt::CMap>> m_to_unicode;
  Common::Lazy<std::unique_ptr<Fnt::FontSubst>> m_substitute;
};

}  // namespace flx::PDF
