#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class FilterWriter;
}

namespace flx::XML {

// Writes XML with each tag on a line of its own, indented by tabs. All texts are UTF-8.
class XMLWriter {
public:
  // Writes the declaration. The output must outlive the writer, which neither closes elements nor flushes
  // when it goes.
  explicit XMLWriter(Filters::FilterWriter& output);
  XMLWriter(const XMLWriter&) = delete;
  XMLWriter& operator=(const XMLWriter&) = delete;

  // For the next start tag, which lists the last one first. It replaces one of the same name.
  void AddAttribute(std::string_view name, std::string_view value);
  void StartElement(std::string_view name);
  // An element must be open.
  void EndElement();
  void EndAllElements();

  // A whole element on one line. Text that isn't escaped must be markup.
  void WriteElement(std::string_view name, std::string_view text, bool escape_text = true);
  // The same for long contents, which `write_content` writes in pieces with the following two.
  void WriteElement(std::string_view name, const std::function<void()>& write_content);
  void WriteText(std::string_view text);
  Filters::FilterWriter& GetOutput() const { return m_output; }

private:
  struct Attribute {
    std::string name, value;
  };

  void StartLine();
  void WriteStartTag(std::string_view name);
  void WriteEndTag(std::string_view name);

  Filters::FilterWriter& m_output;
  std::vector<Attribute> m_attributes;
  std::vector<std::string> m_open_elements;
};

}  // namespace flx::XML
