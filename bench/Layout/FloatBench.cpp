/*
 * Times the pagination of paragraphs that each hold a floating picture with text around it. The
 * document is built once, and each timed pass lays it out again with a new RunInfo into a stream
 * that keeps no output. The two sizes differ by a factor of four, to show whether time grows
 * faster than the content.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {
namespace {

// Three pictures on each page, with text round them. Four times as many take at most five times as long.
void BM_WrappedFloats(benchmark::State& state) {
  std::string text;
  for (int i = 0; i < 170; ++i) text += "word" + std::to_string(i) + ' ';
  SimpleFlowDocument document;
  for (int i = 0; i < state.range(0); ++i) {
    SimpleParagraph& paragraph = document.AddParagraph();
    // The text has 1,250 characters, and the cut at 300 falls inside "word44", so the picture is
    // anchored in the middle of a word.
    paragraph.AddTextRun(text.substr(0, 300));
    SimpleFloatingBox& floating_box = paragraph.AddFloatingBox();
    floating_box.SetSpaceFillingMode(eSpaceFillingSquare);
    floating_box.SetHorizontalRange(PageArea::Column);
    floating_box.SetVerticalRange(PageArea::Paragraph);
    // Goes through the alignment values 1, 2 and 3 in turn.
    floating_box.SetHorizontalAlignment(static_cast<ContentAlignment>(1 + i % 3));
    SimpleImage& image = floating_box.AddImage();
    image.SetImageWidth(100);
    image.SetImageHeight(80);
    paragraph.AddTextRun(text.substr(300));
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
BENCHMARK(BM_WrappedFloats)->Arg(300)->Arg(1200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::Layout
