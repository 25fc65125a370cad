#pragma once
#include <cstdint>
#include <memory>
#include <span>

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

struct Imbalance {
  // How many more states the content restores than it has saved, at the worst place.
  std::size_t surplus_restores = 0;
  // How many it leaves saved, once those are made up for.
  std::size_t open_saves = 0;
};
Imbalance CountPageImbalance(const SDF::Obj& page);

// These give a page a new content stream, which they return. The encoder may be null. Other pages that shared
// the old /Contents stay as they are.
SDF::Obj* ReplacePageContent(SDF::Obj& page, std::span<const std::uint8_t> content,
                             std::unique_ptr<Filters::Filter> encoder);
// Content that is added must leave the graphics state as it found it.
SDF::Obj* AddPageContentBehind(SDF::Obj& page, std::span<const std::uint8_t> content,
                               std::unique_ptr<Filters::Filter> encoder);
// It starts in the default state, whatever the old content leaves behind.
SDF::Obj* AddPageContentOver(SDF::Obj& page, std::span<const std::uint8_t> content,
                             std::unique_ptr<Filters::Filter> encoder);

}  // namespace flx::PDF
