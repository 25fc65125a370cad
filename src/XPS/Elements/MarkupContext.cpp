#include "XPS/Elements/MarkupContext.h"

#include "XPS/Elements/ResourceDictionary.h"

namespace flx::xps {

std::shared_ptr<const ResourceElement> MarkupContext::FindResource(std::string_view key) const {
  for (auto dictionary = m_dictionaries.rbegin(); dictionary != m_dictionaries.rend(); ++dictionary) {
    if (auto resource = (*dictionary)->Find(key)) return resource;
  }
  return nullptr;
}

}  // namespace flx::xps
