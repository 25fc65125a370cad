#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace flx::SDF {
class SecurityHandler;

using SecurityHandlerFactory = std::unique_ptr<SecurityHandler> (*)(const char* name, int key_bits,
                                                                    std::uint32_t algorithm_version);

struct SecurityHandlerEntry {
  std::string description;
  SecurityHandlerFactory factory;
};

// The kinds of security handlers, by the name that the Encrypt dictionary has in /Filter. Safe to call from
// any thread.
class SecurityManager {
public:
  static SecurityManager& Instance();

  void RegisterSecurityHandler(const std::string& name, SecurityHandlerEntry entry);
  // Takes /Length and /V of the file. Throws when nobody registered the name.
  std::unique_ptr<SecurityHandler> GetSecurityHandler(const std::string& name, int key_bits,
                                                      std::uint32_t algorithm_version);

private:
  SecurityManager();

  std::mutex m_mutex;
  std::map<std::string, SecurityHandlerEntry> m_entries;
};

}  // namespace flx::SDF
