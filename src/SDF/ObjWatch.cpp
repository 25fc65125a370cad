#include "SDF/ObjWatch.h"

#include <mutex>

namespace flx::SDF {

namespace {

// Watches come and go with the objects of apps, and objects with watches are seldom deleted, so few wait
// here.
constinit std::mutex s_watch_mutexes[64];

std::mutex& GetMutex(const void* obj) {
  // One mutex for all objects of a list.
  return s_watch_mutexes[reinterpret_cast<std::uintptr_t>(obj) / 16 % std::size(s_watch_mutexes)];
}

}  // namespace

constinit ObjWatch::List ObjWatch::s_lists[s_list_count] = {};

void ObjWatch::Watch(const Obj* obj) {
  // Whoever deletes the old object may be clearing this at the same time, so the address comes from this
  // thread's own copy.
  if (mp_watched) {
    const std::lock_guard lock(GetMutex(mp_watched));
    if (!IsGone()) Unlink();
  }
  mp_watched = obj;
  m_is_gone.store(false, std::memory_order_relaxed);
  if (!obj) return;
  const std::lock_guard lock(GetMutex(obj));
  List& list = GetList(obj);
  mp_previous = nullptr;
  mp_next = list.load(std::memory_order_relaxed);
  if (mp_next) mp_next->mp_previous = this;
  list.store(this, std::memory_order_relaxed);
}

void ObjWatch::Unlink() {
  if (mp_next) mp_next->mp_previous = mp_previous;
  if (mp_previous) {
    mp_previous->mp_next = mp_next;
  } else {
    GetList(mp_watched).store(mp_next, std::memory_order_relaxed);
  }
}

void ObjWatch::MarkListed(const void* obj) {
  const std::lock_guard lock(GetMutex(obj));
  ObjWatch* watch = GetList(obj).load(std::memory_order_relaxed);
  while (watch) {
    ObjWatch* const next = watch->mp_next;
    if (watch->mp_watched == obj) {
      watch->Unlink();
      watch->m_is_gone.store(true, std::memory_order_release);
    }
    watch = next;
  }
}

}  // namespace flx::SDF
