/*
 * Turns runs into text that can be taken bit by bit. MutableTextRun joins plain runs of equal
 * style and hands out their text through GetText and Take, or reads a file chunk by chunk.
 * WordRest looks ahead from a span into the runs behind it, to find how far the word goes, without
 * taking anything from a MutableTextRun.
 */
#include "Layout/Text/MutableTextRun.h"

#include <algorithm>

#include "Common/Text/NumberText.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Model/SimpleTextRun.h"
#include "Layout/Style/SimpleTextStyle.h"
#include "Layout/Text/TextSpans.h"

namespace flx::Layout {

namespace {

std::string GetNumberText(std::uint32_t number, NumberFormat format) {
  switch (format) {
    case NumberFormat::LowerRoman:
      return Common::ToRomanLower(number);
    case NumberFormat::UpperRoman:
      return Common::ToRomanUpper(number);
    case NumberFormat::LowerLetter:
      return Common::ToLowerLetters(number);
    case NumberFormat::UpperLetter:
      return Common::ToUpperLetters(number);
    default:
      return Common::ToDecimal(number);
  }
}

std::string GetDynamicText(const SimpleDynamicTextRun& run, const PaginationContextCore& core) {
  switch (run.GetContentType()) {
    case DynamicContentType::PageNum:
      return GetNumberText(core.GetDisplayedPageNum(), run.GetNumberFormating());
    case DynamicContentType::TotalNumPages:
      return GetNumberText(core.GetTotalPageCount(), run.GetNumberFormating());
    default:
      return {};
  }
}

// As it stands in the document, or in the storage. Text from a file isn't in either.
std::string_view GetPlainText(const iConstElement& run, const PaginationContextCore& core,
                              std::string& storage) {
  if (const auto* const text_run = run.As<SimpleTextRun>()) return text_run->Text();
  if (const auto* const dynamic_run = run.As<SimpleDynamicTextRun>()) {
    // The view points into the storage, which has to outlive it. The MutableTextRun constructor
    // tells by the address whether this branch was taken.
    return storage = GetDynamicText(*dynamic_run, core);
  }
  return {};
}

}  // namespace

iMutableElement* iTextRun::AsMutable(iMutableElement*, const PaginationCtx&) const {
  FLX_CHECK_AS(LayoutAssertException, false, "Text stands only in paragraphs");
  return nullptr;
}

MutableTextRun::MutableTextRun(const iConstElement& first_run, const PaginationContextCore& core)
    : mp_style(first_run.GetTextStyle()), mp_next(first_run.ConstNext()) {
  if (const auto* const stream_run = first_run.As<StreamSimpleTextRun>()) {
    mp_stream = std::make_shared<MutableStreamTextRun>(stream_run->GetFilter(), stream_run->GetEncoding(),
                                                       stream_run->GetChunkSize());
    return;
  }
  const auto goes_on = [this] {
    return mp_next && mp_next->As<SimpleTextRun>() && mp_next->GetTextStyle()->IsEqual(*mp_style);
  };
  std::string storage;
  m_text = GetPlainText(first_run, core, storage);
  // The text can stay where it is only if it belongs to the document, needs no capitals and has no
  // run to join. The local storage ends with the constructor.
  if (m_text.data() != storage.data() && !mp_style->GetAllCaps() && !goes_on()) return;

  std::string text(m_text);
  for (; goes_on(); mp_next = mp_next->ConstNext()) text += mp_next->As<SimpleTextRun>()->Text();
  if (mp_style->GetAllCaps()) text = ToUpperCase(text);
  // Copies of the run share this string, so their views into it stay valid.
  mp_storage = std::make_shared<const std::string>(std::move(text));
  m_text = *mp_storage;
}

std::string_view MutableTextRun::GetText() {
  if (m_text.empty() && mp_stream) {
    m_chunk = mp_stream->TextFromFilter(m_chunk);
    m_text = m_chunk.GetText();
    // Still empty after reading means the end of the file. Dropping the stream keeps later calls
    // from reading again, and IsFromFile turns false.
    if (m_text.empty()) mp_stream = nullptr;
  }
  return m_text;
}

bool WordRest::Next() {
  if (m_has_ended) return false;
  // The span can point into the storage. No character has more bytes.
  const std::string last_character(m_span.substr(m_span.size() - std::min<std::size_t>(m_span.size(), 4)));
  while (m_text.empty()) {
    while (mp_next && mp_next->IsOutOfFlow()) mp_next = mp_next->ConstNext();
    if (!mp_next || !mp_next->IsTextRun() || mp_next->As<StreamSimpleTextRun>()) return false;
    m_text = GetPlainText(*mp_next, m_core, m_storage);
    mp_style = mp_next->GetTextStyle();
    mp_next = mp_next->ConstNext();
    m_is_in_first_run = false;
  }
  // A signal leaves the span empty, and that ends the word.
  const TextSpan span = GetTextSignal(m_text).id == SignalNone ? GetFirstSpan(m_text) : TextSpan{};
  m_has_ended = span.span_class != SpanClass::e_word;
  if (span.size == 0 || span.span_class == SpanClass::e_spaces) return false;
  m_span = m_text.substr(0, span.size);
  if (CanBreakBetween(last_character, m_span)) return false;
  // If five of ten bytes come before the first break, those five still belong to the word, and
  // m_has_ended makes the next call return false.
  m_span = m_span.substr(0, FindBreak(m_span));
  m_has_ended = m_has_ended || m_span.size() < span.size;
  // Goes before the capitals, as these can differ in bytes from the text that is taken away.
  m_text.remove_prefix(m_span.size());
  if (mp_style->GetAllCaps()) m_span = m_capitals = ToUpperCase(m_span);
  return true;
}

}  // namespace flx::Layout
