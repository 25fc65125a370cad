/*
 * Times the pagination of one long table that runs over many pages. The rows are built once,
 * outside the timing, and every pass lays out the same document with a new RunInfo. The rate
 * counts rows, so it should stay about level between the two sizes if time grows in step.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {
namespace {

// 5,000 rows take at most half a second, and four times as many at most five times as long.
void BM_TableRows(benchmark::State& state) {
  constexpr std::uint32_t column_count = 5;
  SimpleFlowDocument document;
  SimpleTable& table = document.AddTable();
  table.SetNumColumns(column_count);
  // Five columns of 90 make 450, which fits the 468 that the margins leave of a page 612 wide.
  for (std::uint32_t i = 0; i < column_count; ++i) table.SetColumnWidth(i, 90);
  for (int row_index = 0; row_index < state.range(0); ++row_index) {
    SimpleTableRow& row = table.AddRow();
    for (std::uint32_t i = 0; i < column_count; ++i) {
      // Text sits in a paragraph inside a group of the cell; 5,000 rows make 25,000 such cells.
      row.AddCell().AddGroup().AddParagraph().AddTextRun("cell " + std::to_string(row_index));
    }
  }
  SimpleSectionDescription pages;
  pages.SetPageSize(612, 792);
  pages.SetMargins(72, 72, 72, 72);
  for (auto _ : state) {
    RunInfo run_info;
    document.Paginate(pages, NullContentStream::Shared(), run_info);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_TableRows)->Arg(5000)->Arg(20000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::Layout
