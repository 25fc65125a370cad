#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "PDF/Base/Rect.h"

namespace flx::SDF {
class Obj;
}

// Values of annotations without what a way through other files and programs changes in them.
namespace flx::FDF {

// The letters of a text without its white space, which XML changes. Takes null.
std::u16string GetLetters(const SDF::Obj* text);
// Styled text as a way through XFDF leaves it: the letters of its markup, and those that it shows. Takes
// null.
struct RichLetters {
  std::u16string markup, shown;
};
RichLetters GetRichLetters(const SDF::Obj* rich_text);
// Those of /Contents or, when it has none, of the styled text.
std::u16string GetShownLetters(const SDF::Obj& annot);
// The seconds of a date string. None for null, for what is no date, and for one with fewer digits: the year
// has 4, and 14 tell the second.
std::optional<std::int64_t> ReadTime(const SDF::Obj* date, std::size_t digit_count = 4);
// Normalised. That of a free text is its box: a rectangle grows when an appearance is drawn.
PDF::Rect GetOwnBox(SDF::Obj& annot);
// What it covers, in whole points.
std::string DescribePlace(SDF::Obj& annot);

}  // namespace flx::FDF
