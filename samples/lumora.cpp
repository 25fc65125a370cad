// The kit's program: `lumora COMMAND …`. Start here, then follow a command into its file.
#include <malloc.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <exception>
#include <stdexcept>

#include "Commands.h"
#include "SDF/DocImpl.h"

namespace {

struct Command {
  const char* name;
  // One word for each operand: "[FILE]" can be left out, and "FILE..." repeated.
  const char* operands;
  // Each with a word for every value it takes.
  std::vector<const char*> options;
  void (*run)(const Arguments& arguments);
};

const Command commands[] = {
    {"info", "[FILE]", {}, ShowInfo},
    {"render",
     "IN OUT",
     {"--pages 3,1,5-7", "--dpi N", "--format png|png8|jpeg|tiff|tiff8|bmp|raw", "--threads N"},
     Render},
    {"view",
     "FILE|URL OUT.png",
     {"--page N", "--size 800x1000", "--zoom Z", "--facing", "--find TEXT"},
     View},
    {"text", "FILE", {"--pages 3,1,5-7", "--xml"}, ShowText},
    {"search", "FILE TEXT", {"--regex", "--ignore-case", "--highlight OUT"}, Search},
    {"object", "FILE N|trailer", {}, ShowObject},
    {"stream", "FILE N", {"--raw"}, ShowStream},
    {"save",
     "IN OUT",
     {"--incremental", "--linearize", "--object-streams", "--remove-unused",
      "--encrypt USER OWNER rc4-128|aes-128|aes-256", "--decrypt"},
     Save},
    {"pages", "IN OUT 3,1,5-7", {}, CopyPages},
    {"rewrite", "IN OUT", {}, Rewrite},
    {"optimize", "IN OUT", {}, Optimize},
    {"stamp", "IN OUT TEXT", {"--pages 3,1,5-7"}, Stamp},
    {"redact", "IN OUT TEXT", {"--regex"}, Redact},
    {"replace", "IN OUT KEY TEXT", {}, Replace},
    {"outline", "FILE", {}, ShowOutline},
    {"annotations", "FILE", {}, ShowAnnotations},
    {"fields", "FILE", {}, ShowFields},
    {"fill", "IN OUT DATA", {}, FillForm},
    {"export", "IN OUT.fdf|OUT.xfdf", {}, ExportFormData},
    {"flatten", "IN OUT", {"--fields-only"}, Flatten},
    {"attach", "IN OUT FILE...", {}, Attach},
    {"extract", "IN FOLDER", {}, Extract},
    {"convert", "FILE... OUT", {}, Convert},
    {"images", "IN FOLDER", {}, ExportImages},
    {"pdfa", "FILE 1a|1b|2a|2b|2u|3a|3b|3u", {"--convert OUT"}, CheckPDFA},
    {"sign", "IN OUT KEY.p12", {"--key-password-file FILE"}, Sign},
};
const std::vector<const char*> common_options = {"--password TEXT", "--password-file FILE"};

void PrintHelp(std::FILE* out, std::span<const Command> shown) {
  const char* start = "usage:";
  for (const Command& command : shown) {
    int column = std::fprintf(out, "%-6s lumora %s %s", start, command.name, command.operands);
    for (const char* option : command.options) {
      if (column + std::strlen(option) > 100) column = std::fprintf(out, "\n%18s", "");
      column += std::fprintf(out, " [%s]", option);
    }
    std::fputc('\n', out);
    start = "";
  }
  std::fputs(shown.size() > 1 ? "Each also takes" : "It also takes", out);
  for (const char* option : common_options) std::fprintf(out, " [%s]", option);
  std::fputs(". Operands that begin with -- go behind a lone --.\n", out);
}

const Command& FindCommand(const std::string& name) {
  for (const Command& command : commands) {
    if (name == command.name) return command;
  }
  throw WrongUsage();
}

std::size_t CountValues(const std::string& option, const Command& command) {
  for (const auto* options : {&command.options, &common_options}) {
    for (const char* known : *options) {
      const std::vector<std::string> words = Split(known, ' ');
      if (words[0] == option) return words.size() - 1;
    }
  }
  throw WrongUsage();
}

void CheckOperandCount(std::size_t count, const Command& command) {
  const std::vector<std::string> expected = Split(command.operands, ' ');
  const bool is_last_optional = expected.back().front() == '[';
  const bool is_one_repeated = std::strstr(command.operands, "...") != nullptr;
  if (count < expected.size() - (is_last_optional ? 1 : 0)) throw WrongUsage();
  if (count > expected.size() && !is_one_repeated) throw WrongUsage();
}

Arguments Parse(const std::vector<std::string>& words, const Command& command) {
  Arguments arguments;
  for (auto word = words.begin(); word != words.end();) {
    const std::string& name = *word++;
    if (name == "--") {
      arguments.operands.insert(arguments.operands.end(), word, words.end());
      break;
    }
    if (!name.starts_with("--")) {
      arguments.operands.push_back(name);
      continue;
    }
    const auto value_count = static_cast<std::ptrdiff_t>(CountValues(name, command));
    if (words.end() - word < value_count) throw WrongUsage();
    arguments.options[name].assign(word, word + value_count);
    word += value_count;
  }
  CheckOperandCount(arguments.operands.size(), command);
  return arguments;
}

void Run(const std::vector<std::string>& words) {
  if (words.empty()) throw WrongUsage();
  if (words[0] == "--help") return PrintHelp(stdout, commands);
  const Command& command = FindCommand(words[0]);
  if (words.size() > 1 && words[1] == "--help") return PrintHelp(stdout, {&command, 1});
  // Commands are short-lived, so new streams can wait in memory.
  flx::SDF::DocImpl::SetDiskCachingEnabledByDefault(false);
  command.run(Parse({words.begin() + 1, words.end()}, command));
}

}  // namespace

int main(int argc, char** argv) {
  // Each page takes and frees buffers of megabytes. Memory that the system hands out anew is slow, so keep
  // it.
  mallopt(M_MMAP_THRESHOLD, 64 << 20);
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  try {
    Run({argv + 1, argv + argc});
    // Also reports what went wrong with earlier output.
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
      throw std::runtime_error(std::string("Standard output can't be written: ") + std::strerror(errno));
    return 0;
  } catch (const WrongUsage&) {
    PrintHelp(stderr, commands);
    return 2;
  } catch (const FaultsFound&) {
    return 3;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
