/*
 * Remembers between imports which field names a document uses and with what contents, so that an
 * incoming field can join an equal one or get a free name. The record is kept among the document's
 * notes, and the resource mutex is held whenever those are touched. A KnownFieldsScope drops a
 * record that is out of date, hands it out through Get, and at its end either stamps it with the
 * change count or drops it. Keep must be called before that end, or the record is lost.
 */
#include "PDF/Import/KnownFields.h"

#include <mutex>
#include <optional>

#include "SDF/CacheInvalidator.h"
#include "SDF/DocImpl.h"
#include "SDF/SharedResource.h"

namespace flx::PDF {

namespace {

// Nobody loses anything when two fields with equal content become one. None for what is signed.
std::optional<std::u16string> GetContent(const Field& field) {
  const Field::Type type = field.GetType();
  // The type comes first, so a text field and a choice with the same value still differ. Signature
  // fields that aren't signed all have equal content.
  std::u16string content(1, static_cast<char16_t>(type));
  if (type == Field::e_signature) return field.GetValue() ? std::nullopt : std::optional(content);
  const UString text = field.GetValueAsString();
  const bool is_text = type == Field::e_text || type == Field::e_choice;
  // A button without a state is off.
  if (is_text || !acroforms::IsOffStateName(text.ConvertToUtf8().c_str())) content += text.Units();
  return content;
}

// A document keeps notes of any type for its objects. Those for the trailer are the known fields. Callers
// hold the resource mutex.
std::shared_ptr<void>& GetNotes(const SDF::SDFDoc& doc) {
  const auto& trailer = static_cast<const SDF::Container&>(*doc.GetTrailer());
  return doc.GetImpl().GetSharedResources().GetNotes(trailer);
}
KnownFields* FindKnownFields(const SDF::SDFDoc& doc) {
  return static_cast<KnownFields*>(GetNotes(doc).get());
}

std::uint64_t GetChangeCount(const SDF::SDFDoc& doc) {
  return doc.GetImpl().GetCacheInvalidator().GetChangeCount();
}

}  // namespace

UString KnownFields::ChooseName(const Field& source) {
  const UString original = source.GetName();
  const std::optional<std::u16string> content = GetContent(source);
  Series& series = m_series[original.Units()];
  while (true) {
    // A signed field has no content to compare, so it never joins another and goes on to a free
    // name.
    const auto same = content ? series.names.find(*content) : series.names.end();
    if (same != series.names.end()) return same->second;
    // Suppose "a" exists with the value x, and another "a" comes with y. The first round finds "a"
    // taken, records x for it and raises the count to 1. The second tries "a_2" and returns it if
    // it is free. A later "a" with x gets "a" at once.
    const UString name = series.count == 0
                             ? original
                             : original + UString("_" + std::to_string(series.count + 1), UString::e_utf8);
    UString remainder;
    SDF::Obj* const known = names.FindDeepest(name, remainder);
    // A remainder means that only a field further up the path exists, so the full name is still
    // free.
    if (!known || !remainder.IsEmpty()) return name;
    if (const auto known_content = GetContent(Field(known))) series.names.emplace(*known_content, name);
    ++series.count;
  }
}

KnownFields::SourceForm& KnownFields::GetSourceForm(const SDF::SDFDoc& source) {
  const SDF::Obj* const trailer = source.GetTrailer();
  SourceForm& form = m_source_forms[trailer];
  // True for a new entry, and for one whose trailer is gone while another document's trailer has
  // come to lie at the same address. Old notes must not pass to that document.
  if (form.trailer.GetObj() != trailer || form.trailer.IsGone()) {
    form.trailer.Watch(trailer);
    form.has_other_names = false;
    form.totals.clear();
  }
  return form;
}

KnownFieldsScope::KnownFieldsScope(SDF::SDFDoc& doc) : m_doc(doc) {
  const std::lock_guard lock(SDF::GetResourceMutex());
  const KnownFields* const known = FindKnownFields(doc);
  // A different count means that the document was changed outside of a scope, so the names may no
  // longer be right.
  if (known && known->change_count != GetChangeCount(doc)) GetNotes(doc).reset();
}

KnownFieldsScope::~KnownFieldsScope() {
  const std::lock_guard lock(SDF::GetResourceMutex());
  // The reset comes first: after it there is nothing left to find, and no stamp is set. Otherwise
  // the count is taken now, so that changes made during this scope don't make the next one drop
  // the record.
  if (!m_is_trusted || !m_is_done) GetNotes(m_doc).reset();
  if (KnownFields* const known = FindKnownFields(m_doc)) known->change_count = GetChangeCount(m_doc);
}

// The fields are gathered only when first asked for. Holders share ownership, so their record
// outlives a reset of the notes.
std::shared_ptr<KnownFields> KnownFieldsScope::Get() {
  const std::lock_guard lock(SDF::GetResourceMutex());
  std::shared_ptr<void>& notes = GetNotes(m_doc);
  if (!notes) notes = std::make_shared<KnownFields>(m_doc);
  return std::static_pointer_cast<KnownFields>(notes);
}

}  // namespace flx::PDF
