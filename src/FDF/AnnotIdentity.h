#pragma once
#include <optional>
#include <string>

namespace flx::SDF {
class Obj;
}

// How a comment is known again that went through other files and programs.
namespace flx::FDF {

// What tells an annotation from others. All but the kind and the place may be empty.
struct AnnotTraits {
  explicit AnnotTraits(SDF::Obj& annot);

  std::u16string kind, author, name;
  // When it was made. Some programs write only the day.
  std::u16string creation;
  // The second in which it was made, and that of the last change.
  std::u16string moment, change;
  // What it covers, what it says, and both.
  std::u16string place, text, content;
};

// Two marks that only copies of one comment have in common. Programs that save a copy may change the others.
struct SharedMarks {
  using Mark = std::u16string AnnotTraits::*;

  // The same for annotations that share them. None for one without the first.
  std::optional<std::u16string> Describe(const AnnotTraits& annot) const;

  Mark first, second;
  // Whether one comment is enough to tell that its page has moved. Texts are as short as "ok", so that it
  // takes another one that moved by as many pages.
  bool is_sure = true;
};

// The surest first.
inline constexpr SharedMarks s_ways_to_know[] = {
    {&AnnotTraits::moment, &AnnotTraits::place},     {&AnnotTraits::moment, &AnnotTraits::text},
    {&AnnotTraits::moment, &AnnotTraits::name},      {&AnnotTraits::name, &AnnotTraits::place},
    {&AnnotTraits::change, &AnnotTraits::content},   {&AnnotTraits::name, &AnnotTraits::text, false},
    {&AnnotTraits::place, &AnnotTraits::text, false}};

// Whether two that share such marks are the same: no other date or author speaks against it.
bool AreSame(const AnnotTraits& a, const AnnotTraits& b);

// For one that has none, while its answers need one. It stands for what the comment says, so that all copies
// of the document give it the same.
std::string MakeName(const AnnotTraits& annot);
// Stands for the text, which nobody can read in it.
std::string MakeFingerprint(const std::u16string& text);

}  // namespace flx::FDF
