#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::SDF {
class Obj;
}

// How annotations are known again that went through other files and programs.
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
// The seconds of a date string. None for null, and for what is no date.
std::optional<std::int64_t> ReadTime(const SDF::Obj* date);

// Normalised. That of a free text is its box: a rectangle grows when an appearance is drawn.
PDF::Rect GetOwnBox(SDF::Obj& annot);
// /NM; empty when it has none.
std::u16string GetAnnotName(const SDF::Obj& annot);
// Its kind, what it covers in whole points, and its text. Many programs give their comments no names.
std::u16string DescribeAnnot(SDF::Obj& annot);
// What is left of that when the text or the place has changed: the rest, and the second in which it was made.
// Empty when it doesn't say that.
std::vector<std::u16string> DescribeOrigin(SDF::Obj& annot);
// Its name, or else all its descriptions, the best first.
std::vector<std::u16string> GetAnnotIdentities(SDF::Obj& annot);

// Whether neither has another author than the other.
bool HaveSameAuthor(const SDF::Obj& a, const SDF::Obj& b);
// Whether two of one identity and page are different ones all the same: some programs just count what they
// make.
bool AreDifferentAnnots(const SDF::Obj& a, const SDF::Obj& b);
// Whether two of one identity on different pages are the same, so that the page has moved.
bool IsMovedAnnot(SDF::Obj& a, SDF::Obj& b);

}  // namespace flx::FDF
