#include "PDF/Edit/Redact/RedactValues.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "PDF/Edit/Redact/RedactTraces.h"
#include "PDF/Edit/Redact/Search/Markup.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/LetterMatcher.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Every font has the first. The second can stand in names, and in scripts that use them. Neither has a
// letter, so that no search finds them.
constexpr std::u16string_view s_text_mark = u"***", s_name_mark = u"___";

class ValueRedactor {
public:
  ValueRedactor(LetterMatchers sought, PDFDoc& doc) : m_sought(sought), m_doc(doc) {}

  void Redact(const ValueHit& hit) {
    switch (hit.kind) {
      case ValueHit::e_text:
        return Replace(hit, Mark(GetText(hit), s_text_mark));
      case ValueHit::e_markup:
        return RedactMarkup(hit);
      case ValueHit::e_script:
        return Replace(hit, Mark(GetText(hit), s_name_mark));
      case ValueHit::e_field_name:
        return Replace(hit, FindNewName(GetText(hit)));
      case ValueHit::e_state:
        return RenameState(hit);
      case ValueHit::e_signature:
        RemovePermissionsOf({hit.value->GetDirect()}, m_doc.GetSDFDoc());
        return hit.dict->Erase(hit.key);
    }
  }

private:
  static std::u16string GetText(const ValueHit& hit) {
    return std::u16string(acroforms::GetValueText(hit.value).Units());
  }

  static void Replace(const ValueHit& hit, const std::u16string& text) {
    if (hit.value->IsString()) return hit.value->SetString(UString(text));
    hit.dict->PutText(hit.key, UString(text));
  }

  void RedactMarkup(const ValueHit& hit) {
    const std::u16string text = GetText(hit), marked = MarkInMarkup(text);
    // It may be in what nobody sees. The plain text says the same.
    marked == text ? hit.dict->Erase(hit.key) : Replace(hit, marked);
  }

  // For each unit whether it is part of a hit.
  std::vector<bool> FindHits(std::u16string_view text) const {
    std::vector<bool> is_hit(text.size());
    for (const LetterMatcher& matcher : m_sought)
      for (const LetterMatcher::Hit& hit : matcher.Find(text))
        std::fill(is_hit.begin() + hit.front(), is_hit.begin() + hit.back() + 1, true);
    return is_hit;
  }

  // The whole text gives way to the mark where the hit is hidden, such as in codes.
  std::u16string Mark(std::u16string_view text, std::u16string_view mark) const {
    const std::vector<bool> is_hit = FindHits(text);
    std::u16string marked;
    std::size_t hit_length = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
      if (!is_hit[i]) marked += text[i];
      // Some fields hold a few letters only, so a mark is never longer than its hit.
      hit_length = is_hit[i] ? hit_length + 1 : 0;
      if (hit_length > 0 && hit_length <= mark.size()) marked += mark[hit_length - 1];
    }
    if (marked == text) marked = MarkInMarkup(text);
    return marked == text ? std::u16string(mark) : marked;
  }

  // The tags stay.
  std::u16string MarkInMarkup(std::u16string_view text) const {
    MarkupPlaces places;
    const std::u16string plain = RemoveMarkup(text, &places);
    const std::vector<bool> is_hit = FindHits(plain);
    std::u16string marked;
    std::size_t done = 0;
    for (std::size_t i = 0; i < places.size(); ++i) {
      // A pair of units may stand for one character.
      if (!is_hit[i] || places[i].first < done) continue;
      marked += text.substr(done, places[i].first - done);
      if (i == 0 || !is_hit[i - 1]) marked += s_text_mark;
      done = places[i].second;
    }
    return marked.append(text.substr(done));
  }

  // --- Names

  std::u16string FindNewName(const std::u16string& name) {
    const auto [known, is_new] = m_new_names.try_emplace(name);
    if (!is_new) return known->second;
    if (m_used_names.empty()) CollectNames();
    const std::u16string marked = Mark(name, s_name_mark);
    known->second = marked;
    for (int i = 2; !m_used_names.insert(known->second).second; ++i) {
      const std::string number = std::to_string(i);
      known->second = marked + u'_' + std::u16string(number.begin(), number.end());
    }
    return known->second;
  }

  // Those of all fields, and of the states of their buttons.
  void CollectNames() {
    m_used_names.insert(u"");
    acroforms::FieldTreeWalk walk(SDF::FindArray(acroforms::GetAcroForm(m_doc.GetSDFDoc()), SDF::e_Fields));
    for (; const Obj* const node = walk.Next(); walk.Enter()) {
      m_used_names.insert(SDF::GetText(node->FindObj(SDF::e_T)).Units());
      const Obj* const states = SDF::FindDict(SDF::FindDict(node, SDF::e_AP), SDF::e_N);
      if (!states || states->IsStream()) continue;
      for (auto state = states->DictBegin(); state != states->DictEnd(); ++state)
        m_used_names.insert(FromBytes(state.Key().GetName()));
    }
  }

  // Names have no encoding, so each byte is a unit.
  static std::u16string FromBytes(std::string_view name) {
    std::u16string units;
    for (const char byte : name) units += static_cast<unsigned char>(byte);
    return units;
  }

  void RenameState(const ValueHit& hit) {
    const std::u16string new_name =
        FindNewName(FromBytes(hit.value ? hit.value->GetName() : hit.key.c_str()));
    const std::string bytes(new_name.begin(), new_name.end());
    hit.value ? hit.value->SetName(bytes.c_str()) : static_cast<void>(hit.dict->Rename(hit.key, bytes));
  }

  const LetterMatchers m_sought;
  PDFDoc& m_doc;
  std::map<std::u16string, std::u16string> m_new_names;
  std::set<std::u16string> m_used_names;
};

}  // namespace

void RedactValues(std::span<const HolderHit> holders, LetterMatchers sought, PDFDoc& doc) {
  ValueRedactor redactor(sought, doc);
  for (const HolderHit& holder : holders)
    for (const ValueHit& hit : holder.values) redactor.Redact(hit);
}

}  // namespace flx::PDF
