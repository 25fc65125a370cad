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

// Gives a page a new content stream, which these return. The encoder may be null. Other pages that shared the
// old /Contents stay as they are.
namespace flx::PDF {

SDF::Obj* ReplacePageContent(SDF::Obj& page, std::span<const std::uint8_t> content,
                             std::unique_ptr<Filters::Filter> encoder);
// Content that is added must leave the graphics state as it found it.
SDF::Obj* AddPageContentBehind(SDF::Obj& page, std::span<const std::uint8_t> content,
                               std::unique_ptr<Filters::Filter> encoder);
// It starts in the default state, whatever the old content leaves behind.
SDF::Obj* AddPageContentOver(SDF::Obj& page, std::span<const std::uint8_t> content,
                             std::unique_ptr<Filters::Filter> encoder);

}  // namespace flx::PDF
