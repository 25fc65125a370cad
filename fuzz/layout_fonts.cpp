// What a flow document can bring: a container of fonts, whose checksums are repaired first, or a font that a
// line of text is laid out and written with.
#include <algorithm>
#include <vector>

#include <zlib.h>

#include "Common/Exception.h"
#include "Layout/Fonts/ChunkedFileContainer.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/ToPDF/FlowToPDFStream.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"

namespace {

using flx::Layout::ShapedText;

// Walks the chunks in place. A chunk is a length of four bytes, lowest first, then its data padded
// to a multiple of four, then the CRC of the data without the padding. The walk ends at the first
// chunk that would reach past the end, so a cut tail stays as it came.
void RepairChecksums(std::span<std::uint8_t> file) {
  while (file.size() >= 8) {
    std::size_t length = 0;
    for (int i = 4; i-- > 0;) length = length << 8 | file[i];
    // A length of 5 is padded to 8, so the checksum is at 12 and the next chunk starts at 16.
    const std::size_t crc_offset = 4 + (length + 3) / 4 * 4;
    if (crc_offset + 4 > file.size()) return;
    const auto crc = static_cast<std::uint32_t>(crc32_z(0, &file[4], length));
    for (int i = 0; i < 4; ++i) file[crc_offset + i] = static_cast<std::uint8_t>(crc >> 8 * i);
    file = file.subspan(crc_offset + 4);
  }
}

// Takes its own copy, because the repair writes into it and a fuzz target must leave its input
// unchanged.
void ReadContainer(std::vector<std::uint8_t> file) {
  RepairChecksums(file);
  flx::Layout::ChunkedFileContainer container(file);
  for (const char* const name : {"n", "stored", "second", "third", "fourth", ""}) container.FindItem(name);
}

void WriteText(std::vector<std::uint8_t> font_file) {
  flx::Layout::SimpleFlowDocument document;
  document.AddEmbeddedFont("F", std::make_shared<const std::vector<std::uint8_t>>(std::move(font_file)));
  flx::Layout::LayoutFonts fonts(&document);
  flx::PDF::PDFDoc doc;
  flx::PDF::FlowToPDFStream writer(doc);
  writer.BeginPage(4000, 4000);
  for (const bool is_raised : {false, true}) {
    const auto style = flx::Layout::SimpleTextStyle()
                           .SetFontFace("F")
                           .SetStandardLigatures(true)
                           .SetKerning(true)
                           .SetSuperScript(is_raised);
    // The text has candidates for ligatures (ffi) and kerning (AV), a combining accent, and
    // Cyrillic and Chinese characters that a font may lack.
    const ShapedText text = fonts.GetFont(style)->ShapeText("Affine AV x\u0302 \u0416\u6F22");
    std::span<const flx::ShapedGlyph> glyphs = text.glyphs;
    // The pieces share one run of glyphs in order: each takes its count from the front, so the
    // counts must not add up to more than there are.
    for (const ShapedText::Piece& piece : text.pieces) {
      writer.SetTextStyle(&style);
      writer.SetFontFace(piece.face);
      writer.AddGlyphs(glyphs.first(piece.glyph_count));
      glyphs = glyphs.subspan(piece.glyph_count);
    }
  }
  writer.EndPage();
  doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  if (size == 0) return 0;
  try {
    // The first byte only chooses the reader and isn't passed on. An input of one byte gives an
    // empty file.
    const auto read = input[0] % 2 == 0 ? ReadContainer : WriteText;
    read({input + 1, input + size});
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
