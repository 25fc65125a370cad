/*
 * Turns XPS brush elements into brush objects and writes these out again, for an XPS package or a
 * web one. ReadBrush picks the class by element name and its parse fills it, attributes before
 * child elements, because stepping to a child changes what the parser's attributes are. Writing
 * goes the other way: a brush, transform or drawing with a key can be written as a reference, and
 * one without is written in full where it is used. Image brushes depend most on the layout, since
 * web packages get no references to them and no separate colour profiles.
 */
#include "XPS/Elements/Brush.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/GradientStops.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/VisualData.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Has to equal the initial value of m_interpolation_mode, because WriteAttributes leaves the
// attribute out when the two match.
constexpr std::string_view s_default_interpolation = "SRgbLinearInterpolation";

template <class Kind>
std::shared_ptr<Brush> ReadKind(XPSXMLParser& reader, MarkupContext& context) {
  auto brush = std::make_shared<Kind>();
  brush->parse(reader, context);
  return brush;
}

// Callers write "Color=" without a quote, so the quotes have to come with the colour. A colour
// writer in the context takes precedence over the colour's own output, and both get the opacity to
// work into the value.
void WriteBrushColor(PackageWriterContext& context, Filters::FilterWriter& output, const Color& color,
                     double opacity) {
  if (context.mp_color_writer) {
    context.mp_color_writer->WriteColor(output, color, opacity);
  } else {
    color.WriteColor(context, output, opacity);
  }
}

// The terminating null is no space, so this stops at the end of the text at the latest.
const char* SkipSpaces(const char* text) {
  while (*text == ' ' || *text == '\t' || *text == '\r' || *text == '\n') ++text;
  return text;
}

// A token ends at a space, at '}' or at the end of the text. When the text starts with one of
// these the result is the text itself, which callers can recognise as an empty token.
const char* FindTokenEnd(const char* text) {
  while (*text && *text != '}' && SkipSpaces(text) == text) ++text;
  return text;
}

}  // namespace

std::shared_ptr<Brush> ReadBrush(XPSXMLParser& reader, MarkupContext& context) {
  // An element of another namespace may have the same local name, so the name alone doesn't make
  // it a brush.
  if (reader.GetNamespace() != XPSXMLParser::e_markup) return nullptr;
  const std::string_view name = reader.GetLocalName();
  if (name == "SolidColorBrush") return ReadKind<SolidColorBrush>(reader, context);
  if (name == "ImageBrush") return ReadKind<ImageBrush>(reader, context);
  if (name == "LinearGradientBrush") return ReadKind<LinearGradientBrush>(reader, context);
  if (name == "RadialGradientBrush") return ReadKind<RadialGradientBrush>(reader, context);
  if (name == "VisualBrush") return ReadKind<VisualBrush>(reader, context);
  return nullptr;
}

std::shared_ptr<const Brush> ParseBrushElement(XPSXMLParser& reader, MarkupContext& context) {
  for (ChildElements children(reader); children.Next();) {
    // The first brush wins. Children that are no brushes are passed over, and those after the
    // brush aren't looked at.
    if (auto brush = ReadBrush(reader, context)) return brush;
  }
  return nullptr;
}

// Goes through SetKey instead of copying m_id, so that a copy with a key gets a new ID and one
// without stays at 0.
Brush::Brush(const Brush& other) : ResourceElement(other), m_opacity(other.m_opacity) { SetKey(other.m_key); }

// Each call with a key takes a new ID, even when the key is the same as before. An ID noted
// earlier no longer matches this brush afterwards.
void Brush::SetKey(std::string key) {
  m_key = std::move(key);
  m_id = m_key.empty() ? 0 : NewID();
}

// An opacity of 1, or one too close to 1 to tell apart, is left out, as 1 is what XPS assumes
// without the attribute.
void Brush::WriteOpacity(Filters::FilterWriter& output) const {
  if (Common::DefinitelyLessThan(m_opacity, 1)) WriteNumberAttribute(output, "Opacity", m_opacity);
}

SolidColorBrush::SolidColorBrush(Color color) : m_color(std::move(color)) {
  // The alpha moves out of the colour, which is left opaque, so transparency is held in one place.
  // A colour with alpha 0.5 gives opacity 0.5 and a colour with alpha 1.
  SetOpacity(std::exchange(m_color.m_alpha, 1));
}

void SolidColorBrush::parse(XPSXMLParser& reader, MarkupContext& context) {
  SetOpacity(ParseOpacity(reader.GetAttribute("Opacity")));
  const char* const color = reader.GetAttribute("Color");
  // An empty colour counts as a missing one. The next line uses the pointer, so a failed check
  // must not continue here.
  if (!color || !*color) FLX_CHECK(false, "SolidColorBrush: Color is not specified");
  m_color = context.ReadColor(color, reader.GetPartName());
  // Both kinds of transparency multiply, which is why the Opacity attribute has to be stored
  // first. Opacity 0.5 and a colour with alpha 0.5 give 0.25, and the colour is left with alpha 1.
  SetOpacity(GetOpacity() * std::exchange(m_color.m_alpha, 1));
}

// There is no Opacity attribute here: the opacity goes into the colour value. Reading the result
// back makes it the brush's opacity again through the alpha.
void SolidColorBrush::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<SolidColorBrush Color=");
  WriteBrushColor(context, output, m_color, GetOpacity());
  WriteAttribute(output, "x:Key", GetKey());
  output.WriteString("/>");
}

void SolidColorBrush::WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const {
  if (HasKey()) {
    ResourceElement::WriteAsAttribute(context, output);
  } else {
    // Without a key the bare colour serves as the attribute's value, so this brush never needs a
    // property element.
    WriteBrushColor(context, output, m_color, GetOpacity());
  }
}

bool TransformedBrush::ParseTransform(const XPSXMLParser& reader, const MarkupContext& context) {
  const char* const transform = reader.GetAttribute("Transform");
  // A leading brace marks a reference to a resource; other text is the matrix itself. A missing
  // attribute takes this path too and counts as success.
  if (!transform || *transform != '{') {
    ParseMatrix(m_transform, transform);
    return true;
  }
  const auto resource = context.Find<Matrix2D>(GetStaticResourceKey(transform));
  if (resource) m_transform = *resource;
  // When the key isn't found the transform keeps its former value, and the caller decides how
  // serious that is.
  return resource != nullptr;
}

// Callers run this after ParseTransform, so a transform given as a child element is read over the
// one from the attribute. Other elements are ignored.
void TransformedBrush::ParseTransformProperty(XPSXMLParser& reader, std::string_view property_name) {
  if (reader.IsElement(XPSXMLParser::e_markup, property_name)) m_transform.ParseProperty(reader);
}

void TransformedBrush::WriteTransform(PackageWriterContext& context, Filters::FilterWriter& output,
                                      bool may_refer) const {
  const bool is_reference = may_refer && !m_transform.m_key.empty();
  // An identity matrix is left out only when it would be written in full. One with a key is still
  // referred to if the caller allows it.
  if (!is_reference && m_transform.IsIdentity()) return;
  output.WriteString(" Transform=");
  if (is_reference) {
    WriteReference(output, m_transform.m_key);
  } else {
    m_transform.WriteAsAttribute(context, output);
  }
}

void TileBrush::WriteBoxes(Filters::FilterWriter& output) const {
  output.WriteString(" Viewbox=");
  WriteRect(output, m_view_box);
  output.WriteString(" Viewport=");
  WriteRect(output, m_view_port);
  // The units are fixed, as the parse methods take the box numbers as they stand and don't read
  // the unit attributes.
  output.WriteString(" ViewboxUnits=\"Absolute\" ViewportUnits=\"Absolute\"");
  WriteTileMode(output, m_tile_mode);
}

void ImageBrush::parse(XPSXMLParser& reader, MarkupContext& context) {
  SetOpacity(ParseOpacity(reader.GetAttribute("Opacity")));
  const bool m_ret_transform = ParseTransform(reader, context);
  // An unknown transform key fails the whole brush, as it would otherwise be painted in the wrong
  // place.
  FLX_CHECK(m_ret_transform, "ImageBrush: Transform with the given xKey was not found in the Resource Dictionary");
  const char* const view_box = reader.GetAttribute("Viewbox");
  if (!view_box) FLX_CHECK(false, "ImageBrush: viewbox is not specified");
  ParseRect(m_view_box, view_box);
  const char* const view_port = reader.GetAttribute("Viewport");
  if (!view_port) FLX_CHECK(false, "ImageBrush: viewport is not specified");
  ParseRect(m_view_port, view_port);
  m_tile_mode = ParseTileMode(reader.GetAttribute("TileMode"));

  const char* const source = reader.GetAttribute("ImageSource");
  if (!source) FLX_CHECK(false, "ImageBrush: ImageSource is not specified");
  if (*source == '{') {
    // As "{ColorConvertedBitmap image profile}".
    const char* itr = FindTokenEnd(source);
    // The first FindTokenEnd has passed the word after the brace, so the order of this list
    // decides which name is which. In "{ColorConvertedBitmap /a.tif /p.icc}" the first round
    // yields /a.tif and the second /p.icc, which ends at the closing brace.
    for (std::string* const part_name : {&m_image_source, &m_icc_source}) {
      const char* const source_start = SkipSpaces(itr);
      itr = FindTokenEnd(source_start);
      // With only one name, the second round starts at the closing brace, finds an empty token and
      // fails here.
      FLX_CHECK(source_start<itr, "ImageBrush: ImageSource string could not be parsed.");
      *part_name = ResolvePartName(reader.GetPartName(), std::string(source_start, itr));
    }
  } else {
    // A plain source has no profile, so m_icc_source stays empty and Write takes the simple form.
    m_image_source = ResolvePartName(reader.GetPartName(), source);
  }
  // Moves the parser on, so every attribute has to be read before this.
  for (ChildElements children(reader); children.Next();)
    ParseTransformProperty(reader, "ImageBrush.Transform");
}

void ImageBrush::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const bool is_xps = context.IsXpsLayout();
  const bool has_profile = !m_icc_source.empty();
  // Asked of the image part itself, even when the name below is looked up by image and profile
  // together.
  const auto kind = context.GetImageKind(m_image_source);
  // A web package has no profiles, so one image may become several.
  const std::string name = context.GetResourcePartName(
      has_profile && !is_xps ? context.JoinCompositeKey(m_image_source, m_icc_source) : m_image_source, kind);

  output.WriteString("<ImageBrush");
  WriteBoxes(output);
  // Only XPS output may refer to a shared matrix; a web package gets the numbers in full.
  WriteTransform(context, output, is_xps);
  output.WriteString(" ImageSource=\"");
  if (has_profile && is_xps) {
    output.WriteString("{ColorConvertedBitmap ");
    WriteEscaped(output, name);
    output.WriteUChar(' ');
    WriteEscaped(output, context.GetResourcePartName(m_icc_source, PackageWriterContext::e_icc_profile));
    output.WriteUChar('}');
  } else {
    WriteEscaped(output, name);
  }
  output.WriteUChar('"');
  WriteOpacity(output);
  // Web output has the brush in place, not in a dictionary, so a key would serve no reference.
  if (is_xps) WriteAttribute(output, "x:Key", GetKey());
  output.WriteString("/>\n");
}

void ImageBrush::WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // Web packages have all image brushes where they are used.
  if (context.IsXpsLayout()) Write(context, output);
}

// Has to agree with WriteAsResource: a reference is possible only in the layout where the brush is
// written as a resource.
bool ImageBrush::CanWriteAsAttribute(const PackageWriterContext& context) const {
  return HasKey() && context.IsXpsLayout();
}

// Takes over the drawing's key too, which makes Write refer to it instead of writing it in full. A
// null drawing clears both.
void VisualBrush::SetVisualData(std::shared_ptr<const VisualData> visual) {
  m_visual = std::move(visual);
  m_visual_key = m_visual ? m_visual->GetKey() : std::string();
}

void VisualBrush::parse(XPSXMLParser& reader, MarkupContext& context) {
  SetOpacity(ParseOpacity(reader.GetAttribute("Opacity")));
  const bool m_ret_transform = ParseTransform(reader, context);
  FLX_CHECK(m_ret_transform, "VisualBrush: Transform with the given xKey was not found in the Resource Dictionary");
  const char* const view_box = reader.GetAttribute("Viewbox");
  if (!view_box) FLX_CHECK(false, "VisualBrush: viewbox is not specified");
  ParseRect(m_view_box, view_box);
  const char* const view_port = reader.GetAttribute("Viewport");
  if (!view_port) FLX_CHECK(false, "VisualBrush: viewport is not specified");
  ParseRect(m_view_port, view_port);
  m_tile_mode = ParseTileMode(reader.GetAttribute("TileMode"));
  if (const char* const visual = reader.GetAttribute("Visual")) {
    SetVisualData(context.Find<VisualData>(GetStaticResourceKey(visual)));
    // A missing drawing is reported and parsing goes on, unlike a missing transform. The brush
    // then has neither drawing nor key and paints nothing.
    if (!m_visual) {
      context.ReportError(Common::Exception(
          "m_visual", __LINE__, __FILE__, "flx::xps::VisualBrush::parse",
          "VisualBrush: Visual with the given xKey was not found in the Resource Dictionary"));
    }
  }

  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "VisualBrush.Visual")) {
      auto visual = std::make_shared<VisualData>();
      for (ChildElements elements(reader); elements.Next();) visual->parse(reader, context);
      // A drawing given as a child element replaces one found through the Visual attribute, along
      // with its key.
      SetVisualData(std::move(visual));
    } else {
      ParseTransformProperty(reader, "VisualBrush.Transform");
    }
  }
}

void VisualBrush::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<VisualBrush");
  WriteAttribute(output, "x:Key", GetKey());
  WriteOpacity(output);
  WriteTransform(context, output, true);
  WriteBoxes(output);
  // The key comes first, even when the drawing is at hand. SetVisualKey may also have set a key
  // with no drawing behind it.
  if (!m_visual_key.empty()) {
    output.WriteString(" Visual=");
    WriteReference(output, m_visual_key);
  } else if (m_visual) {
    output.WriteString(">\n<VisualBrush.Visual>\n");
    m_visual->Write(context, output);
    output.WriteString("</VisualBrush.Visual>\n</VisualBrush>\n");
    // This branch has already closed the element, so it must not reach the "/>" below, which ends
    // the two other forms.
    return;
  }
  output.WriteString("/>\n");
}

void GradientBrush::ParseGradientAttributes(const XPSXMLParser& reader) {
  SetOpacity(ParseOpacity(reader.GetAttribute("Opacity")));
  // The mode is kept as text and isn't checked. Without the attribute the default stays.
  if (const char* const mode = reader.GetAttribute("ColorInterpolationMode")) m_interpolation_mode = mode;
  m_spread = ParseSpreadMethod(reader.GetAttribute("SpreadMethod"));
}

// Adds the stops in document order and doesn't sort them; WriteStops sees to the order where it
// matters. The result lets the caller choose whether an incomplete stop is an error.
bool GradientBrush::ParseStops(XPSXMLParser& reader, const MarkupContext& context) {
  bool are_complete = true;
  for (ChildElements children(reader); children.Next();) {
    if (!reader.IsElement(XPSXMLParser::e_markup, "GradientStop")) continue;
    const char* const color = reader.GetAttribute("Color");
    const char* const offset = reader.GetAttribute("Offset");
    if (color && offset) {
      m_stops.push_back({context.ReadColor(color, reader.GetPartName()), ParseNumber(offset)});
    } else {
      are_complete = false;
    }
  }
  return are_complete;
}

void GradientBrush::WriteAttributes(PackageWriterContext& context, Filters::FilterWriter& output) const {
  WriteOpacity(output);
  WriteAttribute(output, "x:Key", GetKey());
  WriteTransform(context, output, true);
  if (m_interpolation_mode != s_default_interpolation)
    WriteAttribute(output, "ColorInterpolationMode", m_interpolation_mode);
  output.WriteString(" MappingMode=\"Absolute\"");
  WriteSpreadMethod(output, m_spread);
}

void GradientBrush::WriteStops(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const auto write = [&](const std::vector<GradientStop>& stops) {
    for (const GradientStop& stop : stops) {
      output.WriteString("<GradientStop Color=");
      // The opacity is 1 because the brush's own goes into its Opacity attribute. Applying it to
      // the stops as well would count it twice.
      WriteBrushColor(context, output, stop.color, 1);
      WriteNumberAttribute(output, "Offset", stop.offset);
      output.WriteString("/>\n");
    }
  };
  // Web viewers expect stops in order, and our own converter makes them so.
  if (context.mp_source_package && !context.IsXpsLayout()) {
    // Works on a result of its own, so m_stops keeps the order and offsets that were read.
    write(NormalizeGradientStops(m_stops, context.mp_source_package));
  } else {
    write(m_stops);
  }
}

void LinearGradientBrush::parse(XPSXMLParser& reader, MarkupContext& context) {
  ParseGradientAttributes(reader);
  const bool m_ret_transform = ParseTransform(reader, context);
  FLX_CHECK(m_ret_transform,
            "LinearGradientBrush: Transform with the given xKey was not found in the Resource Dictionary");
  const char* const start = reader.GetAttribute("StartPoint");
  if (!start) FLX_CHECK(false, "LinearGradientBrush: start point is not specified");
  ParsePoint(m_origin, start);
  const char* const end = reader.GetAttribute("EndPoint");
  if (!end) FLX_CHECK(false, "LinearGradientBrush: end point is not specified");
  ParsePoint(m_end, end);

  const XPSXMLParser* const xmlparser = &reader;
  // Has to be asked while the parser is still on the brush element, as the loop below moves it to
  // the children.
  FLX_CHECK(!xmlparser->IsEmptyElement(), "LinearGradientBrush.GradientStops: Less than two GradientStops defined");
  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "LinearGradientBrush.GradientStops")) {
      if (reader.IsEmptyElement())
        FLX_CHECK(false, "LinearGradientBrush.GradientStops: No GradientStops defined.");
      const bool are_complete = ParseStops(reader, context);
      // One stop without a colour or offset fails the brush, though the complete ones have been
      // stored by then.
      if (!are_complete) FLX_CHECK(false, "GradientStop: Color and/or Offset attributes are not present");
    } else {
      ParseTransformProperty(reader, "LinearGradientBrush.Transform");
    }
  }
}

void LinearGradientBrush::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<LinearGradientBrush");
  WriteAttributes(context, output);
  output.WriteString(" StartPoint=");
  WritePoint(output, m_origin);
  output.WriteString(" EndPoint=");
  WritePoint(output, m_end);
  output.WriteString(">\n<LinearGradientBrush.GradientStops>\n");
  WriteStops(context, output);
  output.WriteString("</LinearGradientBrush.GradientStops>\n</LinearGradientBrush>\n");
}

// Uses the base's two points in its own way: m_end is the ellipse's centre and m_origin the point
// where the gradient starts. Center="50,50" with GradientOrigin="30,40" gives m_end (50, 50) and
// m_origin (30, 40).
void RadialGradientBrush::parse(XPSXMLParser& reader, MarkupContext& context) {
  ParseGradientAttributes(reader);
  const bool m_ret_transform = ParseTransform(reader, context);
  FLX_CHECK(m_ret_transform,
            "RadialGradientBrush: Transform with the given xKey was not found in the Resource Dictionary");
  const char* const center = reader.GetAttribute("Center");
  if (!center) FLX_CHECK(false, "RadialGradientBrush: Center is not specified");
  ParsePoint(m_end, center);
  const char* const origin = reader.GetAttribute("GradientOrigin");
  if (!origin) FLX_CHECK(false, "RadialGradientBrush: GradientOrigin is not specified");
  ParsePoint(m_origin, origin);
  const char* const x_radius = reader.GetAttribute("RadiusX");
  if (!x_radius) FLX_CHECK(false, "RadialGradientBrush: RadiusX is not specified");
  m_x_radius = ParseNumber(x_radius);
  const char* const y_radius = reader.GetAttribute("RadiusY");
  if (!y_radius) FLX_CHECK(false, "RadialGradientBrush: RadiusY is not specified");
  m_y_radius = ParseNumber(y_radius);

  const XPSXMLParser* const xmlparser = &reader;
  FLX_CHECK(!xmlparser->IsEmptyElement(), "RadialGradientBrush.GradientStops: Less than two GradientStops defined");
  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "RadialGradientBrush.GradientStops")) {
      // Asked before ParseStops, which steps away from this element.
      if (reader.IsEmptyElement())
        FLX_CHECK(false, "RadialGradientBrush.GradientStops: No GradientStops defined.");
      ParseStops(reader, context);
    } else {
      ParseTransformProperty(reader, "RadialGradientBrush.Transform");
    }
  }
}

void RadialGradientBrush::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<RadialGradientBrush");
  WriteAttributes(context, output);
  output.WriteString(" Center=");
  // Mirrors parse: the centre comes from m_end and the gradient origin from m_origin. Swapping
  // them would move the ellipse.
  WritePoint(output, m_end);
  output.WriteString(" GradientOrigin=");
  WritePoint(output, m_origin);
  WriteNumberAttribute(output, "RadiusX", m_x_radius);
  WriteNumberAttribute(output, "RadiusY", m_y_radius);
  output.WriteString(">\n<RadialGradientBrush.GradientStops>\n");
  WriteStops(context, output);
  output.WriteString("</RadialGradientBrush.GradientStops>\n</RadialGradientBrush>\n");
}

}  // namespace flx::xps
