// What all commands share: opening documents, and saving them.
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <stdexcept>

#include <unistd.h>

#include "Commands.h"
#include "Common/Uni.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StdFile.h"
#include "Platform/File.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

using flx::UString;
using flx::PDF::PDFDoc;

UString ToPath(const std::string& utf8_path) { return UString(utf8_path, UString::e_utf8); }

std::string ToLine(const UString& text) {
  std::u32string letters = text.ConvertToUtf32();
  for (char32_t& letter : letters) {
    if (letter < U' ' || (letter >= 0x7F && letter < 0xA0)) letter = U' ';
  }
  letters.erase(letters.find_last_not_of(U' ') + 1);
  std::string line;
  flx::Uni::FromUTF32(letters.data(), letters.size(), line, false);
  return line;
}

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

void WriteFile(const std::string& path, std::span<const std::uint8_t> bytes) {
  // Devices have no new version, and are written at once.
  const auto new_version = flx::Platform::FileReplacement::Create(path);
  flx::Filters::ExtBufInputFilter(bytes).WriteToFile(ToPath(new_version ? new_version->GetPath() : path),
                                                     false);
  if (new_version && !new_version->Commit())
    throw std::runtime_error("The file can't be written: " + std::string(std::strerror(errno)));
}

std::vector<std::uint8_t> EncodePassword(const std::string& password, bool is_utf8) {
  const UString text(password, UString::e_utf8);
  std::vector<std::uint8_t> bytes(text.ConvertToPDFText(nullptr, 0));
  text.ConvertToPDFText(bytes.data(), bytes.size());
  // One byte for each letter, unless PDFDocEncoding lacks some.
  if (is_utf8 || bytes.size() != text.Length()) return {password.begin(), password.end()};
  return bytes;
}

PDFDoc Open(const std::string& path, const Arguments& arguments) {
  PDFDoc doc(ToPath(path));
  std::string password;
  if (arguments.Has("--password")) password = arguments.options.at("--password")[0];
  if (arguments.Has("--password-file")) password = ReadFirstLine(arguments.options.at("--password-file")[0]);
  // Documents that need no password are open already.
  if (password.empty() && !doc.GetSDFDoc().GetImpl().IsLocked()) return doc;
  // The encryption decides about the encoding, but not all programs know.
  if (!doc.InitStdSecurityHandler(EncodePassword(password, true)) &&
      !doc.InitStdSecurityHandler(EncodePassword(password, false)))
    throw std::runtime_error(password.empty() ? "The document needs a password" : "The password is wrong");
  return doc;
}

namespace {

// Says how far a save has come, once it lasts long enough for users to wonder.
class ProgressLine : public flx::SDF::ProgressMonitor {
public:
  ~ProgressLine() override {
    if (m_is_shown) std::fputs("\r            \r", stderr);
  }
  void SetRange(std::size_t first, std::size_t last) override {
    m_position = first;
    m_last = last;
  }
  void Start(int step) override { m_step = static_cast<std::size_t>(step); }
  void Step() override {
    m_position += m_step;
    const std::size_t percent = m_last > 0 ? m_position * 100 / m_last : 0;
    if (percent == m_percent || std::chrono::steady_clock::now() - m_start < std::chrono::seconds(1)) return;
    m_percent = percent;
    m_is_shown = true;
    std::fprintf(stderr, "\rSaving %3zu%%", percent);
  }

private:
  const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
  std::size_t m_position = 0, m_last = 0, m_step = 1, m_percent = 0;
  bool m_is_shown = false;
};

}  // namespace

void SaveTo(const std::string& path, PDFDoc& doc, std::uint32_t flags) {
  ProgressLine progress;
  const bool is_pdf_2 = doc.GetSDFDoc().GetImpl().GetFileStructure().header.starts_with("%PDF-2.");
  doc.GetSDFDoc().Save(ToPath(path), flags, isatty(STDERR_FILENO) ? &progress : nullptr,
                       is_pdf_2 ? "%PDF-2.0" : "%PDF-1.7");
}
