/*
 * Creates file specifications and finds the data behind them. An embedded stream comes first; only
 * GetFileData goes on to look for a file beside the document, while Export writes nothing but
 * embedded data. The methods for path, file data and export pass their object to the free
 * functions at the end, which wrap it in a FileSpec again where they need the embedded stream.
 */
#include "PDF/Base/FileSpec.h"

#include <algorithm>
#include <filesystem>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/WholeFile.h"
#include "Platform/File.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Filters::Filter;
using Filters::StdFile;
using SDF::Obj;

namespace {

// Apps know this failure by its line too.
void Check(const Obj* fs, int line, const char* function) {
  if (!fs) throw Common::Exception("fs", line, __FILE__, function, "");
}

Obj* FindEmbeddedStream(const Obj& spec) {
  const Obj* const files = spec.IsDict() ? spec.FindObj(SDF::e_EF) : nullptr;
  if (!files || !files->IsDict()) return nullptr;
  // A key that holds something other than a stream doesn't end the search. Streams under further
  // keys, such as /UF, are found by the loop below.
  for (const char* const key : {"DOS", "F"}) {
    Obj* const stream = files->FindObj(key);
    if (stream && stream->IsStream()) return stream;
  }
  for (SDF::DictIterator entry = files->DictBegin(); entry != files->DictEnd(); ++entry) {
    if (entry.Value()->IsStream()) return entry.Value();
  }
  return nullptr;
}

// Whether the path only leads down, also where backslashes separate its parts or a drive stands in front.
bool IsRelative(std::string path) {
  std::replace(path.begin(), path.end(), '\\', '/');
  const bool starts_above = path.empty() || path[0] == '/' || (path.size() > 1 && path[1] == ':');
  // The added slashes make ".." match as a whole part wherever it stands: "a\..\b" is refused,
  // while "a..b/c" passes.
  return !starts_above && ("/" + path + "/").find("/../") == std::string::npos;
}

// An ordinary file in the document's folder or below, wherever links lead. Null for any other.
std::unique_ptr<Filter> OpenBesideDocument(const Obj& spec) {
  namespace fs = std::filesystem;
  const std::string name = IMPL_FLX_FileSpecGetFilePath(&spec).ConvertToUtf8();
  if (!IsRelative(name)) return nullptr;
  const SDF::SDFDoc* const doc = spec.GetDoc();
  const std::string doc_path = doc ? doc->GetImpl().GetFileName().ConvertToUtf8() : std::string();
  std::error_code error;
  // Without a document path, "x" stands in for the file name, which makes the current folder the
  // parent.
  const fs::path folder = fs::canonical(fs::absolute(doc_path.empty() ? "x" : doc_path).parent_path(), error);
  if (error) return nullptr;
  const fs::path file = fs::canonical(folder / name, error);
  if (error || !fs::is_regular_file(file, error)) return nullptr;
  // Both paths have their links resolved by now, so a link that leads out of the folder is caught.
  // The comparison goes by whole parts: /docs/ab/f doesn't count as lying in /docs/a, though the
  // characters match.
  if (std::mismatch(folder.begin(), folder.end(), file.begin(), file.end()).first != folder.end())
    return nullptr;
  return std::make_unique<StdFile>(UString(file.string(), UString::e_utf8), StdFile::e_read_mode);
}

void WriteNewVersion(Filter& data, const UString& path) {
  Filters::FilterReader reader(data);
  Filters::WriteWholeFile(path, [&](Filters::FilterWriter& writer) { writer.WriteFilter(reader); });
}

}  // namespace

FileSpec FileSpec::Create(SDF::SDFDoc& doc, const UString& path, bool embed) {
  Obj* stream = nullptr;
  // The file is read before the dictionary is made, so an exception here leaves no half-filled
  // specification in the document.
  if (embed) {
    StdFile file(path, StdFile::e_read_mode);
    Filters::FilterReader reader(file);
    stream = SDF::FileStream::CreateIndirectStream(doc.GetImpl(), reader,
                                                   std::make_unique<Filters::FlateEncode>(nullptr));
  }
  Obj* const spec = doc.CreateIndirectDict();
  spec->PutName(SDF::e_Type, SDF::e_Filespec);
  // /F gets the path as UTF-8 bytes, /UF as a text string. GetFilePath prefers /UF.
  spec->PutString(SDF::e_F, path.ConvertToUtf8());
  spec->PutText(SDF::e_UF, path);
  if (stream) spec->PutDict(SDF::e_EF)->Put(SDF::e_F, stream);
  return FileSpec(spec);
}

FileSpec FileSpec::CreateURL(SDF::SDFDoc& doc, const std::string& url) {
  Obj* const spec = doc.CreateIndirectDict();
  spec->PutName(SDF::e_Type, SDF::e_Filespec);
  spec->PutString(SDF::e_F, url);
  // Tells readers that /F is a URL. GetFilePath doesn't look at this entry and returns the URL
  // like a path.
  spec->PutName(SDF::e_FS, SDF::e_URL);
  return FileSpec(spec);
}

bool FileSpec::IsValid() const { return SDF::Exists(mp_obj); }
UString FileSpec::GetFilePath() const { return IMPL_FLX_FileSpecGetFilePath(mp_obj); }

UString FileSpec::GetFileName() const {
  const std::u16string path = GetFilePath().Units();
  // Without a separator, npos + 1 wraps to 0 and the whole path is the name. A path that ends in a
  // separator gives an empty name, which is turned down below.
  const std::u16string name = path.substr(path.find_last_of(u"/\\") + 1);
  // A leading dot hides files, also those that shells and other programs obey.
  const bool is_unsafe =
      name.empty() || name[0] == u'.' ||
      std::any_of(name.begin(), name.end(), [](char16_t c) { return c < 0x20 || c == 0x7f; });
  return is_unsafe ? UString() : UString(name);
}

void FileSpec::SetDesc(const UString& description) { SDF::Require(mp_obj).PutText(SDF::e_Desc, description); }

Obj* FileSpec::GetEmbeddedStream() const { return mp_obj ? FindEmbeddedStream(*mp_obj) : nullptr; }

std::unique_ptr<Filter> FileSpec::GetEmbeddedData(bool raw) const {
  const Obj* const stream = GetEmbeddedStream();
  if (!stream) return nullptr;
  return raw ? stream->GetRawStream(true) : SDF::DecodeCompactStream(*stream);
}

std::unique_ptr<Filter> FileSpec::GetFileData(bool raw) const {
  return IMPL_FLX_FileSpecGetFileData(mp_obj, raw);
}
bool FileSpec::Export(const UString& path) const { return IMPL_FLX_FileSpecExport(mp_obj, path); }

UString IMPL_FLX_FileSpecGetFilePath(const Obj* fs) {
  // The 89 here and the 119 below are fixed values that callers may know, so they must stay when
  // the code moves.
  Check(fs, 89, "flx::PDF::IMPL_FLX_FileSpecGetFilePath");
  // A specification may also be a plain string instead of a dictionary.
  if (!fs->IsDict()) return SDF::GetText(fs);
  for (const char* const key : {"UF", "DOS", "F"}) {
    const Obj* const name = fs->FindObj(key);
    if (name && name->IsString()) return SDF::GetText(name);
  }
  return {};
}

std::unique_ptr<Filter> IMPL_FLX_FileSpecGetFileData(const Obj* fs, bool raw) {
  Check(fs, 119, "flx::PDF::IMPL_FLX_FileSpecGetFileData");
  if (auto data = FileSpec(const_cast<Obj*>(fs)).GetEmbeddedData(raw)) return data;
  // Only the search beside the document turns exceptions into null. Those from the embedded data
  // above reach the caller.
  try {
    return OpenBesideDocument(*fs);
  } catch (const std::exception&) {
    return nullptr;
  }
}

bool IMPL_FLX_FileSpecExport(const Obj* fs, const UString& path) {
  try {
    const FileSpec spec(const_cast<Obj*>(fs));
    // When the document's own name is unfit, the target stays empty, no data is fetched and the
    // result is false.
    const UString target = path.IsEmpty() ? spec.GetFileName() : path;
    const std::unique_ptr<Filter> data = target.IsEmpty() ? nullptr : spec.GetEmbeddedData();
    if (!data) return false;
    // A path from the caller is written to directly, without the check for an existing file that
    // the document's own name gets below.
    if (!path.IsEmpty()) {
      WriteNewVersion(*data, path);
      return true;
    }
    // This takes the name, unless somebody else has it.
    if (!Platform::File::Open(target.ConvertToUtf8(), Platform::File::e_new)) return false;
    try {
      WriteNewVersion(*data, target);
    } catch (...) {
      // Opening the target has already created it, so a failed write would leave a file behind
      // that blocks the next export under this name. The exception then ends in the outer handler,
      // which returns false.
      std::filesystem::remove(target.ConvertToUtf8());
      throw;
    }
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace flx::PDF
