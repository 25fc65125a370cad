#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>

#include "PDF/Font/Creation/CharCode.h"
#include "SDF/StdName.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

// The objects that the fonts of the kit are made of. All are indirect objects of the document.
namespace flx::PDF::Fnt {

// The font that the document has under this key, or else the one that `create` makes. It gets the key only
// when it is whole, since each save completes the fonts that have one.
SDF::Obj* FindOrAddPrivateFont(SDF::SDFDoc& doc, const std::string& key,
                               const std::function<SDF::Obj*()>& create);

SDF::Obj* CreateFontDict(SDF::SDFDoc& doc, SDF::StdName subtype, const std::string& name);
// Adds the descendant of a Type 0 font to it.
SDF::Obj* CreateDescendantDict(SDF::Obj& type0_font, SDF::StdName subtype);
// Gives a Type 0 font codes of two bytes, each its own CID. Answers the new descendant.
SDF::Obj& PutIdentityEncoding(SDF::Obj& type0_font, SDF::StdName descendant_type);
// For the ordering "Identity".
SDF::Obj* CreateCIDSystemInfo(SDF::SDFDoc& doc, const char* registry);
SDF::Obj* CreateFlateStream(SDF::SDFDoc& doc, std::span<const std::uint8_t> data);

using TextsByCode = std::map<CharCode, std::u16string>;
SDF::Obj* CreateToUnicodeCMap(SDF::SDFDoc& doc, const TextsByCode& texts);
std::string FormatToUnicodeCMap(const TextsByCode& texts);
// For codes of two bytes that are UTF-16 units.
SDF::Obj* CreateIdentityToUnicodeCMap(SDF::SDFDoc& doc);
// An encoding whose codes have one byte and are their own CIDs. CID 0 means a missing glyph, so a font that
// shows code 0 gives it another.
SDF::Obj* CreateOneByteCMap(SDF::SDFDoc& doc, SDF::Obj* system_info, bool shows_code_0);
inline constexpr std::uint16_t s_cid_of_code_0 = 256;

}  // namespace flx::PDF::Fnt
