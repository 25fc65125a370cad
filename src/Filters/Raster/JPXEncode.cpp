/*
 * Turns rows of interleaved 8-bit samples into a lossless JP2 file with OpenJPEG. JPXCompress
 * reads the whole picture into an image with one plane per component, then has the codec write it
 * to a memory filter, and patches the finished file for CMYK. The caller's filter is replaced
 * last, so a failure leaves it as it was.
 */
#include "Filters/Raster/JPXEncode.h"

#include <algorithm>
#include <bit>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JP2Streams.h"
#include "Filters/RowReader.h"

namespace flx::Filters::JPX {

namespace {

enum ColorKind { e_gray, e_gray_alpha, e_rgb, e_rgb_alpha, e_cmyk };

[[noreturn]] void FailToEncode() {
  throw Common::Exception("false", __LINE__, "JPXEncode", "flx::Filters::JPX::JPXErrorHandler::flush",
                          "JPXDecode: An error occurred reading the image");
}

OPJ_COLOR_SPACE ColorSpaceOf(int color_kind) {
  switch (color_kind) {
    case e_gray:
    case e_gray_alpha:
      return OPJ_CLRSPC_GRAY;
    case e_rgb:
    case e_rgb_alpha:
      return OPJ_CLRSPC_SRGB;
    case e_cmyk:
      return OPJ_CLRSPC_CMYK;
    default:
      return OPJ_CLRSPC_UNSPECIFIED;
  }
}

JP2Image ReadImage(FilterReader& in, int width, int height, int row_stride, int color_kind,
                   int component_count) {
  // Checked before the casts, where a negative size would become a huge one. MakeParameters also
  // relies on sides of at least 1.
  if (width < 1 || height < 1 || component_count < 1) FailToEncode();
  opj_image_cmptparm_t parameters{};
  parameters.dx = parameters.dy = 1;
  parameters.w = static_cast<OPJ_UINT32>(width);
  parameters.h = static_cast<OPJ_UINT32>(height);
  parameters.prec = 8;
  std::vector<opj_image_cmptparm_t> components(static_cast<std::size_t>(component_count), parameters);
  JP2Image image(opj_image_create(static_cast<OPJ_UINT32>(component_count), components.data(),
                                  ColorSpaceOf(color_kind)));
  if (!image) FailToEncode();
  // opj_image_create sizes the planes but leaves the extent of the picture at 0. The encoder needs
  // it, and so does MakeParameters.
  image->x1 = parameters.w;
  image->y1 = parameters.h;
  // The last component counts as opacity only when the number of components fits the colour kind.
  const bool has_alpha = (color_kind == e_gray_alpha && component_count == 2) ||
                         (color_kind == e_rgb_alpha && component_count == 4);
  if (has_alpha) image->comps[component_count - 1].alpha = 1;

  const std::size_t step = components.size();
  RowReader rows(in, row_stride, step * parameters.w);
  for (std::size_t y = 0; y < parameters.h; ++y) {
    const std::uint8_t* const row = rows.Next().data();
    for (std::size_t i = 0; i < step; ++i) {
      // OpenJPEG wants one plane per component, so the interleaved samples are spread out: in RGB,
      // the green of pixel 2 comes from row[2 * 3 + 1], byte 7.
      OPJ_INT32* const samples = image->comps[i].data + y * parameters.w;
      for (std::size_t x = 0; x < parameters.w; ++x) samples[x] = row[x * step + i];
    }
  }
  return image;
}

opj_cparameters_t MakeParameters(const opj_image_t& image, int color_kind) {
  constexpr int layer_count = 12;
  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.irreversible = 0;
  parameters.tcp_mct = color_kind == e_rgb || color_kind == e_rgb_alpha ? 1 : 0;
  // Each layer doubles the size; the last one holds all that is left.
  parameters.cp_disto_alloc = 1;
  parameters.tcp_numlayers = layer_count;
  // These are compression ratios: 2048, 1024 and so on down to 2. The final 0 sets no limit, which
  // keeps the file lossless.
  for (int i = 0; i + 1 < layer_count; ++i)
    parameters.tcp_rates[i] = static_cast<float>(1 << (layer_count - 1 - i));
  parameters.tcp_rates[layer_count - 1] = 0;
  const OPJ_UINT32 smaller_side = std::min(image.x1, image.y1);
  // Each further resolution halves the picture, so a small one can't have them all. A smaller side
  // of 20 has a bit width of 5 and gets 5; from 32 on, the default of 6 stays.
  parameters.numresolution =
      std::min(parameters.numresolution, static_cast<int>(std::bit_width(smaller_side)));
  return parameters;
}

// The library can't name this colour space.
void MarkAsCMYK(MemoryFilter& file) {
  constexpr std::string_view colour_box = {"colr\x01\0\0",
                                           7};  // Its type, method, precedence and approximation.
  const std::span<const std::uint8_t> data = file.GetData();
  const std::size_t found =
      std::string_view(reinterpret_cast<const char*>(data.data()), data.size()).find(colour_box);
  if (found == std::string_view::npos) FailToEncode();
  // The number of the colour space follows the seven bytes, big-endian in 32 bits, and 12 is CMYK.
  // Overwriting it in place keeps the box lengths valid.
  constexpr std::uint8_t cmyk[] = {0, 0, 0, 12};
  FilterWriter writer(file);
  writer.Seek(static_cast<std::int64_t>(found + colour_box.size()), Filter::e_begin);
  writer.WriteBuffer(cmyk);
  writer.Seek(0, Filter::e_end);
}

}  // namespace

void JPXCompress(std::unique_ptr<Filter>& out, FilterReader& in, int width, int height, int row_stride,
                 int color_kind, int /*reserved*/, int component_count) {
  constexpr std::uint64_t first_size = 8000;
  const JP2Image image = ReadImage(in, width, height, row_stride, color_kind, component_count);
  auto file = std::make_unique<MemoryFilter>(first_size, false);
  {
    // The block ends the codec and the stream, which refers to the file, before the file is
    // patched and handed over.
    LumoraJP2OutputFilter output(*file);
    opj_cparameters_t parameters = MakeParameters(*image, color_kind);
    const JP2Codec codec(opj_create_compress(OPJ_CODEC_JP2));
    const bool ok = codec && opj_setup_encoder(codec.get(), &parameters, image.get()) &&
                    opj_start_compress(codec.get(), image.get(), output.GetStream()) &&
                    opj_encode(codec.get(), output.GetStream()) &&
                    opj_end_compress(codec.get(), output.GetStream());
    output.Finish();
    if (!ok) FailToEncode();
  }
  if (color_kind == e_cmyk) MarkAsCMYK(*file);
  out = std::move(file);
}

}  // namespace flx::Filters::JPX
