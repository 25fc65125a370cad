/*
 * Holds what the drawable elements have in common: link, language, key, name, opacity, transform,
 * clip and opacity mask. ParseAttributes() and ParseProperty() fill these members from the two
 * forms that markup allows, an attribute or a child element. On the way out, WriteAttributes()
 * goes inside the start tag and WriteProperties() after it; both ask the same Has...Property()
 * tests, so a clip or mask is written in one form only. The layout in the writer context decides
 * which attributes appear.
 */
#include "XPS/Elements/Element.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Compared with a tolerance, so that rounding errors alone don't produce a RenderTransform
// attribute.
bool IsAlmostIdentity(const Common::Matrix2D& matrix) {
  using Common::AlmostEqual;
  return AlmostEqual(matrix.m_a, 1) && AlmostEqual(matrix.m_b, 0) && AlmostEqual(matrix.m_c, 0) &&
         AlmostEqual(matrix.m_d, 1) && AlmostEqual(matrix.m_h, 0) && AlmostEqual(matrix.m_v, 0);
}

bool IsSolid(const Brush& brush) { return brush.GetBrushType() == Brush::e_solid_color; }

// The name without its namespace, if that is the given one.
bool HasName(std::string_view full_name, std::string_view space, std::string_view name) {
  // The extra 1 is the separator between namespace and name, whose value isn't compared. The exact
  // length keeps longer names with the same beginning and end from matching.
  return full_name.size() == space.size() + 1 + name.size() && full_name.starts_with(space) &&
         full_name.ends_with(name);
}

}  // namespace

// The fragment comes without its "#", which WriteAttributes() puts in.
void Element::SetNavigateUri(std::string uri, std::string fragment) {
  m_navigate_uri = std::move(uri);
  m_navigate_uri_fragment = std::move(fragment);
}

// A value that begins with a brace refers to a dictionary entry, which is then shared, not copied.
// Anything else is read as a colour and gets a brush of its own.
std::shared_ptr<const Brush> Element::ReadBrush(const char* value, const std::string& part_name,
                                                const MarkupContext& context) {
  if (*value == '{') return context.Find<Brush>(GetStaticResourceKey(value));
  return std::make_shared<SolidColorBrush>(context.ReadColor(value, part_name));
}

std::shared_ptr<const PathGeometry> Element::ReadGeometry(const char* value, const MarkupContext& context) {
  if (*value == '{') return context.Find<PathGeometry>(GetStaticResourceKey(value));
  auto geometry = std::make_shared<PathGeometry>();
  geometry->ParseFigures(value);
  return geometry;
}

// Sets only what the attributes name, so an object used again must be cleared first. Other names
// are passed over without an error, which lets a derived class read its own in a second pass.
void Element::ParseAttributes(const char* const* attributes, const std::string& part_name,
                              const MarkupContext& context) {
  for (; *attributes; attributes += 2) {
    const std::string_view name = attributes[0];
    const char* const value = attributes[1];
    if (name == "RenderTransform") {
      if (*value == '{') {
        const auto m_ret_transform = context.Find<Matrix2D>(GetStaticResourceKey(value));
        FLX_CHECK(m_ret_transform,
                  "Path: RenderTransform with the given xKey was not found in the Resource Dictionary");
        // The matrix is copied, unlike clip and mask, which stay shared with the dictionary.
        m_transform = *m_ret_transform;
      } else {
        ParseMatrix(m_transform, value);
      }
    } else if (name == "Clip") {
      m_ret_abbr_geometry_clip = ReadGeometry(value, context);
      FLX_CHECK(m_ret_abbr_geometry_clip,
                "Path: Clip with the given xKey was not found in the Resource Dictionary");
    } else if (name == "OpacityMask") {
      m_opacity_mask = ReadBrush(value, part_name, context);
      FLX_CHECK(m_opacity_mask,
                "Path: OpacityMask with the given xKey was not found in the Resource Dictionary");
    } else if (name == "Opacity") {
      m_opacity = ParseOpacity(value);
    } else if (name == "Name") {
      m_name = value;
    } else if (name == "FixedPage.NavigateUri") {
      const std::string_view uri = value;
      const std::size_t hash = uri.find('#');
      // Split at the first "#": "a.fpage#b#c" gives "a.fpage" and "b#c". Without one, substr()
      // takes the whole value.
      m_navigate_uri = uri.substr(0, hash);
      if (hash != std::string_view::npos) m_navigate_uri_fragment = uri.substr(hash + 1);
    } else if (HasName(name, s_xml_namespace, "lang")) {
      // The parser gives names with the full namespace, so the prefix used in the markup doesn't
      // matter.
      m_language = value;
    } else if (HasName(name, xps_1_0.resource_key, "Key") || HasName(name, open_xps.resource_key, "Key")) {
      m_key = value;
    }
  }
}

bool Element::ParseProperty(std::string_view element_name, XPSXMLParser& reader, MarkupContext& context) {
  std::string_view property = reader.GetLocalName();
  if (reader.GetNamespace() != XPSXMLParser::e_markup || !property.starts_with(element_name)) return false;
  // Leaves the part from the dot on. For "Path", the name "Path.Clip" leaves ".Clip", while
  // "PathGeometry" leaves "Geometry" and is refused below.
  property.remove_prefix(element_name.size());
  if (property == ".Clip") {
    // Replaces a clip that an attribute has set before.
    m_ret_abbr_geometry_clip = ReadGeometryProperty(reader, context);
  } else if (property == ".OpacityMask") {
    m_opacity_mask = ParseBrushElement(reader, context);
  } else if (property == ".RenderTransform") {
    m_transform.ParseProperty(reader);
  } else {
    return false;
  }
  return true;
}

std::shared_ptr<const PathGeometry> Element::ReadGeometryProperty(XPSXMLParser& reader,
                                                                  MarkupContext& context) {
  for (ChildElements children(reader); children.Next();) {
    // Passes over other children until the first PathGeometry; later ones aren't read.
    if (!reader.IsElement(XPSXMLParser::e_markup, "PathGeometry")) continue;
    auto geometry = std::make_shared<PathGeometry>();
    geometry->parse(reader, context);
    return geometry;
  }
  return nullptr;
}

void Element::WriteAttributes(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const bool is_xps = context.IsXpsLayout();
  std::string link = m_navigate_uri;
  if (!m_navigate_uri_fragment.empty()) {
    // A web package has one document, whose parts have fixed names.
    if (!is_xps && !HasScheme(m_navigate_uri)) {
      const char first = m_navigate_uri_fragment.front();
      // Only the fragment's first character chooses the target: "12" gives
      // "/FixedDocumentSequence.fdseq#12", and "intro" gives "/Document/FixedDocument.fdoc#intro".
      // The stored path is dropped here; a link with a scheme keeps it.
      link = first >= '0' && first <= '9' ? "/FixedDocumentSequence.fdseq" : "/Document/FixedDocument.fdoc";
    }
    link += "#" + m_navigate_uri_fragment;
  }
  WriteAttribute(output, "FixedPage.NavigateUri", link);
  WriteAttribute(output, "xml:lang", m_language);
  WriteAttribute(output, "x:Key", m_key);
  if (is_xps) {
    WriteAttribute(output, "Name", m_name);
  } else {
    WriteAttribute(output, "flx:BlendMode", m_blend_mode);
  }
  if (!IsAlmostIdentity(m_transform)) {
    output.WriteString(" RenderTransform=");
    m_transform.WriteAsAttribute(context, output);
  }
  if (m_ret_abbr_geometry_clip && !HasClipProperty(context)) {
    output.WriteString(" Clip=");
    m_ret_abbr_geometry_clip->WriteAsAttribute(context, output);
  }
  double opacity = m_opacity;
  if (m_opacity_mask && IsSolid(*m_opacity_mask)) {
    // A solid mask dims everything evenly, so it is folded into the opacity and not written as a
    // mask: 0.8 with a mask of 0.5 gives 0.4.
    opacity *= m_opacity_mask->GetOpacity();
  } else if (m_opacity_mask) {
    // Stands before the test for the attribute form, so that a mask written later as a child
    // element changes the mode as well.
    if (context.m_settings.m_renders_masks) context.m_settings.m_page_render_mode = 0;
    if (!HasMaskProperty(context)) {
      output.WriteString(" OpacityMask=");
      m_opacity_mask->WriteAsAttribute(context, output);
    }
  }
  if (Common::DefinitelyLessThan(opacity, 1)) WriteNumberAttribute(output, "Opacity", opacity);
}

bool Element::HasClipProperty(const PackageWriterContext& context) const {
  return m_ret_abbr_geometry_clip && !m_ret_abbr_geometry_clip->CanWriteAsAttribute(context);
}

bool Element::HasMaskProperty(const PackageWriterContext& context) const {
  // Solid masks are left out because WriteAttributes() has already multiplied them into the
  // opacity.
  return m_opacity_mask && !IsSolid(*m_opacity_mask) && !m_opacity_mask->CanWriteAsAttribute(context);
}

void Element::WriteProperty(const ResourceElement& value, std::string_view name,
                            PackageWriterContext& context, Filters::FilterWriter& output) {
  output.WriteUChar('<');
  output.WriteString(name);
  output.WriteString(">\n");
  value.Write(context, output);
  output.WriteString("</");
  output.WriteString(name);
  output.WriteString(">\n");
}

// Call it after the start tag is closed with ">", and with the same context as WriteAttributes().
// The element name forms the tags, so "Canvas" gives "Canvas.Clip".
void Element::WriteProperties(std::string_view element_name, PackageWriterContext& context,
                              Filters::FilterWriter& output) const {
  const std::string name(element_name);
  if (HasClipProperty(context)) WriteProperty(*m_ret_abbr_geometry_clip, name + ".Clip", context, output);
  if (HasMaskProperty(context)) WriteProperty(*m_opacity_mask, name + ".OpacityMask", context, output);
}

void CanvasEnd::Write(PackageWriterContext& /*context*/, Filters::FilterWriter& output) const {
  // Matches the start tag that Canvas::Write() leaves open.
  output.WriteString("</Canvas>\n");
}

void Type3End::Write(PackageWriterContext& /*context*/, Filters::FilterWriter& output) const {
  // Matches the start tag that Glyphs leaves open for custom glyphs.
  output.WriteString("</flx:Glyphs>\n");
}

}  // namespace flx::xps
