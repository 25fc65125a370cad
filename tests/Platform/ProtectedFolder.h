#pragma once
#include <filesystem>
#include <string>

#include <gtest/gtest.h>
#include <unistd.h>

namespace flx {

// Makes a folder one whose files can be changed but not replaced, for everybody.
class ProtectedFolder {
public:
  explicit ProtectedFolder(const std::string& path) : m_path(path) {
    std::filesystem::permissions(path, std::filesystem::perms(0555));
    // The superuser may do anything.
    EXPECT_EQ(seteuid(m_user == 0 ? 65534 : m_user), 0);
  }
  ProtectedFolder(const ProtectedFolder&) = delete;
  ProtectedFolder& operator=(const ProtectedFolder&) = delete;
  ~ProtectedFolder() {
    EXPECT_EQ(seteuid(m_user), 0);
    std::filesystem::permissions(m_path, std::filesystem::perms(0755));
  }

private:
  const std::string m_path;
  const uid_t m_user = geteuid();
};

}  // namespace flx
