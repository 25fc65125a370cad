/*
 * Decodes raw LZMA data with liblzma. The first call of Process reads the five property bytes and
 * sets up the decoder from them; each call then fills the buffer from the input until it is full
 * or the data end.
 */
#include "Filters/Codecs/LZMADecode.h"

#include <lzma.h>

#include <cstdlib>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"

namespace flx::Filters {
namespace {

constexpr std::uint64_t s_lzma_buf_size = 16384;
constexpr lzma_ret SZ_OK = LZMA_OK;

}  // namespace

struct LZMADecode::Decoder {
  // Also works on a stream that was never opened, as when the properties are refused.
  ~Decoder() { lzma_end(&stream); }

  lzma_stream stream = LZMA_STREAM_INIT;
};

LZMADecode::LZMADecode(std::unique_ptr<Filter> attached)
    : BufFilter(std::move(attached), s_lzma_buf_size, true) {}

LZMADecode::~LZMADecode() = default;

std::uint64_t LZMADecode::Process() {
  Filter* const input = GetAttachedFilter();
  if (m_finished || !input) return 0;
  // After an exception the decoder can't go on.
  m_finished = true;

  if (!mp_decoder) {
    std::uint8_t properties[5];
    FilterReader reader(*input);
    const std::size_t avail = reader.Read(properties);
    FLX_CHECK(avail >= 5, "Not enough data to get lzma properties");
    // The decoder reads the input directly, so it must start right behind the properties.
    reader.ConsumeWindow();

    lzma_filter filters[] = {{LZMA_FILTER_LZMA1, nullptr}, {LZMA_VLI_UNKNOWN, nullptr}};
    mp_decoder = std::make_unique<Decoder>();
    lzma_ret res = lzma_properties_decode(filters, nullptr, properties, sizeof properties);
    if (res == SZ_OK) res = lzma_raw_decoder(&mp_decoder->stream, filters);
    // liblzma allocated the options with malloc, and the decoder no longer needs them. They are
    // freed before the check, which may throw.
    std::free(filters[0].options);
    FLX_CHECK(res == SZ_OK, "error in lzma decoding process");
  }

  lzma_stream& stream = mp_decoder->stream;
  stream.next_out = mp_buf_begin;
  stream.avail_out = BufSize();
  bool at_end = false;
  while (!at_end && stream.avail_out > 0) {
    const std::uint64_t avail = input->Size();
    const std::size_t room = stream.avail_out;
    stream.next_in = avail > 0 ? input->Begin() : nullptr;
    stream.avail_in = avail;
    lzma_ret res = lzma_code(&stream, LZMA_RUN);
    input->Consume(avail - stream.avail_in);
    // Without an end marker, the end shows when there is no input and a call yields no output.
    at_end = res == LZMA_STREAM_END || (avail == 0 && stream.avail_out == room);
    // Both say that there is nothing left to do.
    if (res == LZMA_STREAM_END || res == LZMA_BUF_ERROR) res = SZ_OK;
    FLX_CHECK(res == SZ_OK, "error in lzma decoding process");
  }
  // Lifts the flag set at the start, unless the data have ended.
  m_finished = at_end;
  return BufSize() - stream.avail_out;
}

}  // namespace flx::Filters
