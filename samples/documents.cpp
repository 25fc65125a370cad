// What all commands share: opening documents, and saving them.
#include <charconv>
#include <memory>

#include "Commands.h"
#include "Filters/FilterReader.h"
#include "Filters/StdFile.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

using flx::UString;
using flx::PDF::PDFDoc;

UString ToPath(const std::string& utf8_path) { return UString(utf8_path, UString::e_utf8); }

std::uint32_t ToNumber(const std::string& text) {
  std::uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  if (error != std::errc() || rest != end) throw WrongUsage();
  return number;
}

std::string ReadFirstLine(const std::string& path) {
  flx::Filters::StdFile file(ToPath(path), flx::Filters::StdFile::e_read_mode);
  flx::Filters::FilterReader reader(file);
  std::string line;
  for (int byte = reader.Get(); byte != -1 && byte != '\r' && byte != '\n'; byte = reader.Get())
    line += static_cast<char>(byte);
  return line;
}

PDFDoc Open(const std::string& path, const Arguments& arguments) {
  PDFDoc doc(ToPath(path));
  std::string password;
  if (arguments.Has("--password")) password = arguments.options.at("--password")[0];
  if (arguments.Has("--password-file")) password = ReadFirstLine(arguments.options.at("--password-file")[0]);
  // Documents that need no password are open already.
  if (!password.empty() || doc.GetSDFDoc().GetImpl().IsLocked())
    doc.InitStdSecurityHandler({reinterpret_cast<const std::uint8_t*>(password.data()), password.size()});
  return doc;
}

void SaveTo(const std::string& path, PDFDoc& doc, std::uint32_t flags) {
  doc.GetSDFDoc().Save(ToPath(path), flags, nullptr, "%PDF-1.7");
}
