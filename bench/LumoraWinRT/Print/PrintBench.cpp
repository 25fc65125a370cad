/*
 * Times printing through the print manager: the submission of a whole job, and the preview of one
 * sheet from a long one. Both benchmarks write a PDF file in memory, register it as the document
 * to print and request a task for a target that throws the output away.
 */
#include <benchmark/benchmark.h>

#include <string>

#include <folivex/Lumora.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Print/PDFPrintManager.h>

namespace folivex::PDF {
namespace {

using namespace folivex::Printing;

// Pages full of text.
std::string MakeBook(int page_count) {
  std::string lines;
  for (int i = 0; i < 45; ++i)
    lines += "(The quick brown fox jumps over the lazy dog, and over the next.) Tj T*\n";
  const std::string content = "BT /F 11 Tf 14 TL 50 780 Td\n" + lines + "ET";
  // Object 1 is the catalog, 2 the page tree and 3 the font that all pages share. No
  // cross-reference table is written, so the reader has to find the objects by itself.
  std::string file = "%PDF-1.7\n1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n", kids;
  file += "3 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj\n";
  for (int i = 0; i < page_count; ++i) {
    // Two numbers per page, after the three fixed objects: the first page is 4 with its content in
    // 5, the thousandth is 2002 with 2003. Change both formulas together, or numbers collide.
    const std::string page = std::to_string(4 + 2 * i), stream = std::to_string(5 + 2 * i);
    kids += page + " 0 R ";
    file += page + " 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents " + stream +
            " 0 R /Resources <</Font <</F 3 0 R>>>>>> endobj\n" + stream + " 0 obj <</Length " +
            std::to_string(content.size()) + ">> stream\n" + content + "\nendstream endobj\n";
  }
  // The page tree comes last because its list of kids is complete only after the loop.
  return file + "2 0 obj <</Type /Pages /Count " + std::to_string(page_count) + " /Kids [" + kids +
         "]>> endobj\ntrailer <</Root 1 0 R>>\n";
}

Ref<PrintTask> Request(int page_count, const Ref<IPackageTarget>& target) {
  Lumora::Initialize();
  const std::string book = MakeBook(page_count);
  const Ref<PDFPrintManager> manager = PDFPrintManager::GetInstance();
  // Two by two, so 1,000 pages fill 250 sheets.
  manager->SetDefaultPagesPerSheet(2, 2);
  manager->RegisterForPrintTask(
      PDFDoc::New(std::span(reinterpret_cast<const std::uint8_t*>(book.data()), book.size())), "Book");
  return PrintManager::GetForCurrentView()->RequestPrint(target);
}

// Takes a job in the given format and drops it, so the time goes into making the package and not
// into storing it.
class Dustbin final : public IPackageTarget {
public:
  explicit Dustbin(PackageFormat format) : m_format(format) {}
  PackageFormat GetFormat() override { return m_format; }
  TargetInfo GetInfo() override { return {}; }
  void Submit(const String&, const JobTicket&, const std::atomic<bool>&) override {}

private:
  const PackageFormat m_format;
};

// With four pages to a sheet.
void BM_PrintThousandPages(benchmark::State& state) {
  const auto target = Make<Dustbin>(state.range(0) ? PackageFormat::e_pdf : PackageFormat::e_xps);
  // Request registers the book, which must happen before the loop asks for tasks. The loop then
  // requests a new task for each submission, without building the book again.
  const Ref<PrintTask> opened = Request(1000, target);
  for (auto _ : state) PrintManager::GetForCurrentView()->RequestPrint(target)->SubmitAsync()->Get();
}
BENCHMARK(BM_PrintThousandPages)->ArgName("pdf")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Ignores the pictures it is given, so that showing them adds nothing to the time.
class Blind final : public IPreviewTarget {
public:
  void SetJobPageCount(int) override {}
  void DrawPage(int, const Bitmap&) override {}
  void InvalidatePreview() override {}
};

void BM_PreviewOneSheetOfFiveThousandPages(benchmark::State& state) {
  // One task serves all rounds: making and registering the book isn't timed.
  const Ref<PrintTask> task = Request(5000, Make<Dustbin>(PackageFormat::e_pdf));
  const auto screen = Make<Blind>();
  for (auto _ : state) task->PreviewAsync(screen, 100, 100, 800, 1000)->Get();
}
BENCHMARK(BM_PreviewOneSheetOfFiveThousandPages)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace folivex::PDF
