#pragma once
#include <map>
#include <set>
#include <string>

#include "XPS/PackageWriterContext.h"

namespace flx::Filters {
class FilterWriter;
}

namespace flx::webpackage {

// Learns which parts each page needs, so that a viewer can fetch them with the page.
class ResourceMap final : public xps::PartListener {
public:
  // Both must last as long as the other.
  explicit ResourceMap(xps::PackageWriterContext& context) : m_context(context) {
    context.mp_listener = this;
  }

  void OnPart(const std::string& part_name, std::uint32_t page_number) override {
    m_pages[page_number].insert(part_name);
  }
  // Of a page that is written anew.
  void ReleasePage(std::uint32_t page_number) { m_pages.erase(page_number); }
  // The body of the page's relationships part. Afterwards the page is forgotten.
  void WriteRelationships(Filters::FilterWriter& output, std::uint32_t page_number);

private:
  const xps::PackageWriterContext& m_context;
  // Part names by page number.
  std::map<std::uint32_t, std::set<std::string>> m_pages;
};

}  // namespace flx::webpackage
