#pragma once
#include <cstddef>

namespace flx::PDF {

// A list of items that are linked by their own member `next`. It owns nothing, and an item is in one at a
// time.
template <class Item>
class Chain {
public:
  class Iterator {
  public:
    explicit Iterator(Item* item) : mp_item(item), mp_next(item ? item->next : nullptr) {}
    Item& operator*() const { return *mp_item; }
    // The item may have moved to another chain meanwhile.
    Iterator& operator++() { return *this = Iterator(mp_next); }
    bool operator==(const Iterator& other) const { return mp_item == other.mp_item; }

  private:
    Item *mp_item, *mp_next;
  };

  // A chain is never empty.
  explicit Chain(Item& only) : mp_first(&only), mp_last(&only) { only.next = nullptr; }

  Iterator begin() const { return Iterator(mp_first); }
  Iterator end() const { return Iterator(nullptr); }
  Item& front() const { return *mp_first; }
  Item& back() const { return *mp_last; }
  std::size_t size() const { return m_size; }

  // These take the items of the other over.
  void Prepend(const Chain& other) {
    other.mp_last->next = mp_first;
    mp_first = other.mp_first;
    m_size += other.m_size;
  }
  void InsertAfter(Item& position, const Chain& other) {
    other.mp_last->next = position.next;
    position.next = other.mp_first;
    if (&position == mp_last) mp_last = other.mp_last;
    m_size += other.m_size;
  }
  void Append(const Chain& other) { InsertAfter(*mp_last, other); }

private:
  Item *mp_first, *mp_last;
  std::size_t m_size = 1;
};

}  // namespace flx::PDF
