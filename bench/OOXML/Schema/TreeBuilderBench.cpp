/*
 * Parses the same long document in two ways: into the tree of elements, and with a parser whose
 * handlers do nothing. The difference between the two is what building the tree costs. Both read
 * the text through a new filter in each round and report bytes per second, so their figures
 * compare directly.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Common/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"
#include "XML/XMLCallbackParser.h"

namespace flx::OOXML {
namespace {

const std::string& LongDocument() {
  // Built on the first call and kept until the program ends, so the text outlives each filter
  // opened on it.
  static const std::string document = [] {
    std::string xml = "<w:document xmlns:w='w'><w:body>";
    for (int i = 0; i < 5'000; i++)
      xml +=
          "<w:p w:rsidR='00A77B3E' w:rsidRDefault='00A77B3E'><w:pPr><w:pStyle w:val='BodyText'/><w:jc "
          "w:val='both'/>"
          "<w:spacing w:before='120' w:after='120' w:line='276' "
          "w:lineRule='auto'/></w:pPr><w:r><w:rPr><w:rFonts "
          "w:ascii='Times' w:hAnsi='Times'/><w:b/><w:sz w:val='24'/></w:rPr><w:t>Some words in "
          "bold</w:t></w:r><w:r>"
          "<w:t xml:space='preserve'> and those that follow them, which take the rest of the "
          "line.</w:t></w:r></w:p>";
    return xml + "</w:body></w:document>";
  }();
  return document;
}

// Reading uses a filter up, so each parse needs its own and takes ownership of it.
std::unique_ptr<Filters::Filter> OpenDocument() {
  return std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(LongDocument()));
}

void ParseDocument(benchmark::State& state) {
  for (auto _ : state) {
    // New for each round, so that what one tree takes doesn't count against the next. Declared
    // before the root, it also outlives it.
    MemoryBudget budget;
    ParserRoot root(ParserRoot::e_main_document, "word/document.xml", OpenDocument(), budget);
    benchmark::DoNotOptimize(root.GetRootElement());
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(LongDocument().size()));
}
BENCHMARK(ParseDocument)->Unit(benchmark::kMillisecond);

// Overrides the handlers for start, end and text with empty ones, so the events are still raised
// but lead to nothing.
class IdleParser final : public XML::XMLCallbackParser {
  using XMLCallbackParser::XMLCallbackParser;
  void StartElement(const char*, const char* const*) override {}
  void EndElement(const char*) override {}
  void CharacterData(std::string_view) override {}
};

// What the XML alone costs: no document can be read faster.
void ParseWithoutTree(benchmark::State& state) {
  // The parser is a temporary: each round begins with a fresh one.
  for (auto _ : state) IdleParser(OpenDocument()).ParseImpl();
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(LongDocument().size()));
}
BENCHMARK(ParseWithoutTree)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::OOXML
