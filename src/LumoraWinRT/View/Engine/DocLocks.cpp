/*
 * Takes and releases locks on the document that the view shows, and notes each by thread, level
 * and document. A lock call copies the target under the mutex, pins it, locks it without the
 * mutex, and then adds the note. Unlock looks for that note first, so a change of view in between
 * doesn't mislead it.
 */
#include "LumoraWinRT/View/Engine/DocLocks.h"

#include <algorithm>
#include <utility>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal {

void DocLocks::SetView(ViewEngine* engine, const Ref<PDF::PDFDoc>& doc) {
  Target target;
  if (doc) target = {HolderBase::Of(*doc).GetLifetime(), &Use(doc).GetSDFDoc()};
  const std::lock_guard lock(m_mutex);
  mp_engine = engine;
  // The old share goes after the mutex.
  std::swap(m_shown, target);
}

DocLocks::Target DocLocks::GetShown() {
  std::unique_lock lock(m_mutex);
  if (!mp_engine) ThrowClosed();
  // Copied so that the wait for the document happens without the mutex. With no document the
  // target stays empty, and the lock calls return false.
  Target shown = m_shown;
  lock.unlock();
  if (shown.lifetime && !Frame::GetCurrent().TryPin(*shown.lifetime.Get())) ThrowClosed();
  return shown;
}

bool DocLocks::Take(const Target& target, LockLevels::Level level) {
  if (!target.doc) return false;
  LockLevels::Take(*target.lifetime.Get(), target.doc->GetImpl(), level);
  Note(target, level);
  return true;
}

void DocLocks::Note(const Target& target, LockLevels::Level level) {
  const std::lock_guard lock(m_mutex);
  m_held.push_back({std::this_thread::get_id(), level, target});
}

bool DocLocks::TryLock(LockLevels::Level level, int milliseconds) {
  const Target shown = GetShown();
  if (!shown.doc || !LockLevels::TryTake(*shown.lifetime.Get(), shown.doc->GetImpl(), milliseconds, level))
    return false;
  Note(shown, level);
  return true;
}

bool DocLocks::LockStopped() {
  const Target shown = GetShown();
  if (!shown.doc) return false;
  m_has_stopped = true;
  {
    const std::lock_guard lock(m_mutex);
    // The view may have changed since GetShown. While the mutex is held, SetView can't swap the
    // engine during these calls.
    if (mp_engine && m_shown.doc == shown.doc) {
      mp_engine->StopWork();
      mp_engine->OnDocChanged();
    }
  }
  // Stays alive until the return, and so through Take.
  const flx::PDF::DocLock first_level = flx::PDF::DispCache::CancelPendingViews(shown.doc);
  return Take(shown, LockLevels::e_write);
}

// Searches from the back, so nested locks come off in reverse order. If a thread read-locks A and
// the view then shows B, its note still leads to A.
void DocLocks::Unlock(LockLevels::Level level) {
  std::unique_lock lock(m_mutex);
  const auto held = std::find_if(m_held.rbegin(), m_held.rend(), [&](const Held& note) {
    return note.thread == std::this_thread::get_id() && note.level == level;
  });
  if (held != m_held.rend()) {
    const Target target = std::move(held->target);
    // The base of a reverse iterator points one past the found element, hence the step back.
    m_held.erase(std::prev(held.base()));
    lock.unlock();
    if (LockLevels::Release(target.lifetime.Get(), level)) return;
  } else {
    lock.unlock();
  }
  // The app may have locked the document itself. If it hasn't, the core says so.
  const Target shown = GetShown();
  if (!shown.doc || LockLevels::Release(shown.lifetime.Get(), level)) return;
  flx::SDF::DocImpl& doc = shown.doc->GetImpl();
  if (level == LockLevels::e_read) {
    doc.UnlockRead();
  } else {
    doc.Unlock();
  }
}

}  // namespace folivex::Internal
