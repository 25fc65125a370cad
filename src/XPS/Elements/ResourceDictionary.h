#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class FilterWriter;
}

namespace flx::xps {
class MarkupContext;
class PackageWriterContext;
class ResourceElement;
class XPSXMLParser;

// What the markup of a page or Canvas refers to by keys. Copies share the resources.
class ResourceDictionary {
public:
  void Clear() { *this = ResourceDictionary(); }
  // The first resource of a key wins.
  void Add(std::shared_ptr<const ResourceElement> resource);
  // Null when there is none of this key. A dictionary that refers to a shared one has only the resources of
  // that.
  std::shared_ptr<const ResourceElement> Find(std::string_view key) const;
  bool IsEmpty() const { return m_resources.empty() && m_source.empty(); }

  // A dictionary that is a part of its own. The writers need only its name.
  void SetSource(std::string part_name, std::shared_ptr<const ResourceDictionary> dictionary = nullptr);

  // Reads the parser's current element, a property as "Canvas.Resources". A resource that can't be read is
  // left out, and told to the package's callback.
  void parse(XPSXMLParser& reader, MarkupContext& context);
  // Reads the parser's current element, a ResourceDictionary.
  void ParseDictionary(XPSXMLParser& reader, MarkupContext& context);
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const;
  // As the whole content of a part.
  void WritePart(PackageWriterContext& context, Filters::FilterWriter& output) const;

private:
  void Insert(std::string key, std::shared_ptr<const ResourceElement> resource);
  void ParseInlineResources(XPSXMLParser& reader, MarkupContext& context);
  void WriteResources(PackageWriterContext& context, Filters::FilterWriter& output) const;

  std::vector<std::shared_ptr<const ResourceElement>> m_resources;
  std::map<std::string, std::shared_ptr<const ResourceElement>, std::less<>> m_by_key;
  std::shared_ptr<const ResourceDictionary> mp_shared;
  std::string m_source;
};

}  // namespace flx::xps
