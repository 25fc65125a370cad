/*
 * Gives the character codes that pages show a glyph in new font parts, and encodes these as
 * OpenType fonts. Find asks the latest part of the font for the code, and MapCharCode makes a
 * record when it first sees one. If the part is full or already encoded, Find starts another.
 * Parts wait in a queue in the order of their creation, and Encode later walks the codes in the
 * order of their glyph numbers.
 */
#include "PDF2XPS/Package/FontParts.h"

#include <cmath>
#include <iterator>

#include "Common/Exception.h"
#include "PDF/Edit/Optimize/FontUsage.h"
#include "PDF/Font/Creation/OpenTypeCreator.h"
#include "SDF/Ownership.h"
#include "XPS/PackageWriterContext.h"

namespace flx::pdf2xps {
namespace {

// A character map of single characters stays within its 64 KB.
constexpr std::size_t s_most_units = 6000;
// Glyph numbers have 16 bits. With this limit the highest is 60000.
constexpr std::size_t s_most_glyphs = 60000;

// XML has no control characters, and viewers count white space in ways of their own.
char16_t MakeWritable(char16_t unit) {
  if (unit == '\t' || unit == '\n' || unit == '\r') return ' ';
  return unit < ' ' || (unit >= 0x7F && unit < 0xA0) || unit >= 0xFFFE ? 0xFFFD : unit;
}

bool IsHighSurrogate(char16_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool IsLowSurrogate(char16_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

std::u16string MapToText(const PDF::Font& font, std::uint32_t code) {
  char16_t units[10];
  int count = 0;
  font.MapToUnicode(code, units, std::size(units), count);
  std::u16string text;
  for (int i = 0; i < count; ++i) {
    // A whole surrogate pair is kept as it is. Half of one can't be written in XML and becomes
    // U+FFFD.
    if (IsHighSurrogate(units[i]) && i + 1 < count && IsLowSurrogate(units[i + 1])) {
      text.append(units + i, 2);
      ++i;
    } else {
      text += IsHighSurrogate(units[i]) || IsLowSurrogate(units[i]) ? u'\xFFFD' : MakeWritable(units[i]);
    }
  }
  // Empty text is tested first, since units[0] may not have been set when the count is 0.
  if (text.empty() || units[0] == 0) text = u'\xFFFD';
  return text;
}

// Viewers draw such a character on its own, as one glyph and in its place.
bool StandsAlone(char16_t c) {
  if (c == 0xAD || (c >= 0x2000 && c < 0x2010) || (c >= 0x2028 && c < 0x2030)) return false;
  // The gaps leave out combining marks, such as 0x300 to 0x36F, and scripts whose letters join or
  // change places, such as Arabic. Their glyphs are named by index.
  return c < 0x300 || (c >= 0x370 && c < 0x530 && !(c >= 0x483 && c < 0x48A)) ||
         (c >= 0x1E00 && c < 0x2100) || (c >= 0x2100 && c < 0x2C00) || (c >= 0x3001 && c < 0x302A) ||
         (c >= 0x3041 && c < 0x3099) || (c >= 0x309B && c < 0xA000) || (c >= 0xAC00 && c < 0xD7A4) ||
         (c >= 0xFF01 && c < 0xFFA0);
}

int FindUnitsPerEm(const PDF::Font& font) {
  const int units = font.GetType() == PDF::Font::e_Type3 ? 0 : font.GetUnitsPerEm();
  return units > 0 ? units : 1000;
}

}  // namespace

FontPart::FontPart(const PDF::Font& font, std::string part_name)
    : m_font(font), m_units_per_em(FindUnitsPerEm(font)), m_part_name(std::move(part_name)) {}

double FontPart::GetEmSize(const PDF::Font& font) {
  if (font.GetType() != PDF::Font::e_Type3) return 1;
  const double size = font.GetMaxWidth() * std::fabs(font.GetType3FontMatrix().m_a);
  return size > 0 && std::isfinite(size) ? size : 1;
}

const CodeRecord* FontPart::MapCharCode(std::uint32_t code) {
  const auto known = m_records.find(code);
  if (known != m_records.end()) return &known->second;
  if (m_is_written || m_codes.size() >= s_most_glyphs) return nullptr;
  // Must come before the code is added: the glyph number is the count of codes plus one. The first
  // code gets glyph 1, as glyph 0 is the one for missing characters.
  CodeRecord record = MakeRecord(code);
  m_codes.push_back(code);
  // Callers may keep the pointer while codes are added, because an unordered_map doesn't move its
  // elements.
  return &m_records.emplace(code, std::move(record)).first->second;
}

CodeRecord FontPart::MakeRecord(std::uint32_t code) {
  CodeRecord record;
  record.glyph = static_cast<std::uint16_t>(m_codes.size() + 1);
  record.text = MapToText(m_font, code);
  const int units_per_em = CFF::OpenTypeCreator::GetUnitsPerEm(m_units_per_em);
  const double unit =
      m_font.GetType() == PDF::Font::e_Type3 ? std::fabs(m_font.GetType3FontMatrix().m_a) : 0.001;
  // For a Type 3 font with a matrix scale of 0.001 and a greatest width of 1500, the em size is
  // 1.5, so a width of 750 gives 750 * 0.001 / 1.5 = 0.5 em.
  const double width = m_font.GetWidth(code) * unit / GetEmSize(m_font);
  // Rounded to whole units of the part, so that pages count with the advance that the font has: at
  // 1000 units, 0.3337 becomes 0.334. Negative widths become 0.
  record.width = std::max(0.0, std::round(width * units_per_em)) / units_per_em;
  record.needs_index = !ChooseUnit(record);
  return record;
}

// Whether it is the text itself.
bool FontPart::ChooseUnit(CodeRecord& record) {
  if (m_units.size() >= s_most_units) return false;
  const char16_t unit = record.text.front();
  // The first code takes the character. If a second code also means "A", try_emplace fails, and it
  // goes on to a private unit such as 0xE000.
  if (record.text.size() == 1 && unit != 0xFFFD && m_units.try_emplace(unit, record.glyph).second) {
    record.unit = unit;
    return StandsAlone(unit);
  }
  // Text of the font may itself have claimed private units, so taken ones are skipped. After
  // 0xF8FF the unit stays 0, and the index alone leads to the glyph.
  while (m_next_private_unit < 0xF900 && !m_units.try_emplace(m_next_private_unit, record.glyph).second)
    ++m_next_private_unit;
  if (m_next_private_unit < 0xF900) record.unit = m_next_private_unit++;
  return false;
}

std::vector<std::uint8_t> FontPart::Encode(std::size_t segment_limit) {
  m_is_written = true;
  CFF::OpenTypeCreator creator(m_units_per_em, segment_limit);
  PDF::GlyphOutline outline;
  for (const std::uint32_t code : m_codes) {
    try {
      if (m_font.GetType() == PDF::Font::e_Type3 || !m_font.GetGlyphPath(code, outline, true))
        outline.Clear();
    } catch (const Common::BadAllocException&) {
      // Lack of memory is passed on, while another failure costs just this outline.
      throw;
    } catch (const Common::Exception&) {
      outline.Clear();
    }
    const CodeRecord& record = m_records.at(code);
    // Blank glyphs are added too, since the records count one glyph for each code.
    creator.AddGlyph(record.unit, record.width * m_units_per_em, outline);
  }
  // All have different names, or viewers take one for the other.
  const std::size_t slash = m_part_name.rfind('/') + 1;
  const std::string name = "Generic" + m_part_name.substr(slash, m_part_name.rfind('.') - slash);
  return creator.WriteFont(name + "-Regular", name);
}

FontParts::Entry FontParts::Find(const PDF::Font& font, std::uint32_t code) {
  FontPart*& latest = m_latest[font.GetSerial()];
  if (latest) {
    if (const CodeRecord* const record = latest->MapCharCode(code)) return {latest, record};
  }
  m_parts.push_back(
      std::make_unique<FontPart>(font, m_context.NewPartName(xps::PackageWriterContext::e_font)));
  // Has to be read before latest changes. Known codes go into a font's first part; later parts
  // start empty and take what is asked for.
  const bool is_first = !latest;
  latest = m_parts.back().get();
  if (is_first) AddKnownCodes(*latest, font);
  m_pending.push_back(latest);
  return {latest, latest->MapCharCode(code)};
}

void FontParts::AddKnownCodes(FontPart& part, const PDF::Font& font) const {
  // The usage is keyed by object number, so a font without a reference can't be looked up and gets
  // its codes one by one.
  const SDF::Obj* const reference = mp_usage ? SDF::GetReference(font.GetSDFObj()) : nullptr;
  if (!reference) return;
  const auto codes = mp_usage->GetFonts().find(reference->GetObjNum());
  if (codes == mp_usage->GetFonts().end()) return;
  for (const PDF::Fnt::CharCode& code : codes->second.GetAll()) part.MapCharCode(code.value);
}

FontPart* FontParts::TakePending() {
  if (m_pending.empty()) return nullptr;
  FontPart* const part = m_pending.front();
  m_pending.pop_front();
  return part;
}

}  // namespace flx::pdf2xps
