/*
 * Turns a font into a composite one that carries its own CFF program with glyphs for just the
 * codes in use. MakeSubset collects outlines, widths and texts from the old font, and
 * CreateEmbeddedFont builds new dictionaries around them. WriteEmbeddedFont then swaps the result
 * into the document, while DocImpl::CompleteLibraryFonts hands it to the edits of a save.
 * CountMissingCharacters reads the same lists of used codes to count the characters that
 * substitute fonts can't show.
 */
#include "PDF/Font/Creation/EmbeddedFontWriter.h"

#include <cstring>
#include <map>
#include <set>

#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Base/Rect.h"
#include "PDF/Base/UnicodeSpace.h"
#include "PDF/Font/Creation/CFFWriter.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/GrowingFont.h"
#include "PDF/Font/Kinds/Type0Font.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Values.h"
#include "SDF/Write/SaveEdits.h"

namespace flx::PDF::Fnt {

using SDF::Obj;

namespace {

// What the new font takes from the old one for the codes in use.
struct Subset {
  std::vector<std::uint8_t> program;
  // Has an entry for each glyph of the program, except for glyph 0 when no code leads to it.
  std::map<std::uint16_t, double> widths_by_cid;
  TextsByCode texts;
};

// Codes that share a CID share its glyph.
std::map<std::uint16_t, std::uint32_t> FindCodesByCID(const Font& font, const CodeSet& codes) {
  std::map<std::uint16_t, std::uint32_t> codes_by_cid;
  for (const CharCode& code : codes) {
    // In a simple font the code itself becomes the CID.
    const std::uint32_t cid = font.IsSimple() ? code.value : font.MapToCID(code.value);
    // Must come before the CID is narrowed to 16 bits, or a larger one would land on another
    // glyph.
    if (cid > (font.IsSimple() ? 0xFF : 0xFFFF)) continue;
    // CID 0 is the glyph for missing characters, so code 0 of a simple font moves to a CID of its
    // own, which PutEncoding takes into account. Of several codes for a CID the first in byte
    // order stays.
    codes_by_cid.emplace(font.IsSimple() && cid == 0 ? s_cid_of_code_0 : cid, code.value);
  }
  return codes_by_cid;
}

TextsByCode FindTexts(const Font& font, const CodeSet& codes) {
  TextsByCode texts;
  for (const CharCode& code : codes) {
    char16_t text[64];
    int count = 0;
    // Codes without a text are left out, so the result can be shorter than the set of codes.
    if (font.MapToUnicode(code.value, text, std::size(text), count) && count > 0)
      texts.emplace_hint(texts.end(), code, std::u16string(text, count));
  }
  return texts;
}

Subset MakeSubset(const Font& font, const CodeSet& codes, const std::string& name_suffix) {
  Subset subset;
  subset.texts = FindTexts(font, codes);
  // At least 1, as it is a divisor below.
  const double units_per_em = std::max<int>(font.GetUnitsPerEm(), 1);
  const std::map<std::uint16_t, std::uint32_t> codes_by_cid = FindCodesByCID(font, codes);
  CFFWriter writer(1000 / units_per_em);
  GlyphOutline outline;
  // The writer demands a glyph 0. This blank one is 800 thousandths wide and is replaced in the
  // loop if a code has CID 0.
  writer.AddGlyph(0, 0.8 * units_per_em, outline);
  for (const auto& [cid, code] : codes_by_cid) {
    outline.Clear();
    // A glyph that can't be read becomes blank, without any points left from the attempt, but
    // keeps its width.
    if (!font.GetGlyphPath(code, outline, true)) outline.Clear();
    const double width = subset.widths_by_cid[cid] = font.GetWidth(code);
    // Widths are in thousandths of the font size, while the writer wants units of the outline. At
    // 2048 units 500 becomes 1024, which the writer scales back to 500.
    writer.AddGlyph(cid, width * units_per_em / 1000, outline);
  }
  const std::string name = "Generic" + name_suffix;
  subset.program = writer.Write(name + "-Regular", name);
  return subset;
}

std::string GetNameWithoutTag(const Font& font) {
  const char* const name = font.GetName();
  if (!*name) return "DefaultName";
  // Everything up to the first plus sign goes: "ABCDEF+Name" becomes "Name". The tag marked a
  // subset that the new program no longer is.
  const char* const tag_end = std::strchr(name, '+');
  return tag_end ? tag_end + 1 : name;
}

void CopyEntries(const Obj& from, Obj& to, std::initializer_list<SDF::StdName> keys) {
  for (const SDF::StdName key : keys) {
    if (const Obj* const value = from.FindObj(key)) to.PutClone(key, value);
  }
}

Obj* CreateDescriptor(SDF::SDFDoc& doc, const Font& font, const std::string& name, const Subset& subset) {
  const Obj* const old = font.GetDescriptor();
  // A copy keeps entries such as the flags and the angle, and leaves the old descriptor untouched.
  Obj* const descriptor =
      old && old->IsDict() ? doc.AddObj(old->GetDirect()->Clone()) : doc.CreateIndirectDict();
  // These describe or hold the old program. An old FontFile3 needs no erasing, since the new
  // program takes its key below.
  for (const SDF::StdName key : {SDF::e_FontFile, SDF::e_FontFile2, SDF::e_CIDSet, SDF::e_CharSet})
    descriptor->Erase(key);
  descriptor->PutName(SDF::e_Type, SDF::e_FontDescriptor);
  descriptor->PutName(SDF::e_FontName, name);
  const Rect& box = font.GetBBox();
  descriptor->PutRect(SDF::e_FontBBox, box.x1, box.y1, box.x2, box.y2);
  constexpr std::pair<SDF::StdName, double> defaults[] = {{SDF::e_Flags, 4},       {SDF::e_ItalicAngle, 0},
                                                          {SDF::e_Ascent, 950},    {SDF::e_Descent, -350},
                                                          {SDF::e_CapHeight, 950}, {SDF::e_StemV, 0}};
  // Fills gaps only; what the old descriptor says wins.
  for (const auto& [key, value] : defaults) {
    if (!descriptor->FindObj(key)) descriptor->PutNumber(key, value);
  }
  Obj* const program = CreateFlateStream(doc, subset.program);
  // Names a bare CFF program that is keyed by CID, which is what CFFWriter::Write makes.
  program->PutName(SDF::e_Subtype, "CIDFontType0C");
  descriptor->Put(SDF::e_FontFile3, program);
  return descriptor;
}

// The codes keep their CIDs, and these their vertical metrics.
void PutEncoding(const Font& font, const Subset& subset, Obj& type0_font, Obj& descendant) {
  SDF::SDFDoc& doc = *type0_font.GetDoc();
  const Obj* const old_descendant = font.IsSimple() ? nullptr : font.GetDescendant().GetSDFObj();
  const Obj* const old_info = SDF::FindDict(old_descendant, SDF::e_CIDSystemInfo);
  Obj* const info = old_info ? old_info->GetDirect()->Clone() : CreateCIDSystemInfo(doc, "Folivex");
  descendant.Put(SDF::e_CIDSystemInfo, info);
  // A simple font has no encoding that a composite one could take over. It gets a one-byte map
  // instead, which must know whether code 0 is in use, because that code has a CID of its own.
  if (!old_descendant) {
    type0_font.Put(SDF::e_Encoding,
                   CreateOneByteCMap(doc, info, subset.widths_by_cid.contains(s_cid_of_code_0)));
    return;
  }
  CopyEntries(static_cast<const Type0Font&>(*font.GetImpl()).GetEntries(), type0_font, {SDF::e_Encoding});
  // The list of horizontal widths is not among these, as CreateEmbeddedFont writes its own from
  // the subset. The default width still serves for CIDs outside it.
  CopyEntries(*old_descendant, descendant, {SDF::e_DW, SDF::e_W2, SDF::e_DW2});
}

// Null where there is nothing to do. The old font stays as it is.
SDF::Indirect* CreateEmbeddedFont(Obj& font_dict, const CodeSet& codes, const std::string& name_suffix) {
  // The font that stands in for missing ones is a free object.
  if (!font_dict.IsIndirect() || font_dict.IsFree()) return nullptr;
  const Font font(&font_dict);
  // A composite font needs both an encoding and a descendant, since codes couldn't be led to CIDs
  // and glyphs otherwise.
  const bool has_cids =
      font.GetType() == Font::e_Type0 && font_dict.FindObj(SDF::e_Encoding) && font.GetDescendant();
  if (!font.IsSimple() && !has_cids) return nullptr;
  // What can fail comes before the document changes.
  const Subset subset = MakeSubset(font, codes, name_suffix);

  SDF::SDFDoc& doc = *font_dict.GetDoc();
  const std::string name = GetNameWithoutTag(font);
  Obj* const type0_font = CreateFontDict(doc, SDF::e_Type0, name);
  Obj* const descendant = CreateDescendantDict(*type0_font, SDF::e_CIDFontType0);
  PutEncoding(font, subset, *type0_font, *descendant);
  descendant->Put(SDF::e_FontDescriptor, CreateDescriptor(doc, font, name, subset));
  Obj* const widths = descendant->PutArray(SDF::e_W);
  // Each CID gets an array of its own, with no runs joined: 5 [500] 9 [250].
  for (const auto& [cid, width] : subset.widths_by_cid) {
    widths->PushBackNumber(cid);
    widths->PushBackArray()->PushBackNumber(width);
  }
  type0_font->Put(SDF::e_ToUnicode, CreateToUnicodeCMap(doc, subset.texts));
  return static_cast<SDF::Indirect*>(type0_font);
}

// Each number has the length of a code above its 32 lowest bits, and the code at the left of these.
CodeSet ReadUsedCodes(const Obj& numbers) {
  CodeSet codes;
  for (std::size_t i = 0; i < numbers.Size(); ++i) {
    // Entries that aren't numbers become 0, whose length of 0 drops them below.
    const auto key = Common::SaturatedInteger<std::uint64_t>(SDF::AsNumber(numbers.GetAt(i)).value_or(0));
    const std::uint64_t length = key >> 32;
    // Code 0x41 with two bytes is stored as 2 in the upper half and 0x00410000 in the lower;
    // shifting that right by 16 bits gives 0x41 back. The limits on the length also keep the shift
    // within 0 to 24 bits.
    if (length >= 1 && length <= 4)
      codes.insert({static_cast<std::uint32_t>(key) >> 8 * (4 - length), static_cast<int>(length)});
  }
  return codes;
}

}  // namespace

void WriteEmbeddedFont(Obj& font_dict, const CodeSet& codes, const std::string& name_suffix) {
  const SDF::Indirect* const new_font = CreateEmbeddedFont(font_dict, codes, name_suffix);
  if (!new_font) return;
  SDF::DocImpl& doc = new_font->GetDocImpl();
  // The shared resources let go of the old dictionary while its number still belongs to it.
  doc.GetSharedResources().Forget(*font_dict.GetDirect());
  // References to the old font's number now lead to the new one, so the pages that use it need no
  // change.
  doc.Swap(font_dict.GetObjNum(), new_font->GetObjNum());
}

std::size_t CountMissingCharacters(const SDF::SDFDoc& doc) {
  // A set over all fonts, so a character that is missing in several of them counts once.
  std::set<char32_t> missing;
  const Obj* const fonts = doc.GetImpl().GetLibraryFonts(false);
  if (!fonts) return 0;
  for (SDF::DictIterator entry = fonts->DictBegin(); entry != fonts->DictEnd(); ++entry) {
    const Obj* const used = SDF::FindArray(entry.Value(), SDF::e_private_Subst);
    // Only fonts with a list of used codes are looked at.
    if (!used) continue;
    const Font font(entry.Value());
    for (const auto& [code, text] : FindTexts(font, ReadUsedCodes(*used))) {
      // Of a text with several characters only the first decides.
      const char32_t character = Uni::GetFirstCharacter(text);
      // Some texts have surrogates one by one: the second half counts.
      const bool is_first_half = character >= 0xD800 && character < 0xDC00;
      const bool is_blank = is_first_half || character <= U' ' || IsIgnorable(character) ||
                            (character <= 0xFFFF && IsUnicodeSpace(static_cast<char16_t>(character)));
      // Blank characters are left out before this, since they show nothing even when the font has
      // them.
      if (!is_blank && !font.IsVisible(code.value)) missing.insert(character);
    }
  }
  return missing.size();
}

}  // namespace flx::PDF::Fnt

namespace flx::SDF {

void DocImpl::CompleteLibraryFonts(const Obj& fonts, SaveEdits& edits) {
  int completed_count = 0;
  for (DictIterator entry = fonts.DictBegin(); entry != fonts.DictEnd(); ++entry) {
    Obj& font = *entry.Value();
    if (!font.IsDict()) continue;
    // The private entries are taken out through the edits rather than from the dictionary itself,
    // as is the replacement at the end of the loop.
    edits.Erase(font, "__flxGlyphWidths");
    edits.Erase(font, "__flxScaling");
    if (Obj* const descriptor = FindDict(&font, e_FontDescriptor)) edits.Erase(*descriptor, "__flxScaling");
    // A growing font is completed by its own code and must not be replaced as well.
    if (PDF::Fnt::CompleteGrowingFont(font, edits)) continue;
    const Obj* const used = FindArray(&font, e_private_Subst);
    if (!used) continue;
    // The number goes up even if no subset comes back, so suffixes can have gaps but never repeat
    // within a save.
    Indirect* const subset =
        PDF::Fnt::CreateEmbeddedFont(font, PDF::Fnt::ReadUsedCodes(*used), std::to_string(completed_count++));
    // Without a subset the font is written as it is.
    if (subset) edits.Replace(static_cast<Indirect&>(font), *subset);
  }
}

}  // namespace flx::SDF
