/*
 * Turns a package that is still arriving into pages of a document, one at a time. The constructor
 * opens the package over a reader on the download, and the range methods tell which bytes a page,
 * its resources, its thumbnail or the outline need. SetDocument has to come before the first
 * conversion, because the converter is made on demand for that document. Later pages and the
 * outline then share this converter until the download ends. The object number stored for a page
 * also marks it as converted.
 */
#include "WebPackage/QDXLinearHandler.h"

#include <cmath>
#include <string>

#include "PDF/Download/LinearDownloader.h"
#include "PDF/Lumora.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS2PDF/XPS2PDFConverter.h"

namespace flx {

void RegisterPackageHandler() {
  PDF::Download::SetPackageHandlerFactory(
      [](PDF::Download::LinearDownloader& downloader) -> std::unique_ptr<PDF::Download::LinearHandler> {
        return std::make_unique<webpackage::QDXLinearHandler>(downloader);
      });
}

}  // namespace flx

namespace flx::webpackage {

using PDF::Download::ByteRange;

namespace {

// A unit is 1/96 inch and a point 1/72 inch, and 72 / 96 = 0.75.
constexpr double s_points_per_unit = 0.75;

std::vector<ByteRange> ToRanges(const xps::Package::ByteRanges& ranges) {
  std::vector<ByteRange> result;
  for (const auto& [offset, length] : ranges) result.push_back({offset, length});
  return result;
}

// Without ranges, as for a part that isn't there, the result is a default ByteRange.
ByteRange GetFirst(const xps::Package::ByteRanges& ranges) {
  return ranges.empty() ? ByteRange() : ByteRange{ranges[0].first, ranges[0].second};
}

// Reads the download, which lasts longer, with a position of its own.
class DownloadReader final : public Filters::Filter {
public:
  explicit DownloadReader(PDF::Download::LinearDownloader& downloader)
      : m_downloader(downloader), mp_reader(downloader.CreateInputIterator()) {}

  const char* GetName() const override { return "DownloadReader"; }
  std::uint8_t* Begin() override { return mp_reader->Begin(); }
  std::uint64_t Size() override { return mp_reader->Size(); }
  void Consume(std::uint64_t size) override { mp_reader->Consume(size); }
  std::uint64_t Count() const override { return mp_reader->Count(); }
  std::uint64_t SetCount(std::uint64_t count) override { return mp_reader->SetCount(count); }
  std::uint64_t SetStreamLength(std::uint64_t length) override { return mp_reader->SetStreamLength(length); }
  void Flush() override {}
  bool IsInputFilter() const override { return true; }
  bool CanSeek() const override { return true; }
  void Seek(std::int64_t offset, SeekOrigin origin) override { mp_reader->Seek(offset, origin); }
  std::uint64_t Tell() const override { return mp_reader->Tell(); }
  // Goes back to the downloader, so the new reader doesn't depend on the life of this one.
  std::unique_ptr<Filter> CreateInputIterator() override {
    return std::make_unique<DownloadReader>(m_downloader);
  }
  std::uint64_t Process() override { return mp_reader->Process(); }

private:
  PDF::Download::LinearDownloader& m_downloader;
  const std::unique_ptr<Filter> mp_reader;
};

// Infinity would pass the comparison alone, hence the first test. NaN fails both.
bool IsSize(double length) { return std::isfinite(length) && length > 0; }

}  // namespace

// The package has to be open before the numbers are sized by its page count. Members are
// initialized in the order of their declaration, so mp_package must stay ahead of m_obj_nums in
// the class.
QDXLinearHandler::QDXLinearHandler(PDF::Download::LinearDownloader& downloader)
    : m_downloader(downloader),
      mp_package(std::make_unique<xps::Package>(std::make_unique<DownloadReader>(downloader))),
      m_obj_nums(static_cast<std::size_t>(mp_package->GetPageCount())) {}

// Defined here because the header only declares XPS2PDFConverter, and the unique_ptr needs the
// complete type to delete it.
QDXLinearHandler::~QDXLinearHandler() = default;

void QDXLinearHandler::SetDocument(SDF::SDFDoc& doc) { mp_doc = &doc; }

std::uint32_t QDXLinearHandler::GetPageCount() const { return static_cast<std::uint32_t>(m_obj_nums.size()); }

// Needs the document from SetDocument. The targets are added once, when the converter is made, and
// so are there before the first page is converted.
XPS2PDFConverter& QDXLinearHandler::GetConverter() {
  if (mp_converter) return *mp_converter;
  mp_converter = std::make_unique<XPS2PDFConverter>(*mp_doc);
  mp_converter->SetPackage(*mp_package);
  // Links lead to the pages of the document, whatever stands in for them now.
  int number = 0;
  // Ends at the shorter of the two: the pages of the package or those of the document, whose
  // iterator reports number 0 behind the last page.
  for (PDF::PageIterator page = PDF::IMPL_FLX_PDFDocPageBegin(*mp_doc);
       number < static_cast<int>(m_obj_nums.size()) && page.GetPageNumber() != 0; ++page)
    mp_converter->AddPageTarget(++number, *page);
  return *mp_converter;
}

void QDXLinearHandler::OnPageDownloaded(std::uint32_t page) {
  // Numbers begin with 1 and must not exceed the page count. A page reported twice is converted
  // only once.
  if (m_obj_nums[page - 1] != 0) return;
  XPS2PDFConverter& converter = GetConverter();
  const PDF::Page converted =
      converter.ConvertPage(mp_package->GetPageContents()[page - 1], static_cast<int>(page));
  converter.ResolveLinks();
  // The page is about to get another number.
  for (std::size_t i = 0; i < converted.GetNumAnnots(); ++i) converted.GetAnnot(i)->Erase(SDF::e_P);
  // Stored before the notification, so that GetPageObjNum already has the answer if the downloader
  // asks during it.
  m_obj_nums[page - 1] = converted.GetSDFObj()->GetObjNum();
  m_downloader.NotifyPageDownloaded(page);
}

// Works before any page has arrived too, since the converter is then made here.
void QDXLinearHandler::OnOutlineDownloaded() { GetConverter().ConvertOutline(); }

void QDXLinearHandler::OnDocumentDownloaded() {
  // There is no converter if neither a page nor the outline was converted, and then there are no
  // texts to write.
  if (mp_converter) mp_converter->WriteTexts();
  // A save renumbers what it holds.
  mp_converter.reset();
}

// Gives a size before the page is converted: 816 by 1056 units become 612 by 792 points. If either
// side is unusable, both are replaced by Letter size, not just the bad one.
PDF::Rect QDXLinearHandler::GetPageBox(std::uint32_t page) const {
  const xps::PageContent& content = mp_package->GetPageContents()[page - 1];
  if (!IsSize(content.width) || !IsSize(content.height)) return {0, 0, 612, 792};
  return {0, 0, content.width * s_points_per_unit, content.height * s_points_per_unit};
}

std::vector<ByteRange> QDXLinearHandler::GetPageRanges(std::uint32_t page) const {
  return ToRanges(mp_package->GetPageByteRanges(static_cast<int>(page)));
}

std::vector<ByteRange> QDXLinearHandler::GetPageExtraRanges(std::uint32_t page) const {
  std::vector<ByteRange> ranges = ToRanges(mp_package->GetPageResourceByteRanges(static_cast<int>(page)));
  // The page shows without its thumbnail, which lies behind all pages.
  for (const char* const extension : {".jpg", ".png"}) {
    // Removes by value, so a range goes only if it equals that of the thumbnail exactly.
    std::erase(ranges,
               GetFirst(mp_package->GetPartByteRanges("/Thumbs/" + std::to_string(page) + extension)));
  }
  return ranges;
}

ByteRange QDXLinearHandler::GetThumbnailRange(std::uint32_t page) const {
  return GetFirst(mp_package->GetPartByteRanges("/Thumbs/" + std::to_string(page) + ".png"));
}

ByteRange QDXLinearHandler::GetOutlineRange() const {
  return GetFirst(mp_package->GetDocumentStructureByteRanges());
}

// A number out of range gives 0, the same answer as for a page that isn't converted yet.
std::uint32_t QDXLinearHandler::GetPageObjNum(std::uint32_t page) const {
  return page >= 1 && page <= m_obj_nums.size() ? m_obj_nums[page - 1] : 0;
}

}  // namespace flx::webpackage
