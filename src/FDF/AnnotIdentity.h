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

  std::u16string kind, author;
  // The name, and once more if no other comment of the author gets it. Some programs just count the comments
  // of each page, or give all the same.
  std::u16string name, own_name;
  // When it was made, and once more if that tells the second. Some programs write only the day.
  std::u16string creation, moment;
  // What it covers, what it says, and both.
  std::u16string place, text, content;
};

// Two traits that copies of one comment share. One alone will do where the second is null.
struct SharedTraits {
  using Trait = std::u16string AnnotTraits::*;

  // What annotations must have in common to be the same. None for one that lacks a trait.
  std::optional<std::u16string> Describe(const AnnotTraits& annot) const;

  Trait first, second;
  // Whether they prove it on any page, if no other comment has them. They always do on the page where the
  // comment must be.
  bool prove_page;
};

// The ways to know a comment again, the surest first.
inline constexpr SharedTraits s_ways_to_know[] = {
    // Browsers write the moment, and give no names. All comments that they save at once may get the same.
    {&AnnotTraits::moment, &AnnotTraits::place, true},
    {&AnnotTraits::moment, &AnnotTraits::text, true},
    {&AnnotTraits::moment, &AnnotTraits::name, true},
    // Most programs give each comment a name of its own. Only a comment that was copied there may share it.
    {&AnnotTraits::own_name, nullptr, true},
    // Small tools count the comments of each page, so that those of two reviewers have the same names.
    {&AnnotTraits::name, &AnnotTraits::place, false},
    {&AnnotTraits::name, &AnnotTraits::text, false},
    // Converters write neither. There, only a comment that hasn't changed is known again.
    {&AnnotTraits::content, nullptr, false},
};

// Whether two that share such traits are the same: nothing else tells them apart.
bool AreSame(const AnnotTraits& a, const AnnotTraits& b);

// For one that has none, while its answers need one. It stands for what the comment says, so that all copies
// of the document give it the same.
std::string MakeName(const AnnotTraits& annot);
// Stands for the text, which nobody can read in it.
std::string MakeFingerprint(const std::u16string& text);

}  // namespace flx::FDF
