#pragma once
#include <memory>
#include <string>

#include "Common/Text/UString.h"

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {

// A file that a document refers to or carries along: a handle that owns nothing.
//
// Whoever wrote the document chose the names, so they are no paths to open or to write to.
class FileSpec {
public:
  explicit FileSpec(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  // Stores the path as it is and, when embedding, the file's contents.
  static FileSpec Create(SDF::SDFDoc& doc, const UString& path, bool embed);
  static FileSpec CreateURL(SDF::SDFDoc& doc, const std::string& url);

  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  // Empty when there is none.
  UString GetFilePath() const;
  // The last part of the path. Empty when a file shouldn't have this name.
  UString GetFileName() const;
  void SetDesc(const UString& description);

  // Null unless the file is embedded.
  SDF::Obj* GetEmbeddedStream() const;
  // The contents of an embedded file, or null. Raw ones are still encoded.
  std::unique_ptr<Filters::Filter> GetEmbeddedData(bool raw = false) const;
  // The same, or else the file beside the document that has the name. Use it only to carry out what the
  // document asks for: what the file holds isn't the document's to pass on.
  std::unique_ptr<Filters::Filter> GetFileData(bool raw = false) const;
  // Writes an embedded file to the path. Without a path it goes to the current folder under its own name,
  // unless there is such a file already. False when nothing was written.
  bool Export(const UString& path = UString()) const;

private:
  SDF::Obj* mp_obj;
};

// The same for the objects. The first two throw for null.
UString IMPL_FLX_FileSpecGetFilePath(const SDF::Obj* fs);
std::unique_ptr<Filters::Filter> IMPL_FLX_FileSpecGetFileData(const SDF::Obj* fs, bool raw);
bool IMPL_FLX_FileSpecExport(const SDF::Obj* fs, const UString& path);

}  // namespace flx::PDF
