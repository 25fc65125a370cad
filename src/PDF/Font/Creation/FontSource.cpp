/*
 * Opens a font program from a path, a filter or memory, and stores it in a document. The
 * constructors gather the bytes; Open then takes one member out of a collection, makes the
 * FreeType face and picks the name, or throws. The key, the descriptor and the embedded program
 * are derived from these bytes and that face, which stay the same afterwards.
 */
#include "PDF/Font/Creation/FontSource.h"

#include <string_view>

#include <freetype/freetype.h>
#include <freetype/ftfntfmt.h>
#include <zlib.h>

#include "Common/Text/UString.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/StdFile.h"
#include "FontSupport/FontCommon.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/FontUtil.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Fnt {

namespace {

// FreeType also reads fonts with other outlines, and fonts packed for the web.
bool IsPlainTrueType(FT_Face face, std::span<const std::uint8_t> bytes) {
  // The first byte is 0 for the version 0x00010000 and t for the tag "true", but w for a web font.
  // The bytes must not be empty, which Open has checked.
  return std::string_view(FT_Get_Font_Format(face)) == "TrueType" && (bytes[0] == 0 || bytes[0] == 't');
}

}  // namespace

std::string ChooseFontName(FT_Face face) {
  if (const char* const name = FT_Get_Postscript_Name(face)) return name;
  std::string family = face->family_name ? face->family_name : "TimesNewRoman";
  std::erase(family, ' ');
  return family;
}

FontSource::FontSource(const FontMaker& maker, const UString& path, std::uint32_t collection_index)
    : m_maker(maker), m_path(path.ConvertToAscii()) {
  Filters::StdFile file(path, Filters::StdFile::e_read_mode);
  m_bytes.reserve(Filters::SeekableFilterLength(file));
  Filters::FilterReader(file).ReadAll(m_bytes);
  Open(collection_index);
}

FontSource::FontSource(const FontMaker& maker, Filters::Filter& input, std::uint32_t collection_index)
    : m_maker(maker) {
  Filters::FilterReader(input).ReadAll(m_bytes);
  Open(collection_index);
}

FontSource::FontSource(const FontMaker& maker, std::span<const std::uint8_t> bytes)
    : m_maker(maker), m_bytes(bytes.begin(), bytes.end()) {
  Open(0);
}

void FontSource::Fail(const char* condition, const char* message) const {
  throw Common::Exception(condition, __LINE__, m_maker.file, m_maker.building, message);
}

void FontSource::Open(std::uint32_t collection_index) {
  const auto refuse = [&](const char* condition) {
    throw Common::Exception(condition, __LINE__, m_maker.file, m_maker.opening,
                            "The font file could not be opened or read");
  };
  if (m_bytes.empty()) refuse("font_sz>0");
  if (FontSupport::IsFontCollection(m_bytes)) {
    std::vector<std::uint8_t> member;
    FontSupport::ExtractTtfFromTtc(m_bytes, member, collection_index);
    m_bytes = std::move(member);
    // Members of one file would all share its path. Without the path, GetKey goes by the size and
    // checksum of the member.
    m_path.clear();
  }
  // FreeType itself doesn't copy the bytes of a memory face, so m_bytes must stay as it is from
  // here on. It is declared before mp_face and thus outlives it.
  mp_face = FT::GetGlobalFreeTypeLibrary().OpenMemoryFace(m_bytes);
  if (!mp_face) refuse("!error");
  if (!FontSupport::HasOutlines(GetFace())) Fail("!error", "There was an error reading the font");
  m_name = ChooseFontName(GetFace());
}

std::string FontSource::GetKey() const {
  const std::string key = m_name + '_' + (mp_face->style_name ? mp_face->style_name : "") + '_';
  if (!m_path.empty()) return key + m_path;
  return key + std::to_string(m_bytes.size()) + '_' +
         std::to_string(crc32_z(0, m_bytes.data(), m_bytes.size()));
}

SDF::Obj* FontSource::CreateDescriptor(SDF::SDFDoc& doc) const {
  SDF::Obj* const descriptor = doc.CreateIndirectDict();
  PutFaceMetrics(GetFace(), *descriptor);
  descriptor->PutName(SDF::e_FontName, m_name);
  return descriptor;
}

void FontSource::EmbedAsTrueType(SDF::Obj& font_dict, SDF::Obj& descriptor, bool subset) const {
  // No file may have any other program under this key, and the subset comes with one of its own.
  subset = subset || !IsPlainTrueType(GetFace(), m_bytes);
  SDF::SDFDoc& doc = *font_dict.GetDoc();
  // A subset is stored unpacked, as the next save cuts it down anyway. Web fonts and fonts with
  // CFF outlines go this way too, even if the caller wanted the whole program.
  SDF::Obj* const program = subset ? doc.CreateIndirectStream(m_bytes) : CreateFlateStream(doc, m_bytes);
  // /Length1 is the size before packing, whichever stream was made.
  program->PutNumber(SDF::e_Length1, static_cast<double>(m_bytes.size()));
  descriptor.Put(SDF::e_FontFile2, program);
  if (subset) font_dict.PutArray(SDF::e_private_Subst);
}

}  // namespace flx::PDF::Fnt
