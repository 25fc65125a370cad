/*
 * Reads and writes the head of a canvas: its attributes, resources and properties, but not the
 * drawn content. parse stops on the first child that can be drawn and leaves it to the caller, and
 * Write itself adds no end tag, so content can follow.
 */
#include "XPS/Elements/Canvas.h"

#include <vector>

#include "Filters/FilterWriter.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/ResourceDictionary.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Attributes that outlast the parser's next step.
class AttributeCopy {
public:
  explicit AttributeCopy(const char* const* attributes) {
    for (; *attributes; ++attributes) m_texts.emplace_back(*attributes);
    // A second loop, because m_texts moves its strings as it grows, which could leave earlier
    // pointers dangling.
    for (const std::string& text : m_texts) m_pointers.push_back(text.c_str());
    // Readers of the list stop at this null.
    m_pointers.push_back(nullptr);
  }
  const char* const* Get() const { return m_pointers.data(); }

private:
  std::vector<std::string> m_texts;
  std::vector<const char*> m_pointers;
};

bool CanBeDrawn(const XPSXMLParser& reader) {
  const std::string_view name = reader.GetLocalName();
  return reader.GetNamespace() == XPSXMLParser::e_markup &&
         (name == "Path" || name == "Glyphs" || name == "Canvas");
}

}  // namespace

// parse and Write use the dictionary without a null check, so there has to be one from the start.
// A canvas that was moved from has none.
Canvas::Canvas() : mp_resources(std::make_unique<ResourceDictionary>()) {}

Canvas::Canvas(const Canvas& other)
    : Element(other),
      mp_resources(std::make_unique<ResourceDictionary>(*other.mp_resources)),
      m_edge_mode(other.m_edge_mode),
      m_automation_name(other.m_automation_name),
      m_automation_help(other.m_automation_help) {}

Canvas& Canvas::operator=(Canvas&& other) noexcept = default;
Canvas::~Canvas() = default;

bool Canvas::parse(XPSXMLParser& reader, ChildElements& children, MarkupContext& context) {
  // They may refer to the resources that follow.
  const AttributeCopy attributes(reader.GetAttributes());
  for (;;) {
    // Nothing to draw: the attributes stay unread.
    if (!children.Next()) return false;
    if (CanBeDrawn(reader)) break;
    if (reader.IsElement(XPSXMLParser::e_markup, "Canvas.Resources")) {
      mp_resources->parse(reader, context);
    } else {
      ParseProperty("Canvas", reader, context);
    }
  }
  ParseAttributes(attributes.Get(), reader.GetPartName(), context);
  // Names and values alternate, hence the step of two.
  for (const char* const* attribute = attributes.Get(); *attribute; attribute += 2) {
    const std::string_view name = attribute[0];
    if (name == "RenderOptions.EdgeMode") m_edge_mode = attribute[1];
    if (name == "AutomationProperties.Name") m_automation_name = attribute[1];
    if (name == "AutomationProperties.HelpText") m_automation_help = attribute[1];
  }
  return true;
}

void Canvas::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<Canvas");
  if (context.IsXpsLayout()) WriteAttribute(output, "RenderOptions.EdgeMode", m_edge_mode);
  WriteAttribute(output, "AutomationProperties.Name", m_automation_name);
  WriteAttribute(output, "AutomationProperties.HelpText", m_automation_help);
  WriteAttributes(context, output);
  output.WriteString(">\n");
  // Resources come before the properties and content that may refer to them.
  if (!mp_resources->IsEmpty()) {
    output.WriteString("<Canvas.Resources>\n");
    mp_resources->Write(context, output);
    output.WriteString("</Canvas.Resources>\n");
  }
  WriteProperties("Canvas", context, output);
}

}  // namespace flx::xps
