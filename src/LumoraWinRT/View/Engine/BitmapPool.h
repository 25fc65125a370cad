#pragma once
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <vector>

#include <folivex/Xaml/Image.h>

namespace folivex::Internal {

// The memory of tiles that have gone, for those to come. New memory costs more time than most drawing. Safe
// to use from any thread.
class BitmapPool {
public:
  using Pixels = std::vector<std::uint8_t>;

  // A buffer with that capacity, or an empty one.
  Pixels Take(std::size_t bytes);
  void Add(Pixels pixels);
  // Takes the image's bitmap away, and keeps its memory.
  void Recycle(Xaml::Image& image);
  void Clear();
  // Beyond so many bytes the oldest buffers go.
  void SetLimit(std::size_t bytes);

private:
  struct Entry {
    Pixels pixels;
    // How often another size was asked for.
    int age = 0;
  };

  void Trim();

  std::mutex m_mutex;
  // The oldest first.
  std::vector<Entry> m_entries;
  std::size_t m_limit = std::size_t{32} << 20;
};

}  // namespace folivex::Internal
