#include "FDF/AnnotIdentity.h"

#include <array>
#include <span>

#include "Common/Crypto/SHA2.h"
#include "Common/Text/Base64.h"
#include "Common/Text/UString.h"
#include "FDF/AnnotValues.h"
#include "PDF/Text/CharClasses.h"
#include "SDF/Values.h"

namespace flx::FDF {

using PDF::IsDigit;
using PDF::IsEnglishLetter;
using SDF::Obj;

namespace {

std::u16string Widen(const std::string& bytes) { return UString(bytes, UString::e_bytes).Units(); }

std::u16string DescribeTime(const Obj* date) {
  const auto time = ReadTime(date);
  return time ? Widen(std::to_string(*time)) : std::u16string();
}

std::u16string GetName(const Obj& annot) {
  const Obj* const name = annot.FindObj(SDF::e_NM);
  return name && name->IsString() ? SDF::GetText(name).Units() : std::u16string();
}

constexpr const char* s_made_name = "Lumora-";

// Counts and times have few changes between letters and digits. Random names, such as
// "9621989e-bb10-4be2-81d6-5501541794e3", have many.
bool MayBeCount(const std::u16string& name) {
  bool has_digits = false;
  int change_count = 0;
  char16_t last = u'\0';
  for (const char16_t unit : name) {
    if (!IsDigit(unit) && !IsEnglishLetter(unit)) continue;
    has_digits |= IsDigit(unit);
    if (last != u'\0' && IsDigit(unit) != IsDigit(last)) ++change_count;
    last = unit;
  }
  return has_digits && change_count < 6;
}

bool IsOwnName(const std::u16string& name) {
  return !MayBeCount(name) && !name.starts_with(Widen(s_made_name));
}

}  // namespace

AnnotTraits::AnnotTraits(Obj& annot)
    : kind(Widen(SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype)))),
      author(GetLetters(annot.FindObj(SDF::e_T))),
      name(GetName(annot)),
      own_name(IsOwnName(name) ? name : std::u16string()),
      creation(DescribeTime(annot.FindObj(SDF::e_CreationDate))),
      place(Widen(DescribePlace(annot))),
      text(GetShownLetters(annot)),
      content(place + u'\n' + text) {}

std::optional<std::u16string> SharedTraits::Describe(const AnnotTraits& annot) const {
  if ((annot.*first).empty() || (second && (annot.*second).empty())) return std::nullopt;
  return annot.kind + u'\n' + annot.*first + (second ? u'\n' + annot.*second : std::u16string());
}

bool AreSame(const AnnotTraits& a, const AnnotTraits& b) {
  const auto may_share = [&](SharedTraits::Trait trait) {
    return (a.*trait).empty() || (b.*trait).empty() || a.*trait == b.*trait;
  };
  // Whoever edits the comment of another may become its author. The name alone doesn't tell that, since some
  // programs give all comments the same.
  const bool is_edited =
      !a.own_name.empty() && a.own_name == b.own_name && !a.creation.empty() && a.creation == b.creation;
  return may_share(&AnnotTraits::own_name) && may_share(&AnnotTraits::creation) &&
         (is_edited || may_share(&AnnotTraits::author));
}

std::string MakeName(const AnnotTraits& annot) {
  return s_made_name + MakeFingerprint(u'\n' + annot.kind + annot.content);
}

std::string MakeFingerprint(const std::u16string& text) {
  Common::SHA256Context hash;
  Common::SHA256Init(hash);
  Common::SHA256Update(hash, reinterpret_cast<const std::uint8_t*>(text.data()), 2 * text.size());
  std::array<std::uint8_t, 32> digest;
  Common::SHA256Final(hash, digest.data());
  return Common::Base64Encode(std::span(digest).first(18));
}

}  // namespace flx::FDF
