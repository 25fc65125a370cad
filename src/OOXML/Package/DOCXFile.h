#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"

namespace flx::Filters {
class AbstractPackage;
class Filter;
}  // namespace flx::Filters

namespace flx::OOXML {

// How the relationships to headers and footers end.
struct KnownFileTypes {
  static constexpr std::string_view kHeader = "/header";
  static constexpr std::string_view kFooter = "/footer";
};

// The parts of a document. Each is parsed when it is first asked for, and lives as long as the file. A part
// that isn't there is null; a damaged one throws. Use a file from one thread at a time.
class DocxFile {
public:
  // The stream must be seekable and create input iterators. Throws OOXMLBadDocxException when it is no
  // package.
  explicit DocxFile(std::unique_ptr<Filters::Filter> source);
  explicit DocxFile(std::unique_ptr<Filters::AbstractPackage> package);
  DocxFile(const DocxFile&) = delete;
  DocxFile& operator=(const DocxFile&) = delete;
  ~DocxFile();

  // Throws unless the stream may hold a package.
  static void CheckFileHeader(Filters::Filter& source);

  const WordDoc* GetMainDocument();
  const StylesParserRoot* GetStyles();
  const NumberingParserRoot* GetNumbering();
  const ThemeParserRoot* GetTheme();
  const SettingsParserRoot* GetSettings();
  const FontTableParserRoot* GetFontTable();
  const ExtendedPropsParserRoot* GetExtendedProperties();
  // The type is one of KnownFileTypes. The id is that of a relationship of the main document.
  const HdrFtrParserRoot* DocumentHdrFtrPart(std::string_view id, std::string_view type);

  // Relationships belong to the part that uses their ids: a header has others than the main document.
  const RelsParserRoot* GetRelationships(std::string_view part_name);
  const RelsParserRoot* GetRelationshipsOf(const ParserRoot& root);
  // As it is written, which may be an address on the network; empty when there is none.
  std::string_view GetRelationshipTarget(const ParserRoot& root, std::string_view id);

  // The name of the picture, font or other file that a part refers to. Empty when it isn't in the package:
  // nothing outside is ever opened.
  std::string GetRelatedPartName(const ParserRoot& root, std::string_view id);
  // Null when there is none. The stream must not outlive this file.
  std::unique_ptr<Filters::Filter> OpenRelatedPart(const ParserRoot& root, std::string_view id);
  // The same as a whole, or null. It counts towards what the package may take in memory.
  std::unique_ptr<std::vector<std::uint8_t>> ReadRelatedPart(const ParserRoot& root, std::string_view id);

  // Counts what is built of the parts towards the same limit. Throws OOXMLBadDocxException beyond it.
  void ChargeMemory(std::uint64_t size) { m_budget.Charge(size); }

private:
  const ParserRoot* Load(const std::string& part_name, ParserRoot::FileType type);
  const ParserRoot* LoadDocumentPart(std::string_view type_suffix, ParserRoot::FileType type);

  std::unique_ptr<Filters::AbstractPackage> mp_package;
  MemoryBudget m_budget;
  // By their names in lower case.
  std::map<std::string, std::unique_ptr<const ParserRoot>> m_loaded_parts;
};

}  // namespace flx::OOXML
