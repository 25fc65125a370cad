/*
 * Describes an image or its mask as a stack of levels, each half as wide and high as the one
 * before, and works out how to decode, convert and address them. The main constructor chooses the
 * stream; Init then opens it, lets the decoder correct the dictionary and derives the flags and
 * the channel count. These decide the converter, the row size and the offsets of the levels.
 * TakeImageData gives the data away, and it can be reopened until ReleaseSources. A handle keeps
 * the image's mutex locked from its creation until Unlock or its end.
 */
#include "PDF/Image/Draw/CachedImage.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Raster/JPXDecode.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Image/Convert/BitExpansion.h"
#include "PDF/Image/Convert/Image2CMYK.h"
#include "PDF/Image/Convert/Image2CMYKA.h"
#include "PDF/Image/Convert/Image2DeviceN.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/Image/Draw/SliceRows.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/StoredSamples.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

constexpr std::uint64_t s_row_alignment = 16;
constexpr std::uint64_t s_memory_budget = 100 << 20;
// Smaller levels aren't worth their while.
constexpr double s_smallest_level = 1024;
constexpr std::uint32_t s_smallest_side = 25;

class Image2BGR final : public OpaqueConverter {
public:
  explicit Image2BGR(ImageSource source)
      : OpaqueConverter("Image2RGB", std::move(source), PixelColor::bgr, true) {}
};

bool BitDepthIsOk(std::uint32_t bits) { return ToBitsPerComponent(static_cast<int>(bits)) > 0; }

std::uint32_t ToUnsigned(std::int32_t value) { return static_cast<std::uint32_t>(std::max(value, 0)); }

std::uint64_t AlignRow(std::uint64_t size) {
  // 17 becomes 32, while 16 and 0 stay as they are.
  return (size + s_row_alignment - 1) / s_row_alignment * s_row_alignment;
}

// ceil(size / 2^level)
std::uint64_t Halve(std::uint64_t size, std::uint32_t level) {
  // 5 at level 1 is (5 + 1) >> 1 = 3, so an odd last row or column is kept.
  return (size + (std::uint64_t{1} << level) - 1) >> level;
}

// How often something can be halved until it is this fraction of its size.
double GetHalvings(double fraction) { return std::max(0.0, std::log2(1 / fraction)); }

}  // namespace

CachedImage::CachedImage() : m_mutex(std::make_shared<std::mutex>()) {}

// Covers three cases: the image itself, opacity stored among its own samples, and a mask in a
// stream of its own. The flags that tell them apart are set ahead of Init, which reads them.
CachedImage::CachedImage(const ImageBase& source, std::uint32_t out_comp_num, bool is_child_mask,
                         bool keep_spots)
    : m_cs(source.GetImageColorSpace()),
      m_image_obj(source.GetSDFObj()),
      m_out_comp_num(out_comp_num),
      m_mutex(std::make_shared<std::mutex>()) {
  if (keep_spots) m_flags |= e_keep_spots;
  if (HasOpacityInData(source))
    m_flags |= e_opacity_in_data | (is_child_mask ? e_soft_mask : e_has_soft_mask);
  if (!is_child_mask || HasFlag(e_opacity_in_data)) {
    if (source.IsImageMask()) m_flags |= e_image_mask;
    Init(source);
    return;
  }
  // From here on the object is the mask, so ReopenImageData opens that and not the image.
  m_image_obj = FindMaskStream(source);
  FLX_CHECK(m_image_obj, "The image has no mask");
  const Image mask(m_image_obj);
  m_flags |= source.IsImageMask() || mask.IsImageMask() ? e_image_mask : e_soft_mask;
  Init(mask);
}

bool CachedImage::HasChildMask(const ImageBase& source) {
  return FindMaskStream(source) || HasOpacityInData(source);
}

// The order matters: the decoder may change the depth, components and colour space, so these are
// checked and turned into flags after AdoptDecoderLayout. CountChannels comes last, as it needs
// the flags and the spot count.
void CachedImage::Init(const ImageBase& source) {
  if (HasFlag(e_image_mask | e_soft_mask)) m_cs = ColorSpace::CreateDeviceGray();
  if (source.IsImageInterpolate()) m_flags |= e_interpolate;
  m_width = ToUnsigned(source.GetImageWidth());
  m_height = ToUnsigned(source.GetImageHeight());
  m_comp_num = ToUnsigned(m_cs.GetComponentNum());
  m_raw_bits_per_comp = ToUnsigned(source.GetBitsPerComponent());
  // Opacity taken out of the image's own data isn't described by /Decode, which is for the
  // colours.
  if (!HasFlag(e_opacity_in_data) || !HasFlag(e_soft_mask)) m_decode = source.GetDecodeArray();
  m_data = OpenData(source);
  AdoptDecoderLayout();
  FLX_CHECK(BitDepthIsOk(m_raw_bits_per_comp), "Disallowed bit depth");
  m_cs_type = m_cs.GetType();
  // A pair for each component is needed, so 6 numbers for RGB. Shorter arrays are dropped as a
  // whole.
  if (m_decode && (!m_decode->IsArray() || m_decode->Size() < 2 * ToUnsigned(m_cs.GetComponentNum())))
    m_decode = nullptr;
  SetColorFlags();
  if (!HasFlag(e_image_mask | e_soft_mask)) SetMaskFlags(source);
  m_spot_num = GetSpotColorantCount();
  m_channels = CountChannels();
}

std::unique_ptr<Filters::Filter> CachedImage::OpenData(const ImageBase& source) const {
  using Filters::JPXDecode;
  std::unique_ptr<Filters::Filter> data = source.GetImageData();
  // The same stream serves twice: once for the colours and once, in the object for the child mask,
  // for the opacity.
  if (auto* const jpx = HasFlag(e_opacity_in_data) ? dynamic_cast<JPXDecode*>(data.get()) : nullptr)
    jpx->SelectChannels(HasFlag(e_soft_mask) ? JPXDecode::Channels::e_opacity
                                             : JPXDecode::Channels::e_colors);
  return data;
}

void CachedImage::AdoptDecoderLayout() {
  const auto layout = GetStoredLayout(m_data.get(), m_width, m_height);
  if (!layout) return;
  m_width = layout->width;
  m_height = layout->height;
  m_raw_bits_per_comp = 8;
  // exchange stores the new count and yields the old one. If they agree, the colour space of the
  // dictionary still fits; masks stay gray in any case.
  if (std::exchange(m_comp_num, layout->components) == layout->components ||
      HasFlag(e_image_mask | e_soft_mask))
    return;
  // A space with 1 component can't read, say, 3, and /Decode was meant for the old space.
  m_cs = GetDeviceSpace(m_comp_num);
  m_decode = nullptr;
}

void CachedImage::SetColorFlags() {
  if (HasFlag(e_image_mask) && m_raw_bits_per_comp == 1) {
    m_flags |= e_one_bit;
    return;
  }
  ColorSpace space = m_cs;
  // An Indexed image is judged by its palette, so one with gray entries counts as gray.
  if (space.GetType() == ColorSpace::e_indexed) {
    m_flags |= e_indexed;
    space = space.GetBaseColorSpace();
  }
  const ColorSpace::Type type = space.GetType();
  if (type == ColorSpace::e_device_gray || type == ColorSpace::e_cal_gray) {
    m_flags |= e_gray;
    if (m_raw_bits_per_comp == 1) m_flags |= e_one_bit;
  }
  if ((type == ColorSpace::e_separation || type == ColorSpace::e_device_n) && space.IsNone())
    m_flags |= e_paints_nothing;
}

void CachedImage::SetMaskFlags(const ImageBase& source) {
  if (const SDF::Obj* const stream = FindMaskStream(source)) {
    m_flags |= stream == source.GetSoftMask() ? e_has_soft_mask : e_has_mask;
    return;
  }
  SDF::Obj* const mask = source.GetMask();
  // The key needs a lowest and a highest value for each component; other lengths are ignored.
  if (mask && mask->IsArray() && mask->Size() == std::size_t{2} * m_comp_num) {
    m_color_key = mask;
    // Alpha needs a channel of its own, so a pixel no longer fits in one bit.
    m_flags = (m_flags | e_color_key) & ~e_one_bit;
  }
}

std::uint32_t CachedImage::GetSpotColorantCount() const {
  const ColorSpace space = m_cs.GetType() == ColorSpace::e_indexed ? m_cs.GetBaseColorSpace() : m_cs;
  if (space.GetType() == ColorSpace::e_device_n) return ToUnsigned(space.GetComponentNum());
  return space.GetType() == ColorSpace::e_separation ? 1 : 0;
}

std::uint32_t CachedImage::CountChannels() const {
  // Spots replace the output colours: 5 colorants give 5 channels, or 6 with a colour key. The key
  // is tested before gray, so a gray image with a key is stored as full colour plus alpha.
  const std::uint32_t colors = HasFlag(e_keep_spots) && m_spot_num > 0 ? m_spot_num : m_out_comp_num;
  if (HasFlag(e_color_key)) return colors + 1;
  return HasFlag(e_gray | e_one_bit) ? 1 : colors;
}

// Tests in the same order as CountChannels, because the format must agree with m_channels. With a
// colour key that count includes alpha, so 4 means BGR and alpha.
CachedImage::PixelFormat CachedImage::GetPixelFormat() const {
  const bool has_spots = HasFlag(e_keep_spots) && m_spot_num > 0;
  if (HasFlag(e_color_key)) {
    if (has_spots) return e_spots_alpha;
    return m_channels == 4 ? e_bgra : m_channels == 5 ? e_cmyka : m_channels == 2 ? e_unsupported : e_none;
  }
  if (HasFlag(e_image_mask | e_soft_mask | e_gray)) return e_one_channel;
  if (has_spots) return e_spots;
  return m_channels == 3 ? e_bgr : m_channels == 4 ? e_cmyk : e_unsupported;
}

std::unique_ptr<Filters::Filter> CachedImage::CreateConverter(std::unique_ptr<Filters::Filter> data,
                                                              std::uint32_t bits_per_comp) const {
  return CreateConverter(GetPixelFormat(), std::move(data), bits_per_comp);
}

std::unique_ptr<Filters::Filter> CachedImage::CreateConverter(PixelFormat format,
                                                              std::unique_ptr<Filters::Filter> data,
                                                              std::uint32_t bits_per_comp) const {
  const auto to_int = [](std::uint32_t value) { return static_cast<int>(std::min(value, 0x7FFFFFFFU)); };
  const int bits = to_int(bits_per_comp == 0 ? m_raw_bits_per_comp : bits_per_comp);
  return CreateConverter(format, ImageSource(to_int(m_width), to_int(m_height), bits, HasFlag(e_image_mask),
                                             m_cs, m_decode, std::move(data), m_color_key));
}

std::unique_ptr<Filters::Filter> CachedImage::CreateConverter(std::unique_ptr<Filters::Filter> data,
                                                              int width, int height) const {
  return CreateConverter(GetPixelFormat(),
                         ImageSource(width, height, static_cast<int>(m_raw_bits_per_comp),
                                     HasFlag(e_image_mask), m_cs, m_decode, std::move(data), m_color_key));
}

// Returns null for formats without a converter, so callers must test the result.
std::unique_ptr<Filters::Filter> CachedImage::CreateConverter(PixelFormat format, ImageSource source) const {
  switch (format) {
    case e_gray_bytes:
    case e_one_channel:
      if (!m_cs) source.color_space = ColorSpace::CreateDeviceGray();
      // One channel has no room for alpha. The spot formats below keep the key for the same
      // converter.
      source.mask = nullptr;
      return std::make_unique<Image2DeviceN>(std::move(source));
    case e_rgb:
      return std::make_unique<Image2RGB>(std::move(source));
    case e_rgba:
      return std::make_unique<Image2RGBA>(std::move(source), true);
    case e_bgr:
      return std::make_unique<Image2BGR>(std::move(source));
    case e_bgra:
      return std::make_unique<Image2RGBA>(std::move(source), true, true);
    case e_cmyk:
      return std::make_unique<Image2CMYK>(std::move(source));
    case e_cmyka:
      return std::make_unique<Image2CMYKA>(std::move(source));
    case e_spots:
    case e_spots_alpha:
      return std::make_unique<Image2DeviceN>(std::move(source));
    default:
      return nullptr;
  }
}

// Bits are packed at level 0 only; smaller levels hold shades and need bytes. A one-bit row of 100
// pixels takes 13 bytes, aligned to 16, but at level 1 its 50 pixels take 64.
std::uint64_t CachedImage::GetRowSize(std::uint32_t level) const {
  if (level == 0 && HasFlag(e_one_bit)) return AlignRow((std::uint64_t{m_width} + 7) / 8);
  return AlignRow(m_channels * Halve(m_width, level));
}

CachedImage::LevelRange CachedImage::ChooseMipLevels(const Common::Matrix2D& matrix) const {
  // Images can claim more bytes than 64 bits count.
  const double size = static_cast<double>(GetRowSize(0)) * m_height;
  const auto whole_size = Common::SaturatedInteger<std::uint64_t>(size);
  // This also catches a width or height of 0 before the divisions below.
  if (size < s_smallest_level) return {0, 0};
  // A halving leaves about a quarter of the bytes, hence the root: 1024 rows of 1024 bytes give
  // sqrt(1024 / 1048576) = 1/32, so 5 halvings.
  const double smallest = std::max<double>(std::sqrt(s_smallest_level / size),
                                           std::max(s_smallest_side / m_height, s_smallest_side / m_width));
  auto last = static_cast<std::uint32_t>(std::min(std::floor(GetHalvings(smallest)), 32.0));

  // Two slices of the decoded and of the converted rows must fit the budget.
  std::uint64_t rows = parallel_pipeline::GetRowsPerSlice(whole_size, m_height, last, 0, matrix, 128.0);
  const std::uint64_t out_row = AlignRow(std::uint64_t{HasFlag(e_one_bit) ? 1 : m_channels} * m_width);
  const std::uint64_t raw_bits = std::uint64_t{m_raw_bits_per_comp} * m_comp_num * m_width;
  const std::uint64_t raw_row = HasFlag(e_one_bit) ? out_row : AlignRow((raw_bits + 7) / 8);
  std::uint64_t memory = std::max(out_row, raw_row) * 2 * rows;
  // Giving up a level halves the slice: from 400 MiB, two must go to get down to 100 MiB. A slice
  // that holds the whole image is left alone.
  while (rows < m_height && last > 0 && memory > s_memory_budget) {
    --last;
    rows /= 2;
    memory /= 2;
  }
  // The first level must itself fit the budget: 400 MiB give sqrt(1/4) = 1/2, so level 0 is left
  // out.
  const double largest = std::sqrt(static_cast<double>(s_memory_budget) / size);
  const auto first = static_cast<std::uint32_t>(std::ceil(GetHalvings(largest)));
  return {first, std::max(first, last)};
}

// Picks the level whose samples come closest to a device pixel without exceeding it, and the next
// smaller one. Samples of 0.3 pixels give floor(1.73) = 1, so levels 1 and 2 if the range allows.
CachedImage::LevelRange CachedImage::ChooseMipLevelsForMatrix(const Common::Matrix2D& matrix) const {
  const auto [first, last] = ChooseMipLevels(matrix);
  const double sample_size = GetSampleDeviceSize(matrix);
  const double halvings = sample_size > 0 ? std::floor(GetHalvings(sample_size)) : 0;
  if (halvings < first) return {first, first};
  const std::uint32_t level = std::min(Common::SaturatedInteger<std::uint32_t>(halvings), last);
  return {level, std::min(last, level + 1)};
}

// first and end count rows of the full image. Rows 10 to 21 at level 2 become floor(2.5) = 2 to
// ceil(5.25) = 6, so partly covered rows are included.
CachedImage::LevelView CachedImage::GetLevel(std::uint32_t level, double first, double end,
                                             const Common::Matrix2D& matrix) const {
  LevelView view;
  const double scale = std::ldexp(1.0, static_cast<int>(level));
  view.level = level;
  view.width = static_cast<std::uint32_t>(Halve(m_width, level));
  view.level_height = static_cast<std::uint32_t>(Halve(m_height, level));
  view.channels = m_channels;
  view.depth = level == 0 && HasFlag(e_one_bit) ? 1 : 8;
  view.stride = GetRowSize(level);
  view.first_row = Common::SaturatedInteger<std::uint32_t>(std::floor(first / scale));
  const std::uint32_t end_row =
      std::min(Common::SaturatedInteger<std::uint32_t>(std::ceil(end / scale)), view.level_height);
  // Takes samples of the view back to the full image before the given matrix applies: with
  // first_row 2 at level 2, the view starts at row 4 * 2 = 8.
  view.matrix = matrix * Common::Matrix2D(scale, 0, 0, scale, 0, scale * view.first_row);
  if (view.first_row >= end_row) return view;
  view.row_count = end_row - view.first_row;
  if (m_pixels && level >= m_first_level && level <= m_last_level)
    view.data = m_pixels + GetMipLevelsSize(level, std::uint64_t{view.first_row} << level);
  return view;
}

std::uint64_t CachedImage::GetLevelSize(std::uint32_t level, std::uint64_t rows) const {
  return GetRowSize(level) * Halve(rows == 0 ? m_height : rows, level);
}

// Levels lie one after the other from m_first_level on, and the row is counted in the full image.
// For 64 by 64 gray bytes stored from level 0, row 10 at level 1 is at 4096 + 5 * 32 = 4256.
std::uint64_t CachedImage::GetMipLevelsSize(std::uint32_t level, std::uint64_t row) const {
  std::uint64_t size = GetRowSize(level) * (row >> level);
  for (std::uint32_t i = m_first_level; i < level; ++i) size += GetLevelSize(i);
  return size;
}

std::uint64_t CachedImage::GetTotalSize() const {
  return GetMipLevelsSize(m_last_level, 0) + GetLevelSize(m_last_level);
}

std::array<std::uint8_t, 2> CachedImage::GetBitGrays() const {
  const auto get_gray = [this](std::size_t bit) {
    const double value = m_decode ? m_decode->GetAt(bit)->GetNumber() : static_cast<double>(bit);
    if (HasFlag(e_image_mask)) return Common::ToByte(1 - value);  // Painted samples cover.
    if (!m_cs) return Common::ToByte(value);
    if (m_cs.GetType() == ColorSpace::e_indexed) {
      const int high_index = m_cs.GetHighVal();
      // The index serves as the byte offset, which holds for a palette with a gray base, where an
      // entry is one byte.
      return high_index < 0 ? std::uint8_t{0}
                            : m_cs.GetLookupTable()[std::clamp(Common::Round(value), 0, high_index)];
    }
    ColorPt gray;
    m_cs.Convert2Gray(ColorPt(value), gray);
    return Common::ToByte(gray[0]);
  };
  return {get_gray(0), get_gray(1)};
}

AlignedBuffer<64> CachedImage::GetMaskGrayLevels() const {
  const auto [gray_of_0, gray_of_1] = GetBitGrays();
  AlignedBuffer<64> table(4096);
  MakeBitExpansionTable(table.Data(), gray_of_1, gray_of_0);
  return table;
}

double CachedImage::GetSampleDeviceSize(const Common::Matrix2D& matrix) const {
  std::array<Common::Point, 4> quad = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
  Common::TransformQuad(quad, matrix);
  return GetQuadSampleSize(quad, m_width, m_height);
}

void CachedImage::ReopenImageData() {
  if (m_image_obj && !HasFlag(e_complete)) m_data2 = OpenData(Image(m_image_obj));
}

// Gives a source away, m_data first. When both are gone, the stream is opened again; the result is
// null if the image is complete or has no object.
std::shared_ptr<Filters::Filter> CachedImage::TakeImageData() {
  if (!m_data && !m_data2) ReopenImageData();
  return std::exchange(m_data ? m_data : m_data2, nullptr);
}

void CachedImage::ReleaseSources() {
  m_flags |= e_complete;
  m_data.reset();
  m_data2.reset();
  m_cs = {};
}

void CachedImage::RestoreColorSpace(const ImageBase& source) {
  if (!HasFlag(e_keep_spots | e_gray)) return;
  // Relies on the type that Init kept, as ReleaseSources may have emptied m_cs.
  const bool is_gray = HasFlag(e_image_mask | e_soft_mask) || m_cs_type == ColorSpace::e_device_gray;
  m_cs = is_gray ? ColorSpace::CreateDeviceGray() : source.GetImageColorSpace();
}

CachedImageHandle CachedImage::CreatePlaceholder(std::uint32_t out_comp_num) {
  alignas(s_row_alignment) static std::uint8_t row[s_row_alignment] = {};
  auto image = std::make_unique<CachedImage>();
  image->m_cs = ColorSpace::CreateDeviceGray();
  image->m_pixels = row;
  image->m_width = image->m_height = image->m_valid_rows = 1;
  image->m_comp_num = image->m_channels = 1;
  image->m_raw_bits_per_comp = 8;
  image->m_out_comp_num = out_comp_num;
  image->m_flags = e_gray | e_complete;
  return CachedImageHandle(std::move(image));
}

// The lock is taken here and std::mutex isn't recursive, so a thread must unlock one handle before
// it makes another for the same image.
CachedImageHandle::CachedImageHandle(std::unique_ptr<CachedImage> image)
    : mp_image(image.get()), mp_owner(std::move(image)), m_mutex(mp_image->m_mutex), m_lock(*m_mutex) {}

CachedImageHandle::CachedImageHandle(CachedImage& image, std::shared_ptr<const void> owner)
    : mp_image(&image), mp_owner(std::move(owner)), m_mutex(image.m_mutex), m_lock(*m_mutex) {}

void CachedImageHandle::Unlock() {
  // Unlocking a lock that isn't held would throw, so repeated calls do nothing.
  if (m_lock.owns_lock()) m_lock.unlock();
}

double GetQuadSampleSize(const std::array<Common::Point, 4>& quad, double width, double height) {
  const auto& [p0, p1, p2, p3] = quad;
  if (p0.x == p3.x && p1.x == p2.x && p0.y == p1.y && p2.y == p3.y)
    return std::max(std::fabs(p0.x - p1.x) / width, std::fabs(p1.y - p2.y) / height);
  const auto get_length = [](const Common::Point& p, const Common::Point& q) {
    return std::hypot(p.x - q.x, p.y - q.y);
  };
  // Opposite sides can differ in length, so four are measured. The largest wins, to keep the
  // detail where the image is stretched most: 200 by 50 pixels for 100 by 100 samples give 2.
  return std::max({get_length(p0, p1) / width, get_length(p3, p2) / width, get_length(p0, p3) / height,
                   get_length(p1, p2) / height});
}

// Samples count down from the top, while the unit square of an image counts up from the bottom. So
// the y terms are negated, and sample (0, 0) goes where the matrix takes the corner (0, 1).
Common::Matrix2D GetImageSampleMatrix(double width, double height, const Common::Matrix2D& matrix) {
  return {matrix.m_a / width,   matrix.m_b / width,      -matrix.m_c / height,
          -matrix.m_d / height, matrix.m_c + matrix.m_h, matrix.m_d + matrix.m_v};
}

}  // namespace flx::PDF
