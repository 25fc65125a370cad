#pragma once
#include <memory>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class PaginationDescription;
class RunInfo;
class SimpleFlowDocument;
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {
class ConversionContext;
class DocxFile;
class SectionBuilder;
class Story;

// Turns a Word document into a flow document, which can then be laid out into pages. For one thread.
class Word2FlowConverter {
public:
  // The package and the run outlive the converter, and so does the package of further fonts, which may be
  // null. Throws OOXMLBadDocxException when there is no document in the package.
  Word2FlowConverter(DocxFile& package, Layout::RunInfo& run_info, DocxFile* resource_package = nullptr);
  Word2FlowConverter(const Word2FlowConverter&) = delete;
  Word2FlowConverter& operator=(const Word2FlowConverter&) = delete;
  ~Word2FlowConverter();

  // Gives the pages of the last section to all that have none of their own.
  void SetDefaultPageShape();
  // Builds the next paragraph or table. False when the whole document is built.
  bool BuildNextItem();

  // Both last as long as the converter.
  Layout::SimpleFlowDocument& GetFlowDocument();
  Layout::PaginationDescription& GetPaginationDescription() { return *mp_pagination; }

private:
  void ApplySettings();
  void ApplyDocumentDefaults();
  void ReadPageCount(DocxFile& package);
  void BuildItem(Layout::iContentNode& parent);
  void BuildParagraph(const CT::P& paragraph, Layout::iContentNode& parent);

  std::unique_ptr<ConversionContext> mp_context;
  std::unique_ptr<Layout::PaginationDescription> mp_pagination;
  std::unique_ptr<SectionBuilder> mp_sections;
  std::unique_ptr<Story> mp_body;
};

}  // namespace flx::OOXML
