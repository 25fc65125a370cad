#include "Layout/Model/SimpleFlowDocument.h"

#include <cstring>

#include "Common/Memory/SlabAllocator.h"
#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Engine/SimplePagination.h"
#include "Layout/Fonts/PackedFontLibrary.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"

namespace flx::Layout {

SimpleFlowDocument::SimpleFlowDocument()
    : mp_allocator(std::make_unique<SlabAllocator>(4096)), m_body(*this), mp_current_section(&AddSection()) {
  DefaultParagraphStyle().TextStyle().SetFontFace("courier");
}

SimpleFlowDocument::~SimpleFlowDocument() = default;

DocumentSection& SimpleFlowDocument::AddSection() {
  mp_current_section = &m_body.AddNew<DocumentSection>();
  return *mp_current_section;
}

SimpleParagraph& SimpleFlowDocument::AddParagraph() { return CurrentSection().AddParagraph(); }
SimpleTable& SimpleFlowDocument::AddTable() { return CurrentSection().AddTable(); }

void SimpleFlowDocument::AddEmbeddedFont(std::string_view name, FontData font) {
  FontData& stored = m_embedded_fonts[std::string(name)];
  // Faces may still read from it.
  if (stored) m_replaced_fonts.push_back(std::move(stored));
  stored = std::move(font);
}

SimpleFlowDocument::FontData SimpleFlowDocument::FindEmbeddedFont(std::string_view name) const {
  const auto found = m_embedded_fonts.find(name);
  return found == m_embedded_fonts.end() ? nullptr : found->second;
}

std::unique_ptr<FontSupport::iFontProvider> SimpleFlowDocument::CreateFontContainerProvider(
    FT::FreeTypeLibrary& library) const {
  if (!mp_font_container) return nullptr;
  return std::make_unique<PackedFontLibrary>(*mp_font_container, library);
}

std::unique_ptr<SimplePagination> SimpleFlowDocument::CreatePagination(
    const PaginationDescription& description, iContentHandler& handler, RunInfo& run_info) const {
  Validate();
  return std::make_unique<SimplePagination>(*this, description, handler, run_info);
}

bool SimpleFlowDocument::Paginate(const PaginationDescription& description, iContentHandler& handler,
                                  RunInfo& run_info) const {
  const auto pagination = CreatePagination(description, handler, run_info);
  while (pagination->PaginateNextPage()) {
  }
  return pagination->IsFinished();
}

bool SimpleFlowDocument::Paginate(const SimpleSectionDescription& description, iContentHandler& handler,
                                  RunInfo& run_info) const {
  PaginationDescription pages;
  pages.SetDefaultSectionDescription(description);
  return Paginate(pages, handler, run_info);
}

void SimpleFlowDocument::Validate() const {
  std::vector<std::string> problems;
  if (m_body.Validate(problems)) return;
  std::string message;
  for (const std::string& problem : problems) message += (message.empty() ? "" : "\n") + problem;
  throw BadDocumentException("broken flow doc", __LINE__, __FILE__, "", message.c_str());
}

void SimpleFlowDocument::Serialize(KeyValueSerializerBase& serializer) const {
  PutObject(serializer, "Body Sections", m_body);
}

void* SimpleFlowDocument::Allocate(std::size_t size) { return mp_allocator->Allocate(size); }

std::string_view SimpleFlowDocument::StoreText(std::string_view text) {
  if (text.empty()) return "";
  auto* copy = static_cast<char*>(Allocate(text.size() + 1));
  std::memcpy(copy, text.data(), text.size());
  copy[text.size()] = 0;
  return {copy, text.size()};
}

}  // namespace flx::Layout
