/*
 * Reads the size, depth and colour model of a JPEG 2000 file and hands out a filter that decodes
 * it. The constructor asks the decoder for the component count, then looks into the boxes of the
 * file to tell colours from opacity. Where an opacity channel is present but undeclared, m_file is
 * replaced by a changed copy that declares it.
 */
#include "Image/JPEG2000Image.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/Raster/JPXDecode.h"

namespace flx::Img {

namespace {

using Bytes = std::span<const std::uint8_t>;

// 0 beyond the end.
std::uint32_t ReadNumber(Bytes bytes, std::size_t offset, std::size_t size) {
  std::uint32_t number = 0;
  for (std::size_t i = offset; i < offset + size; ++i)
    number = number << 8 | (i < bytes.size() ? bytes[i] : 0);
  return number;
}

// The contents of the first box of this type; empty when there is none.
Bytes FindBox(Bytes boxes, std::string_view type) {
  // A box starts with its size, which counts the 8 bytes of size and type. A size below 8 or past
  // the end stops the walk, so it can't loop forever or leave the data.
  for (std::size_t size; (size = ReadNumber(boxes, 0, 4)) >= 8 && size <= boxes.size();
       boxes = boxes.subspan(size)) {
    if (std::equal(type.begin(), type.end(), boxes.begin() + 4)) return boxes.subspan(8, size - 8);
  }
  return {};
}

bool HasOpacityChannel(Bytes definitions) {
  constexpr std::uint32_t opacity = 1, premultiplied_opacity = 2;
  // Entries of 6 bytes follow a 2-byte count: channel, type and associated colour. The count is
  // not used; the size of the box sets the limit.
  for (std::size_t entry = 2; entry + 6 <= definitions.size(); entry += 6) {
    const std::uint32_t type = ReadNumber(definitions, entry + 2, 2);
    if (type == opacity || type == premultiplied_opacity) return true;
  }
  return false;
}

// Four components may be CMYK, or RGB with alpha.
std::uint32_t CountColors(Bytes file, std::uint32_t component_count) {
  constexpr std::uint32_t enumerated = 1, srgb = 16, gray = 17, sycc = 18;
  const Bytes header = FindBox(file, "jp2h");
  if (!FindBox(header, "pclr").empty()) return component_count;
  const Bytes color = FindBox(header, "colr");
  const std::uint32_t space = ReadNumber(color, 0, 1) == enumerated ? ReadNumber(color, 3, 4) : 0;
  // Four components in sRGB make three colours and one opacity, whether or not a channel
  // definition says so.
  if ((space == srgb || space == sycc) && component_count == 4) return 3;
  if (space == gray && component_count == 2) return 1;
  return component_count - (HasOpacityChannel(FindBox(header, "cdef")) ? 1 : 0);
}

void AppendNumber(std::vector<std::uint8_t>& bytes, std::size_t number, int size) {
  while (size-- > 0) bytes.push_back(static_cast<std::uint8_t>(number >> 8 * size));
}

// Some programs don't tell what the channel after the colours is for, and viewers then take it for ink.
std::vector<std::uint8_t> DefineOpacity(Bytes file, std::uint32_t color_count) {
  std::vector<std::uint8_t> box;
  // For RGB that is 8 + 2 + 6 * 4 = 34 bytes: head, count and four entries.
  AppendNumber(box, 8 + 2 + 6 * (color_count + 1), 4);
  for (const char c : {'c', 'd', 'e', 'f'}) AppendNumber(box, c, 1);
  AppendNumber(box, color_count + 1, 2);
  for (std::uint32_t channel = 0; channel <= color_count; ++channel) {
    const bool is_color = channel < color_count;
    AppendNumber(box, channel, 2);
    AppendNumber(box, is_color ? 0 : 1, 2);
    // Colours are numbered from 1 here; 0 ties the opacity to the whole image.
    AppendNumber(box, is_color ? channel + 1 : 0, 2);
  }

  const Bytes header = FindBox(file, "jp2h");
  // Needs a jp2h box, with its 8-byte head in front of the contents. The caller ensures it, as
  // opacity is found only through boxes inside jp2h.
  const std::uint8_t *const start = header.data() - 8, *const end = header.data() + header.size();
  std::vector<std::uint8_t> changed(file.data(), start);
  // The header box grows by the new one, so its size is written anew and the old 4 bytes are
  // skipped.
  AppendNumber(changed, 8 + header.size() + box.size(), 4);
  changed.insert(changed.end(), start + 4, end);
  changed.insert(changed.end(), box.begin(), box.end());
  changed.insert(changed.end(), end, file.data() + file.size());
  return changed;
}

}  // namespace

JPEG2000Image::JPEG2000Image(FileBytes file) {
  m_file = std::move(file);
  Filters::ExtBufInputFilter input(*m_file);
  std::uint32_t component_count = 0, bit_depth = 0;
  const bool ok = Filters::JPXGetImageInfo(input, m_width, m_height, component_count, bit_depth);
  FLX_CHECK(ok, "JPEG2000: failed to get image parameters");
  m_bits_per_comp = static_cast<std::uint16_t>(bit_depth);
  const std::uint32_t color_count = CountColors(*m_file, component_count);
  m_has_alpha = color_count < component_count;
  if (m_has_alpha && FindBox(FindBox(*m_file, "jp2h"), "cdef").empty())
    m_file = std::make_shared<const std::vector<std::uint8_t>>(DefineOpacity(*m_file, color_count));
  if (color_count == 1) {
    m_color = e_gray;
  } else if (color_count == 3) {
    m_color = e_rgb;
  } else if (color_count == 4) {
    m_color = e_cmyk;
  }
}

std::unique_ptr<Filters::Filter> JPEG2000Image::GetImageData() const {
  // Without a component count, gray images come as RGB too.
  return std::make_unique<Filters::JPXDecode>(GetRawData(), m_color == e_gray ? 1 : 0, false, 8, false);
}

}  // namespace flx::Img
