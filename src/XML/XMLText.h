#pragma once
#include <optional>
#include <string>

namespace flx::Filters {
class Filter;
}

namespace flx::XML {

// The markup of an XML file as it stands, but in UTF-8, whatever encoding the file names. None when that
// isn't known, or the file is damaged.
std::optional<std::string> ReadMarkup(Filters::Filter& file);

}  // namespace flx::XML
