#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include <folivex/Runtime/Streams.h>

#include "Common/Text/UString.h"
#include "LumoraWinRT/SDF/LockLevels.h"

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class DocImpl;
class SDFDoc;
}  // namespace flx::SDF

namespace folivex::Internal {

// Where a document can be saved without naming a place.
struct SaveTarget {
  enum Kind { e_none, e_stream, e_storage_file, e_path };
  Kind kind = e_none;
  Ref<IRandomAccessStream> stream;
  // What the document reads from since this was set. Another input means that somebody else saved it.
  const flx::Filters::Filter* input = nullptr;
  // A copy into the stream failed halfway.
  bool is_stream_broken = false;
};

// All ways to save a document for an app, in an asynchronous call. Holds the document's lock.
//
// A save makes the document read from the new file. A copy leaves the document as it was, with all changes
// still to be saved.
class DocumentSaver {
public:
  // Without a header, the flags choose one.
  DocumentSaver(flx::SDF::SDFDoc& doc, SaveTarget& target, std::string header = "");

  void SaveInPlace(std::uint32_t flags);
  void SaveToPath(const flx::UString& path, std::uint32_t flags);
  void SaveToStorageFile(const flx::UString& path, std::uint32_t flags);
  // The name may be empty.
  void SaveToStream(const Ref<IRandomAccessStream>& stream, std::uint32_t flags, const flx::UString& name);

  // All of these save the document when it came from there, since it couldn't go on reading.
  void CopyTo(flx::Filters::Filter& output, std::uint32_t flags);
  Ref<Buffer> CopyToBuffer(std::uint32_t flags);
  void CopyToStorageFile(const flx::UString& path, std::uint32_t flags);
  void CopyToStream(const Ref<IRandomAccessStream>& stream, std::uint32_t flags, const flx::UString& name);

private:
  void SetTarget(SaveTarget::Kind kind, const Ref<IRandomAccessStream>& stream = nullptr);
  void ReadFrom(const Ref<IRandomAccessStream>& stream, const flx::UString& name);
  void AppendTo(const Ref<IRandomAccessStream>& stream);
  const char* ChooseHeader(std::uint32_t flags) const;
  bool IsSource(const std::string& path) const;
  bool IsSource(const Ref<IRandomAccessStream>& stream) const;

  flx::SDF::SDFDoc& m_doc;
  flx::SDF::DocImpl& m_impl;
  SaveTarget& m_target;
  const std::string m_header;
  const CallLock m_lock;
};

}  // namespace folivex::Internal
