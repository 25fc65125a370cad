#include "PDF/Import/KnownFields.h"

#include <exception>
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
  std::u16string content(1, static_cast<char16_t>(type));
  if (type == Field::e_signature) return field.GetValue() ? std::nullopt : std::optional(content);
  const UString text = field.GetValueAsString();
  const bool is_text = type == Field::e_text || type == Field::e_choice;
  // A button without a state is off.
  if (is_text || !acroforms::IsOffStateName(text.ConvertToUtf8().c_str())) content += text.Units();
  return content;
}

}  // namespace

UString KnownFields::ChooseName(const Field& source) {
  const UString original = source.GetName();
  const std::optional<std::u16string> content = GetContent(source);
  Series& series = m_series[original.Units()];
  while (true) {
    const auto same = content ? series.names.find(*content) : series.names.end();
    if (same != series.names.end()) return same->second;
    const UString name = series.count == 0
                             ? original
                             : original + UString("_" + std::to_string(series.count + 1), UString::e_utf8);
    UString remainder;
    SDF::Obj* const known = names.FindDeepest(name, remainder);
    if (!known || !remainder.IsEmpty()) return name;
    if (const auto known_content = GetContent(Field(known))) series.names.emplace(*known_content, name);
    ++series.count;
  }
}

KnownFieldsScope::KnownFieldsScope(SDF::SDFDoc& doc)
    : m_doc(doc), m_exception_count(std::uncaught_exceptions()) {
  const std::lock_guard lock(SDF::GetResourceMutex());
  std::shared_ptr<void>& notes = GetNotes();
  if (notes && static_cast<KnownFields*>(notes.get())->change_count != GetChangeCount()) notes.reset();
}

KnownFieldsScope::~KnownFieldsScope() {
  const std::lock_guard lock(SDF::GetResourceMutex());
  std::shared_ptr<void>& notes = GetNotes();
  if (!m_is_trusted || std::uncaught_exceptions() > m_exception_count) notes.reset();
  if (notes) static_cast<KnownFields*>(notes.get())->change_count = GetChangeCount();
}

std::shared_ptr<KnownFields> KnownFieldsScope::Get() {
  const std::lock_guard lock(SDF::GetResourceMutex());
  std::shared_ptr<void>& notes = GetNotes();
  if (!notes) notes = std::make_shared<KnownFields>(m_doc);
  return std::static_pointer_cast<KnownFields>(notes);
}

std::shared_ptr<void>& KnownFieldsScope::GetNotes() const {
  const auto& trailer = static_cast<const SDF::Container&>(*m_doc.GetTrailer());
  return m_doc.GetImpl().GetSharedResources().GetNotes(trailer);
}

std::uint64_t KnownFieldsScope::GetChangeCount() const {
  return m_doc.GetImpl().GetCacheInvalidator().GetChangeCount();
}

}  // namespace flx::PDF
