/*
 * Keeps an enumeration's entries in two maps, one for each direction of lookup. Finalize moves the
 * names into an array when the values leave no gap, and GetType and GetName tell from the emptied
 * map which form holds them. A mapper without entries makes all three throw std::logic_error.
 */
#include "Common/SimpleEnumMapper.h"

#include <stdexcept>

namespace flx {
namespace {

constexpr char s_not_initialized[] = "EnumTypeRegistry not initialized.";

}  // namespace

void SimpleEnumMapperImpl::AddEntry(int value, const char* name) {
  m_type2name.emplace(value, name);
  m_name2type.emplace(name, value);
}

void SimpleEnumMapperImpl::Finalize() {
  if (m_type2name.empty()) throw std::logic_error(s_not_initialized);
  std::vector<const char*> names;
  names.reserve(m_type2name.size());
  for (const auto& [value, name] : m_type2name) {
    // The map runs in ascending order, so 0, 1, 3 leaves here at 3 and the map stays in use.
    if (value != static_cast<int>(names.size())) return;
    names.push_back(name);
  }
  m_dense_names = std::move(names);
  m_type2name.clear();
}

int SimpleEnumMapperImpl::GetType(std::string_view name) const {
  if (m_name2type.empty()) throw std::logic_error(s_not_initialized);
  const auto entry = m_name2type.find(name);
  if (entry != m_name2type.end()) return entry->second;
  // With five dense names the highest value is 4.
  return m_type2name.empty() ? static_cast<int>(m_dense_names.size()) - 1 : m_type2name.rbegin()->first;
}

const char* SimpleEnumMapperImpl::GetName(int value) const {
  static constexpr char unknown[] = "Unknown";
  if (!m_dense_names.empty()) {
    const auto index = static_cast<std::size_t>(value);
    return value >= 0 && index < m_dense_names.size() ? m_dense_names[index] : unknown;
  }
  if (m_type2name.empty()) throw std::logic_error(s_not_initialized);
  const auto entry = m_type2name.find(value);
  return entry == m_type2name.end() ? unknown : entry->second;
}

}  // namespace flx
