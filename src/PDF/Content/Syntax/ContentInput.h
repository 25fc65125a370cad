#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <set>

#include "PDF/Content/Syntax/BorrowedFilter.h"
#include "PDF/Content/Syntax/ContentPosition.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// The decoded data of a content stream, or of the streams of a page one after the other. Whoever reads the
// filter hands its window back before the stream changes.
class ContentInput {
public:
  // Starts over with one stream that is open already, and the object that it comes from. Without one there
  // are no data.
  void SetStream(std::unique_ptr<Filters::Filter> decoded, const SDF::Obj* stream = nullptr);
  // Starts over with a stream or an array of streams, of which none is open yet.
  void SetContents(const SDF::Obj& contents);
  // Starts over in the middle of them. All before has to be decoded, and is dropped.
  void SetContents(const SDF::Obj& contents, ContentPosition start);

  // An item of the array that is no stream is skipped, and has no data.
  enum class Step { opened, skipped, ended };
  // After an exception the next call goes on with the stream after. Notes when the last one was damaged.
  Step OpenNextStream();

  // Whether one of the streams so far was damaged.
  bool HasFailed() const;

  // It stays the same from stream to stream, and ends a stream that fails.
  BorrowedFilter& GetFilter() { return m_filter; }
  // For a reader that has come this far into the filter's window.
  ContentPosition GetPosition(std::size_t window_offset) const {
    return {m_next_index == 0 ? 0 : m_next_index - 1, m_filter.Count() + window_offset};
  }

private:
  void Attach(std::unique_ptr<Filters::Filter> decoded, const SDF::Obj* stream);
  bool IsAffordable(const SDF::Obj& stream);

  const SDF::Obj* mp_contents = nullptr;
  std::uint32_t m_next_index = 0;
  std::unique_ptr<Filters::Filter> mp_stream;
  // Null, or what it comes from.
  const SDF::Obj* mp_open = nullptr;
  BorrowedFilter m_filter;
  bool m_has_failed = false;
  // The streams of an array so far: their own size, each counted once, and what was read of them.
  std::set<const SDF::Obj*> m_seen;
  std::uint64_t m_encoded_size = 0, m_decoded_size = 0;
};

}  // namespace flx::PDF
