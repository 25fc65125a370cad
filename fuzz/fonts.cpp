// Asks a font for all that a page can. The first line of the input has the entries of its dictionary and its
// descriptor, and /Role names the entry that the data behind it are for: a font program, a CMap or a glyph
// table.
#include "PDF/Font/Font.h"
#include "StreamInput.h"

namespace {

using flx::PDF::Font;

// One dictionary serves as the font, its descriptor and, for a CID font, the descendant.
Font MakeFont(flx::SDF::SDFDoc& doc, flx::SDF::Obj& stream) {
  flx::SDF::Obj* const dict = doc.CreateIndirectDict();
  for (auto entry = stream.DictBegin(); entry != stream.DictEnd(); ++entry)
    dict->PutClone(entry.Key(), entry.Value());
  dict->Put("FontDescriptor", dict);
  if (const flx::SDF::Obj* const role = stream.FindObj("Role")) dict->Put(role->GetName(), &stream);
  if (Font font(dict); font.IsSimple()) return font;
  flx::SDF::Obj* const composite = doc.AddObj(dict->GetDirect()->Clone());
  composite->PutName("Subtype", "Type0");
  composite->PutArray("DescendantFonts")->PushBack(dict);
  return Font(composite);
}

void AskForGlyph(const Font& font, std::uint32_t code) {
  char16_t text[3];
  int count = 0;
  font.MapToUnicode(code, text, 3, count);
  font.GetWidth(code);
  if (font.GetType() == Font::e_Type3) {
    font.GetType3GlyphStream(code);
    return;
  }
  flx::PDF::GlyphOutline outline;
  font.GetGlyphPath(code, outline, code % 2 == 0);
  font.GetBuiltInWidth(code);
}

void AskForCodes(const Font& font, std::span<const std::uint8_t> string) {
  while (!string.empty()) {
    std::uint32_t code = 0, cid = 0;
    const std::size_t length = font.MapToCID(string.data(), static_cast<int>(string.size()), code, cid);
    string = string.subspan(std::min(length, string.size()));
    double x = 0, y = 0;
    font.GetVerticalAdvance(code, x, y);
    AskForGlyph(font, code);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    flx::SDF::SDFDoc doc;
    flx::SDF::Obj* const stream = flx::MakeStream(doc, {input, size});
    if (!stream) return 0;
    const Font font = MakeFont(doc, *stream);
    font.GetFamilyName();
    font.GetAscent();
    font.GetMaxWidth();
    for (std::uint32_t code = 0; code < 256; ++code) AskForGlyph(font, code);
    if (font.GetType() == Font::e_Type0)
      AskForCodes(font, std::span(input, size).last(std::min<std::size_t>(size, 64)));
    int steps = 0;
    for (auto code = font.CharCodeBegin(); code != font.CharCodeEnd() && steps < 100; ++code) ++steps;
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
