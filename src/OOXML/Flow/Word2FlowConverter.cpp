#include "OOXML/Flow/Word2FlowConverter.h"

#include "Common/Exception.h"
#include "FontSupport/EastAsianLanguage.h"
#include "Layout/Model/DocumentSection.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleParagraph.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentStyles.h"
#include "OOXML/Base/OOXMLDeterminant.h"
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

bool IsWhite(const Value::Color& color) {
  constexpr Layout::ARGB white = 0xFFFFFFFF;
  const std::uint32_t given = OOXMLDeterminant::DetermineColor(color).value_or(s_auto_color);
  return OOXMLDeterminant::ToARGB(given, white) == white;
}

}  // namespace

Word2FlowConverter::Word2FlowConverter(DocxFile& package, Layout::RunInfo& run_info,
                                       DocxFile* resource_package)
    : mp_pagination(std::make_unique<Layout::PaginationDescription>()) {
  constexpr const char* message = "This document is malformed! Can MS Word open it?";
  const WordDoc* const m_doc = package.GetMainDocument();
  FLX_CHECK_AS(OOXMLBadDocxException, (m_doc), message);
  const CT::Document* const document = m_doc->GetDocumentElement();
  FLX_CHECK_WITH_TEXT(OOXMLBadDocxException, document, "(m_doc->Document())", message);
  const CT::Body* const body = document->Child_body();
  FLX_CHECK_WITH_TEXT(OOXMLBadDocxException, body, "(m_doc->Document()->Child_body())", message);

  mp_context = std::make_unique<ConversionContext>(
      package, run_info, resource_package, [this](Layout::iContentNode& parent) { BuildItem(parent); });
  ReadPageCount(package);
  const CT::Background* const background = document->Child_background();
  if (background && !IsWhite(background->color) &&
      IsOn(mp_context->GetSettings().Child_displayBackgroundShape()))
    mp_context->Warn("The background of pages is left out");
  GetFlowDocument().EnableCompatibility();
  ApplySettings();
  ApplyDocumentDefaults();

  const WordDoc& default_document = *mp_context->GetDefaultPackage().GetMainDocument();
  const CT::SectPr& default_section = *default_document.GetDocumentElement()->Child_body()->Child_sectPr();
  mp_body = std::make_unique<Story>(Story::e_body, *m_doc, *body);
  mp_context->SetStory(*mp_body);
  mp_sections =
      std::make_unique<SectionBuilder>(*mp_context, *mp_pagination, *mp_body, *body, default_section);
}

Word2FlowConverter::~Word2FlowConverter() = default;

Layout::SimpleFlowDocument& Word2FlowConverter::GetFlowDocument() { return mp_context->GetFlowDocument(); }

void Word2FlowConverter::ReadPageCount(DocxFile& package) {
  const ExtendedPropsParserRoot* const part = package.GetExtendedProperties();
  const CT::Properties* const properties = part ? part->GetRootElement()->Child_Properties() : nullptr;
  const CT::SimpleXSDint* const pages = properties ? properties->Child_Pages() : nullptr;
  if (pages && pages->value.Or(0) > 0)
    mp_pagination->SetExpectedNumPages(static_cast<std::uint32_t>(pages->value.value));
}

void Word2FlowConverter::ApplySettings() {
  constexpr std::int32_t default_distance = 720;
  const CT::TwipsMeasure* const tab_stop = mp_context->GetSettings().Child_defaultTabStop();
  if (!tab_stop) return;
  const bool is_usable = tab_stop->val.given && tab_stop->val.value > 0;
  GetFlowDocument().DefaultParagraphStyle().SetDefaultTabStop(
      Layout::TwipsToPoints(is_usable ? tab_stop->val.value : default_distance));
}

void Word2FlowConverter::ApplyDocumentDefaults() {
  GetFlowDocument().DefaultParagraphStyle().TextStyle().SetFontFace("Times New Roman").SetPointSize(10);
  if (const CT::Language* const language = mp_context->GetSettings().Child_themeFontLang())
    GetFlowDocument().DefaultParagraphStyle().TextStyle().SetEastAsianLanguage(
        FontSupport::FindEastAsianLanguage(language->eastAsia));
  const CT::DocDefaults* defaults = mp_context->GetStyles().Child_docDefaults();
  if (!defaults)
    defaults = mp_context->GetDefaultPackage().GetStyles()->GetStylesElement()->Child_docDefaults();
  mp_context->GetState<DocumentStyles>().SetDefaults(*defaults);
}

void Word2FlowConverter::SetDefaultPageShape() { mp_sections->SetDefaultPageShape(); }

bool Word2FlowConverter::BuildNextItem() {
  Story& body = *mp_body;
  if (mp_sections->Enter(body.GetPosition())) {
    body.m_content_width = mp_sections->GetColumnWidth();
    body.m_line_pitch = mp_sections->GetLinePitch();
  }
  if (!body.CurrentItem()) return false;
  BuildItem(GetFlowDocument().CurrentSection());
  body.Advance();
  return true;
}

void Word2FlowConverter::BuildItem(Layout::iContentNode& parent) {
  // About what a paragraph takes. Sections build their headers anew, so a small file can have many.
  constexpr std::uint64_t item_size = 1000;
  mp_context->GetPackage().ChargeMemory(item_size);
  const ParserBranch* const item = mp_context->GetStory().CurrentItem();
  if (const auto* const paragraph = As<CT::P>(item)) {
    BuildParagraph(*paragraph, parent);
  } else if (const auto* const table = As<CT::Tbl>(item)) {
    mp_context->GetStory().m_frame.reset();
    try {
      FlowTableBuilder(*mp_context, parent, *table);
    } catch (const OOXMLTableException& e) {
      mp_context->Warn(e, s_table_failure);
    }
  } else if (item->GetTypeId() == TypeId::OMathPara) {
    mp_context->Warn("Equations are left out");
  } else if (item->GetTypeId() == TypeId::AlternateContent) {
    mp_context->Warn("Parts that only newer programs can read are left out");
  } else {
    mp_context->Warn("Embedded documents are left out");
  }
}

void Word2FlowConverter::BuildParagraph(const CT::P& paragraph, Layout::iContentNode& parent) {
  if (HasSectionBreak(paragraph) && !HasRun(paragraph)) return;
  FlowParagraphBuilder builder(*mp_context, paragraph);
  if (!builder.IsVisible()) return;

  Layout::iContentNode* node = &parent;
  const std::optional<FlowFrameProperties>& frame = builder.GetProperties().m_frame_props;
  std::optional<OpenFrame>& open_frame = mp_context->GetStory().m_frame;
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
        content_box.SetWidth(mp_context->GetStory().m_content_width);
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
    mp_context->Warn(e, s_paragraph_failure);
  }
}

}  // namespace flx::OOXML
