#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "Common/UString.h"
#include "PDF/PDFDoc.h"
#include "SDF/DefaultSecurityHandler.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace {

using flx::UString;
using flx::PDF::PDFDoc;

constexpr const char* help =
    "usage: lumora info FILE\n"
    "       lumora save IN OUT [--incremental] [--object-streams] [--remove-unused]\n"
    "                          [--encrypt USER OWNER rc4-128|aes-128|aes-256 | --decrypt]\n"
    "options: --password TEXT\n";

struct WrongUsage {};

// The words of the command line. Options are taken out one by one; what is left are the operands.
class Arguments {
public:
  Arguments(int argc, char** argv) : m_words(argv + 1, argv + argc) {}

  // The words after the option, or none when it isn't given.
  std::vector<std::string> Take(const char* option, std::size_t value_count) {
    for (auto word = m_words.begin(); word != m_words.end(); ++word) {
      if (*word != option) continue;
      if (static_cast<std::size_t>(m_words.end() - word) <= value_count) throw WrongUsage();
      const auto end = word + 1 + static_cast<std::ptrdiff_t>(value_count);
      std::vector<std::string> values(word + 1, end);
      m_words.erase(word, end);
      return values;
    }
    return {};
  }
  bool TakeFlag(const char* option) {
    const std::size_t count = m_words.size();
    Take(option, 0);
    return m_words.size() < count;
  }
  std::vector<std::string> TakeOperands(std::size_t count) const {
    if (m_words.size() != count) throw WrongUsage();
    return m_words;
  }

private:
  std::vector<std::string> m_words;
};

UString ToPath(const std::string& path) { return UString(path, UString::e_utf8); }

std::vector<std::uint8_t> ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

PDFDoc Open(const std::string& path, const std::vector<std::string>& password) {
  PDFDoc doc(ToPath(path));
  if (!password.empty()) doc.InitStdSecurityHandler(ToBytes(password[0]));
  return doc;
}

void Info(Arguments& arguments) {
  const auto password = arguments.Take("--password", 1);
  const PDFDoc doc = Open(arguments.TakeOperands(1)[0], password);
  std::printf("pages: %u\n", doc.GetPageCount());
}

void Encrypt(PDFDoc& doc, const std::vector<std::string>& settings) {
  const std::string& method = settings[2];
  const int revision = method == "rc4-128" ? 3 : method == "aes-128" ? 4 : method == "aes-256" ? 6 : 0;
  if (revision == 0) throw WrongUsage();
  auto handler = std::make_unique<flx::SDF::DefaultSecurityHandler>(128, 2, "Standard");
  handler->SetRevision(revision);
  handler->SetUserPassword(ToBytes(settings[0]));
  handler->SetOwnerPassword(ToBytes(settings[1]));
  doc.SetSecurityHandler(std::move(handler));
}

void Save(Arguments& arguments) {
  std::uint32_t flags = 0;
  if (arguments.TakeFlag("--incremental")) flags |= flx::SDF::e_incremental;
  if (arguments.TakeFlag("--remove-unused")) flags |= flx::SDF::e_remove_unused;
  if (!arguments.TakeFlag("--object-streams")) flags |= flx::SDF::e_no_object_streams;
  const auto encryption = arguments.Take("--encrypt", 3);
  const bool decrypt = arguments.TakeFlag("--decrypt");
  const auto password = arguments.Take("--password", 1);
  const auto paths = arguments.TakeOperands(2);

  PDFDoc doc = Open(paths[0], password);
  if (!encryption.empty()) Encrypt(doc, encryption);
  if (decrypt) doc.SetSecurityHandler(nullptr);
  // A document without changes would be copied, whatever its form.
  if (!(flags & flx::SDF::e_incremental)) doc.GetSDFDoc().GetTrailer()->SetModified(true);
  doc.GetSDFDoc().Save(ToPath(paths[1]), flags, nullptr, "%PDF-1.7");
}

}  // namespace

int main(int argc, char** argv) {
  try {
    const std::string command = argc > 1 ? argv[1] : "";
    Arguments arguments(argc - 1, argv + 1);
    if (command == "info")
      Info(arguments);
    else if (command == "save")
      Save(arguments);
    else
      throw WrongUsage();
    return 0;
  } catch (const WrongUsage&) {
    std::fputs(help, stderr);
    return 2;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
