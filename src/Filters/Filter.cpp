/*
 * Holds the ownership of filter chains and the default behaviour of filters, and moves the window
 * of buffered ones. In BufFilter, Begin calls Process when nothing is available, and Consume
 * advances the window. Process must therefore return the size of a window that starts at
 * mp_buf_begin, and keep returning 0 after the end, since each further Begin calls it again.
 */
#include "Filters/Filter.h"

#include <utility>

#include "Common/Exception.h"
#include "Common/Text/UString.h"

namespace flx::Filters {

Filter::Filter(std::unique_ptr<Filter> attached) : m_attached(std::move(attached)) {}

Filter::~Filter() {
  std::unique_ptr<Filter> filter = std::move(m_attached);
  while (filter) {
    // Taken out first, so that the assignment below destroys a filter with nothing attached and
    // its destructor has no chain to follow.
    std::unique_ptr<Filter> rest = std::move(filter->m_attached);
    filter = std::move(rest);
  }
}

void Filter::AttachFilter(std::unique_ptr<Filter> attached) {
  // When the caller passes the filter that is already attached, moving it in would delete it and
  // keep a dangling pointer.
  if (attached == m_attached) {
    attached.release();  // NOLINT(bugprone-unused-return-value): owned already
  } else {
    m_attached = std::move(attached);
  }
}

std::unique_ptr<Filter> Filter::ReleaseAttachedFilter() { return std::move(m_attached); }

Filter* Filter::GetAttachedFilter() const { return m_attached.get(); }

Filter* Filter::GetSourceFilter() {
  Filter* last = this;
  while (Filter* attached = last->GetAttachedFilter()) last = attached;
  return last;
}

const char* Filter::GetDecodeName() const { return GetName(); }

std::uint64_t Filter::SetStreamLength(std::uint64_t /*length*/) { return 0; }

bool Filter::CanSeek() const { return false; }

void Filter::Seek(std::int64_t /*offset*/, SeekOrigin /*origin*/) {
  FLX_CHECK(false, "Seek is not supported by this filter");
}

std::uint64_t Filter::Tell() const { FLX_CHECK(false, "Tell is not supported by this filter"); }

std::unique_ptr<Filter> Filter::CreateInputIterator() {
  FLX_CHECK(false, "CreateInputIterator() is not supported by this filter");
}

const UString& Filter::GetFilePath() const {
  static const UString no_path;
  return no_path;
}

void FlushFilterChain(Filter& filter) {
  // The order matters: a flush can pass bytes to the next filter, which must be flushed after it
  // has received them.
  for (Filter* next = &filter; next; next = next->GetAttachedFilter()) next->Flush();
}

BufFilter::BufFilter(std::unique_ptr<Filter> attached, std::uint64_t buf_size, bool is_input,
                     std::uint8_t* external_buffer)
    : Filter(std::move(attached)), m_is_input(is_input) {
  if (external_buffer) {
    UseBuffer(external_buffer, buf_size);
  } else {
    AllocateBuffer(buf_size);
  }
  BufFilter::ResetBuffer();
}

// Without a new buffer both filters use the same memory, so the other one must outlive this one if
// it owns it.
BufFilter::BufFilter(BufFilter& other, bool new_buffer)
    // Threads may create iterators of one source at once, so one without an attached filter isn't written to.
    : BufFilter(other.GetAttachedFilter() ? other.ReleaseAttachedFilter() : nullptr, other.BufSize(),
                other.m_is_input, new_buffer ? nullptr : other.mp_buf_begin) {}

BufFilter::~BufFilter() = default;

std::uint8_t* BufFilter::Begin() {
  if (m_available == 0) {
    m_available = Process();
    // Set after Process, which may have switched to another buffer, as PNGPredictorDecode does.
    mp_position = mp_buf_begin;
  }
  return mp_position;
}

std::uint64_t BufFilter::Size() {
  Begin();
  return m_available;
}

void BufFilter::Consume(std::uint64_t size) {
  // The size must not exceed what is available, or the unsigned m_available would wrap.
  mp_position += size;
  m_available -= size;
  m_count += size;
}

std::uint64_t BufFilter::SetCount(std::uint64_t count) { return std::exchange(m_count, count); }

void BufFilter::ResetBuffer() {
  m_count = 0;
  // An input filter starts with nothing available, so that the next Begin calls Process; an output
  // filter starts with the whole buffer free.
  mp_position = m_is_input ? mp_buf_end : mp_buf_begin;
  m_available = m_is_input ? 0 : BufSize();
}

void BufFilter::AllocateBuffer(std::uint64_t size) {
  m_own_buffer = std::make_unique_for_overwrite<std::uint8_t[]>(size);
  mp_buf_begin = m_own_buffer.get();
  mp_buf_end = mp_buf_begin + size;
}

void BufFilter::UseBuffer(std::uint8_t* begin, std::uint64_t size) {
  // Frees the filter's own buffer, so the new memory must not lie within it.
  m_own_buffer.reset();
  mp_buf_begin = begin;
  mp_buf_end = begin + size;
}

}  // namespace flx::Filters
