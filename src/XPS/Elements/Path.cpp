/*
 * Reads a Path element into its members and writes them back as markup. Reading takes the
 * attributes first and the child elements after them, so a property element replaces what the
 * attribute of the same name gave. Writing first finds out which of geometry, fill and stroke need
 * a child element, because attributes must all be out before the start tag is closed. Stroke
 * settings equal to the defaults are left out, which loses nothing since reading starts from the
 * same defaults.
 */
#include "XPS/Elements/Path.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

constexpr double s_default_miter_limit = 10;
// More than any pattern has.
constexpr std::size_t s_most_dashes = 10'000;

// Any name but these two, an unknown one included, gives the miter join.
LineJoin ParseLineJoin(std::string_view name) {
  return name == "Bevel" ? e_bevel_join : name == "Round" ? e_round_join : e_miter_join;
}

}  // namespace

void Path::parse(XPSXMLParser& reader, MarkupContext& context) {
  // Needed when an object is read into again: absent attributes must fall back to their defaults,
  // and the dashes are appended, so old ones would stay in front.
  Clear();
  ParseAttributes(reader.GetAttributes(), reader.GetPartName(), context);
  // Names and values alternate and a null name ends the list, hence the step of two. Names that
  // match no branch are passed over.
  for (const char* const* attribute = reader.GetAttributes(); *attribute; attribute += 2) {
    const std::string_view name = attribute[0];
    const char* const value = attribute[1];
    if (name == "Data") {
      m_ret_abbr_geometry_path = ReadGeometry(value, context);
      FLX_CHECK(m_ret_abbr_geometry_path,
                "Path: Data with the given xKey was not found in the Resource Dictionary");
    } else if (name == "Fill") {
      m_path_fill = ReadBrush(value, reader.GetPartName(), context);
      FLX_CHECK(m_path_fill, "Path: Fill with the given xKey was not found in the Resource Dictionary");
    } else if (name == "Stroke") {
      m_path_stroke = ReadBrush(value, reader.GetPartName(), context);
      FLX_CHECK(m_path_stroke, "Path: Stroke with the given xKey was not found in the Resource Dictionary");
    } else if (name.starts_with("Stroke")) {
      // The plain "Stroke" was taken above, so only longer names come here; "StrokeDashArray" is
      // passed on as "DashArray".
      ParseStrokeAttribute(name.substr(6), value);
    } else if (name == "AutomationProperties.Name") {
      m_automation_name = value;
    } else if (name == "AutomationProperties.HelpText") {
      m_automation_help = value;
    }
  }
  // Has to come last, as it moves the reader on to the children.
  ParseProperties(reader, context);
}

void Path::ParseStrokeAttribute(std::string_view name, const char* value) {
  if (name == "Thickness") {
    m_stroke_thickness = ParseNumber(value);
  } else if (name == "StartLineCap") {
    m_start_cap = ParseLineCap(value);
  } else if (name == "EndLineCap") {
    m_end_cap = ParseLineCap(value);
  } else if (name == "LineJoin") {
    m_line_join = ParseLineJoin(value);
  } else if (name == "MiterLimit") {
    m_miter_limit = ParseNumber(value);
  } else if (name == "DashCap") {
    m_dash_cap = ParseLineCap(value);
  } else if (name == "DashOffset") {
    m_dash_offset = ParseNumber(value);
  } else if (name == "DashArray") {
    NumberScanner scanner(value);
    // The count is tested before the scanner is asked, so reading ends at the limit or at the
    // first failure to find a number. "2 1" gives a dash of 2 and a gap of 1.
    for (double length = 0; m_dashes.size() < s_most_dashes && scanner.FindNumber(length);)
      m_dashes.push_back(length);
  }
}

void Path::ParseProperties(XPSXMLParser& reader, MarkupContext& context) {
  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "Path.Data")) {
      m_ret_abbr_geometry_path = ReadGeometryProperty(reader, context);
    } else if (reader.IsElement(XPSXMLParser::e_markup, "Path.Fill")) {
      m_path_fill = ParseBrushElement(reader, context);
    } else if (reader.IsElement(XPSXMLParser::e_markup, "Path.Stroke")) {
      m_path_stroke = ParseBrushElement(reader, context);
    } else {
      // Whatever is not special to a path is left to the base class, which gets the element's name
      // as prefix.
      ParseProperty("Path", reader, context);
    }
  }
}

void Path::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // True for a value that has to become a child element. Null gives false, so a missing value is
  // written in neither form.
  const auto is_property = [&](const ResourceElement* value) {
    return value && !value->CanWriteAsAttribute(context);
  };
  const auto write_attribute = [&](std::string_view name, const ResourceElement* value) {
    if (!value || is_property(value)) return;
    output.WriteString(name);
    value->WriteAsAttribute(context, output);
  };
  const bool is_data_property = is_property(m_ret_abbr_geometry_path.get());
  const bool is_fill_property = is_property(m_path_fill.get());
  const bool is_stroke_property = is_property(m_path_stroke.get());

  output.WriteString("<Path");
  // Tests for a missing geometry only; one that is written as Path.Data below gets no empty
  // attribute here.
  if (!m_ret_abbr_geometry_path) output.WriteString(" Data=\"\"");
  write_attribute(" Data=", m_ret_abbr_geometry_path.get());
  write_attribute(" Fill=", m_path_fill.get());
  if (m_path_stroke) WriteStrokeAttributes(output);
  write_attribute(" Stroke=", m_path_stroke.get());
  // Depends on the dashes alone, so a pattern is kept even when the path has no stroke, unlike the
  // settings above.
  if (!m_dashes.empty()) WriteDashAttributes(output);
  WriteAttribute(output, "AutomationProperties.Name", m_automation_name);
  WriteAttribute(output, "AutomationProperties.HelpText", m_automation_help);
  WriteAttributes(context, output);
  // Without any child the element closes itself, and the closing tag at the end must not follow.
  if (!HasProperties(context) && !is_data_property && !is_fill_property && !is_stroke_property) {
    output.WriteString("/>\n");
    return;
  }
  output.WriteString(">\n");
  WriteProperties("Path", context, output);
  if (is_fill_property) WriteProperty(*m_path_fill, "Path.Fill", context, output);
  if (is_stroke_property) WriteProperty(*m_path_stroke, "Path.Stroke", context, output);
  if (is_data_property) WriteProperty(*m_ret_abbr_geometry_path, "Path.Data", context, output);
  output.WriteString("</Path>\n");
}

void Path::WriteStrokeAttributes(Filters::FilterWriter& output) const {
  WriteLineCap(output, "StrokeEndLineCap", m_end_cap);
  WriteLineCap(output, "StrokeStartLineCap", m_start_cap);
  if (m_line_join == e_bevel_join) WriteAttribute(output, "StrokeLineJoin", "Bevel");
  if (m_line_join == e_round_join) WriteAttribute(output, "StrokeLineJoin", "Round");
  // The limit and the thickness are compared with a tolerance: a thickness of 1 is left out, one
  // of 2 is written.
  if (!Common::AlmostEqual(m_miter_limit, s_default_miter_limit))
    WriteNumberAttribute(output, "StrokeMiterLimit", m_miter_limit);
  if (!Common::AlmostEqual(m_stroke_thickness, 1))
    WriteNumberAttribute(output, "StrokeThickness", m_stroke_thickness);
}

void Path::WriteDashAttributes(Filters::FilterWriter& output) const {
  output.WriteString(" StrokeDashArray=\"");
  bool is_first = true;
  for (const double length : m_dashes) {
    // The exchange returns the old flag, so only the first length goes without a space: 2 and 1
    // become "2 1".
    if (!std::exchange(is_first, false)) output.WriteUChar(' ');
    WriteNumber(output, length);
  }
  output.WriteUChar('"');
  WriteLineCap(output, "StrokeDashCap", m_dash_cap);
  // Compared exactly, so even a tiny offset is written.
  if (m_dash_offset != 0) WriteNumberAttribute(output, "StrokeDashOffset", m_dash_offset);
}

}  // namespace flx::xps
