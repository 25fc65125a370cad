/*
 * Reads the text of a run from its file, chunk by chunk, and turns it into UTF-8. TextFromFilter
 * puts what the previous chunk left uncut before the newly read bytes and reads on until FindCut
 * finds a part that is complete. The place to go on from is kept in the chunk, so the text can be
 * read again from an older one.
 */
#include <algorithm>

#include "Common/Text/Uni.h"
#include "Filters/Codecs/UTFEncodingFilter.h"
#include "FontSupport/TextShaper.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Text/MutableStreamTextRun.h"
#include "Layout/Text/TextSpans.h"

namespace flx::Layout {

namespace {

// A word of this size is cut wherever the chunk ends.
constexpr std::size_t s_longest_word = 1 << 16;

// How much of the text is complete, whatever follows it. The two characters of a line end stay together.
std::size_t FindCut(std::string_view text) {
  const std::size_t line_ends = text.find_last_not_of("\r\n") + 1;
  if (line_ends == text.size()) {
    // "one two" is cut behind the blank, at 4. Without a blank, npos + 1 gives 0, which makes
    // TextFromFilter read on until the word has 65536 bytes.
    const std::size_t cut = text.find_last_of(" \t\f\r\n") + 1;
    return cut == 0 && text.size() >= s_longest_word ? text.size() : cut;
  }
  std::size_t cut = line_ends;
  while (cut < text.size()) {
    const std::size_t size = GetTextSignal(text.substr(cut)).size;
    // A single line end at the very end is held back, as its second half can still follow: "ab\r"
    // is cut at 2.
    if (size == 1 && cut + size == text.size()) break;
    cut += size;
  }
  return cut;
}

}  // namespace

MutableStreamTextRun::MutableStreamTextRun(Filters::Filter& file_filter, TextEncoding encoding,
                                           std::size_t chunk_size)
    : mp_iterator(file_filter.CreateInputIterator()),
      mp_reader(std::make_unique<Filters::UTFEncodingFilter>(*mp_iterator)),
      m_encoding(encoding),
      m_chunk_size(chunk_size) {}

// Stands here because the header just declares the filters, and deleting them takes their full
// types.
MutableStreamTextRun::~MutableStreamTextRun() = default;

TextChunk MutableStreamTextRun::TextFromFilter(const TextChunk& previous) {
  if (mp_reader->Tell() != previous.m_next_position) {
    mp_reader->Seek(static_cast<std::int64_t>(previous.m_next_position), Filters::Filter::e_begin);
  }
  if (previous.m_next_position == 0) {
    const std::span<const std::uint8_t> bom = GetBOM(m_encoding);
    std::vector<std::uint8_t> read_bom(bom.size());
    const std::size_t bom_bytes = mp_reader->Read(read_bom);
    FLX_LAYOUT_CHECK(bom_bytes == bom.size());
    for (std::size_t i = 0; i < bom.size(); ++i) FLX_LAYOUT_CHECK(read_bom[i] == bom[i]);
  }
  auto text = std::make_shared<std::string>();
  if (previous.mp_text) text->assign(*previous.mp_text, previous.m_size);
  std::size_t size = 0;
  while (size == 0) {
    if (!ReadMore(*text)) {
      // At the end of the file the rest is taken whole, be it a single line end or half a word. If
      // there is none, the size stays 0, which tells the caller that the text is over.
      size = text->size();
      break;
    }
    size = FindCut(*text);
  }
  // Files from a Mac have accents apart from their letters, and few fonts can join them.
  const std::string composed = ComposeMarkedLetters(std::string_view(*text).substr(0, size));
  text->replace(0, size, composed);
  size = composed.size();
  return {std::move(text), size, mp_reader->Tell()};
}

bool MutableStreamTextRun::ReadMore(std::string& text) {
  // An unknown encoding goes on even with nothing read, so that it fails in MakeItUTF8String and
  // isn't mistaken for an empty file. The comparison rests on the order of the enumerators.
  const bool is_unknown = m_encoding < TextEncoding::e_utf8_bom || m_encoding >= TextEncoding::e_unknown;
  if (mp_reader->ReadChunk(m_bytes, m_encoding, m_chunk_size) == 0 && !is_unknown) return false;
  text += MakeItUTF8String(m_bytes);
  return true;
}

std::string MutableStreamTextRun::MakeItUTF8String(std::span<const std::uint8_t> bytes) const {
  std::string text;
  switch (m_encoding) {
    case TextEncoding::e_utf8_bom:
    case TextEncoding::e_utf8:
      text.assign(bytes.begin(), bytes.end());
      break;
    case TextEncoding::e_utf16le_bom:
    case TextEncoding::e_utf16le:
    case TextEncoding::e_utf16be_bom:
    case TextEncoding::e_utf16be:
      Uni::FromUTF16(reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2, text,
                     m_encoding >= TextEncoding::e_utf16be_bom);
      break;
    case TextEncoding::e_utf32le_bom:
    case TextEncoding::e_utf32le:
    case TextEncoding::e_utf32be_bom:
    case TextEncoding::e_utf32be:
      Uni::FromUTF32(reinterpret_cast<const char32_t*>(bytes.data()), bytes.size() / 4, text,
                     m_encoding >= TextEncoding::e_utf32be_bom);
      break;
    default:
      FLX_LAYOUT_CHECK(false);
  }
  return text;
}

}  // namespace flx::Layout
