/*
 * Builds metafiles in memory for the tests and shows what becomes of them. Little, Record and
 * ShortRecord lay out the bytes, and MakeEMF and MakeWMF wrap a sequence of records into a whole
 * file with header and end. DrawnMetafile converts such a file to a form on a page of its own and
 * keeps the counts and messages of the converter. Its methods then give pixels, content or text of
 * the result.
 */
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "EMF2PDF/EMF2PDF.h"
#include "EMF2PDF/RecordType.h"
#include "Filters/FilterReader.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/DrawnPage.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF::EMF {

// Writes the low bytes of each number, lowest first, so negative numbers come out in two's
// complement. With a size of 2, 0x300 becomes the bytes 0 and 3.
inline std::string Little(std::initializer_list<std::int64_t> numbers, int size = 4) {
  std::string bytes;
  for (const std::int64_t number : numbers) {
    for (int i = 0; i < size; ++i) bytes += static_cast<char>(number >> 8 * i);
  }
  return bytes;
}

inline std::string Record(std::uint32_t type, std::initializer_list<std::int64_t> fields,
                          std::string_view bytes = {}) {
  std::string body = Little(fields) + std::string(bytes);
  // Records are padded to a multiple of four bytes, and their size includes the 8 bytes of type
  // and size. Seven fields and one extra byte make 29, padded to 32, so the size says 40.
  body.resize((body.size() + 3) / 4 * 4);
  return Little({type, static_cast<std::int64_t>(body.size()) + 8}) + body;
}

// 40 by 40 pixels, of which each is a tenth of a millimetre.
inline std::string MakeEMF(std::string_view records) {
  // The header takes 8 + 20 * 4 = 88 bytes, with the signature at offset 40 and the version at 44.
  // Tests that damage a file rely on these places. The frame of 400 hundredths of a millimetre
  // covers 40 pixels.
  const std::string header = Record(
      e_emr_header, {0, 0, 39, 39, 0, 0, 400, 400, 0x464D4520, 0x10000, 0, 0, 9, 0, 0, 0, 400, 400, 40, 40});
  return header + std::string(records) + Record(e_emr_eof, {0, 16, 20});
}

// A record of the 16-bit kind.
inline std::string ShortRecord(std::uint16_t function, std::initializer_list<std::int64_t> parameters,
                               std::string_view bytes = {}) {
  std::string body = Little(parameters, 2) + std::string(bytes);
  body.resize((body.size() + 1) / 2 * 2);
  // Sizes are counted in 16-bit words here, including three for the size itself and the function.
  // One parameter gives 4.
  return Little({static_cast<std::int64_t>(body.size()) / 2 + 3}) + Little({function}, 2) + body;
}

// The box is that of the placeable header: 40 by 40 units.
inline std::string MakeWMF(std::string_view records, bool has_box = true) {
  const std::string box = Little({0xCDD7, 0x9AC6, 0, 0, 0, 40, 40, 96, 0, 0, 0}, 2);
  return (has_box ? box : "") + Little({1, 9, 0x300, 0, 0, 9, 99, 0, 0}, 2) + std::string(records) +
         ShortRecord(0, {});
}

// A font of this height, selected.
inline std::string SelectFont(int height, int escapement = 0, std::u16string_view face = u"Arial",
                              int char_set = 0) {
  std::string name;
  for (const char16_t unit : face) name += Little({unit}, 2);
  // The face name has a fixed field of 32 UTF-16 units, filled up with zeros. A longer name would
  // be cut.
  name.resize(64);
  // The font takes slot 1, as the brush of other tests may do, so whichever is created later
  // replaces the other. The character set is the highest of the four bytes in its field.
  return Record(e_emr_extcreatefontindirectw, {1, height, 0, escapement, escapement, 400, char_set << 24, 0},
                name) +
         Record(e_emr_selectobject, {1});
}

inline std::string Text(int x, int y, std::string_view text, const std::vector<int>& advances = {},
                        int options = 0, std::initializer_list<std::int64_t> rect = {0, 0, -1, -1}) {
  std::string bytes(text);
  bytes.resize((bytes.size() + 3) / 4 * 4);
  // The text starts at 76: 8 bytes of type and size, 12 fields, the rectangle and the offset of
  // the advances. The advances follow the padded text, at 80 for four letters, and an offset of 0
  // means there are none.
  const std::size_t advances_position = advances.empty() ? 0 : 76 + bytes.size();
  for (const int advance : advances) bytes += Little({advance});
  return Record(e_emr_exttextouta,
                {0, 0, -1, -1, 1, 0, 0, x, y, static_cast<std::int64_t>(text.size()), 76, options},
                Little(rect) + Little({static_cast<std::int64_t>(advances_position)}) + bytes);
}

inline std::string GlyphText(int x, int y, std::initializer_list<std::int64_t> glyphs) {
  // This option says that the 16-bit units are glyph indices and not characters.
  constexpr int option = 16;
  return Record(
      e_emr_exttextoutw,
      {0, 0, -1, -1, 1, 0, 0, x, y, static_cast<std::int64_t>(glyphs.size()), 76, option, 0, 0, -1, -1, 0},
      Little(glyphs, 2));
}

// A metafile on a page of 40 by 40 points.
class DrawnMetafile {
public:
  // An exception from the conversion leaves the constructor, which the tests of bad files rely on.
  // The page joins the document only after its content is written.
  explicit DrawnMetafile(std::string_view data) {
    const Page page = doc.PageCreate(Rect(0, 0, 40, 40));
    EMF2PDF converter(doc.GetSDFDoc());
    params.m_target = Rect(0, 0, 40, 40);
    form = converter.Convert(page, {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()}, params);
    skipped_count = converter.GetSkippedRecordCount();
    has_unread_drawings = converter.HasUnreadDrawings();
    missing_text = converter.GetMissingText();
    ElementBuilder builder;
    ElementWriter writer;
    writer.Begin(page);
    writer.WritePlacedElement(builder.CreateForm(form));
    writer.End();
    doc.PagePushBack(page);
  }

  // As in the metafile, y runs downwards.
  RGB At(int x, int y) {
    // The page is drawn at the first call and kept, so later changes to the document don't show.
    // Coordinates aren't checked and must lie between 0 and 39.
    if (!m_bitmap.pixels) m_bitmap = m_draw.GetBitmap(doc.GetPage(1), PDFDraw::e_rgb);
    const std::uint8_t* const pixel =
        m_bitmap.pixels + std::ptrdiff_t{m_bitmap.stride} * y + std::ptrdiff_t{3} * x;
    return {pixel[0], pixel[1], pixel[2]};
  }
  std::string GetContent() const {
    std::vector<std::uint8_t> content;
    Filters::FilterReader(*form->GetDecodedStream()).ReadAll(content);
    return {content.begin(), content.end()};
  }
  std::string GetText() {
    TextExtractor text;
    text.Begin(doc.GetPage(1));
    UString result;
    text.GetAsText(result);
    return result.ConvertToUtf8();
  }

  PDFDoc doc;
  EMFConvertParams params;
  SDF::Obj* form = nullptr;
  std::uint32_t skipped_count = 0;
  bool has_unread_drawings = false;
  std::vector<std::string> missing_text;

private:
  // At 72 dots per inch a pixel is a point, and so a unit of the 40 by 40 metafile.
  PDFDraw m_draw{72};
  PDFDraw::Bitmap m_bitmap;
};

}  // namespace flx::PDF::EMF
