#include "CommandLine.h"

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <exception>
#include <fstream>
#include <stdexcept>

namespace {

const std::vector<const char*> s_common_options = {"--password TEXT", "--password-file FILE"};

void PrintHelp(std::FILE* out, const std::vector<Command>& shown) {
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
  for (const char* option : s_common_options) std::fprintf(out, " [%s]", option);
  std::fputs(". Operands that begin with -- go behind a lone --.\n", out);
}

const Command& FindCommand(const std::string& name, const std::vector<Command>& commands) {
  for (const Command& command : commands) {
    if (name == command.name) return command;
  }
  throw WrongUsage();
}

std::size_t CountValues(const std::string& option, const Command& command) {
  for (const auto* options : {&command.options, &s_common_options}) {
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

void Run(const std::vector<std::string>& words, const std::vector<Command>& commands) {
  if (words.empty()) throw WrongUsage();
  if (words[0] == "--help") return PrintHelp(stdout, commands);
  const Command& command = FindCommand(words[0], commands);
  if (words.size() > 1 && words[1] == "--help") return PrintHelp(stdout, {command});
  command.run(Parse({words.begin() + 1, words.end()}, command));
}

}  // namespace

int RunProgram(int argc, char** argv, const std::vector<Command>& commands) {
  try {
    Run({argv + 1, argv + argc}, commands);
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
    std::fprintf(stderr, "%s\n", ToSentence(e.what()).c_str());
    return 1;
  }
}

std::string Arguments::Get(const char* option, const std::string& otherwise) const {
  return Has(option) ? options.at(option)[0] : otherwise;
}

std::vector<std::string> Split(const std::string& text, char separator) {
  std::vector<std::string> pieces;
  for (std::size_t start = 0; start < text.size(); start += pieces.back().size() + 1)
    pieces.push_back(text.substr(start, text.find(separator, start) - start));
  return pieces;
}

std::uint32_t ToNumber(const std::string& text) {
  std::uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  if (error != std::errc() || rest != end) throw WrongUsage();
  return number;
}

std::string ToSentence(const std::string& message) {
  std::string sentence;
  for (const char letter : message) {
    const bool is_space = letter == '\n' || letter == '\r' || letter == '\t' || letter == ' ';
    if (!is_space) {
      sentence += letter;
    } else if (!sentence.empty() && sentence.back() != ' ') {
      sentence += ' ';
    }
  }
  sentence.erase(sentence.find_last_not_of(' ') + 1);
  return sentence;
}

std::string ReadFirstLine(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::string line;
  if (!std::getline(file, line) && !file.eof()) throw std::runtime_error(path + ": " + std::strerror(errno));
  return line.substr(0, line.find('\r'));
}

std::string GetPassword(const Arguments& arguments) {
  if (arguments.Has("--password-file")) return ReadFirstLine(arguments.options.at("--password-file")[0]);
  return arguments.Has("--password") ? arguments.options.at("--password")[0] : "";
}
