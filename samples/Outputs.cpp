/*
 * Refuses outputs that a command couldn't write, or that would replace the wrong file, before the
 * command begins its work. CheckOutputs has FindFiles pair the words of the usage with the names
 * that were given, and puts each output through CheckOutput. The word decides what a file is:
 * those that begin with OUT are outputs, while IN and FILE are documents only as operands.
 * Refusals are thrown, and the result tells RunCommand whether to send what is printed to the
 * error stream.
 */
#include "Outputs.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// A file of the command line, with the word that stands for it in the usage.
struct NamedFile {
  std::string word, path;
  bool is_output, is_document;
};

void AddFile(std::vector<NamedFile>& files, const std::string& word, const std::string& path,
             bool is_operand) {
  const bool is_output = word.starts_with("OUT");
  // The FILE of an option is no document, and neither is a repeated "FILE...", so CheckOutput lets
  // no output replace them.
  const bool is_document = word == "OUT" || (is_operand && (word == "IN" || word == "FILE"));
  const bool is_file =
      is_output || is_document || word.starts_with("FILE") || word == "DATA" || word == "KEY.p12";
  // As from a variable that the shell doesn't know.
  if (path.empty() && (is_file || word == "FOLDER"))
    throw WrongUsage{"The name for " + word.substr(0, word.find('.')) + " is empty"};
  if (is_file) files.push_back({word, path, is_output, is_document});
}

std::vector<NamedFile> FindFiles(const Command& command, const Arguments& arguments) {
  std::vector<NamedFile> files;
  const std::vector<std::string> words = Split(command.operands, ' ');
  std::size_t word = 0;
  // Parse has checked the count, so word stays in range. For "IN FILE... OUT" and four operands,
  // the second stays at FILE..., as 3 operands are left for 2 words; the third moves on, and the
  // fourth meets OUT.
  for (std::size_t i = 0; i < arguments.operands.size(); ++i) {
    // One that can be left out has brackets.
    AddFile(files, words[word] == "[FILE]" ? "FILE" : words[word], arguments.operands[i], true);
    // A repeated one leaves the others their operands.
    if (!words[word].ends_with("...") || arguments.operands.size() - i == words.size() - word) ++word;
  }
  for (const char* const option : command.options) {
    const std::vector<std::string> parts = Split(option, ' ');
    if (parts.size() > 1 && arguments.Has(parts[0].c_str()))
      AddFile(files, parts[1], arguments.Get(parts[0].c_str()), false);
  }
  // A common option, so it isn't among those of the command.
  if (arguments.Has("--password-file")) AddFile(files, "FILE", arguments.Get("--password-file"), false);
  return files;
}

std::string GetExtension(const std::string& path) {
  std::string extension = fs::path(path).extension();
  std::transform(extension.begin(), extension.end(), extension.begin(),
                 [](unsigned char letter) { return std::tolower(letter); });
  // One spelling for each format: "Scan.JPEG" gives ".jpg", so the usage has to list jpg and tif.
  return extension == ".jpeg" ? ".jpg" : extension == ".tiff" ? ".tif" : extension;
}

// What the usage lists, as in "OUT.fdf|xfdf".
std::string GetExtensions(const NamedFile& output) {
  // An OUT word other than the plain one needs a dot, or substr throws.
  return output.is_document ? ".pdf" : output.word.substr(output.word.find('.'));
}

bool HasRightExtension(const NamedFile& output) {
  const std::string extension = GetExtension(output.path);
  const std::vector<std::string> extensions = Split(GetExtensions(output).substr(1), '|');
  // The test for an empty extension comes first, as substr(1) would throw for it.
  return !extension.empty() &&
         std::find(extensions.begin(), extensions.end(), extension.substr(1)) != extensions.end();
}

// Whether a document would get the name of another format.
bool HasOtherExtension(const NamedFile& output) {
  // Spelled as GetExtension returns them, so .jpg also stands for .jpeg. A document may have an
  // ending that isn't here, or none.
  constexpr std::string_view others[] = {".xps", ".oxps", ".qdx", ".docx", ".png",  ".jpg", ".tif",
                                         ".bmp", ".gif",  ".txt", ".fdf",  ".xfdf", ".p12"};
  return output.is_document &&
         std::find(std::begin(others), std::end(others), GetExtension(output.path)) != std::end(others);
}

// Before the work, which may last. What fails after that says less of the cause.
void CheckWritable(const std::string& output, bool exists) {
  const fs::path folder = fs::path(output).parent_path();
  // An existing file must be writable itself, a new one needs a writable folder: for "a.pdf" that
  // is the current one.
  const std::string place = exists ? output : folder.empty() ? "." : folder.string();
  // That of each page may be another.
  if (place.find("%d") == std::string::npos && access(place.c_str(), W_OK) != 0)
    throw std::runtime_error(output + ": " + std::strerror(errno));
}

// Whether the file begins like what the command writes, for those that have other names.
bool BeginsRight(const NamedFile& output) {
  // What a shorter file doesn't fill stays zero, so an empty one matches nothing.
  char start[4] = {};
  std::ifstream(output.path, std::ios::binary).read(start, sizeof start);
  const std::string_view bytes(start, sizeof start);
  if (output.is_document) return bytes == "%PDF";
  return bytes == "\x89PNG" || bytes.starts_with("\xFF\xD8") || bytes.starts_with("II*") ||
         bytes.starts_with("MM") || bytes.starts_with("BM");
}

void CheckOutput(const NamedFile& output, const std::vector<NamedFile>& files, const Command& command,
                 bool names_its_format) {
  std::error_code error;
  const fs::file_status status = fs::status(output.path, error);
  if (fs::is_directory(status)) throw std::runtime_error("The output " + output.path + " is a folder");
  const bool is_standard_output = output.path == "-";
  if (is_standard_output && output.is_document)
    throw std::runtime_error("The output - can't be written: standard output is /dev/stdout");
  // Pipes and devices hold no file that could be lost, so the tests of name and content are left
  // out.
  if ((is_standard_output && std::string_view(command.name) == "render") ||
      (fs::exists(status) && !fs::is_regular_file(status)))
    return;
  const bool is_right = HasRightExtension(output);
  // A document is refused only for the ending of another format, other outputs for any wrong
  // ending unless --format was given.
  if (HasOtherExtension(output) || (!is_right && !output.is_document && !names_its_format))
    throw std::runtime_error("The output " + output.path + " can't be written: " + command.name + " makes " +
                             GetExtensions(output));
  CheckWritable(output.path, fs::exists(status));
  if (!fs::exists(status)) return;
  for (const NamedFile& input : files) {
    const bool is_meant = input.is_document && output.is_document;
    // Compares the files and not their names, so links and other spellings are found too. Two
    // documents may be the same file, since a command can change its input in place.
    if (!input.is_output && !is_meant && fs::equivalent(output.path, input.path, error))
      throw std::runtime_error(output.path + " is read by this command, which would write over it");
  }
  // The right ending is enough to be replaced, and so is being empty. Otherwise the first bytes
  // must fit, so that a mistyped name costs no other file.
  if (!is_right && fs::file_size(output.path, error) > 0 && !BeginsRight(output))
    throw std::runtime_error("The output " + output.path + " exists and is no " + GetExtensions(output) +
                             " file, so it isn't replaced");
}

bool IsStandardOutput(const std::string& path) {
  struct stat file, standard;
  // The same device and inode mean the same file. A terminal is a character device and doesn't
  // count, as nothing printed there ends up in a file.
  return stat(path.c_str(), &file) == 0 && fstat(STDOUT_FILENO, &standard) == 0 &&
         !S_ISCHR(standard.st_mode) && file.st_dev == standard.st_dev && file.st_ino == standard.st_ino;
}

}  // namespace

bool CheckOutputs(const Command& command, const Arguments& arguments) {
  // Collected in full first, since each output is compared with the inputs behind it as well.
  const std::vector<NamedFile> files = FindFiles(command, arguments);
  bool writes_to_standard_output = false;
  for (const NamedFile& file : files) {
    if (!file.is_output) continue;
    CheckOutput(file, files, command, arguments.Has("--format"));
    writes_to_standard_output |= IsStandardOutput(file.path);
  }
  return writes_to_standard_output;
}
