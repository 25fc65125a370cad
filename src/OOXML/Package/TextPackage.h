#pragma once
#include <map>
#include <string>

#include "ZIP/AbstractPackage.h"

namespace flx::OOXML {

// A package whose parts are texts in memory.
class TextPackage final : public Filters::AbstractPackage {
public:
  explicit TextPackage(const std::map<std::string, std::string>& parts);

  std::unique_ptr<Filters::Filter> GetEntryStreamByName(std::string_view name) override;
  bool HasEntry(std::string_view name) const override;

private:
  std::map<std::string, std::string> m_parts;
};

}  // namespace flx::OOXML
