#pragma once
#include <memory>
#include <optional>
#include <string_view>

namespace flx::PDF {

// From `begin` up to `end`, which lies outside.
struct TextRange {
  std::size_t begin = 0, end = 0;
};

// A regular expression in the grammar of ECMAScript, over UTF-16 units. For one thread at a time.
class Regex {
public:
  // Null when the pattern is malformed. "^" and "$" stand for the ends of the text, or of each line.
  static std::unique_ptr<Regex> Compile(std::u16string_view pattern, bool case_sensitive,
                                        bool by_line = false);
  ~Regex();

  // The first match that isn't empty and begins at or after `start`. The text before it still counts for "^"
  // and "\b". Throws when the search would take too long.
  std::optional<TextRange> Find(std::u16string_view text, std::size_t start);

private:
  struct Engine;
  explicit Regex(std::unique_ptr<Engine> engine);

  std::unique_ptr<Engine> mp_engine;
};

}  // namespace flx::PDF
