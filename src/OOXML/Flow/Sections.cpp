/*
 * Divides the body into sections and sets up each one when its content is reached. The constructor
 * finds where the sections end; Enter takes the position of an item and, when that lies in a new
 * section, has BuildSection set its page, borders, headers, footers and columns. The page
 * description comes first there, because headers and columns take their width from it. References
 * to headers and footers are kept from one section to the next, so a section without its own
 * repeats the earlier ones.
 */
#include "OOXML/Flow/Sections.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/ScopeExit.h"
#include "Layout/Model/DocumentSection.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentLists.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

constexpr std::uint32_t s_most_columns = 64;

// The properties of a section hang on its last paragraph. Other items, such as tables, give null.
const CT::SectPr* SectionBreakOf(const ParserBranch& item) {
  const auto* const paragraph = As<CT::P>(&item);
  const CT::PPr* const properties = paragraph ? paragraph->Child_pPr() : nullptr;
  return properties ? properties->Child_sectPr() : nullptr;
}

// The alternative stands in for a missing value, not for a given zero.
double PointsOf(const Value::Measure<std::int32_t>& twips, double otherwise) {
  return twips.given ? Layout::TwipsToPoints(twips.value) : otherwise;
}

// Leaves room for some text between them.
void ReduceMargins(double length, double& begin, double& end) {
  constexpr double least_room = 36;
  // On a length of 100, margins of 60 and 20 exceed the 64 available, so the factor 0.8 makes them
  // 48 and 16. A page shorter than the least room loses its margins altogether. The division can't
  // be by zero, as the sum is above the available length here.
  const double available = std::max(length - least_room, 0.0);
  if (begin + end <= available) return;
  const double factor = available / (begin + end);
  begin *= factor;
  end *= factor;
}

// The default kind stands for the odd pages. BuildHeadersAndFooters gives it to the even ones too
// if the document doesn't tell them apart.
Layout::PageRole RoleOf(Token type) {
  switch (type) {
    case Token::e_first:
      return Layout::eFirstPage;
    case Token::e_even:
      return Layout::eEvenPages;
    default:
      return Layout::eOddPages;
  }
}

Layout::PageBreakType DetermineSectionBreakType(const CT::SectType* type) {
  // A section without a type begins on a new page.
  switch (type ? type->val : Token::e_nextPage) {
    case Token::e_oddPage:
      return Layout::eBreakOddPage;
    case Token::e_evenPage:
      return Layout::eBreakEvenPage;
    // No break begins a new column.
    case Token::e_nextColumn:
    case Token::e_continuous:
      return Layout::eBreakContinuous;
    default:
      return Layout::eBreakNewPage;
  }
}

void BuildPageBorder(Layout::DocumentSection& section, Layout::Direction side, const CT::PageBorder* border,
                     bool is_from_page_edge) {
  if (!border || border->val == Token::e_none || border->val == Token::e_nil) return;
  // The thickness is in eighths of a point, the space in whole points. The offset leads to the
  // middle of the line, hence half the thickness: a size of 8 and a space of 24 give 1 and 24.5.
  // Measured from the page's edge it is negative, as the line then lies inside its area and not
  // around it.
  const double thickness = border->sz.value / 8.0;
  const double offset = thickness / 2 + border->space.value;
  Layout::SimpleBorder line;
  line.SetThickness(Layout::ToLayoutUnits(thickness));
  line.SetOffset(Layout::ToLayoutUnits(is_from_page_edge ? -offset : offset));
  line.SetColor(Layout::s_black | (border->color.given ? border->color.value : 0));
  section.SetBorder(side, line);
}

void BuildPageBorders(Layout::DocumentSection& section, const CT::PageBorders* borders) {
  if (!borders) return;
  const bool is_from_page_edge = borders->offsetFrom == Token::e_page;
  section.SetBorderedArea(is_from_page_edge ? Layout::PageArea::Page : Layout::PageArea::Content);
  BuildPageBorder(section, Layout::eUpDir, borders->Child_top(), is_from_page_edge);
  BuildPageBorder(section, Layout::eLeftDir, borders->Child_left(), is_from_page_edge);
  BuildPageBorder(section, Layout::eDownDir, borders->Child_bottom(), is_from_page_edge);
  BuildPageBorder(section, Layout::eRightDir, borders->Child_right(), is_from_page_edge);
}

void SetPage(Layout::SimpleSectionDescription& description, const PageShape& shape, double top,
             double bottom) {
  description.SetPageSize(shape.width, shape.height);
  description.SetMargins(shape.left, top, shape.right, bottom);
}

}  // namespace

SectionBuilder::SectionBuilder(ConversionContext& context, Layout::PaginationDescription& pagination,
                               const Story& body, const CT::Body& element,
                               const CT::SectPr& default_properties)
    : m_context(context),
      m_pagination(pagination),
      m_default_properties(default_properties),
      mp_last_properties(element.Child_sectPr()),
      m_has_even_pages(IsOn(context.GetSettings().Child_evenAndOddHeaders())) {
  // ReadPageShape falls back on these properties without a test for null.
  if (!mp_last_properties) mp_last_properties = &default_properties;
  const std::vector<const ParserBranch*>& items = body.GetItems();
  // The paragraph with the break still belongs to the section that it ends, so a break in item 4
  // gives an end of 5.
  for (std::size_t i = 0; i < items.size(); ++i)
    if (const CT::SectPr* const properties = SectionBreakOf(*items[i]))
      m_sections.push_back({properties, i + 1});
  // An empty last section would only add an empty page.
  if (m_sections.empty() || m_sections.back().end < items.size())
    m_sections.push_back({mp_last_properties, items.size()});
}

// Tells whether a new section began. Positions have to come in order: the search starts at the
// current section and doesn't go back, and a section that is jumped over isn't built, nor are its
// headers registered.
bool SectionBuilder::Enter(std::size_t position) {
  std::size_t index = m_current == s_none ? 0 : m_current;
  while (index + 1 < m_sections.size() && position >= m_sections[index].end) ++index;
  // With ends at 5 and 9, position 4 stays in the first section and position 5 begins the second.
  // Positions beyond the last end stay in the last section.
  if (index == m_current) return false;

  Layout::SimpleFlowDocument& document = m_context.GetFlowDocument();
  // The document has a section from the start. The first call fills that one, as adding another
  // would leave it empty.
  Layout::DocumentSection& section = m_current == s_none ? document.CurrentSection() : document.AddSection();
  m_current = index;
  BuildSection(section, *m_sections[index].mp_properties);
  return true;
}

void SectionBuilder::BuildSection(Layout::DocumentSection& section, const CT::SectPr& properties) {
  const PageShape shape = ReadPageShape(properties);
  const CT::PageNumber* const numbering = properties.Child_pgNumType();
  const bool has_number = numbering && numbering->start.given && numbering->start.value >= 0;
  // Serves the section itself as well as its headers and footers, of which some may not exist.
  const auto describe = [&](const Layout::DocumentSection* part, double top, double bottom) {
    if (!part) return;
    Layout::SimpleSectionDescription& description = m_pagination.CreateSectionDescription(part);
    SetPage(description, shape, top, bottom);
    description.SetMirroredMargins(IsOn(m_context.GetSettings().Child_mirrorMargins()));
    if (has_number) description.SetFirstPageNumber(static_cast<std::uint32_t>(numbering->start.value));
  };

  describe(&section, shape.top, shape.bottom);
  // Must precede headers and columns, which read the content width from here, as page number
  // fields in a header read the number format.
  m_context.Section() = {&m_pagination.GetSectionDescription(&section), &properties};
  section.SetPageBreakType(DetermineSectionBreakType(properties.Child_type()));
  if (const CT::VerticalJc* const align = properties.Child_vAlign()) {
    const Layout::ContentAlignment alignment = OOXMLDeterminant::DetermineAlignmentType(align->val);
    if (alignment != Layout::eContentAlignmentInvalid) section.SetVerticalAlignment(alignment);
    if (align->val == Token::e_both) m_context.Warn("Text isn't spread over the height of its page");
  }
  OOXMLDeterminant::WarnOfVerticalText(properties.Child_textDirection(), m_context);
  if (properties.Child_lnNumType()) m_context.Warn("Line numbers are left out");
  BuildPageBorders(section, properties.Child_pgBorders());

  RegisterHeadersAndFooters(properties);
  BuildHeadersAndFooters(section, IsOn(properties.Child_titlePg()));
  // The headers and footers exist only after the call above. A header takes its own distance from
  // the page's edge as its top margin, a footer as its bottom one; the other margins are those of
  // the page.
  for (const Layout::PageRole role : {Layout::eFirstPage, Layout::eEvenPages, Layout::eOddPages}) {
    describe(section.GetHeader(role), shape.header, shape.bottom);
    describe(section.GetFooter(role), shape.top, shape.footer);
  }
  BuildColumns(section, properties.Child_cols());
}

// Replaces just the roles that this section names. The others, and those whose part isn't found,
// keep what an earlier section gave them.
void SectionBuilder::RegisterHeadersAndFooters(const CT::SectPr& properties) {
  for (const ParserBranch* const child : properties.Children()) {
    const auto* const reference = As<CT::HdrFtrRef>(child);
    if (!reference || reference->id.empty() || reference->type == Token::e_unset) continue;
    const bool is_header = child->GetElementId() == ElementId::e_headerReference;
    const ParserRoot* const part = m_context.GetPackage().DocumentHdrFtrPart(
        reference->id, is_header ? KnownFileTypes::kHeader : KnownFileTypes::kFooter);
    if (part) (is_header ? m_headers : m_footers)[RoleOf(reference->type)] = part;
  }
}

void SectionBuilder::BuildHeadersAndFooters(Layout::DocumentSection& section, bool has_title_page) {
  using Layout::DocumentSection;
  // Headers and footers differ in their parts and in the function that makes them, so one loop
  // serves both.
  const struct {
    const PartsByRole& parts;
    DocumentSection& (DocumentSection::*create)(std::uint32_t role);
  } kinds[] = {{m_headers, &DocumentSection::GetOrCreateHeader},
               {m_footers, &DocumentSection::GetOrCreateFooter}};

  for (const auto& kind : kinds) {
    const auto build = [&](Layout::PageRole role, const ParserRoot* part) {
      if (part) BuildHeaderFooterContent(*part, (section.*kind.create)(role));
    };
    // Without a header of its own, a title page has an empty one.
    if (has_title_page) (section.*kind.create)(Layout::eFirstPage);
    if (has_title_page) build(Layout::eFirstPage, kind.parts[Layout::eFirstPage]);
    // If even pages aren't set apart, they repeat the odd ones, even where a part for even pages
    // is registered.
    build(Layout::eEvenPages, kind.parts[m_has_even_pages ? Layout::eEvenPages : Layout::eOddPages]);
    build(Layout::eOddPages, kind.parts[Layout::eOddPages]);
  }
}

void SectionBuilder::BuildHeaderFooterContent(const ParserRoot& root, Layout::DocumentSection& container) {
  const CT::tSchemaRoot& root_element = *root.GetRootElement();
  const CT::HdrFtr* const element =
      root_element.Child_hdr() ? root_element.Child_hdr() : root_element.Child_ftr();
  if (!element) return;
  // List items in a header would otherwise move the numbers of the body on, once for each time
  // that the header is built. The counters come back even if building throws.
  ListCounters& counters = m_context.GetState<DocumentLists>().Counters();
  ListCounters saved_counters = counters;
  const Common::ScopeExit restore([&] { counters = std::move(saved_counters); });
  Story story(Story::e_header_footer, root, *element);
  // Set before the story is built, as alignment tabs in it take their place from this width.
  story.m_content_width = m_context.Section().mp_description->GetContentWidth();
  m_context.BuildStory(story, container);
}

PageShape SectionBuilder::ReadPageShape(const CT::SectPr& properties) const {
  // Size and margins are each taken as a whole from the first that has them: this section, the
  // last one of the body, then the defaults. A single value missing inside them comes from the
  // defaults alone, which therefore must hold both elements.
  const auto* size = properties.Child_pgSz();
  if (!size) size = mp_last_properties->Child_pgSz();
  const auto* margins = properties.Child_pgMar();
  if (!margins) margins = mp_last_properties->Child_pgMar();
  const CT::PageSz& default_size = *m_default_properties.Child_pgSz();
  const CT::PageMar& default_margins = *m_default_properties.Child_pgMar();
  if (!size) size = &default_size;
  if (!margins) margins = &default_margins;

  const auto length = [](const auto& given, const auto& otherwise) {
    // A page without extent can't hold anything, so zero and negative lengths give way to the
    // default, while a margin may be zero.
    const bool is_positive = given.given && given.value > 0;
    return PointsOf(is_positive ? given : otherwise, 0);
  };
  // A negative one says that the text stays there whatever the header's height.
  const auto margin = [](const auto& given, const auto& otherwise) {
    // A margin of -1440 twips gives 72 points.
    return std::abs(PointsOf(given.given ? given : otherwise, 0));
  };
  PageShape shape = {length(size->w, default_size.w),
                     length(size->h, default_size.h),
                     margin(margins->left, default_margins.left),
                     margin(margins->top, default_margins.top),
                     margin(margins->right, default_margins.right),
                     margin(margins->bottom, default_margins.bottom),
                     margin(margins->header, default_margins.header),
                     margin(margins->footer, default_margins.footer)};
  // What the binding hides.
  const bool is_at_top = IsOn(m_context.GetSettings().Child_gutterAtTop());
  const bool is_at_right = IsOn(properties.Child_rtlGutter());
  (is_at_top     ? shape.top
   : is_at_right ? shape.right
                 : shape.left) += std::max(PointsOf(margins->gutter, 0), 0.);
  // Comes after the gutter, so that it is part of what has to fit.
  ReduceMargins(shape.width, shape.left, shape.right);
  ReduceMargins(shape.height, shape.top, shape.bottom);
  return shape;
}

void SectionBuilder::BuildColumns(Layout::DocumentSection& section, const CT::Columns* columns) {
  constexpr double default_space = 36;
  const double width = m_context.Section().mp_description->GetContentWidth();
  // Stands for a section with a single column, and is replaced below once there are more.
  m_column_width = width;
  if (!columns) return;
  const bool has_separator = columns->sep.value;

  std::vector<const CT::Column*> own_widths;
  // Widths of their own count only if equal ones are switched off explicitly. With fewer than two
  // of them, the number of columns decides further down.
  if (columns->equalWidth.given && !columns->equalWidth.value) {
    for (const ParserBranch* const child : columns->Children())
      if (own_widths.size() < s_most_columns) own_widths.push_back(As<CT::Column>(child));
  }
  if (has_separator && (own_widths.size() > 1 || columns->num.Or(1) > 1))
    m_context.Warn("Lines between columns are left out");
  if (own_widths.size() > 1) {
    for (const CT::Column* const column : own_widths) {
      const bool is_last = column == own_widths.back();
      section.AddColumn(PointsOf(column->w, 0), has_separator && !is_last,
                        is_last ? 0 : PointsOf(column->space, 0));
    }
    // The first column stands for all of them here, held to the width of the content.
    m_column_width = std::min(width, PointsOf(own_widths.front()->w, width));
    return;
  }

  // A missing number means one column, and numbers outside 1 to 64 are brought to the nearer end.
  const auto count = static_cast<std::uint32_t>(
      std::clamp<std::int32_t>(columns->num.Or(1), 1, static_cast<std::int32_t>(s_most_columns)));
  if (count == 1) return;
  const double space = PointsOf(columns->space, default_space);
  for (std::uint32_t i = 1; i <= count; ++i)
    section.AddRelativeColumn(100.0 / count, has_separator && i < count, i < count ? space : 0);
  // Three columns in a width of 468 with the default space of 36 are (468 - 72) / 3 = 132 wide.
  // Spaces that exceed the width give 0, not a negative width.
  m_column_width = std::max((width - space * (count - 1)) / count, 0.0);
}

// Answers for the section entered last, with 0 for no line grid; the element alone isn't enough,
// as its type must be one with lines. A pitch of 360 twips gives 18 points.
double SectionBuilder::GetLinePitch() const {
  const CT::SectPr* const properties = m_context.Section().mp_properties;
  const CT::DocGrid* const grid = properties ? properties->Child_docGrid() : nullptr;
  const bool has_lines = grid && (grid->type == Token::e_lines || grid->type == Token::e_linesAndChars ||
                                  grid->type == Token::e_snapToChars);
  return has_lines ? std::max(Layout::TwipsToPoints(grid->linePitch.Or(0)), 0.0) : 0;
}

// Takes the shape of the body's last section, so it doesn't depend on a section having been
// entered.
void SectionBuilder::SetDefaultPageShape() {
  const PageShape shape = ReadPageShape(*mp_last_properties);
  SetPage(m_pagination.GetDefaultSectionDescription(), shape, shape.top, shape.bottom);
}

}  // namespace flx::OOXML
