#pragma once
#include <openjpeg.h>

#include <cstdint>
#include <exception>
#include <memory>

#include "Filters/Cancellable.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"

namespace flx::Filters {

struct JP2StreamDeleter {
  void operator()(opj_stream_t* stream) const { opj_stream_destroy(stream); }
};
struct JP2CodecDeleter {
  void operator()(opj_codec_t* codec) const { opj_destroy_codec(codec); }
};
struct JP2ImageDeleter {
  void operator()(opj_image_t* image) const { opj_image_destroy(image); }
};
using JP2Stream = std::unique_ptr<opj_stream_t, JP2StreamDeleter>;
using JP2Codec = std::unique_ptr<opj_codec_t, JP2CodecDeleter>;
using JP2Image = std::unique_ptr<opj_image_t, JP2ImageDeleter>;

// Lets the JPEG 2000 library read a filter, from its current position on. Filters that can't seek only go
// forwards.
class LumoraJP2InputFilter {
public:
  // The size may be more than there is. The data end when the decoder is cancelled, which the library notices
  // between tiles.
  LumoraJP2InputFilter(Filter& filter, std::uint64_t size, const Cancellable* decoder = nullptr);
  LumoraJP2InputFilter(const LumoraJP2InputFilter&) = delete;
  LumoraJP2InputFilter& operator=(const LumoraJP2InputFilter&) = delete;

  opj_stream_t* GetStream() const { return m_stream.get(); }

private:
  FilterReader m_reader;
  const Cancellable* mp_decoder;
  JP2Stream m_stream;
};

// Lets the library write a filter that can seek.
class LumoraJP2OutputFilter {
public:
  explicit LumoraJP2OutputFilter(Filter& filter);
  LumoraJP2OutputFilter(const LumoraJP2OutputFilter&) = delete;
  LumoraJP2OutputFilter& operator=(const LumoraJP2OutputFilter&) = delete;

  opj_stream_t* GetStream() const { return m_stream.get(); }
  // Hands back the window, and throws what the filter threw meanwhile.
  void Finish();

private:
  template <class Call>
  bool Try(Call&& call);

  FilterWriter m_writer;
  std::exception_ptr m_error;  // It must not pass through the library.
  JP2Stream m_stream;
};

}  // namespace flx::Filters
