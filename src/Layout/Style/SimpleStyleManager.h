#pragma once
#include <deque>

#include "Layout/Style/SimpleParagraphStyle.h"

namespace flx::Layout {

// Owns the styles of a flow document, which stay where they are. No style follows another: one that is based
// on another starts as its copy.
class SimpleStyleManager {
public:
  SimpleStyleManager();
  SimpleStyleManager(const SimpleStyleManager&) = delete;
  SimpleStyleManager& operator=(const SimpleStyleManager&) = delete;

  SimpleTextStyle& CreateTextStyle(const SimpleTextStyle& base = {}) {
    return m_text_styles.emplace_back(base);
  }
  SimpleParagraphStyle& CreateParagraphStyle(const SimpleParagraphStyle& base = {}) {
    return m_paragraph_styles.emplace_back(base);
  }

  // What new paragraphs start from. Its text style gives whatever font another one doesn't name.
  const SimpleParagraphStyle& GetDefaultParagraphStyle() const { return m_default_style; }
  SimpleParagraphStyle& GetDefaultParagraphStyle() { return m_default_style; }

private:
  std::deque<SimpleTextStyle> m_text_styles;
  std::deque<SimpleParagraphStyle> m_paragraph_styles;
  SimpleParagraphStyle m_default_style;
};

}  // namespace flx::Layout
