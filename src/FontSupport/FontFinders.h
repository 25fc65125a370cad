#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::FT {
class FreeTypeFace;
class FreeTypeLibrary;
}  // namespace flx::FT

namespace flx::FontSupport {
class FontRequest;

// A source of faces. Callers ask one provider after another until the answer isn't null. The faces belong to
// the provider's library.
class iFontProvider {  // NOLINT(readability-identifier-naming)
public:
  virtual ~iFontProvider() = default;
  // Throws for a file that is there but is no usable font.
  virtual FT::FreeTypeFace* FindFont(const FontRequest& request, std::uint32_t char_size,
                                     std::uint32_t resolution) = 0;
  virtual std::string_view GetProviderName() const = 0;
  virtual FT::FreeTypeFace* FindFontByName(std::string_view /*name*/) { return nullptr; }
};

// Knows the fonts that other providers have found.
class CachedFontFinder final : public iFontProvider {
public:
  explicit CachedFontFinder(FT::FreeTypeLibrary& library) : m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "CachedFontFinder"; }

private:
  FT::FreeTypeLibrary& m_library;
};

// Looks for files such as "Arial Bold.ttf" and "Arial Bold.otf".
class FilenameFontFinder final : public iFontProvider {
public:
  // Each directory ends with its separator.
  FilenameFontFinder(std::vector<std::string> directories, FT::FreeTypeLibrary& library)
      : m_directories(std::move(directories)), m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "FilenameFontFinder"; }

private:
  std::vector<std::string> m_directories;
  FT::FreeTypeLibrary& m_library;
};

// Looks among the installed fonts for one with all characters of the request. It always finds some font for a
// request without characters, as long as any is installed: the family itself, one of the same widths, or one
// that is like it.
class SystemFontProvider final : public iFontProvider {
public:
  explicit SystemFontProvider(FT::FreeTypeLibrary& library) : m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "SystemFontProvider"; }

private:
  FT::FreeTypeLibrary& m_library;
};

}  // namespace flx::FontSupport
