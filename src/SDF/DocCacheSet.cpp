/*
 * Holds the process-wide default cache settings behind a mutex, and decides whether a document's
 * display cache may be used. Each set copies the defaults when it is made, so later changes don't
 * reach it.
 */
#include "SDF/DocCacheSet.h"

#include "SDF/DocImpl.h"

namespace flx::SDF {
namespace {

std::mutex s_defaults_mutex;
DocCacheSet::DispSettings s_defaults;

}  // namespace

void DocCacheSet::SetDefaultSettings(const DispSettings& settings) {
  const std::lock_guard lock(s_defaults_mutex);
  s_defaults = settings;
}

DocCacheSet::DispSettings DocCacheSet::GetDefaultSettings() {
  const std::lock_guard lock(s_defaults_mutex);
  return s_defaults;
}

bool DocCacheSet::IsDispCacheUsable() const {
  // The member itself is one use; each mark handed out adds another.
  const bool is_shown = mp_shown_mark.use_count() > 1;
  return is_shown && m_settings.max_size != 0 && (m_may_use_disk || !m_settings.use_disk);
}

PDF::DispCache* DocCacheSet::GetDispCache() const {
  const std::lock_guard lock(m_mutex);
  return mp_disp_cache.get();
}

SaveGuard::SaveGuard(const SDFDoc* doc)
    : mp_caches(doc ? &doc->GetImpl().GetCacheSet() : nullptr),
      m_file_count(mp_caches ? mp_caches->GetFileCount() : 0) {}

}  // namespace flx::SDF
