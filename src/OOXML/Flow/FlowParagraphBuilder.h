#pragma once
#include <optional>

#include "OOXML/Base/FlowProperties.h"

namespace flx::Layout {
class SimpleParagraph;
class SimpleParagraphStyle;
}  // namespace flx::Layout

namespace flx::OOXML {
class ConversionContext;
class FlowRunBuilder;

// Builds one paragraph of the current story.
class FlowParagraphBuilder {
public:
  FlowParagraphBuilder(ConversionContext& context, const CT::P& paragraph);

  // All layers together.
  const FlowParagraphProperties& GetProperties() const { return m_properties; }
  // False when there is nothing to build: neither content that shows, nor a paragraph mark that does.
  bool IsVisible() const;
  // Gives the paragraph its style and content.
  void Build(Layout::SimpleParagraph& into);

private:
  // What the paragraph's layers say, or else the document's defaults.
  bool IsSet(std::optional<bool> FlowParagraphProperties::*flag, bool otherwise = false) const;
  bool HasSameStyle(const ParserBranch* neighbour) const;
  bool HasSameBorders(const ParserBranch* neighbour) const;
  bool IsInSameList(const ParserBranch& neighbour) const;
  // The space between the paragraphs of a web page, where the document leaves it to that.
  void ApplyAutoSpacing(Layout::SimpleParagraphStyle& style) const;
  void JoinNeighbours(Layout::SimpleParagraphStyle& style) const;
  void BuildLabel(const FlowListLevelProperties& level, Layout::SimpleParagraphStyle& style,
                  FlowRunBuilder& runs) const;

  ConversionContext& m_context;
  const CT::P& m_paragraph;
  FlowParagraphProperties m_properties;
};

}  // namespace flx::OOXML
