#pragma once
#include <memory>
#include <string_view>
#include <unordered_map>

#include "OOXML/Base/FlowProperties.h"

namespace flx::Layout {
class SimpleParagraphStyle;
class SimpleTextStyle;
}  // namespace flx::Layout

namespace flx::OOXML {
class ConversionContext;

// What elements and styles say about text and paragraphs. Each style is read once. `GetState` of the
// context gives the document's.
class DocumentStyles {
public:
  explicit DocumentStyles(ConversionContext& context);

  // Put what the element gives over the properties. A reference to a style isn't followed.
  void ApplyRunProperties(const CT::RPrOriginal& element, FlowRunProperties& into) const;
  void ApplyParagraphProperties(const CT::PPrBase& element, FlowParagraphProperties& into) const;
  // The character style that the element names comes first.
  void ApplyRunPropertiesWithStyle(const CT::RPrOriginal& element, FlowRunProperties& into);

  // Both with what the style is based on. Empty for null and for an unknown name.
  const FlowRunProperties& GetCharacterStyle(std::string_view id);
  // With the indents and other properties of the list level that the style names, or without.
  const FlowParagraphProperties& GetParagraphStyle(const CT::Style* style, bool with_list_level);

  // What lies below all styles.
  const FlowParagraphProperties& GetDefaults() const { return m_defaults; }
  // Also gives them to the flow document's default style.
  void SetDefaults(const CT::DocDefaults& defaults);

private:
  std::string_view ResolveThemeFont(Token theme_font, std::string_view language) const;
  FlowParagraphProperties ReadParagraphStyle(const CT::Style* style, bool with_list_level) const;

  ConversionContext& m_context;
  FlowParagraphProperties m_defaults;
  std::unordered_map<const CT::Style*, FlowRunProperties> m_character_styles;
  std::unordered_map<const CT::Style*, FlowParagraphProperties> m_paragraph_styles[2];
};

// Give the properties to the layout's style. What they don't give stays as it is.
void ApplyRecordToTextStyle(const FlowRunProperties& properties, Layout::SimpleTextStyle& style);
// With its text, but without its frame and its list.
void ApplyParagraphPropertiesToStyle(const FlowParagraphProperties& properties,
                                     Layout::SimpleParagraphStyle& style);

}  // namespace flx::OOXML
