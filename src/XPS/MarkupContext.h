#pragma once
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::Common {
class Exception;
}

namespace flx::xps {
class Package;
class ResourceDictionary;
class ResourceElement;

// Told of each element, resource or page that had to be left out.
using ErrorCallback = std::function<void(const Common::Exception& error)>;

// What the readers of one part's markup share: the package, the dictionaries in scope, and whom to tell of
// what is left out.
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

  void SetErrorCallback(ErrorCallback callback) { m_on_error = std::move(callback); }
  void ReportError(const Common::Exception& error) const {
    if (m_on_error) m_on_error(error);
  }

private:
  Package& m_package;
  std::vector<const ResourceDictionary*> m_dictionaries;
  ErrorCallback m_on_error;
};

}  // namespace flx::xps
