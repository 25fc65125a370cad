/*
 * Finds activation factories by class name and exports the lookup with C linkage. Each ClassName
 * links itself into a list when constructed, and Find walks that list after running the start-up
 * function once, if one is set.
 */
#include <cstring>
#include <mutex>

#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {
// Constant initialization makes this null before the constructor of any static ClassName runs,
// whatever the order of the files.
constinit const ClassName* s_first_class = nullptr;
using Function = void (*)();
constinit Function s_start = nullptr;
std::once_flag s_started;
}  // namespace

constinit std::atomic<std::int64_t> LiveObject::s_count = 0;

void SetStartUp(void (*start)()) noexcept { s_start = start; }

ClassName::ClassName(const char* name, IActivationFactory& factory)
    : mp_name(name), m_factory(factory), mp_next(s_first_class) {
  s_first_class = this;
}

IActivationFactory* ClassName::Find(const char* name) {
  if (s_start) std::call_once(s_started, s_start);
  // The newest comes first, so of two equal names the later registration is found.
  for (const ClassName* known = s_first_class; known; known = known->mp_next)
    if (std::strcmp(known->mp_name, name) == 0) return &known->m_factory;
  return nullptr;
}

}  // namespace folivex::Internal

extern "C" folivex::HResult DllGetActivationFactory(const char* name, folivex::IActivationFactory** factory) {
  constexpr folivex::HResult class_not_available = 0x80040111;
  if (!factory) return folivex::E_POINTER;
  *factory = name ? folivex::Internal::ClassName::Find(name) : nullptr;
  return *factory ? folivex::S_OK : class_not_available;
}

extern "C" folivex::HResult DllCanUnloadNow() {
  return folivex::Internal::LiveObject::GetCount() == 0 ? 0 : 1;
}
