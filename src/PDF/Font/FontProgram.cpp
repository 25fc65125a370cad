#include "PDF/Font/FontProgram.h"

#include <algorithm>
#include <string_view>

#include FT_FONT_FORMATS_H
#include FT_TRUETYPE_TABLES_H

#include "Filters/FilterReader.h"
#include "SDF/DecodedStreamCache.h"
#include "SDF/Obj.h"

namespace flx::PDF::Fnt {

namespace {

constexpr std::size_t s_max_size_hint = 4 << 20;
constexpr std::size_t s_max_program_size = 256 << 20;
// What is packed tighter holds hardly anything, and a small file can have thousands of it.
constexpr std::size_t s_max_packing = 100, s_unquestioned_size = 1 << 20;
// About what FreeType allocates for a face.
constexpr std::size_t s_face_size = 32 << 10;

constexpr std::size_t s_max_glyph_parts = 1024;
// Only with the last flag does FreeType do without hints in a font that it knows to be tricky.
constexpr FT_Int32 s_unscaled =
    FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP | FT_LOAD_NO_AUTOHINT;

// Loads a TrueType glyph without what it is made of, and then walks over those parts. FreeType would follow
// them however often they multiply. False for a damaged glyph, and for one of too many parts.
bool CheckParts(FT_Face face, std::uint32_t glyph_index, bool& has_parts) {
  std::vector<std::uint32_t> parts;
  for (std::size_t next = 0;; glyph_index = parts[next++]) {
    if (FT_Load_Glyph(face, glyph_index, s_unscaled | FT_LOAD_NO_RECURSE)) return false;
    const FT_UInt count = face->glyph->format == FT_GLYPH_FORMAT_COMPOSITE ? face->glyph->num_subglyphs : 0;
    if (parts.size() + count > s_max_glyph_parts) return false;
    for (FT_UInt i = 0; i < count; ++i) {
      FT_Int part = 0, offset_x = 0, offset_y = 0;
      FT_UInt flags = 0;
      FT_Matrix transform;
      FT_Get_SubGlyph_Info(face->glyph, i, &part, &flags, &offset_x, &offset_y, &transform);
      parts.push_back(part);
    }
    has_parts = !parts.empty();
    if (next == parts.size()) return true;
  }
}

// Empty when there are too many for the stream, or at all.
std::vector<std::uint8_t> ReadProgram(const SDF::Obj& stream, std::size_t size_hint) {
  const std::unique_ptr<Filters::Filter> filter = stream.GetDecodedStream();
  Filters::FilterReader reader(*filter);
  std::vector<std::uint8_t> bytes;
  bytes.reserve(std::min(size_hint, s_max_size_hint));
  const std::size_t max_size =
      std::min(s_max_program_size, s_unquestioned_size + s_max_packing * stream.GetRawStreamLength());
  for (std::array<std::uint8_t, 16384> chunk; const std::size_t count = reader.Read(chunk);) {
    if (bytes.size() + count > max_size) return {};
    bytes.insert(bytes.end(), chunk.begin(), chunk.begin() + count);
  }
  return bytes;
}

}  // namespace

bool FontProgram::Face::SelectCharMap(int index) const {
  return index >= 0 && index < mp_face->num_charmaps && !FT_Set_Charmap(mp_face, mp_face->charmaps[index]);
}

bool FontProgram::Face::LoadGlyph(std::uint32_t glyph_index) const {
  if (m_is_true_type) {
    bool has_parts = false;
    if (!CheckParts(mp_face, glyph_index, has_parts)) return false;
    if (!has_parts) return true;
  }
  return !FT_Load_Glyph(mp_face, glyph_index, s_unscaled);
}

bool FontProgram::Face::LoadHintedGlyph(std::uint32_t glyph_index) const {
  // At one pixel to the unit, hints move the parts of a glyph into place and round nothing away.
  const FT_UShort size = mp_face->units_per_EM;
  if (size == 0 || !LoadGlyph(glyph_index)) return false;
  if (mp_face->size->metrics.y_ppem != size && FT_Set_Pixel_Sizes(mp_face, size, size)) return false;
  // For any other target FreeType ignores the hints that move points sideways.
  return !FT_Load_Glyph(mp_face, glyph_index, FT_LOAD_NO_AUTOHINT | FT_LOAD_NO_BITMAP | FT_LOAD_TARGET_MONO);
}

std::shared_ptr<const FontProgram> FontProgram::Load(const SDF::Obj& stream, std::size_t size_hint) {
  return SDF::DecodedStreamCache::Get<FontProgram>(stream, [&]() -> std::shared_ptr<const FontProgram> {
    auto program = std::make_shared<const FontProgram>(ReadProgram(stream, size_hint));
    return program->m_face_count > 0 ? program : nullptr;
  });
}

FontProgram::FontProgram(std::vector<std::uint8_t> bytes) : m_bytes(std::move(bytes)) {
  if (m_bytes.empty() || !OpenAnotherFace(0)) return;
  m_is_true_type = FT_Get_Font_Format(m_slots[0].face.get()) == std::string_view("TrueType");
  if (const FT_CharMap map = GetInfo().charmap) m_unicode_char_map = FT_Get_Charmap_Index(map);
}

FontProgram::Face FontProgram::Borrow() const {
  // Starting where they last found room keeps threads on faces of their own.
  static thread_local std::size_t last_slot = 0;
  for (;;) {
    const std::size_t count = m_face_count.load(std::memory_order_acquire);
    for (std::size_t i = 0; i < count; ++i) {
      const std::size_t index = (last_slot + i) % count;
      std::unique_lock lock(m_slots[index].mutex, std::try_to_lock);
      if (!lock) continue;
      if (i > 0) last_slot = index;
      return {m_slots[index].face.get(), m_is_true_type, std::move(lock)};
    }
    if (count == s_max_faces || !OpenAnotherFace(count)) {
      Slot& slot = m_slots[last_slot % count];
      return {slot.face.get(), m_is_true_type, std::unique_lock(slot.mutex)};
    }
    last_slot = count;
  }
}

bool FontProgram::OpenAnotherFace(std::size_t index) const {
  Slot& slot = m_slots[index];
  const std::lock_guard lock(slot.mutex);
  if (slot.face) return true;
  slot.face = FT::GetGlobalFreeTypeLibrary().OpenMemoryFace(m_bytes);
  if (slot.face) m_face_count.store(index + 1, std::memory_order_release);
  return slot.face != nullptr;
}

std::vector<FT_CharMap> FontProgram::GetOwnCharMaps() const {
  std::vector<FT_CharMap> maps(GetInfo().charmaps, GetInfo().charmaps + GetInfo().num_charmaps);
  if (FT_IS_SFNT(&GetInfo())) std::erase_if(maps, [](FT_CharMap map) { return FT_Get_CMap_Format(map) < 0; });
  return maps;
}

std::size_t FontProgram::GetByteSize() const { return m_bytes.capacity() + s_face_size; }

}  // namespace flx::PDF::Fnt
