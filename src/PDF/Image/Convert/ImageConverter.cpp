#include "PDF/Image/Convert/ImageConverter.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Color/ColorSpaceImpl.h"
#include "PDF/Image/Convert/ImageByteNormalizer.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

constexpr std::uint64_t s_buffer_size = 4096;

bool IsKnownDepth(int bits) { return bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16; }

}  // namespace

void ConvertColor(const Color::ColorSpaceImpl& space, const ColorPt& color, PixelColor target,
                  std::uint8_t* out) {
  ColorPt converted;
  if (target == PixelColor::cmyk) {
    space.Convert2CMYK(color, converted);
  } else {
    space.Convert2RGB(color, converted);
  }
  for (std::size_t i = 0; i < GetColorSize(target); ++i)
    out[i] = Common::ToByte(converted[static_cast<int>(i)]);
  if (target == PixelColor::bgr) std::swap(out[0], out[2]);
}

ImageConverter::ImageConverter(const char* class_name, const ImageSource& source, bool allow_short_decode)
    : BufFilter(nullptr, s_buffer_size, true),
      m_class_name(class_name),
      m_cs(source.is_mask ? ColorSpace::CreateDeviceGray() : source.color_space),
      m_bits(source.bits_per_component),
      m_has_decode(source.decode != nullptr) {
  if (!m_cs || m_cs.GetComponentNum() < 1) Fail("m_cs.IsNotNull()", "Bad cs");
  m_type = m_cs.GetType();
  m_components = static_cast<std::size_t>(m_cs.GetComponentNum());
  m_cs.InitComponentRanges(m_decode_low, m_decode_range);
  if (!m_has_decode) return;
  for (std::size_t i = 0; i < m_components; ++i) {
    const bool is_missing = allow_short_decode && i >= source.decode->Size() / 2;
    m_decode_low[i] = is_missing ? 0 : source.decode->GetAt(2 * i)->GetNumber();
    m_decode_range[i] = is_missing ? 255 : source.decode->GetAt(2 * i + 1)->GetNumber() - m_decode_low[i];
  }
}

void ImageConverter::Fail(const char* condition, const char* message) const {
  const std::string function = std::string("flx::PDF::") + m_class_name + "::Init";
  throw Common::Exception(condition, __LINE__, m_class_name, function.c_str(), message);
}

void ImageConverter::AttachData(ImageSource& source, std::size_t pixel_size, bool has_raw_samples) {
  m_pixel_size = pixel_size;
  if (pixel_size > BufSize()) {
    AllocateBuffer(pixel_size);
    BufFilter::ResetBuffer();
  }
  const bool is_empty = source.width < 1 || source.height < 1 || !IsKnownDepth(m_bits);
  const std::uint64_t pixel_count =
      is_empty ? 0 : static_cast<std::uint64_t>(source.width) * static_cast<std::uint64_t>(source.height);
  if (__builtin_mul_overflow(pixel_count, pixel_size, &m_bytes_left))
    m_bytes_left = std::numeric_limits<std::uint64_t>::max();
  std::unique_ptr<Filters::Filter> data = std::move(source.data);
  if (m_bits != 8) {
    data = std::make_unique<ImageByteNormalizer>(std::move(data), source.width,
                                                 static_cast<int>(m_components), m_bits, !has_raw_samples);
  }
  AttachFilter(std::move(data));
}

std::uint64_t ImageConverter::SetStreamLength(std::uint64_t length) {
  m_bytes_left = length;
  return std::min(m_available, length);
}

std::uint64_t ImageConverter::Process() {
  if (m_bytes_left == 0) return 0;
  const std::uint64_t size = std::min(FillBuffer(), m_bytes_left);
  m_bytes_left -= size;
  return size;
}

std::size_t ImageConverter::ReadBytes(std::span<std::uint8_t> bytes) {
  Filters::Filter& source = *GetAttachedFilter();
  std::size_t done = 0;
  while (done < bytes.size()) {
    const std::size_t size = std::min<std::uint64_t>(source.Size(), bytes.size() - done);
    if (size == 0) break;
    std::memcpy(&bytes[done], source.Begin(), size);
    source.Consume(size);
    done += size;
  }
  return done;
}

bool ImageConverter::HasUnitRanges() const {
  std::vector<double> low, range;
  m_cs.InitComponentRanges(low, range);
  return std::count(low.begin(), low.end(), 0.0) == std::ssize(low) &&
         std::count(range.begin(), range.end(), 1.0) == std::ssize(range);
}

std::vector<int> ImageConverter::GetPaletteIndexes() const {
  const double low = m_decode_low[0], range = m_decode_range[0];
  const bool is_remapped = m_has_decode && (low != 0 || range != 255);
  if (is_remapped && !(low >= 0 && low < 256 && low + range >= 0 && low + range < 256)) {
    Fail(
        "m_decode_low[0]>=0 && m_decode_low[0]<256 && m_decode_low[0] + m_decode_range[0] >=0 && "
        "m_decode_low[0] + m_decode_range[0] < 256",
        "Invalid image decode array");
  }
  const int largest = GetLargestSample();
  const int high_index = std::max(m_cs.GetHighVal(), 0);
  std::vector<int> indexes;
  for (int i = 0; i <= largest; ++i) {
    const int index = is_remapped ? Common::Round(i * range / largest + low) : i;
    indexes.push_back(std::min(index, high_index));
  }
  return indexes;
}

void ImageConverter::ResizeTable(std::size_t pixel_size) {
  m_entry_size = pixel_size == 3 ? 4 : pixel_size;  // Four bytes are copied faster than three.
  m_table.resize(256 * m_entry_size);
}

void ImageConverter::MakeTable(PixelColor target, std::size_t pixel_size) {
  const bool can_be_gray =
      m_type == ColorSpace::e_device_gray || m_type == ColorSpace::e_icc || m_type == ColorSpace::e_device_n;
  const bool has_few_values = m_type == ColorSpace::e_indexed || m_type == ColorSpace::e_separation ||
                              (can_be_gray && m_components == 1 && m_bits <= 8);
  if (!has_few_values || !IsKnownDepth(m_bits)) return;
  ResizeTable(pixel_size);
  if (m_type != ColorSpace::e_indexed) {
    const int largest = GetLargestSample();
    for (int i = 0; i <= largest; ++i) {
      const ColorPt color(std::clamp(i * m_decode_range[0] / largest + m_decode_low[0], 0.0, 255.0));
      ConvertColor(m_cs.Impl(), color, target, GetTableEntry(static_cast<std::size_t>(i)));
    }
    return;
  }
  const ColorSpace base = m_cs.GetBaseColorSpace();
  ColorPt color;
  color.SetColorantNum(base.GetComponentNum());
  const std::vector<int> indexes = GetPaletteIndexes();
  for (std::size_t i = 0; i < indexes.size(); ++i) {
    if (i > 0 && indexes[i] == indexes[i - 1]) {
      std::copy_n(GetTableEntry(i - 1), m_entry_size, GetTableEntry(i));
      continue;
    }
    m_cs.GetBaseColor(static_cast<std::uint8_t>(indexes[i]), color);
    ConvertColor(base.Impl(), color, target, GetTableEntry(i));
  }
}

std::uint64_t ImageConverter::FillFromTable() {
  switch (m_pixel_size) {
    case 1:
      return LookUp<1>();
    case 3:
      return LookUp<3>();
    case 4:
      return LookUp<4>();
    default:
      return LookUp<0>(m_pixel_size);
  }
}

template <std::size_t known_size>
std::uint64_t ImageConverter::LookUp(std::size_t any_size) {
  constexpr std::size_t known_entry_size = known_size == 3 ? 4 : known_size;
  const std::size_t pixel_size = known_size == 0 ? any_size : known_size;
  const std::size_t entry_size = known_size == 0 ? any_size : known_entry_size;
  Filters::Filter& source = *GetAttachedFilter();
  std::uint8_t* out = mp_buf_begin;
  // An entry may be longer than the pixel, and the next one overwrites the rest.
  while (out + entry_size <= mp_buf_end) {
    const auto room = (static_cast<std::size_t>(mp_buf_end - out) - entry_size) / pixel_size + 1;
    const std::size_t count = std::min<std::uint64_t>(source.Size(), room);
    if (count == 0) break;
    const std::uint8_t* const samples = source.Begin();
    for (std::size_t i = 0; i < count; ++i, out += pixel_size)
      std::memcpy(out, &m_table[samples[i] * entry_size], entry_size);
    source.Consume(count);
  }
  return static_cast<std::uint64_t>(out - mp_buf_begin);
}

void ImageConverter::ReadColorKey(const SDF::Obj* mask, bool has_raw_samples) {
  if (!mask || !mask->IsArray() || mask->Size() != 2 * m_components) return;
  const auto get_byte = [&](std::size_t index) {
    const int sample =
        std::clamp(Common::SaturatedInteger<int>(mask->GetAt(index)->GetNumber()), -65536, 65536);
    if (m_bits == 16) return sample >> 8;
    return has_raw_samples ? sample : sample * 255 / GetLargestSample();
  };
  for (std::size_t i = 0; i < m_components; ++i)
    m_color_key.push_back({get_byte(2 * i), get_byte(2 * i + 1)});
}

bool ImageConverter::IsTransparent(const std::uint8_t* pixel) const {
  for (const auto& [low, high] : m_color_key) {
    if (*pixel < low || *pixel > high) return false;
    ++pixel;
  }
  return !m_color_key.empty();
}

PixelConverter::PixelConverter(const ColorSpace& space, PixelColor target,
                               const std::vector<double>& decode_low, const std::vector<double>& decode_range)
    : m_space(space.Impl()),
      m_target(target),
      m_components(decode_low.size()),
      m_cache(m_components, GetColorSize(target)) {
  std::vector<double> low, range;
  space.InitComponentRanges(low, range);
  for (std::size_t i = 0; i < m_components; ++i) {
    // Only some colour spaces have negative components.
    const double lowest = std::min(low[i], 0.0);
    for (int byte = 0; byte < 256; ++byte)
      m_values.push_back(std::clamp(byte * decode_range[i] / 255 + decode_low[i], lowest, 255.0));
  }
  m_color.SetColorantNum(static_cast<int>(m_components));
}

const std::uint8_t* PixelConverter::Convert(const std::uint8_t* pixel) {
  // The cache keeps the pixel before its colour.
  if (mp_last && std::memcmp(mp_last - m_components, pixel, m_components) == 0) return mp_last;
  const auto [converted, is_known] = m_cache.Find(pixel);
  if (!is_known) {
    for (std::size_t i = 0; i < m_components; ++i)
      m_color[static_cast<int>(i)] = m_values[256 * i + pixel[i]];
    ConvertColor(m_space, m_color, m_target, converted);
  }
  mp_last = converted;
  return converted;
}

}  // namespace flx::PDF
