/*
 * Times the composing of many small pages onto larger sheets. It builds a source document in
 * memory once, then composes all its pages into a new, empty output in each timed pass.
 */
#include <benchmark/benchmark.h>

#include <numeric>

#include "Convert/Print/Sheets.h"
#include "PDF/Content/PagesDoc.h"

namespace flx::PDF::Print {
namespace {

// 1,000 pages of text may take a second.
void FourPagesToASheet(benchmark::State& state) {
  PagesDoc parts;
  // Object 5 is the font that each page's resources name as 5 0 R, so the two numbers must agree.
  parts.Add(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  std::string content = "BT /F 11 Tf 14 TL 50 780 Td ";
  for (int i = 0; i < 50; ++i)
    content += "(Some words that fill a line of the page, as most of them do.) Tj T* ";
  std::vector<std::uint32_t> pages(static_cast<std::size_t>(state.range(0)));
  std::iota(pages.begin(), pages.end(), 1U);
  for (std::size_t i = 0; i < pages.size(); ++i)
    parts.AddPage(content + "ET", "/Resources << /Font << /F 5 0 R >> >>");
  const PDFDoc source = parts.Open();
  SheetLayout layout;
  layout.m_pages_across = layout.m_pages_down = 2;
  layout.m_scaling = SheetLayout::e_fit;
  for ([[maybe_unused]] auto _ : state) {
    PDFDoc output;
    ComposeSheets(layout, source, pages, output);
  }
  // Counts source pages, not sheets: 1,000 pages at 2 by 2 make 250 sheets.
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(FourPagesToASheet)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF::Print
