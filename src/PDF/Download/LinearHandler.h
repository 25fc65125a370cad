#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Download/RangeFetcher.h"
#include "PDF/Pages/Page.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::Download {
class LinearDownloader;

// Knows where the parts of a document lie in a file of one format. Pages count from 1.
//
// Ranges are asked for on the report thread only, and once the hints are loaded; the answer may read the
// file. The On operations run under the document's exclusive lock, and never meanwhile.
class LinearHandler {
public:
  virtual ~LinearHandler() = default;

  // Whether pages can be loaded one by one. Once false, it stays so.
  virtual bool IsLinearized() const = 0;
  virtual bool HintsLoaded() const = 0;
  virtual void SetDocument(SDF::SDFDoc& doc) = 0;
  virtual std::uint32_t GetPageCount() const = 0;
  // Makes the page usable, and ends with LinearDownloader::NotifyPageDownloaded.
  virtual void OnPageDownloaded(std::uint32_t page) = 0;
  virtual void OnThumbnailDownloaded(std::uint32_t /*page*/) {}
  virtual void OnOutlineDownloaded() {}
  // The whole file is there, and each page and the outline have had their turn.
  virtual void OnDocumentDownloaded() {}
  // False when the document starts empty and the handler fills it.
  virtual bool IsReadFromFile() const = 0;
  // For pages that haven't arrived.
  virtual Rect GetPageBox(std::uint32_t page) const = 0;
  virtual Page::Rotate GetPageRotation() const = 0;

  virtual std::vector<ByteRange> GetPageRanges(std::uint32_t page) const = 0;
  // Asked for once the others are present.
  virtual std::vector<ByteRange> GetPageExtraRanges(std::uint32_t /*page*/) const { return {}; }
  virtual ByteRange GetThumbnailSharedRange() const { return {}; }
  virtual ByteRange GetThumbnailRange(std::uint32_t /*page*/) const { return {}; }
  virtual ByteRange GetOutlineRange() const { return {}; }
  virtual ByteRange GetNamedDestsRange() const { return {}; }

  virtual void Invalidate() = 0;
  // 0 for none, or while it isn't known.
  virtual std::uint32_t GetPageObjNum(std::uint32_t page) const = 0;
  virtual std::uint32_t GetThumbnailObjNum(std::uint32_t /*page*/) const { return 0; }
};

// Makes the handler for web packages, which are ZIP files. Without a factory they fail as PDF files do that
// have no header.
using PackageHandlerFactory = std::unique_ptr<LinearHandler> (*)(LinearDownloader& downloader);
void SetPackageHandlerFactory(PackageHandlerFactory factory);

}  // namespace flx::PDF::Download
