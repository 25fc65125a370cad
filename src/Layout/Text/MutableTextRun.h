#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

#include "Layout/Text/MutableStreamTextRun.h"

namespace flx::Layout {
class PaginationContextCore;
class SimpleTextStyle;
class iConstElement;

// What is left of a run, or of several that look the same. Costs a few words to copy, since the text is
// shared: a line that doesn't fit its page is taken up again from a copy.
class MutableTextRun {
public:
  MutableTextRun() = default;
  MutableTextRun(const iConstElement& first_run, const PaginationContextCore& core);

  // Empty when all is taken. Of a text from a file this is only the next part, which ends between two words.
  std::string_view GetText();
  void Take(std::size_t size) { m_text.remove_prefix(size); }

  const SimpleTextStyle& GetStyle() const { return *mp_style; }
  bool IsFromFile() const { return mp_stream != nullptr; }
  // The element behind the last of the runs.
  const iConstElement* GetNext() const { return mp_next; }

private:
  std::string_view m_text;
  // Null when the document has the text in one piece.
  std::shared_ptr<const std::string> mp_storage;
  const SimpleTextStyle* mp_style = nullptr;
  const iConstElement* mp_next = nullptr;
  std::shared_ptr<MutableStreamTextRun> mp_stream;
  TextChunk m_chunk;
};

// The rest of a word that began in a span, and may go on in the runs that follow. It reaches up to the first
// place where a line may end.
class WordRest {
public:
  // `text` follows the span, which isn't empty, in its run, and `next` is the element behind that.
  WordRest(std::string_view span, std::string_view text, const SimpleTextStyle& style,
           const iConstElement* next, const PaginationContextCore& core)
      : m_text(text), mp_style(&style), mp_next(next), m_core(core), m_span(span) {}
  WordRest(const WordRest&) = delete;
  WordRest& operator=(const WordRest&) = delete;

  // Steps to the next span, or to as much of it as belongs to the word. False at the word's end: hyphens
  // still belong to it, but spaces and signals don't.
  bool Next();
  std::string_view GetSpan() const { return m_span; }
  const SimpleTextStyle& GetStyle() const { return *mp_style; }
  // Whether the span is in the run that the word began in.
  bool IsInFirstRun() const { return m_is_in_first_run; }

private:
  std::string_view m_text;
  const SimpleTextStyle* mp_style;
  const iConstElement* mp_next;
  const PaginationContextCore& m_core;
  std::string m_storage, m_capitals;
  std::string_view m_span;
  bool m_has_ended = false, m_is_in_first_run = true;
};

}  // namespace flx::Layout
