/*
 * Keeps a set of flags in one 32-bit number, with bitwise tests and changes that also work in
 * constant expressions.
 */
#pragma once
#include <cstdint>

namespace flx::Layout {

// Some enumerators of one kind, whose values are single bits.
template <class Flag>
class FlagSet {
public:
  constexpr FlagSet() = default;
  constexpr FlagSet(Flag flag) : m_bits(flag) {}  // NOLINT(google-explicit-constructor)

  constexpr bool Has(Flag flag) const { return (m_bits & flag) != 0; }
  constexpr bool HasAny(FlagSet flags) const { return (m_bits & flags.m_bits) != 0; }
  constexpr void Set(FlagSet flags, bool on = true) {
    m_bits = on ? m_bits | flags.m_bits : m_bits & ~flags.m_bits;
  }
  constexpr void Clear(FlagSet flags) { Set(flags, false); }

  // One operand must already be a FlagSet: two plain enumerators would use the built-in operator
  // and give an integer.
  friend constexpr FlagSet operator|(FlagSet a, FlagSet b) { return a.Set(b), a; }
  bool operator==(const FlagSet&) const = default;

private:
  std::uint32_t m_bits = 0;
};

}  // namespace flx::Layout
