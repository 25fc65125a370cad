/*
 * Builds the PDF colour space that fits a raster's samples. CreateRasterColorSpace chooses by the
 * raster's colour type: an embedded profile wins over the device space if it suits the samples and
 * says more than plain sRGB, palettes become Indexed spaces on such a base, and colorants without
 * a known meaning become DeviceN. An empty ColorSpace means that there is none to use, which
 * ChooseSpace and CreatePaletteCS turn into a device space.
 */
#include "PDF/Image/Files/RasterColorSpace.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "Filters/FilterReader.h"
#include "Image/Image.h"
#include "PDF/Color/ICC.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

namespace {

// Shows the first inks as those of the alternate and ignores the rest.
SDF::Obj* CreateTintFunction(SDF::SDFDoc& doc, int input_count, int output_count) {
  // The program works on a stack with the last ink on top. Two inks for four outputs give "{0 0}",
  // six give "{pop pop}", and four give "{}".
  std::string program = "{";
  for (int i = input_count; i != output_count; i += i < output_count ? 1 : -1) {
    if (program.size() > 1) program += ' ';
    program += i < output_count ? "0" : "pop";
  }
  program += "}";
  SDF::Obj* const function =
      doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(program.data()), program.size()});
  function->PutNumber(SDF::e_FunctionType, 4);
  SDF::Obj* const domain = function->PutArray(SDF::e_Domain);
  // Makes a pair of 0 and 1 for each input; functions of type 4 need both a domain and a range.
  for (int i = 0; i < 2 * input_count; ++i) domain->PushBackNumber(i % 2);
  SDF::Obj* const range = function->PutArray(SDF::e_Range);
  for (int i = 0; i < 2 * output_count; ++i) range->PushBackNumber(i % 2);
  return function;
}

ColorSpace CreateDeviceN(SDF::SDFDoc& doc, int colorant_count) {
  if (colorant_count < 1) return {};
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_DeviceN);
  SDF::Obj* const names = array->PushBackArray();
  // The names carry a number because DeviceN wants them distinct.
  for (int i = 0; i < colorant_count; ++i) names->PushBackName("Color" + std::to_string(i));
  // Three colorants are shown as RGB and any other count as CMYK, so a single one shows as cyan.
  const bool is_rgb = colorant_count == 3;
  array->PushBackName(is_rgb ? SDF::e_DeviceRGB : SDF::e_DeviceCMYK);
  array->PushBack(CreateTintFunction(doc, colorant_count, is_rgb ? 3 : 4));
  return ColorSpace(array);
}

// The count has to be that of the profile, or viewers may reject the space.
ColorSpace CreateICCBased(SDF::SDFDoc& doc, std::span<const std::uint8_t> bytes, int component_count) {
  SDF::Obj* const stream = doc.CreateIndirectStream(bytes);
  stream->PutNumber(SDF::e_N, component_count);
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_ICCBased);
  array->PushBack(stream);
  return ColorSpace(array);
}

// The usual one says no more than the name of the device space does, and many small files have it.
bool IsSRGB(std::span<const std::uint8_t> profile) {
  using namespace std::string_view_literals;
  const std::string_view bytes(reinterpret_cast<const char*>(profile.data()), profile.size());
  // Profiles hold their description in ASCII or in two-byte characters. The sv suffix keeps the
  // zero bytes, at which a plain C string would end.
  return bytes.find("sRGB IEC61966"sv) != bytes.npos || bytes.find("s\0R\0G\0B\0 \0I\0E\0C"sv) != bytes.npos;
}

// That of the file's profile, if that is for colours like these.
ColorSpace FindProfileSpace(SDF::SDFDoc& doc, const Img::Image& image, int component_count) {
  const auto header = Color::ReadProfileHeader(image.m_profile);
  // A profile for another number of components can't describe these samples, so the device space
  // is used.
  if (!header || header->is_lab || header->component_num != component_count || IsSRGB(image.m_profile))
    return {};
  return CreateICCBased(doc, image.m_profile, component_count);
}

ColorSpace ChooseSpace(const ColorSpace& wanted, const ColorSpace& other) { return wanted ? wanted : other; }

}  // namespace

ColorSpace CreatePaletteCS(SDF::SDFDoc& doc, const std::vector<std::uint8_t>& palette, bool has_alpha,
                           const ColorSpace& base) {
  const std::size_t entry_size = has_alpha ? 4 : 3;
  std::vector<std::uint8_t> colors;
  // Alpha bytes are dropped here, as GetAlphas reads them from the raster's palette. An incomplete
  // entry at the end is ignored.
  for (std::size_t i = 0; i + entry_size <= palette.size(); i += entry_size) {
    colors.insert(colors.end(), &palette[i], &palette[i] + 3);
  }
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_Indexed);
  if (base) {
    array->PushBack(base.GetSDFObj());
  } else {
    array->PushBackName(SDF::e_DeviceRGB);
  }
  const std::size_t color_count = colors.size() / 3;
  // Indexed spaces state the highest index, not the count: 16 colours give 15. The cast comes
  // before the subtraction so that an empty palette gives -1 and doesn't wrap around.
  array->PushBackNumber(static_cast<double>(color_count) - 1);
  array->PushBackString(colors);
  return ColorSpace(array);
}

ColorSpace CreateRasterColorSpace(SDF::SDFDoc& doc, const Img::Image& image) {
  // The alpha goes into a soft mask and has no part in the colour space.
  const int component_count = image.m_comp_num - (image.m_has_alpha ? 1 : 0);
  switch (image.m_color) {
    case Img::Image::e_gray:
      return ChooseSpace(FindProfileSpace(doc, image, 1), ColorSpace::CreateDeviceGray());
    case Img::Image::e_rgb:
      return ChooseSpace(FindProfileSpace(doc, image, 3), ColorSpace::CreateDeviceRGB());
    case Img::Image::e_cmyk:
      return ChooseSpace(FindProfileSpace(doc, image, 4), ColorSpace::CreateDeviceCMYK());
    case Img::Image::e_indexed:
      // A second sample is the alpha, and the palette has none then.
      return CreatePaletteCS(doc, image.m_palette, image.m_has_alpha && image.m_comp_num != 2,
                             FindProfileSpace(doc, image, 3));
    case Img::Image::e_colorants:
      return CreateDeviceN(doc, component_count);
    case Img::Image::e_icc: {
      // Here the profile itself defines the colours, so it is kept without the sRGB test.
      std::vector<std::uint8_t> profile;
      Filters::FilterReader(*image.GetICCProfile()).ReadAll(profile);
      return CreateICCBased(doc, profile, component_count);
    }
    default:
      return {};
  }
}

}  // namespace flx::PDF
