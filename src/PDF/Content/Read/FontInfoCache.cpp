/*
 * Measures the glyphs of a font and keeps the results for all threads. A lookup that misses goes
 * to AddGlyph, where MeasureGlyph finds the text, then the ink, from an outline or by walking a
 * Type 3 procedure, and then the cell from ink and metrics. GetCharBBox and GetTextBBox place the
 * stored ink on the page. A Type 3 procedure can show text itself, so measuring may come back to
 * GetTextBBox for another font.
 */
#include "PDF/Content/Read/FontInfoCache.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

constexpr int s_max_text_units = 32;

void Include(std::optional<Rect>& all, const Rect& box) {
  if (all) {
    all->Unite(box);
  } else {
    all = box;
  }
}

// Finds the box around what a Type 3 glyph paints.
class GlyphProcMeasurer final : ContentWalker {
public:
  std::optional<Rect> MeasureContent(IElementReader& reader) {
    Walk(reader, Rect(-1e7, -1e7, 1e7, 1e7), 1 << 12);
    return m_painted;
  }

private:
  void Visit(const Element& element) override {
    const bool paints = IsPaintingElement(element), clips = IsClippingElement(element);
    Rect box;
    if (!(paints || clips) || !GetBox(element, box)) return;
    // The clip is narrowed only afterwards, so an element that both paints and clips is measured
    // against the clip as it was before. With a clip from 0 to 100, a box from 50 to 150 counts up
    // to 100.
    if (Rect visible; paints && visible.IntersectRect(box, GetClip())) Include(m_painted, visible);
    if (clips) NarrowClip(box);
  }

  bool GetBox(const Element& element, Rect& box) const {
    // The glyphs of another Type 3 font could lead back to this one.
    if (element.GetType() == Element::e_text)
      return element.GetGState()->GetFont().GetType() != Font::e_Type3 && GetTextBBox(element, box);
    if (element.GetBBox(box)) return true;
    // A shading without a box of its own fills the clip. Anything else without one is left out, as
    // the result is then false.
    box = GetClip();
    return element.GetType() == Element::e_shading;
  }

  std::optional<Rect> m_painted;
};

std::optional<Rect> MeasureType3Glyph(const Font& font, std::uint32_t code) {
  SDF::Obj* const procedure = font.GetType3GlyphStream(code);
  if (!procedure) return std::nullopt;
  ElementReader reader;
  reader.Begin(procedure, SDF::FindDict(font.GetSDFObj(), SDF::e_Resources), nullptr, true);
  const std::optional<Rect> box = GlyphProcMeasurer().MeasureContent(reader);
  if (!box) return std::nullopt;
  return TransformRectBBox(font.GetType3FontMatrix(), *box);
}

std::optional<Rect> MeasureOutline(const Font& font, std::uint32_t code) {
  thread_local GlyphOutline outline;
  outline.Clear();
  font.GetGlyphPath(code, outline, true);
  Rect box;
  if (!GetPathBBox({outline.operators, outline.points}, box) || box.x1 == box.x2 || box.y1 == box.y2)
    return std::nullopt;
  const std::uint16_t units = font.GetUnitsPerEm();
  const double scale = 1.0 / (units != 0 ? units : 1000);
  // The path has y pointing down, so the signs change and the two edges swap places. With 1000
  // units, y from -700 to 200 becomes -0.2 to 0.7.
  return Rect(box.x1 * scale, -box.y2 * scale, box.x2 * scale, -box.y1 * scale);
}

std::optional<Rect> MeasureInk(const Font& font, std::uint32_t code) {
  try {
    return font.GetType() == Font::e_Type3 ? MeasureType3Glyph(font, code) : MeasureOutline(font, code);
  } catch (const Common::BadAllocException&) {
    // Lack of memory says nothing about the glyph. Passing it on keeps AddGlyph from storing a
    // glyph without ink for good.
    throw;
  } catch (const Common::Exception&) {
    // A damaged glyph still has its advance and its text.
    return std::nullopt;
  }
}

double GetAdvance(const Font& font, std::uint32_t code) {
  // Type 3 widths are in glyph space, others in thousandths: 500 gives 0.5, and so does a Type 3
  // width of 50 with an m_a of 0.01.
  return font.GetWidth(code) * (font.GetType() == Font::e_Type3 ? font.GetType3FontMatrix().m_a : 0.001);
}

struct VerticalMetrics {
  VerticalMetrics(const Font& font, std::uint32_t code) {
    // Fills in pen_x and top as well. The advance is normally negative: with a top of 880 and an
    // advance of -1000 the glyph runs from 0.88 down to -0.12.
    const double advance = font.GetDescendant().GetVerticalAdvance(font.MapToCID(code), pen_x, top);
    pen_x /= 1000;
    top /= 1000;
    bottom = top + advance / 1000;
  }
  double pen_x, top, bottom;
};

GlyphInfo MeasureGlyph(const Font& font, std::uint32_t code) {
  GlyphInfo glyph;
  glyph.code = code;
  char16_t units[s_max_text_units] = {u'\uFFFD'};
  int count = 0;
  glyph.is_mapped = font.MapToUnicode(code, units, s_max_text_units, count);
  glyph.text.assign(units, std::max(count, 1));

  const std::optional<Rect> ink = MeasureInk(font, code);
  glyph.has_outline = ink.has_value();
  glyph.ink = ink.value_or(Rect());
  if (font.IsHorizontalMode()) {
    const double advance = GetAdvance(font, code);
    // An advance of 0.5 with ink from 0.05 to 0.6 gives a cell from 0 to 0.6 and an overhang of
    // 0.1. A negative advance puts the start of the cell left of 0.
    glyph.cell =
        Rect(std::min(advance, 0.0), glyph.ink.y1, std::max({advance, glyph.ink.x2, 0.0}), glyph.ink.y2);
    if (advance > 0) glyph.overhang = glyph.cell.x2 - advance;
  } else {
    const VerticalMetrics metrics(font, code);
    glyph.cell = Rect(glyph.ink.x1, std::min(metrics.bottom, glyph.ink.y1), glyph.ink.x2, metrics.top);
    glyph.cell.Normalize();
    glyph.pen_x = metrics.pen_x;
  }
  if (!ink) glyph.cell = GetNominalGlyphBox(font, glyph);
  return glyph;
}

// No letter reaches so far from the line, in parts of the font's size, whatever the font says of itself. Some
// claim the height of a page.
constexpr double s_highest = 1.5, s_lowest = -0.75;

// A Type 3 font may have any scale.
bool IsFarTooHigh(const Rect& box) {
  constexpr double most_heights = 8;
  return box.x2 > 0 && box.y2 - box.y1 > most_heights * box.x2;
}

// Subsets often have no other character map than one of the codes of the PDF font.
bool MapsOnlyCodes(const Font& font) {
  std::uint32_t count = 0, flags = 0;
  font.GetCmapInfo(count, flags);
  if (flags & Font::e_windows_unicode_cmap) return false;
  return flags & Font::e_windows_symbol_cmap || (flags & Font::e_mac_roman_cmap && count == 1);
}

// By the glyph indexes of the embedded program. Empty when that doesn't know them.
std::vector<char16_t> ReadShownCharacters(const Font& font) {
  Filters::MemoryFilter glyph_indexes(0, false);
  Filters::FilterWriter writer(glyph_indexes);
  font.WriteFontEncodingSimple(writer);
  if (MapsOnlyCodes(font.GetType() == Font::e_Type0 ? font.GetDescendant() : font)) return {};
  const std::span<const std::uint8_t> bytes = glyph_indexes.GetData();
  std::vector<char16_t> characters;
  // Each entry is two bytes, high byte first, and its place is the character. Going down from the
  // top lets the lowest character win when several share a glyph, such as U+0020 over U+00A0.
  // Character 0 isn't read, as 0 means unknown.
  for (std::size_t unit = bytes.size() / 2; unit-- > 1;) {
    const std::size_t glyph = bytes[2 * unit] << 8 | bytes[2 * unit + 1];
    if (glyph == 0) continue;
    characters.resize(std::max(characters.size(), glyph + 1));
    characters[glyph] = static_cast<char16_t>(unit);
  }
  return characters;
}

}  // namespace

std::shared_ptr<FontInfoCache> FontInfoCache::Get(const Font& font) {
  // The cast checks nothing, so a font's notes must hold no other type than this cache.
  return std::static_pointer_cast<FontInfoCache>(
      font.GetNotes([]() -> std::shared_ptr<void> { return std::make_shared<FontInfoCache>(); }));
}

const GlyphInfo& FontInfoCache::AddGlyph(const Font& font, std::uint32_t code) {
  std::unique_lock lock(m_mutex);
  auto found = m_glyphs.find(code);
  if (found == m_glyphs.end()) {
    // Measuring takes the locks of fonts and documents.
    lock.unlock();
    GlyphInfo glyph = MeasureGlyph(font, code);
    lock.lock();
    // Another thread may have measured the same code meanwhile. try_emplace then keeps that glyph,
    // to which pointers may already be out, and this one is dropped.
    found = m_glyphs.try_emplace(code, std::move(glyph)).first;
  }
  // Code 0x12345 has page 0x23 and slot 0x45, and so has 0x2345. The later one takes the slot; the
  // other is then found in m_glyphs, whose elements don't move when it grows.
  std::atomic<Slots*>& page = m_pages[code >> 8 & 0xFF];
  if (!page) page = m_owned_pages.emplace_back(std::make_unique<Slots>()).get();
  (*page)[code & 0xFF] = &found->second;
  return found->second;
}

char16_t FontInfoCache::FindShownCharacter(const Font& font, std::uint32_t code) {
  if (!font.IsEmbedded() || font.GetType() == Font::e_Type3) return 0;
  // Filled once and not changed after, so it is read without the lock. If the reading throws, the
  // next call tries again.
  std::call_once(m_has_characters, [&] { m_characters = ReadShownCharacters(font); });
  std::uint32_t glyph = 0;
  const bool is_known = font.GetGlyphIndex(font.IsSimple() ? code : font.MapToCID(code), glyph);
  return is_known && glyph < m_characters.size() ? m_characters[glyph] : 0;
}

double GetTypicalWidth(const Font& type3_font) {
  std::vector<double> widths;
  for (std::uint32_t code = 0; code < 256; ++code)
    if (const double width = type3_font.GetWidth(code); width != 0) widths.push_back(std::fabs(width));
  if (widths.empty()) return 0;
  // The middle one, so a few very wide glyphs hardly matter: of 40, 50, 60 and 500 the one at
  // index 2 is 60, and an m_a of 0.01 makes that 0.6.
  const auto median = widths.begin() + std::ssize(widths) / 2;
  std::nth_element(widths.begin(), median, widths.end());
  return *median * std::fabs(type3_font.GetType3FontMatrix().m_a);
}

Rect GetNominalGlyphBox(const Font& font, const GlyphInfo& glyph) {
  Rect box(0, -0.35, GetAdvance(font, glyph.code), 0.95);
  if (font.GetType() == Font::e_Type3) {
    const Rect stated = TransformRectBBox(font.GetType3FontMatrix(), font.GetBBox());
    const Rect& heights = stated.x1 < stated.x2 && stated.y1 < stated.y2 ? stated : glyph.ink;
    box = Rect(0, heights.y1, box.x2 != 0 ? box.x2 : glyph.ink.x2, heights.y2);
    if (IsFarTooHigh(box)) {
      // A typical width of 0.5 gives a size of 1, so a box from 0 to 10 is cut to 1.5, or to the
      // top of the ink if that is higher.
      const double size = 2 * GetTypicalWidth(font);
      box.y1 = std::max(box.y1, std::min(s_lowest * size, glyph.ink.y1));
      box.y2 = std::min(box.y2, std::max(s_highest * size, glyph.ink.y2));
    }
  } else if (!font.IsHorizontalMode()) {
    const VerticalMetrics metrics(font, glyph.code);
    box = Rect(0, metrics.bottom, box.x2, metrics.top);
  } else if (const double ascent = font.GetAscent(), descent = font.GetDescent();
             std::fabs(ascent - descent) >= 1) {
    // Some have the wrong signs.
    box = Rect(0, std::clamp(descent / 1000, s_lowest, s_highest), box.x2,
               std::clamp(ascent / 1000, s_lowest, s_highest));
  }
  box.Normalize();
  return box;
}

bool GetCharBBox(FontInfoCache& cache, const Element& text, const CharData& character, Rect& box,
                 QuadPoint& quad) {
  const GState& state = *text.GetGState();
  const GlyphInfo& glyph = cache.GetGlyphMetrics(state.GetFont(), character.char_code);
  if (!glyph.has_outline) return false;
  const double size = state.GetFontSize();
  // At size 12 and a horizontal scale of 50, the ink's width is multiplied by 6 and its height by
  // 12.
  const Common::Matrix2D placement(size * state.GetHorizontalScale() / 100, 0, 0, size, character.x,
                                   character.y);
  box = glyph.ink;
  TransformRectToQuad(box, text.GetCTM() * text.GetTextMatrix() * placement, quad);
  return true;
}

bool GetTextBBox(const Element& text, Rect& box) {
  const GState& state = *text.GetGState();
  const std::shared_ptr<FontInfoCache> cache = FontInfoCache::Get(state.GetFont());
  std::optional<Rect> all;
  for (CharIterator character = text.GetCharIterator(); character.HasNext(); ++character) {
    Rect ink;
    if (QuadPoint quad; GetCharBBox(*cache, text, *character, ink, quad)) Include(all, ink);
  }
  if (!all) return false;
  box = *all;
  if (IsStrokingMode(state.GetTextRenderMode())) {
    // The reach of a round pen along each axis of the page.
    const Common::Matrix2D& ctm = text.GetCTM();
    // The line width is in user space, so only the CTM counts, not the font size. A width of 3
    // under a CTM that doubles adds 3 on each side.
    const double radius = std::fabs(state.GetLineWidth()) / 2;
    box.Inflate(std::hypot(ctm.m_a, ctm.m_c) * radius, std::hypot(ctm.m_b, ctm.m_d) * radius);
  }
  return true;
}

}  // namespace flx::PDF
