/*
 * Measures how long Word tables take to become flow items, for 1,000 and 10,000 rows. Making the
 * package is inside the timed loop, so its cost is part of the result.
 */
#include <benchmark/benchmark.h>

#include "Layout/Base/RunInfo.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"

namespace flx::OOXML {
namespace {

// Rows of ten cells, some of them merged over four rows.
std::string MakeTable(std::int64_t row_count) {
  std::string table =
      "<tbl><tblPr><tblBorders><insideH val='single'/><insideV val='single'/></tblBorders></tblPr>";
  for (std::int64_t row = 0; row < row_count; ++row) {
    // Rows 0, 4, 8 and so on start a merged cell, and the three after each continue it, which is
    // what vMerge without a value means.
    const std::string merge = row % 4 == 0 ? "<vMerge val='restart'/>" : "<vMerge/>";
    table += "<tr>";
    for (int cell = 0; cell < 10; ++cell) {
      // Only the fourth cell of a row is merged.
      table += "<tc><tcPr>" + (cell == 3 ? merge : std::string()) + "</tcPr><p><r><t>text</t></r></p></tc>";
    }
    table += "</tr>";
  }
  return table + "</tbl>";
}

void BuildFlowTable(benchmark::State& state) {
  const std::string body = MakeTable(state.range(0));
  for (auto _ : state) {
    const auto package = MakePackage(body);
    Layout::RunInfo run_info;
    Word2FlowConverter converter(*package, run_info);
    while (converter.BuildNextItem()) {
    }
  }
  // Counts cells, ten to a row.
  state.SetItemsProcessed(state.iterations() * state.range(0) * 10);
}
BENCHMARK(BuildFlowTable)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::OOXML
