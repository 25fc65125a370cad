#pragma once
#include <optional>
#include <string>
#include <string_view>

// The rich text of annotations: XHTML in a string in PDF, and part of the markup in XFDF. All is UTF-8.
namespace flx::FDF {

// Puts the elements within "contents-richtext" together again, as a document of their own.
class RichTextBuilder {
public:
  // Names of elements come without their namespace, those of attributes as the parser has them.
  void StartElement(std::string_view name, const char* const* attributes);
  void EndElement(std::string_view name);
  // All that stands between two tags.
  void AddText(std::string_view text);
  bool HasOpenElement() const { return m_depth > 0; }

  const std::string& GetMarkup() const { return m_markup; }
  const std::string& GetPlainText() const { return m_plain_text; }

private:
  void AddAttribute(std::string_view name, std::string_view value, bool is_body);

  std::string m_markup, m_plain_text;
  int m_depth = 0;
  bool m_has_paragraph = false;
};

// The text without its declaration. None unless that is one well-formed element: anything else would ruin the
// file that it goes into, or add fields and commands to it.
std::optional<std::string> ToEmbeddableMarkup(std::string rich_text);

}  // namespace flx::FDF
