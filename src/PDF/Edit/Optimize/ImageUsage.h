#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::optimizer {

struct ImageUse {
  // The indirect object, which stays when the image is replaced.
  SDF::Obj* image = nullptr;
  // The largest that it is drawn at, in points: the side of a square with the same diagonal.
  double size = 0;
  // It is the /Mask or /SMask of another image.
  bool is_mask = false;
};

// The images that a document draws, with their masks.
class ImageUsage {
public:
  // For images that must keep all their pixels.
  static constexpr double s_unknown_size = -1;

  void Record(SDF::Obj& image, double size, bool is_page_included);
  // By object number, those of included pages, without the ones that are also drawn where nobody looked.
  std::vector<ImageUse> Select(const std::function<bool(const SDF::Obj&)>& has_unseen_use) const;

private:
  struct Entry {
    ImageUse use;
    bool is_included = false;
    bool has_unknown_size = false;
  };
  Entry& RecordUse(SDF::Obj& image, double size, bool is_page_included);

  std::map<std::uint32_t, Entry> m_entries;
};

}  // namespace flx::PDF::optimizer
