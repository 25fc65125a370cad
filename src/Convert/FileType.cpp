// What kind of file this is, when no name tells.
#include <array>
#include <filesystem>
#include <string_view>

#include "Common/Bytes.h"
#include "Convert/Extensions.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/StdFile.h"
#include "Image/Image.h"
#include "ZIP/OPC.h"
#include "ZIP/ZipFile.h"

namespace flx::PDF {
namespace {

// A package says by its relationships what its main part is.
bool IsOfficePackage(const std::string& path) {
  Filters::zip::ZipFile package(path);
  const std::unique_ptr<Filters::Filter> part = opc::OpenPart(package, opc::GetRelationshipsPartName(""));
  if (!part) return false;
  std::vector<std::uint8_t> relationships;
  Filters::FilterReader(*part).ReadAll(relationships);
  // The closing quote ties the match to the end of an attribute value, so a longer type that only
  // contains the word doesn't count.
  return Common::AsText(relationships).find("/officeDocument\"") != std::string_view::npos;
}

const char* ChooseExtension(const std::string& path) {
  Filters::StdFile file(UString(path, UString::e_utf8), Filters::StdFile::e_read_mode);
  std::array<std::uint8_t, 1024> bytes{};
  // A short file fills only part of the array. Cutting the view to the bytes read keeps the zeros
  // behind them out of the tests.
  const std::size_t size = Filters::FilterReader(file).Read(bytes);
  const std::string_view start = Common::AsText(std::span(bytes).first(size));
  if (start.starts_with("PK\3\4")) return IsOfficePackage(path) ? ".docx" : ".xps";
  // Without its length of 4 the literal would end at its first zero byte. The second mark is
  // looked for in bytes 40 to 43.
  if (start.starts_with(std::string_view("\1\0\0\0", 4)) && start.substr(0, 44).ends_with(" EMF"))
    return ".emf";
  // A picture other than TIFF can go by .png, since ImageToPdf treats only TIFF names apart.
  if (const auto type = Img::Image::FindType(start)) return *type == Img::Image::e_tiff ? ".tif" : ".png";
  // Some programs write something in front of the header.
  return start.find("%PDF-") == start.npos ? ".bin" : ".pdf";
}

}  // namespace

// The extension goes behind the whole old name: a.tmp with a PDF header becomes a.tmp.pdf.
UString Convert::AddExtension(const UString& path) {
  const std::string old_path = path.ConvertToUtf8();
  const std::string new_path = old_path + ChooseExtension(old_path);
  std::filesystem::rename(old_path, new_path);
  return UString(new_path, UString::e_utf8);
}

}  // namespace flx::PDF
