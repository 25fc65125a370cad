/*
 * Runs data through zlib directly between a filter's own buffer and that of the attached filter.
 * The encoder gathers written bytes until Process or Flush passes them to Deflate, which writes
 * into whatever room the output offers. The decoder inflates the input's bytes into its buffer
 * until that is full or the data end. Once m_finished is set, Process returns 0; for the encoder,
 * Restart clears it again.
 */
#include "Filters/Codecs/Flate.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include <zlib.h>

#include "Common/Exception.h"

namespace flx::Filters {
namespace {

constexpr std::uint64_t s_encode_buf_size = 4096;
constexpr std::uint64_t s_decode_buf_size = 4096;
constexpr std::uint64_t s_max_decode_buf_size = 65536;

// A negative number tells zlib to leave out header and checksum.
int WindowBits(bool raw) { return raw ? -MAX_WBITS : MAX_WBITS; }

// zlib counts in 32 bits, filters in 64.
uInt ToZlibSize(std::uint64_t size) {
  return static_cast<uInt>(std::min<std::uint64_t>(size, std::numeric_limits<uInt>::max()));
}

}  // namespace

std::atomic<int> gl_default_compression_level{Z_DEFAULT_COMPRESSION};

int DefaultCompressionLevel() {
  return std::clamp(gl_default_compression_level.load(), Z_DEFAULT_COMPRESSION, Z_BEST_COMPRESSION);
}

FlateEncode::FlateEncode(std::unique_ptr<Filter> attached, int level, bool raw)
    : BufFilter(std::move(attached), s_encode_buf_size, false),
      m_level(level < 0 ? DefaultCompressionLevel() : std::min(level, 9)),
      m_is_raw(raw) {}

FlateEncode::~FlateEncode() {
  if (mp_zlib) deflateEnd(mp_zlib.get());
}

std::uint64_t FlateEncode::Process() {
  if (m_finished) return 0;
  if (mp_position != mp_buf_begin) Deflate(Z_NO_FLUSH);
  return BufSize();
}

void FlateEncode::Flush() {
  if (m_finished) return;
  // This runs even with an empty buffer, so that no data at all still make a valid stream.
  Deflate(Z_FINISH);
  m_finished = true;
  m_available = 0;
  GetAttachedFilter()->Flush();
}

// Keeps zlib's memory and settings. Bytes still in the buffer are dropped, so call Flush first if
// they matter.
void FlateEncode::Restart() {
  if (mp_zlib) deflateReset(mp_zlib.get());
  m_finished = false;
  mp_position = mp_buf_begin;
  m_available = BufSize();
  m_count = 0;
}

void FlateEncode::Open() {
  auto zlib = std::make_unique<z_stream>();
  const int result =
      deflateInit2(zlib.get(), m_level, Z_DEFLATED, WindowBits(m_is_raw), 8, Z_DEFAULT_STRATEGY);
  FLX_CHECK(result == Z_OK, "Error encoding a Flate stream");
  // Stored only after success, so the destructor never closes a stream that failed to open.
  mp_zlib = std::move(zlib);
}

// Compresses the buffered bytes, and with Z_FINISH completes the data.
void FlateEncode::Deflate(int flush) {
  // Should the output fail, nobody can tell how much of the buffer got through: accept no more.
  m_finished = true;
  if (!mp_zlib) Open();
  mp_zlib->next_in = mp_buf_begin;
  mp_zlib->avail_in = static_cast<uInt>(mp_position - mp_buf_begin);
  mp_position = mp_buf_begin;
  m_available = 0;

  Filter* const output = GetAttachedFilter();
  int result = Z_OK;
  // Without Z_FINISH the loop ends when the input is used up, though zlib may still hold output
  // back. With it, only Z_STREAM_END or an error ends the loop.
  while (result == Z_OK && (mp_zlib->avail_in > 0 || flush == Z_FINISH)) {
    const uInt avail_out = output ? ToZlibSize(output->Size()) : 0;
    FLX_CHECK(avail_out != 0, "The attached stream is corrupt");
    mp_zlib->next_out = output->Begin();
    mp_zlib->avail_out = avail_out;
    result = deflate(mp_zlib.get(), flush);
    // Only what zlib really wrote is passed on, which may be nothing.
    output->Consume(avail_out - mp_zlib->avail_out);
  }
  if (flush == Z_FINISH) {
    FLX_CHECK(result == Z_STREAM_END, "Error encoding a Flate stream");
  } else if (result != Z_OK) {
    FLX_CHECK(false, "Error encoding a Flate stream");
  }
  // Reached only when nothing threw, so the encoder takes bytes again.
  m_finished = false;
  m_available = BufSize();
}

// Whether only the checksum is missing where the data stop. Any four bytes in its place show that.
static bool IsComplete(z_stream& zlib) {
  // The trial runs on a copy, which leaves the real decoder as it was.
  z_stream copy;
  if (inflateCopy(&copy, &zlib) != Z_OK) return false;
  Bytef checksum[4] = {}, output[64];
  copy.next_in = checksum;
  copy.avail_in = sizeof checksum;
  copy.next_out = output;
  copy.avail_out = sizeof output;
  const int result = inflate(&copy, Z_NO_FLUSH);
  const bool is_at_checksum = copy.msg && std::strcmp(copy.msg, "incorrect data check") == 0;
  inflateEnd(&copy);
  // Any output would mean that the four bytes were read as compressed data, so the stream had
  // stopped earlier.
  return copy.avail_out == sizeof output && (result == Z_STREAM_END || is_at_checksum);
}

FlateDecode::FlateDecode(std::unique_ptr<Filter> attached, bool raw)
    : BufFilter(std::move(attached), s_decode_buf_size, true), mp_zlib(std::make_unique<z_stream>()) {
  const int result = inflateInit2(mp_zlib.get(), WindowBits(raw));
  FLX_CHECK(result == Z_OK, "Error decoding a Flate stream");
}

FlateDecode::~FlateDecode() { inflateEnd(mp_zlib.get()); }

std::uint64_t FlateDecode::Process() {
  Filter* const input = GetAttachedFilter();
  if (m_finished || !input) return 0;
  // Most streams are short. Long ones decode faster in larger pieces.
  if (mp_zlib->total_out >= 4 * BufSize() && BufSize() < s_max_decode_buf_size)
    AllocateBuffer(s_max_decode_buf_size);
  // Set after the buffer may have been replaced, which happens once 16384 bytes have come out of
  // the first one of 4096.
  mp_zlib->next_out = mp_buf_begin;
  mp_zlib->avail_out = ToZlibSize(BufSize());
  while (!m_finished && mp_zlib->avail_out > 0) {
    const uInt avail_in = ToZlibSize(input->Size());
    mp_zlib->next_in = avail_in > 0 ? input->Begin() : nullptr;
    mp_zlib->avail_in = avail_in;
    const int result = inflate(mp_zlib.get(), avail_in > 0 ? Z_NO_FLUSH : Z_FINISH);
    if (avail_in > 0) {
      // Bytes behind the end of the compressed data stay in the input for its next reader.
      input->Consume(avail_in - mp_zlib->avail_in);
      m_finished = result != Z_OK;
      m_has_failed = m_finished && result != Z_STREAM_END;
    } else {
      // Bytes that didn't fit into a full buffer are still inside zlib.
      m_finished = result == Z_STREAM_END || mp_zlib->avail_out > 0;
      // Data that lack nothing but the checksum don't count as cut off.
      m_is_cut_off = m_finished && result != Z_STREAM_END && !IsComplete(*mp_zlib);
    }
  }
  return static_cast<std::uint64_t>(mp_zlib->next_out - mp_buf_begin);
}

}  // namespace flx::Filters
