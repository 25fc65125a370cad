#pragma once
#include <memory>
#include <string_view>

#include "Filters/Filter.h"

namespace flx::Filters {
namespace zip {
class FileEntry;
}

// A set of named files. Names ignore the case of ASCII letters and one leading slash.
class AbstractPackage {
public:
  virtual ~AbstractPackage() = default;
  // The entry's data. The stream must not outlive the package.
  virtual std::unique_ptr<Filter> GetEntryStream(const zip::FileEntry& entry);
  // Null when there is no such entry.
  virtual std::unique_ptr<Filter> GetEntryStreamByName(std::string_view name) = 0;
  virtual const zip::FileEntry* GetFileEntry(std::string_view name) const;
  virtual bool HasEntry(std::string_view name) const = 0;
};

}  // namespace flx::Filters
