#pragma once
#include <array>
#include <cstdint>

#include "PDF/Content/State/GState.h"

namespace flx::PDF {

// Walks the attributes that changed, from the newest to the oldest. Valid while their state is.
class GSChangesIterator {
public:
  // The end of every list.
  GSChangesIterator() = default;

  GState::Attribute operator*() const { return static_cast<GState::Attribute>(m_attribute); }
  GSChangesIterator& operator++() {
    if (m_attribute != GState::e_attribute_count) m_attribute = mp_links[m_attribute];
    return *this;
  }
  bool operator==(const GSChangesIterator& other) const { return m_attribute == other.m_attribute; }

private:
  friend class GStateChanges;
  GSChangesIterator(const std::uint8_t* links, std::uint8_t first) : mp_links(links), m_attribute(first) {}

  const std::uint8_t* mp_links = nullptr;
  std::uint8_t m_attribute = GState::e_attribute_count;
};

// A set of attributes, one bit for each.
class AttributeSet {
public:
  bool Contains(GState::Attribute attribute) const {
    return attribute >= 0 && attribute < GState::e_attribute_count && (m_bits >> attribute & 1) != 0;
  }
  bool ContainsAll(const AttributeSet& other) const { return (other.m_bits & ~m_bits) == 0; }
  bool IsEmpty() const { return m_bits == 0; }
  void Add(GState::Attribute attribute) { m_bits |= std::uint64_t{1} << attribute; }
  void Remove(GState::Attribute attribute) { m_bits &= ~(std::uint64_t{1} << attribute); }
  void Clear() { m_bits = 0; }

private:
  std::uint64_t m_bits = 0;
};

// The attributes that were set since the list was cleared. Each stays where it was first entered.
class GStateChanges {
public:
  bool Contains(GState::Attribute attribute) const { return m_listed.Contains(attribute); }
  GSChangesIterator begin() const { return {m_links.data(), m_newest}; }
  GSChangesIterator end() const { return {}; }

  void Add(GState::Attribute attribute) {
    if (Contains(attribute)) return;
    m_listed.Add(attribute);
    m_links[attribute] = m_newest;
    m_newest = static_cast<std::uint8_t>(attribute);
  }
  void Clear() {
    m_listed.Clear();
    m_newest = GState::e_attribute_count;
  }

private:
  AttributeSet m_listed;
  // For each listed attribute the one that was entered before it.
  std::array<std::uint8_t, GState::e_attribute_count> m_links = {};
  std::uint8_t m_newest = GState::e_attribute_count;
};

}  // namespace flx::PDF
