#include "FDF/AnnotIdentity.h"

#include <array>
#include <span>

#include "Common/Crypto/SHA2.h"
#include "Common/Text/Base64.h"
#include "Common/Text/UString.h"
#include "FDF/AnnotValues.h"
#include "SDF/Values.h"

namespace flx::FDF {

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

}  // namespace

AnnotTraits::AnnotTraits(Obj& annot)
    : kind(Widen(SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype)))),
      name(GetName(annot)),
      author(GetLetters(annot.FindObj(SDF::e_T))),
      creation(DescribeTime(annot.FindObj(SDF::e_CreationDate))),
      time(creation.empty() ? DescribeTime(annot.FindObj(SDF::e_M)) : creation),
      place(Widen(DescribePlace(annot))),
      text(GetShownLetters(annot)),
      content(place + u'\n' + text) {}

std::optional<std::u16string> SharedTraits::Describe(const AnnotTraits& annot) const {
  if ((annot.*first).empty() || (second && (annot.*second).empty())) return std::nullopt;
  return annot.kind + u'\n' + annot.*first + (second ? u'\n' + annot.*second : std::u16string());
}

bool SharedTraits::AreSame(const AnnotTraits& a, const AnnotTraits& b) const {
  const auto may_share = [&](Trait trait) {
    return (a.*trait).empty() || (b.*trait).empty() || a.*trait == b.*trait;
  };
  // Whoever edits the comment of another may become its author.
  const bool needs_author = first != &AnnotTraits::name || count_on_any_page;
  return may_share(&AnnotTraits::name) && may_share(&AnnotTraits::creation) &&
         (!needs_author || may_share(&AnnotTraits::author));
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
