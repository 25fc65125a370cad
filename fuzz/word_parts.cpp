// Parses the input as a part of a Word document and walks its tree. The parts of any DOCX file are good
// seeds.
#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"
#include "OOXML/Schema/Schema.h"

using flx::OOXML::ParserBranch;

// Builders descend into the tree just so, and look at its texts.
static std::size_t Measure(const ParserBranch& element) {
  std::size_t size = element.GetTypeName().size();
  if (const auto* text = flx::OOXML::As<flx::OOXML::CT::Text>(&element))
    size += std::string(text->value).size();
  if (const auto* style = flx::OOXML::As<flx::OOXML::CT::String>(&element))
    size += std::string(style->val).size();
  for (const ParserBranch* child : element.Children()) size += Measure(*child);
  return size;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  flx::OOXML::MemoryBudget budget;
  try {
    const flx::OOXML::ParserRoot root(
        flx::OOXML::ParserRoot::e_main_document, "word/document.xml",
        std::make_unique<flx::Filters::ExtBufInputFilter>(std::span(input, size)), budget);
    if (Measure(*root.GetRootElement()) == 0) __builtin_trap();
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
