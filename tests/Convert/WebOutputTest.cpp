/*
 * Checks the conversion to packages, stepwise through a monitor and in one call, along with the
 * way back to PDF and the guessing of file extensions. ReadAll drains the filter that a conversion
 * returns, and IsWholeArchive then judges the bytes by their ZIP signatures. Other tests collect
 * the messages passed to a callback, to see that lost content is reported and that harmless
 * content isn't.
 */
#include <gtest/gtest.h>

#include "../Platform/Scratch.h"
#include "Common/Exception.h"
#include "Convert/ConversionMonitor.h"
#include "Convert/Convert.h"
#include "Convert/Extensions.h"
#include "Filters/Filter.h"
#include "SDF/Dict.h"
#include "SDF/PDFFile.h"

namespace flx::PDF {
namespace {

// Size tells how many bytes are available at Begin, and Consume makes room for the next ones. A
// size of 0 is the end.
std::string ReadAll(Filters::Filter& filter) {
  std::string bytes;
  for (std::uint64_t size = filter.Size(); size > 0; size = filter.Size()) {
    bytes.append(reinterpret_cast<const char*>(filter.Begin()), size);
    filter.Consume(size);
  }
  return bytes;
}

// The first signature opens a ZIP file. The second belongs to the directory's end record, which is
// written last, so an archive that was cut short fails here.
bool IsWholeArchive(const std::string& bytes) {
  return bytes.starts_with("PK\3\4") && bytes.find("PK\5\6") != std::string::npos;
}

// The order of calls matters: the filter is refused until Step has returned false, and can be
// taken only once. After the steps progress stands at 20, and it reaches 100 when the package has
// been read.
TEST(ConversionMonitor, GivesThePackageOnceItIsReady) {
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  const auto monitor = Convert::StartQdxConversion(doc);
  EXPECT_THROW(monitor->Filter(), Common::Exception);
  EXPECT_TRUE(monitor->Step());
  while (monitor->Step()) EXPECT_FALSE(monitor->Ready());
  EXPECT_EQ(monitor->GetProgress(), 20);
  EXPECT_TRUE(IsWholeArchive(ReadAll(*monitor->Filter())));
  EXPECT_EQ(monitor->GetProgress(), 100);
  EXPECT_FALSE(monitor->Step());
  EXPECT_THROW(monitor->Filter(), Common::Exception);
}

TEST(ToQdx, TakesFilesOfOtherFormats) {
  const Scratch folder;
  const UString path(folder.Write("notes.txt", "Some words"), UString::e_utf8);
  EXPECT_TRUE(IsWholeArchive(ReadAll(*Convert::ToQdx(path))));
  Convert::ToQdx(path, UString(folder.Path("notes.qdx"), UString::e_utf8));
  EXPECT_TRUE(IsWholeArchive(folder.Read("notes.qdx")));
  PDFDoc doc;
  Convert::ToPdf(doc, UString(folder.Path("notes.qdx"), UString::e_utf8));
  EXPECT_EQ(doc.GetPageCount(), 1U);
}

TEST(ToQdx, ReportsWhatIsLost) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 90 90] >>")
      .Add(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >> >>")
      .AddStream(4, "", "90 0 0 90 0 0 cm /I Do")
      .AddStream(5, "/Subtype /Image /Width 9 /Height 9 /BitsPerComponent 8 /ColorSpace /Nothing", "");
  for (const char* const mode : {"OFF", "SIMPLE"}) {
    // AddXRef works on a copy of the file, so that both modes start from the same objects.
    PDFDoc doc(SDF::PDFFile(file).AddXRef("/Root 1 0 R").Bytes());
    SDF::Dict options;
    options.PutName("FLATTEN_CONTENT", mode);
    std::vector<std::string> reports;
    // The package is read to its end before the reports are checked, so messages that come during
    // reading count too.
    ReadAll(*Convert::ToQdx(doc, &options, [&](const std::string& text) { reports.push_back(text); }));
    EXPECT_FALSE(reports.empty()) << mode;
  }
}

TEST(ToQdx, TheWayBackTellsOfComments) {
  const struct {
    const char* annotation;
    std::vector<std::string> reports;
  } cases[] = {
      {"/Subtype /Text /Contents (Hello)", {"Comments and form fields were left out"}},
      {"/Subtype /Link /A << /S /URI /URI (http://example.com) >>", {}},
  };
  for (const auto& c : cases) {
    SDF::PDFFile file;
    file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
        .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 90 90] >>")
        .Add(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>")
        .Add(4, std::string("<< /Rect [0 0 30 30] ") + c.annotation + " >>");
    PDFDoc doc(file.AddXRef("/Root 1 0 R").Bytes());
    // This direction gets no callback, so the reports below come from the way back alone.
    const std::string package = ReadAll(*Convert::ToQdx(doc));
    std::vector<std::string> reports;
    PDFDoc copy;
    Convert::XpsToPdf(copy, {reinterpret_cast<const std::uint8_t*>(package.data()), package.size()},
                      [&](const std::string& text) { reports.push_back(text); });
    EXPECT_EQ(reports, c.reports);
  }
}

TEST(AddExtension, LooksIntoTheFile) {
  // The file has the same name without an extension each time, so the result depends on the first
  // bytes only. Strings with zero bytes get an explicit length, as they would otherwise end at the
  // first zero. In the EMF case 4 + 36 bytes put the signature at offset 40.
  const struct {
    const char* name;
    std::string start, extension;
  } cases[] = {
      {"pdf", "%PDF-1.7\n", ".pdf"},
      {"pdf behind a line", "\r\n%PDF-1.7\n", ".pdf"},
      {"emf", std::string("\1\0\0\0", 4) + std::string(36, 'x') + " EMF", ".emf"},
      {"jpeg", "\xFF\xD8\xFF", ".png"},
      {"tiff", std::string("II*\0", 4), ".tif"},
      {"text", "Some words", ".bin"},
      {"empty", "", ".bin"},
  };
  const Scratch folder;
  for (const auto& c : cases) {
    const std::string path = folder.Write("input", c.start);
    EXPECT_EQ(Convert::AddExtension(UString(path, UString::e_utf8)).ConvertToUtf8(), path + c.extension)
        << c.name;
  }
}

}  // namespace
}  // namespace flx::PDF
