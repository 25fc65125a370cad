/*
 * Checks that a viewer can show and save a web package before all of it has arrived. MakePackage
 * converts a PDF of twelve pages in memory, a local server offers the result, and ServedFile
 * decides which chunks may go out. The test holds back the middle, waits for the first page, then
 * releases the rest, saves the document and looks for each page's word in the copy.
 */
#include "WebPackage/QDXLinearHandler.h"

#include <gtest/gtest.h>

#include "Filters/IO/MemoryFilter.h"
#include "Network/TestServer.h"
#include "PDF/Lumora.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/View/PDFViewImpl.h"
#include "PDF/View/WebViewer.h"
#include "SDF/PDFFile.h"
#include "WebPackage/WebConverter.h"
#include "WebPackage/WebOptions.h"

namespace flx {
void RegisterPackageHandler();
}

namespace flx::webpackage {
namespace {

using PDF::Download::MakeNoise;
using PDF::Download::s_chunk;
using enum PDF::Download::DownloadEvent::Type;

constexpr int s_page_count = 12;

// Page 1 gives "wordb" and page 12 "wordm". The words have equal length and differ in the last
// letter, so none is found inside another.
std::string GetWord(int page) { return "word" + std::string(1, static_cast<char>('a' + page)); }

// Each page has a word and a picture of more than a chunk.
std::string MakePackage() {
  SDF::PDFFile file;
  std::string kids;
  constexpr int side = 500;
  for (int page = 1; page <= s_page_count; ++page) {
    // Page 12 takes 120 to 122, and the lowest page starts at 10, which leaves 1 to 3 for the
    // shared objects.
    const int obj_num = 10 * page;
    kids += std::to_string(obj_num) + " 0 R ";
    file.Add(obj_num, "<< /Type /Page /Parent 2 0 R /Contents " + std::to_string(obj_num + 1) +
                          " 0 R /Resources << /Font << /F 3 0 R >> /XObject << /I " +
                          std::to_string(obj_num + 2) + " 0 R >> >> >>");
    file.AddStream(obj_num + 1, "",
                   "q 256 0 0 256 0 0 cm /I Do Q BT /F 20 Tf 9 270 Td (" + GetWord(page) + ") Tj ET");
    // Noise of 3 * 500 * 500 = 750000 bytes hardly compresses, which keeps the pictures large in
    // the package too.
    file.AddStream(obj_num + 2,
                   "/Subtype /Image /Width 500 /Height 500 /BitsPerComponent 8 /ColorSpace /DeviceRGB",
                   MakeNoise(std::size_t{3} * side * side, static_cast<std::uint32_t>(page)));
  }
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Count " + std::to_string(s_page_count) + " /MediaBox [0 0 300 300] /Kids [" +
                  kids + "] >>")
      .Add(3, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  PDF::PDFDoc doc(file.AddXRef("/Root 1 0 R").Bytes());
  auto output = std::make_unique<Filters::MemoryFilter>(1 << 20, false);
  // The converter takes over the filter, so this reference is the way back to the bytes; it is
  // used while the converter still exists.
  const Filters::MemoryFilter& package = *output;
  WebConverter converter;
  converter.StartInitPDF(doc, std::move(output), {});
  // The two loops end on opposite answers: this one when the step returns true, the next when it
  // returns false.
  while (!converter.InitPDFStep()) {
  }
  while (converter.ProcessNext()) {
  }
  return {package.GetData().begin(), package.GetData().end()};
}

std::string GetText(const PDF::PDFDoc& doc, int page) {
  PDF::TextExtractor extractor;
  extractor.Begin(doc.GetPage(static_cast<std::uint32_t>(page)));
  UString text;
  extractor.GetAsText(text);
  return text.ConvertToUtf8();
}

TEST(QDXLinearHandlerThreads, ShowsAndSavesAPackageThatIsStillArriving) {
  RegisterPackageHandler();
  PDF::Download::ServedFile file(MakePackage());
  const std::uint64_t chunk_count = file.GetBytes().size() / s_chunk;
  ASSERT_GT(chunk_count, 12U);
  NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    // Range requests pass through Admit with their first byte; one without a range is answered at
    // once.
    if (!request.ranges.empty()) file.Admit(static_cast<std::uint64_t>(request.ranges[0].first));
    PDF::ServeBytes(file.GetBytes(), response);
  });
  // Lets out the first four chunks and the end, where a ZIP archive has its directory. The count
  // is rounded down, so a partial last chunk has the index chunk_count and passes as well.
  file.Release([=](std::uint64_t chunk) { return chunk < 4 || chunk + 2 >= chunk_count; });
  // Declared outside the block, as the bytes are needed after the viewer is gone.
  std::string saved;
  {
    PDF::WebViewer<PDF::PDFViewImpl> viewer;
    viewer.view.OpenURLAsync(server.GetURL().c_str(), nullptr);
    ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
    EXPECT_EQ(viewer.view.GetPageCount(), s_page_count);
    EXPECT_TRUE(viewer.view.IsDownloadIncomplete());
    EXPECT_FALSE(viewer.view.IsPageAvailable(8));
    file.ReleaseAll();
    // Waits for the pages that are missing.
    saved = PDF::SaveToString(*viewer.view.GetDoc(), 0);
    viewer.view.CloseDoc();
  }
  const PDF::PDFDoc doc(PDF::AsBytes(saved));
  ASSERT_EQ(doc.GetPageCount(), static_cast<std::uint32_t>(s_page_count));
  EXPECT_EQ(saved.find("FolivexDummy"), std::string::npos);
  for (int page = 1; page <= s_page_count; ++page)
    EXPECT_NE(GetText(doc, page).find(GetWord(page)), std::string::npos) << page;
}

}  // namespace
}  // namespace flx::webpackage
