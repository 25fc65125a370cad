#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>

namespace flx::SDF {
class Obj;

// Remembers whether an object was deleted, or its number given to another. It costs the object nothing, and
// may outlive the document. The object may be deleted on another thread, but not while it is being handed to
// a watch.
class ObjWatch {
public:
  ObjWatch() = default;
  // Null is never gone.
  explicit ObjWatch(const Obj* obj) { Watch(obj); }
  ObjWatch(const ObjWatch&) = delete;
  ObjWatch& operator=(const ObjWatch&) = delete;
  ~ObjWatch() { Watch(nullptr); }

  // From now on this object and no other.
  void Watch(const Obj* obj);
  // The one given last, also when it is gone.
  const Obj* GetObj() const { return mp_watched; }
  bool IsGone() const { return m_is_gone.load(std::memory_order_acquire); }

  // For those who delete or reuse objects.
  static void MarkGone(const void* obj) {
    if (GetList(obj).load(std::memory_order_relaxed)) [[unlikely]]
      MarkListed(obj);
  }

private:
  using List = std::atomic<ObjWatch*>;
  static constexpr std::size_t s_list_count = 8192;

  static List& GetList(const void* obj) {
    return s_lists[reinterpret_cast<std::uintptr_t>(obj) / 16 % s_list_count];
  }
  static void MarkListed(const void* obj);
  void Unlink();

  static List s_lists[s_list_count];

  const Obj* mp_watched = nullptr;
  // In a list until the object is gone.
  ObjWatch* mp_next = nullptr;
  ObjWatch* mp_previous = nullptr;
  std::atomic<bool> m_is_gone = false;
};

}  // namespace flx::SDF
