/*
 * Writes to a replacement, if there is one, and commits it only after the callback and the flush
 * have returned, so an exception from either leaves the Commit out.
 */
#include "Filters/IO/WholeFile.h"

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "Platform/File.h"

namespace flx::Filters {

void WriteWholeFile(const UString& path, const std::function<void(FilterWriter&)>& write) {
  const auto replacement = Platform::FileReplacement::CreateOrCopy(path.ConvertToUtf8());
  StdFile file(replacement ? UString(replacement->GetPath(), UString::e_utf8) : path, StdFile::e_write_mode);
  FilterWriter writer(file);
  write(writer);
  writer.FlushAll();
  if (replacement) FLX_CHECK(replacement->Commit(), "Error writing to the file");
}

}  // namespace flx::Filters
