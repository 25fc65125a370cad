/*
 * Looks up colours of a base colour space by index and lets the base convert them. The constructor
 * copies the whole lookup table and the base's component ranges, so a conversion needs only these
 * fields and the base. Single colours go through FindBaseColor and GetBaseColor; rows go through
 * ConvertIndexes, which calls the conversion of single colours once for each index that occurs.
 */
#include "PDF/Color/Indexed.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "PDF/Base/ColorPt.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

Indexed::Indexed(SDF::Obj* obj)
    : ColorSpaceImpl(obj),
      m_base(ColorSpace(obj->GetAt(1))),
      m_highval(Common::SaturatedInteger<int>(obj->GetAt(2)->GetNumber())),
      m_base_comp_num(m_base.Get().GetComponentNum()) {
  FLX_CHECK(m_highval<256, "Indexed hival can be no greater than 255");
  // -1 is let through and makes an empty table, as (-1 + 1) * 3 is 0 bytes. Every index is then
  // above m_highval. A highval of 15 with an RGB base takes 16 * 3 = 48 bytes.
  FLX_CHECK(m_highval >= -1, "Indexed hival can't be negative");
  m_table.resize(static_cast<std::size_t>(m_highval + 1) * static_cast<std::size_t>(m_base_comp_num));
  ReadTable(*obj->GetAt(3));
  m_base.Get().InitComponentRanges(m_low, m_range);
}

void Indexed::ReadTable(const SDF::Obj& lookup_obj) {
  const SDF::Obj* const lookup = &lookup_obj;
  if (lookup->IsStream()) {
    const auto data = lookup->GetDecodedStream();
    // Colours that the stream lacks stay 0.
    Filters::FilterReader(*data).Read(m_table);
    return;
  }
  const int lookup_sz = static_cast<int>(m_table.size());
  // Unlike a stream, a string has to hold the full table: for 48 bytes, 47 throw, and of 50 the
  // last two are ignored.
  FLX_CHECK((int)lookup->Size()>=lookup_sz, "Lookup table string too short for Indexed ColorSpace");
  std::copy_n(lookup->GetBuffer(), lookup_sz, m_table.begin());
}

void Indexed::InitColor(ColorPt& color) const { color[0] = 0; }

void Indexed::InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const {
  low = {0};
  range = {static_cast<double>(m_highval)};
}

// The byte is the index itself and isn't scaled to 0 to 1.
void Indexed::DecodePixel(const std::uint8_t* pixel, ColorPt& color) const { color[0] = pixel[0]; }

void Indexed::GetBaseColor(std::uint8_t index, ColorPt& out) const {
  if (index > m_highval) return;
  out.SetColorantNum(m_base_comp_num);
  const std::size_t count = m_low.size();
  for (std::size_t i = 0; i < count; ++i) {
    // Stretches the byte over the base component's range: with low -128 and range 255, byte 0
    // gives -128 and byte 255 gives 127.
    out[static_cast<int>(i)] = m_table[index * count + i] / 255.0 * m_range[i] + m_low[i];
  }
}

ColorPt Indexed::FindBaseColor(const ColorPt& in) const {
  ColorPt color;
  // Set here as well, because GetBaseColor returns without touching the colour when the index is
  // above m_highval.
  color.SetColorantNum(m_base_comp_num);
  GetBaseColor(static_cast<std::uint8_t>(Common::SaturatedInteger<int>(in[0] + 0.5)), color);
  return color;
}

void Indexed::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  m_base.Get().Convert2Gray(FindBaseColor(in), out);
}

void Indexed::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  m_base.Get().Convert2RGB(FindBaseColor(in), out);
}

void Indexed::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  m_base.Get().Convert2CMYK(FindBaseColor(in), out);
}

void Indexed::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertIndexes(pixels, out, 3, [&](const ColorPt& in, ColorPt& rgb) { Convert2RGB(in, rgb); });
}

void Indexed::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertIndexes(pixels, out, 4, [&](const ColorPt& in, ColorPt& cmyk) { Convert2CMYK(in, cmyk); });
}

void Indexed::ConvertIndexes(std::span<const std::uint8_t> indexes, std::uint8_t* out, int out_size,
                             const Converter& convert) const {
  // Converted colours by index, valid only where is_known is set. Four bytes are enough for CMYK,
  // so out_size can't be larger.
  std::uint8_t colors[256][4];
  bool is_known[256] = {};
  const std::uint8_t black[4] = {};
  const std::uint8_t* color = black;
  ColorPt result;
  for (const std::uint8_t index : indexes) {
    // An index above m_highval repeats the colour before it, or zero bytes at the start of the
    // row. With a highval of 15, the row 2, 200, 2 gives colour 2 three times and converts it
    // once.
    if (index <= m_highval) {
      if (!is_known[index]) {
        convert(ColorPt(index), result);
        std::transform(result.Data(), result.Data() + out_size, colors[index], Common::ToByte);
        is_known[index] = true;
      }
      color = colors[index];
    }
    out = std::copy_n(color, out_size, out);
  }
}

}  // namespace flx::PDF::Color
