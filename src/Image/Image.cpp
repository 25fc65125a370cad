/*
 * Recognises an image file by its first bytes, reads it into memory and hands it to the importer
 * for its format. Create passes up to 8 bytes to FindType, then puts them back in front of the
 * rest, because the input is read just once. The importer gets the finished buffer as a shared
 * pointer and reports failure through IsValid, which Import turns into an exception.
 */
#include "Image/Image.h"

#include <cmath>
#include <string_view>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Image/BMPImage.h"
#include "Image/GIFImage.h"
#include "Image/HDPhotoImage.h"
#include "Image/JPEG2000Image.h"
#include "Image/JPEGImage.h"
#include "Image/PNGImage.h"
#include "Image/TIFFImage.h"

namespace flx::Img {

namespace {

template <class Importer, class... Arguments>
std::unique_ptr<Image> Import(const char* message, const FileBytes& file, Arguments... arguments) {
  // An importer signals failure by leaving m_width at 0, which is what IsValid tests. One that
  // sets the width and then fails to decode would get past this check.
  std::unique_ptr<Image> result = std::make_unique<Importer>(file, arguments...);
  if (!result->IsValid()) {
    throw Common::Exception("result->IsValid()", __LINE__, __FILE__, "flx::Img::Image::Create", message);
  }
  return result;
}

}  // namespace

FileBytes ReadFilterToBuffer(Filters::FilterReader& reader, std::span<const std::uint8_t> start) {
  // The bytes already taken from the reader go in first, as it won't deliver them again; without
  // them the file would lack its signature.
  auto bytes = std::make_shared<std::vector<std::uint8_t>>(start.begin(), start.end());
  std::uint8_t block[16384];
  while (const std::size_t size = reader.Read(block)) bytes->insert(bytes->end(), block, block + size);
  return bytes;
}

std::optional<Image::Type> Image::FindType(std::string_view start) {
  start = start.substr(0, 8);
  if (start.starts_with("\xFF\xD8")) return e_jpeg;
  // The mark stands in bytes 4 to 7 and the four before it aren't compared. The size check stops a
  // shorter start that merely ends in the mark.
  if (start.ends_with("jP  ") && start.size() == 8) return e_jpeg2000;
  if (start == "\x89PNG\r\n\x1A\n") return e_png;
  if (start.starts_with("GIF")) return e_gif;
  // Little-endian TIFF begins with the same two letters, so the third byte decides.
  if (start.starts_with("II\xBC")) return e_hd_photo;
  if (TIFFImage::IsSignature(start)) return e_tiff;
  if (start.starts_with("BM")) return e_bmp;
  return std::nullopt;
}

std::unique_ptr<Image> Image::Create(std::unique_ptr<Filters::Filter> input, Filters::Filter* icc_profile,
                                     Platform::IsolatedWorker* worker) {
  Filters::FilterReader reader(*input);
  std::uint8_t start[8];
  const std::size_t start_size = reader.Read(start);
  const std::optional<Type> type = FindType({reinterpret_cast<const char*>(start), start_size});
  // For an unknown format the rest isn't read, but the input is used up all the same, since Create
  // owns it.
  if (!type) return nullptr;
  const FileBytes file = ReadFilterToBuffer(reader, {start, start_size});
  switch (*type) {
    case e_jpeg:
      return Import<JPEGImage>("Failed to embed JPEG image\n", file);
    case e_jpeg2000:
      return Import<JPEG2000Image>("Failed to embed JP2 image\n", file);
    case e_png:
      return Import<PNGImage>("Failed to embed PNG image", file);
    case e_gif:
      return Import<GIFImage>("Failed to embed GIF image\n", file);
    case e_hd_photo:
      return Import<HDPhotoImage>("Failed to embed HDPhoto image\n", file, icc_profile, worker);
    case e_tiff:
      return Import<TIFFImage>("Failed to embed TIFF image\n", file);
    case e_bmp:
      return Import<BMPImage>("Failed to embed BMP image\n", file);
  }
  return nullptr;
}

std::unique_ptr<Filters::Filter> Image::GetRawData() const {
  // Without a file the result is an empty filter, not null.
  if (!m_file) return std::make_unique<SharedBytesFilter>(nullptr, std::span<const std::uint8_t>());
  return std::make_unique<SharedBytesFilter>(m_file, *m_file);
}

std::unique_ptr<Filters::Filter> Image::GetICCProfile() const {
  FLX_CHECK(false, "GetICCProfile() cannot be called on this image.");
}

// Judges each axis alone: 300 by 0 becomes 300 by 96. NaN, infinities and negative numbers fall
// back in the same way.
void Image::SetResolution(double xres, double yres) {
  const auto or_default = [](double dpi) { return std::isfinite(dpi) && dpi > 0 ? dpi : 96.0; };
  m_xres = or_default(xres);
  m_yres = or_default(yres);
}

}  // namespace flx::Img
