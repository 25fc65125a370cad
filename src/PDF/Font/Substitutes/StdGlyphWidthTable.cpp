/*
 * Builds the glyph widths of the standard fonts at compile time, by including one list repeatedly
 * while macros keep a single column of it and drop the rest. A lookup takes two steps: `FindTable`
 * picks the table by the font's name, and `FindWidth` searches that by the glyph's name. All
 * tables are constants with static storage, so threads share them without a lock and pointers to
 * them stay valid.
 */
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"

#include <algorithm>

namespace flx::PDF::Fnt {

namespace {

// Each inclusion picks one column of the list.
#define FLX_SYMBOL_GLYPH(name, width)
// While these two are empty, the rows of the symbol fonts vanish from the Latin tables.
#define FLX_DINGBAT_GLYPH(name, width)

// Every Courier glyph is equally wide, so the columns are ignored.
#define FLX_LATIN_GLYPH(name, ...) {name, 600},
constexpr StdGlyphWidth s_courier[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
// From here on the position of the parameter picks the font: a and b are Helvetica regular and
// bold, c to f are Times roman, bold, italic and bold italic. A mix-up would still compile and
// give wrong widths.
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, a},
constexpr StdGlyphWidth s_helvetica[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, b},
constexpr StdGlyphWidth s_helvetica_bold[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, c},
constexpr StdGlyphWidth s_times_roman[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, d},
constexpr StdGlyphWidth s_times_bold[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, e},
constexpr StdGlyphWidth s_times_italic[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
#define FLX_LATIN_GLYPH(name, a, b, c, d, e, f) {name, f},
constexpr StdGlyphWidth s_times_bold_italic[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_LATIN_GLYPH
// Now the Latin rows vanish, and the two symbol fonts take turns.
#define FLX_LATIN_GLYPH(...)

#undef FLX_SYMBOL_GLYPH
#define FLX_SYMBOL_GLYPH(name, width) {name, width},
constexpr StdGlyphWidth s_symbol[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};
#undef FLX_SYMBOL_GLYPH
#define FLX_SYMBOL_GLYPH(name, width)

#undef FLX_DINGBAT_GLYPH
#define FLX_DINGBAT_GLYPH(name, width) {name, width},
constexpr StdGlyphWidth s_dingbats[] = {
#include "PDF/Font/Substitutes/StdGlyphWidths.inc"
};

// The oblique styles share the upright tables, as slanting a glyph leaves its advance alone. Times
// has real italics and needs four tables.
constexpr struct {
  std::string_view font_name;
  StdGlyphWidthTable table;
} s_tables[] = {
    {"Courier", StdGlyphWidthTable(s_courier)},
    {"Courier-Bold", StdGlyphWidthTable(s_courier)},
    {"Courier-BoldOblique", StdGlyphWidthTable(s_courier)},
    {"Courier-Oblique", StdGlyphWidthTable(s_courier)},
    {"Helvetica", StdGlyphWidthTable(s_helvetica)},
    {"Helvetica-Bold", StdGlyphWidthTable(s_helvetica_bold)},
    {"Helvetica-BoldOblique", StdGlyphWidthTable(s_helvetica_bold)},
    {"Helvetica-Oblique", StdGlyphWidthTable(s_helvetica)},
    {"Symbol", StdGlyphWidthTable(s_symbol)},
    {"Times-Bold", StdGlyphWidthTable(s_times_bold)},
    {"Times-BoldItalic", StdGlyphWidthTable(s_times_bold_italic)},
    {"Times-Italic", StdGlyphWidthTable(s_times_italic)},
    {"Times-Roman", StdGlyphWidthTable(s_times_roman)},
    {"ZapfDingbats", StdGlyphWidthTable(s_dingbats)},
};

}  // namespace

const StdGlyphWidthTable* StdGlyphWidthTable::FindTable(std::string_view font_name) {
  for (const auto& entry : s_tables)
    if (entry.font_name == font_name) return &entry.table;
  return nullptr;
}

std::optional<std::uint16_t> StdGlyphWidthTable::FindWidth(std::string_view glyph_name) const {
  // The binary search needs the rows of each table sorted by name; a misplaced one could be missed
  // without any error. It stops at the first name that isn't smaller, which for an unknown glyph
  // is some other name or the end, hence the check below.
  const auto found =
      std::lower_bound(m_entries.begin(), m_entries.end(), glyph_name,
                       [](const StdGlyphWidth& entry, std::string_view name) { return entry.name < name; });
  if (found == m_entries.end() || found->name != glyph_name) return std::nullopt;
  return found->width;
}

}  // namespace flx::PDF::Fnt
