/*
 * Compresses rows of 8-bit samples with libjpeg, which writes straight into the output filter's
 * buffer. JPEGCompress sets the parameters, starts, passes on one row at a time, finishes and then
 * flushes the filter chain. Library calls go through Encoder::Run, because errors leave the
 * library by a long jump, which it turns into an exception. The destination callbacks hand full or
 * final pieces of the buffer to the filter, and keep the filter's own exceptions from crossing the
 * library.
 */
#include "Filters/Raster/JPEGCompress.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Raster/JPEGErrors.h"
#include "Filters/RowReader.h"

namespace flx::Filters::JPEG {
namespace {

struct Destination {
  jpeg_destination_mgr manager;  // First, since the library hands out its address.
  Filter* filter;
};

Destination& Of(j_compress_ptr jpeg) { return *reinterpret_cast<Destination*>(jpeg->dest); }

template <class Call>
void CallFilter(j_compress_ptr jpeg, Call&& call) {
  JPEGErrors::CallFilter(reinterpret_cast<j_common_ptr>(jpeg), call);
}

void InitFilterDestination(j_compress_ptr jpeg) {
  Destination& destination = Of(jpeg);
  CallFilter(jpeg, [&destination] {
    destination.manager.free_in_buffer = destination.filter->Size();
    destination.manager.next_output_byte = destination.filter->Begin();
  });
  // The library would write without room, too.
  if (destination.manager.free_in_buffer == 0) {
    JPEGErrors::Fail(reinterpret_cast<j_common_ptr>(jpeg), "No room for the image");
  }
}

boolean EmptyFilterOutputBuffer(j_compress_ptr jpeg) {
  Destination& destination = Of(jpeg);
  // The library calls this with the buffer full, whatever free_in_buffer says, so the whole of it
  // is consumed.
  CallFilter(jpeg, [&destination] { destination.filter->Consume(destination.filter->Size()); });
  InitFilterDestination(jpeg);
  return TRUE;
}

void TermFilterDestination(j_compress_ptr jpeg) {
  Destination& destination = Of(jpeg);
  CallFilter(jpeg, [&destination] {
    // With 4096 bytes of buffer and 1000 still free, 3096 are consumed.
    destination.filter->Consume(destination.filter->Size() - destination.manager.free_in_buffer);
  });
}

class Encoder {
public:
  explicit Encoder(Filter& out) {
    m_jpeg.err = m_errors.GetManager();
    // The error manager has to be set before this call, which may fail, and the destination after
    // it, because creating clears the rest of the structure.
    Run([](j_compress_ptr jpeg) { jpeg_create_compress(jpeg); });
    m_destination.filter = &out;
    m_destination.manager.init_destination = InitFilterDestination;
    m_destination.manager.empty_output_buffer = EmptyFilterOutputBuffer;
    m_destination.manager.term_destination = TermFilterDestination;
    m_jpeg.dest = &m_destination.manager;
  }
  Encoder(const Encoder&) = delete;
  Encoder& operator=(const Encoder&) = delete;
  ~Encoder() { jpeg_destroy_compress(&m_jpeg); }

  template <class Call>
  void Run(Call&& call) {
    const bool err = !m_errors.Run([&] { call(&m_jpeg); });
    if (!err) return;
    throw Common::Exception("!err", __LINE__, "JPEGCompress", "flx::Filters::JPEG::JPEGCompress",
                            "An error encountered during JPEG compression");
  }

private:
  JPEGErrors m_errors;
  jpeg_compress_struct m_jpeg{};
  Destination m_destination{};
};

struct ColorLayout {
  int component_count;
  J_COLOR_SPACE color_space;
};

ColorLayout LayoutOf(int color_kind) {
  switch (color_kind) {
    case 0:
      return {1, JCS_GRAYSCALE};
    case 1:
      return {3, JCS_RGB};
    case 2:
      return {4, JCS_CMYK};
    default:
      return {0, JCS_UNKNOWN};  // The library refuses it.
  }
}

}  // namespace

void JPEGCompress(Filter& out, FilterReader& in, int height, int width, int row_stride, int color_kind,
                  int quality, double dpi, bool progressive) {
  Encoder encoder(out);
  std::size_t row_size = 0;
  encoder.Run([&](j_compress_ptr jpeg) {
    const ColorLayout layout = LayoutOf(color_kind);
    jpeg->image_width = static_cast<JDIMENSION>(width);
    jpeg->image_height = static_cast<JDIMENSION>(height);
    jpeg->input_components = layout.component_count;
    jpeg->in_color_space = layout.color_space;
    // The defaults follow from the input colour space, so that comes first. They also reset
    // quality and scan order, so these come after.
    jpeg_set_defaults(jpeg);
    if (dpi > 0) {
      jpeg->density_unit = 1;  // dots per inch
      jpeg->X_density = jpeg->Y_density = Common::SaturatedInteger<UINT16>(dpi);
    }
    if (quality >= 0) jpeg_set_quality(jpeg, quality, TRUE);
    if (progressive) jpeg_simple_progression(jpeg);
    jpeg_start_compress(jpeg, TRUE);
    // A row of 100 RGB pixels has 300 bytes here, while row_stride may be more.
    row_size = std::size_t{jpeg->image_width} * static_cast<unsigned>(jpeg->input_components);
  });

  RowReader rows(in, row_stride, row_size);
  for (int y = 0; y < height; ++y) {
    // Reading the row stays outside Run: the filter may throw, and a jump would skip destructors.
    JSAMPROW row = rows.Next().data();
    encoder.Run([&row](j_compress_ptr jpeg) { jpeg_write_scanlines(jpeg, &row, 1); });
  }
  encoder.Run([](j_compress_ptr jpeg) { jpeg_finish_compress(jpeg); });
  FlushFilterChain(out);
}

}  // namespace flx::Filters::JPEG
