/*
 * Reads and writes the core properties of a package by one table, which ties each element name to
 * a member of CoreProperties. Read() looks up each child element by its namespace and name, and
 * Write() goes through the table in order and leaves out empty values.
 */
#include "XPS/CoreProperties.h"

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "XPS/Namespaces.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

constexpr std::string_view s_elements_namespace = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view s_terms_namespace = "http://purl.org/dc/terms/";
constexpr std::string_view s_schema_instance_namespace = "http://www.w3.org/2001/XMLSchema-instance";

// Reading goes by the namespace, whatever prefix a file uses. The prefix is for writing alone and
// must be one that Write() declares; an empty one stands for the default namespace.
struct Property {
  std::string_view space;
  std::string_view prefix;
  std::string_view name;
  std::string CoreProperties::*value;
};

// In the order in which they are written.
constexpr Property s_properties[] = {
    {s_core_properties_namespace, "", "category", &CoreProperties::m_category},
    {s_core_properties_namespace, "", "contentStatus", &CoreProperties::m_content_status},
    {s_core_properties_namespace, "", "contentType", &CoreProperties::m_content_type},
    {s_terms_namespace, "dcterms:", "created", &CoreProperties::m_created},
    {s_elements_namespace, "dc:", "creator", &CoreProperties::m_creator},
    {s_elements_namespace, "dc:", "description", &CoreProperties::m_description},
    {s_elements_namespace, "dc:", "identifier", &CoreProperties::m_identifier},
    {s_core_properties_namespace, "", "keywords", &CoreProperties::m_keywords},
    {s_elements_namespace, "dc:", "language", &CoreProperties::m_language},
    {s_core_properties_namespace, "", "lastModifiedBy", &CoreProperties::m_last_modified_by},
    {s_core_properties_namespace, "", "lastPrinted", &CoreProperties::m_last_printed},
    {s_terms_namespace, "dcterms:", "modified", &CoreProperties::m_modified},
    {s_core_properties_namespace, "", "revision", &CoreProperties::m_revision},
    {s_elements_namespace, "dc:", "subject", &CoreProperties::m_subject},
    {s_elements_namespace, "dc:", "title", &CoreProperties::m_title},
    {s_core_properties_namespace, "", "version", &CoreProperties::m_version},
};

const Property* FindProperty(std::string_view qualified_name) {
  for (const Property& property : s_properties) {
    // The length leaves room for exactly one separator between the two parts: 25 + 1 + 7 = 33
    // characters for "created". Without this test, a longer name that merely starts and ends alike
    // would match.
    if (qualified_name.size() == property.space.size() + 1 + property.name.size() &&
        qualified_name.starts_with(property.space) && qualified_name.ends_with(property.name))
      return &property;
  }
  return nullptr;
}

}  // namespace

// The members aren't cleared first, so a property that the file doesn't name keeps its earlier
// value.
void CoreProperties::Read(Filters::Filter& stream, const std::string& part_name,
                          PackageAllowance& allowance) {
  XPSXMLParser reader(stream, part_name, &allowance);
  const bool has_properties =
      reader.Advance() && reader.IsElement(XPSXMLParser::e_core_properties, "coreProperties");
  // Nothing has been assigned yet when this throws.
  FLX_CHECK(has_properties, part_name + " holds no core properties");
  for (ChildElements children(reader); children.Next();) {
    // Elements that aren't in the table are passed over. If one comes twice, the later text
    // replaces the earlier.
    if (const Property* const property = FindProperty(reader.GetElementName()))
      this->*property->value = reader.ReadText();
  }
  // This waits until after the loop, so that the properties behind one that is too long are read
  // too.
  FLX_CHECK(!reader.IsTextCutOff(), "A core property is too long and was cut off");
}

void CoreProperties::Write(Filters::FilterWriter& output) const {
  output.WriteString("<coreProperties");
  // The default namespace covers the entries without a prefix, and the three prefixes below are
  // those that the names and the type attribute use.
  WriteAttribute(output, "xmlns", s_core_properties_namespace);
  WriteAttribute(output, "xmlns:dc", s_elements_namespace);
  WriteAttribute(output, "xmlns:dcterms", s_terms_namespace);
  WriteAttribute(output, "xmlns:xsi", s_schema_instance_namespace);
  output.WriteString(">\n");
  for (const Property& property : s_properties) {
    const std::string& value = this->*property.value;
    const std::string name = std::string(property.prefix) + std::string(property.name);
    // The two dates in the terms namespace carry a type attribute, which WriteTextElement() can't
    // write, so their empty values must be tested here. The date of the last printing is in the
    // core namespace and goes the plain way.
    if (property.space != s_terms_namespace) {
      WriteTextElement(output, name, value);
    } else if (!value.empty()) {
      output.WriteString("<" + name + " xsi:type=\"dcterms:W3CDTF\">");
      WriteEscaped(output, value);
      output.WriteString("</" + name + ">");
    }
  }
  output.WriteString("</coreProperties>\n");
}

// Only the value is escaped; the name goes out as it is and must be a valid one.
void WriteTextElement(Filters::FilterWriter& output, std::string_view name, std::string_view value) {
  if (value.empty()) return;
  output.WriteUChar('<');
  output.WriteString(name);
  output.WriteUChar('>');
  WriteEscaped(output, value);
  output.WriteString("</");
  output.WriteString(name);
  output.WriteString(">\n");
}

}  // namespace flx::xps
