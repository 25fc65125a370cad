/*
 * Writes a PDF image as PNG, TIFF or JPEG, either by copying stored bytes that already form such a
 * file or by building a raster of its samples and coding that. ExportImage picks the format and
 * hands over to one of the three paths. The colour space is sorted into a Model, which decides
 * whether samples can keep their form or have to become palette entries or RGB. A raster's data
 * are a stream that is used up while the file is written, so decode arrays, palettes and alpha
 * have to be settled before the final write.
 */
#include "PDF/Image/Files/ImageExport.h"

#include <algorithm>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/PNGCompress.h"
#include "Filters/Raster/TIFFCompress.h"
#include "Image/JPEGImage.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Files/ExportRaster.h"
#include "PDF/Image/Image.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// What files know of colour spaces.
enum class Model { gray, rgb, cmyk, other };

// An ICC space counts as its alternate, but just when both have the same number of components:
// four-component samples can't be read through an RGB alternate. Indexed and other special spaces
// fall through to other.
Model GetModel(const ColorSpace& space) {
  switch (space.GetType()) {
    case ColorSpace::e_device_gray:
    case ColorSpace::e_cal_gray:
      return Model::gray;
    case ColorSpace::e_device_rgb:
    case ColorSpace::e_cal_rgb:
      return Model::rgb;
    case ColorSpace::e_device_cmyk:
      return Model::cmyk;
    case ColorSpace::e_icc: {
      const ColorSpace alternate = space.GetAlternateColorSpace();
      const bool fits = alternate && alternate.GetComponentNum() == space.GetComponentNum();
      return fits ? GetModel(alternate) : Model::other;
    }
    default:
      return Model::other;
  }
}

// The mask test has to come first, as a stencil mask has no colour space to ask. Its samples pass
// for gray.
Model GetModel(const ImageBase& image) {
  return image.IsImageMask() ? Model::gray : GetModel(image.GetImageColorSpace());
}

// Null stands both for a missing key and for an image without a stream object.
SDF::Obj* FindEntry(const ImageBase& image, SDF::StdName key) {
  const SDF::Obj* const stream = image.GetSDFObj();
  return stream ? stream->FindObj(key) : nullptr;
}

// An image without a stream object gives e_other, which keeps it off the paths that copy stored
// data.
Image::CompressionKind GetCompressionKind(const ImageBase& image) {
  return image.GetSDFObj() ? Image(image.GetSDFObj()).GetCompressionKind() : Image::e_other;
}

bool IsPNGCompressFilter(const ImageBase& image) {
  return SDF::IsNamed(FindEntry(image, SDF::e_Filter), "PNGCompress");
}

// Needs an image with a stream object. Callers ask IsPNGCompressFilter first, which looks for the
// filter's name in that object. The raw stream, its filter not undone, is the file itself.
void CopyStoredFile(const ImageBase& image, Filters::FilterWriter& writer) {
  const std::unique_ptr<Filters::Filter> file = image.GetSDFObj()->GetRawStream(true);
  Filters::FilterReader reader(*file);
  writer.WriteFilter(reader);
  writer.FlushAll();
}

}  // namespace

// --- PNG

// Makes the raster one of palette entries. Without a palette it has become RGB.
static Palette SetPalette(const ImageBase& image, ExportRaster& raster) {
  const ColorSpace space = image.GetImageColorSpace();
  // Indexed samples of 2 or 16 bits go through RGB as well. The test of the highest index matters
  // for the clamp below, whose upper bound mustn't lie under its lower one.
  const bool keeps_indexes = space.GetType() == ColorSpace::e_indexed && space.GetHighVal() >= 0 &&
                             (raster.bpc == 1 || raster.bpc == 4 || raster.bpc == 8);
  if (!keeps_indexes) {
    raster = ConvertRasterToRGB(image);
    return PalettizeRGBRaster(raster);
  }
  const int largest_sample = (1 << raster.bpc) - 1;
  // Without a decode array each sample is its own index: with 4 bits the range is 15, and sample 5
  // gives 0 + 5 * 15 / 15 = 5.
  double decode_low[] = {0}, decode_range[] = {1.0 * largest_sample};
  if (const SDF::Obj* const decode = image.GetDecodeArray();
      decode && decode->IsArray() && decode->Size() >= 2) {
    decode_low[0] = decode->GetAt(0)->GetNumber();
    decode_range[0] = decode->GetAt(1)->GetNumber() - decode_low[0];
  }
  // The index is linear in the sample, so testing both ends covers the samples between them.
  FLX_CHECK(decode_low[0]>=0 && decode_low[0]<256 && decode_low[0] + decode_range[0] >=0 && decode_low[0] + decode_range[0] < 256,
            "Invalid image decode array");
  Palette palette;
  // Decoding goes into the palette, so the samples can stay as they are. With 4 bits and a decode
  // array of [15 0], sample 0 gets the colour of entry 15 and sample 5 that of entry 10. Indexes
  // above the highest take the last entry, so every possible sample has a colour.
  for (int sample = 0; sample <= largest_sample; ++sample) {
    const auto index = static_cast<int>(decode_low[0] + sample * decode_range[0] / largest_sample);
    ColorPt rgb;
    space.Convert2RGB(ColorPt(std::clamp(index, 0, space.GetHighVal())), rgb);
    for (int i = 0; i < 3; ++i) palette.push_back(Common::ToByte(rgb[i]));
  }
  return palette;
}

namespace {

// The kinds of PNG file that may be written.
enum class PNGKinds { all, few };

// RGB of less than 8 bits isn't kept, because PNG has no such kind. The few kinds also leave out
// 16-bit RGB, and gray of 2 or 16 bits. What isn't kept goes to SetPalette.
bool KeepsSamples(Model model, int bpc, PNGKinds kinds) {
  if (model == Model::rgb) return bpc == 8 || (bpc == 16 && kinds == PNGKinds::all);
  return model == Model::gray && (kinds == PNGKinds::all || bpc == 1 || bpc == 4 || bpc == 8);
}

// The division leaves no remainder for 1, 4 and 8 bits. With 4 bits the step is 255 / 15 = 17, so
// sample 5 becomes 85 and 15 becomes 255.
Palette MakeGrayRamp(int bpc) {
  const int largest_sample = (1 << bpc) - 1;
  Palette palette;
  for (int sample = 0; sample <= largest_sample; ++sample)
    palette.insert(palette.end(), 3, static_cast<std::uint8_t>(sample * (255 / largest_sample)));
  return palette;
}

// The samples stay as they are: each of the two values picks a colour and an alpha from the
// tables, so no alpha channel is needed.
void WriteStencilPNG(ExportRaster raster, Filters::FilterWriter& writer, const PNGExportOptions& options) {
  std::uint8_t palette[6], alphas[2];
  Filters::PNG::MakeTwoColorPalette(alphas, palette,
                                    options.mask_color ? options.mask_color->data() : nullptr,
                                    options.gray_as_alpha, options.luminosity_as_alpha);
  WritePNG(std::move(raster), writer, options.dpi, palette, alphas);
}

void ExportPNG(const ImageBase& image, Filters::FilterWriter& writer, const PNGExportOptions& options,
               PNGKinds kinds) {
  const Model model = GetModel(image);
  const bool has_masks = image.GetMask() || image.GetSoftMask();
  // luminosity_as_alpha goes before the masks: the file has one alpha channel, and the brightness
  // fills it.
  if (options.with_masks && has_masks && !options.luminosity_as_alpha)
    return WritePNG(ComposeMaskAlphaRGBA(image), writer, options.dpi);

  ExportRaster raster(image);
  const int alpha_components = kinds == PNGKinds::all ? 2 : 4;
  // This is a wish at first. Both branches below narrow it.
  bool is_stencil = options.mask_as_transparency || kinds == PNGKinds::few;
  Palette palette;
  if (KeepsSamples(model, raster.bpc, kinds)) {
    is_stencil = is_stencil && image.IsImageMask();
    // Decoding has to come before gray turns into alpha, or the alpha would follow the undecoded
    // samples. When the call returns true, the raster leaves the stencil path and gray_as_alpha
    // applies to it on the next line.
    if (ApplyDecodeToRaster(raster, image.GetDecodeArray(), options.gray_as_alpha && !is_stencil))
      is_stencil = false;
    if (options.gray_as_alpha && !is_stencil) LuminosityToAlpha(raster, alpha_components);
    if (raster.components == 1 && kinds == PNGKinds::few) palette = MakeGrayRamp(raster.bpc);
  } else {
    // This has to be settled before SetPalette, which may replace the raster and with it the depth
    // and components tested here.
    is_stencil = is_stencil && options.gray_as_alpha && raster.bpc == 1 && raster.components == 1;
    palette = SetPalette(image, raster);
  }

  // Stencils go first because WriteStencilPNG deals with both alpha options itself.
  if (is_stencil) return WriteStencilPNG(std::move(raster), writer, options);
  if (!options.luminosity_as_alpha) return WritePNG(std::move(raster), writer, options.dpi, palette);
  // This starts again from the image, not from the raster, so that the brightness can be found in
  // any colour space.
  WritePNG(ImageLuminosityToGrayAlpha(image, alpha_components), writer, options.dpi);
}

}  // namespace

void ExportImageAsPNG(const ImageBase& image, Filters::FilterWriter& writer,
                      const PNGExportOptions& options) {
  ExportPNG(image, writer, options, PNGKinds::all);
}

void ExportImageAsPNGToFilter(const ImageBase& image, Filters::FilterWriter& writer,
                              const PNGExportOptions& options) {
  const bool needs_alpha = options.with_masks && (image.GetMask() || image.GetSoftMask());
  // The stored file doesn't hold the image's separate masks, so when they are wanted the image is
  // coded anew.
  if (IsPNGCompressFilter(image) && !needs_alpha) return CopyStoredFile(image, writer);
  ExportPNG(image, writer, options, PNGKinds::few);
}

// --- TIFF

namespace {

// Reading uses up the raster's data, so a raster can be written once. Mind that TIFFCompress takes
// the height before the width.
void WriteTIFF(const ExportRaster& raster, Filters::FilterWriter& writer, double dpi) {
  const int color_kind = raster.components == 1 ? 0 : raster.components == 3 ? 2 : 4;
  Filters::FilterReader reader(*raster.data);
  Filters::TIF::TIFFCompress(writer, reader, raster.height, raster.width, raster.RowSize(), color_kind,
                             raster.bpc, {}, dpi);
}

}  // namespace

void ExportImageAsTIFF(const ImageBase& image, Filters::FilterWriter& writer, double dpi) {
  const Model model = GetModel(image);
  // Indexed images become RGB here too. The decode array is applied below just to rasters that
  // kept the image's own samples.
  ExportRaster raster = model == Model::other ? ConvertRasterToRGB(image) : ExportRaster(image);
  // Few programs read colours of less than a byte.
  if (model != Model::other)
    ApplyDecodeToRaster(raster, image.GetDecodeArray(), raster.components > 1 && raster.bpc < 8);

  // The format's offsets count from the start of the output.
  if (writer.GetFilter()->CanSeek() && writer.Tell() == 0) return WriteTIFF(raster, writer, dpi);
  // In a filter of its own the file starts at offset 0, so it can then be appended wherever the
  // writer stands. The price is holding the whole file in memory.
  Filters::MemoryFilter file(65536, false);
  Filters::FilterWriter file_writer(file);
  WriteTIFF(raster, file_writer, dpi);
  writer.WriteBuffer(file.GetData());
  writer.FlushAll();
}

// --- JPEG, and the choice among the three

namespace {

// The key's presence counts, whatever its value. The parameters are one dictionary or an array
// with an entry for each filter, some of which may be null; arrays within the array aren't
// entered.
bool HasColorTransform(const SDF::Obj* parameters) {
  if (!parameters) return false;
  if (parameters->IsDict()) return parameters->FindObj(SDF::e_ColorTransform) != nullptr;
  for (std::size_t i = 0; parameters->IsArray() && i < parameters->Size(); ++i) {
    if (parameters->GetAt(i)->IsDict() && HasColorTransform(parameters->GetAt(i))) return true;
  }
  return false;
}

// By the image's own entry: the default colour spaces of a page don't change what the data hold.
Model GetStoredModel(const ImageBase& image) {
  SDF::Obj* const space = FindEntry(image, SDF::e_ColorSpace);
  return space ? GetModel(ColorSpace(space)) : GetModel(image);
}

std::vector<std::uint8_t> ReadJPEGData(const SDF::Obj& stream) {
  // What other filters can shrink much further is no picture, and may fill the memory.
  const std::uint64_t most = 16 * stream.GetRawStreamLength() + (1 << 20);
  const std::unique_ptr<Filters::Filter> data = stream.GetDecodedStream(true);
  std::vector<std::uint8_t> bytes;
  // Size() is asked again after each Consume because the window moves on. With 100,000 stored
  // bytes the limit is 16 * 100,000 + 1,048,576 = 2,648,576, and reading stops after the window
  // that passes it.
  for (std::uint64_t size = data->Size(); size > 0 && bytes.size() <= most; size = data->Size()) {
    bytes.insert(bytes.end(), data->Begin(), data->Begin() + size);
    data->Consume(size);
  }
  return bytes;
}

// False, with nothing written, when the data are no file that shows the image everywhere.
bool CopyJPEG(const ImageBase& image, Filters::FilterWriter& writer, double dpi) {
  std::vector<std::uint8_t> bytes = ReadJPEGData(*image.GetSDFObj());
  // Some programs write a line end in front, which only PDF viewers pass over.
  constexpr std::uint8_t start[] = {0xFF, 0xD8};
  // Without the two start bytes the span is empty. It points into the vector, which mustn't change
  // its size from here on.
  std::span<std::uint8_t> file(std::search(bytes.begin(), bytes.end(), std::begin(start), std::end(start)),
                               bytes.end());
  // The frame is read before the first write, so a failure can still return false and let
  // ExportJPEG code the image anew. Errors while writing aren't caught.
  try {
    // The data hold, whatever the image's colour space says.
    const int component_count = Img::ReadJPEGFrame(file).component_count;
    if (component_count != 1 && component_count != 3) return false;
  } catch (const Common::Exception&) {
    return false;
  }
  // This changes the copy held here, not the stream in the document.
  if (dpi > 0) Img::SetJPEGResolution(file, dpi);
  writer.WriteBuffer(file);
  writer.FlushAll();
  return true;
}

void ExportJPEG(const ImageBase& image, Filters::FilterWriter& writer, double dpi, bool progressive) {
  // Both tests are needed: IsStoredAsImageFile also accepts JPEG 2000 data, which are no JPEG
  // file.
  const bool may_copy = GetCompressionKind(image) == Image::e_dct && IsStoredAsImageFile(image);
  if (may_copy && CopyJPEG(image, writer, dpi)) return;
  // What isn't gray is coded as RGB, CMYK included.
  const bool is_gray = GetStoredModel(image) == Model::gray;
  ExportRaster raster(image.GetImageWidth(), image.GetImageHeight(), is_gray ? 1 : 3, 8, nullptr);
  raster.data = is_gray ? std::make_unique<Image2Gray>(image) : std::make_unique<Image2RGB>(image);
  Filters::FilterReader reader(*raster.data);
  // The encoder writes straight to the filter behind the writer, so the writer's window has to be
  // dealt with first to keep the bytes in order.
  writer.ConsumeWindow();
  Filters::JPEG::JPEGCompress(*writer.GetFilter(), reader, raster.height, raster.width, raster.RowSize(),
                              is_gray ? 0 : 1, -1, dpi, progressive);
  writer.FlushAll();
}

ExportFormat ChooseFormat(const ImageBase& image) {
  const Image::CompressionKind kind = GetCompressionKind(image);
  // Data without a colour space entry, as JPEG 2000 allows, are judged by their model below like
  // other images.
  if ((kind == Image::e_dct || kind == Image::e_jpx) && FindEntry(image, SDF::e_ColorSpace))
    return ExportFormat::e_jpeg;
  if (IsPNGCompressFilter(image)) return ExportFormat::e_png;
  const Model model = GetModel(image);
  const bool is_bitonal = model == Model::gray && image.GetBitsPerComponent() == 1;
  // PNG can't hold CMYK, so inks go to TIFF, as do gray images of 1 bit.
  return model == Model::cmyk || is_bitonal ? ExportFormat::e_tiff : ExportFormat::e_png;
}

}  // namespace

bool IsStoredAsImageFile(const ImageBase& image) {
  const Image::CompressionKind kind = GetCompressionKind(image);
  if (kind != Image::e_dct && kind != Image::e_jpx) return false;
  const Model model = GetStoredModel(image);
  // JPEG files don't say which way round their inks count.
  if (model == Model::other || (model == Model::cmyk && kind == Image::e_dct)) return false;
  // Both entries stand in the PDF's dictionary and not in the data, so a copied file would lose
  // them and show other colours.
  return !ChangesSamples(image.GetDecodeArray(), image.GetComponentNum()) &&
         !HasColorTransform(FindEntry(image, SDF::e_DecodeParms));
}

ExportFormat ExportImage(const ImageBase& image, Filters::FilterWriter* writer, double dpi,
                         bool progressive) {
  const ExportFormat format = ChooseFormat(image);
  // A question about the format ends here, before any samples are decoded.
  if (!writer) return format;
  if (format == ExportFormat::e_jpeg) {
    ExportJPEG(image, *writer, dpi, progressive);
  } else if (format == ExportFormat::e_tiff) {
    ExportImageAsTIFF(image, *writer, dpi);
  } else if (IsPNGCompressFilter(image)) {
    CopyStoredFile(image, *writer);
  } else {
    PNGExportOptions options;
    options.dpi = dpi;
    ExportImageAsPNG(image, *writer, options);
  }
  return format;
}

}  // namespace flx::PDF
