/*
 * Rebuilds the XHTML of an annotation from parser events, as markup and as plain text in step, and
 * checks such markup before it is embedded in XFDF. The depth counts open elements: text outside
 * them is dropped, and only a "body" at depth 0 gets the fixed opening. Callers must pair each
 * start with an end, or the depth is off.
 */
#include "FDF/XFDF/XFDFRichText.h"

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Text/XMLEscape.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "XML/XMLParser.h"

namespace flx::FDF {
namespace {

// Left without its '>', since StartElement appends the remaining attributes first.
constexpr std::string_view s_body_start =
    R"(<?xml version="1.0"?><body xmlns="http://www.w3.org/1999/xhtml")"
    R"( xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/" xfa:APIVersion="Acrobat:10.1.3" xfa:spec="2.0.2")";
constexpr XFDFWord s_prefixes[] = {{"http://www.w3.org/XML/1998/namespace", "xml:"},
                                   {"http://www.xfa.org/schema/xfa-data/1.0/", "xfa:"}};

std::string Escape(std::string_view text) { return Common::XMLEscapeCodePoints(FromUtf8(text).Units()); }

bool IsIndentation(std::string_view text) {
  return text.starts_with('\n') && text.find_first_not_of(" \t\n") == text.npos;
}

bool IsWellFormed(std::string_view xml) {
  Filters::ExtBufInputFilter input(Common::AsBytes(xml));
  XML::XMLParser parser(input);
  parser.SetTargetDepth(-1);
  try {
    parser.Advance();
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

}  // namespace

void RichTextBuilder::StartElement(std::string_view name, const char* const* attributes) {
  const bool is_body = m_depth == 0 && name == "body";
  // A top-level body starts afresh and discards what stood before it, as the XML declaration has
  // to come first.
  if (is_body) {
    *this = {};
    m_markup = s_body_start;
  } else {
    m_markup.append("<").append(name);
  }
  for (; *attributes; attributes += 2) AddAttribute(attributes[0], attributes[1], is_body);
  m_markup += '>';
  ++m_depth;

  // A paragraph breaks the line before itself, except the first: two of them with "a" and "b" give
  // "a\rb".
  if (name == "br" || (name == "p" && m_has_paragraph)) m_plain_text += '\r';
  if (name == "p") m_has_paragraph = true;
}

void RichTextBuilder::AddAttribute(std::string_view name, std::string_view value, bool is_body) {
  const char* prefix = "";
  if (const std::size_t separator = name.rfind('@'); separator != name.npos) {
    // Null drops the attribute. That goes for an unknown namespace, whose prefix isn't declared,
    // and for qualified attributes of the body, where the fixed opening has its own and a
    // duplicate would be ill-formed.
    prefix = is_body ? nullptr : FindName(s_prefixes, name.substr(0, separator));
    name.remove_prefix(separator + 1);
  }
  if (prefix) m_markup.append(" ").append(prefix).append(name).append("=\"" + Escape(value) + '"');
}

void RichTextBuilder::EndElement(std::string_view name) {
  m_markup.append("</").append(name).append(">");
  --m_depth;
}

void RichTextBuilder::AddText(std::string_view text) {
  if (m_depth == 0) return;
  m_markup += Escape(text);
  // Line breaks between the paragraphs of a body are layout: the markup keeps them, the plain text
  // doesn't.
  if (m_depth > 1 || !IsIndentation(text)) m_plain_text += text;
}

std::optional<std::string> ToEmbeddableMarkup(std::string rich_text) {
  const std::size_t begin = rich_text.find("<?xml"), end = rich_text.find("?>", begin);
  // Without a declaration, begin is npos and so is end, and nothing is erased.
  if (end != rich_text.npos) rich_text.erase(begin, end + 2 - begin);
  // A document may have these, but not an element.
  const bool has_prolog =
      rich_text.find("<?xml") != rich_text.npos || rich_text.find("<!DOCTYPE") != rich_text.npos;
  if (has_prolog || !IsWellFormed(rich_text)) return std::nullopt;
  return rich_text;
}

}  // namespace flx::FDF
