#include "SDF/SharedResource.h"

#include <algorithm>
#include <forward_list>
#include <vector>

#include "SDF/DocImpl.h"
#include "SDF/Obj.h"

namespace flx::SDF {

namespace {

constexpr std::size_t s_max_idle_entries = 20, s_entries_for_look = 64;
constexpr std::size_t s_notes_between_drops = 512;
constexpr std::size_t s_max_nested_builds = 64;

SharedResourceRegistry* GetRegistry(const Obj& obj) {
  const SDFDoc* const doc = obj.GetDoc();
  return doc ? &doc->GetImpl().GetSharedResources() : nullptr;
}

// Marks an object as being built on this thread. A resource may need others, such as the base of a colour
// space, and a damaged file can make it need itself.
class BuildScope {
public:
  explicit BuildScope(const Obj* obj) {
    const bool repeated = std::find(s_objs.begin(), s_objs.end(), obj) != s_objs.end();
    m_allowed = !repeated && s_objs.size() < s_max_nested_builds;
    if (m_allowed) s_objs.push_back(obj);
  }
  ~BuildScope() {
    if (m_allowed) s_objs.pop_back();
  }
  BuildScope(const BuildScope&) = delete;
  BuildScope& operator=(const BuildScope&) = delete;
  bool IsAllowed() const { return m_allowed; }

private:
  static thread_local std::vector<const Obj*> s_objs;
  bool m_allowed;
};

thread_local std::vector<const Obj*> BuildScope::s_objs;

}  // namespace

void Container::ForgetSharedResource() const {
  if (SharedResourceRegistry* const registry = GetRegistry(*this)) registry->Forget(*this);
}

std::recursive_mutex& GetResourceMutex() {
  static auto* const mutex = new std::recursive_mutex;
  return *mutex;
}

SharedResourcePtr::SharedResourcePtr(Obj& obj, std::unique_ptr<SharedResource> (*create)(Obj&)) {
  const std::lock_guard lock(GetResourceMutex());
  if (SharedResourceRegistry* const registry = GetRegistry(obj)) *this = registry->Find(obj);
  if (m_holder) return;
  const BuildScope scope(obj.GetDirect());
  if (scope.IsAllowed()) *this = SharedResourcePtr(create(obj));
}

SharedResourcePtr::SharedResourcePtr(std::unique_ptr<SharedResource> impl) {
  if (!impl) return;
  const std::lock_guard lock(GetResourceMutex());
  SharedResourceRegistry* const registry = GetRegistry(*impl->GetSDFObj());
  *this = registry ? registry->Register(std::move(impl))
                   : SharedResourcePtr(std::make_shared<Holder>(std::move(impl)));
}

SharedResourcePtr SharedResourcePtr::MakeUnmanaged(SharedResource& impl) {
  static std::mutex mutex;
  static auto& holders = *new std::forward_list<Holder>;
  const std::lock_guard lock(mutex);
  // With no owner there is no count, for which all threads would contend at each copy.
  return SharedResourcePtr(std::shared_ptr<Holder>(std::shared_ptr<void>(), &holders.emplace_front(impl)));
}

SharedResourcePtr SharedResourcePtr::MakeUnregistered(std::unique_ptr<SharedResource> impl) {
  return SharedResourcePtr(std::make_shared<Holder>(std::move(impl)));
}

std::shared_ptr<void> SharedResourcePtr::GetNotes(std::shared_ptr<void> (*make)()) const {
  const Obj& obj = *Get()->GetSDFObj()->GetDirect();
  SharedResourceRegistry* const registry = GetRegistry(obj);
  if (!registry || !obj.IsContainer()) return make();
  const std::lock_guard lock(GetResourceMutex());
  std::shared_ptr<void>& notes = registry->GetNotes(static_cast<const Container&>(obj));
  if (!notes) notes = make();
  return notes;
}

SharedResourcePtr SharedResourceRegistry::Find(const Obj& obj) {
  const auto found = m_entries.find(obj.GetDirect(false));
  if (found == m_entries.end()) return {};
  found->second.usage = 1;
  return found->second.handle;
}

SharedResourcePtr SharedResourceRegistry::Register(std::unique_ptr<SharedResource> impl) {
  const Obj* const key = impl->GetSDFObj()->GetDirect();
  const auto found = m_entries.find(key);
  if (found != m_entries.end()) return found->second.handle;
  SharedResourcePtr handle(std::make_shared<SharedResourcePtr::Holder>(std::move(impl)));
  // Scalars can't report their end, so their resources belong to the handles alone.
  if (!key->IsContainer()) return handle;
  // A function can be made of thousands, which all stay in use. Looking at all for each takes quadratic time.
  const std::size_t count = m_entries.size();
  if (count > s_max_idle_entries && count % (count / s_entries_for_look + 1) == 0) EvictIdle();
  m_entries.emplace(key, Entry{handle});
  static_cast<const Container*>(key)->SetHasSharedResource(true);
  return handle;
}

void SharedResourceRegistry::EvictIdle() {
  auto idle = m_entries.end();
  for (auto entry = m_entries.begin(); entry != m_entries.end(); ++entry) {
    if (entry->second.handle.m_holder.use_count() > 1) continue;
    --entry->second.usage;
    if (idle == m_entries.end() || entry->second.usage < idle->second.usage) idle = entry;
  }
  if (idle == m_entries.end()) return;
  const Obj* const obj = idle->first;
  // The resource may hold others whose release looks at the entries, so its own goes first.
  const SharedResourcePtr evicted = std::move(idle->second.handle);
  m_entries.erase(idle);
  UpdateMark(obj);
}

std::shared_ptr<void>& SharedResourceRegistry::GetNotes(const Container& obj) {
  if (!m_notes.contains(&obj) && (m_notes.size() + 1) % s_notes_between_drops == 0) DropIdleNotes();
  obj.SetHasSharedResource(true);
  return m_notes[&obj];
}

void SharedResourceRegistry::DropIdleNotes() {
  for (auto next = m_notes.begin(); next != m_notes.end();) {
    const auto notes = next++;
    if (notes->second.use_count() > 1) continue;
    const Obj* const obj = notes->first;
    m_notes.erase(notes);
    UpdateMark(obj);
  }
}

void SharedResourceRegistry::UpdateMark(const Obj* obj) const {
  static_cast<const Container*>(obj)->SetHasSharedResource(m_entries.contains(obj) || m_notes.contains(obj));
}

void SharedResourceRegistry::Detach(SharedResourcePtr& handle) {
  const std::unique_ptr<SharedResource> resource = std::move(handle.m_holder->owned);
  handle.m_holder->impl = nullptr;
}

void SharedResourceRegistry::Clear() {
  const std::lock_guard lock(GetResourceMutex());
  std::map<const Obj*, Entry> entries;
  entries.swap(m_entries);
  for (auto& [obj, notes] : std::exchange(m_notes, {})) UpdateMark(obj);
  for (auto& [obj, entry] : entries) UpdateMark(obj);
  for (auto& [obj, entry] : entries) Detach(entry.handle);
}

void SharedResourceRegistry::Forget(const Obj& obj) {
  const std::lock_guard lock(GetResourceMutex());
  const bool had_notes = m_notes.erase(&obj) > 0;
  auto entry = m_entries.extract(&obj);
  // The object may live on, and must not report its end to a registry that is gone by then.
  if (had_notes || entry) UpdateMark(&obj);
  if (entry) Detach(entry.mapped().handle);
}

}  // namespace flx::SDF
