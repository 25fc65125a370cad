#pragma once
#include <memory>
#include <string>
#include <string_view>

namespace flx::Filters {
class Filter;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::xps {
class PackageAllowance;

// A package's title, author, dates and the like, in UTF-8. Dates are in the form of W3C.
class CoreProperties {
public:
  // Throws when something is left out. What could be read stays.
  void Read(Filters::Filter& stream, const std::string& part_name, PackageAllowance& allowance);
  void Write(Filters::FilterWriter& output) const;

  const std::string& GetCreated() const { return m_created; }
  const std::string& GetKeywords() const { return m_keywords; }
  const std::string& GetModified() const { return m_modified; }
  const std::string& GetSubject() const { return m_subject; }
  const std::string& GetTitle() const { return m_title; }

  std::string m_category;
  std::string m_content_status;
  std::string m_content_type;
  std::string m_created;
  std::string m_creator;
  std::string m_description;
  std::string m_identifier;
  std::string m_keywords;
  std::string m_language;
  std::string m_last_modified_by;
  std::string m_last_printed;
  std::string m_modified;
  std::string m_revision;
  std::string m_subject;
  std::string m_title;
  std::string m_version;
};

// Nothing for an empty value.
void WriteTextElement(Filters::FilterWriter& output, std::string_view name, std::string_view value);

}  // namespace flx::xps
