/*
 * Turns the words after the program's name into a call of one command, and its outcome into an
 * exit status. RunProgram hands the words to Run, which answers requests for help or the version
 * itself and otherwise looks the command up; RunCommand then parses the rest, has the outputs
 * checked and calls the command's function. Failures travel as exceptions, and where they are
 * caught decides the status and whether the usage is shown. Complain counts its lines in one
 * shared, locked map, and what it held back is told as RunProgram leaves its try block.
 */
#include "CommandLine.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <stdexcept>
#include <tuple>
#include <utility>

#include <strings.h>

#include "Outputs.h"

namespace fs = std::filesystem;

namespace {

const std::vector<const char*> s_common_options = {"--password TEXT", "--password-file FILE"};
constexpr char s_notes[] =
    "for documents that need one. Operands that begin with -- go behind a lone --. The exit status is 0 when "
    "a command worked, 1 when it failed, which leaves files as they were, 2 for wrong usage, and 3 when pdfa "
    "found violations.";

// Lines of at most 100 letters, broken between the pieces.
std::string Wrap(const std::vector<std::string>& pieces, std::size_t first_indent, std::size_t indent) {
  std::string text(first_indent, ' ');
  // Where the current line starts in the text. With 95 letters on it a piece of 4 still fits, as
  // 95 + 1 + 4 is 100, and one of 5 begins a new line. A piece that is too long itself isn't
  // split.
  std::size_t line = 0;
  for (const std::string& piece : pieces) {
    if (&piece == &pieces.front()) {
      text += piece;
    } else if (text.size() - line + 1 + piece.size() <= 100) {
      text += ' ' + piece;
    } else {
      text += '\n';
      line = text.size();
      text += std::string(indent, ' ') + piece;
    }
  }
  return text + '\n';
}

// An option and its values are one piece, so Wrap breaks no line between them.
std::string GetUsage(const Command& command, const char* start, std::size_t indent) {
  std::vector<std::string> pieces = {std::string(start) + "lumora " + command.name + ' ' + command.operands};
  for (const char* option : command.options) pieces.push_back(std::string("[") + option + ']');
  return Wrap(pieces, indent, 10);
}

std::string GetNotes(const std::string& start) {
  std::vector<std::string> pieces = Split(start, ' ');
  for (const char* option : s_common_options) pieces.push_back(std::string("[") + option + ']');
  for (const std::string& word : Split(s_notes, ' ')) pieces.push_back(word);
  return Wrap(pieces, 0, 0);
}

std::string GetHelp(const std::vector<Command>& commands) {
  std::string help = "usage: lumora COMMAND ...\n\n";
  for (const Command& command : commands)
    help += GetUsage(command, "", 2) + Wrap(Split(command.summary, ' '), 6, 6);
  return help + '\n' + GetNotes("Each command also takes");
}

std::string GetHelp(const Command& command) {
  return GetUsage(command, "usage: ", 0) + Wrap(Split(command.summary, ' '), 0, 0) +
         GetNotes("It also takes");
}

const Command& FindCommand(const std::string& name, const std::vector<Command>& commands) {
  for (const Command& command : commands) {
    if (name == command.name) return command;
  }
  throw WrongUsage{"There is no command " + name + ": lumora --help lists them"};
}

// The option with its values, as the help shows it.
std::vector<std::string> FindOption(const std::string& name, const Command& command) {
  for (const auto* options : {&command.options, &s_common_options}) {
    for (const char* known : *options) {
      std::vector<std::string> words = Split(known, ' ');
      if (words[0] == name) return words;
    }
  }
  // For --password=abc the call looks up --password and drops the result. It throws when there is
  // no such option, so the hint about the blank comes only for options that exist.
  if (const std::size_t sign = name.find('='); sign != std::string::npos) {
    FindOption(name.substr(0, sign), command);
    throw WrongUsage{name + " needs a blank in place of the ="};
  }
  throw WrongUsage{"There is no option " + name};
}

// For "IN [FILE]" one or two operands pass, for "FILE... OUT" two or more. Only the last word can
// be optional, and there must be at least one word, as back() needs it.
void CheckOperandCount(const std::vector<std::string>& operands, const Command& command) {
  const std::vector<std::string> expected = Split(command.operands, ' ');
  const bool is_last_optional = expected.back().front() == '[';
  const bool is_one_repeated = std::strstr(command.operands, "...") != nullptr;
  if (operands.size() < expected.size() - (is_last_optional ? 1 : 0))
    throw WrongUsage{std::string(command.name) + " needs " + command.operands};
  if (operands.size() > expected.size() && !is_one_repeated)
    throw WrongUsage{operands[expected.size()] + " is one operand too many"};
}

// Puts the output that an option names where the command expects it.
void InsertOutput(Arguments& arguments, const Command& command) {
  const std::vector<std::string> expected = Split(command.operands, ' ');
  // The search has no other end, so a command that takes --output needs a word that begins with
  // OUT.
  std::size_t place = 0;
  while (!expected[place].starts_with("OUT")) ++place;
  // A repeated operand may have come before.
  if (place + 1 == expected.size()) place = arguments.operands.size();
  // For "FILE... OUT" and two files the output becomes the third operand. The minimum keeps the
  // place inside a list that is too short, which CheckOperandCount then refuses.
  arguments.operands.insert(arguments.operands.begin() + std::min(place, arguments.operands.size()),
                            arguments.Get("--output"));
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
    const std::vector<std::string> option = FindOption(name, command);
    // The option comes with its name: {"--password", "TEXT"} has one value, a flag none. Values
    // are taken as they are, even when they begin with --.
    const auto value_count = static_cast<std::ptrdiff_t>(option.size()) - 1;
    if (words.end() - word < value_count) {
      std::string missing = name + " needs";
      for (std::size_t i = 1; i < option.size(); ++i) missing += ' ' + option[i];
      throw WrongUsage{missing};
    }
    // The entry is made even without values, so Has finds a flag. An option that is given twice
    // keeps its later values.
    arguments.options[name].assign(word, word + value_count);
    word += value_count;
  }
  // Before the count, so that --output fills the place of its operand. An output that is given
  // both ways makes one operand too many, unless one may be repeated.
  if (arguments.Has("--output")) InsertOutput(arguments, command);
  CheckOperandCount(arguments.operands, command);
  return arguments;
}

// Counts lines by kind. Complain prints the first ten of a kind and then keeps just the latest,
// for TellCounts.
struct Complaints {
  // For those of which there are more than were told.
  void TellCounts() {
    const std::lock_guard lock(mutex);
    for (const auto& [kind, rest] : std::exchange(kinds, {})) {
      // An eleventh line is printed itself, as a count would need a line too. After 25 lines the
      // user reads that 15 more are like the last.
      if (rest.count == s_most_lines + 1) std::fprintf(stderr, "%s\n", rest.last_line.c_str());
      if (rest.count > s_most_lines + 1)
        std::fprintf(stderr, "%zu more lines are like this one: %s\n", rest.count - s_most_lines,
                     rest.last_line.c_str());
    }
  }

  static constexpr std::size_t s_most_lines = 10;
  struct Kind {
    std::size_t count = 0;
    std::string last_line;
  };
  std::mutex mutex;
  std::map<std::string, Kind> kinds;
};
Complaints s_complaints;

// Wrong usage is caught here, where the command is known and its usage can follow. Other
// exceptions go on to RunProgram.
int RunCommand(const Command& command, const std::vector<std::string>& words) {
  try {
    // Parsing and the check of the outputs throw before the command runs, so wrong words change no
    // file.
    const Arguments arguments = Parse(words, command);
    // What the command prints would end up in the file.
    if (CheckOutputs(command, arguments)) stdout = stderr;
    command.run(arguments);
    return 0;
  } catch (const WrongUsage& wrong) {
    std::fprintf(stderr, "%s\n%s", wrong.reason.c_str(), GetUsage(command, "usage: ", 0).c_str());
    return 2;
  }
}

int Run(const std::vector<std::string>& words, const std::vector<Command>& commands) {
  for (const std::string& word : words) CheckEncoding(word, word);
  const std::string first = words.empty() ? "" : words[0], second = words.size() < 2 ? "" : words[1];
  const auto is_help = [](const std::string& word) { return word == "--help" || word == "-h"; };
  const bool begins_with_help = is_help(first) || first == "help";
  // Behind a lone -- the word --help is an operand, so the search ends there. The short -h counts
  // only as the first or second word.
  const auto options_end = std::find(words.begin(), words.end(), "--");
  if (words.empty()) {
    // Nobody asked for this help, so it goes to the error stream, with the status for wrong usage.
    std::fputs(GetHelp(commands).c_str(), stderr);
    return 2;
  }
  if (first == "--version") {
    std::puts("lumora " LUMORA_VERSION);
  } else if (begins_with_help && (second.empty() || is_help(second))) {
    std::fputs(GetHelp(commands).c_str(), stdout);
  } else if (begins_with_help || is_help(second) ||
             std::find(words.begin(), options_end, "--help") != options_end) {
    std::fputs(GetHelp(FindCommand(begins_with_help ? second : first, commands)).c_str(), stdout);
  } else {
    // FindCommand throws outside the try block of RunCommand, so RunProgram reports an unknown
    // command, without a usage.
    return RunCommand(FindCommand(first, commands), {words.begin() + 1, words.end()});
  }
  return 0;
}

}  // namespace

int RunProgram(int argc, char** argv, const std::vector<Command>& commands) {
  try {
    // Before the reason of a failure.
    const struct Ending {
      // Runs when the try block is left, by return or by throw. Unwinding ends before a handler
      // begins, so the counts stand above the reason.
      ~Ending() { s_complaints.TellCounts(); }
    } ending;
    const int status = Run({argv + 1, argv + argc}, commands);
    // Also reports what went wrong with earlier output.
    if (std::fflush(stdout) != 0 || std::ferror(stdout))
      throw std::runtime_error(std::string("Standard output can't be written: ") + std::strerror(errno));
    return status;
  } catch (const WrongUsage& wrong) {
    // WrongUsage and FaultsFound aren't derived from std::exception, so they need handlers of
    // their own.
    std::fprintf(stderr, "%s\n", wrong.reason.c_str());
    return 2;
  } catch (const FaultsFound&) {
    return 3;
  } catch (const std::exception& e) {
    std::fprintf(stderr, "%s\n", ToSentence(e.what()).c_str());
    return 1;
  }
}

void Complain(const std::string& line, std::string kind) {
  // Without their digits, "Page 12 lacks font 7" and "Page 3 lacks font 15" become the same key.
  if (kind.empty())
    std::copy_if(line.begin(), line.end(), std::back_inserter(kind),
                 [](char c) { return c < '0' || c > '9'; });
  const std::lock_guard lock(s_complaints.mutex);
  Complaints::Kind& known = s_complaints.kinds[kind];
  if (++known.count <= Complaints::s_most_lines)
    std::fprintf(stderr, "%s\n", line.c_str());
  else
    known.last_line = line;
}

// Only for options that take a value: the list of a flag is empty, so ask for it with Has.
std::string Arguments::Get(const char* option, const std::string& otherwise) const {
  return Has(option) ? options.at(option)[0] : otherwise;
}

std::vector<std::string> Split(const std::string& text, char separator) {
  std::vector<std::string> pieces;
  // Each step passes a piece and its separator: those of "a b" start at 0 and 2. Two separators in
  // a row give an empty piece, and an empty text gives no piece at all.
  for (std::size_t start = 0; start < text.size(); start += pieces.back().size() + 1)
    pieces.push_back(text.substr(start, text.find(separator, start) - start));
  return pieces;
}

std::uint32_t ToNumber(const std::string& text, const std::string& name, std::uint32_t least,
                       std::uint32_t most) {
  std::uint32_t number = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  // from_chars stops at the first character that is no digit, so "12x" leaves a rest. A sign, a
  // leading blank or a value beyond 32 bits fails too.
  const bool is_number = error == std::errc() && rest == end;
  if (is_number && number >= least && number <= most) return number;
  std::string reason = name + " needs a number";
  // Without an upper limit a number is refused only for being below the least, so least - 1 can't
  // wrap: 0 where 1 is the least gives "above 0".
  if (most < std::numeric_limits<std::uint32_t>::max())
    reason += " from " + std::to_string(least) + " to " + std::to_string(most);
  else if (is_number)
    reason += " above " + std::to_string(least - 1);
  throw WrongUsage{reason + ", not " + (text.empty() ? "nothing" : text)};
}

std::size_t FindChoice(const std::string& text, const std::string& name, const std::string& choices) {
  const std::vector<std::string> words = Split(choices, '|');
  // Case matters. In "1a|1b" the text "1b" has place 1, so callers depend on the order of the
  // choices.
  const auto found = std::find(words.begin(), words.end(), text);
  if (found == words.end()) throw WrongUsage{name + " is one of " + choices + ", not " + text};
  return static_cast<std::size_t>(found - words.begin());
}

void CheckEncoding(const std::string& text, const std::string& name) {
  try {
    // Converted only to see whether it fails; the result is dropped.
    std::ignore = fs::path(text).u16string();
  } catch (const fs::filesystem_error&) {
    throw std::runtime_error(name + " isn't in UTF-8, as names and texts must be");
  }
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
  // The core's words for a value that isn't what it should be name one of its functions.
  constexpr std::string_view mismatch = "() can't be invoked on Obj of this type";
  for (std::size_t end; (end = sentence.find(mismatch)) != std::string::npos;) {
    // Back to the start of the function's name, or to 0 when no blank comes before it, as npos + 1
    // is 0. "Page 2: GetNum() can't be invoked on Obj of this type" keeps its "Page 2: ".
    const std::size_t start = sentence.rfind(' ', end) + 1;
    sentence.replace(start, end + mismatch.size() - start, "A value in the document is of the wrong type");
  }
  // Some end with a colon, and nothing behind it.
  sentence.erase(sentence.find_last_not_of(" :") + 1);
  return sentence;
}

void CheckReadable(const std::string& path) {
  std::error_code error;
  if (path == "-" && !fs::exists(path, error))
    throw std::runtime_error("Standard input can't be read: save it as a file first");
  // A missing file doesn't throw here, thanks to the error code. It passes the next two tests, and
  // the attempt to open it gives the reason.
  const fs::file_status status = fs::status(path, error);
  if (fs::is_directory(status)) throw std::runtime_error(path + " is a folder");
  // Before the opening, which would wait for a writer if this is a named pipe.
  if (fs::exists(status) && !fs::is_regular_file(status))
    throw std::runtime_error(path + " can't be read: save it as a file first");
  if (!std::ifstream(path)) throw std::runtime_error(path + ": " + std::strerror(errno));
}

bool IsAddress(const std::string& source) {
  const std::size_t end = source.find("://");
  if (end == std::string::npos) return false;
  const std::string scheme = source.substr(0, end);
  if (strcasecmp(scheme.c_str(), "http") != 0 && strcasecmp(scheme.c_str(), "https") != 0)
    throw std::runtime_error(source + " is no address that begins with http:// or https://");
  return true;
}

std::string ExplainFailure(const std::string& path, const std::string& cause) {
  std::error_code error;
  // On failure the size is the largest number and not 0, so a missing file isn't called empty.
  if (fs::file_size(path, error) == 0) return path + " is empty";
  char start[4096] = {};
  // The mark may stand behind other bytes, so all 4096 are searched. What a shorter file doesn't
  // fill stays zero and can't match.
  std::ifstream(path, std::ios::binary).read(start, sizeof start);
  if (std::string_view(start, sizeof start).find("%PDF-") == std::string_view::npos)
    return path + " is no PDF document; lumora convert makes one of other formats";
  return cause.starts_with(path + ": ") ? cause : path + ": " + cause;
}

std::string ExplainLock(const std::string& path, const std::string& password) {
  return path + (password.empty() ? ": The document needs a password" : ": The password is wrong");
}

std::vector<std::string> ReadFirstLines(const std::string& path, std::size_t count) {
  std::ifstream file(path, std::ios::binary);
  std::vector<std::string> lines;
  // The count is tested first, so no line beyond it is read. getline leaves the \r of a Windows
  // line end, which would otherwise become part of a password.
  for (std::string line; lines.size() < count && std::getline(file, line);)
    lines.push_back(line.substr(0, line.find('\r')));
  // A file with fewer lines ends in eof, which is no error. One that can't be opened fails without
  // it.
  if (!file && !file.eof()) throw std::runtime_error(path + ": " + std::strerror(errno));
  // Some editors begin files with a mark, which nobody can type.
  if (!lines.empty() && lines.front().starts_with("\xEF\xBB\xBF")) lines.front().erase(0, 3);
  return lines;
}

std::string ReadFirstLine(const std::string& path) {
  const std::vector<std::string> lines = ReadFirstLines(path, 1);
  return lines.empty() ? std::string() : lines.front();
}

std::string GetPassword(const Arguments& arguments) {
  // The file wins when both options are given.
  if (!arguments.Has("--password-file")) return arguments.Get("--password");
  const std::string path = arguments.Get("--password-file");
  std::string password = ReadFirstLine(path);
  // Run has checked the words of the command line, but not what this file holds.
  CheckEncoding(password, "The password in " + path);
  return password;
}

void WarnOfOpenOutput(const std::string& path) {
  std::fprintf(stderr, "%s isn't protected by a password, as the document is that it was made of\n",
               path.c_str());
}
