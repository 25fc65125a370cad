/*
 * Keeps the text of a paragraph's runs and writes the runs out through a serializer. A run with
 * text in memory holds only a view: the constructor and SetText both put the characters into the
 * document's store first, so the view lasts as long as that store and not as long as the caller's
 * buffer. A streamed run owns a file filter instead and serializes without the file's text.
 */
#include "Layout/Model/SimpleTextRun.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Text/ValidUTF8.h"
#include "Filters/Filter.h"
#include "Layout/Base/Dump.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {
namespace {

void SerializeRun(KeyValueSerializerBase& serializer, const SimpleTextStyle& style, std::string_view text) {
  serializer.PutCString("Type", "TextRun");
  PutObject(serializer, "Style", style);
  serializer.PutString("Content", text);
}

}  // namespace

SimpleTextRun::SimpleTextRun(iContentNode& parent, SimpleTextStyle& style, std::string_view text)
    : iTextRun(parent, style), m_text(GetDocument().StoreText(text)) {}

void SimpleTextRun::SetText(std::string_view text) {
  // Equal text keeps its old place, so setting it again takes no more of the document's memory.
  if (text != m_text) m_text = GetDocument().StoreText(text);
}

bool SimpleTextRun::Validate(std::vector<std::string>& problems) const {
  if (IsValidUTF8(m_text)) return true;
  problems.emplace_back("Bad text run! Not valid utf8.");
  return false;
}

void SimpleTextRun::Serialize(KeyValueSerializerBase& serializer) const {
  SerializeRun(serializer, *GetTextStyle(), m_text);
}

// The size is clamped before it is rounded up to a multiple of 4, so adding 3 can't overflow: 0
// becomes 1024, and 1025 becomes 1028.
StreamSimpleTextRun::StreamSimpleTextRun(iContentNode& parent, SimpleTextStyle& style,
                                         std::unique_ptr<Filters::Filter> file, TextEncoding encoding,
                                         std::uint32_t chunk_size)
    : iTextRun(parent, style),
      m_file_filter(std::move(file)),
      m_encoding(encoding),
      m_chunk_size((std::clamp(chunk_size, 1024u, 1u << 30) + 3) & ~3u) {
  // Tests the member because file has been moved from. A null filter fails before GetName is
  // called.
  FLX_CHECK(m_file_filter && std::string_view(m_file_filter->GetName()) == "StdFile",
            "Input filter has to be a StdFile filter!");
}

// Defined here because the header only declares Filter, and unique_ptr needs the complete type to
// delete it.
StreamSimpleTextRun::~StreamSimpleTextRun() = default;

void StreamSimpleTextRun::Serialize(KeyValueSerializerBase& serializer) const {
  SerializeRun(serializer, *GetTextStyle(), {});
}

void SimpleDynamicTextRun::Serialize(KeyValueSerializerBase& serializer) const {
  // The style writes straight into this serializer, not under a "Style" key as in SerializeRun.
  GetTextStyle()->Serialize(serializer);
  serializer.PutCString("Type", "iDynamicTextRun")
      .PutCString("NumberFormating", GetName(m_number_format))
      .PutCString("ContentType", GetName(m_content_type));
}

}  // namespace flx::Layout
