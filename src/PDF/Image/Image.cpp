/*
 * Builds image XObjects from samples, encoded data or image files, and reads their properties back
 * from the stream's dictionary. Creators from samples meet in IMPL_FLX_ImageCreate, which encodes
 * the samples into a new stream and then writes the image entries on it. Creators from encoded
 * data store the bytes unchanged and name their filter, while those from files meet in the
 * overload that takes a filter and let the raster code recognise the format. An Image holds
 * nothing but the object pointer, so the getters look their entries up anew at each call and build
 * on each other: compression kind first, then colour space, then component count and data size.
 */
#include "PDF/Image/Image.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Pixels/PixPtr.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/Raster/JPXDecode.h"
#include "Filters/RowMaker.h"
#include "Image/TIFFImage.h"
#include "PDF/Color/RenderingIntent.h"
#include "PDF/Image/Files/ExportRaster.h"
#include "PDF/Image/Files/ImageImport.h"
#include "PDF/Image/ImageEncoding.h"
#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/Read/FileStream.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// Compares full filter names only, so an abbreviation such as DCT gives e_other, just as an
// unknown filter does.
Image::CompressionKind GetImageFilterKind(std::string_view filter_name) {
  constexpr std::pair<std::string_view, Image::CompressionKind> kinds[] = {
      {"JBIG2Decode", Image::e_jbig2},
      {"CCITTFaxDecode", Image::e_ccitt},
      {"DCTDecode", Image::e_dct},
      {"JPXDecode", Image::e_jpx},
      {"FlateDecode", Image::e_flate},
      {"LZWDecode", Image::e_lzw},
      {"RunLengthDecode", Image::e_run_length}};
  for (const auto& [name, kind] : kinds) {
    if (name == filter_name) return kind;
  }
  return Image::e_other;
}

// A missing entry and one that isn't a boolean both count as false.
bool GetFlag(const SDF::Obj* dict, SDF::StdName key) {
  const SDF::Obj* const flag = SDF::Require(dict).FindObj(key);
  return flag && flag->IsBool() && flag->GetBool();
}

// A space without an object is a plain device space and goes in by name. An object that belongs to
// no document is cloned into the dictionary, and one from another document is imported first,
// because a dictionary can't refer to objects of a foreign document.
void PutImageColorSpace(SDF::SDFDoc& doc, const ColorSpace& cs, SDF::Obj& dict) {
  SDF::Obj* const obj = cs.GetSDFObj();
  if (!obj) {
    dict.PutName(SDF::e_ColorSpace, cs.GetDeviceName());
  } else if (!obj->GetDoc()) {
    dict.PutClone(SDF::e_ColorSpace, obj);
  } else {
    SDF::PutValue(dict, SDF::e_ColorSpace, obj->GetDoc() == &doc ? obj : doc.ImportObj(obj, true));
  }
}

// Needs the finished stream, so the creators call it after the data are stored. The filter entries
// aren't touched here; they belong to whoever encoded the data.
void PutImageEntries(SDF::SDFDoc& doc, const ImageFormat& format, SDF::Obj& stream) {
  stream.PutName(SDF::e_Type, SDF::e_XObject);
  stream.PutName(SDF::e_Subtype, SDF::e_Image);
  stream.PutNumber(SDF::e_Width, format.width);
  stream.PutNumber(SDF::e_Height, format.height);
  stream.PutNumber(SDF::e_BitsPerComponent, format.bits_per_component);
  PutImageColorSpace(doc, format.color_space, stream);
}

void PutInputFilter(ImageInputFilter filter, const ImageFormat& format, SDF::Obj& stream) {
  // Indexed by the value of ImageInputFilter, so the order must follow that enumeration. Both
  // CCITT kinds share one filter name and differ only in the parameters below.
  constexpr const char* names[] = {nullptr,          "DCTDecode",      "JPXDecode",     "FlateDecode",
                                   "CCITTFaxDecode", "CCITTFaxDecode", "ASCIIHexDecode"};
  const auto index = static_cast<std::size_t>(filter);
  // Data without a filter, and values outside the table, leave the stream without a Filter entry.
  if (index == 0 || index >= std::size(names)) return;
  stream.PutName(SDF::e_Filter, names[index]);
  if (filter != ImageInputFilter::e_ccitt_g3 && filter != ImageInputFilter::e_ccitt_g4) return;
  SDF::Obj* const parameters = stream.PutDict(SDF::e_DecodeParms);
  // K tells the decoder the scheme: 0 is one-dimensional Group 3 coding, a negative value is Group
  // 4.
  parameters->PutNumber("K", filter == ImageInputFilter::e_ccitt_g3 ? 0 : -1);
  // The coded data don't state their width, and a decoder would assume 1728 columns without this
  // entry.
  parameters->PutNumber("Columns", format.width);
  parameters->PutNumber("Rows", format.height);
  // The decoder then stops after the given number of rows instead of looking for an end-of-block
  // pattern.
  parameters->PutBool("EndOfBlock", false);
}

// A reader of the caller's bytes.
class BytesReader : public Filters::FilterReader {
public:
  // The base class reads through a pointer, and the filter it points to is a member that is
  // constructed after the base. That is why the pointer is set in the body and not passed to the
  // base.
  explicit BytesReader(std::span<const std::uint8_t> bytes) : m_filter(bytes) { mp_filter = &m_filter; }

private:
  Filters::ExtBufInputFilter m_filter;
};

std::unique_ptr<Filters::Filter> OpenFile(const UString& path) {
  return std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode);
}

}  // namespace

SDF::Obj* IMPL_FLX_ImageCreate(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height,
                               int bpc, const ColorSpace& cs, const SDF::Obj* hints) {
  // Width must be positive, but a height of 0 is accepted. Together with the check on bpc, this
  // leaves 1, 2, 4, 8 and 16 bits for a component.
  FLX_CHECK(width>0 && bpc>0, "Invalid Arguments");
  FLX_CHECK(height >= 0, "Invalid Arguments");
  // Others have no place in a PDF file.
  FLX_CHECK(bpc <= 16 && std::has_single_bit(static_cast<unsigned>(bpc)), "Invalid Arguments");
  const ImageFormat format{width, height, bpc, cs};
  // The encoder creates the stream and names its filter; the entries that describe the image can
  // only follow once that stream exists.
  SDF::Obj* const stream = EncodeImageSamples(doc, samples, format, hints);
  PutImageEntries(doc, format, *stream);
  return stream;
}

Image Image::Create(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height, int bpc,
                    const ColorSpace& cs, const SDF::Obj* hints) {
  return Image(IMPL_FLX_ImageCreate(doc, samples, width, height, bpc, cs, hints));
}

Image Image::Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height, int bpc,
                    const ColorSpace& cs, const SDF::Obj* hints) {
  // Rows are padded to whole bytes: 10 pixels of 3 components at 1 bit are 30 bits, so 4 bytes,
  // and 5 such rows need 20. The product is formed in double because it could overflow an int.
  // Width, height and bpc themselves are checked later, in IMPL_FLX_ImageCreate.
  const double row_size = std::ceil(1.0 * width * cs.GetComponentNum() * bpc / 8);
  FLX_CHECK(row_size * height <= static_cast<double>(samples.size()), "Invalid Arguments");
  BytesReader reader(samples);
  return Create(doc, reader, width, height, bpc, cs, hints);
}

Image Image::Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                    int stride, int bpc, const ColorSpace& cs, const SDF::Obj* hints) {
  // The last row needs only its own bytes, not a full stride. With rows of 6 bytes, a stride of 8
  // and 3 rows, 2 * 8 + 6 = 22 bytes are enough.
  const double row_size = std::ceil(1.0 * width * cs.GetComponentNum() * bpc / 8);
  const bool has_rows =
      height <= 0 || (height - 1.0) * stride + row_size <= static_cast<double>(samples.size());
  // Rows may not overlap, so the stride has to be at least the row size; this also rules out a
  // negative stride. A negative height passes here and is refused by IMPL_FLX_ImageCreate.
  FLX_CHECK(row_size > 0 && stride >= row_size && has_rows, "Invalid Arguments");
  // Drops the padding between rows, so that the encoder sees them packed. The rows are copied from
  // the caller's bytes when they are asked for, and this object has to live until the image is
  // created.
  const auto rows = Filters::MakeRows("StrideFilter", static_cast<std::uint64_t>(row_size),
                                      std::max(height, 0), [=](std::uint64_t y, std::span<std::uint8_t> row) {
                                        std::copy_n(&samples[y * stride], row.size(), row.begin());
                                      });
  Filters::FilterReader reader(*rows);
  return Create(doc, reader, width, height, bpc, cs, hints);
}

Image Image::CreateGrayImage(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                             int bpc, const SDF::Obj* hints) {
  return Create(doc, samples, width, height, bpc, ColorSpace::CreateDeviceGray(), hints);
}

Image Image::CreateImageMask(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height,
                             const SDF::Obj* hints) {
  // The stencil is first made as a one-bit gray image, so it passes the same checks and encoders
  // as other samples. Its colour space is then removed, because a PDF stencil mask must not have
  // one.
  Image mask = Create(doc, samples, width, height, 1, ColorSpace::CreateDeviceGray(), hints);
  mask.mp_obj->PutBool(SDF::e_ImageMask, true);
  mask.mp_obj->Erase(SDF::e_ColorSpace);
  return mask;
}

Image Image::CreateImageMask(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                             const SDF::Obj* hints) {
  // One bit a pixel, with rows filled up to whole bytes: a width of 10 takes 2 bytes.
  const double row_size = std::ceil(width / 8.0);
  FLX_CHECK(row_size * height <= static_cast<double>(samples.size()), "Invalid Arguments");
  BytesReader reader(samples);
  return CreateImageMask(doc, reader, width, height, hints);
}

Image Image::Create(SDF::SDFDoc& doc, Filters::FilterReader& data, int width, int height, int bpc,
                    const ColorSpace& cs, ImageInputFilter filter) {
  // An empty handle throws, before anything is written.
  cs.GetType();
  // Width, height and bits are written as the caller states them, so they have to agree with the
  // encoded data.
  const ImageFormat format{width, height, bpc, cs};
  // Without an encoder the bytes are stored as they come, and the filter entry is added
  // afterwards.
  SDF::Obj* const stream = SDF::FileStream::CreateIndirectStream(doc.GetImpl(), data, nullptr);
  PutInputFilter(filter, format, *stream);
  PutImageEntries(doc, format, *stream);
  return Image(stream);
}

Image Image::Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> data, int width, int height, int bpc,
                    const ColorSpace& cs, ImageInputFilter filter) {
  BytesReader reader(data);
  return Create(doc, reader, width, height, bpc, cs, filter);
}

Image Image::Create(SDF::SDFDoc& doc, const UString& path, const SDF::Obj* hints) {
  return Create(doc, OpenFile(path), hints);
}

Image Image::Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> file, const SDF::Obj* hints) {
  return Create(doc, std::make_unique<Filters::ExtBufInputFilter>(file), hints);
}

// Takes over the filter, which is moved into the raster image. An empty file gets a message of its
// own before any format is tried, and a null result means that no reader accepted the data.
Image Image::Create(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> flt, const SDF::Obj* hints) {
  FLX_CHECK(flt, "Invalid Arguments");
  FLX_CHECK(flt->Size(), "Corrupt Image: Input file is 0 bytes.");
  if (const std::unique_ptr<Img::Image> raster = Img::Image::Create(std::move(flt)))
    return CreateFromRasterImage(doc, *raster, hints);
  FLX_CHECK(false, "The image format is not directly supported on this platform.");
}

Image Image::CreateFromFilter(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                              const SDF::Obj* hints) {
  return Create(doc, std::move(file), hints);
}

std::vector<Image> Image::CreateImagesFromMultipageTIFF(SDF::SDFDoc& doc, const UString& path,
                                                        const SDF::Obj* hints) {
  std::unique_ptr<Filters::Filter> flt = OpenFile(path);
  // A TIFF header alone takes 8 bytes. The size is checked first because the signature test looks
  // at the first 4 bytes directly. Too little data throws, whereas another file format just gives
  // an empty list.
  FLX_CHECK(flt->Size() > 8, "filter does not contain enough image data");
  if (!Img::TIFFImage::IsSignature({reinterpret_cast<const char*>(flt->Begin()), 4})) return {};
  return ImportMultipageTIFF(doc, std::move(flt), hints);
}

// A stencil can't be masked itself, and the mask has to be a stencil already, such as one from
// CreateImageMask.
void Image::SetMask(const Image& image_mask) {
  FLX_CHECK(!IsImageMask() && image_mask.IsImageMask(), "Bad params");
  SDF::PutValue(SDF::Require(mp_obj), SDF::e_Mask, image_mask.mp_obj);
}

void Image::SetMask(const SDF::Obj* mask) {
  FLX_CHECK(mask, "Bad params");
  FLX_CHECK(!IsImageMask() && mask->IsArray(), "Bad params");
  // The array is cloned, so the caller's object stays independent of the image.
  SDF::Require(mp_obj).PutClone(SDF::e_Mask, mask);
}

void Image::SetSoftMask(const Image& soft_mask) {
  FLX_CHECK(!IsImageMask(), "Bad params");
  SDF::PutValue(SDF::Require(mp_obj), SDF::e_SMask, &SDF::Require(soft_mask.mp_obj));
}

// Reads the soft mask as one alpha byte a pixel, dithers these to bits and makes a stencil of the
// same size from them. The image itself is changed only at the end, so an exception on the way
// leaves its soft mask in place.
void Image::ConvertSoftMaskToMask(SDF::Obj* soft_mask) {
  const ExportRaster raster = ExportRaster::FromMask(&SDF::Require(soft_mask));
  Img::PixelBuffer alphas;
  // The size is computed in 64 bits: 50000 by 50000 pixels are 2.5 billion bytes, more than an int
  // can hold.
  const bool has_memory = alphas.Allocate(std::int64_t{raster.width} * raster.height);
  FLX_CHECK(has_memory, "Invalid Arguments");
  Filters::FilterReader(*raster.data).Read(alphas.Bytes());
  const std::vector<std::uint8_t> bits = Common::DitherToBits(alphas.Bytes(), raster.width, raster.height);
  const Image mask = CreateImageMask(*SDF::Require(mp_obj).GetDoc(), bits, raster.width, raster.height);
  // A soft mask takes precedence over a Mask entry, so the new stencil would have no effect if
  // this one stayed.
  SDF::Require(mp_obj).Erase(SDF::e_SMask);
  SDF::Require(mp_obj).Put(SDF::e_Mask, mask.mp_obj);
}

// Only Subtype is compared, since the Type entry is optional in an XObject.
bool Image::IsValid() const {
  if (!SDF::Exists(mp_obj) || !mp_obj->IsStream()) return false;
  const SDF::Obj* const subtype = mp_obj->FindObj(SDF::e_Subtype);
  return subtype && subtype->IsName() && std::string_view(subtype->GetName()) == "Image";
}

// The filter is either one name or an array of names. For [/FlateDecode /DCTDecode] the result is
// e_dct, and for [/ASCII85Decode /FlateDecode] it is e_flate. Without a filter it is e_other.
Image::CompressionKind Image::GetCompressionKind() const {
  const SDF::Obj* const filter = SDF::Require(mp_obj).FindObj(SDF::e_Filter);
  if (filter && filter->IsName()) return GetImageFilterKind(filter->GetName());
  CompressionKind kind = e_other;
  for (std::size_t i = 0; filter && filter->IsArray() && i < filter->Size(); ++i) {
    const SDF::Obj* const name = filter->GetAt(i);
    const CompressionKind next = name->IsName() ? GetImageFilterKind(name->GetName()) : e_other;
    // Relies on the order of the enumeration: the values below e_flate are the image coders, and
    // the first of them settles the answer.
    if (next < e_flate) return next;
    if (next != e_other) kind = next;
  }
  return kind;
}

double Image::GetHRes() const { return SDF::Require(mp_obj).Get(SDF::e_HRes).Value()->GetNumber(); }
double Image::GetVRes() const { return SDF::Require(mp_obj).Get(SDF::e_VRes).Value()->GetNumber(); }

std::unique_ptr<Filters::Filter> Image::GetImageData() const {
  return SDF::Require(mp_obj).GetDecodedStream();
}

std::uint32_t Image::GetImageDataSize() const {
  // Each row is rounded up to whole bytes: 10 pixels of one bit give floor(17 / 8) = 2. Doubles
  // keep the product from overflowing before it is narrowed to 32 bits.
  const double row_bits = static_cast<double>(GetImageWidth()) * GetComponentNum() * GetBitsPerComponent();
  return Common::SaturatedInteger<std::uint32_t>(std::floor((row_bits + 7) / 8) * GetImageHeight());
}

// The image's own entry comes first, then what the JPEG 2000 data say, then gray for one bit a
// pixel; otherwise it throws. GetComponentNum builds on this method, so it must not be called from
// here.
ColorSpace Image::GetImageColorSpace() const {
  const bool is_jpx = GetCompressionKind() == e_jpx;
  if (SDF::Obj* const obj = SDF::Require(mp_obj).FindObj(SDF::e_ColorSpace)) {
    ColorSpace space(obj);
    // The decoder delivers such images as RGB.
    const bool becomes_rgb =
        space.GetComponentNum() >= 4 && is_jpx && !SDF::Require(mp_obj).FindObj(SDF::e_Decode);
    return becomes_rgb ? ColorSpace::CreateDeviceRGB() : space;
  }
  if (is_jpx) {
    std::uint32_t width = 0, height = 0, component_count = 0, bit_depth = 0;
    const auto file = SDF::Require(mp_obj).GetDecodedStream(true);
    Filters::JPXGetImageInfo(*file, width, height, component_count, bit_depth);
    // One component means gray; any other count is treated as RGB, in line with what the decoder
    // delivers.
    return component_count == 1 ? ColorSpace::CreateDeviceGray() : ColorSpace::CreateDeviceRGB();
  }
  // Also covers stencils and images without a BitsPerComponent entry, for which
  // GetBitsPerComponent returns 1.
  if (GetBitsPerComponent() == 1) return ColorSpace::CreateDeviceGray();
  FLX_CHECK(false, "Bad cs");
}

std::int32_t Image::GetImageWidth() const {
  return SDF::GetInteger(SDF::Require(mp_obj).Get(SDF::e_Width).Value());
}
std::int32_t Image::GetImageHeight() const {
  return SDF::GetInteger(SDF::Require(mp_obj).Get(SDF::e_Height).Value());
}

// JPEG 2000 data without a ColorSpace entry define their own colours, so a Decode array is passed
// over there, except for a stencil.
SDF::Obj* Image::GetDecodeArray() const {
  const bool is_ignored =
      GetCompressionKind() == e_jpx && !IsImageMask() && !SDF::Require(mp_obj).FindObj(SDF::e_ColorSpace);
  return is_ignored ? nullptr : SDF::Require(mp_obj).FindObj(SDF::e_Decode);
}

// The order matters: a stencil has one bit whatever its filter, and JPEG 2000 counts as 8 bits
// whatever the entry says. If the entry is missing, 1 is assumed.
std::int32_t Image::GetBitsPerComponent() const {
  if (IsImageMask()) return 1;
  if (GetCompressionKind() == e_jpx) return 8;
  const SDF::Obj* const bits = SDF::Require(mp_obj).FindObj(SDF::e_BitsPerComponent);
  return bits ? SDF::GetInteger(bits) : 1;
}

std::int32_t Image::GetComponentNum() const {
  const ColorSpace space = GetImageColorSpace();
  // An empty colour space counts as one component, which keeps the size calculation above zero.
  return space ? space.GetComponentNum() : 1;
}

bool Image::IsImageMask() const { return GetFlag(mp_obj, SDF::e_ImageMask); }
bool Image::IsImageInterpolate() const { return GetFlag(mp_obj, SDF::e_Interpolate); }
SDF::Obj* Image::GetMask() const { return SDF::Require(mp_obj).FindObj(SDF::e_Mask); }
SDF::Obj* Image::GetSoftMask() const { return SDF::Require(mp_obj).FindObj(SDF::e_SMask); }

std::int32_t Image::GetImageRenderingIntent() const {
  const SDF::Obj* const intent = SDF::Require(mp_obj).FindObj(SDF::e_Intent);
  // An image without an Intent entry is taken as relative colorimetric.
  return intent ? RenderingIntentFromName(intent->GetName()) : e_relative_colorimetric;
}

}  // namespace flx::PDF
