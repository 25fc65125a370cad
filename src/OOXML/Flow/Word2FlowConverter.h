#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <typeindex>
#include <utility>
#include <vector>

#include "OOXML/Flow/OOXMLElementGetter.h"
#include "OOXML/Flow/Story.h"

namespace flx::Common {
class Exception;
}
namespace flx::Layout {
class PaginationDescription;
class RunInfo;
class SimpleFlowDocument;
class SimpleSectionDescription;
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {
class DocxFile;
class SectionBuilder;

// Turns a Word document into a flow document, which can then be laid out into pages. The builders of
// paragraphs, tables and shapes share what it knows of the document. For one thread.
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
  Layout::SimpleFlowDocument& GetFlowDocument() { return *mp_flow_document; }
  Layout::PaginationDescription& GetPaginationDescription() { return *mp_pagination; }

  // The rest is for builders.

  // A part that the document lacks comes from a built-in one. Only these two may be missing.
  const CT::Numbering* GetNumbering() const { return mp_numbering; }
  DocxFile* GetResourcePackage() { return mp_resource_package; }
  const CT::Styles& GetStyles() const { return *mp_styles; }
  const CT::Settings& GetSettings() const { return *mp_settings; }
  const CT::OfficeStyleSheet& GetTheme() const { return *mp_theme; }
  const OOXMLElementGetter& GetElementGetter() const { return m_element_getter; }
  DocxFile& GetPackage() { return m_package; }

  // The innermost one that is being built.
  Story& GetStory() { return *mp_story; }
  // Builds the items of a cell or text box into a node that takes several children. It is the current story
  // meanwhile.
  void BuildStory(Story& story, Layout::iContentNode& parent);

  // The pages of the section that is being built.
  const Layout::SimpleSectionDescription& GetSectionDescription() const;
  // Those of the section that is being built, and of the next one. Null when there is none.
  const CT::SectPr* GetSectionProperties() const;
  const CT::SectPr* GetNextSectionProperties() const;

  // A header counts in a copy, so that it doesn't change the numbers of the body.
  ListCounters& GetListCounters() { return m_list_counters; }

  // A picture or other file that the current story names, or that the part does. Empty when it can't be had.
  // The bytes last as long as the converter, and the same file always gives the same ones.
  std::span<const std::uint8_t> LoadImage(std::string_view relationship_id);
  std::span<const std::uint8_t> GetRelatedPartData(std::string_view relationship_id, const ParserRoot& part,
                                                   DocxFile& package);

  // The name under which a theme lists its fonts for the language: "Arab" for "ar-SA". Empty for languages
  // that need no fonts of their own.
  static std::string_view GetScriptOfLanguage(std::string_view language);

  // What a family of builders keeps for the whole document. It is made of the converter at first use.
  template <class State>
  State& GetState() {
    std::shared_ptr<void>& state = m_states[typeid(State)];
    if (!state) state = std::make_shared<State>(*this);
    return *static_cast<State*>(state.get());
  }

  Layout::RunInfo& GetRunInfo() { return m_run_info; }
  // Tells what is left out. In both, the same text counts only once.
  void Warn(std::string_view message);
  // Tells why something is left out.
  void Warn(const Common::Exception& failure, std::uint32_t code);

private:
  friend class NestingLevel;

  void ReadParts();
  void ApplySettings();
  void ApplyDocumentDefaults();
  DocxFile& GetDefaultPackage();
  void BuildItem(Layout::iContentNode& parent);
  void BuildParagraph(const CT::P& paragraph, Layout::iContentNode& parent);

  DocxFile& m_package;
  Layout::RunInfo& m_run_info;
  DocxFile* mp_resource_package;
  std::unique_ptr<DocxFile> mp_default_package;

  const CT::Styles* mp_styles = nullptr;
  const CT::Numbering* mp_numbering = nullptr;
  const CT::Settings* mp_settings = nullptr;
  const CT::OfficeStyleSheet* mp_theme = nullptr;
  OOXMLElementGetter m_element_getter;

  std::unique_ptr<Layout::SimpleFlowDocument> mp_flow_document;
  std::unique_ptr<Layout::PaginationDescription> mp_pagination;
  std::unique_ptr<SectionBuilder> mp_sections;

  std::unique_ptr<Story> mp_body;
  Story* mp_story = nullptr;
  int m_nesting_depth = 0;
  ListCounters m_list_counters;
  std::map<std::pair<const DocxFile*, std::string>, std::unique_ptr<const std::vector<std::uint8_t>>>
      m_related_parts;
  std::map<std::type_index, std::shared_ptr<void>> m_states;
  std::set<std::string, std::less<>> m_warnings;
};

// One more level of content inside other content, as long as it lives. Whoever builds cells, text boxes,
// groups, hyperlinks or fields makes one, and leaves the content out if it is false. A warning was given
// then.
class NestingLevel {
public:
  explicit NestingLevel(Word2FlowConverter& word2flow);
  NestingLevel(const NestingLevel&) = delete;
  NestingLevel& operator=(const NestingLevel&) = delete;
  ~NestingLevel() { --m_word2flow.m_nesting_depth; }

  explicit operator bool() const { return m_word2flow.m_nesting_depth <= s_deepest; }

private:
  static constexpr int s_deepest = 32;

  Word2FlowConverter& m_word2flow;
};

}  // namespace flx::OOXML
