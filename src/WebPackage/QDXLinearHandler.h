#pragma once
#include <memory>

#include "PDF/Download/LinearHandler.h"
#include "XPS/Package.h"

namespace flx {
class XPS2PDFConverter;
}

namespace flx::webpackage {

// Fills an empty document with the pages of a web package while that arrives: each page is converted when its
// parts are there. Encrypted packages aren't understood.
class QDXLinearHandler final : public PDF::Download::LinearHandler {
public:
  // Opens the package over the download, whose tail holds its directory. The downloader owns the handler.
  explicit QDXLinearHandler(PDF::Download::LinearDownloader& downloader);
  ~QDXLinearHandler() override;

  bool IsLinearized() const override { return m_is_valid; }
  bool HintsLoaded() const override { return true; }
  void SetDocument(SDF::SDFDoc& doc) override;
  std::uint32_t GetPageCount() const override;
  void OnPageDownloaded(std::uint32_t page) override;
  void OnOutlineDownloaded() override;
  void OnDocumentDownloaded() override;
  bool IsReadFromFile() const override { return false; }
  PDF::Rect GetPageBox(std::uint32_t page) const override;
  PDF::Page::Rotate GetPageRotation() const override { return PDF::Page::e_0; }

  std::vector<PDF::Download::ByteRange> GetPageRanges(std::uint32_t page) const override;
  std::vector<PDF::Download::ByteRange> GetPageExtraRanges(std::uint32_t page) const override;
  PDF::Download::ByteRange GetThumbnailRange(std::uint32_t page) const override;
  PDF::Download::ByteRange GetOutlineRange() const override;

  void Invalidate() override { m_is_valid = false; }
  std::uint32_t GetPageObjNum(std::uint32_t page) const override;

private:
  XPS2PDFConverter& GetConverter();

  PDF::Download::LinearDownloader& m_downloader;
  const std::unique_ptr<xps::Package> mp_package;
  SDF::SDFDoc* mp_doc = nullptr;
  // From the first page on, to the end of the download.
  std::unique_ptr<XPS2PDFConverter> mp_converter;
  // By page; 0 until it was converted.
  std::vector<std::uint32_t> m_obj_nums;
  bool m_is_valid = true;
};

}  // namespace flx::webpackage
