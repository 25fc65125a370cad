#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::Filters {
class Filter;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::xps {
class Package;
class PackageWriterContext;

struct OutlineEntry {
  int level = 1;
  // The document, and a name or page number in it.
  std::string target_part;
  std::string target_name;
  std::string description;
  std::string language;
  // In the whole sequence; 0 when the target wasn't found.
  int page_number = 0;
  // Only web packages have positions; else all 0.
  PDF::Rect target_rect;
};

// A document's outline.
class DocumentStructure {
public:
  // A package's outline ends there. Only a hostile one is longer.
  static constexpr std::size_t s_most_entries = 100'000;

  DocumentStructure() = default;
  // Empty when the part is something else.
  DocumentStructure(Package& package, Filters::Filter& stream, const std::string& part_name);
  // Nothing when there are no entries.
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const;

  std::vector<OutlineEntry> m_entries;
  bool m_is_cut_off = false;
  std::string m_language = "und";
};

}  // namespace flx::xps
