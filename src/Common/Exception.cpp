/*
 * Fills an exception with copies of what a failed check passes in, and builds the readable
 * description from them. To shorten a signature, QualifiedName lets FindParameters locate the
 * parameter list, cuts there, and searches backwards for the space that ends the return type.
 */
#include "Common/Exception.h"

#include <cstdio>

namespace flx::Common {

namespace {

std::string_view BaseName(std::string_view path) {
  const std::size_t separator = path.find_last_of("\\/");
  return separator == std::string_view::npos ? path : path.substr(separator + 1);
}

// The parameter list's opening parenthesis: the first one outside template arguments that belongs neither
// to "operator()" nor to "(anonymous namespace)".
std::size_t FindParameters(std::string_view signature) {
  int depth = 0;
  for (std::size_t i = 0; i < signature.size(); ++i) {
    const std::string_view rest = signature.substr(i);
    if (rest.starts_with("operator")) {
      // In "operator()(int)" the first parenthesis starts "()(", so the loop walks on to the one
      // before "int".
      i += 8;
      while (i < signature.size() && (signature[i] != '(' || signature.substr(i).starts_with("()("))) ++i;
      return i;
    }
    if (rest.starts_with("(anonymous namespace)")) {
      // The text has 21 characters; the loop's own increment skips the last.
      i += 20;
    } else if (signature[i] == '<') {
      ++depth;
    } else if (signature[i] == '>') {
      --depth;
    } else if (signature[i] == '(' && depth == 0) {
      return i;
    }
  }
  return signature.size();
}

// Searches from the front after each removal, so `part` must not be empty or the loop would never
// end.
void Erase(std::string& text, std::string_view part) {
  for (std::size_t at = text.find(part); at != std::string::npos; at = text.find(part))
    text.erase(at, part.size());
}

}  // namespace

Exception::Exception(const char* condition, int line, const char* file, const char* function,
                     const char* message, unsigned code)
    : m_message(message),
      m_condition(condition),
      m_file(BaseName(file)),
      m_function(function),
      m_line(line),
      m_code(code) {}

std::string Exception::ToString() const {
  char line[64];
  std::snprintf(line, sizeof line, "%d", m_line);
  return "Exception: \n\t Message: " + m_message + "\n\t Conditional expression: " + m_condition +
         "\n\t Filename   : " + m_file + "\n\t Function   : " + m_function + "\n\t Linenumber : " + line +
         "\n";
}

std::string QualifiedName(std::string_view signature) {
  signature = signature.substr(0, FindParameters(signature));
  std::size_t start = 0;
  int depth = 0;
  // Names such as "operator bool" contain a space themselves, so the search begins in front of the
  // keyword.
  const std::size_t name_end = std::min(signature.size(), signature.find("operator"));
  for (std::size_t i = name_end; i-- > 0;) {
    // Read backwards, '>' enters template arguments and '<' leaves them. The space in "B<int,
    // 3>::f" therefore doesn't end the name.
    if (signature[i] == '>') ++depth;
    if (signature[i] == '<') --depth;
    const bool inside_name = signature.substr(0, i + 1).ends_with("(anonymous ");
    if (signature[i] == ' ' && depth == 0 && !inside_name) {
      start = i + 1;
      break;
    }
  }
  // For "int *a::f()" this is still "*a::f".
  std::string name(signature.substr(start));
  while (!name.empty() && (name[0] == '*' || name[0] == '&')) name.erase(0, 1);
  Erase(name, "{anonymous}::");
  Erase(name, "(anonymous namespace)::");
  return name;
}

}  // namespace flx::Common
