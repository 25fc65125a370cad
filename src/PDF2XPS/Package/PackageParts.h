#pragma once
#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace flx::PDF {
class PDFDoc;
}
namespace flx::xps {
class PackageWriterContext;
}

namespace flx::pdf2xps {
class LinkTargets;
class PartSink;

inline constexpr std::string_view s_xml_declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

// The render mode of a page whose elements ask for no picture of it.
inline constexpr std::uint32_t s_as_markup = 1;

// A page that has been written.
struct PageEntry {
  std::string part_name;
  double width = 0, height = 0;
  // Nothing had to be left out to end in time.
  bool is_whole = true;
};

// The relationships of a page, which say which parts it needs.
void WritePageRelationships(PartSink& sink, const xps::PackageWriterContext& context,
                            const std::string& page_name, const std::set<std::string>& part_names);

// All parts of an XPS package that tell how the others belong together, and what they are.
void WritePackageParts(PartSink& sink, xps::PackageWriterContext& context, const PDF::PDFDoc& doc,
                       LinkTargets& links, const std::vector<PageEntry>& pages,
                       const std::function<void(const std::string&)>& report);

}  // namespace flx::pdf2xps
