#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "FontSupport/FreeTypeLibrary.h"

namespace flx {
class UString;
}
namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF::Fnt {

// The face's PostScript name or, without one, its family's.
std::string ChooseFontName(FT_FaceRec_* face);

// What a failed creation is reported under. Apps tell failures apart by file and function, and those are
// named after the kind of font.
struct FontMaker {
  const char* file;
  // While the program is opened, and after that.
  const char *opening, *building;
};

// The program that a new font is made from, opened. Of a TrueType collection it is one member.
class FontSource {
public:
  // These throw unless the bytes are a font with outlines. The maker must outlive the source.
  FontSource(const FontMaker& maker, const UString& path, std::uint32_t collection_index = 0);
  FontSource(const FontMaker& maker, Filters::Filter& input, std::uint32_t collection_index = 0);
  FontSource(const FontMaker& maker, std::span<const std::uint8_t> bytes);

  // For what is wrong with an opened program.
  [[noreturn]] void Fail(const char* condition, const char* message) const;

  FT_FaceRec_* GetFace() const { return mp_face.get(); }
  std::span<const std::uint8_t> GetBytes() const { return m_bytes; }
  const std::string& GetName() const { return m_name; }
  // What a document knows the fonts of this program by.
  std::string GetKey() const;

  SDF::Obj* CreateDescriptor(SDF::SDFDoc& doc) const;
  // Stores the program as /FontFile2. With `subset` the font collects the codes shown, and the next save cuts
  // it down to them.
  void EmbedAsTrueType(SDF::Obj& font_dict, SDF::Obj& descriptor, bool subset) const;

private:
  void Open(std::uint32_t collection_index);

  const FontMaker& m_maker;
  std::vector<std::uint8_t> m_bytes;
  // Empty unless the bytes are a whole file.
  std::string m_path;
  FT::FaceHandle mp_face;
  std::string m_name;
};

}  // namespace flx::PDF::Fnt
