#pragma once
#include <cstdint>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "SDF/SDFDoc.h"

namespace flx::SDF {

// Reads a linearized file as a viewer does that wants to know which bytes to fetch, and fails the test
// wherever the file breaks its promises.
class LinearizedFile {
public:
  explicit LinearizedFile(std::string file, std::string_view password = {});

  SDFDoc& GetDoc() { return m_doc; }
  // All objects outside of object streams, in their order in the file.
  const std::vector<std::uint32_t>& GetOrder() const { return m_order; }
  std::size_t GetHintedPageCount() const { return m_pages.size(); }

  // What the hints say of a page: how many objects it has for itself, and how many it shares.
  std::size_t CountOwnObjs(std::size_t page) const { return m_pages.at(page).count; }
  std::size_t CountSharedObjs(std::size_t page) const { return m_pages.at(page).refs.size(); }

  struct Thumbnail {
    std::size_t page;
    std::uint32_t first, count;
    bool operator==(const Thumbnail&) const = default;
  };
  std::vector<Thumbnail> GetThumbnails();
  // The first object and how many there are, for /O and /E.
  std::pair<std::uint32_t, std::uint32_t> GetGroup(const char* key);

private:
  struct Page {
    std::uint32_t first = 0, count = 0;
    std::vector<std::uint32_t> refs;
  };
  void FindObjs();
  void ReadPages();
  void ReadSharedObjs();
  void CheckPage(std::size_t index, Obj& page) const;
  std::uint64_t GetLength(std::uint32_t first, std::uint32_t count) const;
  // Where the object would lie without the hint stream.
  std::uint64_t GetHintedOffset(std::uint32_t obj_num) const;

  const std::string m_file;
  SDFDoc m_doc;
  std::vector<std::uint8_t> m_hints;
  std::vector<std::uint32_t> m_order;
  std::uint32_t m_hint_stream = 0;
  std::vector<Page> m_pages;
  // What the places in the list of shared objects mean.
  std::vector<std::uint32_t> m_shared_objs;
};

}  // namespace flx::SDF
