/*
 * Boils an annotation down to strings that can be compared, and builds keys and names from them.
 * AnnotTraits reads the dictionary once; SharedMarks::Describe joins two of its strings to a key
 * for lookups, and AreSame then checks a pair with equal keys for contradictions. An empty string
 * means that the annotation doesn't say.
 */
#include "FDF/AnnotIdentity.h"

#include <array>
#include <span>

#include "Common/Crypto/SHA2.h"
#include "Common/Text/Base64.h"
#include "Common/Text/UString.h"
#include "FDF/AnnotUpdate.h"
#include "FDF/AnnotValues.h"
#include "SDF/Values.h"

namespace flx::FDF {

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

// An answer stands where its comment is, and may say the same.
std::u16string GetKind(const Obj& annot) {
  const bool is_answer = annot.FindObj("IRT") || annot.FindObj(s_awaited);
  return Widen(SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype)) + (is_answer ? " answer" : ""));
}

}  // namespace

// The members are initialized in the order of their declaration, and content is built from place
// and text, so it has to be declared after both.
AnnotTraits::AnnotTraits(Obj& annot)
    : kind(GetKind(annot)),
      author(GetLetters(annot.FindObj(SDF::e_T))),
      name(GetName(annot)),
      creation(DescribeTime(annot.FindObj(SDF::e_CreationDate), 4)),
      moment(DescribeTime(annot.FindObj(SDF::e_CreationDate), 14)),
      change(DescribeTime(annot.FindObj(SDF::e_M), 14)),
      place(Widen(DescribePlace(annot))),
      text(GetShownLetters(annot)),
      content(place + u'\n' + text) {}

// Only the first mark must be there. An empty second one is part of the key, so two without any
// text can still agree.
std::optional<std::u16string> SharedMarks::Describe(const AnnotTraits& annot) const {
  if ((annot.*first).empty()) return std::nullopt;
  return annot.kind + u'\n' + annot.*first + u'\n' + annot.*second;
}

// A missing value never speaks against a pair. Equal moments settle it even if the authors differ;
// without them, "anna" and "ben" are two comments, but "anna" and no author may be one.
bool AreSame(const AnnotTraits& a, const AnnotTraits& b) {
  const auto may_share = [&](SharedMarks::Mark mark) {
    return (a.*mark).empty() || (b.*mark).empty() || a.*mark == b.*mark;
  };
  // Whoever edits the comment of another may become its author.
  const bool is_same_moment = !a.moment.empty() && a.moment == b.moment;
  return is_same_moment || (may_share(&AnnotTraits::creation) && may_share(&AnnotTraits::author));
}

std::string MakeName(const AnnotTraits& annot) {
  return "Lumora-" + MakeFingerprint(u'\n' + annot.kind + annot.content);
}

std::string MakeFingerprint(const std::u16string& text) {
  Common::SHA256Context hash;
  Common::SHA256Init(hash);
  // Hashes the UTF-16 units as they lie in memory, two bytes each.
  Common::SHA256Update(hash, reinterpret_cast<const std::uint8_t*>(text.data()), 2 * text.size());
  std::array<std::uint8_t, 32> digest;
  Common::SHA256Final(hash, digest.data());
  // 18 bytes are a multiple of three, so they give 24 Base64 characters without padding.
  return Common::Base64Encode(std::span(digest).first(18));
}

}  // namespace flx::FDF
