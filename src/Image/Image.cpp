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
  std::unique_ptr<Image> result = std::make_unique<Importer>(file, arguments...);
  if (!result->IsValid()) {
    throw Common::Exception("result->IsValid()", __LINE__, __FILE__, "flx::Img::Image::Create", message);
  }
  return result;
}

}  // namespace

FileBytes ReadFilterToBuffer(Filters::FilterReader& reader, std::span<const std::uint8_t> start) {
  auto bytes = std::make_shared<std::vector<std::uint8_t>>(start.begin(), start.end());
  std::uint8_t block[16384];
  while (const std::size_t size = reader.Read(block)) bytes->insert(bytes->end(), block, block + size);
  return bytes;
}

std::unique_ptr<Image> Image::Create(std::unique_ptr<Filters::Filter> input, Filters::Filter* icc_profile) {
  Filters::FilterReader reader(*input);
  std::uint8_t start[8];
  const std::size_t start_size = reader.Read(start);
  const std::string_view text(reinterpret_cast<const char*>(start), start_size);
  const auto read_file = [&] { return ReadFilterToBuffer(reader, {start, start_size}); };
  if (text.starts_with("\xFF\xD8")) return Import<JPEGImage>("Failed to embed JPEG image\n", read_file());
  if (text.ends_with("jP  ") && start_size == 8)
    return Import<JPEG2000Image>("Failed to embed JP2 image\n", read_file());
  if (text == "\x89PNG\r\n\x1A\n") return Import<PNGImage>("Failed to embed PNG image", read_file());
  if (text.starts_with("GIF")) return Import<GIFImage>("Failed to embed GIF image\n", read_file());
  if (text.starts_with("II\xBC"))
    return Import<HDPhotoImage>("Failed to embed HDPhoto image\n", read_file(), icc_profile);
  if (TIFFImage::IsSignature(text)) return Import<TIFFImage>("Failed to embed TIFF image\n", read_file());
  if (text.starts_with("BM")) return Import<BMPImage>("Failed to embed BMP image\n", read_file());
  return nullptr;
}

std::unique_ptr<Filters::Filter> Image::GetRawData() const {
  if (!m_file) return std::make_unique<SharedBytesFilter>(nullptr, std::span<const std::uint8_t>());
  return std::make_unique<SharedBytesFilter>(m_file, *m_file);
}

std::unique_ptr<Filters::Filter> Image::GetICCProfile() const {
  FLX_CHECK(false, "GetICCProfile() cannot be called on this image.");
}

void Image::SetResolution(double xres, double yres) {
  const auto or_default = [](double dpi) { return std::isfinite(dpi) && dpi > 0 ? dpi : 96.0; };
  m_xres = or_default(xres);
  m_yres = or_default(yres);
}

}  // namespace flx::Img
