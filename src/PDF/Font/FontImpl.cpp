/*
 * Builds the object for a font dictionary and answers what the font types have in common:
 * descriptor values, the embedded program, glyph outlines and measures. Create picks a class by
 * /Subtype, and the base constructor reads the descriptor but only notes whether a program stream
 * exists. LoadFontFace opens that stream at first need and keeps the outcome, good or bad, in
 * m_program. Outlines and units per em then come from the program or, without one, from the
 * substitute. Shared measures go through GetGlyphSource, so that a Type 0 font answers with its
 * descendant's. Functions that use PeekProgram don't open anything, so their answers depend on
 * earlier calls.
 */
#include "PDF/Font/FontImpl.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <string_view>

#include <ft2build.h>
#include FT_TRUETYPE_IDS_H
#include FT_TRUETYPE_TABLES_H

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/FontProgram.h"
#include "PDF/Font/FontUtil.h"
#include "PDF/Font/Kinds/CIDFont.h"
#include "PDF/Font/Kinds/GBKFont.h"
#include "PDF/Font/Kinds/TrueTypeFont.h"
#include "PDF/Font/Kinds/Type0Font.h"
#include "PDF/Font/Kinds/Type1Font.h"
#include "PDF/Font/Kinds/Type3Font.h"
#include "PDF/Font/Substitutes/FontSubst.h"
#include "PDF/Font/Substitutes/StandardFonts.h"
#include "SDF/DecodedStreamCache.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {
using Fnt::FontProgram;
using SDF::Obj;

namespace {

// Thousandths of the font size, for a descriptor that lacks the entry or gives 0.
constexpr double s_default_ascent = 950, s_default_descent = -350;

// Incremented before use, so the first font gets 1 and 0 stays free to mean no font.
std::atomic<std::uint64_t> s_last_serial = 0;

// An object that belongs to no document counts as not checked.
bool IsCheckedForPDFA(const Obj& obj) { return obj.GetDoc() && obj.GetDoc()->GetImpl().GetPDFALevel() != 0; }

bool IsType1(Font::Type type) { return type == Font::e_Type1 || type == Font::e_MMType1; }
bool IsTrueType(Font::Type type) { return type == Font::e_TrueType || type == Font::e_CIDType2; }

// The first key present wins. ProgramSuits tests the keys in the same order, so both judge the
// same stream when a descriptor has several; keep the two in step.
Obj* FindProgram(const Obj& descriptor) {
  for (const SDF::StdName key : {SDF::e_FontFile, SDF::e_FontFile2, SDF::e_FontFile3})
    if (Obj* const program = descriptor.FindObj(key)) return program;
  return nullptr;
}

// The descriptor must have one of the three program keys: once the first two are ruled out, the
// third is dereferenced without a test.
bool ProgramSuits(const Obj& descriptor, Font::Type type) {
  if (descriptor.FindObj(SDF::e_FontFile)) return IsType1(type);
  if (descriptor.FindObj(SDF::e_FontFile2)) return IsTrueType(type);
  const std::string_view kind = descriptor.FindObj(SDF::e_FontFile3)->Get(SDF::e_Subtype).Value()->GetName();
  if (kind == "Type1" || kind == "Type1C") return IsType1(type);
  if (kind == "TrueType") return IsTrueType(type);
  // Unlike the Type 1 kinds above, this one leaves out multiple master fonts.
  if (kind == "OpenType") return type == Font::e_Type1 || type == Font::e_CIDType0 || IsTrueType(type);
  return kind == "CIDFontType0C" && type == Font::e_CIDType0;
}

struct LineExtent {
  double ascender, descender;
};

// In the font's own units, with the descender normally below zero. The OS/2 table is preferred;
// FreeType returns null when the font has none.
LineExtent GetTypographicExtent(FT_Face face) {
  if (const auto* os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2)))
    return {static_cast<double>(os2->sTypoAscender), static_cast<double>(os2->sTypoDescender)};
  // These come from the horizontal header, where there is one.
  return {static_cast<double>(face->ascender), static_cast<double>(face->descender)};
}

}  // namespace

// --- Creation

std::unique_ptr<FontImpl> FontImpl::Create(Obj* font_dict) {
  // Type 1 leaves the switch for the return at the end. Since an unknown /Subtype is also reported
  // as Type 1, a dictionary with a damaged one still gets a font object.
  switch (GetTypeFromSubtype(font_dict)) {
    case Font::e_Type1:
      break;
    case Font::e_TrueType:
      // A check for PDF/A judges what the file says.
      if (!IsCheckedForPDFA(*font_dict) && Fnt::IsGBKFont(*font_dict))
        return Fnt::Type0Font::ForGBKFont(font_dict);
      return std::make_unique<Fnt::TrueTypeFont>(font_dict);
    case Font::e_MMType1:
      return std::make_unique<Fnt::MMType1Font>(font_dict);
    case Font::e_Type3:
      return std::make_unique<Fnt::Type3Font>(font_dict);
    case Font::e_Type0:
      return std::make_unique<Fnt::Type0Font>(font_dict);
    case Font::e_CIDType0:
      return std::make_unique<Fnt::CIDType0Font>(font_dict);
    case Font::e_CIDType2:
      return std::make_unique<Fnt::CIDType2Font>(font_dict);
  }
  return std::make_unique<Fnt::Type1Font>(font_dict);
}

std::unique_ptr<FontImpl> FontImpl::Create(SDF::SDFDoc& doc, Font::StandardType1Font type, bool embed) {
  // e_null comes right after the last real font, so 0 to 13 pass. The lower bound matters because
  // callers may cast any int to the enum.
  if (type < 0 || type >= Font::e_null) FLX_CHECK(false, "Not a base14 font");
  return std::make_unique<Fnt::Type1Font>(Fnt::CreateStdFontDict(doc, type, embed));
}

// OpenType isn't a type of its own here but is handled as TrueType.
Font::Type FontImpl::GetTypeFromSubtype(const Obj* font_dict) {
  static constexpr std::pair<std::string_view, Font::Type> types[] = {
      {"TrueType", Font::e_TrueType},     {"OpenType", Font::e_TrueType}, {"Type0", Font::e_Type0},
      {"Type3", Font::e_Type3},           {"MMType1", Font::e_MMType1},   {"CIDFontType0", Font::e_CIDType0},
      {"CIDFontType2", Font::e_CIDType2},
  };
  const Obj& dict = SDF::Require(font_dict);
  // Outside a PDF/A check a missing or mistyped /Subtype is tolerated, and leads to the fallback
  // below.
  const std::string subtype = IsCheckedForPDFA(dict) ? dict.Get(SDF::e_Subtype).Value()->GetName()
                                                     : SDF::GetNameOrText(dict.FindObj(SDF::e_Subtype));
  for (const auto& [name, type] : types)
    if (subtype == name) return type;
  // Type1 isn't in the table on purpose of this line: both it and an unknown name such as Typ1 end
  // here.
  return Font::e_Type1;
}

// The dictionary must not be null. Strictness is settled here once; a later change of the
// document's PDF/A level doesn't reach this object.
FontImpl::FontImpl(Obj* font_dict)
    : mp_font_dict(font_dict), m_serial(++s_last_serial), m_is_strict(IsCheckedForPDFA(*font_dict)) {
  // Overrides in derived classes can't run yet, as their members don't exist. A class that reads
  // more must do so in its own constructor.
  FontImpl::ReadFontDescriptor();
}

// Defined here because the header only declares FontSubst, and destroying the unique_ptr to it
// needs the full type.
FontImpl::~FontImpl() = default;

// --- The dictionary and the descriptor

void FontImpl::ReadFontDescriptor() {
  mp_font_descriptor = SDF::FindDict(mp_font_dict, SDF::e_FontDescriptor);
  const auto find = [this](SDF::StdName key) {
    return mp_font_descriptor ? mp_font_descriptor->FindObj(key) : nullptr;
  };
  const auto number = [&](SDF::StdName key) { return SDF::AsNumber(find(key)).value_or(0); };

  // Only the presence of a stream is noted. Whether it can be read shows when LoadFontFace opens
  // it.
  m_embedded = mp_font_descriptor && FindProgram(*mp_font_descriptor);
  // Going through a signed 64-bit value keeps the bits of flags written as a negative number: -1
  // becomes 0xFFFFFFFF, and -4 becomes 0xFFFFFFFC.
  m_flags = static_cast<std::uint32_t>(Common::SaturatedInteger<std::int64_t>(number(SDF::e_Flags)));
  m_missing_width = number(SDF::e_MissingWidth);
  const double ascent = number(SDF::e_Ascent), descent = number(SDF::e_Descent);
  m_ascent = ascent != 0 ? ascent : s_default_ascent;
  // Files give the descent with either sign, so 212 and -212 both become -212. As with the ascent,
  // 0 counts as missing.
  m_descent = descent != 0 ? -std::fabs(descent) : s_default_descent;
  m_bbox = ReadBBox(find(SDF::e_FontBBox));
}

Rect FontImpl::ReadBBox(const Obj* array) const {
  if (!array) return {};
  // Outside a PDF/A check a short array is filled up with zeros: [0 -200 1000] gives a box from
  // (0, -200) to (1000, 0).
  const auto at = [&](std::size_t index) { return ReadNumberAt(*array, index).value_or(0); };
  Rect box(at(0), at(1), at(2), at(3));
  box.Normalize();
  return box;
}

std::optional<double> FontImpl::ReadNumberAt(const Obj& array, std::size_t index) const {
  // No bounds test here: under a PDF/A check a bad entry has to surface as an error instead of
  // turning into a default.
  if (m_is_strict) return array.GetAt(index)->GetNumber();
  return SDF::AsNumber(array.IsArray() && index < array.Size() ? array.GetAt(index) : nullptr);
}

const char* FontImpl::GetName() const {
  // Read once and kept, which is what lets the returned pointer outlive the call.
  return m_name.Get([this] { return SDF::GetNameOrText(mp_font_dict->FindObj(SDF::e_BaseFont)); }).c_str();
}

const char* FontImpl::GetFamilyName() const {
  // May open the embedded program, whose own family name is preferred. The result is unknown only
  // when neither that name nor a descriptor exists.
  const auto read = [this]() -> std::string {
    const FontProgram* const program = GetGlyphSource().LoadFontFace();
    if (program && program->GetInfo().family_name) return program->GetInfo().family_name;
    return GetDescriptor() ? SDF::GetNameOrText(GetDescriptor()->FindObj(SDF::e_FontFamily)) : "unknown";
  };
  return m_family_name.Get(read).c_str();
}

const char* FontImpl::GetDescriptorFontName() const {
  const Obj* const name = mp_font_descriptor ? mp_font_descriptor->FindObj(SDF::e_FontName) : nullptr;
  // Looks at this font's own descriptor, not at that of the glyph source. A string object in place
  // of a name gives an empty result.
  return name && name->IsName() ? name->GetName() : "";
}

bool FontImpl::IsSubsetted() const {
  const std::string_view name = GetName();
  // The first plus sign must be at index 6 with something after it: ABCDEF+Arial passes, ABCDEF+
  // and AB+CDEF+X don't. The six characters themselves aren't checked for being capitals.
  return name.find('+') == 6 && name.size() >= 8;
}

double FontImpl::GetAscent() const {
  const FontImpl& source = GetGlyphSource();
  const FontProgram* const program = source.LoadFontFace();
  // A program's ascender is in its own units: 1854 at 2048 units per em gives about 905. The
  // descriptor's value is in thousandths already.
  return program ? program->ToThousandths(program->GetInfo().ascender) : source.m_ascent;
}

double FontImpl::GetDescent() const {
  const FontImpl& source = GetGlyphSource();
  const FontProgram* const program = source.LoadFontFace();
  // The program's sign is kept as it is, while the descriptor's value was made negative by
  // ReadFontDescriptor.
  return program ? program->ToThousandths(program->GetInfo().descender) : source.m_descent;
}

std::shared_ptr<const Fnt::CMap> FontImpl::LoadCMap(Obj* obj) {
  if (!obj) return nullptr;
  return SDF::DecodedStreamCache::Get<Fnt::CMap>(*obj, [obj] { return Fnt::CMap::Create(obj); });
}

const Fnt::CMap* FontImpl::LoadToUnicode() const {
  const auto load = [this]() -> std::shared_ptr<const Fnt::CMap> {
    // Caught inside the loader, a failure becomes a stored null, so a broken map isn't parsed
    // again for each character.
    try {
      // Only a composite font may name a predefined CMap here.
      return LoadCMap(IsSimple() ? SDF::FindStream(mp_font_dict, SDF::e_ToUnicode)
                                 : mp_font_dict->FindObj(SDF::e_ToUnicode));
    } catch (const Common::Exception&) {
      return nullptr;  // glyph names and character collections still give text
    }
  };
  return m_to_unicode.Get(load).get();
}

bool FontImpl::MapThrough(const Fnt::CMap& cmap, std::uint32_t code, char16_t* text, int capacity,
                          int& count) {
  if (!cmap.GetUnicode(code, text, capacity, count)) return false;
  // The count is tested first because an empty mapping leaves text[0] without meaning. The
  // comparison is just a quick filter; HasPrivateUseMapping decides.
  if (count > 0 && text[0] >= s_private_use_area && Fnt::HasPrivateUseMapping(text[0])) {
    text[0] = Fnt::RemapPrivateUse(text[0]);
    // The replacement is a single unit, so whatever followed the private character is dropped.
    count = 1;
  }
  return true;
}

bool FontImpl::MapToStandIn(std::uint32_t stand_in, char16_t* text, int& count) {
  // Keeps the low 16 bits: 0x1F041 becomes 0xF041. No capacity is passed, so the caller must make
  // sure that there is room for one unit.
  text[0] = static_cast<char16_t>(stand_in);
  count = 1;
  return false;
}

void FontImpl::ReportPDFAError(PDFA::ErrorCode id) const {
  // Being strict implies that the dictionary has a document, so GetDoc needs no test.
  if (m_is_strict) mp_font_dict->GetDoc()->GetImpl().GetPDFAErrors().AddError(id, mp_font_dict);
}

// --- What only Type 0 fonts can do

double FontImpl::GetVerticalAdvance(std::uint32_t, double&, double&) const {
  // This and the next three throw, whereas SetHMode and GetType3FontMatrix do nothing or return a
  // neutral value on the wrong type. Ask for the type before calling.
  FLX_CHECK(false, "This method can be used only on Type0 font");
}

Font FontImpl::GetDescendant() const { FLX_CHECK(false, "This method can be used only on Type0 font"); }

int FontImpl::MapToCID(const std::uint8_t*, int, std::uint32_t&, std::uint32_t&) const {
  FLX_CHECK(false, "This method can be used only on Type0 font");
}

std::uint32_t FontImpl::MapToCID(std::uint32_t) const {
  FLX_CHECK(false, "This method can be used only on Type0 font");
}

// --- The embedded program

bool FontImpl::IsEmbedded() const {
  // Three states: a null pointer from Peek means not tried yet, so the descriptor's word counts; a
  // stored null means that opening failed; otherwise the program is open.
  const auto* const tried = m_program.Peek();
  return tried ? *tried != nullptr : m_embedded;
}

Obj* FontImpl::GetEmbeddedFont() const {
  // Qualified, so that the question is about this font's own program even if a derived class
  // overrides IsEmbedded. OpenProgram gets here while m_program is still being filled; Peek then
  // has nothing and m_embedded answers.
  if (!FontImpl::IsEmbedded()) return nullptr;
  FLX_CHECK(mp_font_descriptor, "Missing FontDescriptor.");
  Obj* const stm = FindProgram(*mp_font_descriptor);
  FLX_CHECK(stm, "Embedded font not found");
  // An unsuitable kind is only reported. The stream is still returned, and so can still be opened
  // and drawn.
  if (m_is_strict && !ProgramSuits(*mp_font_descriptor, GetType()))
    ReportPDFAError(PDFA::e_font_not_embedded);
  return stm;
}

bool FontImpl::HasSuitableProgram() const {
  const FontImpl& source = GetGlyphSource();
  // The load must come first, because ProgramSuits dereferences the descriptor, which a font
  // without a program may lack.
  return source.LoadFontFace() && ProgramSuits(*source.mp_font_descriptor, source.GetType());
}

std::uint32_t FontImpl::GetEmbeddedFontBufSize() const {
  const Obj* const stream = GetEmbeddedFont();
  if (!stream) return 0;
  const auto length = [stream](SDF::StdName key) { return SDF::AsNumber(stream->FindObj(key)).value_or(0); };
  // A Type 1 program is split into three parts with a length each: 1200, 30000 and 532 add up to
  // 31732. The sum is made in doubles and then clamped, so that absurd lengths don't wrap around.
  const double later_parts = IsType1(GetType()) ? length(SDF::e_Length2) + length(SDF::e_Length3) : 0;
  return Common::SaturatedInteger<std::uint32_t>(length(SDF::e_Length1) + later_parts);
}

const FontProgram* FontImpl::LoadFontFace() const {
  // Nothing is stored in m_program here, so a font that gains a program by a later
  // ReadFontDescriptor can still open it. A program that is already open stays in use.
  if (!m_embedded) return PeekProgram();
  return m_program.Get([this] { return OpenProgram(); }).get();
}

const FontProgram* FontImpl::PeekProgram() const {
  return m_program.Peek() ? m_program.Peek()->get() : nullptr;
}

std::shared_ptr<const FontProgram> FontImpl::OpenProgram() const {
  std::shared_ptr<const FontProgram> program;
  try {
    const Obj& stream = *GetEmbeddedFont();
    const std::size_t claimed_size = GetEmbeddedFontBufSize();
    // With no usable length in the stream, twice the raw length serves as the estimate: 40000
    // compressed bytes give 80000.
    program = FontProgram::Load(stream, claimed_size ? claimed_size : 2 * stream.GetRawStreamLength());
  } catch (const std::exception&) {
    // A substitute draws the text.
  }
  // Covers a load that returned null as well as one that threw. The null is then kept by
  // LoadFontFace, so there is no second attempt.
  if (!program) ReportPDFAError(PDFA::e_font_damaged);
  return program;
}

int FontImpl::GetCharMap(const FontProgram& program) const { return program.GetUnicodeCharMap(); }

std::optional<std::uint32_t> FontImpl::FindCharCode(std::uint32_t from) const {
  const FontImpl& source = GetGlyphSource();
  const FontProgram* const program = source.LoadFontFace();
  if (!program) return std::nullopt;
  const int char_map = source.GetCharMap(*program);
  const FontProgram::Face face = program->Borrow();
  if (!face.SelectCharMap(char_map)) return std::nullopt;
  FT_UInt glyph_index = 0;
  // FreeType looks for codes after the given one, hence the minus 1: with codes 32 and 65 in the
  // map, 33 asks for what follows 32 and gets 65. Zero needs its own call, since subtracting from
  // it would wrap around.
  const FT_ULong code = from == 0 ? FT_Get_First_Char(face.Get(), &glyph_index)
                                  : FT_Get_Next_Char(face.Get(), from - 1, &glyph_index);
  // FreeType marks the end by glyph index 0. The code can't be used for this, as 0 may be a real
  // code.
  if (glyph_index == 0) return std::nullopt;
  return static_cast<std::uint32_t>(code);
}

void FontImpl::GetCmapInfo(std::uint32_t& count, std::uint32_t& flags) const {
  count = flags = 0;
  const FontProgram* const program = PeekProgram();
  if (!program) return;
  for (const FT_CharMap map : program->GetOwnCharMaps()) {
    // Maps of other kinds are counted too, so the count may be above 0 with no flag set.
    ++count;
    // An encoding id means something only together with its platform: 0 is Symbol for Microsoft
    // but Roman for Macintosh.
    const bool is_windows = map->platform_id == TT_PLATFORM_MICROSOFT;
    if (is_windows && map->encoding_id == TT_MS_ID_UNICODE_CS) flags |= Font::e_windows_unicode_cmap;
    if (is_windows && map->encoding_id == TT_MS_ID_SYMBOL_CS) flags |= Font::e_windows_symbol_cmap;
    if (map->platform_id == TT_PLATFORM_MACINTOSH && map->encoding_id == TT_MAC_ID_ROMAN)
      flags |= Font::e_mac_roman_cmap;
  }
}

// --- Glyphs

bool FontImpl::GetGlyphIndex(std::uint32_t, std::uint32_t& glyph_index) const {
  // The base class knows no way from codes to glyphs. A type that doesn't override this gets
  // outlines from its program only by glyph index.
  glyph_index = 0;
  return false;
}

std::uint16_t FontImpl::GetUnitsPerEm() const {
  const FontProgram* const program = LoadFontFace();
  // Chooses by the same test as GetGlyphPath, so that the units belong to the outlines that it
  // returns. The two must change together.
  return program ? program->GetUnitsPerEm() : LoadSubstFace().GetUnitsPerEm();
}

bool FontImpl::GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                            bool code_is_glyph_index, std::uint32_t* out_glyph_index) const {
  const FontProgram* const program = LoadFontFace();
  // On this path out_glyph_index isn't written and code_is_glyph_index has no effect.
  if (!program) return LoadSubstFace().GetGlyphPath(code, code, false, outline, conics_to_cubics);

  std::uint32_t glyph_index = code;
  if (!code_is_glyph_index && !GetGlyphIndex(code, glyph_index)) return false;
  if (!program->HasGlyph(glyph_index)) return false;
  if (out_glyph_index) *out_glyph_index = glyph_index;

  // Tricky fonts build their shapes by running their instructions, so unhinted outlines of them
  // come out distorted. The answer is worked out once for the font.
  const bool tricky =
      m_tricky.Get([&] { return FT_IS_TRICKY(&program->GetInfo()) || IsTrickyFont(GetName()); });
  const FontProgram::Face face = program->Borrow();
  const bool hinted = tricky && face.LoadHintedGlyph(glyph_index);
  // If hinting fails, the plain outline is tried before giving up.
  if (!hinted && !face.LoadGlyph(glyph_index)) return false;
  const FT_GlyphSlot glyf = face->glyph;
  // A bitmap glyph, for example, has no outline. This throws, whereas a missing glyph returns
  // false.
  FLX_CHECK(glyf->format == FT_GLYPH_FORMAT_OUTLINE, "We don't have an outline at all");
  Fnt::AppendOutline(glyf->outline, outline, conics_to_cubics);
  // Hinted coordinates come in 64ths, so 1280 becomes 20. The whole outline is scaled, which is
  // why it has to be empty at the start.
  if (hinted) outline.Transform({1.0 / 64, 0, 0, 1.0 / 64, 0, 0});
  return true;
}

bool FontImpl::GetGlyphPath(const char* glyph_name, GlyphOutline& outline, bool conics_to_cubics,
                            double* advance) const {
  outline.Clear();
  const FontProgram* const program = glyph_name ? LoadFontFace() : nullptr;
  if (!program) return false;
  const FontProgram::Face face = program->Borrow();
  // FreeType answers 0 for an unknown name. Asking for .notdef, normally glyph 0, therefore also
  // ends in false at the last line, though outline and advance are filled in.
  const std::uint32_t glyph_index = FT_Get_Name_Index(face.Get(), glyph_name);
  if (!program->HasGlyph(glyph_index)) return false;
  if (!face.LoadGlyph(glyph_index)) FLX_CHECK(false, "Failed to load the glyph");
  Fnt::AppendOutline(face->glyph->outline, outline, conics_to_cubics);
  if (advance) *advance = static_cast<double>(face->glyph->metrics.horiAdvance);
  return glyph_index != 0;
}

bool FontImpl::IsVisible(std::uint32_t code) const {
  // Type 3 glyphs are content streams without an outline to measure, so they are all taken as
  // visible.
  if (GetType() == Font::e_Type3) return true;
  GlyphOutline outline;
  GetGlyphPath(code, outline, false, false, nullptr);
  // The return value above is passed over, as only the number of operators counts: up to two mean
  // that nothing is drawn.
  return outline.operators.size() > 2;
}

double FontImpl::GetBuiltInWidth(std::uint32_t code) const {
  const FontProgram* const program = PeekProgram();
  std::uint32_t glyph_index = 0;
  // -1 also stands for a code without a glyph, and below for a glyph that won't load, so test the
  // sign before scaling the result.
  if (!program || !GetGlyphIndex(code, glyph_index)) return -1;
  const FontProgram::Face face = program->Borrow();
  return face.LoadGlyph(glyph_index) ? static_cast<double>(face->glyph->metrics.horiAdvance) : -1;
}

double FontImpl::GetGIDHorzAdvance(std::uint32_t glyph_index) const {
  const FontProgram* const program = GetGlyphSource().LoadFontFace();
  // The two failures differ, here and in the next two methods: no program gives -1, but an index
  // that the program can't load throws.
  if (!program) return -1;
  const FontProgram::Face face = program->Borrow();
  const bool error = !face.LoadGlyph(glyph_index);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  return program->ToThousandths(static_cast<double>(face->glyph->metrics.horiAdvance));
}

double FontImpl::GetGIDVertAdvance(std::uint32_t glyph_index) const {
  const FontProgram* const program = GetGlyphSource().LoadFontFace();
  if (!program) return -1;
  const FontProgram::Face face = program->Borrow();
  const bool error = !face.LoadGlyph(glyph_index);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  if (FT_HAS_VERTICAL(face))
    return program->ToThousandths(static_cast<double>(face->glyph->metrics.vertAdvance));
  const LineExtent extent = GetTypographicExtent(face.Get());
  // Without vertical metrics each glyph advances by the full line extent: 750 and -250 give 1000
  // units. The loaded glyph then serves only to check the index.
  return program->ToThousandths(extent.ascender - extent.descender);
}

double FontImpl::GetGIDDescender(std::uint32_t glyph_index) const {
  const FontProgram* const program = GetGlyphSource().LoadFontFace();
  if (!program) return -1;
  const FontProgram::Face face = program->Borrow();
  const bool error = !face.LoadGlyph(glyph_index);
  FLX_CHECK(!error, "Font does not contain the given glyph index.");
  // Positive, unlike GetDescent: -250 units at 1000 per em give 250. The value is the same for
  // each glyph of the font.
  return program->ToThousandths(std::fabs(GetTypographicExtent(face.Get()).descender));
}

// --- The substitute

Fnt::FontSubst& FontImpl::LoadSubstFace() const {
  // The substitute gets a reference to this font, which owns it and so outlives it.
  return *m_substitute.Get([this] { return std::make_unique<Fnt::FontSubst>(*this); });
}

Obj* FontImpl::InitSubstFontDescriptor() { return LoadSubstFace().InitFontDescriptor(); }

// Doesn't ask whether a program is embedded: the call brings in a substitute even for a font that
// can draw itself.
double FontImpl::GetSubstGlyphWidth(std::uint32_t code) const { return LoadSubstFace().GetGlyphWidth(code); }

}  // namespace flx::PDF
