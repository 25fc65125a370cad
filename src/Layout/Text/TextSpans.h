#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace flx::Layout {

// The characters of a text that steer its lines.
enum SignalID : std::uint32_t {
  eSignalIDInvalid,
  SignalNone,
  SignalTab,
  SignalNewLine,
  SignalPageBreak,
  SignalColumnBreak,
};

struct TextSignal {
  SignalID id = SignalNone;
  // Of its characters in the text.
  std::size_t size = 0;
};

// The signal that a text, which isn't empty, starts with.
TextSignal GetTextSignal(std::string_view str);

enum class SpanClass { e_spaces, e_word, e_hyphens };

// Whether a text, which isn't empty, starts with a space or a signal.
bool StartsWithGap(std::string_view text);

// Whether a line may end between two parts of a word. East Asian text has no spaces to break at. Neither part
// is empty.
bool CanBreakBetween(std::string_view before, std::string_view after);

// Up to the first place where it allows that within the text, or all of it.
std::size_t FindBreak(std::string_view text);

// A stretch of text that is shaped as a whole.
struct TextSpan {
  SpanClass span_class = SpanClass::e_word;
  std::size_t size = 0;
};

// The first span of a text that isn't empty and doesn't start with a signal. Long words come in several
// spans, so that shaping them for one line doesn't cost their whole length.
TextSpan GetFirstSpan(std::string_view text);

// Where text runs that begins with this character. What is no letter doesn't tell.
enum class TextDirection { e_unknown, e_left_to_right, e_right_to_left };
TextDirection GetTextDirection(char32_t character);

// The text in capitals, in any locale. Letters whose capital is more than one character stay.
std::string ToUpperCase(std::string_view text);

}  // namespace flx::Layout
