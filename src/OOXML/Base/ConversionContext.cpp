/*
 * Holds the state shared while a Word document is converted: the parts to read from, the story
 * being built, loaded files and warnings already given. The constructor settles on styles,
 * settings and theme, with a blank document filling the gaps. BuildStory then runs the item
 * builder over nested content, which may come back to BuildStory for deeper levels.
 */
#include "OOXML/Base/ConversionContext.h"

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "OOXML/Package/BlankDocument.h"
#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {

ConversionContext::ConversionContext(DocxFile& package, Layout::RunInfo& run_info, DocxFile* resource_package,
                                     ItemBuilder build_item)
    : m_package(package),
      m_run_info(run_info),
      mp_resource_package(resource_package),
      m_build_item(std::move(build_item)),
      mp_flow_document(std::make_unique<Layout::SimpleFlowDocument>()) {
  ReadParts();
}

ConversionContext::~ConversionContext() = default;

DocxFile& ConversionContext::GetDefaultPackage() {
  // Made only when something is missing, and kept because the pointers to its parts are used for
  // the life of the context.
  if (!mp_default_package) mp_default_package = MakeBlankDocument();
  return *mp_default_package;
}

void ConversionContext::ReadParts() {
  const auto styles_of = [](DocxFile& package) {
    const StylesParserRoot* const part = package.GetStyles();
    return part ? part->GetStylesElement() : nullptr;
  };
  const auto settings_of = [](DocxFile& package) {
    const SettingsParserRoot* const part = package.GetSettings();
    return part ? part->GetRootElement()->Child_settings() : nullptr;
  };
  const auto theme_of = [](DocxFile& package) {
    const ThemeParserRoot* const part = package.GetTheme();
    return part ? part->GetRootElement()->Child_theme() : nullptr;
  };
  mp_styles = styles_of(m_package);
  mp_settings = settings_of(m_package);
  mp_theme = theme_of(m_package);
  // Has to come before the theme is chosen, because that test looks into the styles.
  if (!mp_styles) mp_styles = styles_of(GetDefaultPackage());
  if (!mp_settings) mp_settings = settings_of(GetDefaultPackage());
  // The built-in defaults name fonts of the built-in theme.
  if (!mp_theme || !mp_styles->Child_docDefaults()) mp_theme = theme_of(GetDefaultPackage());
  const NumberingParserRoot* const numbering = m_package.GetNumbering();
  m_element_getter =
      OOXMLElementGetter(mp_styles, numbering ? numbering->GetRootElement()->Child_numbering() : nullptr);
}

void ConversionContext::BuildStory(Story& story, Layout::iContentNode& parent) {
  // Counts this level until the function returns. Level 32 is still built, while level 33 is left
  // out.
  const NestingLevel level(*this);
  if (!level) return;
  Story* const outer = std::exchange(mp_story, &story);
  // Puts the outer story back even when the item builder throws.
  const Common::ScopeExit restore([&] { mp_story = outer; });
  // The builder gets only the node and finds its item through the current story, so the story
  // advances after the call.
  for (; story.CurrentItem(); story.Advance()) m_build_item(parent);
}

std::span<const std::uint8_t> ConversionContext::LoadImage(std::string_view relationship_id) {
  // Needs a current story, so SetStory or BuildStory must have come first.
  return GetRelatedPartData(relationship_id, mp_story->GetPart(), m_package);
}

std::span<const std::uint8_t> ConversionContext::GetRelatedPartData(std::string_view relationship_id,
                                                                    const ParserRoot& part,
                                                                    DocxFile& package) {
  // An id means something only within its part, so the cache goes by package and file name
  // instead.
  const std::string name = package.GetRelatedPartName(part, relationship_id);
  if (name.empty()) return {};
  // Headers often name the same picture, each by an id of its own.
  auto& bytes = m_related_parts[{&package, name}];
  // The entry is still null if reading throws, so a later call tries again. The vector is held by
  // pointer and stays in place as the map grows.
  if (!bytes) bytes = package.ReadRelatedPart(part, relationship_id);
  return *bytes;
}

void ConversionContext::Warn(std::string_view message) {
  // The insertion succeeds only for a new text, so a repeated one isn't reported again.
  if (m_warnings.emplace(message).second) m_run_info.GetSink().AddMessage(message, 0, __LINE__, __FILE__);
}

void ConversionContext::Warn(const Common::Exception& failure, std::uint32_t code) {
  if (!m_warnings.insert(failure.GetMessage()).second) return;
  // Reports where the exception arose, not this place.
  m_run_info.GetSink().AddMessage(failure.GetMessage(), code, static_cast<std::uint32_t>(failure.GetLine()),
                                  failure.GetSourceFile());
}

NestingLevel::NestingLevel(ConversionContext& context) : m_context(context) {
  // Counts even if the level turns out too deep, because the destructor subtracts one in either
  // case.
  ++m_context.m_nesting_depth;
  if (!*this) m_context.Warn("Content that is nested too deeply is left out");
}

}  // namespace flx::OOXML
