#pragma once
#include <memory>
#include <string_view>

#include "Layout/Base/Units.h"
#include "Layout/Model/ContentElement.h"

namespace flx {
enum class TextEncoding : std::int32_t;
namespace Filters {
class Filter;
}
}  // namespace flx

namespace flx::Layout {

// What the runs of a paragraph have in common: a style of their own.
class iTextRun : public iContentElement {
public:
  const SimpleTextStyle* GetTextStyle() const override { return &m_style; }
  SimpleTextStyle& TextStyle() { return m_style; }
  // Fails: the text is laid out by its paragraph.
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const final;

protected:
  // The style belongs to the document.
  iTextRun(iContentNode& parent, SimpleTextStyle& style) : iContentElement(parent), m_style(style) {}

private:
  SimpleTextStyle& m_style;
};

// A piece of UTF-8 text in one style.
class SimpleTextRun : public iTextRun {
public:
  static constexpr ElementType s_type = eTextRun;

  SimpleTextRun(iContentNode& parent, SimpleTextStyle& style, std::string_view text);

  // A zero byte follows.
  std::string_view Text() const { return m_text; }
  void SetText(std::string_view text);

  bool Validate(std::vector<std::string>& problems) const override;
  ElementType GetType() const override { return s_type; }
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  // In the document's memory.
  std::string_view m_text;
};

// Text that is read from its file only during layout, piece by piece.
class StreamSimpleTextRun final : public iTextRun {
public:
  static constexpr ElementType s_type = eStreamTextRun;

  // Takes only files on a disk. The size of the pieces is at least 1024 bytes, and a multiple of 4.
  StreamSimpleTextRun(iContentNode& parent, SimpleTextStyle& style, std::unique_ptr<Filters::Filter> file,
                      TextEncoding encoding, std::uint32_t chunk_size);
  ~StreamSimpleTextRun() override;

  Filters::Filter& GetFilter() const { return *m_file_filter; }
  TextEncoding GetEncoding() const { return m_encoding; }
  std::uint32_t GetChunkSize() const { return m_chunk_size; }

  ElementType GetType() const override { return s_type; }
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  std::unique_ptr<Filters::Filter> m_file_filter;
  TextEncoding m_encoding;
  std::uint32_t m_chunk_size;
};

// A page number, or the number of all pages.
class SimpleDynamicTextRun final : public iTextRun {
public:
  static constexpr ElementType s_type = eDynamicTextRun;

  SimpleDynamicTextRun(iContentNode& parent, SimpleTextStyle& style, DynamicContentType content_type)
      : iTextRun(parent, style), m_content_type(content_type) {}

  DynamicContentType GetContentType() const { return m_content_type; }
  void SetContentType(DynamicContentType type) { m_content_type = type; }
  // Decimal unless set.
  NumberFormat GetNumberFormating() const { return m_number_format; }
  void SetNumberFormating(NumberFormat format) { m_number_format = format; }

  ElementType GetType() const override { return s_type; }
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  DynamicContentType m_content_type;
  NumberFormat m_number_format = NumberFormat::eNumberFormatInvalid;
};

}  // namespace flx::Layout
