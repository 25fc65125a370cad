#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Layout/Model/DocumentSection.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Style/SimpleStyleManager.h"

namespace flx {
class SlabAllocator;
namespace FT {
class FreeTypeLibrary;
}
namespace FontSupport {
class iFontProvider;
}
}  // namespace flx

namespace flx::Layout {
class ChunkedFileContainer;
class RunInfo;
class SimplePagination;
class SimpleTable;
class iContentHandler;

// A document without pages: sections of paragraphs, tables and pictures. It is built once, and can then be
// laid out into the pages of any description. It owns all its elements and styles. For one thread at a time.
class SimpleFlowDocument {
public:
  using FontData = std::shared_ptr<const std::vector<std::uint8_t>>;

  // With one section.
  SimpleFlowDocument();
  SimpleFlowDocument(const SimpleFlowDocument&) = delete;
  SimpleFlowDocument& operator=(const SimpleFlowDocument&) = delete;
  ~SimpleFlowDocument();

  DocumentSection& AddSection();
  // The last one.
  DocumentSection& CurrentSection() { return *mp_current_section; }
  // At the end of the current section.
  SimpleParagraph& AddParagraph();
  SimpleTable& AddTable();
  // The sections.
  const SimpleGroup& GetBody() const { return m_body; }

  SimpleStyleManager& GetStyleManager() { return m_style_manager; }
  const SimpleStyleManager& GetStyleManager() const { return m_style_manager; }
  // What new paragraphs start from. Courier at 11 points, unless it is changed.
  SimpleParagraphStyle& DefaultParagraphStyle() { return m_style_manager.GetDefaultParagraphStyle(); }
  const SimpleParagraphStyle& DefaultParagraphStyle() const {
    return m_style_manager.GetDefaultParagraphStyle();
  }

  // A font file for a styled name, such as "Arial Bold". The last one for a name counts.
  void AddEmbeddedFont(std::string_view name, FontData font);
  // Null when there is none.
  FontData FindEmbeddedFont(std::string_view name) const;
  // Containers of more fonts. They outlive the document.
  void SetFontContainer(ChunkedFileContainer* container) { mp_font_container = container; }
  void SetFontResourceData(std::span<const std::uint8_t> bytes) { m_font_resource_data = bytes; }
  std::span<const std::uint8_t> GetFontResourceData() const { return m_font_resource_data; }
  // Null without a font container.
  std::unique_ptr<FontSupport::iFontProvider> CreateFontContainerProvider(FT::FreeTypeLibrary& library) const;

  // Whether text is shaped and decorated as older versions did.
  void EnableCompatibility() { m_is_compatible = true; }
  void DisableCompatibility() { m_is_compatible = false; }
  bool IsCompatible() const { return m_is_compatible; }

  // Lays the document out, page by page. Returns false when the run was cancelled.
  bool Paginate(const PaginationDescription& description, iContentHandler& handler, RunInfo& run_info) const;
  // The same with pages of one kind.
  bool Paginate(const SimpleSectionDescription& description, iContentHandler& handler,
                RunInfo& run_info) const;
  // For callers that want to see each page. All arguments and the document outlive the result.
  std::unique_ptr<SimplePagination> CreatePagination(const PaginationDescription& description,
                                                     iContentHandler& handler, RunInfo& run_info) const;
  // Throws a BadDocumentException that lists all problems.
  void Validate() const;

  void Serialize(KeyValueSerializerBase& serializer) const;

  // For the document's elements. What is allocated here lasts as long as the document, and isn't destructed.
  void* Allocate(std::size_t size);
  // Copies the text, with a zero byte behind it.
  std::string_view StoreText(std::string_view text);
  std::uint32_t NextId() { return m_next_id++; }

private:
  std::unique_ptr<SlabAllocator> mp_allocator;
  SimpleStyleManager m_style_manager;
  std::uint32_t m_next_id = 0;
  SimpleGroup m_body;
  DocumentSection* mp_current_section;
  std::map<std::string, FontData, std::less<>> m_embedded_fonts;
  std::vector<FontData> m_replaced_fonts;
  ChunkedFileContainer* mp_font_container = nullptr;
  std::span<const std::uint8_t> m_font_resource_data;
  bool m_is_compatible = false;
};

}  // namespace flx::Layout
