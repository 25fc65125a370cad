/*
 * Decodes JPEG 2000 images to rows of bytes with OpenJPEG. BandedImage keeps the compressed data
 * in memory, decodes a band of rows when one of its rows is asked for, and brings the samples to
 * at most 8 bits. A JP2Impl builds pixels from them, either the bare samples or RGB, and
 * JPXDecode::Process delivers a row per call. Reduce and SelectChannels change the row size, so
 * they belong before the first Process, which allocates the buffer. JPXGetImageInfo stands apart
 * and reads the header without decoding.
 */
#include "Filters/Raster/JPXDecode.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <limits>
#include <optional>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/ChainedFilter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JP2Streams.h"

namespace flx::Filters {

namespace {

constexpr std::uint64_t s_max_row_size = std::uint64_t{1} << 30;

[[noreturn]] void FailToDecode() {
  throw Common::Exception("false", __LINE__, "JPXDecode", "flx::Filters::JPXErrorHandler::put_text",
                          "JPXDecode: An error occurred reading the image");
}

struct OpenImage {
  JP2Codec codec;
  JP2Image image;
};

// Reads the header. The samples may be those of the codestream, or what the file's palette and channel
// definitions make of them.
OpenImage ReadHeader(opj_stream_t* stream, bool is_file, bool raw_samples, int thread_count,
                     int dropped_levels = 0) {
  OpenImage open;
  open.codec.reset(opj_create_decompress(is_file ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  parameters.cp_reduce = static_cast<OPJ_UINT32>(dropped_levels);
  if (raw_samples) parameters.flags |= OPJ_DPARAMETERS_IGNORE_PCLR_CMAP_CDEF_FLAG;
  opj_image_t* image = nullptr;
  // The threads have to be set after the set-up and before the header is read. Without strict
  // mode, a truncated codestream still gives what it holds.
  const bool ok = open.codec && opj_setup_decoder(open.codec.get(), &parameters) &&
                  opj_decoder_set_strict_mode(open.codec.get(), OPJ_FALSE) &&
                  (thread_count <= 1 || opj_codec_set_threads(open.codec.get(), thread_count)) &&
                  opj_read_header(stream, open.codec.get(), &image);
  open.image.reset(image);
  if (!ok || !image || image->numcomps == 0) FailToDecode();
  return open;
}

bool Contains(std::span<const std::uint8_t> bytes, std::string_view name) {
  return std::search(bytes.begin(), bytes.end(), name.begin(), name.end()) != bytes.end();
}

// What stands in front of the codestream, and a little more. Data that are no JP2 file end early.
std::vector<std::uint8_t> ReadBoxes(Filter& input) {
  constexpr std::size_t block_size = 4096;
  FilterReader reader(input);
  std::vector<std::uint8_t> boxes;
  // The loop ends at a short read, at the codestream box, or after the first block when that lacks
  // the signature. The second block is searched from byte 4093, three before its start.
  for (std::size_t size = block_size; size == block_size;) {
    const std::size_t old_size = boxes.size();
    boxes.resize(old_size + block_size);
    size = reader.Read(std::span(boxes).subspan(old_size));
    boxes.resize(old_size + size);
    // A name may lie across two blocks.
    if (Contains(std::span(boxes).subspan(old_size - std::min<std::size_t>(old_size, 3)), "jp2c")) break;
    if (!Contains(std::span(boxes).first(std::min<std::size_t>(boxes.size(), 8)), "jP  ")) break;
  }
  reader.ConsumeWindow();
  return boxes;
}

// Converts samples of any depth to a few bits.
class SampleScale {
public:
  // Fills a table with the scaled value of each possible sample, unless the last call had the same
  // depth, sign and bits, as is usual from row to row. Signed samples are moved up to start at 0:
  // 8-bit ones, from -128, get an offset of 128. At least one bit of depth keeps m_max, the
  // divisor, above 0. For 12 bits to 8, sample 2048 gives (2048 * 255 + 2047) / 4095 = 128.
  void Prepare(const opj_image_comp_t& component, int bits) {
    const int depth = std::clamp<int>(static_cast<int>(component.prec), 1, 38);
    const std::int64_t offset = component.sgnd ? std::int64_t{1} << (depth - 1) : 0;
    if (depth == m_depth && offset == m_offset && bits == m_bits) return;
    m_depth = depth;
    m_offset = offset;
    m_bits = bits;
    // Deeper samples lose their low bits, which keeps the table at 65536 entries or fewer: 20 bits
    // are shifted by 4.
    m_shift = std::max(depth - max_table_bits, 0);
    m_max = (std::int64_t{1} << (depth - m_shift)) - 1;
    m_table.resize(static_cast<std::size_t>(m_max + 1));
    const std::int64_t scaled_max = (1 << bits) - 1;
    for (std::int64_t i = 0; i <= m_max; ++i)
      m_table[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>((i * scaled_max + m_max / 2) / m_max);
  }
  std::uint8_t operator()(std::int32_t sample) const {
    // The sum has 64 bits and can't overflow. Damaged data may hold samples outside their depth,
    // and the clamp keeps them within the table.
    return m_table[static_cast<std::size_t>(
        std::clamp<std::int64_t>((sample + m_offset) >> m_shift, 0, m_max))];
  }

  void Convert(std::span<const std::int32_t> samples, std::uint8_t* __restrict out, std::size_t step) const {
    for (const std::int32_t sample : samples) {
      *out = (*this)(sample);
      out += step;
    }
  }

private:
  static constexpr int max_table_bits = 16;
  int m_depth = 0;
  int m_bits = 0;
  int m_shift = 0;
  std::int64_t m_offset = 0;
  std::int64_t m_max = 0;
  std::vector<std::uint8_t> m_table;
};

// An image that is decoded in bands of rows, so that a huge one doesn't fill the memory. Its size is that of
// the first component; the others may have fewer or more samples.
class BandedImage {
public:
  BandedImage(Filter& input, bool raw_samples, const Cancellable& decoder)
      : m_decoder(decoder), m_raw_samples(raw_samples), m_data(first_size, false) {
    // All the compressed data are copied, because Open reads them from the start again for later
    // bands and other options.
    FilterWriter writer(m_data);
    FilterReader reader(input);
    writer.WriteFilter(reader);
    writer.Flush();
    reader.ConsumeWindow();
    m_data.SetAsInputFilter();
    const std::span<const std::uint8_t> data = m_data.GetData();
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    // The signature box has a length of four bytes before its type, so the type stands at byte 4.
    // Without it the data are taken as a bare codestream.
    m_is_file = text.substr(0, 12).find("jP  ") == 4;
    const std::string_view boxes = text.substr(0, text.find("jp2c"));
    m_has_palette = m_is_file && boxes.find("pclr") != std::string_view::npos;
    m_defines_channels = m_has_palette || (m_is_file && boxes.find("cdef") != std::string_view::npos);
    Open();
    const opj_image_t& image = *m_open.image;
    m_x0 = image.x0, m_y0 = image.y0, m_x1 = image.x1, m_y1 = image.y1;
    m_dx = image.comps[0].dx, m_dy = image.comps[0].dy;
    // Components start and end at multiples of their distance on the grid, rounded up. From 1 to
    // 10 with a distance of 2, that is samples 1 to 4, so the width is 5 - 1 = 4.
    m_left = DivideUp(m_x0, m_dx);
    m_top = DivideUp(m_y0, m_dy);
    m_width = DivideUp(m_x1, m_dx) - m_left;
    m_height = DivideUp(m_y1, m_dy) - m_top;
    m_component_count = image.numcomps;
    ReadTiles();
  }

  // Rows and columns are those of the reduced image.
  int Reduce(int halvings) {
    // The mean of two palette indexes means nothing.
    m_halvings = m_dropped_levels = m_has_palette ? 0 : std::clamp(halvings, 0, m_wavelet_levels);
    // The codec was opened for the full size, so it counts as used, and DecodeBand opens it again
    // with the new level count.
    m_used = m_used || m_halvings > 0;
    return m_halvings;
  }
  std::int64_t Width() const { return DivideUp(m_width, std::int64_t{1} << m_halvings); }
  std::int64_t Height() const { return DivideUp(m_height, std::int64_t{1} << m_halvings); }
  // Of the codestream.
  std::uint32_t ComponentCount() const { return m_component_count; }
  // Marking the codec as used makes DecodeBand open it again, this time with the palette.
  void ApplyPalette() { m_raw_samples = false, m_used = true; }

  // The decoded part of the image that holds this row.
  const opj_image_t& GetBand(std::int64_t y) {
    const std::int64_t grid_y = GridY(y);
    // The image stays valid until a row outside this band is asked for, which decodes into it or
    // replaces it.
    if (grid_y >= m_band_begin && grid_y < m_band_end) return *m_open.image;
    // A tile may have fewer levels than the header says. Its samples are then picked from all.
    bool ok = DecodeBand(grid_y);
    // The exchange sets the level count to 0, so there is one retry at most. m_halvings stays, so
    // the output size doesn't change and CopySamples steps over samples instead. The failed call
    // left m_band_end at 0, which makes the retry open the codec again.
    if (!ok && std::exchange(m_dropped_levels, 0) > 0) ok = DecodeBand(grid_y);
    if (!ok) FailToDecode();
    return *m_open.image;
  }

  // Writes a row's samples of one component, each `step` bytes after the last. 0 bits don't scale them.
  void CopySamples(std::uint32_t component, std::int64_t y, int bits, std::uint8_t* out, std::size_t step) {
    // GetBand has to come first, as it may set m_dropped_levels to 0, and the distances below
    // depend on that.
    const opj_image_comp_t& samples = GetBand(y).comps[component];
    if (m_scales.size() <= component) m_scales.resize(component + 1);
    SampleScale& scale = m_scales[component];
    // With 0 bits, samples of up to 8 bits keep their value and deeper ones are brought to 8.
    scale.Prepare(samples, bits == 0 ? std::clamp(static_cast<int>(samples.prec), 1, 8) : bits);
    // Distances between samples and between pixels, on the grid.
    const std::int64_t dx = std::int64_t{samples.dx} << m_dropped_levels, pixel_dx = m_dx << m_halvings;
    const std::int64_t dy = std::int64_t{samples.dy} << m_dropped_levels;
    const std::int64_t level_scale = std::int64_t{1} << m_dropped_levels;
    // The row within the band. For a component with dy 2, grid row 1030 is its sample row 515; in
    // a band that starts at grid row 1024, y0 is 512, which leaves row 3. The clamp repeats the
    // edge where a component has fewer rows.
    const std::int64_t row =
        std::clamp<std::int64_t>(GridY(y) / dy - DivideUp(samples.y0, level_scale), 0, samples.h - 1);
    const std::int32_t* const data = samples.data + row * samples.w;
    const std::int64_t grid_x = RoundUp(m_left, m_halvings) * m_dx, last = samples.w - 1, width = Width();
    std::int64_t column = grid_x / dx - DivideUp(samples.x0, level_scale);
    if (dx == pixel_dx && column == 0 && width <= samples.w)
      return scale.Convert({data, data + width}, out, step);
    std::int64_t past = grid_x % dx;  // How far the pixel is past that column's start, on the grid.
    for (std::int64_t x = 0; x < width; ++x, out += step) {
      *out = scale(data[std::clamp<std::int64_t>(column, 0, last)]);
      // Advances without a division. With dx 2 and pixels 1 apart, the columns go 0, 0, 1, 1; with
      // dx 1 and pixels 4 apart, they go 0, 4, 8.
      for (past += pixel_dx; past >= dx; past -= dx) ++column;
    }
  }

private:
  static constexpr std::uint64_t first_size = 32768;
  static constexpr int max_halvings = 8;
  // Samples take 4 bytes, so a band is limited to 1 GiB, or 268435456 samples.
  static constexpr std::int64_t max_band_samples = (std::int64_t{1} << 30) / sizeof(OPJ_INT32);

  static std::int64_t DivideUp(std::int64_t a, std::int64_t b) { return (a + b - 1) / b; }

  static std::int64_t RoundUp(std::int64_t a, int bits) {
    return DivideUp(a, std::int64_t{1} << bits) << bits;
  }

  std::int64_t GridY(std::int64_t y) const {
    // Reduced rows lie at multiples of 2^m_halvings. Rows 3 to 7 halved once lie at 4 and 6, but
    // Height gives 3, so the third one, at 8, is pulled back to 6.
    const std::int64_t row = RoundUp(m_top, m_halvings) + (y << m_halvings);
    // An image that doesn't start at the origin may have a reduced row less than it delivers.
    const std::int64_t last_row = (m_top + m_height - 1) >> m_halvings << m_halvings;
    // Rounding down can leave the image: a single row 3 halved twice gives last_row 0, and m_y0
    // brings it back.
    return std::max(std::min(row, last_row) * m_dy, m_y0);
  }

  void Open() {
    constexpr std::size_t worth_threads = 1 << 16;
    const int thread_count = m_data.GetData().size() < worth_threads || !opj_has_thread_support()
                                 ? 1
                                 : static_cast<int>(std::min(8u, std::thread::hardware_concurrency()));
    m_data.Seek(0, Filter::e_begin);
    m_open = {};
    m_stream.emplace(m_data, m_data.GetData().size(), &m_decoder);
    m_open = ReadHeader(m_stream->GetStream(), m_is_file, m_raw_samples, thread_count, m_dropped_levels);
    m_used = false;
  }

  void ReadTiles() {
    opj_codestream_info_v2_t* info = opj_get_cstr_info(m_open.codec.get());
    if (!info) FailToDecode();
    m_tile_top = info->ty0;
    m_tile_height = std::max<std::int64_t>(info->tdy, 1);
    m_is_one_tile = info->tw == 1 && info->th == 1;
    const opj_tccp_info_t* const components = info->m_default_tile_info.tccp_info;
    m_wavelet_levels = components ? max_halvings : 0;
    // Ends with the fewest levels of any component, since the reduction is applied to all of them.
    // 6 resolutions are 5 halvings, and max_halvings is the most.
    for (std::uint32_t i = 0; components && i < info->nbcomps; ++i)
      m_wavelet_levels = std::clamp(static_cast<int>(components[i].numresolutions) - 1, 0, m_wavelet_levels);
    opj_destroy_cstr_info(&info);
  }

  bool DecodeBand(std::int64_t grid_y) {
    // Samples to decode per grid row, counted as if no component had fewer than the grid. Each
    // dropped level halves both directions and so quarters them: 8000 columns of 3 components give
    // 24000, or 6000 with one level dropped.
    const std::int64_t row_samples = (m_x1 - m_x0) * m_component_count >> 2 * m_dropped_levels;
    const std::int64_t end = FindBandEnd(grid_y, row_samples);
    if (row_samples * (end - grid_y) > max_band_samples) FailToDecode();

    if (m_used && !(m_band_end > 0 && CanContinue())) Open();
    m_used = true;
    // Cleared first, so that after a failure GetBand can't deliver a stale band and the next
    // attempt opens the codec again.
    m_band_begin = m_band_end = 0;
    const auto at = [](std::int64_t position) { return static_cast<OPJ_INT32>(position); };
    opj_image_t* const image = m_open.image.get();
    const bool ok = opj_set_decode_area(m_open.codec.get(), image, at(m_x0), at(grid_y), at(m_x1), at(end)) &&
                    opj_decode(m_open.codec.get(), m_stream->GetStream(), image);
    // A tolerant decoder may report success without samples. CopySamples relies on data and on at
    // least one row and column, for its clamps.
    const bool has_samples = ok && std::all_of(image->comps, image->comps + image->numcomps,
                                               [](const opj_image_comp_t& component) {
                                                 return component.data && component.w > 0 && component.h > 0;
                                               });
    if (!has_samples) return false;
    m_band_begin = grid_y;
    m_band_end = end;
    return true;
  }

  // Bands end where tiles do, unless these are huge: tiles are decoded again for each band.
  std::int64_t FindBandEnd(std::int64_t grid_y, std::int64_t row_samples) const {
    // 512 decoded rows, whatever the level: with one level dropped they cover 1024 grid rows.
    const std::int64_t band_height = std::int64_t{512} << m_dropped_levels;
    constexpr std::int64_t small_image = 1 << 22;
    constexpr std::int64_t large_tiles = 1 << 26;
    if (row_samples * (m_y1 - m_y0) <= small_image) return m_y1;
    const std::int64_t tile_begin = grid_y - (grid_y - m_tile_top) % m_tile_height;
    // As many whole tiles as fit the band height, but at least one: of tiles with 200 rows, two
    // make a band of 400.
    const std::int64_t tile_rows = std::max<std::int64_t>(band_height / m_tile_height, 1) * m_tile_height;
    const std::int64_t end = std::min(tile_begin + tile_rows, m_y1);
    if (!m_is_one_tile && row_samples * (end - grid_y) <= large_tiles) return end;
    // Otherwise the band ends at the next multiple of the band height, so grid row 700 gives 1024.
    return std::min(end, grid_y - grid_y % band_height + band_height);
  }

  // The library decodes further areas of the same tile, but forgets the file's channels after the first one.
  bool CanContinue() const { return m_is_one_tile && (m_raw_samples || !m_defines_channels); }

  const Cancellable& m_decoder;
  bool m_raw_samples;
  MemoryFilter m_data;
  bool m_is_file = false;
  bool m_has_palette = false, m_defines_channels = false;
  std::optional<LumoraJP2InputFilter> m_stream;
  OpenImage m_open;
  // Set when the codec has decoded something or was opened with options that no longer hold.
  bool m_used = false;

  // On the grid that all components share.
  std::int64_t m_x0 = 0, m_y0 = 0, m_x1 = 0, m_y1 = 0;
  std::int64_t m_dx = 1, m_dy = 1;
  std::int64_t m_tile_top = 0, m_tile_height = 1;
  bool m_is_one_tile = true;
  std::int64_t m_band_begin = 0, m_band_end = 0;
  // In pixels of the first component.
  std::int64_t m_left = 0, m_top = 0, m_width = 0, m_height = 0;
  std::uint32_t m_component_count = 0;
  // How often the image is halved: at most, in the rows delivered, and by the library.
  int m_wavelet_levels = 0, m_halvings = 0, m_dropped_levels = 0;
  std::vector<SampleScale> m_scales;
};

}  // namespace

// What decodes an image for JPXDecode.
class JP2Impl {
public:
  virtual ~JP2Impl() = default;
  // Fills a row. Returns false when there is none left.
  bool Process(std::uint8_t* row) {
    if (m_row >= m_image->Height()) return false;
    FillRow(m_row++, row);
    return true;
  }

  BandedImage& GetImage() { return *m_image; }
  std::uint64_t RowSize() const { return static_cast<std::uint64_t>(m_image->Width()) * PixelSize(); }
  std::uint64_t PixelSize() const {
    return m_channels == JPXDecode::Channels::e_opacity ? 1 : m_bytes_per_pixel;
  }
  void SelectChannels(JPXDecode::Channels channels) { m_channels = channels; }

protected:
  virtual void FillRow(std::int64_t y, std::uint8_t* row) = 0;
  // Of the component, if the image has it.
  void CopyOpacity(std::uint32_t component, std::int64_t y, std::uint8_t* row) {
    // The count is taken from the decoded band, because a palette can change it. Without that
    // component, the image is opaque.
    if (component < m_image->GetBand(y).numcomps) return m_image->CopySamples(component, y, 8, row, 1);
    std::fill_n(row, m_image->Width(), std::uint8_t{255});
  }

  std::optional<BandedImage> m_image;
  std::uint64_t m_bytes_per_pixel = 0;
  JPXDecode::Channels m_channels = JPXDecode::Channels::e_on_white;

private:
  std::int64_t m_row = 0;
};

// Delivers the samples as they are.
class JP2StripeImpl : public JP2Impl {
public:
  JP2StripeImpl(const Cancellable& decoder, Filter* stm, int component_count, int bits_per_component);

private:
  void FillRow(std::int64_t y, std::uint8_t* row) override;

  int m_bits;
};

JP2StripeImpl::JP2StripeImpl(const Cancellable& decoder, Filter* stm, int component_count,
                             int bits_per_component)
    : m_bits(std::clamp(bits_per_component, 0, 8)) {
  FLX_CHECK(stm, "NULL stream");
  m_image.emplace(*stm, true, decoder);
  m_bytes_per_pixel =
      component_count > 0 ? static_cast<std::uint64_t>(component_count) : m_image->ComponentCount();
  // More colours than components: a palette makes them.
  if (m_bytes_per_pixel > m_image->ComponentCount()) m_image->ApplyPalette();
}

void JP2StripeImpl::FillRow(std::int64_t y, std::uint8_t* row) {
  if (m_channels == JPXDecode::Channels::e_opacity) return CopyOpacity(m_bytes_per_pixel, y, row);
  const opj_image_t& band = m_image->GetBand(y);
  // Components that the image lacks aren't written, so their bytes keep the 0 with which Process
  // fills the new buffer.
  const std::uint64_t component_count = std::min<std::uint64_t>(band.numcomps, m_bytes_per_pixel);
  for (std::uint32_t i = 0; i < component_count; ++i)
    m_image->CopySamples(i, y, m_bits, row + i, m_bytes_per_pixel);
}

// Renders the image as RGB on white.
class JP2CompImpl : public JP2Impl {
public:
  JP2CompImpl(const Cancellable& decoder, Filter* stm, bool four_byte_pixels, int component_count,
              bool is_premultiplied);

private:
  enum class Model { e_gray, e_rgb, e_ycc, e_cmyk };

  void FillRow(std::int64_t y, std::uint8_t* row) override;
  void FindChannels(const opj_image_t& image);
  void ConvertPixel(const std::uint8_t* samples, std::uint8_t* pixel) const;

  const bool m_expects_cmyk;
  Model m_model = Model::e_gray;
  std::vector<std::uint32_t> m_components;  // Components; the opacity is the last one.
  bool m_has_opacity = false;
  bool m_is_premultiplied;
  std::vector<std::uint8_t> m_samples;
};

JP2CompImpl::JP2CompImpl(const Cancellable& decoder, Filter* stm, bool four_byte_pixels, int component_count,
                         bool is_premultiplied)
    : m_expects_cmyk(component_count == 4), m_is_premultiplied(is_premultiplied) {
  FLX_CHECK(stm, "NULL stream");
  m_image.emplace(*stm, false, decoder);
  m_bytes_per_pixel = four_byte_pixels ? 4 : 3;
}

void JP2CompImpl::FillRow(std::int64_t y, std::uint8_t* row) {
  const opj_image_t& band = m_image->GetBand(y);
  // Waits for a decoded band, because the palette and channel definitions are applied by decoding,
  // not by reading the header.
  if (m_components.empty()) FindChannels(band);
  // Without opacity, band.numcomps is an index past the last component, so CopyOpacity fills the
  // row with 255.
  if (m_channels == JPXDecode::Channels::e_opacity)
    return CopyOpacity(m_has_opacity ? m_components.back() : band.numcomps, y, row);
  const std::size_t count = m_components.size();
  const bool is_plain_rgb = m_model == Model::e_rgb && !m_has_opacity && m_bytes_per_pixel == 3;
  std::uint8_t* const samples = is_plain_rgb ? row : m_samples.data();
  for (std::size_t i = 0; i < count; ++i) m_image->CopySamples(m_components[i], y, 8, samples + i, count);
  if (is_plain_rgb) return;
  for (std::size_t i = 0; i < m_samples.size(); i += count, row += m_bytes_per_pixel)
    ConvertPixel(samples + i, row);
}

void JP2CompImpl::FindChannels(const opj_image_t& image) {
  std::optional<std::uint32_t> opacity;
  for (std::uint32_t i = 0; i < image.numcomps; ++i) {
    if (image.comps[i].alpha == 0) {
      m_components.push_back(i);
    } else if (!opacity) {
      opacity = i;
      m_is_premultiplied |= image.comps[i].alpha == 2;
    }
  }
  const std::size_t color_count = m_components.size();
  const bool has_cmyk_profile = image.icc_profile_buf && image.icc_profile_len >= 20 &&
                                std::memcmp(image.icc_profile_buf + 16, "CMYK", 4) == 0;
  // Four colours without any of these signs are treated as RGB or YCC, and the fourth is dropped.
  if (color_count >= 4 && (image.color_space == OPJ_CLRSPC_CMYK || has_cmyk_profile || m_expects_cmyk)) {
    m_model = Model::e_cmyk;
  } else if (color_count >= 3) {
    // Only YCC has use for colours with fewer samples, so bare codestreams need no other sign of it.
    const bool has_less_color = image.comps[m_components[1]].dx > image.comps[m_components[0]].dx;
    const bool is_ycc = image.color_space == OPJ_CLRSPC_SYCC || image.color_space == OPJ_CLRSPC_EYCC ||
                        (has_less_color && image.color_space != OPJ_CLRSPC_SRGB);
    m_model = is_ycc ? Model::e_ycc : Model::e_rgb;
  }
  m_components.resize(m_model == Model::e_cmyk   ? 4
                      : m_model == Model::e_gray ? std::min<std::size_t>(color_count, 1)
                                                 : 3);
  // When the image has nothing but opacity, that component ends up first and is drawn as gray.
  m_has_opacity = opacity && !m_components.empty();
  if (opacity) m_components.push_back(*opacity);
  m_samples.resize(m_image->Width() * m_components.size());
}

void JP2CompImpl::ConvertPixel(const std::uint8_t* samples, std::uint8_t* pixel) const {
  const auto set = [pixel](int red, int green, int blue) {
    pixel[0] = static_cast<std::uint8_t>(std::clamp(red, 0, 255));
    pixel[1] = static_cast<std::uint8_t>(std::clamp(green, 0, 255));
    pixel[2] = static_cast<std::uint8_t>(std::clamp(blue, 0, 255));
  };
  switch (m_model) {
    case Model::e_gray:
      set(samples[0], samples[0], samples[0]);
      break;
    case Model::e_rgb:
      set(samples[0], samples[1], samples[2]);
      break;
    case Model::e_ycc: {
      // In 1/65536; the offset rounds.
      const int y = samples[0] * 65536 + 32768;
      const int blue = samples[1] - 128;
      const int red = samples[2] - 128;
      set((y + 91881 * red) >> 16, (y - 22554 * blue - 46802 * red) >> 16, (y + 116130 * blue) >> 16);
      break;
    }
    case Model::e_cmyk: {
      const int light = 255 - samples[3];
      // Black dims what the ink leaves, and 127 rounds the division: no ink with black 55 gives
      // (255 * 200 + 127) / 255 = 200.
      const auto mix = [light](int ink) { return ((255 - ink) * light + 127) / 255; };
      set(mix(samples[0]), mix(samples[1]), mix(samples[2]));
      break;
    }
  }
  const int opacity = m_has_opacity ? samples[m_components.size() - 1] : 255;
  if (m_bytes_per_pixel == 4) {
    pixel[3] = static_cast<std::uint8_t>(opacity);
  } else if (m_channels == JPXDecode::Channels::e_colors) {
    // Undoes the multiplication: 64 at opacity 128 becomes 127. At opacity 0 there is nothing to
    // divide by, so the colours stay.
    for (int i = 0; i < 3 && m_is_premultiplied && opacity > 0; ++i)
      pixel[i] = static_cast<std::uint8_t>(std::min(pixel[i] * 255 / opacity, 255));
  } else if (opacity != 255) {
    for (int i = 0; i < 3; ++i) {
      // Adds the white that shows through. Colour 100 at opacity 128 gives (12800 + 127) / 255 =
      // 50, and 127 more make 177. The limit catches premultiplied colours above their opacity.
      const int color = m_is_premultiplied ? pixel[i] : (pixel[i] * opacity + 127) / 255;
      pixel[i] = static_cast<std::uint8_t>(std::min(color + 255 - opacity, 255));
    }
  }
}

JPXDecode::JPXDecode(std::unique_ptr<Filter> attached, int component_count, bool four_byte_pixels,
                     int bits_per_component, bool has_decode_array, bool is_premultiplied)
    : BufFilter(std::move(attached), 0, true) {
  // With a decode array, or with one or two components, the caller gets samples without
  // conversion; in the other cases, including a count of 0, it gets RGB.
  if (has_decode_array || component_count == 1 || component_count == 2) {
    mp_impl =
        std::make_unique<JP2StripeImpl>(*this, GetAttachedFilter(), component_count, bits_per_component);
  } else {
    mp_impl = std::make_unique<JP2CompImpl>(*this, GetAttachedFilter(), four_byte_pixels, component_count,
                                            is_premultiplied);
  }
  if (mp_impl->RowSize() > s_max_row_size) FailToDecode();
}

JPXDecode::~JPXDecode() = default;

IRasterDecoder::Layout JPXDecode::GetLayout() {
  const BandedImage& image = mp_impl->GetImage();
  return {static_cast<std::uint32_t>(image.Width()), static_cast<std::uint32_t>(image.Height()),
          static_cast<std::uint32_t>(mp_impl->PixelSize())};
}

int JPXDecode::Reduce(int halvings) { return mp_impl->GetImage().Reduce(halvings); }

void JPXDecode::SelectChannels(Channels channels) { mp_impl->SelectChannels(channels); }

std::uint64_t JPXDecode::Process() {
  if (m_done) return 0;
  if (BufSize() == 0) {
    AllocateBuffer(mp_impl->RowSize());
    std::fill(mp_buf_begin, mp_buf_end, 0);
  }
  // An exception ends the image instead of reaching the caller. Cancelling ends it the same way,
  // but doesn't count as a failure.
  try {
    if (mp_impl->Process(mp_buf_begin)) return BufSize();
  } catch (const std::exception&) {
    // The rows before are worth showing.
    m_has_failed = !IsCancelled();
  }
  m_done = true;
  return 0;
}

bool JPXGetImageInfo(Filter& input, std::uint32_t& width, std::uint32_t& height,
                     std::uint32_t& component_count, std::uint32_t& bit_depth) {
  width = height = component_count = bit_depth = 0;
  try {
    const std::vector<std::uint8_t> boxes = ReadBoxes(input);
    // The boxes were taken from the input to look for a palette, so the chain plays them back
    // before the rest of it.
    ExtBufInputFilter start(boxes);
    ChainedFilter file({&start, &input});
    LumoraJP2InputFilter stream(file, std::numeric_limits<std::int32_t>::max());
    const OpenImage open = ReadHeader(stream.GetStream(), true, true, 1);
    const opj_image_comp_t& component = open.image->comps[0];
    width = component.w;
    height = component.h;
    // The numbers of palette entries are no colours. The decoder makes RGB of them.
    component_count = Contains(boxes, "pclr") ? 3 : open.image->numcomps;
    bit_depth = component.prec;
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

}  // namespace flx::Filters
