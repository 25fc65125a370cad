#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "XPS/PackageWriterContext.h"

namespace flx::PDF {
class ImageBase;
}
namespace flx::SDF {
class Obj;
}

namespace flx::pdf2xps {

using RGB = std::array<std::uint8_t, 3>;

// Of a page that becomes a JPEG image, of 100.
inline constexpr int s_page_quality = 80;

// The images of a document. Each is encoded when it is first asked for: what can't be read fails there, and
// not once pages refer to it.
class ImageParts {
public:
  enum Variant : int {
    // The picture without its mask.
    e_opaque,
    // With its mask as alpha.
    e_with_masks,
    // A stencil in a colour.
    e_stencil,
    // Of a soft mask: black, and as opaque as the mask lets through.
    e_as_alpha
  };

  explicit ImageParts(xps::PackageWriterContext& context) : m_context(context) {}

  struct Entry {
    std::string part_name;
    // In pixels. JPEG data may be larger or smaller than the document says.
    int width = 0, height = 0;
  };
  // The object is that of the image; null for an inline image. Throws for one that can't be read; when it
  // comes again, the name is empty.
  Entry Add(const PDF::ImageBase& image, const SDF::Obj* object, Variant variant, const RGB& color = {});
  // The part's name. Pixels of red, green, blue and alpha, or of gray and alpha.
  std::string AddPixels(std::vector<std::uint8_t>& pixels, int width, int height, int pixel_size);
  // Of a whole page: opaque pixels of blue, green, red and alpha, which are lost.
  std::string AddPage(std::vector<std::uint8_t>& pixels, int width, int height);

  struct Part {
    std::string name;
    std::vector<std::uint8_t> data;
  };
  // The one that has waited longest; none when none does.
  std::optional<Part> TakePending();
  std::size_t CountPending() const { return m_pending.size(); }
  // Forgets those beyond that many, which nothing refers to any more.
  void DropPending(std::size_t count);

private:
  using Key = std::tuple<const SDF::Obj*, Variant, RGB>;
  using Digest = std::array<std::uint8_t, 32>;

  Entry Encode(const PDF::ImageBase& image, Variant variant, const RGB& color);
  std::string Store(std::span<const std::uint8_t> data, xps::PackageWriterContext::PartKind kind);

  xps::PackageWriterContext& m_context;
  std::map<Key, Entry> m_images;
  // By what they are made of.
  std::map<Digest, Entry> m_inline_images;
  std::deque<Part> m_pending;
};

}  // namespace flx::pdf2xps
