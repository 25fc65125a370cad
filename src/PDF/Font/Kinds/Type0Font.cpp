/*
 * Turns the bytes of composite text into codes and CIDs through a CMap, and leaves glyphs and
 * widths to a descendant CID font. The constructor loads the CMap first, because the descendant is
 * then told the writing direction that the CMap gives. In strict mode the needed entries are read
 * straight from the dictionary; otherwise gaps are filled with defaults. Text is looked for in
 * several sources in turn, and outlines rely on that text as soon as the descendant has no font
 * program.
 */
#include "PDF/Font/Kinds/Type0Font.h"

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "PDF/Font/Creation/PairCodes.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Font/Kinds/CIDFont.h"
#include "PDF/Font/Kinds/GBKFont.h"
#include "PDF/Font/Substitutes/FontSubst.h"
#include "SDF/Dict.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {
using SDF::Obj;

namespace {

// The codes from here on have no room in the private use area.
constexpr std::uint32_t s_private_use_size = 6399;

template <class Impl>
Font MakeUnregistered(Obj* dict) {
  // The cast picks the assignment of the base class, so that the new object goes straight into the
  // default-made handle.
  Font font;
  static_cast<SDF::SharedResourcePtr&>(font) =
      SDF::SharedResourcePtr::MakeUnregistered(std::make_unique<Impl>(dict));
  return font;
}

// Makes a CID font of whatever is there, if need be of the Type 0 font's own entries.
Font MakeDescendant(Obj* font_dict) {
  Obj* dict = font_dict->FindObj(SDF::e_DescendantFonts);
  if (dict && dict->IsArray() && dict->Size() > 0) dict = dict->GetAt(0);
  // An empty array or a first element of another type falls back to the font's own dictionary. A
  // dictionary given directly, without an array around it, is used as it is.
  if (!dict || !dict->IsDict()) dict = font_dict;
  const Font::Type type = FontImpl::GetTypeFromSubtype(dict);
  if (type == Font::e_CIDType0 || type == Font::e_CIDType2) return Font(dict);
  return MakeUnregistered<CIDType2Font>(dict);
}

// These tell the text even where the font names no collection, or the wrong one.
bool HasUnicodeCodes(const CMap& cmap) {
  const std::string name = cmap.GetName();
  // "UniJIS-UTF16-H" passes, while "UniJIS-UTF8-H" and "Adobe-Japan1-UCS2" do not.
  return name.starts_with("Uni") && (name.find("-UCS2-") != name.npos || name.find("-UTF16-") != name.npos);
}

}  // namespace

Type0Font::Type0Font(Obj* font_dict) : FontImpl(font_dict) {
  Obj* const encoding =
      IsStrict() ? font_dict->Get(SDF::e_Encoding).Value() : font_dict->FindObj(SDF::e_Encoding);
  mp_cmap = encoding ? LoadCMap(encoding) : CMap::CreateFromName("Identity-H");

  m_descendant =
      IsStrict() ? Font(font_dict->Get(SDF::e_DescendantFonts).Value()->GetAt(0)) : MakeDescendant(font_dict);
  // Has to come after the CMap is loaded, since the direction is read from it. Without a CMap the
  // mode is horizontal.
  m_descendant.SetHMode(IsHorizontalMode());
  const Obj* const descendant = m_descendant.GetSDFObj();
  if (IsStrict()) {
    const Obj& info = *descendant->Get(SDF::e_CIDSystemInfo).Value();
    // The strings are not used here; the reads only check that both entries are there.
    for (const SDF::StdName key : {SDF::e_Registry, SDF::e_Ordering}) info.Get(key).Value()->GetBuffer();
  }
  m_ordering = GetOrdering(descendant);
}

// Each initializer after the second reads mp_entries, so that member must stay declared ahead of
// them. The fallbacks of the other constructor are absent: the entries must hold an encoding and a
// descendant.
Type0Font::Type0Font(Obj* font_dict, std::unique_ptr<Obj> entries)
    : FontImpl(font_dict),
      mp_entries(std::move(entries)),
      mp_cmap(LoadCMap(mp_entries->FindObj(SDF::e_Encoding))),
      m_descendant(MakeUnregistered<CIDType0Font>(mp_entries->FindObj(SDF::e_DescendantFonts)->GetAt(0))),
      m_ordering(GetOrdering(m_descendant.GetSDFObj())) {}

std::unique_ptr<Type0Font> Type0Font::ForGBKFont(Obj* font_dict) {
  auto entries = std::make_unique<SDF::Dict>();
  DescribeAsType0(*font_dict, *entries);
  // The constructor is private, out of reach for std::make_unique.
  return std::unique_ptr<Type0Font>(new Type0Font(font_dict, std::move(entries)));
}

std::string Type0Font::GetOrdering(const Obj* descendant_dict) {
  const CIDSystemInfo info = ReadCIDSystemInfo(descendant_dict);
  // "Adobe" and "Japan1" give "Adobe-Japan1". If either is missing, the empty result matches no
  // collection in GetCollectionText.
  return info.registry && info.ordering ? *info.registry + "-" + *info.ordering : "";
}

const FontImpl& Type0Font::GetGlyphSource() const {
  const FontImpl* const mp_impl = m_descendant.GetImpl();
  FLX_CHECK(mp_impl, "Bad font");
  return *mp_impl;
}

bool Type0Font::IsHorizontalMode() const { return !mp_cmap || mp_cmap->IsHorizontal(); }

int Type0Font::MapToCID(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& cid) const {
  if (mp_cmap) return mp_cmap->Decode(data, size, code, cid);
  // Consumes one byte even without a CMap, so that a caller stepping through a string still moves
  // on.
  code = cid = 0;
  return 1;
}

std::uint32_t Type0Font::MapToCID(std::uint32_t code) const { return mp_cmap ? mp_cmap->Lookup(code) : 0; }

const GlyphNameTable& Type0Font::GetEncoding() const {
  FLX_CHECK(false, "GetEncoding() can't be applied to Type0 font.");
}

const CMap* Type0Font::GetCollectionText() const {
  const auto load = [this]() -> std::shared_ptr<const CMap> {
    for (const char* const collection : {"Adobe-GB1", "Adobe-CNS1", "Adobe-Japan1", "Adobe-Korea1"})
      if (m_ordering == collection) return CMap::CreateFromName(m_ordering + "-UCS2");
    return nullptr;
  };
  return m_ucs2_cmap.Get(load).get();
}

// The last parameter is ignored: /ToUnicode is tried whatever the caller asks. Pair codes go
// first, and a made-up character is the last resort.
bool Type0Font::MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count, bool) const {
  if (capacity < 1) return false;
  if (const std::u32string pair_text = FindPairText(m_descendant.GetSDFObj(), code); !pair_text.empty()) {
    count = 0;
    // A character may take two UTF-16 units, so the room left is worked out anew from count each
    // time.
    for (const char32_t character : pair_text)
      count += static_cast<int>(Uni::CodePoint_to_UTF16Nat(character, text + count, capacity - count));
    if (count > 0) return true;
  }
  const CMap* const to_unicode = LoadToUnicode();
  if (to_unicode && MapThrough(*to_unicode, code, text, capacity, count)) return true;
  const CMap* const collection = GetCollectionText();
  // This CMap is keyed by CID, unlike /ToUnicode, which takes the code itself.
  if (collection && MapThrough(*collection, MapToCID(code), text, capacity, count)) return true;
  if (mp_cmap && code <= 0xFFFF && HasUnicodeCodes(*mp_cmap)) {
    text[0] = static_cast<char16_t>(code);
    count = 1;
    return true;
  }
  // Code 6398 still gets its own private use character; code 6399 already becomes U+FFFD.
  return MapToStandIn(code < s_private_use_size ? s_private_use_area + code : u'\uFFFD', text, count);
}

bool Type0Font::GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                             bool code_is_glyph_index, std::uint32_t* out_glyph_index) const {
  const FontImpl& descendant = GetGlyphSource();
  const std::uint32_t cid = MapToCID(code);
  if (descendant.LoadFontFace())
    return descendant.GetGlyphPath(cid, outline, conics_to_cubics, code_is_glyph_index, out_glyph_index);

  // A substitute knows characters, not CIDs. Without one, the CID may be the glyph index in the very same
  // font.
  const std::u32string pair_text = FindPairText(m_descendant.GetSDFObj(), code);
  if (pair_text.size() > 1) return descendant.LoadSubstFace().GetSyllablePath(pair_text, outline);
  char16_t text[2] = {};
  int count = 0;
  const bool is_known = MapToUnicode(code, text, 2, count, true) && count > 0;
  // Unknown text sends the CID as a glyph index. The second argument stays the CID in both cases,
  // because the width is looked up by it.
  return descendant.LoadSubstFace().GetGlyphPath(is_known ? Uni::GetFirstCharacter({text, 2}) : cid, cid,
                                                 !is_known, outline, conics_to_cubics);
}

}  // namespace flx::PDF::Fnt
