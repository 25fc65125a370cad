/*
 * Writes markup straight to the output and keeps only the names of the open elements and the
 * attributes for the next start tag. StartElement() and WriteElement() both use up those
 * attributes, but only StartElement() puts its name on the stack, from which EndElement() takes it
 * back. The size of the stack is the indentation.
 */
#include "XML/XMLWriter.h"

#include <cassert>

#include "Common/Text/XMLEscape.h"
#include "Filters/FilterWriter.h"

namespace flx::XML {
namespace {

// Readers turn a carriage return into a line feed, and any white space in an attribute into a blank.
void WriteEscaped(Filters::FilterWriter& output, std::string_view text, bool is_attribute) {
  for (const char c : Common::XMLEscape(text)) {
    if (c == '\r' || (is_attribute && (c == '\t' || c == '\n'))) {
      // The character becomes its number, so a tab gives "&#9;". This comes after the escaping,
      // which would otherwise change the ampersand.
      output.WriteString("&#" + std::to_string(c) + ';');
    } else {
      output.WriteUChar(static_cast<std::uint8_t>(c));
    }
  }
}

}  // namespace

XMLWriter::XMLWriter(Filters::FilterWriter& output) : m_output(output) {
  m_output.WriteString(R"(<?xml version="1.0" encoding="UTF-8"?>)");
}

void XMLWriter::AddAttribute(std::string_view name, std::string_view value) {
  std::erase_if(m_attributes, [name](const Attribute& attribute) { return attribute.name == name; });
  m_attributes.push_back({std::string(name), std::string(value)});
}

void XMLWriter::StartElement(std::string_view name) {
  WriteStartTag(name);
  m_open_elements.emplace_back(name);
}

void XMLWriter::EndElement() {
  assert(!m_open_elements.empty());
  const std::string name = std::move(m_open_elements.back());
  m_open_elements.pop_back();
  // The name is already off the stack, so the end tag gets as many tabs as its start tag did.
  StartLine();
  WriteEndTag(name);
}

void XMLWriter::EndAllElements() {
  while (!m_open_elements.empty()) EndElement();
}

void XMLWriter::WriteElement(std::string_view name, std::string_view text, bool escape_text) {
  WriteElement(name, [&] { escape_text ? WriteText(text) : m_output.WriteString(text); });
}

// The element never goes on the stack: an EndElement() within write_content would close the
// element around it.
void XMLWriter::WriteElement(std::string_view name, const std::function<void()>& write_content) {
  WriteStartTag(name);
  write_content();
  WriteEndTag(name);
}

void XMLWriter::WriteText(std::string_view text) { WriteEscaped(m_output, text, false); }

void XMLWriter::StartLine() {
  m_output.WriteUChar('\n');
  for (std::size_t i = 0; i < m_open_elements.size(); ++i) m_output.WriteUChar('\t');
}

void XMLWriter::WriteStartTag(std::string_view name) {
  StartLine();
  m_output.WriteUChar('<');
  WriteText(name);
  // Taking each attribute off as it is written leaves none for the next tag.
  for (; !m_attributes.empty(); m_attributes.pop_back()) {
    m_output.WriteUChar(' ');
    WriteText(m_attributes.back().name);
    m_output.WriteString("=\"");
    WriteEscaped(m_output, m_attributes.back().value, true);
    m_output.WriteUChar('"');
  }
  m_output.WriteUChar('>');
}

void XMLWriter::WriteEndTag(std::string_view name) {
  m_output.WriteString("</");
  WriteText(name);
  m_output.WriteUChar('>');
}

}  // namespace flx::XML
