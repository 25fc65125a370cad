#pragma once
#include <cstdint>
#include <string_view>

#include "FontSupport/FontFinders.h"

namespace flx::Layout {
class ChunkedFileContainer;

// Gives out the fonts of a container by their styled names, such as "DejaVu Sans Bold". The container
// outlives the library of the faces.
class PackedFontLibrary : public FontSupport::iFontProvider {
public:
  PackedFontLibrary(ChunkedFileContainer& container, FT::FreeTypeLibrary& library)
      : m_container(container), m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontSupport::FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "PackedFontLibrary"; }

private:
  ChunkedFileContainer& m_container;
  FT::FreeTypeLibrary& m_library;
};

// The same for the fonts of the engine's own resources, which only measure text.
class BoxFontLibrary final : public PackedFontLibrary {
public:
  using PackedFontLibrary::PackedFontLibrary;
  std::string_view GetProviderName() const override { return "BoxFontLibrary"; }
};

// Gives a free font in place of a well-known one that can't be shipped.
class PluginFontProvider final : public PackedFontLibrary {
public:
  using PackedFontLibrary::PackedFontLibrary;
  FT::FreeTypeFace* FindFont(const FontSupport::FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "PluginFontProvider"; }
};

}  // namespace flx::Layout
