#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;

// What a document asks of its input when that is a file that is still being downloaded.
class IDownload {
public:
  virtual ~IDownload() = default;
  // Whether the whole file is there, and all its pages are in the document.
  virtual bool IsFinished() const = 0;
  // Waits for the rest of the file, and puts the real pages in place of their placeholders. Throws when the
  // rest will never come.
  virtual void CompleteDocument() = 0;
  // A thumbnail that the page itself doesn't name. Null when there is none, or until it has arrived.
  virtual Obj* GetPageThumbnail(std::uint32_t page) = 0;
  // Afterwards no thread of the download uses the document.
  virtual void Close() = 0;
};

}  // namespace flx::SDF
