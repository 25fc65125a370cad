/*
 * Checks fonts against the rules of the wanted part and level, reporting each fault and mending
 * some in the font's dictionaries. CheckFont looks for a program first and then branches by font
 * type: glyph lists for Type 1 subsets, encodings for TrueType, and the CMap, glyph map and glyph
 * list for composite fonts. Its result tells whether the font can stay as it is, so some faults
 * are reported without making it false. CheckToUnicode is independent of that and asks whether the
 * codes have a known meaning without a /ToUnicode stream.
 */
#include "PDF/PDFA/Checks/FontChecks.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/Kinds/CIDFont.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::IsNamed;
using SDF::Obj;

// --- Encodings

bool IsIdentityCMap(const Obj* encoding) {
  return IsNamed(encoding, "Identity-H") || IsNamed(encoding, "Identity-V");
}

bool IsLatinEncoding(const Obj* encoding) {
  return IsNamed(encoding, "WinAnsiEncoding") || IsNamed(encoding, "MacRomanEncoding");
}

bool IsListedName(std::string_view glyph_name) { return !Fnt::GlyphNameToUnicode(glyph_name).empty(); }

bool IsSymbolName(std::string_view glyph_name) {
  const Fnt::GlyphNameTable& names = Fnt::GetEncodingTable(Fnt::e_symbol_encoding);
  return std::any_of(names.begin(), names.end(),
                     [&](const char* name) { return name && name == glyph_name; });
}

// Looks at the names of the whole encoding, not just at /Differences. Codes without a name pass.
template <class Predicate>
bool HasOnlyNames(const Font& font, Predicate is_allowed) {
  const Fnt::GlyphNameTable& names = font.GetEncoding();
  return std::all_of(names.begin(), names.end(), [&](const char* name) { return !name || is_allowed(name); });
}

// --- Composite fonts

struct CharacterCollection {
  // As in "Adobe-Japan1".
  std::string name;
  std::int32_t supplement;
};

Obj& GetRequired(const Obj& dict, SDF::StdName key) { return *dict.Get(key).Value(); }

Obj& GetDescendantDict(const Font& font) {
  return *GetRequired(*font.GetSDFObj(), SDF::e_DescendantFonts).GetAt(0);
}

// Of a CID font or a CMap.
CharacterCollection GetCIDSystemInfo(const Obj& dict) {
  const Obj& info = GetRequired(dict, SDF::e_CIDSystemInfo);
  const auto read_text = [&](SDF::StdName key) {
    const Obj& text = GetRequired(info, key);
    return std::string(text.GetBuffer(), text.GetBuffer() + text.Size());
  };
  return {read_text(SDF::e_Registry) + "-" + read_text(SDF::e_Ordering),
          SDF::GetInteger(&GetRequired(info, SDF::e_Supplement))};
}

// Part 1 accepts just the two identity CMaps by name. For the later parts, the names listed in the
// resource document count too; without that document only the identity CMaps pass.
bool IsPredefinedCMapName(const PDFACheckContext& context, const Obj& encoding) {
  if (IsIdentityCMap(&encoding)) return true;
  if (context.IsPart1() || !encoding.IsName()) return false;
  const SDF::SDFDoc* const resources = SDF::SDFDoc::GetResourceDoc();
  const Obj* const cmaps = resources ? SDF::FindDict(resources->GetTrailer(), "C") : nullptr;
  return cmaps && cmaps->FindObj(encoding.GetName());
}

void CheckCMap(const PDFACheckContext& context, const Font& font) {
  const Obj& descendant = GetDescendantDict(font);
  const CharacterCollection glyphs = GetCIDSystemInfo(descendant);
  Obj& encoding = GetRequired(*font.GetSDFObj(), SDF::e_Encoding);
  // A CMap given by name has no dictionary to compare with the font, so the check ends here.
  if (!encoding.IsStream()) {
    if (!IsPredefinedCMapName(context, encoding)) context.Report(e_cmap_not_embedded);
    return;
  }
  const CharacterCollection codes = GetCIDSystemInfo(encoding);
  // The CMap may not select from another collection, nor from a later supplement than the glyphs
  // have. Supplement 6 in the CMap and 2 in the font is a fault; 2 in the CMap and 6 in the font
  // is fine. The repair takes the font's word, as its glyphs are what there is.
  if ((codes.name != glyphs.name || codes.supplement > glyphs.supplement) &&
      context.Report(e_cid_system_info))
    encoding.PutClone(SDF::e_CIDSystemInfo, descendant.FindObj(SDF::e_CIDSystemInfo));
  // The writing direction can be stated both in the stream's dictionary and in the CMap program,
  // and the two must agree. A mismatch is reported but not mended here.
  const std::shared_ptr<const Fnt::CMap> cmap = Fnt::CMap::Create(&encoding);
  if (cmap && cmap->IsHorizontal() != cmap->IsProgramHorizontal()) context.Report(e_cmap_wmode);
}

void CheckCIDToGIDMap(const PDFACheckContext& context, const Font& font) {
  if (font.GetDescendant().GetType() != Font::e_CIDType2) return;
  Obj& descendant = GetDescendantDict(font);
  const Obj* const map = descendant.FindObj(SDF::e_CIDToGIDMap);
  // Any other value is treated like a missing one. Identity is what PDF assumes without the entry,
  // so writing it down for a missing map selects the same glyphs.
  if (IsNamed(map, "Identity") || (map && map->IsStream())) return;
  if (context.Report(e_no_cid_to_gid_map, &descendant)) descendant.PutName(SDF::e_CIDToGIDMap, "Identity");
}

// --- TrueType fonts

bool CheckSymbolicEncoding(const PDFACheckContext& context, const Font& font) {
  const Obj* const encoding = font.GetSDFObj()->FindObj(SDF::e_Encoding);
  if (encoding) context.Report(e_symbolic_encoding, encoding);
  std::uint32_t count = 0, flags = 0;
  font.GetCmapInfo(count, flags);
  // With several cmaps it is open which one the codes go through. A single one settles that, and
  // after part 1 a Windows symbol cmap does too: a font with three cmaps, one of them of that
  // kind, fails in part 1 and passes in part 2. Without a program there are none to judge, and
  // CheckFont has reported that already.
  const bool is_clear =
      count == 1 || !HasProgram(font) || (!context.IsPart1() && (flags & Font::e_windows_symbol_cmap) != 0);
  if (!is_clear) context.Report(e_symbolic_cmap_count, encoding);
  return is_clear && !encoding;
}

bool CheckNonsymbolicEncoding(const PDFACheckContext& context, const Font& font) {
  const Obj* const encoding = font.GetSDFObj()->FindObj(SDF::e_Encoding);
  if (IsLatinEncoding(encoding)) return true;
  if (encoding && encoding->IsDict() && IsLatinEncoding(encoding->FindObj(SDF::e_BaseEncoding))) {
    // Without /Differences the base encoding says everything. With it, glyphs are found by way of
    // Unicode, so the program needs a Windows Unicode cmap and each name must have a Unicode
    // value.
    if (!encoding->FindObj(SDF::e_Differences)) return true;
    std::uint32_t count = 0, flags = 0;
    font.GetCmapInfo(count, flags);
    if ((flags & Font::e_windows_unicode_cmap) != 0 && HasOnlyNames(font, IsListedName)) return true;
  }
  context.Report(e_nonsymbolic_encoding, encoding);
  return false;
}

// --- Subsets

// A font that doesn't claim to be a subset needs no list of its glyphs.
void RemoveSubsetTag(const Font& font, Obj& descriptor) {
  // The part after the plus sign is kept: "ABCDEF+Sample" becomes "Sample".
  if (const char* const tag_end = std::strchr(font.GetFamilyName(), '+'))
    descriptor.PutName(SDF::e_FontFamily, tag_end + 1);
  const char* tag_end = std::strchr(font.GetName(), '+');
  // A composite font may carry the tag on its descendant alone.
  if (!tag_end && !font.IsSimple()) tag_end = std::strchr(font.GetDescendant().GetName(), '+');
  if (!tag_end) return;
  // One name goes to the font, its descendant and the descriptor, so that they still agree
  // afterwards.
  const SDF::Name name(tag_end + 1);
  font.GetSDFObj()->PutName(SDF::e_BaseFont, name);
  if (!font.IsSimple()) GetDescendantDict(font).PutName(SDF::e_BaseFont, name);
  descriptor.PutName(SDF::e_FontName, name);
}

// PDF/A-1 asks a subset for the list of its glyphs; the later parts only ask that it be right. Null when
// there is none of the right type.
const Obj* CheckGlyphList(const PDFACheckContext& context, Obj& descriptor, SDF::StdName key, Obj::Type type,
                          ErrorCode when_absent) {
  // A list of the wrong type that gets erased is then treated as absent, so part 1 reports that as
  // well. If it isn't to be repaired, the first report is the only one.
  const Obj* const list = descriptor.FindObj(key);
  if (list && list->GetType() == type) return list;
  if (list) {
    if (!context.Report(e_corrupt_document, list)) return nullptr;
    descriptor.Erase(key);
  }
  if (context.IsPart1()) context.Report(when_absent, &descriptor);
  return nullptr;
}

void CheckCharSet(const PDFACheckContext& context, const Font& font) {
  Obj* const descriptor = font.GetDescriptor();
  CheckGlyphList(context, SDF::Require(descriptor), SDF::e_CharSet, Obj::e_string, e_no_char_set);
  if (!context.IsConverting()) return;
  // Nobody has compared the list with the program.
  if (context.IsPart1()) return RemoveSubsetTag(font, *descriptor);
  // The later parts don't ask for the list, so dropping it leaves nothing that could be wrong.
  descriptor->Erase(SDF::e_CharSet);
}

// Compares two bit sets with one bit for each CID: the glyphs the program has and those the list
// names.
bool IsCIDSetComplete(const Font& font) {
  const Font descendant = font.GetDescendant();
  const auto& cid_font = dynamic_cast<const Fnt::CIDFont&>(*descendant.GetImpl());
  const std::vector<std::uint8_t> present = Fnt::BuildCIDSet(cid_font.GetPresentGlyphs(font, true));
  std::vector<std::uint8_t> listed = Fnt::ReadCIDSet(cid_font);
  // The list may be shorter or longer than needed. Missing bytes become zero, which means not
  // listed; surplus ones are cut off, so extra glyphs at the end don't count as a fault.
  listed.resize(present.size());
  // Finds bits that are needed but not listed. Needed 0xC0 against listed 0x80 leaves 0x40, so the
  // list is incomplete; against 0xE0 nothing is left, and the extra bit does no harm.
  return std::equal(present.begin(), present.end(), listed.begin(),
                    [](std::uint8_t needed, std::uint8_t has) { return (needed & ~has) == 0; });
}

void CheckCIDSet(const PDFACheckContext& context, const Font& font) {
  Obj& descriptor = SDF::Require(font.GetDescriptor());
  const Obj* const list = CheckGlyphList(context, descriptor, SDF::e_CIDSet, Obj::e_stream, e_no_cid_set);
  // Must be known before a conversion erases the list below.
  const bool is_complete = list && IsCIDSetComplete(font);
  if (list && !is_complete) context.Report(e_cid_set_incomplete, &descriptor);
  if (!context.IsConverting()) return;
  // The later parts can do without the list even when it is right. Part 1 keeps a complete one,
  // and otherwise the font stops calling itself a subset.
  if (!context.IsPart1()) return descriptor.Erase(SDF::e_CIDSet);
  if (!is_complete) RemoveSubsetTag(font, descriptor);
}

// --- Unicode

bool SimpleCodesAreKnown(const PDFACheckContext& context, const Font& font, const Obj* encoding) {
  // These encodings give each code a fixed character, whatever the font type. Otherwise a TrueType
  // font must be nonsymbolic, and a Type 1 font must use glyph names with a known meaning. Other
  // simple fonts, such as Type 3, fail without such an encoding.
  if (IsLatinEncoding(encoding) || IsNamed(encoding, "MacExpertEncoding")) return true;
  if (font.GetType() == Font::e_TrueType) return !font.IsSymbolic();
  return font.GetType() == Font::e_Type1 && HasOnlyNames(font, [&](std::string_view name) {
           return Fnt::IsStandardGlyphName(name) || IsSymbolName(name) ||
                  (!context.IsPart1() && IsListedName(name));
         });
}

bool CompositeCodesAreKnown(const PDFACheckContext& context, const Font& font, const Obj* encoding) {
  if (context.IsPart1() && IsIdentityCMap(encoding)) return true;
  // Has to come before the descendant is looked up, which other fonts don't have.
  if (font.GetType() != Font::e_Type0) return false;
  const std::string collection = GetCIDSystemInfo(GetDescendantDict(font)).name;
  // The CIDs of these collections have published Unicode values, so the collection alone tells
  // what a code means. The supplement doesn't matter here.
  for (const char* const known : {"Adobe-GB1", "Adobe-CNS1", "Adobe-Japan1", "Adobe-Korea1"}) {
    if (collection == known) return true;
  }
  return font.GetDescendant().GetType() == Font::e_CIDType2 && !font.IsSymbolic();
}

}  // namespace

void CheckToUnicode(const PDFACheckContext& context, const Font& font) {
  const Obj* const dict = font.GetSDFObj();
  // Level B asks nothing about the meaning of text. A /ToUnicode stream settles the matter by
  // being there; its content isn't read here.
  if (GetLetter(context.GetLevel()) == 'B' || SDF::FindStream(dict, SDF::e_ToUnicode)) return;
  const auto codes_are_known = font.IsSimple() ? SimpleCodesAreKnown : CompositeCodesAreKnown;
  if (!codes_are_known(context, font, dict->FindObj(SDF::e_Encoding))) context.Report(e_no_to_unicode, dict);
}

bool CheckFont(const PDFACheckContext& context, const Font& font) {
  const bool has_program = HasProgram(font);
  if (!has_program) context.Report(e_font_not_embedded, font.GetSDFObj());
  const bool is_subset = has_program && font.IsSubsetted();
  switch (font.GetType()) {
    case Font::e_Type1:
      if (is_subset) CheckCharSet(context, font);
      return has_program;
    case Font::e_TrueType:
      // The encoding is checked before has_program is looked at, so that its faults are reported
      // even for a font without a program.
      return (font.IsSymbolic() ? CheckSymbolicEncoding : CheckNonsymbolicEncoding)(context, font) &&
             has_program;
    case Font::e_Type0:
      CheckCMap(context, font);
      CheckCIDToGIDMap(context, font);
      // In a composite font the descendant holds the glyphs, so it is asked whether it is a
      // subset, not the font itself.
      if (has_program && font.GetDescendant().IsSubsetted()) CheckCIDSet(context, font);
      return has_program;
    default:
      return has_program;
  }
}

bool HasProgram(const Font& font) { return font.GetImpl()->HasSuitableProgram(); }

}  // namespace flx::PDF::PDFA
