/*
 * Looks up resources by key through the dictionaries currently in scope, and reads colours,
 * reporting a text that can't be read instead of stopping.
 */
#include "XPS/Elements/MarkupContext.h"

#include "Common/Exception.h"
#include "XPS/Elements/ResourceDictionary.h"

namespace flx::xps {

std::shared_ptr<const ResourceElement> MarkupContext::FindResource(std::string_view key) const {
  // Runs from the back, where PushDictionary adds, so an inner entry hides an outer one.
  for (auto dictionary = m_dictionaries.rbegin(); dictionary != m_dictionaries.rend(); ++dictionary) {
    if (auto resource = (*dictionary)->Find(key)) return resource;
  }
  return nullptr;
}

Color MarkupContext::ReadColor(std::string_view text, std::string_view part_name) const {
  Color color;
  if (!color.parse(text, part_name))
    ReportError(Common::Exception("color", __LINE__, __FILE__, "flx::xps::MarkupContext::ReadColor",
                                  "A color can't be read, and becomes white"));
  return color;
}

}  // namespace flx::xps
