#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "SDF/Parser.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {

// Reads the cross-reference sections of a file into its document's table. Used once, while the document is
// opened. Throws when the file must be repaired.
class XRefParser final : public Parser {
public:
  using Parser::Parser;
  ~XRefParser() override;

  void Parse();
  // Notes the header in the document. The number of bytes before it: every offset in the file counts from
  // there. 0 without a header.
  std::uint64_t FindHeader();
  // What the last "startxref" says.
  std::uint64_t FindXRefOffset();

protected:
  bool ContainerOperator(std::string_view keyword) override;

private:
  struct Section;
  struct Row;
  Obj* ParseXRef(std::uint64_t offset, bool first);
  Obj* ReadClassicTable(bool first);
  Obj* ReadXRefStreamSection(bool first);
  void ReadXRefStream(Filters::FilterReader& reader, std::uint64_t field1_sz, std::uint64_t field2_sz,
                      std::uint64_t field3_sz, std::uint64_t start, std::uint64_t count);

  std::uint64_t m_header_offset = 0;
  // The chain of sections is still followed after later ones are read, so their trailers are kept here.
  std::vector<OwnedValue> m_trailers;
};

}  // namespace flx::SDF
