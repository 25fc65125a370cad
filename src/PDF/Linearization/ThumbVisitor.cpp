/*
 * Replaces references inside a thumbnail's dictionary by direct copies of what they lead to. Visit
 * takes one entry at a time, Copy rebuilds its value from the inside out, and IsCopied decides at
 * each reference whether to copy or to keep it.
 */
#include "PDF/Linearization/ThumbVisitor.h"

#include <algorithm>
#include <memory>
#include <string_view>

#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Write/SaveEdits.h"

namespace flx::SDF::lindetail {

namespace {

constexpr std::size_t s_max_depth = 8, s_max_copies = 64;

// Of these there must be only one.
constexpr std::string_view s_unique_types[] = {"Page", "Pages", "Catalog", "OCG"};

}  // namespace

void ThumbVisitor::Visit() {
  // The keys are collected first, because Put changes the dictionary that the iterator runs over.
  std::vector<Name> keys;
  for (DictIterator entry = m_thumbnail.DictBegin(); entry != m_thumbnail.DictEnd(); ++entry)
    if (entry.Key().Compare(e_Length) != 0) keys.push_back(entry.Key());
  for (const Name& key : keys) {
    Obj* const value = m_thumbnail.FindObj(key);
    const std::size_t copies_before = m_copy_count;
    OwnedValue copy = value ? Copy(*value) : nullptr;
    // No reference was replaced, so the entry stays as it is and no edit is recorded.
    if (m_copy_count == copies_before) continue;
    m_edits.Remember(m_thumbnail, key);
    m_thumbnail.Put(key, copy.get());
    static_cast<void>(copy.release());
  }
}

bool ThumbVisitor::IsCopied(const Obj& target) const {
  // Direct arrays and dictionaries on the path count towards the depth too, and the number of
  // copies is for the whole thumbnail.
  if (target.IsStream() || m_path.size() >= s_max_depth || m_copy_count >= s_max_copies) return false;
  if (std::ranges::find(m_path, &target) != m_path.end()) return false;
  const Obj* const type = target.IsDict() ? target.FindObj(e_Type) : nullptr;
  return !type || !type->IsName() ||
         std::ranges::find(s_unique_types, std::string_view(type->GetName())) == std::end(s_unique_types);
}

// For [/Indexed 5 0 R 255 6 0 R], where 5 is an array and 6 a stream, the array is copied into its
// place and 6 0 R remains a reference.
OwnedValue ThumbVisitor::Copy(Obj& value) {
  Obj& target = *value.GetDirect();
  if (value.IsIndirect()) {
    if (!IsCopied(target)) return OwnedValue(&value);
    ++m_copy_count;
  }
  if (!target.IsArray() && !target.IsDict()) return OwnedValue(target.Clone());
  m_path.push_back(&target);
  std::unique_ptr<Obj> copy;
  const auto store = [&](Obj& element, const auto& put) {
    OwnedValue copied = Copy(element);
    put(copied.get());
    // Given up only after put has returned, so the element still has an owner if put throws.
    static_cast<void>(copied.release());
  };
  if (target.IsArray()) {
    copy = std::make_unique<Array>(target.Size());
    for (std::size_t i = 0; i < target.Size(); ++i)
      store(*target.GetAt(i), [&](Obj* element) { copy->PushBack(element); });
  } else {
    copy = std::make_unique<Dict>();
    for (DictIterator entry = target.DictBegin(); entry != target.DictEnd(); ++entry)
      store(*entry.Value(), [&](Obj* element) { copy->Put(entry.Key(), element); });
  }
  m_path.pop_back();
  return OwnedValue(copy.release());
}

}  // namespace flx::SDF::lindetail
