/*
 * Copies a filter's data into a file. When they come from that same file, they go to a replacement
 * instead, which is committed last, so the source can still be read during the copy.
 */
#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "Platform/File.h"

namespace flx::Filters {

namespace {

void CopyToFile(Filter& source, const UString& path, StdFile::Mode mode) {
  StdFile file(path, mode);
  FilterReader reader(source);
  FilterWriter writer(file);
  writer.WriteFilter(reader);
  reader.ConsumeWindow();
  // StdFile's destructor can't report a failed write, so the data must be flushed here.
  writer.FlushAll();
}

}  // namespace

void Filter::WriteToFile(const UString& path, bool append) {
  FLX_CHECK(this->IsInputFilter(), "Cannot write output filter to file.");
  const std::string file = path.ConvertToUtf8();
  if (!Platform::IsSameFile(GetSourceFilter()->GetFilePath().ConvertToUtf8(), file)) {
    CopyToFile(*this, path, append ? StdFile::e_append_mode : StdFile::e_write_mode);
    return;
  }
  // The data come from the very file that is to be written.
  const auto replacement = Platform::FileReplacement::Create(file);
  FLX_CHECK(replacement, "Unable to open the file");
  const UString new_path(replacement->GetPath(), UString::e_utf8);
  if (append) {
    StdFile old_contents(path, StdFile::e_read_mode);
    // The old bytes go in first; the copy below opens the replacement in append mode and so lands
    // behind them.
    CopyToFile(old_contents, new_path, StdFile::e_update_mode);
  }
  CopyToFile(*this, new_path, StdFile::e_append_mode);
  FLX_CHECK(replacement->Commit(), "Error writing to the file");
}

}  // namespace flx::Filters
