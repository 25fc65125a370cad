#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class DoubleRef;
class Matrix2D;
}  // namespace folivex::Common
namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {
class FontCharCodeIterator;
class PDFDoc;
class Rect;

enum class FontType { e_Type1, e_TrueType, e_MMType1, e_Type3, e_Type0, e_CIDType0, e_CIDType2 };
// The fonts that every reader has.
enum class StandardType1Font {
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
  // Any other font.
  e_null
};
// What the codes of a CID font are: characters in UTF-16, or the glyph numbers of its program.
enum class FontEncoding { e_IdentityH, e_Indices };

// A font of a document. A code is what a string holds for a glyph: one byte for a simple font, mostly two for
// others. Measures are in thousandths of the font size, but in glyph space for a Type 3 font.
class Font : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Font";
    virtual Ref<Font> New(const Ref<SDF::Obj>& font_dict) = 0;
    virtual FontType GetTypeOfObj(const Ref<SDF::Obj>& font_dict) = 0;

    virtual Ref<Font> CreateStandardType1Font(const Ref<PDFDoc>& doc, StandardType1Font type,
                                              bool embed = false) = 0;
    virtual Ref<Font> CreateStandardType1Font(const Ref<SDF::SDFDoc>& doc, StandardType1Font type,
                                              bool embed = false) = 0;
    virtual Ref<Font> CreateFromFont(const Ref<PDFDoc>& doc, const Ref<Font>& from,
                                     const String& char_set) = 0;
    virtual Ref<Font> CreateFromFont(const Ref<SDF::SDFDoc>& doc, const Ref<Font>& from,
                                     const String& char_set) = 0;
    virtual Ref<Font> CreateFromName(const Ref<PDFDoc>& doc, const String& name, const String& char_set) = 0;
    virtual Ref<Font> CreateFromName(const Ref<SDF::SDFDoc>& doc, const String& name,
                                     const String& char_set) = 0;
    virtual Ref<Font> CreateTrueTypeFont(const Ref<PDFDoc>& doc, const String& path, bool embed = true,
                                         bool subset = true) = 0;
    virtual Ref<Font> CreateTrueTypeFont(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed = true,
                                         bool subset = true) = 0;
    virtual Ref<Font> CreateType1Font(const Ref<PDFDoc>& doc, const String& path, bool embed = true) = 0;
    virtual Ref<Font> CreateType1Font(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed = true) = 0;
    virtual Ref<Font> CreateCIDTrueTypeFont(const Ref<PDFDoc>& doc, const String& path, bool embed = true,
                                            bool subset = true,
                                            FontEncoding encoding = FontEncoding::e_IdentityH,
                                            std::uint32_t ttc_font_index = 0) = 0;
    virtual Ref<Font> CreateCIDTrueTypeFont(const Ref<SDF::SDFDoc>& doc, const String& path,
                                            bool embed = true, bool subset = true,
                                            FontEncoding encoding = FontEncoding::e_IdentityH,
                                            std::uint32_t ttc_font_index = 0) = 0;
  };
  // Whether the object is a font shows at the first use.
  static Ref<Font> New(const Ref<SDF::Obj>& font_dict) { return Factory<Statics>().New(font_dict); }
  static Ref<Font> Create(const Ref<SDF::Obj>& font_dict) { return New(font_dict); }
  static FontType GetTypeOfObj(const Ref<SDF::Obj>& font_dict) {
    return Factory<Statics>().GetTypeOfObj(font_dict);
  }

  // New fonts. The document is a PDFDoc or an SDFDoc, and other arguments are as in Statics.
  static Ref<Font> CreateStandardType1Font(const auto& doc, StandardType1Font type, bool embed = false) {
    return Factory<Statics>().CreateStandardType1Font(doc, type, embed);
  }
  // For any text, which needn't be known in full: each character comes from the installed font that has it
  // and is most like the one given. The save embeds the glyphs that were used.
  static Ref<Font> CreateFromFont(const auto& doc, const Ref<Font>& from, const String& char_set) {
    return Factory<Statics>().CreateFromFont(doc, from, char_set);
  }
  static Ref<Font> CreateFromName(const auto& doc, const String& name, const String& char_set) {
    return Factory<Statics>().CreateFromName(doc, name, char_set);
  }
  // From font files. The save cuts a font with `subset` down to the glyphs that were used: make it anew for
  // further text.
  static Ref<Font> CreateTrueTypeFont(const auto& doc, const String& path, const auto&... options) {
    return Factory<Statics>().CreateTrueTypeFont(doc, path, options...);
  }
  static Ref<Font> CreateType1Font(const auto& doc, const String& path, const auto&... options) {
    return Factory<Statics>().CreateType1Font(doc, path, options...);
  }
  // For any characters that the file has.
  static Ref<Font> CreateCIDTrueTypeFont(const auto& doc, const String& path, const auto&... options) {
    return Factory<Statics>().CreateCIDTrueTypeFont(doc, path, options...);
  }

  virtual FontType GetType() = 0;
  // False for what has no font dictionary. All but GetSDFObj fail then.
  virtual bool IsValid() = 0;
  // Whether each code is one byte.
  virtual bool IsSimple() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  virtual Ref<SDF::Obj> GetDescriptor() = 0;
  virtual String GetName() = 0;
  virtual bool IsFixedWidth() = 0;
  virtual bool IsSerif() = 0;
  virtual bool IsSymbolic() = 0;
  virtual bool IsItalic() = 0;
  virtual bool IsAllCap() = 0;
  virtual bool IsForceBold() = 0;
  virtual bool IsHorizontalMode() = 0;

  virtual double GetWidth(std::uint32_t char_code) = 0;
  virtual double GetMaxWidth() = 0;
  virtual double GetMissingWidth() = 0;
  // Only for Type 0 fonts, as MapToCID and GetDescendant. The second form also answers where the glyph's
  // origin for vertical writing lies.
  virtual double GetVerticalAdvance(std::uint32_t char_code, double pos_x, double pos_y) = 0;
  virtual double GetVerticalAdvance(std::uint32_t char_code, const Ref<Common::DoubleRef>& pos_x,
                                    const Ref<Common::DoubleRef>& pos_y) = 0;
  // The codes of the font program's own character map.
  virtual Ref<FontCharCodeIterator> GetCharCodeIterator() = 0;
  // The glyph names of the 256 codes of a simple font. Empty for others.
  virtual std::vector<std::optional<String>> GetEncoding() = 0;

  virtual bool IsEmbedded() = 0;
  // The stream of the font program, or null.
  virtual Ref<SDF::Obj> GetEmbeddedFont() = 0;
  // Once decoded.
  virtual std::int32_t GetEmbeddedFontBufSize() = 0;
  virtual std::uint16_t GetUnitsPerEm() = 0;
  virtual double GetAscent() = 0;
  virtual double GetDescent() = 0;
  virtual Ref<Rect> GetBBox() = 0;
  virtual StandardType1Font GetStandardType1FontType() = 0;
  virtual bool IsCFF() = 0;

  // The identity for other fonts than those of Type 3.
  virtual Ref<Common::Matrix2D> GetType3FontMatrix() = 0;
  // The content that draws a glyph of a Type 3 font, or null.
  virtual Ref<SDF::Obj> GetType3GlyphStream(std::uint32_t char_code) = 0;
  // The CID font of a Type 0 font.
  virtual Ref<Font> GetDescendant() = 0;
  virtual std::uint32_t MapToCID(std::uint32_t char_code) = 0;
};

// Walks through the character codes of a font:
//   for (auto code = font->GetCharCodeIterator(); code->HasNext(); code->Next()) Show(code->Current());
class FontCharCodeIterator : public virtual IClosable {
public:
  // Does nothing at the end.
  virtual void Next() = 0;
  // 0xFFFFFFFF at the end.
  virtual std::uint32_t Current() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
};

}  // namespace folivex::PDF
