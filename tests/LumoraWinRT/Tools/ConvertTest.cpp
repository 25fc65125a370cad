/*
 * Converts small files of several formats to PDF and PDFs to XPS and QDX, from paths, bytes and
 * filters. The helpers at the top build the inputs byte by byte, and the fixture gives each test a
 * folder for files and temporary data. Most tests list the ways to convert in a table of
 * functions, so that each way gets the same checks. The others follow a conversion step by step,
 * run conversions while the document is locked, or set the options one after another.
 */
#include <folivex/PDF/Tools/Convert.h>

#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include <folivex/Filters/Filters.h>
#include <folivex/Lumora.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/PDFDraw.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF {
namespace {

std::string ToText(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
// Refers to the text without copying it, so the text has to live as long as the bytes are used.
std::span<const std::uint8_t> ToBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The lowest byte comes first: Little(0x300, 2) gives 00 03. The size may be 8 at most, as a
// larger shift isn't defined for 64 bits.
std::string Little(std::uint64_t number, int size) {
  std::string bytes;
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(number >> 8 * i);
  return bytes;
}
// The CRC-32 that zip archives carry, computed bit by bit from the lowest one, with all bits set
// at the start and inverted at the end.
std::uint32_t GetCrc(std::string_view bytes) {
  std::uint32_t crc = 0xFFFFFFFF;
  for (const char byte : bytes) {
    // Without the cast, a byte above 0x7F could be a negative char and would change the upper bits
    // of the sum as well.
    crc ^= static_cast<std::uint8_t>(byte);
    for (int i = 0; i < 8; ++i) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
  }
  return ~crc;
}
// An archive without compression.
std::string MakeZip(std::initializer_list<std::pair<std::string, std::string>> files) {
  // The archive takes the files with their local headers, the directory collects the matching
  // records, which have to follow after the last file.
  std::string archive, directory;
  for (const auto& [name, text] : files) {
    // The part that a local header and a directory record have in common. The eight zero bytes
    // include the method, 0 for stored, which is why both sizes are that of the text.
    const std::string entry = Little(20, 2) + std::string(8, '\0') + Little(GetCrc(text), 4) +
                              Little(text.size(), 4) + Little(text.size(), 4) + Little(name.size(), 2) +
                              Little(0, 2);
    // Has to come before the file is appended, because the size of the archive so far is the
    // offset of the file's header. It is 0 for the first file, and for the second 30 bytes of
    // header plus the first name and text.
    directory += "PK\1\2" + Little(20, 2) + entry + std::string(10, '\0') + Little(archive.size(), 4) + name;
    archive += "PK\3\4" + entry + name + text;
  }
  // The end record gives the number of files twice, then size and offset of the directory. The
  // directory starts where the files end.
  return archive + directory + "PK\5\6" + Little(0, 4) + Little(files.size(), 2) + Little(files.size(), 2) +
         Little(directory.size(), 4) + Little(archive.size(), 4) + Little(0, 2);
}
// Two parts: the relationships, which lead to the main document, and that document with a single
// run of text. The text goes into the XML as it is, so it must not contain characters such as '<'
// or '&'.
std::string MakeDocx(std::string_view text) {
  const std::string word = "'http://schemas.openxmlformats.org/wordprocessingml/2006/main'";
  return MakeZip(
      {{"_rels/.rels",
        "<Relationships xmlns=\"http://schemas.openxmlformats.org/package/2006/relationships\">"
        "<Relationship Id=\"r\" Type=\"http://schemas.openxmlformats.org/officeDocument/2006/relationships/"
        "officeDocument\" Target=\"word/document.xml\"/></Relationships>"},
       {"word/document.xml", "<w:document xmlns:w=" + word + "><w:body><w:p><w:r><w:t>" + std::string(text) +
                                 "</w:t></w:r></w:p></w:body></w:document>"}});
}
// One black square.
std::string MakeEmf() {
  // The size of a record includes its type and the size itself, hence the 8 more: the rectangle
  // with four fields has 4 * 4 + 8 = 24 bytes.
  const auto record = [](std::uint32_t type, std::initializer_list<std::uint32_t> fields) {
    std::string body;
    for (const std::uint32_t field : fields) body += Little(field, 4);
    return Little(type, 4) + Little(body.size() + 8, 4) + body;
  };
  // The last record ends by repeating its own size, 3 * 4 + 8 = 20.
  return record(1, {0, 0, 39, 39, 0, 0, 400, 400, 0x464D4520, 0x10000, 0, 0, 3, 0, 0, 0, 400, 400, 40, 40}) +
         record(43, {5, 5, 30, 30}) + record(14, {0, 16, 20});
}

// A pixel, as old programs write it: without a size, and with sizes in words.
std::string MakeWmf() {
  // In words of two bytes, the header has 9, the record for the pixel 7 and the end record 3,
  // which makes the 19 given as the size of the file. The 7 appears twice: as the size of the
  // largest record and as that of the pixel's own.
  return Little(1, 2) + Little(9, 2) + Little(0x300, 2) + Little(19, 4) + Little(0, 2) + Little(7, 4) +
         Little(0, 2) + Little(7, 4) + Little(0x041F, 2) + Little(0, 4) + Little(1, 2) + Little(1, 2) +
         Little(3, 4) + Little(0, 2);
}

// Conversions of filters need a folder for temporary files, which is empty again after each test.
struct ConvertTest : LibraryTest {
  // The outer folder comes first, since create_directory makes one level at a time. The member for
  // it stands last in the class but is set before this body runs.
  ConvertTest() {
    std::filesystem::create_directory(folder);
    std::filesystem::create_directory(folder / "temp");
    Lumora::Initialize();
    Lumora::SetTempPath((folder / "temp").string());
  }
  // Looks for leftovers before the whole folder goes, which would remove their traces too.
  ~ConvertTest() override {
    EXPECT_TRUE(std::filesystem::is_empty(folder / "temp"));
    Lumora::Initialize();
    std::filesystem::remove_all(folder);
  }
  // The stream is a temporary, so the file is written and closed before its path is returned.
  // Binary mode keeps the bytes as they are.
  std::string Write(const std::string& name, std::string_view contents) const {
    const std::string path = folder / name;
    std::ofstream(path, std::ios::binary) << contents;
    return path;
  }
  // A file that can't be opened reads as an empty string, so the callers' checks for the first
  // bytes then fail.
  std::string Read(const std::string& path) const {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // The accent in the name takes paths beyond ASCII through the conversions.
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "ConvertTesté";
};

// Writes the contents first and then switches the filter, as it can't be read while it is for
// output. Each call gives a new filter, because a conversion uses up the one it reads.
Ref<Filters::IFilter> Open(std::string_view contents) {
  const Ref<Filters::MemoryFilter> filter = Filters::MemoryFilter::New(0, false);
  Filters::FilterWriter::New(filter)->WriteBuffer(ToBytes(contents));
  filter->SetAsInputFilter();
  return filter;
}
// Asks for more than there is and so gets what is left. It reads from the current position, which
// is then at the end.
std::string ReadAll(const Ref<Filters::IFilter>& filter) {
  return ToText(Filters::FilterReader::New(filter)->ReadBuffer(0xFFFFFFFF)->GetBytes());
}

TEST_F(ConvertTest, AppendsPagesOfOtherFormats) {
  const std::string pdf = ToText(GetTwoPages()), pdf_path = Write("in.pdf", pdf);
  const std::string emf = MakeEmf(), emf_path = Write("in.emf", emf);
  const std::string wmf = MakeWmf(), wmf_path = Write("in.wmf", wmf);
  const std::string docx = MakeDocx("Word"), docx_path = Write("in.docx", docx);
  const std::string xps_path = folder / "in.xps";
  // Writing over the source is refused. The next call uses the same source, so it must still be
  // whole.
  EXPECT_NE(GetFailure([&] { Convert::ToXps(pdf_path, pdf_path); }), S_OK);
  Convert::ToXps(pdf_path, xps_path);
  // The XPS input of the cases below is made from the two-page PDF, so they expect two pages.
  const std::string xps = Read(xps_path);
  const Ref<WordToPDFOptions> no_options;
  // The pages are those that the conversion has to add to an empty document. The cases marked "by
  // bytes" pass a filter, which has no name, so the format has to be found in the contents.
  const struct {
    const char* name;
    std::function<void(const Ref<PDFDoc>&)> convert;
    std::uint32_t pages;
  } cases[] = {
      {"emf", [&](const Ref<PDFDoc>& doc) { Convert::FromEmf(doc, emf_path); }, 1},
      {"emf filter", [&](const Ref<PDFDoc>& doc) { Convert::FromEmfAsync(doc, Open(emf))->Get(); }, 1},
      {"wmf", [&](const Ref<PDFDoc>& doc) { Convert::FromEmf(doc, wmf_path); }, 1},
      {"wmf filter", [&](const Ref<PDFDoc>& doc) { Convert::FromEmfAsync(doc, Open(wmf))->Get(); }, 1},
      {"xps", [&](const Ref<PDFDoc>& doc) { Convert::FromXps(doc, xps_path); }, 2},
      {"xps bytes", [&](const Ref<PDFDoc>& doc) { Convert::FromXps(doc, ToBytes(xps)); }, 2},
      {"xps filter", [&](const Ref<PDFDoc>& doc) { Convert::FromXpsAsync(doc, Open(xps))->Get(); }, 2},
      {"docx", [&](const Ref<PDFDoc>& doc) { Convert::WordToPdf(doc, docx_path, no_options); }, 1},
      {"docx filter", [&](const Ref<PDFDoc>& doc) { Convert::WordToPdf(doc, Open(docx), no_options); }, 1},
      {"by name", [&](const Ref<PDFDoc>& doc) { Convert::ToPdf(doc, pdf_path); }, 2},
      {"by bytes: pdf", [&](const Ref<PDFDoc>& doc) { Convert::ToPdfAsync(doc, Open(pdf))->Get(); }, 2},
      {"by bytes: emf", [&](const Ref<PDFDoc>& doc) { Convert::ToPdfAsync(doc, Open(emf))->Get(); }, 1},
      {"by bytes: xps", [&](const Ref<PDFDoc>& doc) { Convert::ToPdfAsync(doc, Open(xps))->Get(); }, 2},
      {"by bytes: docx", [&](const Ref<PDFDoc>& doc) { Convert::ToPdfAsync(doc, Open(docx))->Get(); }, 1},
  };
  for (const auto& c : cases) {
    // A new document for each case, so that the count has the pages of one conversion.
    const Ref<PDFDoc> doc = PDFDoc::New();
    c.convert(doc);
    EXPECT_EQ(doc->GetPageCount(), c.pages) << c.name;
    // No name of a temporary file.
    EXPECT_EQ(doc->GetFileName(), std::string_view(c.name) == "by name" ? String(pdf_path) : "") << c.name;
  }
  const Ref<PDFDoc> doc = PDFDoc::New();
  // Contents of no known format make the operation fail, and the document stays without a name.
  EXPECT_NE(GetFailure([&] { Convert::ToPdfAsync(doc, Open("Some words"))->Get(); }), S_OK);
  EXPECT_EQ(doc->GetFileName(), "");
}

TEST_F(ConvertTest, WordDocumentsStepByStep) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<WordToPDFOptions> options = WordToPDFOptions::New();
  EXPECT_EQ(options->GetResourceDocPath(), "");
  // The setters return the object they were called on, which allows the chain.
  EXPECT_EQ(options->SetResourceDocPath("/none/é")->SetLayoutResourcesPluginPath("/layout"), options);
  EXPECT_EQ(options->SetSmartSubstitutionPluginPath("/fonts")->GetSmartSubstitutionPluginPath(), "/fonts");
  EXPECT_EQ(options->GetResourceDocPath(), "/none/é");
  EXPECT_EQ(options->GetLayoutResourcesPluginPath(), "/layout");

  const Ref<DocumentConversion> conversion =
      Convert::WordToPdfConversion(doc, Open(MakeDocx("Word")), nullptr);
  // Making the conversion does no work yet. The pages come with the calls that follow.
  EXPECT_EQ(conversion->GetConversionStatus(), DocumentConversionResult::Incomplete);
  EXPECT_EQ(conversion->GetProgressLabel(), "Initializing");
  EXPECT_TRUE(conversion->QueryFlag());
  // Goes on while there is more to do, and would end on a failure as well. The label below tells
  // that it was a success.
  while (conversion->GetConversionStatus() == DocumentConversionResult::Incomplete)
    conversion->ConvertNextPage();
  EXPECT_EQ(conversion->GetProgressLabel(), "Done");
  // A fraction, so 1 is the end, while the monitor for QDX counts to 100.
  EXPECT_EQ(conversion->GetProgress(), 1);
  EXPECT_EQ(conversion->GetErrorString(), "");
  // An index just past the last warning gives an empty text and no failure.
  EXPECT_EQ(conversion->GetWarningString(conversion->GetNumWarnings()), "");
  EXPECT_EQ(doc->GetPageCount(), 1u);

  // Begins like a zip archive but has nothing after the signature. The damage shows when the
  // conversion runs, not when it is made.
  const Ref<DocumentConversion> damaged = Convert::WordToPdfConversion(doc, Open("PK\3\4"), nullptr);
  EXPECT_EQ(damaged->TryConvert(), DocumentConversionResult::Failure);
  EXPECT_EQ(damaged->GetProgressLabel(), "Conversion failed");
  // TryConvert returns the failure as a result, while Convert throws it.
  EXPECT_NE(GetFailure([&] { damaged->Convert(); }), S_OK);
  const Ref<DocumentConversion> cancelled =
      Convert::WordToPdfConversion(doc, Open(MakeDocx("Word")), nullptr);
  // Cancelled before its first step, the conversion stays Incomplete and doesn't count as failed.
  // The label is what tells it from one that is still going on.
  cancelled->CancelConversion();
  EXPECT_EQ(cancelled->TryConvert(), DocumentConversionResult::Incomplete);
  EXPECT_EQ(cancelled->GetProgressLabel(), "Cancelled");
  doc->Close();
  // The conversion writes into the document, so closing that ends it too.
  EXPECT_EQ(GetFailure([&] { cancelled->TryConvert(); }), RO_E_CLOSED);
}

TEST_F(ConvertTest, MakesWebPackages) {
  const std::string pdf = ToText(GetTwoPages()), pdf_path = Write("in.pdf", pdf);
  const std::string out_path = folder / "out.qdx";
  const Ref<QDXOutputOptions> options = QDXOutputOptions::New();
  // Thumbnails would be JPEG files in the package. The search for ".jpg" below relies on their
  // absence.
  options->SetOutputThumbnails(false);
  const Ref<PDFDoc> doc = PDFDoc::New(pdf_path);
  // Stands outside the table, since its case first writes to it and then reads the result from it.
  const Ref<Filters::MemoryFilter> destination = Filters::MemoryFilter::New(0, false);
  const struct {
    const char* name;
    // Returns the bytes of the package, wherever the conversion has put them.
    std::function<std::string()> convert;
  } cases[] = {
      {"path", [&] { return ReadAll(Convert::ToQdx(pdf_path, options)); }},
      {"document", [&] { return ReadAll(Convert::ToQdx(doc, options)); }},
      {"document later", [&] { return ReadAll(Convert::ToQdxAsync(doc, options)->Get()); }},
      {"file",
       [&] {
         Convert::ToQdx(pdf_path, out_path, options);
         return Read(out_path);
       }},
      {"filter", [&] { return ReadAll(Convert::ToQdxAsync(Open(pdf), options)->Get()); }},
      {"filter to filter",
       [&] {
         Convert::ToQdxAsync(Open(pdf), destination, options)->Get();
         // Comes after Get, when the package is complete. Before the switch the filter couldn't be
         // read.
         destination->SetAsInputFilter();
         return ReadAll(destination);
       }},
  };
  for (const auto& c : cases) {
    const std::string package = c.convert();
    EXPECT_TRUE(package.starts_with("PK\3\4")) << c.name;
    // The end record of the zip archive, which comes last, so the package wasn't cut off.
    EXPECT_NE(package.find("PK\5\6"), std::string::npos) << c.name;
    EXPECT_EQ(package.find(".jpg"), std::string::npos) << c.name;
    // The package is read back as XPS, to see that it has both pages and not just the right
    // signature.
    const Ref<PDFDoc> shown = PDFDoc::New();
    Convert::FromXps(shown, ToBytes(package));
    EXPECT_EQ(shown->GetPageCount(), 2u) << c.name;
  }
}

// Whoever holds it may be waiting for them.
TEST_F(ConvertTest, NeedsNoLockOfTheDocument) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  doc->AddRootBookmark(Bookmark::Create(doc, "One"));
  const Ref<PDFDraw> draw = PDFDraw::New();
  // Held by this thread while the work below runs in others. A conversion that waited for the lock
  // would not end.
  doc->Lock();
  EXPECT_TRUE(doc->GetPage(2) && doc->GetFirstBookmark()->IsValid());
  const struct {
    const char* name;
    // Starts the work and returns at once, so that the loop below can watch it.
    std::function<Ref<IAsyncAction>()> start;
  } cases[] = {
      {"emf", [&] { return Convert::FromEmfAsync(doc, Open(MakeEmf())); }},
      {"pdf", [&] { return Convert::ToPdfAsync(doc, Open(ToText(GetTwoPages()))); }},
      {"docx", [&] { return Convert::ToPdfAsync(doc, Open(MakeDocx("Word"))); }},
      {"qdx", [&] { return Convert::ToQdxAsync(doc); }},
      {"pages of a qdx", [&] { return RunAsync([&] { ReadAll(Convert::ToQdx(doc)); }); }},
      {"picture", [&] { return draw->GetBitmapAsync(doc->GetPage(1)); }},
      {"outline", [&] { return RunAsync([&] { doc->GetFirstBookmark(); }); }},
  };
  for (const auto& c : cases) {
    const Ref<IAsyncAction> conversion = c.start();
    // The limit turns a conversion that hangs into a failed check instead of a test that doesn't
    // end.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (conversion->GetStatus() == AsyncStatus::e_started && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // Kept in a variable, because the status can change between here and the lines below, and
    // Unlock and Lock have to stay a pair.
    const bool is_done = conversion->GetStatus() != AsyncStatus::e_started;
    EXPECT_TRUE(is_done) << c.name;
    // Lets a conversion that waits for the lock finish, as Get would otherwise wait for good. The
    // lock is taken back afterwards for the next case.
    if (!is_done) doc->Unlock();
    conversion->Get();
    if (!is_done) doc->Lock();
  }
  doc->Unlock();
}

TEST_F(ConvertTest, ShowsTheProgress) {
  // A monitor without a conversion stands at 0 and has no step to do.
  const Ref<ConversionMonitor> nothing = ConversionMonitor::New();
  EXPECT_EQ(nothing->GetProgress(), 0);
  EXPECT_EQ(GetFailure([&] { nothing->Next(); }), RO_E_CLOSED);

  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<ConversionMonitor> monitor = Convert::ToQdxWithMonitor(doc, QDXOutputOptions::New());
  EXPECT_EQ(monitor->GetProgress(), 0);
  // Each call does a step and tells whether there are more. Until it returns false, the package
  // can't be taken.
  EXPECT_TRUE(monitor->Next());
  EXPECT_NE(GetFailure([&] { monitor->Filter(); }), S_OK);
  while (monitor->Next()) EXPECT_LE(monitor->GetProgress(), 20);
  EXPECT_TRUE(monitor->Ready());
  const Ref<Filters::IFilter> package = monitor->Filter();
  // The package can be taken once, and a second request fails.
  EXPECT_NE(GetFailure([&] { monitor->Filter(); }), S_OK);
  EXPECT_TRUE(ReadAll(package).starts_with("PK"));
  // Looked at after the package has been read to its end. While Next still had steps to do, the
  // value was 20 at most.
  EXPECT_EQ(monitor->GetProgress(), 100);

  const Ref<PDFDoc> empty = PDFDoc::New();
  const Ref<ConversionMonitor> short_monitor = Convert::ToQdxWithMonitor(empty, nullptr);
  // The steps of a document without pages, and with null for the options, also come to an end, and
  // its progress reaches 100.
  while (short_monitor->Next()) {
  }
  EXPECT_EQ(short_monitor->GetProgress(), 100);
}

// The options reach the converter by names and numbers of their own.
TEST_F(ConvertTest, ReadsTheOptions) {
  const std::string pdf_path = Write("in.pdf", ToText(GetTwoPages()));
  // The setters are each called with a value, and the conversion has to accept the combination.
  const Ref<XPSOutputOptions> xps = XPSOutputOptions::New();
  xps->SetOpenXps(true);
  xps->SetPrintMode(true);
  xps->SetDPI(100);
  xps->SetRender(false);
  xps->SetThickenLines(false);
  const std::string xps_path = folder / "out.oxps";
  Convert::ToXps(pdf_path, xps_path, xps);
  EXPECT_TRUE(Read(xps_path).starts_with("PK"));

  const Ref<QDXOutputOptions> qdx = QDXOutputOptions::New();
  // Puts the annotations into a file of their own, which the search for Annots.xfdf below looks
  // for.
  qdx->SetAnnotationOutput(AnnotationOutput::External);
  qdx->SetThumbnailSize(50);
  qdx->SetElementLimit(1000);
  qdx->SetMaskRender(true);
  qdx->SetMaximumImagePixels(1000);
  qdx->SetFlattenContent(FlattenMode::Simple);
  qdx->SetFlattenThreshold(FlattenThreshold::KeepAll);
  // A number outside the enumeration must not make the conversion fail.
  qdx->SetFlattenThreshold(static_cast<FlattenThreshold>(5));
  // Without a preference for JPEG, the pictures of the package are expected as PNG.
  qdx->SetPreferJpeg(false);
  qdx->SetJpegQuality(50);
  qdx->SetPrintMode(false);
  qdx->SetDPI(72);
  qdx->SetRender(true);
  qdx->SetThickenLines(true);
  const std::string package = ReadAll(Convert::ToQdx(pdf_path, qdx));
  // A zip archive stores the names of its files uncompressed, so they can be found in the raw
  // bytes.
  EXPECT_NE(package.find("Annots.xfdf"), std::string::npos);
  EXPECT_NE(package.find(".png"), std::string::npos);
}

}  // namespace
}  // namespace folivex::PDF
