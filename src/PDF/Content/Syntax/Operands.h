#pragma once
#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>

#include "SDF/Obj.h"

namespace flx::PDF {

// What stands before an operator in a content stream, in that order. Numbers, which are nearly all of it, are
// no objects here. Asking for the wrong kind throws as it does for an object.
class Operands {
public:
  // Of more, only the last ones are kept.
  static constexpr std::size_t max_count = 128;

  std::size_t Size() const { return m_end - m_begin; }
  // Drops the operands before the last `count`.
  void KeepLast(std::size_t count) { m_begin = m_end - std::min(count, Size()); }

  double GetNumber(std::size_t index) const {
    const SDF::Obj* const obj = m_objects[m_begin + index];
    return obj ? obj->GetNumber() : m_numbers[m_begin + index];
  }
  // The first N operands.
  template <std::size_t N>
  std::array<double, N> GetNumbers() const {
    std::array<double, N> numbers;
    for (std::size_t i = 0; i < N; ++i) numbers[i] = GetNumber(i);
    return numbers;
  }
  bool IsNumber(std::size_t index) const {
    const SDF::Obj* const obj = m_objects[m_begin + index];
    return !obj || obj->IsNumber();
  }
  bool IsName(std::size_t index) const {
    const SDF::Obj* const obj = m_objects[m_begin + index];
    return obj && obj->IsName();
  }
  const char* GetName(std::size_t index) { return GetObj(index).GetName(); }
  const SDF::Obj& GetObj(std::size_t index);
  // The operand means nothing afterwards. A borrowed one is copied.
  SDF::OwnedValue Take(std::size_t index);

  void Push(double number) {
    if (m_end == capacity) [[unlikely]]
      MoveToFront();
    m_numbers[m_end++] = number;
    if (Size() > max_count) [[unlikely]]
      ++m_begin;
  }
  void Push(SDF::OwnedValue obj);
  // The object must last for as long as the operand is used, and is never changed.
  void PushBorrowed(const SDF::Obj& obj) {
    Push(0.0);
    m_objects[m_end - 1] = &obj;
    m_has_objects = true;
  }
  void Clear() {
    if (m_has_objects) DeleteObjects();
    m_begin = m_end = 0;
  }

private:
  static constexpr std::size_t capacity = 2 * max_count;

  void MoveToFront();
  void DeleteObjects();

  std::size_t m_begin = 0, m_end = 0;
  bool m_has_objects = false;
  std::array<double, capacity> m_numbers{};
  // Null for a number, and from m_end on.
  std::array<const SDF::Obj*, capacity> m_objects{};
  // Those of them that aren't borrowed.
  std::array<SDF::OwnedValue, capacity> m_own_objects;
};

}  // namespace flx::PDF
