/*
 * Connects filters to OpenJPEG's stream callbacks. A constructor makes a stream with a 64 KiB
 * buffer and registers the object itself as user data, which the callbacks cast back, so the
 * object has to stay where it is while the stream lives. On input, an exception from the filter
 * becomes the library's failure value and is forgotten. On output, the first one is kept, later
 * calls fail at once, and Finish throws it once the library has returned.
 */
#include "Filters/Raster/JP2Streams.h"

#include <algorithm>
#include <array>
#include <utility>

#include "Common/Exception.h"

namespace flx::Filters {

namespace {

// The read callback reports the end of the data with this value too, since the library would take
// 0 as a successful read and ask again.
constexpr auto s_failed_size = static_cast<OPJ_SIZE_T>(-1);

// Damaged data make the library skip and seek to places that don't exist.
template <class Call>
bool Try(Call&& call) {
  try {
    call();
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

OPJ_SIZE_T Read(void* buffer, OPJ_SIZE_T size, FilterReader& reader) {
  std::size_t count = 0;
  const bool ok = Try([&] { count = reader.Read({static_cast<std::uint8_t*>(buffer), size}); });
  return ok && count > 0 ? count : s_failed_size;
}

OPJ_OFF_T SkipInput(OPJ_OFF_T size, FilterReader& reader) {
  const bool ok = size >= 0 && Try([&] {
                    if (reader.GetFilter()->CanSeek()) return reader.Seek(size, Filter::e_cur);
                    std::array<std::uint8_t, 4096> skipped;
                    // Without seeking, the bytes are read and dropped: a skip of 10000 takes reads
                    // of 4096, 4096 and 1808. When the data end first, the loop stops but the
                    // whole skip is still reported, and the next read finds the end.
                    for (OPJ_OFF_T left = size; left > 0;) {
                      const auto wanted = static_cast<std::size_t>(std::min<OPJ_OFF_T>(left, skipped.size()));
                      if (reader.Read({skipped.data(), wanted}) != wanted) break;
                      left -= static_cast<OPJ_OFF_T>(wanted);
                    }
                  });
  return ok ? size : -1;
}

OPJ_BOOL SeekInput(OPJ_OFF_T offset, FilterReader& reader) {
  return reader.GetFilter()->CanSeek() && Try([&] { reader.Seek(offset, Filter::e_begin); });
}

}  // namespace

LumoraJP2InputFilter::LumoraJP2InputFilter(Filter& filter, std::uint64_t size, const Cancellable* decoder)
    : m_reader(filter), mp_decoder(decoder), m_stream(opj_stream_create(1 << 16, OPJ_TRUE)) {
  // The null free function leaves this object's ownership with the caller. m_stream is declared
  // last and so destroyed before the reader that its callbacks use.
  opj_stream_set_user_data(m_stream.get(), this, nullptr);
  opj_stream_set_user_data_length(m_stream.get(), size);
  opj_stream_set_read_function(m_stream.get(), [](void* buffer, OPJ_SIZE_T count, void* data) {
    auto& input = *static_cast<LumoraJP2InputFilter*>(data);
    return input.mp_decoder && input.mp_decoder->IsCancelled() ? s_failed_size
                                                               : Read(buffer, count, input.m_reader);
  });
  opj_stream_set_skip_function(m_stream.get(), [](OPJ_OFF_T count, void* data) {
    return SkipInput(count, static_cast<LumoraJP2InputFilter*>(data)->m_reader);
  });
  opj_stream_set_seek_function(m_stream.get(), [](OPJ_OFF_T offset, void* data) {
    return SeekInput(offset, static_cast<LumoraJP2InputFilter*>(data)->m_reader);
  });
}

template <class Call>
bool LumoraJP2OutputFilter::Try(Call&& call) {
  if (m_error) return false;
  try {
    call();
    return true;
  } catch (...) {
    m_error = std::current_exception();
    return false;
  }
}

LumoraJP2OutputFilter::LumoraJP2OutputFilter(Filter& filter)
    : m_writer(filter), m_stream(opj_stream_create(1 << 16, OPJ_FALSE)) {
  opj_stream_set_user_data(m_stream.get(), this, nullptr);
  opj_stream_set_write_function(m_stream.get(), [](void* buffer, OPJ_SIZE_T size, void* data) {
    auto& output = *static_cast<LumoraJP2OutputFilter*>(data);
    const bool ok = output.Try([&] {
      output.m_writer.WriteBuffer({static_cast<std::uint8_t*>(buffer), size});
    });
    return ok ? size : s_failed_size;
  });
  opj_stream_set_skip_function(m_stream.get(), [](OPJ_OFF_T size, void* data) {
    auto& output = *static_cast<LumoraJP2OutputFilter*>(data);
    return output.Try([&] { output.m_writer.Seek(size, Filter::e_cur); }) ? size : OPJ_OFF_T{-1};
  });
  opj_stream_set_seek_function(m_stream.get(), [](OPJ_OFF_T offset, void* data) {
    auto& output = *static_cast<LumoraJP2OutputFilter*>(data);
    return OPJ_BOOL{output.Try([&] { output.m_writer.Seek(offset, Filter::e_begin); })};
  });
}

void LumoraJP2OutputFilter::Finish() {
  // The error comes before the flush, so nothing more goes to a filter that has failed. Without an
  // error, the flush has to follow the library's last write.
  if (m_error) std::rethrow_exception(m_error);
  m_writer.Flush();
}

}  // namespace flx::Filters
