/*
 * Compiles patterns in the manner of ECMAScript with PCRE2 and finds them in UTF-16 text. Compile
 * adapts the pattern and sets the limits, then Find returns the first match from an index on that
 * isn't empty. Each Find writes to the one match block of its Engine, so calls on the same Regex
 * mustn't overlap.
 */
#include "PDF/Text/Search/Regex.h"

#include <string>

#define PCRE2_CODE_UNIT_WIDTH 16
#include <pcre2.h>

#include "Common/Exception.h"

namespace flx::PDF {

namespace {

// Beyond either limit a match ends with an error, for which Find throws, so a pattern that
// backtracks without end can't hang a search. The heap may take 65,536 KiB, or 64 MiB.
constexpr std::uint32_t s_max_steps = 2'000'000, s_max_heap_kib = 64 << 10;

bool IsClassEscape(std::u16string_view text) {
  return text.size() >= 2 && text[0] == u'\\' && std::u16string_view(u"wdsWDS").find(text[1]) != text.npos;
}

// ECMAScript takes the hyphen in "[\w-.]" literally, where PCRE2 sees a bad range.
std::u16string EscapeHyphensBesideClasses(std::u16string_view pattern) {
  std::u16string result;
  bool in_class = false, after_class_escape = false;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const char16_t unit = pattern[i];
    // "[\w-.]" becomes "[\w\-.]" and "[.-\d]" becomes "[.\-\d]", but "[a-z]" stays a range.
    if (in_class && unit == u'-' && (after_class_escape || IsClassEscape(pattern.substr(i + 1))))
      result += u'\\';
    after_class_escape = IsClassEscape(pattern.substr(i));
    result += unit;
    // The unit behind a backslash goes along unread, so "\]" doesn't end the class and "\-" isn't
    // escaped twice.
    if (unit == u'\\' && i + 1 < pattern.size()) result += pattern[++i];
    if (unit == u'[' || unit == u']') in_class = unit == u'[';
  }
  return result;
}

PCRE2_SPTR ToUnits(std::u16string_view text) {
  return reinterpret_cast<PCRE2_SPTR>(text.empty() ? u"" : text.data());
}

}  // namespace

struct Regex::Engine {
  ~Engine() {
    pcre2_match_context_free(limits);
    pcre2_match_data_free(match);
    pcre2_code_free(code);
  }

  pcre2_code* code = nullptr;
  // Has room for the whole match alone. If groups were captured too, pcre2_match returns 0, which
  // Find takes as a hit.
  pcre2_match_data* match = pcre2_match_data_create(1, nullptr);
  pcre2_match_context* limits = pcre2_match_context_create(nullptr);
};

Regex::Regex(std::unique_ptr<Engine> engine) : mp_engine(std::move(engine)) {}
Regex::~Regex() = default;

std::unique_ptr<Regex> Regex::Compile(std::u16string_view pattern, bool case_sensitive, bool by_line) {
  constexpr std::uint32_t ecma_script = PCRE2_ALT_BSUX | PCRE2_ALLOW_EMPTY_CLASS | PCRE2_MATCH_UNSET_BACKREF |
                                        PCRE2_DOLLAR_ENDONLY | PCRE2_NEVER_BACKSLASH_C | PCRE2_NEVER_UTF |
                                        PCRE2_UCP;
  auto engine = std::make_unique<Engine>();
  FLX_CHECK_AS(Common::BadAllocException, engine->match && engine->limits, "Bad Allocation");
  const std::u16string escaped = EscapeHyphensBesideClasses(pattern);
  int error = 0;
  PCRE2_SIZE error_offset = 0;
  const std::uint32_t options =
      ecma_script | (case_sensitive ? 0 : PCRE2_CASELESS) | (by_line ? PCRE2_MULTILINE : 0);
  engine->code = pcre2_compile(ToUnits(escaped), escaped.size(), options, &error, &error_offset, nullptr);
  if (!engine->code) return nullptr;
  // Where machine code can't be made, the pattern is interpreted.
  pcre2_jit_compile(engine->code, PCRE2_JIT_COMPLETE);
  pcre2_set_match_limit(engine->limits, s_max_steps);
  pcre2_set_heap_limit(engine->limits, s_max_heap_kib);
  return std::unique_ptr<Regex>(new Regex(std::move(engine)));
}

std::optional<TextRange> Regex::Find(std::u16string_view text, std::size_t start) {
  const auto match = [&](std::uint32_t options) {
    // Gets the whole text, not just the part from start on, so that "^" and lookbehinds see what
    // stands before. PCRE2_NOTEMPTY makes "a*" pass over index 0 of "baa" and return 1 to 3.
    return pcre2_match(mp_engine->code, ToUnits(text), text.size(), start, PCRE2_NOTEMPTY | options,
                       mp_engine->match, mp_engine->limits);
  };
  int result = match(0);
  // The small stack of the machine code ran out; the interpreter takes its memory from the heap.
  if (result == PCRE2_ERROR_JIT_STACKLIMIT) result = match(PCRE2_NO_JIT);
  if (result == PCRE2_ERROR_NOMATCH) return std::nullopt;
  FLX_CHECK(result >= 0, "The regular expression is too complex for the text.");
  const PCRE2_SIZE* const ends = pcre2_get_ovector_pointer(mp_engine->match);
  return TextRange{ends[0], ends[1]};
}

}  // namespace flx::PDF
