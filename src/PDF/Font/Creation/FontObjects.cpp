/*
 * Builds the indirect objects that fonts are put together from: dictionaries, packed streams and
 * the PostScript text of CMaps. CMap text is made bottom up: codes and texts become hex strings,
 * these become entries, FormatBlocks splits the entries, and FormatCMap wraps the result before
 * CreateFlateStream packs it. A Type 0 font has to get its /BaseFont first, because the descendant
 * made for it copies that name. Nothing is kept here between calls; it is the document that
 * remembers fonts by their private keys.
 */
#include "PDF/Font/Creation/FontObjects.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Filters/Codecs/FlatePacking.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Fnt {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

// Writes the digits from the highest down, with leading zeros: 0x41 in two bytes starts at shift
// 12 and gives 0041. Bits above byte_count are dropped.
void AppendHex(std::string& text, std::uint32_t value, int byte_count) {
  for (int shift = 8 * byte_count - 4; shift >= 0; shift -= 4)
    text += "0123456789ABCDEF"[value >> shift & 15];
}

// The length sets the number of digits, and readers tell codes apart by it: 5 is <05> in one byte
// and <0005> in two.
std::string FormatCode(CharCode code) {
  std::string text = "<";
  AppendHex(text, code.value, code.length);
  return text += '>';
}

// A character beyond U+FFFF comes as its two surrogates, so U+1F600 becomes <D83DDE00>.
std::string FormatText(std::u16string_view units) {
  std::string text = "<";
  for (const char16_t unit : units) AppendHex(text, unit, 2);
  return text += '>';
}

// A CMap may have at most 100 entries between "begin" and "end".
std::string FormatBlocks(const std::string& keyword, const std::vector<std::string>& entries) {
  constexpr std::size_t max_entries = 100;
  std::string text;
  // 250 entries make blocks of 100, 100 and 50. Without entries there is no block at all, not one
  // with a count of 0.
  for (std::size_t start = 0; start < entries.size(); start += max_entries) {
    const std::size_t count = std::min(max_entries, entries.size() - start);
    text += std::to_string(count) + " begin" + keyword + '\n';
    for (const std::string& entry : std::span(entries).subspan(start, count)) (text += entry) += '\n';
    text += "end" + keyword + '\n';
  }
  return text;
}

// All codes of a length whose first byte lies between the two.
std::string FormatCodeRange(int length, std::uint32_t first_byte, std::uint32_t last_byte) {
  const int shift = 8 * (length - 1);
  // For two bytes from 0x81 to 0x9F this is <8100> <9FFF>. With four bytes and 0xFF the shift
  // wraps to 0, and taking 1 away still gives FFFFFFFF.
  return FormatCode({first_byte << shift, length}) + ' ' +
         FormatCode({((last_byte + 1) << shift) - 1, length});
}

// Where codes differ in length, their first bytes tell them apart.
std::vector<std::string> ListCodeRanges(const TextsByCode& texts) {
  struct Range {
    int length;
    std::uint32_t first_byte, last_byte;
  };
  std::vector<Range> ranges;
  for (const auto& [code, text] : texts) {
    const std::uint32_t lead = code.GetLeftAligned() >> 24;
    // A change of length opens a new range, and the next line moves its end to each code in turn.
    // This counts on the map giving the codes of a length in the order of their first bytes.
    if (ranges.empty() || ranges.back().length != code.length) ranges.push_back({code.length, lead, lead});
    ranges.back().last_byte = lead;
  }
  // With one length there is nothing to tell apart, so the range covers every first byte: codes
  // from <0003> to <0120> declare <0000> <FFFF>.
  if (ranges.size() == 1) ranges = {{ranges[0].length, 0, 0xFF}};
  std::vector<std::string> entries;
  entries.reserve(ranges.size());
  for (const Range& range : ranges)
    entries.push_back(FormatCodeRange(range.length, range.first_byte, range.last_byte));
  return entries;
}

std::string FormatCMap(const std::string& registry, const std::string& name, const std::string& body,
                       std::string text = "") {
  text += "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n/CIDSystemInfo 3 dict dup begin\n";
  text += "/Registry (" + registry + ") def\n/Ordering (Identity) def\n/Supplement 0 def\nend def\n";
  // The body has to end with a line break, since endcmap follows it directly.
  text += "/CMapName /" + name + " def\n" + body;
  return text += "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n%%EndResource\n%%EOF\n";
}

Obj* CreateTextStream(SDFDoc& doc, const std::string& text) {
  return CreateFlateStream(doc, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

}  // namespace

Obj* FindOrAddPrivateFont(SDFDoc& doc, const std::string& key, const std::function<Obj*()>& create) {
  if (Obj* const known = doc.GetPrivateFont(key.c_str())) return known;
  Obj* const font = create();
  // If create throws, this isn't reached and the key stays free for another try.
  doc.PutPrivateFont(key.c_str(), font);
  return font;
}

Obj* CreateFontDict(SDFDoc& doc, SDF::StdName subtype, const std::string& name) {
  Obj* const font = doc.CreateIndirectDict();
  font->PutName(SDF::e_Type, SDF::e_Font);
  font->PutName(SDF::e_Subtype, subtype);
  font->PutName(SDF::e_BaseFont, name);
  return font;
}

Obj* CreateDescendantDict(Obj& type0_font, SDF::StdName subtype) {
  Obj* const descendant =
      CreateFontDict(*type0_font.GetDoc(), subtype, type0_font.FindObj(SDF::e_BaseFont)->GetName());
  return type0_font.PutArray(SDF::e_DescendantFonts)->PushBack(descendant);
}

Obj& PutIdentityEncoding(Obj& type0_font, SDF::StdName descendant_type) {
  type0_font.PutName(SDF::e_Encoding, "Identity-H");
  Obj& descendant = *CreateDescendantDict(type0_font, descendant_type);
  descendant.Put(SDF::e_CIDSystemInfo, CreateCIDSystemInfo(*type0_font.GetDoc(), "Adobe"));
  return descendant;
}

Obj* CreateCIDSystemInfo(SDFDoc& doc, const char* registry) {
  Obj* const info = doc.CreateIndirectDict();
  info->PutString(SDF::e_Registry, registry);
  info->PutString(SDF::e_Ordering, "Identity");
  info->PutNumber(SDF::e_Supplement, 0);
  return info;
}

Obj* CreateFlateStream(SDFDoc& doc, std::span<const std::uint8_t> data) {
  Obj* const stream = doc.CreateIndirectStream(Filters::PackFlate(data, 6).View());
  // The data is packed already, and without this name readers would take the packed bytes for the
  // content.
  stream->PutName(SDF::e_Filter, "FlateDecode");
  return stream;
}

Obj* CreateToUnicodeCMap(SDFDoc& doc, const TextsByCode& texts) {
  return CreateTextStream(doc, FormatToUnicodeCMap(texts));
}

std::string FormatToUnicodeCMap(const TextsByCode& texts) {
  // Readers refuse a CMap without entries.
  if (texts.empty()) return FormatToUnicodeCMap({{CharCode(), std::u16string(1, 0)}});
  std::vector<std::string> entries;
  entries.reserve(texts.size());
  for (const auto& [code, text] : texts) entries.push_back(FormatCode(code) + ' ' + FormatText(text));
  return FormatCMap("Folivex", "Generic",
                    "/CMapType 2 def\n" + FormatBlocks("codespacerange", ListCodeRanges(texts)) +
                        FormatBlocks("bfchar", entries));
}

Obj* CreateIdentityToUnicodeCMap(SDFDoc& doc) {
  return CreateTextStream(doc, FormatCMap("Adobe", "Adobe-Identity-UCS",
                                          "/CMapVersion 1.000 def\n/CMapType 2 def\n/WMode 0 def\n"
                                          "1 begincodespacerange\n<0000> <FFFF>\nendcodespacerange\n"
                                          "1 beginbfrange\n<0000> <FFFF> <0000>\nendbfrange\n"));
}

Obj* CreateOneByteCMap(SDFDoc& doc, Obj* system_info, bool shows_code_0) {
  const char* const comments =
      "%!PS-Adobe-3.0 Resource-CMap\n%%DocumentNeededResources: ProcSet (CIDInit)\n"
      "%%IncludeResource: ProcSet (CIDInit)\n%%BeginResource: CMap (Identity)\n"
      "%%Title: (Identity-H Folivex Identity 0)\n%%Version: 1.0\n%%EndComments\n";
  // With shows_code_0, code 0 goes to CID 256 and 1 to 255 keep their own numbers, so no code ends
  // at CID 0. Otherwise one range maps all 256 codes to themselves.
  const std::string ranges =
      shows_code_0 ? "2 begincidrange\n<00> <00> " + std::to_string(s_cid_of_code_0) + "\n<01> <FF> 1"
                   : "1 begincidrange\n<00> <FF> 0";
  const std::string body =
      "/CMapVersion 1.0 def\n/CMapType 1 def\n/XUID [1 10 25404 9999] def\n/WMode 0 def\n"
      "1 begincodespacerange\n<00> <FF>\nendcodespacerange\n" +
      ranges + "\nendcidrange\n";
  // The dictionary must repeat the program's name, or validators of PDF/A refuse the font.
  const char* const name = "Identity";
  Obj* const cmap = CreateTextStream(doc, FormatCMap("Folivex", name, body, comments));
  cmap->PutName(SDF::e_Type, "CMap");
  cmap->PutName("CMapName", name);
  cmap->PutNumber("WMode", 0);
  // The program names the registry Folivex and the ordering Identity, so system_info has to say
  // the same.
  cmap->Put(SDF::e_CIDSystemInfo, system_info);
  return cmap;
}

}  // namespace flx::PDF::Fnt
