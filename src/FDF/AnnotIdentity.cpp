#include "FDF/AnnotIdentity.h"

#include <algorithm>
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

std::u16string DescribeTime(const Obj* date, std::size_t digit_count) {
  const auto time = ReadTime(date, digit_count);
  return time ? Widen(std::to_string(*time)) : std::u16string();
}

std::u16string GetName(const Obj& annot) {
  const Obj* const name = annot.FindObj(SDF::e_NM);
  return name && name->IsString() ? SDF::GetText(name).Units() : std::u16string();
}

constexpr const char* s_made_name = "Lumora-";

// How often programs give a name. They count anew when a comment is gone.
enum class NameUse { e_counted, e_often, e_once_by_author, e_once };

// Random names have letters where words, counts and times have none: directly behind a digit, as in "9f3a",
// and capitals that start no word, as in "zuSK". Once may happen in the name of a file, such as "v2b-note-1",
// which reviewers share.
NameUse FindUse(const std::u16string& name) {
  const auto is_small = [](char16_t unit) { return unit >= u'a' && unit <= u'z'; };
  // No count is that long. It is a moment, or a random number.
  constexpr int least_digits = 9;
  int mixed_count = 0, capital_count = 0, digit_count = 0;
  for (std::size_t i = 1; i < name.size(); ++i) {
    const char16_t before = name[i - 1], unit = name[i], next = i + 1 < name.size() ? name[i + 1] : u'\0';
    digit_count = IsDigit(unit) ? digit_count + 1 : 0;
    mixed_count += digit_count == least_digits;
    if (!IsEnglishLetter(unit)) continue;
    const bool is_in_time = (unit == u'T' || unit == u'Z') && !IsEnglishLetter(next);
    if (IsDigit(before) && !is_in_time) ++mixed_count;
    if (is_small(before) && !is_small(unit) && !is_small(next)) ++capital_count;
  }
  // An export gives another when the text has changed.
  if (name.starts_with(Widen(s_made_name))) return NameUse::e_counted;
  if (name.size() >= 8 && mixed_count + capital_count > 1) return NameUse::e_once;
  if (name.size() >= 8 && mixed_count > 0) return NameUse::e_once_by_author;
  return std::any_of(name.begin(), name.end(), IsDigit) ? NameUse::e_counted : NameUse::e_often;
}

}  // namespace

AnnotTraits::AnnotTraits(Obj& annot)
    : kind(Widen(SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype)))),
      author(GetLetters(annot.FindObj(SDF::e_T))),
      name(GetName(annot)),
      own_name(FindUse(name) >= NameUse::e_once_by_author ? name : std::u16string()),
      creation(DescribeTime(annot.FindObj(SDF::e_CreationDate), 4)),
      moment(DescribeTime(annot.FindObj(SDF::e_CreationDate), 14)),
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
  // Whoever edits the comment of another may become its author, and programs write its time in many ways.
  const NameUse use = std::min(FindUse(a.name), FindUse(b.name));
  if (a.name == b.name && use == NameUse::e_once) return true;
  return (use == NameUse::e_counted || may_share(&AnnotTraits::name)) && may_share(&AnnotTraits::creation) &&
         may_share(&AnnotTraits::author);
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
