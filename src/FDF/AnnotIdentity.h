#pragma once
#include <optional>
#include <string>

namespace flx::SDF {
class Obj;
}

// How a comment is known again that went through other files and programs.
namespace flx::FDF {

// What tells an annotation from others. All but the kind may be empty.
struct AnnotTraits {
  explicit AnnotTraits(SDF::Obj& annot);

  std::u16string kind, name, author;
  // The second in which it was made. Programs that don't write that mostly write when it was changed.
  std::u16string creation, time;
  // What it covers, what it says, and both.
  std::u16string place, text, content;
};

// Two traits that copies of one comment share. One alone will do where the second is null.
struct SharedTraits {
  using Trait = std::u16string AnnotTraits::*;

  // What annotations must have in common to be the same. None for one that lacks a trait.
  std::optional<std::u16string> Describe(const AnnotTraits& annot) const;
  // Whether two of one description are the same: nothing else may tell them apart.
  bool AreSame(const AnnotTraits& a, const AnnotTraits& b) const;

  Trait first, second;
  // Otherwise they only count on the page where the comment must be.
  bool count_on_any_page;
};

// The ways to know a comment again, the surest first.
inline constexpr SharedTraits s_ways_to_know[] = {
    // Most programs give names that last. Some just count the comments of each page.
    {&AnnotTraits::name, nullptr, false},
    {&AnnotTraits::name, &AnnotTraits::place, true},
    {&AnnotTraits::name, &AnnotTraits::text, true},
    // Others give none, or only when they save the comments of somebody else. Drawings mostly say nothing.
    {&AnnotTraits::content, nullptr, false},
    {&AnnotTraits::place, &AnnotTraits::text, true},
    // The same, when the text or the place was changed.
    {&AnnotTraits::time, &AnnotTraits::place, true},
    {&AnnotTraits::time, &AnnotTraits::text, true},
};

// Stands for the text, which nobody can read in it.
std::string MakeFingerprint(const std::u16string& text);

}  // namespace flx::FDF
