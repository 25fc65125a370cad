/*
 * Measures work on page trees and outlines of large documents: finding pages by number, adding and
 * removing them, importing them and bookmarking them. For the lookups MakeFile writes raw PDF
 * text, so that the depth and width of the tree can be chosen; the other benchmarks build their
 * documents through the API. BookmarkPages and WalkOutline keep one document for the whole run,
 * while the rest open or create one in each iteration.
 */
#include <benchmark/benchmark.h>

#include <functional>
#include <string>

#include "Filters/Filter.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

constexpr int s_page_count = 100000;

// The offset is taken before the object is added, so it points at the object's number. Table
// entries carry no number of their own, so calls must come in ascending order of obj_num without
// gaps. Each entry is exactly 20 bytes long, as the format demands.
void AppendObj(std::string& file, std::string& table, int obj_num, const std::string& body) {
  char line[32];
  std::snprintf(line, sizeof line, "%010zu 00000 n\r\n", file.size());
  table += line;
  file += std::to_string(obj_num) + " 0 obj\n" + body + "\nendobj\n";
}

// A file whose page tree has this many levels of nodes below the root, the lowest of which hold the pages.
std::string MakeFile(int levels, int kids_per_node) {
  std::string file = "%PDF-1.4\n", table = "0000000000 65535 f\r\n";
  AppendObj(file, table, 1, "<< /Type /Catalog /Pages 2 0 R >>");
  int next_obj_num = 3;
  // Objects follow each other level by level, so those below a node are numbered in one run.
  int node_count = 1;
  // At the top of each pass, next_obj_num is the first number of the level below, and the nodes of
  // this level have the node_count numbers before it. With 4 levels of 10 kids, the root lists 3
  // to 12; then next_obj_num is 13, and node 3 lists 13 to 22.
  for (int level = 0; level <= levels; ++level) {
    const int nodes_below =
        level == levels ? s_page_count : std::min(s_page_count, node_count * kids_per_node);
    for (int node = 0; node < node_count; ++node) {
      std::string kids;
      // Neighbouring nodes share a bound, so the ranges leave no gap and don't overlap, even where
      // the division isn't exact. The product is taken in 64 bits, as it can exceed an int when a
      // level has many nodes.
      const int first = static_cast<int>(std::int64_t{nodes_below} * node / node_count);
      const int last = static_cast<int>(std::int64_t{nodes_below} * (node + 1) / node_count);
      for (int i = first; i < last; ++i) kids += std::to_string(next_obj_num + i) + " 0 R ";
      const int own_num = level == 0 ? 2 : next_obj_num - node_count + node;
      // The count is exact as long as node_count divides 100,000, which holds for the registered
      // arguments.
      AppendObj(
          file, table, own_num,
          "<< /Type /Pages /Count " + std::to_string(s_page_count / node_count) + " /Kids [" + kids + "] >>");
    }
    next_obj_num += nodes_below;
    node_count = nodes_below;
  }
  // The pages took the last run of numbers. With 4 levels of 10 kids they start at 11113 and
  // next_obj_num is 111113.
  const int first_page = next_obj_num - s_page_count;
  for (int i = 0; i < s_page_count; ++i)
    AppendObj(file, table, first_page + i, "<< /Type /Page /MediaBox [0 0 612 792] >>");
  const std::string start = std::to_string(file.size());
  // Both the table's length and Size are one more than the highest number, because entry 0 counts
  // too.
  return file + "xref\n0 " + std::to_string(next_obj_num) + "\n" + table + "trailer\n<< /Root 1 0 R /Size " +
         std::to_string(next_obj_num) + " >>\nstartxref\n" + start + "\n%%EOF\n";
}

// Opens the document too, since the first lookups load the pages.
void GetPagesByNumber(benchmark::State& state) {
  const std::string file = MakeFile(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  for (auto _ : state) {
    const PDFDoc doc(std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()));
    for (int i = 1; i <= s_page_count; ++i) benchmark::DoNotOptimize(doc.GetPage(i).GetSDFObj());
  }
  state.SetItemsProcessed(state.iterations() * s_page_count);
}
BENCHMARK(GetPagesByNumber)
    ->ArgNames({"levels", "kids"})
    ->Args({0, 0})   // a flat root
    ->Args({1, 1})   // one wide node below it
    ->Args({4, 10})  // balanced
    ->Unit(benchmark::kMillisecond);

void AppendAndRemovePages(benchmark::State& state) {
  const int page_count = 20000;
  for (auto _ : state) {
    PDFDoc doc;
    for (int i = 0; i < page_count; ++i) doc.PagePushBack(doc.PageCreate());
    // Takes the last page each time, so the numbers of the remaining pages stay valid.
    for (int i = page_count; i > 0; --i) doc.PageRemove(doc.GetPageIterator(i));
  }
  state.SetItemsProcessed(state.iterations() * page_count);
}
BENCHMARK(AppendAndRemovePages)->Unit(benchmark::kMillisecond);

// Pages that share a font, with a link to the next one and a form field each, into a new document that is
// saved.
void ImportPages(benchmark::State& state) {
  const int page_count = 2000;
  PDFDoc source;
  Obj* const font = source.GetSDFDoc().CreateIndirectDict();
  font->PutName(SDF::e_Type, SDF::e_Font);
  const std::string text(3000, ' ');
  std::vector<Page> pages;
  for (int i = 0; i < page_count; ++i) {
    Page page = source.PageCreate();
    page.GetResourceDict()->PutDict(SDF::e_Font)->Put(SDF::e_F, font);
    page.GetSDFObj()->Put(SDF::e_Contents,
                          source.GetSDFDoc().CreateIndirectStream(
                              {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}));
    Field field = source.FieldCreate(UString("f" + std::to_string(i), UString::e_bytes), Field::e_text);
    // One dictionary serves as both the field and its widget, so it can also go into the page's
    // annotations.
    field.GetSDFObj()->PutName(SDF::e_Subtype, SDF::e_Widget);
    page.AnnotPushBack(Annot(field.GetSDFObj()));
    // The link goes on the previous page, which is still the last in pages because this one is
    // pushed later. The final page gets no link.
    if (i > 0) {
      Obj* const link = source.GetSDFDoc().CreateIndirectDict();
      link->PutName(SDF::e_Subtype, "Link");
      link->Put(SDF::e_Dest, IMPL_FLX_DestinationCreateFit(page.GetSDFObj()));
      pages.back().AnnotPushBack(Annot(link));
    }
    source.PagePushBack(page);
    pages.push_back(page);
  }
  for (auto _ : state) {
    PDFDoc doc;
    // The pages are imported in one call but don't enter the page tree until they are pushed.
    for (const Page& page : doc.ImportPages(pages)) doc.PagePushBack(page);
    // The size shows whether shared objects such as the font were copied once or for each page.
    state.counters["file_bytes"] = static_cast<double>(doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7").size());
  }
  state.SetItemsProcessed(state.iterations() * page_count);
}
BENCHMARK(ImportPages)->Unit(benchmark::kMillisecond);

// Every bookmark changes the document, but not the numbers of its pages.
void BookmarkPages(benchmark::State& state) {
  const int page_count = 20000;
  PDFDoc doc;
  for (int i = 0; i < page_count; ++i) doc.PagePushBack(doc.PageCreate());
  for (auto _ : state) {
    // Lookups alternate with changes, so page numbers that were dropped at each change would have
    // to be found again 20,000 times. The outline keeps growing from one iteration to the next.
    for (int i = 1; i <= page_count; ++i) {
      Bookmark item = Bookmark::Create(doc.GetSDFDoc(), UString(u"Page"));
      item.SetAction(IMPL_FLX_DestinationCreateFit(doc.GetPage(i).GetSDFObj()));
      doc.AddRootBookmark(item);
    }
  }
  state.SetItemsProcessed(state.iterations() * page_count);
}
BENCHMARK(BookmarkPages)->Unit(benchmark::kMillisecond);

// Each item is looked at twice, as the first one also looks for circles.
void WalkOutline(benchmark::State& state) {
  PDFDoc doc;
  for (int i = 0; i < 1000; ++i) {
    Bookmark chapter = Bookmark::Create(doc.GetSDFDoc(), UString(u"Chapter"));
    for (int j = 0; j < 99; ++j) chapter.AddChild(Bookmark::Create(doc.GetSDFDoc(), UString(u"Section")));
    doc.AddRootBookmark(chapter);
  }
  for (auto _ : state) {
    // Writes to the document before each search, so a search doesn't follow directly on an
    // unchanged outline.
    doc.GetFirstBookmark().SetFlags(0);
    // No title matches, so the search can't stop early among the 1000 * (1 + 99) = 100,000 items.
    benchmark::DoNotOptimize(doc.GetFirstBookmark().Find(UString(u"none")));
  }
  state.SetItemsProcessed(state.iterations() * 100000);
}
BENCHMARK(WalkOutline)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
