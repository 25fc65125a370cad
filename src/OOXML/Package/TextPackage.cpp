#include "OOXML/Package/TextPackage.h"

#include "Filters/IO/ExtBufInputFilter.h"
#include "ZIP/FileEntry.h"

namespace flx::OOXML {
namespace {

std::string LookupName(std::string_view name) {
  if (name.starts_with('/')) name.remove_prefix(1);
  return Filters::zip::ToLowerName(name);
}

}  // namespace

TextPackage::TextPackage(const std::map<std::string, std::string>& parts) {
  for (const auto& [name, text] : parts) m_parts.emplace(LookupName(name), text);
}

std::unique_ptr<Filters::Filter> TextPackage::GetEntryStreamByName(std::string_view name) {
  const auto found = m_parts.find(LookupName(name));
  if (found == m_parts.end()) return nullptr;
  const std::string& text = found->second;
  return std::make_unique<Filters::ExtBufInputFilter>(
      std::span(reinterpret_cast<const std::uint8_t*>(text.data()), text.size()));
}

bool TextPackage::HasEntry(std::string_view name) const { return m_parts.contains(LookupName(name)); }

}  // namespace flx::OOXML
