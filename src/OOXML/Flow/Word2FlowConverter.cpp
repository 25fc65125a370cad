#include "OOXML/Flow/Word2FlowConverter.h"

#include "Common/ScopeExit.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/DocumentSection.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleParagraph.h"
#include "OOXML/Flow/BlankDocument.h"
#include "OOXML/Flow/ChildIterator.h"
#include "OOXML/Flow/FlowParagraphBuilder.h"
#include "OOXML/Flow/Frames.h"
#include "OOXML/Flow/Sections.h"
#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Tables/FlowTableBuilder.h"

namespace flx::OOXML {
namespace {

constexpr std::uint32_t s_paragraph_failure = 2;
constexpr std::uint32_t s_table_failure = 4;

bool HasSectionBreak(const CT::P& paragraph) {
  const CT::PPr* const properties = paragraph.Child_pPr();
  return properties && properties->Child_sectPr();
}

bool HasRun(const CT::P& paragraph) {
  ChildIteratorStack walk{ChildIterator(paragraph)};
  return FindNextItem(walk, [](const ParserBranch& element) {
    if (element.GetTypeId() == TypeId::R) return Visit::e_take;
    const ElementId name = element.GetElementId();
    const bool is_gone =
        name == ElementId::e_del || name == ElementId::e_moveFrom || name == ElementId::e_pPr;
    return is_gone ? Visit::e_skip : Visit::e_enter;
  });
}

// Whether one sees how wide the paragraph is.
bool HasEdges(const FlowParagraphProperties& properties) {
  if (properties.m_shading.value_or(0) != 0) return true;
  for (const auto& [side, border] : properties.m_borders)
    if (border.thickness.value_or(0) > 0) return true;
  return false;
}

}  // namespace

Word2FlowConverter::Word2FlowConverter(DocxFile& package, Layout::RunInfo& run_info,
                                       DocxFile* resource_package)
    : m_package(package),
      m_run_info(run_info),
      mp_resource_package(resource_package),
      mp_flow_document(std::make_unique<Layout::SimpleFlowDocument>()),
      mp_pagination(std::make_unique<Layout::PaginationDescription>()) {
  constexpr const char* message = "This document is malformed! Can MS Word open it?";
  const WordDoc* const m_doc = package.GetMainDocument();
  FLX_CHECK_AS(OOXMLBadDocxException, (m_doc), message);
  const CT::Document* const document = m_doc->GetDocumentElement();
  FLX_CHECK_WITH_TEXT(OOXMLBadDocxException, document, "(m_doc->Document())", message);
  const CT::Body* const body = document->Child_body();
  FLX_CHECK_WITH_TEXT(OOXMLBadDocxException, body, "(m_doc->Document()->Child_body())", message);

  mp_flow_document->EnableCompatibility();
  ReadParts();
  ApplySettings();
  ApplyDocumentDefaults();

  const CT::Body& default_body = *GetDefaultPackage().GetMainDocument()->GetDocumentElement()->Child_body();
  mp_body = std::make_unique<Story>(Story::e_body, *m_doc, *body);
  mp_story = mp_body.get();
  mp_sections = std::make_unique<SectionBuilder>(*this, *mp_body, *body, *default_body.Child_sectPr());
}

Word2FlowConverter::~Word2FlowConverter() = default;

DocxFile& Word2FlowConverter::GetDefaultPackage() {
  if (!mp_default_package) mp_default_package = MakeBlankDocument();
  return *mp_default_package;
}

void Word2FlowConverter::ReadParts() {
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
  if (!mp_styles) mp_styles = styles_of(GetDefaultPackage());
  if (!mp_settings) mp_settings = settings_of(GetDefaultPackage());
  // The built-in defaults name fonts of the built-in theme.
  if (!mp_theme || !mp_styles->Child_docDefaults()) mp_theme = theme_of(GetDefaultPackage());
  const NumberingParserRoot* const numbering = m_package.GetNumbering();
  mp_numbering = numbering ? numbering->GetRootElement()->Child_numbering() : nullptr;
  m_element_getter = OOXMLElementGetter(mp_styles, mp_numbering);

  const ExtendedPropsParserRoot* const part = m_package.GetExtendedProperties();
  const CT::Properties* const properties = part ? part->GetRootElement()->Child_Properties() : nullptr;
  const CT::SimpleXSDint* const pages = properties ? properties->Child_Pages() : nullptr;
  if (pages && pages->value.Or(0) > 0)
    mp_pagination->SetExpectedNumPages(static_cast<std::uint32_t>(pages->value.value));
}

void Word2FlowConverter::ApplySettings() {
  constexpr std::int32_t default_distance = 720;
  const CT::TwipsMeasure* const tab_stop = mp_settings->Child_defaultTabStop();
  if (!tab_stop) return;
  const bool is_usable = tab_stop->val.given && tab_stop->val.value > 0;
  mp_flow_document->DefaultParagraphStyle().SetDefaultTabStop(
      Layout::TwipsToPoints(is_usable ? tab_stop->val.value : default_distance));
}

void Word2FlowConverter::ApplyDocumentDefaults() {
  mp_flow_document->DefaultParagraphStyle().TextStyle().SetFontFace("Times New Roman").SetPointSize(10);
  const CT::DocDefaults* defaults = mp_styles->Child_docDefaults();
  if (!defaults) defaults = GetDefaultPackage().GetStyles()->GetStylesElement()->Child_docDefaults();
  FlowParagraphBuilder::ApplyDocumentDefaults(*this, *defaults);
}

void Word2FlowConverter::SetDefaultPageShape() { mp_sections->SetDefaultPageShape(); }

bool Word2FlowConverter::BuildNextItem() {
  Story& body = *mp_body;
  if (mp_sections->Enter(body.GetPosition())) {
    body.m_content_width = mp_sections->GetColumnWidth();
    body.m_line_pitch = mp_sections->GetLinePitch();
    body.m_has_section_text = false;
  }
  if (!body.CurrentItem()) return false;
  BuildItem(mp_flow_document->CurrentSection());
  body.Advance();
  return true;
}

void Word2FlowConverter::BuildStory(Story& story, Layout::iContentNode& parent) {
  const NestingLevel level(*this);
  if (!level) return;
  Story* const outer = std::exchange(mp_story, &story);
  const Common::ScopeExit restore([&] { mp_story = outer; });
  for (; story.CurrentItem(); story.Advance()) BuildItem(parent);
}

void Word2FlowConverter::BuildItem(Layout::iContentNode& parent) {
  // About what a paragraph takes. Sections build their headers anew, so a small file can have many.
  constexpr std::uint64_t item_size = 1000;
  m_package.ChargeMemory(item_size);
  const ParserBranch* const item = mp_story->CurrentItem();
  if (const auto* const paragraph = As<CT::P>(item)) {
    BuildParagraph(*paragraph, parent);
  } else if (const auto* const table = As<CT::Tbl>(item)) {
    mp_story->m_frame.reset();
    try {
      FlowTableBuilder(*this, parent, *table);
    } catch (const OOXMLTableException& e) {
      Warn(e, s_table_failure);
    }
  } else if (item->GetTypeId() == TypeId::OMathPara) {
    Warn("Equations are left out");
  } else {
    Warn("Embedded documents are left out");
  }
}

void Word2FlowConverter::BuildParagraph(const CT::P& paragraph, Layout::iContentNode& parent) {
  if (HasSectionBreak(paragraph) && !HasRun(paragraph)) return;
  FlowParagraphBuilder builder(*this, paragraph);
  if (!builder.IsVisible()) return;

  Layout::iContentNode* node = &parent;
  const std::optional<FlowFrameProperties>& frame = builder.GetProperties().m_frame_props;
  std::optional<OpenFrame>& open_frame = mp_story->m_frame;
  if (!frame || frame->yAlign == Token::e_inline) {
    open_frame.reset();
  } else {
    if (!open_frame || open_frame->m_properties != *frame) {
      Layout::SimpleFloatingBox& floating_box = parent.AddFloatingBox();
      Layout::SimpleBox& content_box = floating_box.AddBox();
      ApplyFramePropertiesToFloatingBox(*frame, content_box, floating_box);
      if (frame->w.value_or(0) == 0 && HasEdges(builder.GetProperties())) {
        // Its borders would reach as far as the box could grow, which is over the page's edge.
        content_box.SetHorizontalScalability(Layout::BoxSizeFixed);
        content_box.SetWidth(mp_story->m_content_width);
      }
      open_frame = {*frame, &content_box.AddGroup()};
    }
    node = open_frame->mp_group;
  }
  try {
    builder.Build(node->AddParagraph());
  } catch (const OOXMLBadDocxException&) {
    throw;
  } catch (const OOXMLException& e) {
    Warn(e, s_paragraph_failure);
  }
}

const Layout::SimpleSectionDescription& Word2FlowConverter::GetSectionDescription() const {
  return mp_sections->GetDescription();
}
const CT::SectPr* Word2FlowConverter::GetSectionProperties() const { return mp_sections->GetProperties(); }
const CT::SectPr* Word2FlowConverter::GetNextSectionProperties() const {
  return mp_sections->GetNextProperties();
}

std::span<const std::uint8_t> Word2FlowConverter::LoadImage(std::string_view relationship_id) {
  return GetRelatedPartData(relationship_id, mp_story->GetPart(), m_package);
}

std::span<const std::uint8_t> Word2FlowConverter::GetRelatedPartData(std::string_view relationship_id,
                                                                     const ParserRoot& part,
                                                                     DocxFile& package) {
  const std::string name = package.GetRelatedPartName(part, relationship_id);
  if (name.empty()) return {};
  // Headers often name the same picture, each by an id of its own.
  auto& bytes = m_related_parts[{&package, name}];
  if (!bytes) bytes = package.ReadRelatedPart(part, relationship_id);
  return *bytes;
}

std::string_view Word2FlowConverter::GetScriptOfLanguage(std::string_view language) {
  constexpr std::pair<std::string_view, std::string_view> scripts[] = {
      {"th", "Thai"}, {"ar", "Arab"}, {"ja", "Jpan"}, {"he", "Hebr"}, {"bn", "Beng"}};
  for (const auto& [prefix, script] : scripts)
    if (language.starts_with(prefix)) return script;
  return {};
}

void Word2FlowConverter::Warn(std::string_view message) {
  if (m_warnings.emplace(message).second) m_run_info.GetSink().AddMessage(message, 0, __LINE__, __FILE__);
}

void Word2FlowConverter::Warn(const Common::Exception& failure, std::uint32_t code) {
  if (!m_warnings.insert(failure.GetMessage()).second) return;
  m_run_info.GetSink().AddMessage(failure.GetMessage(), code, static_cast<std::uint32_t>(failure.GetLine()),
                                  failure.GetSourceFile());
}

NestingLevel::NestingLevel(Word2FlowConverter& word2flow) : m_word2flow(word2flow) {
  ++m_word2flow.m_nesting_depth;
  if (!*this) m_word2flow.Warn("Content that is nested too deeply is left out");
}

}  // namespace flx::OOXML
