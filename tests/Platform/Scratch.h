/*
 * Gives a test a folder of its own under the system's temporary directory and deletes it when the
 * object goes.
 */
#pragma once
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace flx {

// A folder for the files of one test, removed with all that is in it.
class Scratch {
public:
  Scratch() {
    // mkdtemp replaces the six X in place, so the name must be writable.
    std::string name = std::filesystem::temp_directory_path() / "lumora-test-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("no scratch folder");
    m_folder = name;
  }
  // A copy would delete the folder while the other still uses it.
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;
  ~Scratch() {
    // Given an error code, remove_all reports a failure there and does not throw it out of the
    // destructor.
    std::error_code ignored;
    std::filesystem::remove_all(m_folder, ignored);
  }

  std::string Path(std::string_view name) const { return m_folder + "/" + std::string(name); }
  // Returns the path.
  std::string Write(std::string_view name, std::string_view contents) const {
    // The temporary stream closes at the end of this statement, so the file is complete when its
    // path is returned.
    std::ofstream(Path(name), std::ios::binary) << contents;
    return Path(name);
  }
  std::string Read(std::string_view name) const {
    std::ifstream file(Path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // What the folder holds, sorted.
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(m_folder))
      names.push_back(entry.path().filename());
    std::sort(names.begin(), names.end());
    return names;
  }

private:
  std::string m_folder;
};

}  // namespace flx
