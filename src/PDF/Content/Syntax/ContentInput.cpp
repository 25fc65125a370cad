/*
 * Opens the streams of some content in turn and feeds each through the one filter that readers
 * hold. SetContents only notes what to read, and OpenNextStream then opens one stream per call.
 * Each change of stream passes through Attach, which adds the old stream's failure and count to
 * the totals. For an array, these totals limit how much may be decoded.
 */
#include "PDF/Content/Syntax/ContentInput.h"

#include <algorithm>
#include <utility>

#include "Filters/IFallible.h"
#include "SDF/Damage.h"
#include "SDF/Obj.h"
#include "SDF/Read/DecodedSize.h"

namespace flx::PDF {

void ContentInput::SetStream(std::unique_ptr<Filters::Filter> decoded, const SDF::Obj* stream) {
  mp_contents = nullptr;
  m_next_index = 0;
  Attach(std::move(decoded), stream);
  // Cleared after Attach, which has just added the old stream's failure and count.
  m_has_failed = false;
  m_seen.clear();
  m_encoded_size = m_decoded_size = 0;
}

void ContentInput::SetContents(const SDF::Obj& contents) {
  SetStream(nullptr);
  mp_contents = &contents;
}

void ContentInput::SetContents(const SDF::Obj& contents, ContentPosition start) {
  SetContents(contents);
  m_next_index = start.stream_index;
  OpenNextStream();
  // With an offset of 5000 and windows of 4096 bytes, this consumes 4096 and then 904.
  while (m_filter.Count() < start.offset && m_filter.Size() != 0)
    m_filter.Consume(std::min(m_filter.Size(), start.offset - m_filter.Count()));
}

ContentInput::Step ContentInput::OpenNextStream() {
  // Asked before Attach, which destroys the old stream.
  if (mp_open && (Filters::HasFailed(*mp_stream) || Filters::IsCutOff(*mp_stream))) SDF::NoteDamage(*mp_open);
  Attach(nullptr, nullptr);
  if (!mp_contents) return Step::ended;
  const bool is_array = mp_contents->IsArray();
  if (m_next_index >= (is_array ? mp_contents->Size() : 1)) return Step::ended;
  // Counted up before the stream is opened, which may throw, so that a failed one isn't tried
  // again.
  const std::uint32_t index = m_next_index++;
  const SDF::Obj* const stream = is_array ? mp_contents->GetAt(index) : mp_contents;
  if (!stream->IsStream()) return Step::skipped;
  if (is_array && !IsAffordable(*stream)) {
    SDF::NoteDamage(*stream);
    m_has_failed = true;
    return Step::ended;
  }
  Attach(stream->GetDecodedStream(), stream);
  return Step::opened;
}

// A page may name the same stream any number of times, which makes as much of a small file as filters do.
bool ContentInput::IsAffordable(const SDF::Obj& stream) {
  // A stream of 1000 bytes named three times adds 1000 here once, but each reading adds to
  // m_decoded_size.
  if (m_seen.insert(&stream).second) m_encoded_size += stream.GetRawStreamLength();
  return m_decoded_size <= SDF::GetDecodedSizeLimit(m_encoded_size);
}

bool ContentInput::HasFailed() const { return m_has_failed || (mp_stream && Filters::HasFailed(*mp_stream)); }

void ContentInput::Attach(std::unique_ptr<Filters::Filter> decoded, const SDF::Obj* stream) {
  m_has_failed = HasFailed();
  mp_stream = std::move(decoded);
  mp_open = mp_stream ? stream : nullptr;
  // Taken before SetSource sets the count to zero.
  m_decoded_size += m_filter.Count();
  m_filter.SetSource(mp_stream.get());
}

}  // namespace flx::PDF
