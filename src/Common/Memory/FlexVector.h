#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "Common/Memory/AlignedBuffer.h"

namespace flx {

// Room for elements inside an object; the elements may be of a type that isn't complete yet when there is
// none.
template <class T, std::uint32_t count>
class InlineStorage {
public:
  T* Data() { return reinterpret_cast<T*>(m_bytes); }

private:
  alignas(T) std::byte m_bytes[count * sizeof(T)];
};

template <class T>
class InlineStorage<T, 0> {
public:
  T* Data() { return nullptr; }
};

// A growable array whose first elements live in the object itself: it needs no memory while it holds fewer
// than `inline_count` of them. Its capacity doubles and never shrinks. Growing moves the elements.
//
// Memory that can't be had throws BadAllocException and leaves the array as it was.
template <class T, std::uint32_t inline_count = 0>
class FlexVector {
public:
  FlexVector() = default;
  FlexVector(const FlexVector& other) { Append(other.Data(), other.Size()); }
  FlexVector(FlexVector&& other) noexcept { TakeOver(other); }
  FlexVector& operator=(const FlexVector& other) {
    if (this != &other) *this = FlexVector(other);
    return *this;
  }
  FlexVector& operator=(FlexVector&& other) noexcept {
    if (this != &other) {
      Resize(0);
      TakeOver(other);
    }
    return *this;
  }
  ~FlexVector() { Resize(0); }

  std::uint32_t Size() const { return m_size; }
  bool IsEmpty() const { return m_size == 0; }
  std::uint32_t Capacity() const { return IsInline() ? inline_count : m_heap.Size() / sizeof(T); }
  T* Data() { return IsInline() ? m_inline.Data() : reinterpret_cast<T*>(m_heap.Data()); }
  const T* Data() const { return const_cast<FlexVector*>(this)->Data(); }
  T* begin() { return Data(); }
  T* end() { return Data() + m_size; }
  const T* begin() const { return Data(); }
  const T* end() const { return Data() + m_size; }

  // Unchecked.
  T& operator[](std::size_t index) { return Data()[index]; }
  const T& operator[](std::size_t index) const { return Data()[index]; }
  T& At(std::int32_t index) {
    if (index < 0 || static_cast<std::uint32_t>(index) >= m_size) {
      throw std::runtime_error("Out of bounds access in FlexVector");
    }
    return Data()[index];
  }
  const T& At(std::int32_t index) const { return const_cast<FlexVector*>(this)->At(index); }

  // Makes room for this many elements in all.
  void Reserve(std::uint64_t needed) {
    const bool fits = IsInline() ? needed < inline_count || needed == 0 : needed <= Capacity();
    if (!fits) Grow(needed);
  }
  // New elements are zero.
  void Resize(std::uint64_t size) {
    if (size < m_size) {
      std::destroy(Data() + size, Data() + m_size);
    } else {
      Reserve(size);
      std::uninitialized_value_construct(Data() + m_size, Data() + size);
    }
    m_size = static_cast<std::uint32_t>(size);
  }
  // The elements may lie in this array.
  void Append(const T* elements, std::size_t count) {
    const bool is_own = !std::less<>()(elements, Data()) && std::less<>()(elements, Data() + m_size);
    const std::size_t position = is_own ? elements - Data() : 0;
    Reserve(std::uint64_t{m_size} + count);
    if (is_own) elements = Data() + position;
    std::uninitialized_copy_n(elements, count, Data() + m_size);
    m_size += static_cast<std::uint32_t>(count);
  }
  T& PushBack(T element) {
    Reserve(std::uint64_t{m_size} + 1);
    T* place = new (Data() + m_size) T(std::move(element));
    ++m_size;
    return *place;
  }

private:
  bool IsInline() const { return m_heap.Size() == 0; }

  // Room for new elements, at least twice the present one.
  void Grow(std::uint64_t needed) {
    static_assert(alignof(T) <= 16 && std::is_nothrow_move_constructible_v<T>);
    constexpr std::uint64_t first_capacity = std::max<std::uint64_t>((128 + sizeof(T) - 1) / sizeof(T), 1);
    constexpr std::uint64_t largest = std::numeric_limits<std::uint32_t>::max() / sizeof(T);
    std::uint64_t capacity = Capacity() == 0 ? first_capacity : std::uint64_t{2} * Capacity();
    while (capacity < needed && capacity <= largest) capacity *= 2;
    if (capacity > largest) capacity = needed;

    // The buffer refuses sizes above 32 bits; this one would wrap even in 64.
    const bool wraps = needed > std::numeric_limits<std::uint64_t>::max() / sizeof(T);
    AlignedBuffer<16> heap(wraps ? needed : capacity * sizeof(T));
    Relocate(Data(), m_size, reinterpret_cast<T*>(heap.Data()));
    m_heap = std::move(heap);
  }

  // For an array that is empty itself.
  void TakeOver(FlexVector& other) noexcept {
    if (other.IsInline()) {
      Relocate(other.Data(), other.m_size, Data());
    } else {
      m_heap = std::move(other.m_heap);
    }
    m_size = std::exchange(other.m_size, 0);
  }

  static void Relocate(T* from, std::uint32_t count, T* to) noexcept {
    std::uninitialized_move_n(from, count, to);
    std::destroy_n(from, count);
  }

  [[no_unique_address]] InlineStorage<T, inline_count> m_inline;
  AlignedBuffer<16> m_heap;
  std::uint32_t m_size = 0;
};

}  // namespace flx
