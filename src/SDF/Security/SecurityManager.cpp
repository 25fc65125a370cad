/*
 * Keeps one table from /Filter names to factories and makes handlers from it, with "Standard"
 * present from the start.
 */
#include "SDF/Security/SecurityManager.h"

#include <utility>

#include "Common/Exception.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::SDF {

SecurityManager::SecurityManager() {
  m_entries["Standard"] = {"Standard Security", CreateDefaultSecurityHandler};
}

SecurityManager& SecurityManager::Instance() {
  // Never destroyed, since documents may still be open while the process ends.
  static SecurityManager& manager = *new SecurityManager;
  return manager;
}

void SecurityManager::RegisterSecurityHandler(const std::string& name, SecurityHandlerEntry entry) {
  const std::lock_guard lock(m_mutex);
  // A name registered before gets the new entry, "Standard" too. Handlers already made aren't
  // affected.
  m_entries[name] = std::move(entry);
}

std::unique_ptr<SecurityHandler> SecurityManager::GetSecurityHandler(const std::string& name, int key_bits,
                                                                     std::uint32_t algorithm_version) {
  SecurityHandlerFactory factory = nullptr;
  {
    // The lock covers only the lookup, so a factory may itself use the manager without a deadlock.
    const std::lock_guard lock(m_mutex);
    if (const auto found = m_entries.find(name); found != m_entries.end()) factory = found->second.factory;
  }
  // A name registered with a null factory ends here too.
  if (!factory) FLX_CHECK(false, "Requested security handler was not found.");
  return factory(name.c_str(), key_bits, algorithm_version);
}

}  // namespace flx::SDF
