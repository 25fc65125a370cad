#pragma once
#include "Layout/Model/ContentNode.h"
#include "Layout/Model/SimpleTextRun.h"
#include "Layout/Style/SimpleParagraphStyle.h"

namespace flx::Layout {

// A paragraph: runs of text, pictures and whatever else stands in its lines.
class SimpleParagraph final : public iContentNode {
public:
  static constexpr ElementType s_type = eParagraph;

  // The style belongs to the document.
  SimpleParagraph(iContentNode& parent, SimpleParagraphStyle& style)
      : iContentNode(&parent), m_style(style) {}

  const SimpleParagraphStyle& GetParagraphStyle() const override { return m_style; }
  SimpleParagraphStyle& ParagraphStyle() { return m_style; }
  const SimpleBoxBorder* GetBorders() const override { return &m_style.GetBorders(); }
  SimpleBoxBorder& GetOrCreateBorders() override { return m_style.MutableBorders(); }

  // Each new run has a style of its own, which starts as the paragraph's.
  SimpleTextRun& AddTextRun(std::string_view text);
  SimpleDynamicTextRun& AddDynamicTextRun(DynamicContentType content_type);
  StreamSimpleTextRun& AddStreamTextRun(std::unique_ptr<Filters::Filter> file, TextEncoding encoding,
                                        std::uint32_t chunk_size);

  bool Validate(std::vector<std::string>& problems) const override;
  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  SimpleTextStyle& NewTextStyle() const;
  bool ContainsTab() const;

  SimpleParagraphStyle& m_style;
};

}  // namespace flx::Layout
