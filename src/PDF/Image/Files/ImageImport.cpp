#include "PDF/Image/Files/ImageImport.h"

#include <algorithm>
#include <utility>

#include "Common/Numbers.h"
#include "Common/Pixels/Samples.h"
#include "Filters/FilterReader.h"
#include "Filters/RowMaker.h"
#include "Image/ImageImportUtils.h"
#include "Image/TIFFImage.h"
#include "PDF/Image/Convert/ImageByteNormalizer.h"
#include "PDF/Image/Files/RasterColorSpace.h"
#include "SDF/Array.h"

namespace flx::PDF {

namespace {

using Row = std::span<std::uint8_t>;

// Some of a raster's samples.
struct Plane {
  std::unique_ptr<Filters::Filter> data;
  int bits;
};

Img::SampleLayout GetRowLayout(const Img::Image& raster) {
  return {raster.m_width, 1, raster.m_bits_per_comp, raster.m_comp_num};
}

// The rows that convert(in, out) makes of the raster's.
template <class Convert>
std::unique_ptr<Filters::Filter> ConvertRows(const Img::Image& raster, std::size_t row_size,
                                             Convert convert) {
  std::unique_ptr<Filters::Filter> source = raster.GetImageData();
  const Filters::FilterReader source_reader(*source);
  return Filters::MakeRows(
      "RasterPlane", row_size, raster.m_height,
      [source = std::move(source), reader = source_reader, convert,
       in = std::vector<std::uint8_t>(GetRowLayout(raster).RowSize())](std::uint64_t, Row out) mutable {
        reader.Read(in);
        convert(Row(in), out);
      });
}

// Otherwise the palette or a colour key says what is transparent, if anything is.
bool HasAlphaSamples(const Img::Image& raster) {
  const bool is_in_palette = raster.m_color == Img::Image::e_indexed && raster.m_comp_num == 1;
  return raster.m_has_alpha && raster.m_color_key.empty() && !is_in_palette;
}

void KeepHighBytes(Plane& plane, int width, int components) {
  if (plane.bits != 16) return;
  plane = {std::make_unique<ImageByteNormalizer>(std::move(plane.data), width, components, 16, false), 8};
}

Plane GetColors(const Img::Image& raster) {
  if (!HasAlphaSamples(raster)) return {raster.GetImageData(), raster.m_bits_per_comp};
  const Img::SampleLayout layout = GetRowLayout(raster);
  const auto drop_alpha = [layout](Row in, Row out) {
    Img::SeparateES(nullptr, in, layout, 1, false);
    std::copy_n(in.begin(), out.size(), out.begin());
  };
  return {ConvertRows(raster, layout.RowSize(layout.samples_per_pixel - 1), drop_alpha),
          raster.m_bits_per_comp};
}

// A plane of get_alpha(row, x).
template <class GetAlpha>
Plane MakeAlphaPlane(const Img::Image& raster, int bits, GetAlpha get_alpha) {
  const std::size_t width = raster.m_width;
  const auto fill = [=](Row in, Row out) {
    for (std::size_t x = 0; x < width; ++x) Common::WriteSample(out.data(), x, bits, get_alpha(in.data(), x));
  };
  return {ConvertRows(raster, (width * bits + 7) / 8, fill), bits};
}

Plane GetAlphas(const Img::Image& raster) {
  const int bits = raster.m_bits_per_comp;
  const std::size_t count = raster.m_comp_num;
  if (HasAlphaSamples(raster)) {
    const int dropped_bits = std::max(bits - 8, 0);
    return MakeAlphaPlane(raster, bits - dropped_bits, [=](const std::uint8_t* row, std::size_t x) {
      return Common::ReadSample(row, (x + 1) * count - 1, bits) >> dropped_bits;
    });
  }
  if (raster.m_color_key.empty()) {
    return MakeAlphaPlane(raster, 8,
                          [bits, &palette = raster.m_palette](const std::uint8_t* row, std::size_t x) {
                            const std::size_t offset = 4 * std::size_t{Common::ReadSample(row, x, bits)} + 3;
                            return offset < palette.size() ? palette[offset] : 255;
                          });
  }
  return MakeAlphaPlane(raster, 1, [=, &key = raster.m_color_key](const std::uint8_t* row, std::size_t x) {
    for (std::size_t i = 0; i < count; ++i) {
      if (Common::ReadSample(row, x * count + i, bits) != key[i]) return 1;
    }
    return 0;
  });
}

Image CreateFromSamples(SDF::SDFDoc& doc, const Img::Image& raster, const ColorSpace& space,
                        const SDF::Obj* hints) {
  SDF::Array lossless;
  lossless.PushBackName("Flate");
  const int width = Common::SaturatedInteger<int>(raster.m_width);
  const auto create = [&](const Plane& plane, const ColorSpace& plane_space) {
    Filters::FilterReader reader(*plane.data);
    return Image::Create(doc, reader, width, Common::SaturatedInteger<int>(raster.m_height), plane.bits,
                         plane_space, hints ? hints : &lossless);
  };
  Plane colors = GetColors(raster);
  if (space.GetType() == ColorSpace::e_device_n) KeepHighBytes(colors, width, space.GetComponentNum());
  Image image = create(colors, space);
  if (raster.m_has_alpha) image.SetSoftMask(create(GetAlphas(raster), ColorSpace::CreateDeviceGray()));
  return image;
}

Image CreateFromFileData(SDF::SDFDoc& doc, const Img::Image& raster, const ColorSpace& space) {
  const bool is_jpeg = raster.GetImageType() == Img::Image::e_jpeg;
  const std::unique_ptr<Filters::Filter> file = raster.GetRawData();
  Filters::FilterReader reader(*file);
  Image image = Image::Create(doc, reader, Common::SaturatedInteger<int>(raster.m_width),
                              Common::SaturatedInteger<int>(raster.m_height), raster.m_bits_per_comp, space,
                              is_jpeg ? ImageInputFilter::e_dct : ImageInputFilter::e_jpx);
  if (raster.m_has_alpha) image.GetSDFObj()->PutNumber(SDF::e_SMaskInData, 1);
  // The programs that write CMYK into JPEG files take 255 for no ink.
  if (is_jpeg && raster.m_color == Img::Image::e_cmyk) {
    SDF::Obj* const decode = image.GetSDFObj()->PutArray(SDF::e_Decode);
    for (const int number : {1, 0, 1, 0, 1, 0, 1, 0}) decode->PushBackNumber(number);
  }
  return image;
}

}  // namespace

Image CreateFromRasterImage(SDF::SDFDoc& doc, const Img::Image& raster, const SDF::Obj* hints) {
  const ColorSpace space = CreateRasterColorSpace(doc, raster);
  const Img::Image::Type type = raster.GetImageType();
  const bool stays_encoded = type == Img::Image::e_jpeg || type == Img::Image::e_jpeg2000;
  Image image =
      stays_encoded ? CreateFromFileData(doc, raster, space) : CreateFromSamples(doc, raster, space, hints);
  image.GetSDFObj()->PutNumber(SDF::e_HRes, raster.m_xres);
  image.GetSDFObj()->PutNumber(SDF::e_VRes, raster.m_yres);
  if (raster.m_orientation != 1) image.GetSDFObj()->PutNumber("Orientation", raster.m_orientation);
  return image;
}

std::vector<Image> ImportMultipageTIFF(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                                       const SDF::Obj* hints) {
  Filters::FilterReader reader(*file);
  std::vector<Image> images;
  Img::TIFFImage::ForEachPage(Img::ReadFilterToBuffer(reader), [&](const Img::Image& page) {
    images.push_back(CreateFromRasterImage(doc, page, hints));
  });
  return images;
}

}  // namespace flx::PDF
