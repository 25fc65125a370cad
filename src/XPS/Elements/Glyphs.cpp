/*
 * Reads runs of text from markup and writes them again, for XPS or for web packages. parse()
 * gathers attributes, index entries and fill; Write() then either passes the run straight to
 * WriteRun() or first makes a copy in which PlaceGlyphs() has turned direction and sideways
 * setting into offsets. ParseIndex() and WriteIndex() are counterparts and must agree on the order
 * of fields: cluster, glyph, advance, two offsets. Custom glyphs stay open after writing, until a
 * Type3End closes them.
 */
#include "XPS/Elements/Glyphs.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <limits>
#include <optional>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/XMLEscape.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/XPSFont.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Of one line of text.
constexpr std::size_t s_most_glyphs = 1'000'000;
// The position is the value of the style: parsing stores it and writing uses it as an index, so
// the order must not change.
constexpr std::string_view s_simulations[] = {"", "ItalicSimulation", "BoldSimulation",
                                              "BoldItalicSimulation"};

// Takes the text up to the separator, which goes too.
std::string_view TakeField(std::string_view& text, char separator) {
  const std::size_t end = text.find(separator);
  const std::string_view field = text.substr(0, end);
  // Without a separator the whole text is taken and nothing remains, so further calls give empty
  // fields.
  text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
  return field;
}

// The digits at the beginning, after white space; none when there are no digits.
std::optional<unsigned> TakeInteger(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  if (text.empty() || text.front() < '0' || text.front() > '9') return std::nullopt;
  unsigned number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  text.remove_prefix(end - text.data());
  // Too large a number becomes the maximum, and its digits are removed all the same, so callers
  // can treat it as out of range.
  return error == std::errc() ? number : std::numeric_limits<unsigned>::max();
}

// A cluster has at least one unit and one glyph.
std::uint16_t ParseCount(std::string_view text) {
  // An empty or missing count is 1, a 0 is raised to 1, and larger ones end at 65535.
  return static_cast<std::uint16_t>(std::clamp(TakeInteger(text).value_or(1), 1U, 65535U));
}

// "(2:1)45,60,5,-3" means two units shown by one glyph, glyph 45, advance 60, offsets 5 and -3.
// Each field may be empty.
GlyphIndex ParseIndex(std::string_view text) {
  GlyphIndex entry;
  std::string_view glyph = TakeField(text, ',');
  if (const std::size_t open = glyph.find('('); open != std::string_view::npos) {
    glyph.remove_prefix(open + 1);
    std::string_view cluster = TakeField(glyph, ')');
    // Takes the units and leaves the glyph count behind. "(2)" has no colon, so the glyph count is
    // 1.
    entry.code_units = ParseCount(TakeField(cluster, ':'));
    entry.glyph_count = ParseCount(cluster);
  }
  if (const auto index = TakeInteger(glyph)) {
    entry.has_index = true;
    // An index that doesn't fit becomes glyph 0 but still counts as given, so the font isn't asked
    // for one.
    entry.glyph_index = *index <= 65535 ? static_cast<std::uint16_t>(*index) : 0;
  }
  // In "45,,5" the advance is empty: the flag stays false, and the offset is still read from the
  // right field.
  entry.has_advance = NumberScanner(TakeField(text, ',')).ReadNumber(entry.advance);
  NumberScanner(TakeField(text, ',')).ReadNumber(entry.u_offset);
  NumberScanner(TakeField(text, ',')).ReadNumber(entry.v_offset);
  return entry;
}

bool HasCluster(const GlyphIndex& entry) { return entry.code_units > 1 || entry.glyph_count > 1; }

void WriteIndex(Filters::FilterWriter& output, const GlyphIndex& entry) {
  if (HasCluster(entry)) {
    output.WriteUChar('(');
    WriteNumber(output, entry.code_units, 0);
    output.WriteUChar(':');
    WriteNumber(output, entry.glyph_count, 0);
    output.WriteUChar(')');
  }
  if (entry.has_index) WriteNumber(output, entry.glyph_index, 0);
  const bool has_offset = entry.u_offset != 0 || entry.v_offset != 0;
  // Commas hold the places of empty fields, and trailing ones are left out. A second offset of 3
  // alone is written as ",,,3", which ParseIndex() reads back the same way.
  if (entry.has_advance || has_offset) output.WriteUChar(',');
  if (entry.has_advance) WriteNumber(output, entry.advance);
  if (!has_offset) return;
  output.WriteUChar(',');
  if (entry.u_offset != 0) WriteNumber(output, entry.u_offset);
  if (entry.v_offset == 0) return;
  output.WriteUChar(',');
  WriteNumber(output, entry.v_offset);
}

void WriteIndices(Filters::FilterWriter& output, const std::vector<GlyphIndex>& entries) {
  // Entries that say nothing, or no entries, need no attribute.
  if (std::all_of(entries.begin(), entries.end(),
                  [](const GlyphIndex& entry) { return entry == GlyphIndex(); }))
    return;
  output.WriteString(" Indices=\"");
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    // The separator is written even around an empty entry, as an entry belongs to its text by
    // position.
    if (entry != entries.begin()) output.WriteUChar(';');
    WriteIndex(output, *entry);
  }
  output.WriteUChar('"');
}

// The brush as it looks after the rotation. What refers to a dictionary can't be turned there.
std::shared_ptr<const Brush> RotateBrush(std::shared_ptr<const Brush> brush,
                                         const Common::Matrix2D& rotation) {
  if (!brush || brush->GetBrushType() == Brush::e_solid_color) return brush;
  // Brushes are shared and must not change, so a copy is turned.
  const std::shared_ptr<ResourceElement> copy = brush->Clone();
  // Relies on each kind of brush other than the solid one being a TransformedBrush.
  auto rotated = std::static_pointer_cast<TransformedBrush>(copy);
  // With its key, the copy could be written as a reference to the entry that wasn't turned.
  rotated->SetKey({});
  rotated->SetTransform(Matrix2D(rotation * rotated->GetTransformationMatrix()));
  return rotated;
}

}  // namespace

std::vector<GlyphIndex> ParseIndices(std::string_view text) {
  // One entry more than separators, so an empty text still gives one entry. Checked before memory
  // is reserved for them.
  const std::size_t count = std::count(text.begin(), text.end(), ';') + 1;
  FLX_CHECK(count <= s_most_glyphs, "Glyphs: Too many indices");
  std::vector<GlyphIndex> entries;
  entries.reserve(count);
  for (;;) {
    // Must be asked before TakeField() removes the separator. A trailing one leaves an empty last
    // entry: "5;" gives two.
    const bool is_last = text.find(';') == std::string_view::npos;
    entries.push_back(ParseIndex(TakeField(text, ';')));
    if (is_last) return entries;
  }
}

// Keeps the type, size, origin and font; the text, indices, fill and the inherited members go back
// to their defaults.
void Glyphs::Clear() {
  Glyphs empty(m_glyph_type);
  empty.m_em_size = m_em_size;
  empty.m_origin = m_origin;
  empty.m_font_uri = std::move(m_font_uri);
  *this = std::move(empty);
}

void Glyphs::parse(XPSXMLParser& reader, MarkupContext& context) {
  Clear();
  ParseAttributes(reader.GetAttributes(), reader.GetPartName(), context);

  // Only noted in the loop, as attributes come in any order, and converted while the parser still
  // stands on this element. All four are required.
  const char* em_size = nullptr;
  const char* font_uri = nullptr;
  const char* origin_x = nullptr;
  const char* origin_y = nullptr;
  for (const char* const* attribute = reader.GetAttributes(); *attribute; attribute += 2) {
    const std::string_view name = attribute[0];
    const char* const value = attribute[1];
    if (name == "FontRenderingEmSize") {
      em_size = value;
    } else if (name == "FontUri") {
      font_uri = value;
    } else if (name == "OriginX") {
      origin_x = value;
    } else if (name == "OriginY") {
      origin_y = value;
    } else if (name == "Fill") {
      m_fill = ReadBrush(value, reader.GetPartName(), context);
      FLX_CHECK(m_fill, "Glyphs: Fill with the given xKey was not found in the Resource Dictionary");
    } else {
      ParseTextAttribute(name, value);
    }
  }
  if (!em_size) FLX_CHECK(false, "FixedPage: Glyphs: Font Size is not specified");
  if (!font_uri) FLX_CHECK(false, "FixedPage: Glyphs: FontUri is not specified");
  if (!origin_x) FLX_CHECK(false, "FixedPage: Glyphs: OriginX is not specified");
  if (!origin_y) FLX_CHECK(false, "FixedPage: Glyphs: OriginY is not specified");
  m_em_size = ParseNumber(em_size);
  m_font_uri = ResolvePartName(reader.GetPartName(), font_uri);
  m_origin = {ParseNumber(origin_x), ParseNumber(origin_y)};

  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "Glyphs.Fill")) {
      // Read after the attributes, so it replaces a Fill given there.
      m_fill = ParseBrushElement(reader, context);
    } else {
      ParseProperty("Glyphs", reader, context);
    }
  }
}

void Glyphs::ParseTextAttribute(std::string_view name, const char* value) {
  if (name == "UnicodeString") {
    std::string_view text = value;
    // Without these two characters, a text that begins with a brace would be a reference.
    if (text.starts_with("{}")) text.remove_prefix(2);
    m_text = UString(std::string(text), UString::e_utf8);
    // Counts UTF-16 units, which is also how the index entries count text.
    FLX_CHECK(m_text.Units().size() <= s_most_glyphs, "Glyphs: The text is too long");
  } else if (name == "Indices") {
    m_indices = ParseIndices(value);
  } else if (name == "BidiLevel") {
    m_bidi_level = Common::Round(ParseNumber(value));
  } else if (name == "IsSideways") {
    m_is_sideways = std::string_view(value) == "true";
  } else if (name == "StyleSimulations") {
    const auto* const found = std::find(std::begin(s_simulations), std::end(s_simulations), value);
    // An unknown style counts as none.
    m_style = static_cast<StyleSimulations>(found == std::end(s_simulations) ? 0 : found - s_simulations);
  } else if (name == "DeviceFontName") {
    m_device_font_name = UString(std::string(value), UString::e_utf8);
  } else if (name == "CaretStops") {
    m_caret_stops = value;
  }
}

void Glyphs::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // An odd level means right to left.
  const bool is_placed =
      !context.IsXpsLayout() && context.mp_source_package && (m_is_sideways || m_bidi_level % 2 != 0);
  if (!is_placed) return WriteRun(context, output);

  // Web packages know neither direction, so each glyph gets a place of its own.
  Glyphs run = *this;
  // Must run before the sideways flag is cleared below, since it places the glyphs by that flag.
  run.PlaceGlyphs(context.mp_source_package->GetFont(m_font_uri));
  run.m_bidi_level = 0;
  if (!std::exchange(run.m_is_sideways, false)) return run.WriteRun(context, output);
  const Common::Matrix2D rotation(0, -1, 1, 0, 0, 0);
  // The same point in turned coordinates: (30, 50) becomes (-50, 30), which the rotation takes
  // back to (30, 50).
  run.m_origin = {-m_origin.y, m_origin.x};
  // Turned the other way, so that the pattern keeps its direction on the page.
  run.m_fill = RotateBrush(m_fill, rotation.Inverse());
  if (!GetClip() && !GetOpacityMask()) {
    run.SetRenderTransform(Matrix2D(GetRenderTransform() * rotation));
    return run.WriteRun(context, output);
  }
  // Clip and mask must not turn with the glyphs.
  FLX_CHECK(m_glyph_type == e_xps_glyphs,
            "Custom glyphs can't have canvas in the current configuration");
  // The canvas takes over the inherited attributes in the original coordinates, and only the run
  // inside is turned.
  output.WriteString("<Canvas");
  WriteAttributes(context, output);
  output.WriteString(">\n");
  WriteProperties("Canvas", context, output);
  // Resets the inherited members, now written on the canvas. Otherwise an opacity of 0.5 would
  // apply twice and give 0.25.
  run.Element::operator=(CanvasEnd());
  run.SetRenderTransform(Matrix2D(rotation));
  run.WriteRun(context, output);
  output.WriteString("</Canvas>\n");
}

// Sets each advance to 0, so that the pen stays at the origin, and puts the whole distance into
// the offsets. Right to left, widths of 50 and 60 give the offsets -50 and -110.
void Glyphs::PlaceGlyphs(const XPSFont& font) {
  const std::u16string& text = m_text.Units();
  if (m_indices.empty()) m_indices.resize(text.size());
  double u_offset = 0, v_offset = 0;
  int position = 0;
  for (std::size_t i = 0; i < m_indices.size(); ++i) {
    std::uint32_t glyph = m_indices[i].glyph_index;
    if (!m_indices[i].has_index) {
      if (position >= static_cast<int>(text.size()))
        FLX_CHECK(false,
                  "no glyph index specified in UnicodeString attribute or in Indices attribute for string");
      // A cluster with more glyphs than units can make the position negative for a while, hence
      // the lower bound.
      glyph = font.FindGlyph(text[std::max(position, 0)]);
    }
    GlyphIndex& entry = m_indices[i];
    // Over all entries of a cluster this adds up to its units: for "(2:3)" the first adds 0 and
    // the next two add 1 each.
    position += entry.code_units - entry.glyph_count + 1;
    const double width = font.GetGIDHorzAdvance(glyph);
    if (m_is_sideways) {
      const double height = font.GetGIDVertAdvance(glyph);
      if (i == 0) v_offset = font.GetGIDDescender(glyph) - height;
      const double old_u_offset = entry.u_offset;
      // In the turned coordinates the two offsets change places, one with its sign reversed, and
      // half the width centres the glyph. The old value is saved because this line overwrites it.
      entry.u_offset = entry.v_offset - width / 2;
      entry.v_offset = v_offset - old_u_offset;
      v_offset -= entry.has_advance ? entry.advance : height;
    } else {
      entry.u_offset = u_offset - width - entry.u_offset;
      // A given advance moves the next glyph; the glyph itself is placed by the font's width.
      u_offset -= entry.has_advance ? entry.advance : width;
    }
    entry.has_advance = true;
    entry.advance = 0;
    // Text without entries of its own gets empty ones, which this same loop then fills: five units
    // and two simple entries add three. Enlarging may move the entries, so it comes after the last
    // use of the reference.
    if (i + 1 == m_indices.size() && position < static_cast<int>(text.size()))
      m_indices.resize(m_indices.size() + text.size() - std::max(position, 0));
  }
}

void Glyphs::WriteRun(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const bool is_custom = m_glyph_type == e_custom_glyphs;
  output.WriteString(is_custom ? "<flx:Glyphs" : "<Glyphs");
  // Splits off what follows the last "#", so that only the part name is replaced: for "/a.ttc#1"
  // the "#1" is put back unchanged.
  const std::size_t hash = std::min(m_font_uri.rfind('#'), m_font_uri.size());
  const std::string font = m_font_uri.substr(0, hash);
  WriteAttribute(output, "FontUri",
                 (is_custom ? "/" + font : context.GetResourcePartName(font, PackageWriterContext::e_font)) +
                     m_font_uri.substr(hash));
  const bool is_fill_property = m_fill && !m_fill->CanWriteAsAttribute(context);
  if (m_fill && !is_fill_property) {
    output.WriteString(" Fill=");
    m_fill->WriteAsAttribute(context, output);
  }
  if (m_bidi_level != 0) WriteNumberAttribute(output, "BidiLevel", m_bidi_level);
  if (m_is_sideways) WriteAttribute(output, "IsSideways", "true");
  if (context.IsXpsLayout()) {
    WriteAttribute(output, "CaretStops", m_caret_stops);
    WriteAttribute(output, "DeviceFontName", Common::UStringToXMLUtf8(m_device_font_name));
  }
  WriteNumberAttribute(output, "FontRenderingEmSize", m_em_size);
  WriteNumberAttribute(output, "OriginX", m_origin.x);
  WriteNumberAttribute(output, "OriginY", m_origin.y);
  WriteIndices(output, m_indices);
  const std::string text = Common::UStringToXMLUtf8(m_text);
  // A leading brace would be read as a reference, so the "{}" that parsing removed is added again.
  WriteAttribute(output, "UnicodeString", text.starts_with('{') ? "{}" + text : text);
  WriteAttribute(output, "StyleSimulations", s_simulations[m_style]);
  WriteAttributes(context, output);

  if (HasProperties(context) || is_fill_property) {
    // Custom glyphs have no place for child elements such as a clip or a fill, so these are
    // refused.
    FLX_CHECK(m_glyph_type == e_xps_glyphs, "Wrong Glyphs type");
    output.WriteString(">\n");
    WriteProperties("Glyphs", context, output);
    if (is_fill_property) WriteProperty(*m_fill, "Glyphs.Fill", context, output);
    output.WriteString("</Glyphs>\n");
  } else {
    // A custom start tag stays open for the content that follows it.
    output.WriteString(is_custom ? ">\n" : "/>\n");
  }
}

}  // namespace flx::xps
