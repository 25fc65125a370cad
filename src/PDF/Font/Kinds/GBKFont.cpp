/*
 * Recognizes simple TrueType fonts that show two-byte GBK text, and rewrites such a font as a Type
 * 0 font with one CID descendant. IsGBKFont is the gate: DescribeAsType0 hands the result of
 * FindLatinName on without a null check, so it needs a font that has passed. Source and target may
 * be one dictionary, so the old name and widths are read into the descendant before those entries
 * are overwritten or erased.
 */
#include "PDF/Font/Kinds/GBKFont.h"

#include <string>
#include <string_view>
#include <utility>

#include "Common/Numbers.h"
#include "PDF/Font/FontImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {
using SDF::Obj;

namespace {

// Null unless the font's name starts with that of a well-known family, itself in GBK.
const char* FindLatinName(const Obj& font_dict) {
  // No name here is the beginning of another, so the order of the entries doesn't matter. Matching
  // the start lets a name with a style suffix through.
  static constexpr std::pair<std::string_view, const char*> families[] = {
      {"\xCB\xCE\xCC\xE5", "SimSun"}, {"\xD0\xC2\xCB\xCE\xCC\xE5", "NSimSun"}, {"\xBA\xDA\xCC\xE5", "SimHei"},
      {"\xBF\xAC\xCC\xE5", "KaiTi"},  {"\xB7\xC2\xCB\xCE", "FangSong"},        {"\xC1\xA5\xCA\xE9", "LiSu"},
  };
  const std::string name = SDF::GetNameOrText(font_dict.FindObj(SDF::e_BaseFont));
  for (const auto& [gbk_name, latin_name] : families)
    if (name.starts_with(gbk_name)) return latin_name;
  return nullptr;
}

// A program of any of the three kinds rules the font out. Missing /Flags count as 0, which is not
// symbolic.
bool IsSymbolicWithoutProgram(const Obj& descriptor) {
  for (const SDF::StdName key : {SDF::e_FontFile, SDF::e_FontFile2, SDF::e_FontFile3})
    if (descriptor.FindObj(key)) return false;
  const double flags = SDF::AsNumber(descriptor.FindObj(SDF::e_Flags)).value_or(0);
  return Common::SaturatedInteger<std::uint32_t>(flags) & FontImpl::e_symbolic;
}

// In these families each byte of a code counts the same.
double GetByteWidth(const Obj& font_dict) {
  const Obj* const widths = SDF::FindArray(&font_dict, SDF::e_Widths);
  const double first_code = SDF::AsNumber(font_dict.FindObj(SDF::e_FirstChar)).value_or(0);
  // The width of "A" stands for all. With a /FirstChar of 32 it is entry 65 - 32 = 33. Where the
  // entry is missing, zero or negative, 500 serves.
  const auto index = Common::SaturatedInteger<std::uint32_t>('A' - first_code);
  const double width = widths && index < widths->Size() ? SDF::AsNumber(widths->GetAt(index)).value_or(0) : 0;
  return width > 0 ? width : 500;
}

void PutWidths(Obj& cid_font, double byte_width) {
  // The CIDs of the codes of one byte.
  static constexpr std::pair<int, int> half_width_ranges[] = {{814, 907}, {7716, 7716}};
  // Two-byte codes take two byte widths by default, and /W gives the exceptions as triples of
  // first CID, last CID and width. A byte width of 500 yields /DW 1000 and "814 907 500 7716 7716
  // 500".
  cid_font.PutNumber(SDF::e_DW, 2 * byte_width);
  Obj& widths = *cid_font.PutArray(SDF::e_W);
  for (const auto& [first, last] : half_width_ranges) {
    widths.PushBackNumber(first);
    widths.PushBackNumber(last);
    widths.PushBackNumber(byte_width);
  }
}

void PutCollection(Obj& cid_font) {
  Obj& info = *cid_font.PutDict(SDF::e_CIDSystemInfo);
  info.PutString(SDF::e_Registry, "Adobe");
  info.PutString(SDF::e_Ordering, "GB1");
  info.PutNumber(SDF::e_Supplement, 2);
}

void PutDescriptor(Obj& cid_font) {
  constexpr int ascent = 880, descent = -120;
  Obj& descriptor = *cid_font.PutDict(SDF::e_FontDescriptor);
  descriptor.PutNumber(SDF::e_Flags, FontImpl::e_symbolic | FontImpl::e_serif);
  descriptor.PutNumber(SDF::e_Ascent, ascent);
  descriptor.PutNumber(SDF::e_Descent, descent);
  descriptor.PutRect(SDF::e_FontBBox, 0, descent, 1000, ascent);
}

}  // namespace

bool IsGBKFont(const Obj& font_dict) {
  if (!SDF::IsNamed(font_dict.FindObj(SDF::e_Subtype), "TrueType") || !FindLatinName(font_dict)) return false;
  const Obj* const descriptor = SDF::FindDict(&font_dict, SDF::e_FontDescriptor);
  return descriptor && IsSymbolicWithoutProgram(*descriptor) && !font_dict.FindObj(SDF::e_ToUnicode) &&
         SDF::IsNamed(font_dict.FindObj(SDF::e_Encoding), "WinAnsiEncoding");
}

void DescribeAsType0(const Obj& gbk_font, Obj& target) {
  Obj& cid_font = *target.PutArray(SDF::e_DescendantFonts)->PushBackDict();
  cid_font.PutName(SDF::e_Subtype, SDF::e_CIDFontType0);
  cid_font.PutName(SDF::e_BaseFont, FindLatinName(gbk_font));
  PutCollection(cid_font);
  PutWidths(cid_font, GetByteWidth(gbk_font));
  PutDescriptor(cid_font);

  target.PutName(SDF::e_Subtype, SDF::e_Type0);
  target.PutName(SDF::e_Encoding, "GBK-EUC-H");
  // Must follow the two FindLatinName and GetByteWidth calls above: if the target is the font
  // itself, this replaces the GBK name they start from.
  target.PutClone(SDF::e_BaseFont, cid_font.FindObj(SDF::e_BaseFont));
  // Widths and descriptor now belong to the descendant, so the simple font's entries go, but not
  // before GetByteWidth has read them.
  for (const SDF::StdName key : {SDF::e_FirstChar, SDF::e_LastChar, SDF::e_Widths, SDF::e_FontDescriptor})
    target.Erase(key);
}

}  // namespace flx::PDF::Fnt
