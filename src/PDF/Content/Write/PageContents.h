#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

std::vector<SDF::Obj*> GetPageContentStreams(const SDF::Obj& page);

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
// Takes added streams away again, and with the last overlay what protected it from the old content.
void RemovePageContent(SDF::Obj& page, const std::function<bool(const SDF::Obj&)>& must_go);

}  // namespace flx::PDF
