#pragma once
#include <memory>
#include <string_view>
#include <vector>

#include "XPS/Elements/Color.h"
#include "XPS/Package.h"

namespace flx::xps {
class ResourceDictionary;
class ResourceElement;

// What the readers of one part's markup share: the package and the dictionaries in scope.
class MarkupContext {
public:
  explicit MarkupContext(Package& package) : m_package(package) {}
  MarkupContext(const MarkupContext&) = delete;
  MarkupContext& operator=(const MarkupContext&) = delete;

  Package& GetPackage() { return m_package; }

  // The innermost dictionary that has the key decides. Null when none has it.
  std::shared_ptr<const ResourceElement> FindResource(std::string_view key) const;
  // The same for a resource of one class; null when the key means another.
  template <class Resource>
  std::shared_ptr<const Resource> Find(std::string_view key) const {
    return std::dynamic_pointer_cast<const Resource>(FindResource(key));
  }

  // A dictionary is in scope while it is read, and until the elements that it serves have ended.
  void PushDictionary(const ResourceDictionary& dictionary) { m_dictionaries.push_back(&dictionary); }
  void PopDictionary() { m_dictionaries.pop_back(); }

  // Reports a text that is no colour.
  Color ReadColor(std::string_view text, std::string_view part_name) const;
  // For what the reader leaves out.
  void ReportError(const Common::Exception& error) const { m_package.ReportError(error); }

private:
  Package& m_package;
  std::vector<const ResourceDictionary*> m_dictionaries;
};

}  // namespace flx::xps
