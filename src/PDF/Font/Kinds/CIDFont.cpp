/*
 * Finds glyphs and metrics for the CIDs of a composite font's descendant. A CID goes through a
 * table, or stands for itself where there is none, to a glyph index in the embedded FontProgram.
 * Widths come from the dictionary, the program or a substitute face, depending on the font. The
 * tables are held in members and read through their Get, while measured substitute widths are
 * shared under the font mutex. Borrowed faces are given back before other methods are called that
 * borrow one.
 */
#include "PDF/Font/Kinds/CIDFont.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include <ft2build.h>
#include FT_ADVANCES_H
#include FT_CID_H

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "FontSupport/FontCommon.h"
#include "PDF/Base/UnicodeSpace.h"
#include "PDF/Font/Creation/PairCodes.h"
#include "PDF/Font/FontProgram.h"
#include "PDF/Font/Substitutes/FontSubst.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {
using SDF::Obj;

namespace {

// CIDs run from 0 to 65535, so that they fit the 16-bit numbers of the tables and sets below.
constexpr std::int64_t s_cid_count = 65536;
// Each entry of /W may refer to one and the same long array.
constexpr std::size_t s_max_metrics = 4 * s_cid_count;

std::int32_t Truncate(double value) { return Common::SaturatedInteger<std::int32_t>(value); }

// No more than the first bytes of a stream, which may be null.
std::vector<std::uint8_t> ReadStart(const Obj* stream, std::size_t max_size) {
  if (!stream) return {};
  const std::unique_ptr<Filters::Filter> filter = stream->GetDecodedStream();
  std::vector<std::uint8_t> bytes(max_size);
  // A stream shorter than the limit leaves a shorter vector, so callers go by its size.
  bytes.resize(Filters::FilterReader(*filter).Read(bytes));
  return bytes;
}

std::vector<std::uint16_t> ReadCIDToGIDMap(const Obj& font_dict) {
  const std::vector<std::uint8_t> bytes =
      ReadStart(SDF::FindStream(&font_dict, SDF::e_CIDToGIDMap), 2 * s_cid_count);
  // Two bytes make one glyph index, high byte first: 0x01 0x02 is glyph 258. An odd byte at the
  // end is dropped. Without a stream the table stays empty, which MapCID takes to mean that CIDs
  // are glyph indices.
  std::vector<std::uint16_t> glyphs(bytes.size() / 2);
  for (std::size_t cid = 0; cid < glyphs.size(); ++cid)
    glyphs[cid] = bytes[2 * cid] << 8 | bytes[2 * cid + 1];
  return glyphs;
}

// Empty for a program that has no CIDs.
std::vector<std::uint16_t> InvertCharset(const FontProgram& program) {
  // One face is held for the whole loop. HasGlyph borrows none, so the thread stays at one.
  const FontProgram::Face face = program.Borrow();
  FT_Bool is_cid_keyed = false;
  if (FT_Get_CID_Is_Internally_CID_Keyed(face.Get(), &is_cid_keyed) || !is_cid_keyed) return {};
  std::vector<std::uint16_t> glyphs;
  for (std::uint32_t glyph = 0; program.HasGlyph(glyph); ++glyph) {
    FT_UInt cid = 0;
    if (FT_Get_CID_From_Glyph_Index(face.Get(), glyph, &cid) || cid >= s_cid_count) continue;
    // Growing fills the gaps with 0. Glyphs 0, 1 and 2 with CIDs 0, 5 and 3 give the table 0, 0,
    // 0, 2, 0, 1.
    if (cid >= glyphs.size()) glyphs.resize(cid + 1);
    // The first glyph with a CID keeps it, and CID 0 stays with glyph 0.
    if (cid != 0 && glyphs[cid] == 0) glyphs[cid] = static_cast<std::uint16_t>(glyph);
  }
  return glyphs;
}

// False when a table lacks the CID.
bool MapCID(const std::vector<std::uint16_t>& glyphs, std::uint32_t cid, std::uint32_t& glyph_index) {
  // An empty table maps each CID to itself, but one of ten entries refuses CID 10. The glyph index
  // is then left as the caller set it.
  if (!glyphs.empty() && cid >= glyphs.size()) return false;
  glyph_index = glyphs.empty() ? cid : glyphs[cid];
  return true;
}

// None when the glyph can't be loaded.
std::optional<bool> DrawsSomething(const FontProgram& program, std::uint32_t glyph) {
  const FontProgram::Face face = program.Borrow();
  if (!face.LoadGlyph(glyph)) return std::nullopt;
  // The answer is taken from the slot while the face is still borrowed; the lock goes with the
  // face on return.
  return face->glyph->outline.n_contours > 0 && face->glyph->outline.n_points > 0;
}

bool IsSpace(const Font& font, std::uint32_t code) {
  char16_t unit = 0;
  int count = 0;
  return font.MapToUnicode(code, &unit, 1, count) && IsUnicodeSpace(unit);
}

}  // namespace

CIDFont::CIDFont(Obj* font_dict)
    : FontImpl(font_dict), m_is_made_by_name(font_dict->FindObj(SDF::e_private_CharSet) != nullptr) {
  m_default_width = Truncate(SDF::AsNumber(font_dict->FindObj(SDF::e_DW)).value_or(m_default_width));
  // Only an array of exactly two counts: the y of the origin, then the displacement. What isn't a
  // number leaves the default alone.
  if (const Obj* const defaults = SDF::FindArray(font_dict, SDF::e_DW2); defaults && defaults->Size() == 2) {
    m_default_origin_y = Truncate(ReadNumberAt(*defaults, 0).value_or(m_default_origin_y));
    m_default_displacement = Truncate(ReadNumberAt(*defaults, 1).value_or(m_default_displacement));
  }
  if (!IsStrict()) return;
  FLX_CHECK(mp_font_descriptor, "The font is missing a FontDescriptor");
  // The results are not needed yet: strict mode just has both tables read now instead of at first
  // use.
  GetWidths();
  GetVerticalMetrics();
}

// An entry is either "first last values" or "first [values values ...]".
template <std::size_t N>
CIDMetrics<N> CIDFont::ReadMetrics(const Obj* array) const {
  // For N = 1, "10 [500 600] 20 30 700" gives 500 for CID 10, 600 for CID 11 and 700 for CIDs 20
  // to 30. For N = 3 each value is a group of three.
  std::vector<typename CIDMetrics<N>::Range> ranges;
  std::size_t count = 0;
  const auto add = [&](std::int64_t first, std::int64_t last, const Obj& numbers, std::size_t index) {
    // Rejected entries count too, since the limit is there to bound the work and not just the
    // result.
    ++count;
    typename CIDMetrics<N>::Values values;
    for (std::int32_t& value : values) {
      const std::optional<double> number = ReadNumberAt(numbers, index++);
      // An entry with a value that isn't a number is dropped as a whole.
      if (!number) return;
      value = Truncate(*number);
    }
    // Clamping comes before the casts to 16 bits, which would wrap. A range from -3 to 5 becomes 0
    // to 5, while one from 70000 on ends up with its first above its last and is dropped.
    first = std::max<std::int64_t>(first, 0);
    last = std::min(last, s_cid_count - 1);
    if (first <= last)
      ranges.push_back({static_cast<std::uint16_t>(first), static_cast<std::uint16_t>(last), values});
  };

  for (std::size_t i = 0; array && i < array->Size() && count < s_max_metrics;) {
    const std::optional<double> start = ReadNumberAt(*array, i++);
    // The index has already moved on, so a stray element is skipped and reading resumes at the
    // next.
    if (!start) continue;
    if (const Obj* const list = i < array->Size() ? array->GetAt(i) : nullptr; list && list->IsArray()) {
      // With 64 bits, counting up from the largest 32-bit start can't overflow.
      std::int64_t cid = Truncate(*start);
      // An incomplete group at the end of the list is ignored.
      for (std::size_t k = 0; k + N <= list->Size() && count < s_max_metrics; k += N, ++cid)
        add(cid, cid, *list, k);
      ++i;
    } else if (const std::optional<double> last = ReadNumberAt(*array, i)) {
      add(Truncate(*start), Truncate(*last), *array, i + 1);
      // Steps over the last CID and its N values. If neither form matches, the index stays and
      // this element is tried as the next start.
      i += 1 + N;
    }
  }
  return CIDMetrics<N>(std::move(ranges));
}

const CIDMetrics<1>& CIDFont::GetWidths() const {
  return m_widths.Get([this] { return ReadMetrics<1>(SDF::FindArray(mp_font_dict, SDF::e_W)); });
}

const CIDFont::VerticalMetrics& CIDFont::GetVerticalMetrics() const {
  // The three numbers for a CID are the displacement and the x and y of the origin, in the order
  // in which GetVerticalAdvance unpacks them.
  return m_vertical_metrics.Get([this] { return ReadMetrics<3>(SDF::FindArray(mp_font_dict, SDF::e_W2)); });
}

double CIDFont::GetWidth(std::uint32_t cid) const {
  // /W was written before it was known which characters these stand for.
  if (!FindPairText(mp_font_dict, cid).empty())
    return m_is_made_by_name ? MeasureSubstitute(cid) : MeasureGlyph(cid);
  if (const auto* const width = GetWidths().Find(cid)) return width->front();
  // A font made by name asks its substitute before it would fall back on the default width.
  return m_is_made_by_name ? MeasureSubstitute(cid) : m_default_width;
}

std::int32_t CIDFont::MeasureSubstitute(std::uint32_t cid) const {
  const std::u32string text = FindPairText(mp_font_dict, cid);
  // The mutex guards the map of measured widths, which GetMaxWidth walks too. Holding it until the
  // new width is stored keeps two threads from measuring the same CID.
  const std::lock_guard lock(GetFontMutex());
  const auto found = m_measured_widths.find(cid);
  if (found != m_measured_widths.end()) return found->second;
  return m_measured_widths
      .emplace(cid, Truncate(text.size() > 1 ? LoadSubstFace().GetSyllableWidth(text)
                                             : GetSubstGlyphWidth(text.empty() ? cid : text[0])))
      .first->second;
}

double CIDFont::MeasureGlyph(std::uint32_t cid) const {
  std::uint32_t glyph = 0;
  FT_Fixed advance = 0;
  // GetGlyphIndex has given back its face by the time it returns, so the next statement may borrow
  // one.
  const FontProgram* const program = GetGlyphIndex(cid, glyph) ? LoadFontFace() : nullptr;
  // The borrowed face lasts until the end of this condition, and so through the call to FreeType.
  if (!program || FT_Get_Advance(program->Borrow().Get(), glyph, FT_LOAD_NO_SCALE, &advance))
    return m_default_width;
  // The unscaled advance is in font units: 1229 at 2048 units to the em gives 600.
  return std::round(program->ToThousandths(static_cast<double>(advance)));
}

double CIDFont::GetMaxWidth() const {
  std::int32_t widest = 0;
  // Counts the widths in /W and those measured so far, but not the default width. The result can
  // therefore grow as more substitutes are measured.
  for (const auto& range : GetWidths().GetRanges()) widest = std::max(widest, range.values.front());
  const std::lock_guard lock(GetFontMutex());
  for (const auto& [cid, width] : m_measured_widths) widest = std::max(widest, width);
  return widest;
}

double CIDFont::GetVerticalAdvance(std::uint32_t cid, double& origin_x, double& origin_y) const {
  const VerticalMetrics::Values* const given = GetVerticalMetrics().Find(cid);
  const auto [displacement, x, y] =
      given
          ? *given
          : VerticalMetrics::Values{m_default_displacement, Truncate(GetWidth(cid) / 2), m_default_origin_y};
  origin_x = x;
  origin_y = y;
  return displacement;
}

bool CIDFont::IsCFF() const {
  if (IsStrict()) FLX_CHECK(mp_font_descriptor, "CIDFont is missing required FontDescriptor");
  const Obj* const program = SDF::FindStream(mp_font_descriptor, SDF::e_FontFile3);
  // The subtype of the stream decides, not its data.
  return program && SDF::IsNamed(program->FindObj(SDF::e_Subtype), "CIDFontType0C");
}

std::set<std::uint16_t> CIDFont::GetPresentGlyphs(const Font& composite_font, bool skip_blanks) const {
  std::set<std::uint16_t> present;
  const FontProgram* const program = LoadFontFace();
  if (!program) return present;
  // Glyph 0 is not tested for ink: it goes in whenever blanks are wanted and the program has it.
  if (!skip_blanks && program->HasGlyph(0)) present.insert(0);
  for (std::uint32_t glyph = 1; program->HasGlyph(glyph) && glyph < s_cid_count; ++glyph) {
    const std::optional<bool> draws = DrawsSomething(*program, glyph);
    // A space counts only when blanks are wanted, whether it draws or not. Other glyphs need an
    // outline in either case, and one that fails to load is left out.
    if (draws && (IsSpace(composite_font, glyph) ? !skip_blanks : *draws))
      present.insert(present.end(), glyph);
  }
  return present;
}

bool CIDFont::MapToUnicode(std::uint32_t, char16_t*, int, int&, bool) const {
  // Text belongs to the composite font, which is the one that IsSpace asks. A call here throws.
  FLX_CHECK(false, "MapToUnicode() can't be applied to CIDFont font.");
}

const GlyphNameTable& CIDFont::GetEncoding() const {
  FLX_CHECK(false, "GetEncoding() can't be applied to CIDFont font.");
}

bool CIDType0Font::GetGlyphIndex(std::uint32_t cid, std::uint32_t& glyph_index) const {
  // Set first, so that a caller who gets false still finds glyph 0.
  glyph_index = 0;
  const FontProgram* const program = LoadFontFace();
  return program && MapCID(m_glyphs.Get([&] { return FindGlyphs(*program); }), cid, glyph_index);
}

std::vector<std::uint16_t> CIDType0Font::FindGlyphs(const FontProgram& program) const {
  // FreeType goes by CID in a bare CFF program, but by glyph index in an OpenType file.
  if (!FT_IS_SFNT(&program.GetInfo())) return {};
  std::vector<std::uint16_t> glyphs = InvertCharset(program);
  // The entry belongs to the other kind of CID font, but some programs write it for any OpenType file.
  return glyphs.empty() ? ReadCIDToGIDMap(*mp_font_dict) : glyphs;
}

const std::vector<std::uint16_t>& CIDType2Font::GetCIDToGIDMap() const {
  return m_cid_to_gid.Get([this] { return ReadCIDToGIDMap(*mp_font_dict); });
}

bool CIDType2Font::GetGlyphIndex(std::uint32_t cid, std::uint32_t& glyph_index) const {
  glyph_index = 0;
  const FontProgram* const program = LoadFontFace();
  if (!program) return false;
  const std::u32string text = FindPairText(mp_font_dict, cid);
  if (text.empty()) return MapCID(GetCIDToGIDMap(), cid, glyph_index);
  const FontProgram::Face face = program->Borrow();
  // The map is selected on every call, because an earlier holder of the face may have left another
  // one. Only the first character of the pair text is looked up, and one that isn't found gives
  // glyph 0 with the answer still true.
  if (face.SelectCharMap(program->GetUnicodeCharMap())) glyph_index = FT_Get_Char_Index(face.Get(), text[0]);
  return true;
}

bool CIDType2Font::IsTrickyFont(const char* name) const {
  if (FontSupport::IsTrickyFontName(name)) return true;
  const auto [registry, ordering] = ReadCIDSystemInfo(mp_font_dict);
  if (ordering == "WinCharSetFFFF") return true;
  // Without a registry there is nothing to judge by, and even a native name does not count.
  if (!registry) return false;
  // Such fonts come from East Asian programs, which give them native names and registries of their own.
  const std::string_view text = name ? name : "";
  const bool has_native_name =
      std::count_if(text.begin(), text.end(), [](char c) { return c < 32 || c > 126; }) >= 3;
  const auto is_from = [&registry = *registry](const char* maker) {
    // The maker may stand anywhere in the registry.
    return registry.find(maker) != std::string::npos;
  };
  return has_native_name || !(is_from("Adobe") || is_from("Folivex"));
}

std::set<std::uint16_t> CIDType2Font::GetPresentGlyphs(const Font& composite_font, bool skip_blanks) const {
  std::set<std::uint16_t> glyphs = CIDFont::GetPresentGlyphs(composite_font, skip_blanks);
  const std::vector<std::uint16_t>& cid_to_gid = GetCIDToGIDMap();
  // Without a map, glyph indices and CIDs are the same numbers.
  if (cid_to_gid.empty()) return glyphs;
  std::set<std::uint16_t> cids;
  for (std::size_t cid = 0; cid < cid_to_gid.size(); ++cid)
    if (glyphs.contains(cid_to_gid[cid])) cids.insert(cids.end(), cid);
  return cids;
}

CIDSystemInfo ReadCIDSystemInfo(const Obj* font_dict) {
  const Obj* const info = SDF::FindDict(font_dict, SDF::e_CIDSystemInfo);
  const auto read = [info](SDF::StdName key) -> std::optional<std::string> {
    const Obj* const text = info ? info->FindObj(key) : nullptr;
    // A missing entry stays distinct from an empty string, and IsTrickyFont relies on this for the
    // registry.
    if (!text || !text->IsString()) return std::nullopt;
    // Copying by size keeps zero bytes within the string.
    return std::string(text->GetBuffer(), text->GetBuffer() + text->Size());
  };
  return {read(SDF::e_Registry), read(SDF::e_Ordering)};
}

std::vector<std::uint8_t> ReadCIDSet(const FontImpl& font) {
  // At one bit for each CID, 8192 bytes cover them all.
  return ReadStart(SDF::FindStream(font.GetDescriptor(), SDF::e_CIDSet), s_cid_count / 8);
}

std::vector<std::uint8_t> BuildCIDSet(const std::set<std::uint16_t>& cids) {
  // The set is sorted, so its last CID fixes the length.
  std::vector<std::uint8_t> bits(cids.empty() ? 0 : *cids.rbegin() / 8 + 1);
  // The highest bit of a byte is its lowest CID: CIDs 0 and 9 give the bytes 0x80 and 0x40.
  for (const std::uint16_t cid : cids) bits[cid / 8] |= 0x80 >> cid % 8;
  return bits;
}

}  // namespace flx::PDF::Fnt
