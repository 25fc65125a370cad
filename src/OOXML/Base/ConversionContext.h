#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <typeindex>
#include <utility>
#include <vector>

#include "OOXML/Base/OOXMLElementGetter.h"
#include "OOXML/Base/Story.h"

namespace flx::Common {
class Exception;
}
namespace flx::Layout {
class RunInfo;
class SimpleFlowDocument;
class SimpleSectionDescription;
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {
class DocxFile;

// The section of the body that is being built.
struct CurrentSection {
  // Its pages.
  const Layout::SimpleSectionDescription* mp_description = nullptr;
  // Null when there is none.
  const CT::SectPr* mp_properties = nullptr;
};

// What the builders of paragraphs, tables and shapes share while they turn a Word document into a flow
// document. For one thread.
class ConversionContext {
public:
  // Builds the current item of the current story into the node.
  using ItemBuilder = std::function<void(Layout::iContentNode& parent)>;

  // The package and the run outlive the context, and so does the package of further fonts, which may be null.
  ConversionContext(DocxFile& package, Layout::RunInfo& run_info, DocxFile* resource_package,
                    ItemBuilder build_item);
  ConversionContext(const ConversionContext&) = delete;
  ConversionContext& operator=(const ConversionContext&) = delete;
  ~ConversionContext();

  DocxFile& GetPackage() { return m_package; }
  DocxFile* GetResourcePackage() { return mp_resource_package; }
  // Has every part that a document needs.
  DocxFile& GetDefaultPackage();
  // A part that the document lacks comes from the default package.
  const CT::Styles& GetStyles() const { return *mp_styles; }
  const CT::Settings& GetSettings() const { return *mp_settings; }
  const CT::OfficeStyleSheet& GetTheme() const { return *mp_theme; }
  // Finds its styles and numberings.
  const OOXMLElementGetter& GetElementGetter() const { return m_element_getter; }

  // The document that is filled.
  Layout::SimpleFlowDocument& GetFlowDocument() { return *mp_flow_document; }
  // Set before any content is built.
  CurrentSection& Section() { return m_section; }

  // The innermost one that is being built.
  Story& GetStory() { return *mp_story; }
  // For the body, whose items are built one by one.
  void SetStory(Story& story) { mp_story = &story; }
  // Builds the items of a cell or text box into a node that takes several children. It is the current story
  // meanwhile.
  void BuildStory(Story& story, Layout::iContentNode& parent);

  // A picture or other file that the current story names, or that the part does. Empty when it can't be had.
  // The bytes last as long as the context, and the same file always gives the same ones.
  std::span<const std::uint8_t> LoadImage(std::string_view relationship_id);
  std::span<const std::uint8_t> GetRelatedPartData(std::string_view relationship_id, const ParserRoot& part,
                                                   DocxFile& package);

  // What a family of builders keeps for the whole document. It is made of the context at first use.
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

  DocxFile& m_package;
  Layout::RunInfo& m_run_info;
  DocxFile* mp_resource_package;
  std::unique_ptr<DocxFile> mp_default_package;
  ItemBuilder m_build_item;

  const CT::Styles* mp_styles = nullptr;
  const CT::Settings* mp_settings = nullptr;
  const CT::OfficeStyleSheet* mp_theme = nullptr;
  OOXMLElementGetter m_element_getter;

  std::unique_ptr<Layout::SimpleFlowDocument> mp_flow_document;
  CurrentSection m_section;
  Story* mp_story = nullptr;
  int m_nesting_depth = 0;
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
  explicit NestingLevel(ConversionContext& context);
  NestingLevel(const NestingLevel&) = delete;
  NestingLevel& operator=(const NestingLevel&) = delete;
  ~NestingLevel() { --m_context.m_nesting_depth; }

  explicit operator bool() const { return m_context.m_nesting_depth <= s_deepest; }

private:
  static constexpr int s_deepest = 32;

  ConversionContext& m_context;
};

}  // namespace flx::OOXML
