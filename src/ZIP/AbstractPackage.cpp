/*
 * Gives packages that aren't ZIP files a default for the calls that deal in file entries: both
 * throw.
 */
#include "ZIP/AbstractPackage.h"

#include "Common/Exception.h"

namespace flx::Filters {

std::unique_ptr<Filter> AbstractPackage::GetEntryStream(const zip::FileEntry&) {
  FLX_CHECK(false, "GetEntryStream(FileEntry*) is only valid for ZipFiles");
}

const zip::FileEntry* AbstractPackage::GetFileEntry(std::string_view) const {
  FLX_CHECK(false, "GetFileEntry() is only valid for ZipFiles");
}

}  // namespace flx::Filters
