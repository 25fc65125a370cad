/*
 * Drives libjpeg so that each Process call yields one row in the inherited buffer. Decoder holds
 * the library's structs and acts as its source, lending it the attached filter's window without a
 * copy. ReadHeader does its work once, at the first question or read, and may fill in an unusable
 * height. Reduce sets the scale, which must happen before Initialize starts the decompression.
 * Library calls from creation to finish go through Run, which turns errors into exceptions and
 * ends the output for good.
 */
#include "Filters/Raster/DCTDecode.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/Raster/JPEGErrors.h"

namespace flx::Filters {
namespace {

// A few bytes of a progressive image can ask for gigabytes, and for another pass over them with each scan.
constexpr long s_max_memory = std::numeric_limits<std::int32_t>::max();
constexpr int s_max_scans = 100;

constexpr const char* s_initialize = "flx::Filters::DCTDecode::Initialize";

constexpr JOCTET s_end_of_image[] = {0xFF, JPEG_EOI};

bool IsUsableHeight(int height) { return height > 0 && height <= JPEG_MAX_DIMENSION; }

// Appends the file's segments up to and including the height of the frame. False when it ends before that.
bool ReadThroughHeight(FilterReader& reader, std::vector<JOCTET>& head) {
  constexpr std::size_t max_size = 1 << 20;
  constexpr JOCTET baseline_frame = 0xC0, progressive_frame = 0xC2, start_of_scan = 0xDA;
  const auto read = [&](std::size_t count) {
    // The second resize cuts head back to what arrived. Bytes taken from the reader must stay in
    // head even after a failure, since the library gets them from there.
    const std::size_t size = head.size();
    head.resize(size + count);
    head.resize(size + reader.Read(std::span(head).subspan(size)));
    return head.size() == size + count;
  };
  if (!read(2)) return false;
  while (head.size() < max_size && read(4)) {
    const JOCTET* const segment = &head[head.size() - 4];
    const int marker = segment[1], length = segment[2] << 8 | segment[3];
    if (segment[0] != 0xFF || marker == start_of_scan || length < 2) return false;
    // In a frame segment a precision byte and two height bytes follow the length, so the height
    // becomes the last two bytes of head.
    if (marker >= baseline_frame && marker <= progressive_frame) return read(3);
    if (!read(length - 2)) return false;
  }
  return false;
}

}  // namespace

// The library's objects, with the attached filter as its source.
struct DCTDecode::Decoder {
  explicit Decoder(DCTDecode& owner) : filter(owner) {
    jpeg.err = errors.GetManager();
    jpeg.client_data = this;
    source.init_source = [](j_decompress_ptr) {};
    source.fill_input_buffer = FillInputBuffer;
    source.skip_input_data = SkipInputData;
    source.resync_to_restart = jpeg_resync_to_restart;
    source.term_source = TermSource;
    progress.progress_monitor = WatchProgress;
  }

  static Decoder& Of(j_decompress_ptr jpeg) { return *static_cast<Decoder*>(jpeg->client_data); }

  static boolean FillInputBuffer(j_decompress_ptr jpeg) {
    Decoder& decoder = Of(jpeg);
    JPEGErrors::CallFilter(reinterpret_cast<j_common_ptr>(jpeg), [&decoder] {
      Filter* const input = decoder.filter.GetAttachedFilter();
      // The library asks for more once it has used up its window, so all of it is consumed. The
      // size is zeroed first, so that an exception can't get the same bytes consumed twice.
      if (input) input->Consume(std::exchange(decoder.window_size, 0));
      decoder.window_size = input ? input->Size() : 0;
      // Without more data the library gets an end marker and finishes the picture. The window size
      // stays 0, so TermSource consumes nothing for it.
      const bool is_at_end = decoder.window_size == 0;
      decoder.source.next_input_byte = is_at_end ? s_end_of_image : input->Begin();
      decoder.source.bytes_in_buffer = is_at_end ? sizeof s_end_of_image : decoder.window_size;
    });
    return TRUE;
  }

  static void SkipInputData(j_decompress_ptr jpeg, long count) {
    if (count <= 0) return;
    jpeg_source_mgr& source = Of(jpeg).source;
    auto rest = static_cast<std::size_t>(count);
    // At the end of the data each refill still brings two bytes, so this loop ends.
    while (rest > source.bytes_in_buffer) {
      rest -= source.bytes_in_buffer;
      FillInputBuffer(jpeg);
    }
    source.next_input_byte += rest;
    source.bytes_in_buffer -= rest;
  }

  // Leaves the filter right behind the image.
  static void TermSource(j_decompress_ptr jpeg) {
    Decoder& decoder = Of(jpeg);
    if (decoder.window_size == 0) return;
    JPEGErrors::CallFilter(reinterpret_cast<j_common_ptr>(jpeg), [&decoder] {
      // The library may not need the whole window: of 4096 bytes with 100 unread, 3996 are
      // consumed.
      const std::uint64_t used = decoder.window_size - decoder.source.bytes_in_buffer;
      decoder.window_size = 0;
      decoder.filter.GetAttachedFilter()->Consume(used);
    });
  }

  static void WatchProgress(j_common_ptr jpeg) {
    const auto decompress = reinterpret_cast<j_decompress_ptr>(jpeg);
    if (decompress->input_scan_number > s_max_scans) JPEGErrors::Fail(jpeg, "Too many scans");
    if (Of(decompress).filter.IsCancelled()) JPEGErrors::Fail(jpeg, "Cancelled");
  }

  // A scanner writes the header before it knows the height, and leaves 0 or the largest number there. The
  // library refuses both.
  void SupplyHeight(Filter& input, int height) {
    FilterReader reader(input);
    if (ReadThroughHeight(reader, head)) {
      // The high byte comes first: a height of 1100 is stored as 0x04, 0x4C.
      JOCTET* const stated = &head[head.size() - 2];
      if (!IsUsableHeight(stated[0] << 8 | stated[1])) {
        stated[0] = static_cast<JOCTET>(height >> 8);
        stated[1] = static_cast<JOCTET>(height);
      }
    }
    reader.ConsumeWindow();
    // Needed even when no height was found, because these bytes have already left the filter.
    // FillInputBuffer continues behind them.
    source.next_input_byte = head.data();
    source.bytes_in_buffer = head.size();
  }

  DCTDecode& filter;
  std::vector<JOCTET> head;  // What the library gets before the rest of the attached filter's data.
  JPEGErrors errors;
  jpeg_decompress_struct jpeg{};
  jpeg_source_mgr source{};
  jpeg_progress_mgr progress{};
  std::uint64_t window_size = 0;  // The part of the attached filter's window that the library has.
};

// Names the member that called the library in the exception. After an error the library must not be called
// again.
template <class Call>
void DCTDecode::Run(const char* function, Call&& call) {
  // True while the call runs, so an exception leaves it that way and later Process calls return 0
  // without reaching the library.
  const bool was_finished = std::exchange(m_finished, true);
  if (!mp_decoder->errors.Run(call)) {
    throw Common::Exception("false", __LINE__, "DCTDecode", function, mp_decoder->errors.GetMessage());
  }
  m_finished = was_finished;
}

DCTDecode::DCTDecode(std::unique_ptr<Filter> attached, int color_transform, int height)
    : BufFilter(std::move(attached), 0, true),
      mp_decoder(std::make_unique<Decoder>(*this)),
      m_color_transform(color_transform),
      m_height(height) {
  Run("flx::Filters::DCTDecode::DCTDecode", [this] {
    jpeg_decompress_struct& jpeg = mp_decoder->jpeg;
    // Clears the struct except for the error manager and client data, so the source and progress
    // pointers must be set after it. The memory manager exists only from here on.
    jpeg_create_decompress(&jpeg);
    jpeg.src = &mp_decoder->source;
    jpeg.progress = &mp_decoder->progress;
    jpeg.mem->max_memory_to_use = s_max_memory;
  });
}

DCTDecode::~DCTDecode() { jpeg_destroy_decompress(&mp_decoder->jpeg); }

void DCTDecode::ReadHeader() {
  // Set before the work, so a header that failed isn't tried again.
  if (std::exchange(m_has_header, true)) return;
  if (Filter* const input = GetAttachedFilter()) {
    // Some streams have a few bytes before the image.
    constexpr std::uint8_t start_of_image[] = {0xFF, 0xD8};
    const std::uint64_t size = input->Size();
    const std::uint8_t* const begin = input->Begin();
    const std::uint8_t* const end = begin + size;
    const std::uint8_t* const found = std::search(begin, end, start_of_image, start_of_image + 2);
    // Without a match the last byte stays, as it may be the first half of a marker that the next
    // window completes. Of 00 0A FF D8, the first two bytes are dropped.
    if (size > 0) input->Consume(static_cast<std::uint64_t>((found == end ? end - 1 : found) - begin));
    if (IsUsableHeight(m_height)) mp_decoder->SupplyHeight(*input, m_height);
  }

  jpeg_decompress_struct& jpeg = mp_decoder->jpeg;
  Run(s_initialize, [&jpeg] { jpeg_read_header(&jpeg, TRUE); });
  if (!jpeg.saw_Adobe_marker) {
    // An unknown transform counts as YCbCr for three components and as CMYK for four.
    const bool is_transformed = m_color_transform < 0 ? jpeg.num_components == 3 : m_color_transform != 0;
    if (jpeg.num_components == 3) jpeg.jpeg_color_space = is_transformed ? JCS_YCbCr : JCS_RGB;
    if (jpeg.num_components == 4) jpeg.jpeg_color_space = is_transformed ? JCS_YCCK : JCS_CMYK;
  }
  jpeg.do_fancy_upsampling = FALSE;
}

IRasterDecoder::Layout DCTDecode::GetLayout() {
  ReadHeader();
  const jpeg_decompress_struct& jpeg = mp_decoder->jpeg;
  return {jpeg.image_width, jpeg.image_height, static_cast<std::uint32_t>(jpeg.num_components)};
}

int DCTDecode::Reduce(int halvings) {
  ReadHeader();
  // A block of 8 by 8 can become one pixel.
  halvings = std::clamp(halvings, 0, 3);
  mp_decoder->jpeg.scale_num = 1;
  // The library rounds up: two halvings turn a width of 1001 into 251.
  mp_decoder->jpeg.scale_denom = 1U << halvings;
  return halvings;
}

void DCTDecode::Initialize() {
  ReadHeader();
  jpeg_decompress_struct& jpeg = mp_decoder->jpeg;
  Run(s_initialize, [&jpeg] { jpeg_start_decompress(&jpeg); });
  // The output size is known only after jpeg_start_decompress, which works it out from the scale:
  // 251 RGB pixels need 753 bytes.
  AllocateBuffer(std::uint64_t{jpeg.output_width} * static_cast<unsigned>(jpeg.output_components));
  ResetBuffer();
  m_initialized = true;
}

std::uint64_t DCTDecode::Process() {
  if (m_finished) return 0;
  if (!m_initialized) Initialize();
  constexpr const char* function = "flx::Filters::DCTDecode::Process";
  jpeg_decompress_struct& jpeg = mp_decoder->jpeg;
  if (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW row = mp_buf_begin;
    Run(function, [&jpeg, &row] { jpeg_read_scanlines(&jpeg, &row, 1); });
    return BufSize();
  }
  // Reads to the end of the image and has TermSource called. Run restores m_finished, so it is set
  // afterwards.
  Run(function, [&jpeg] { jpeg_finish_decompress(&jpeg); });
  m_finished = true;
  return 0;
}

}  // namespace flx::Filters
