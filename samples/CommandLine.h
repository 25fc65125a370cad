#pragma once
#include <cstdint>
#include <limits>
#include <map>
#include <string>
#include <vector>

// The command line of both programs: `lumora`, which has the core in it, and `lumora-app`, which uses the
// shared library as an app does.

// What the command line says, checked against what the command takes.
struct Arguments {
  std::vector<std::string> operands;
  // The values of each option that was given, by its name as in "--raw".
  std::map<std::string, std::vector<std::string>> options;

  bool Has(const char* option) const { return options.count(option) > 0; }
  // The option's first value, or else the other.
  std::string Get(const char* option, const std::string& otherwise = {}) const;
};

// Thrown for arguments that make no sense, with a sentence that says why. The user also gets the command's
// usage.
struct WrongUsage {
  std::string reason;
};
// Thrown by a check that worked, once it has printed what is wrong with the document.
struct FaultsFound {};

struct Command {
  const char* name;
  // One word for each operand: "[FILE]" can be left out, and "FILE..." repeated. The command writes what
  // begins with OUT: a PDF document, or what the extensions say as in "OUT.fdf|xfdf".
  const char* operands;
  // What it does, for the help.
  const char* summary;
  // Each with a word for every value it takes.
  std::vector<const char*> options;
  void (*run)(const Arguments& arguments);
};

// Runs what the command line asks for, and returns the program's exit status.
int RunProgram(int argc, char** argv, const std::vector<Command>& commands);

// Tells the user what a document lacks, in a line. A damaged one can lack a hundred thousand things of a
// kind: then the first lines come, and in the end how many more there are. Lines that differ only in numbers
// are of a kind, unless its name is given. Safe to call from any thread.
void Complain(const std::string& line, std::string kind = {});

// A separator at the very end starts no further piece.
std::vector<std::string> Split(const std::string& text, char separator);
// The name is that of the option or operand, for the user.
std::uint32_t ToNumber(const std::string& text, const std::string& name, std::uint32_t least = 0,
                       std::uint32_t most = std::numeric_limits<std::uint32_t>::max());
// The place of the text among the choices, as in "1a|1b".
std::size_t FindChoice(const std::string& text, const std::string& name, const std::string& choices);
// Throws for a text that isn't UTF-8, which would name another file or find nothing. The name is for the
// user.
void CheckEncoding(const std::string& text, const std::string& name);
// Messages of the core may end or fill several lines.
std::string ToSentence(const std::string& message);
// Throws for what is no file that can be read from any place: nothing, a folder, a pipe.
void CheckReadable(const std::string& path);
// Whether the document is to come from a server, not from a file. Throws for a kind of server that none
// reads.
bool IsAddress(const std::string& source);
// Why a document can't be opened. The cause, which is the kit's, names no file.
std::string ExplainFailure(const std::string& path, const std::string& cause);
// Why it is still locked after that password.
std::string ExplainLock(const std::string& path, const std::string& password);
// The first line of a file, where users keep passwords, or as many as there are up to the count.
std::string ReadFirstLine(const std::string& path);
std::vector<std::string> ReadFirstLines(const std::string& path, std::size_t count);
// Of the command line; empty when it has none.
std::string GetPassword(const Arguments& arguments);
// Tells the user that a file made of a protected document has no password.
void WarnOfOpenOutput(const std::string& path);
