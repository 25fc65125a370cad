/*
 * Connects an app's streams to the core's filters, so that the core can read and write them like
 * its other sources. One reader fetches blocks from any offset, another fills its buffer from
 * front to back, and the writer gathers bytes until Drain hands them to the stream. Drain also has
 * to run before a flush, a cut or a move, because buffered bytes belong to the old position. Reads
 * and writes pass through two wrappers that turn a stream's exceptions into the core's own type.
 */
#include "LumoraWinRT/Streams/StreamFilters.h"

#include <string>

#include "Common/Exception.h"
#include "Filters/SeekTarget.h"

namespace folivex::Internal {

namespace {

// 65536 bytes, the buffer of the sequential reader and of both kinds of writer.
constexpr std::uint64_t s_stream_buffer_size = 1 << 16;

// The core takes a stream's failures for those of a file.
template <class F>
auto CallStream(F function) {
  // Exceptions of this library are translated with their text and HRESULT. Others pass through
  // unchanged.
  try {
    return function();
  } catch (const Exception& failure) {
    throw flx::Common::Exception("", __LINE__, __FILE__,
                                 "folivex::Filters::Internal::IRandomAccessStreamFilter::ProcessImpl",
                                 failure.what(), failure.GetHResult());
  }
}

// Catches everything, unlike CallStream, and passes on no HRESULT. The text of a std::exception is
// appended after a space; for other exceptions the general sentence stands alone.
template <class F>
auto CallSequentialStream(const char* function_name, F function) {
  // The app's own, such as a full disk.
  std::string cause;
  try {
    return function();
  } catch (const std::exception& failure) {
    cause = std::string(" ") + failure.what();
  } catch (...) {
  }
  throw flx::Common::Exception("READ_EXCEPTION", __LINE__, __FILE__, function_name,
                               ("An error has occurred while reading data." + cause).c_str());
}

std::uint64_t FindSeekTarget(std::int64_t offset, flx::Filters::Filter::SeekOrigin origin,
                             std::uint64_t position, std::uint64_t end) {
  const std::int64_t target = flx::Filters::SeekTarget(offset, origin, position, end);
  // Must come before the cast, which would turn a target of -1 into 18446744073709551615.
  FLX_CHECK(target >= 0, "File seek failed");
  return static_cast<std::uint64_t>(target);
}

}  // namespace

void StreamReader::Seek(std::int64_t offset, SeekOrigin origin) {
  // The size is asked for only when the origin is the end, which spares the other seeks a call
  // into the app's stream.
  const std::uint64_t end = origin == e_end ? CallStream([&] { return m_stream->GetSize(); }) : 0;
  MoveTo(FindSeekTarget(offset, origin, m_pos, end));
}

// The new reader shares the stream but isn't given this one's position. They don't disturb each
// other, since ReadBlock names the offset in each read.
std::unique_ptr<flx::Filters::Filter> StreamReader::CreateInputIterator() {
  return std::make_unique<StreamReader>(m_stream, m_path);
}

std::uint64_t StreamReader::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  std::size_t done = 0;
  CallStream([&] {
    // Streams may deliver less than there is.
    while (done < buffer.size()) {
      // With a buffer of 100 bytes and a stream that delivers 60 and then 40, done goes from 0 to
      // 60 to 100. If 0 follows the 60, the loop ends and 60 is returned.
      const std::size_t count = m_stream->ReadAt(offset + done, buffer.subspan(done));
      if (count == 0) break;
      // Checked before the addition, so done can't pass the buffer's size and the subtraction
      // can't wrap.
      if (count > buffer.size() - done) throw Exception(E_FAIL, "The stream returned a wrong size");
      done += count;
    }
  });
  return done;
}

SequentialReader::SequentialReader(Ref<IInputStream> stream, flx::UString path)
    : BufFilter(nullptr, s_stream_buffer_size, true), m_stream(std::move(stream)), m_path(std::move(path)) {}

std::uint64_t SequentialReader::Process() {
  return CallSequentialStream("folivex::Filters::Internal::IInputStreamFilter::Process", [&] {
    // One read for each call, even if it fills just a part of the buffer. The count tells how many
    // bytes are valid from the buffer's beginning.
    const std::size_t count = m_stream->Read({mp_buf_begin, mp_buf_end});
    if (count > BufSize()) throw Exception(E_FAIL, "The stream returned a wrong size");
    return count;
  });
}

StreamWriter::StreamWriter(Ref<IOutputStream> stream)
    : BufFilter(nullptr, s_stream_buffer_size, false), m_stream(std::move(stream)) {}

// Both members refer to the same stream. m_stream is declared first and so copies the reference
// before m_random_access moves it away; in the other order m_stream would be null.
StreamWriter::StreamWriter(Ref<IRandomAccessStream> stream, std::uint64_t offset)
    : BufFilter(nullptr, s_stream_buffer_size, false),
      m_stream(stream),
      m_random_access(std::move(stream)),
      m_offset(offset) {}

// The position and the buffer change only after the write has succeeded, so a failed write leaves
// both as they were. With m_offset 100 and 30 bytes buffered, the bytes go to 100 and m_offset
// becomes 130; Tell gives 130 before and after.
void StreamWriter::Drain() {
  const std::span<const std::uint8_t> bytes(mp_buf_begin, mp_position);
  if (!bytes.empty()) {
    if (m_random_access) {
      CallStream([&] { m_random_access->WriteAt(m_offset, bytes); });
    } else {
      CallSequentialStream("folivex::Filters::Internal::IOutputStreamFilter::Process",
                           [&] { m_stream->Write(bytes); });
    }
  }
  m_offset += bytes.size();
  mp_position = mp_buf_begin;
  m_available = BufSize();
}

std::uint64_t StreamWriter::Process() {
  Drain();
  return m_available;
}

void StreamWriter::Flush() {
  Drain();
  if (m_random_access) {
    CallStream([&] { m_stream->Flush(); });
  } else {
    CallSequentialStream("folivex::Filters::Internal::IOutputStreamFilter::Process",
                         [&] { m_stream->Flush(); });
  }
}

Ref<IRandomAccessStream> StreamWriter::FindTarget() const {
  return m_random_access ? m_random_access : m_stream.As<IRandomAccessStream>();
}

// The place where the next byte will land. For an output stream m_offset counts just what was
// drained here, so the stream's own position is used: at 500 with 20 bytes buffered the place is
// 520.
std::uint64_t StreamWriter::GetPlace(IRandomAccessStream& target) const {
  return (m_random_access ? m_offset : target.GetPosition()) + GetBufferedSize();
}

Ref<IRandomAccessStream> StreamWriter::FindReplacedStream() const {
  Ref<IRandomAccessStream> target = FindTarget();
  // A single byte, buffered or written, already makes the place differ from 0, so this has to be
  // asked before writing starts.
  return target && GetPlace(*target) == 0 ? target : nullptr;
}

void StreamWriter::Truncate() {
  Drain();
  const Ref<IRandomAccessStream> target = FindTarget();
  if (!target) return;
  CallStream([&] {
    const std::uint64_t place = GetPlace(*target);
    // The stream is shortened but not lengthened: with the place at 400, a size of 1000 becomes
    // 400 and a size of 300 stays.
    if (target->GetSize() > place) target->SetSize(place);
  });
}

void StreamWriter::MoveToEnd() {
  if (m_random_access) return Seek(0, e_end);
  // The buffered bytes belong to the old position, so they go out before the stream moves.
  // m_offset isn't moved along, and Tell goes on counting what was written.
  Drain();
  if (const Ref<IRandomAccessStream> target = FindTarget())
    CallStream([&] { target->Seek(target->GetSize()); });
}

void StreamWriter::Seek(std::int64_t offset, SeekOrigin origin) {
  if (!m_random_access) return BufFilter::Seek(offset, origin);
  // Comes before the size is asked for, since these bytes may lengthen the stream, and before
  // m_offset changes, or they would land at the new place.
  Drain();
  const std::uint64_t end = origin == e_end ? CallStream([&] { return m_random_access->GetSize(); }) : 0;
  m_offset = FindSeekTarget(offset, origin, m_offset, end);
  m_count = 0;
}

}  // namespace folivex::Internal
