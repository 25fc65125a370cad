/*
 * Places the glyphs of an XPS run and writes them as PDF text, with fonts that are loaded once and
 * shared between runs. Place loads the font, matches glyphs to characters and works out positions;
 * Write then turns the finished run into strings on a level. Meanwhile the text each glyph stands
 * for gathers in m_texts, by font dictionary. WriteTexts puts these texts into the fonts, so it
 * has to follow the runs whose texts it should include.
 */
#include "XPS2PDF/GlyphConversion.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/SharedResource.h"
#include "XPS/Elements/Glyphs.h"
#include "XPS/Package.h"
#include "XPS/Values.h"
#include "XPS/XPSFont.h"
#include "XPS2PDF/Level.h"

namespace flx::XPSImport {
namespace {

constexpr std::size_t s_glyph_limit = 0x10000;
// A point one em above the baseline moves this part of an em to the right.
constexpr double s_italic_shear = 0.364;
// Of the em, for glyphs without an advance of their own.
constexpr double s_bold_widening = 0.02;

// The character that starts at the position, and how many units it has.
char32_t ReadCharacter(const std::u16string& text, std::size_t position, std::size_t& count) {
  const char16_t first = text[position];
  count = 1;
  // A surrogate without its partner is returned as it is, as one unit. A pair is joined: 0xD83D
  // and 0xDE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600, in two units.
  if ((first & 0xFC00) != 0xD800 || position + 1 >= text.size() || (text[position + 1] & 0xFC00) != 0xDC00)
    return first;
  count = 2;
  return 0x10000 + ((first & 0x3FF) << 10) + (text[position + 1] & 0x3FF);
}

// The part, and after a "#" the number of the face.
std::uint32_t SplitFontUri(std::string& uri) {
  const std::size_t hash = uri.rfind('#');
  if (hash == uri.npos) return 0;
  // Read before the cut, which removes these characters: "a.ttc#1" gives face 1 and leaves
  // "a.ttc". A number too large or too small for the type ends at its limit.
  const double face = xps::ParseNumber(uri.c_str() + hash + 1);
  uri.resize(hash);
  return Common::SaturatedInteger<std::uint32_t>(face);
}

std::string ToLowerCase(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return text;
}

// In hundredths of the em.
struct VerticalMeasures {
  double advance = 100, descender = 20;
};

VerticalMeasures MeasureVertically(const ImportedFont& font, std::uint16_t glyph) {
  try {
    return {font.measures->GetGIDVertAdvance(glyph), font.measures->GetGIDDescender(glyph)};
  } catch (const Common::Exception&) {
    return {};  // The font lacks the glyph.
  }
}

}  // namespace

double ImportedFont::GetWidth(std::uint16_t glyph) {
  // Widths are in thousandths of the em, and -1 marks one not asked for yet. Negative widths are
  // stored as 0, or they would look unasked. Doubling the size keeps rising glyph numbers from
  // copying the list each time.
  if (widths.size() <= glyph) widths.resize(std::max<std::size_t>(glyph + 1, 2 * widths.size()), -1);
  if (widths[glyph] < 0) widths[glyph] = static_cast<float>(std::max(font.GetWidth(glyph), 0.0));
  return widths[glyph];
}

ImportedFont& GlyphConversion::GetFont(const std::string& font_uri, xps::Package& package) {
  std::string part_name = font_uri;
  const std::uint32_t face = SplitFontUri(part_name);
  // Names that differ only in the case of ASCII letters share a font, while faces of one file stay
  // apart.
  const std::string key = ToLowerCase(part_name) + '#' + std::to_string(face);
  auto found = m_fonts.find(key);
  if (found == m_fonts.end()) {
    // The empty entry goes in first and stays if loading throws. Later runs with this font then
    // fail at the check below, without reading it again.
    found = m_fonts.emplace(key, nullptr).first;
    const xps::XPSFont& measures = package.GetFont(part_name + '#' + std::to_string(face));
    const std::vector<std::uint8_t>& bytes = measures.GetData();
    const bool font_stream = !bytes.empty();
    FLX_CHECK_WITH_TEXT(Common::Exception, font_stream, "font_stream.get()",
                        "Invalid font part " + part_name);
    const std::size_t first_new = m_doc.GetImpl().GetXRefTable().Size();
    Filters::ExtBufInputFilter input(bytes);
    auto font = std::make_unique<ImportedFont>();
    font->font = PDF::Font::CreateCIDTrueTypeFont(m_doc, input, face);
    font->dict = font->font.GetSDFObj();
    font->measures = &measures;
    // An object number below the old table size means that the dictionary was in the document
    // before this call. If it isn't one of those noted here, it may carry texts of earlier
    // content, which WriteFontTexts must then keep.
    if (font->dict->GetObjNum() < first_new && !m_texts.contains(font->dict))
      m_texts[font->dict].keeps_all = true;
    found->second = std::move(font);
  }
  FLX_CHECK_WITH_TEXT(Common::Exception, found->second, "font_stream.get()",
                      "Invalid font part " + part_name);
  return *found->second;
}

// A cluster is so many units of the text that so many glyphs stand for. Its last glyph gets the text.
void GlyphConversion::CollectGlyphs(const xps::Glyphs& glyphs, const ImportedFont& font) {
  const std::u16string& text = glyphs.GetText().Units();
  const std::vector<xps::GlyphIndex>& entries = glyphs.GetIndices();
  FontTexts& font_texts = m_texts[font.dict];
  const auto record = [&](std::uint16_t glyph, std::u16string_view units) {
    // Glyph 0 stands for a missing character and gets no text. For the others the first text that
    // isn't empty wins; an empty one is noted just for a new glyph, so that the font can be asked
    // for its own later.
    if (glyph == 0) return;
    const auto [place, is_new] = font_texts.texts.try_emplace(glyph);
    if (!place->second.empty() || (units.empty() && !is_new)) return;
    place->second = units;
    font_texts.is_changed = true;
  };

  m_source_glyphs.clear();
  std::size_t position = 0;
  for (std::size_t i = 0; i < entries.size();) {
    // A count of 0 is taken as 1, so the loop always moves on, and a count past the end is cut.
    const std::size_t glyph_end =
        std::min(i + std::max<std::size_t>(entries[i].glyph_count, 1), entries.size());
    std::size_t unit_count = entries[i].code_units;
    if (position < text.size()) {
      std::size_t character_size = 1;
      ReadCharacter(text, position, character_size);
      // At least the whole first character, so a surrogate pair isn't split, and at most what is
      // left of the text.
      unit_count = std::min(std::max(unit_count, character_size), text.size() - position);
    } else {
      unit_count = 0;
    }
    std::size_t next_character = position;
    for (; i < glyph_end; ++i) {
      std::uint32_t glyph = entries[i].glyph_index;
      std::size_t character_size = 0;
      if (!entries[i].has_index) {
        // Entries without an index take the cluster's characters one by one; when these run out,
        // an entry gives no glyph.
        if (next_character >= position + unit_count) continue;
        glyph = font.measures->FindGlyph(ReadCharacter(text, next_character, character_size));
      }
      next_character += character_size;
      m_source_glyphs.push_back({static_cast<std::uint16_t>(glyph), i});
      record(static_cast<std::uint16_t>(glyph), i + 1 == glyph_end
                                                    ? std::u16string_view(text).substr(position, unit_count)
                                                    : std::u16string_view());
    }
    position += unit_count;
  }
  // Text beyond the entries gets one glyph for each character. The entry number is one past the
  // last, which Place reads as having no entry.
  for (std::size_t size = 0; position < text.size(); position += size) {
    const auto glyph =
        static_cast<std::uint16_t>(font.measures->FindGlyph(ReadCharacter(text, position, size)));
    m_source_glyphs.push_back({glyph, entries.size()});
    record(glyph, std::u16string_view(text).substr(position, size));
  }
}

GlyphRun GlyphConversion::Place(const xps::Glyphs& glyphs, xps::Package& package) {
  GlyphRun run;
  run.em_size = glyphs.GetFontRenderingEmSize();
  // Written this way round, the test also turns away a size that isn't a number.
  if (!(run.em_size > 0)) return run;
  run.font = &GetFont(glyphs.GetFontUri(), package);
  run.is_sideways = glyphs.IsSideways();
  const xps::Glyphs::StyleSimulations style = glyphs.GetStyleSimulations();
  run.is_bold = style == xps::Glyphs::e_bold || style == xps::Glyphs::e_bold_italic;
  run.is_italic = style == xps::Glyphs::e_italic || style == xps::Glyphs::e_bold_italic;
  CollectGlyphs(glyphs, *run.font);

  static const xps::GlyphIndex no_entry;
  const double hundredth = run.em_size / 100;
  const double direction = glyphs.GetBidiLevel() % 2 != 0 ? -1 : 1;
  const xps::Point origin = glyphs.GetFontOrigin();
  // In hundredths of the em, counted in the reading direction.
  double pen = 0;
  run.glyphs.reserve(m_source_glyphs.size());
  for (const SourceGlyph& source : m_source_glyphs) {
    const xps::GlyphIndex& entry =
        source.entry < glyphs.GetIndices().size() ? glyphs.GetIndices()[source.entry] : no_entry;
    const double width = run.font->GetWidth(source.glyph) / 10;
    VerticalMeasures vertical;
    if (run.is_sideways) vertical = MeasureVertically(*run.font, source.glyph);
    const double natural_advance = run.is_sideways ? vertical.advance : width;

    Common::Point point{pen + entry.u_offset, -entry.v_offset};
    // From right to left the pen is at the glyph's right edge. With the pen at 100 and an advance
    // of 50, x becomes -150, the left edge, from which the glyph is drawn back to -100.
    if (direction < 0) point.x += natural_advance;
    point.x *= direction;
    if (run.is_sideways) {
      // A turned glyph has its top to the left. With an advance of 100 and a descender of 20 its
      // baseline lies at 80, leaving 20 to the right of it; half the width centres it on the line.
      point.x += vertical.advance - vertical.descender;
      point.y += width / 2;
    }
    run.glyphs.push_back({source.glyph, {origin.x + point.x * hundredth, origin.y + point.y * hundredth}});
    // An advance in the entry replaces the natural one, bold widening included.
    pen += entry.has_advance ? entry.advance : natural_advance + (run.is_bold ? 100 * s_bold_widening : 0);
  }
  if (run.glyphs.empty()) return run;

  // Without a look at the outlines: about as high as a line, and as long as the pen went.
  const Common::Point first = run.glyphs.front().point;
  run.box = {first.x, first.y, first.x, first.y};
  const double em = run.em_size;
  for (const PlacedGlyph& glyph : run.glyphs) {
    const double width = run.font->GetWidth(glyph.glyph) / 1000 * em;
    const auto [x, y] = glyph.point;
    run.box.Unite(run.is_sideways ? PDF::Rect(x - 0.9 * em, y - width, x + 0.25 * em, y)
                                  : PDF::Rect(x, y - 0.9 * em, x + width, y + 0.25 * em));
  }
  return run;
}

void GlyphConversion::Write(const GlyphRun& run, Level& level) {
  level.GetWriter().WriteElement(level.GetBuilder().CreateTextBegin(run.font->font, run.em_size));
  try {
    WriteStrings(run, level);
  } catch (...) {
    // The rest of the page must not become a part of the text.
    level.GetWriter().WriteElement(level.GetBuilder().CreateTextEnd());
    throw;
  }
  level.GetWriter().WriteElement(level.GetBuilder().CreateTextEnd());
}

void GlyphConversion::WriteStrings(const GlyphRun& run, Level& level) {
  PDF::ElementBuilder& builder = level.GetBuilder();
  PDF::ElementWriter& writer = level.GetWriter();
  const double em = run.em_size;

  const double shear = run.is_italic ? s_italic_shear : 0;
  std::u16string codes;
  Common::Point pen;
  for (std::size_t i = 0; i < run.glyphs.size();) {
    const Common::Point start = run.glyphs[i].point;
    // Sideways glyphs each need their own matrix. The heights can be compared exactly, as the pen
    // copies its height from a glyph.
    const bool is_new_line = i == 0 || run.is_sideways || start.y != pen.y;
    // Viewers move by the font's widths, and by whole thousandths in between.
    const double adjustment = is_new_line ? 0 : std::round((pen.x - start.x) * 1000 / em);
    // The pen takes the rounded move, as a viewer does, so rounding errors don't add up. With an
    // em of 10, the pen at 50 and the glyph at 51.004, the adjustment is -100 and the pen goes to
    // 51; the 0.004 left over counts in the next string.
    pen = is_new_line ? start : Common::Point{pen.x - adjustment / 1000 * em, pen.y};
    codes.clear();
    // Takes at least one glyph, then goes on while the next lies within a thousandth of the em of
    // where the font's widths lead.
    do {
      codes.push_back(run.glyphs[i].glyph);
      pen.x += run.font->GetWidth(run.glyphs[i].glyph) / 1000 * em;
      ++i;
    } while (i < run.glyphs.size() && !run.is_sideways && run.glyphs[i].point.y == pen.y &&
             std::fabs(run.glyphs[i].point.x - pen.x) * 1000 < em);

    PDF::Element* const text = builder.CreateUnicodeTextRun(codes);
    if (is_new_line && run.is_sideways) {
      // The page's y axis points down, so both matrices turn the letters over to stand upright;
      // this one also gives them a quarter turn.
      text->SetTextMatrix(0, -1, -1, 0, start.x, start.y);
    } else if (is_new_line) {
      text->SetTextMatrix(1, 0, shear, -1, start.x, start.y);
    }
    if (adjustment != 0) text->SetPosAdjustment(adjustment);
    writer.WriteElement(text);
  }
}

void GlyphConversion::WriteTexts() {
  for (auto& [font_dict, texts] : m_texts) {
    if (texts.is_changed) WriteFontTexts(*font_dict, texts);
    texts.is_changed = false;
  }
  // Made anew from their dictionaries, so that they take up the changed texts.
  for (auto& [key, font] : m_fonts) {
    if (font) font->font = PDF::Font(font->dict);
  }
}

void GlyphConversion::WriteFontTexts(SDF::Obj& font_dict, FontTexts& font_texts) {
  const PDF::Font font(&font_dict);
  PDF::Fnt::TextsByCode texts;
  const auto add_known_text = [&](std::uint16_t glyph) {
    char16_t units[32];
    int count = 0;
    if (font.MapToUnicode(glyph, units, std::size(units), count) && count > 0)
      texts[{glyph, 2}].assign(units, count);
  };
  // The new map replaces the old one whole, so what the font knew is collected first. Texts from
  // the runs come after and win.
  for (std::size_t glyph = 1; font_texts.keeps_all && glyph < s_glyph_limit; ++glyph)
    add_known_text(static_cast<std::uint16_t>(glyph));
  for (const auto& [glyph, text] : font_texts.texts) {
    if (text.empty()) {
      // No run gave this glyph a text, so what the font itself knows is kept, if there is any.
      add_known_text(glyph);
    } else {
      texts[{glyph, 2}] = text;
    }
  }
  const std::string cmap = PDF::Fnt::FormatToUnicodeCMap(texts);
  SDF::Obj* const stream = font_dict.FindObj("ToUnicode");
  if (stream && stream->IsStream()) {
    // Changed in place, so that whatever refers to this stream gets the new map too.
    stream->SetStreamData({reinterpret_cast<const std::uint8_t*>(cmap.data()), cmap.size()},
                          std::make_unique<Filters::FlateEncode>(nullptr));
  } else {
    font_dict.Put("ToUnicode", PDF::Fnt::CreateToUnicodeCMap(m_doc, texts));
  }
  // Whoever asks for the font again must see the new texts.
  const std::lock_guard lock(SDF::GetResourceMutex());
  m_doc.GetImpl().GetSharedResources().Forget(*font_dict.GetDirect());
}

}  // namespace flx::XPSImport
