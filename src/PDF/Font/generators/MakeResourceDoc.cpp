// Runs during the build: writes the PDF file whose trailer has the predefined CMaps under /C and the standard
// fonts under /F.
//   make_resource_doc FOLDER_OF_THE_CMAPS FOLDER_OF_THE_FONTS OUTPUT
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <iostream>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H
#include <zlib.h>

#include "PDF/Font/Encoding/Encodings.h"

namespace {

using namespace flx::PDF::Fnt;
namespace fs = std::filesystem;

enum DescriptorFlags { e_fixed = 1, e_serif = 2, e_symbolic = 4, e_latin = 32, e_italic = 64 };

constexpr struct StandardFont {
  const char* name;
  const char* file;
  int flags;
  int stem_width;
  EncodingKind encoding = e_win_ansi_encoding;
} s_fonts[] = {
    {"Times-Roman", "FoxitSerif.pfb", e_latin | e_serif, 84},
    {"Times-Bold", "FoxitSerifBold.pfb", e_latin | e_serif, 139},
    {"Times-Italic", "FoxitSerifItalic.pfb", e_latin | e_serif | e_italic, 76},
    {"Times-BoldItalic", "FoxitSerifBoldItalic.pfb", e_latin | e_serif | e_italic, 121},
    {"Helvetica", "FoxitSans.pfb", e_latin, 84},
    {"Helvetica-Bold", "FoxitSansBold.pfb", e_latin, 140},
    {"Helvetica-Oblique", "FoxitSansItalic.pfb", e_latin | e_italic, 84},
    {"Helvetica-BoldOblique", "FoxitSansBoldItalic.pfb", e_latin | e_italic, 140},
    {"Courier", "FoxitFixed.pfb", e_latin | e_fixed | e_serif, 51},
    {"Courier-Bold", "FoxitFixedBold.pfb", e_latin | e_fixed | e_serif, 106},
    {"Courier-Oblique", "FoxitFixedItalic.pfb", e_latin | e_fixed | e_serif | e_italic, 51},
    {"Courier-BoldOblique", "FoxitFixedBoldItalic.pfb", e_latin | e_fixed | e_serif | e_italic, 106},
    {"Symbol", "FoxitSymbol.pfb", e_symbolic, 85, e_symbol_encoding},
    {"ZapfDingbats", "FoxitDingbats.pfb", e_symbolic, 90, e_zapf_dingbats_encoding},
};

void Check(bool condition, const std::string& message) {
  if (!condition) throw std::runtime_error(message);
}

std::string ReadFile(const fs::path& path) {
  std::ostringstream bytes;
  // Inserting a stream buffer that yields no characters sets the failbit, so an empty file is
  // refused just like a missing one.
  Check(!(bytes << std::ifstream(path, std::ios::binary).rdbuf()).fail(), "Can't read " + path.string());
  return bytes.str();
}

std::string Deflate(const std::string& bytes) {
  // compressBound gives room for the worst case; compress then sets size to the length it has
  // used, and the rest is cut off.
  uLongf size = compressBound(bytes.size());
  std::string deflated(size, '\0');
  Check(compress(reinterpret_cast<Bytef*>(deflated.data()), &size,
                 reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()) == Z_OK,
        "Can't compress");
  return deflated.substr(0, size);
}

// Writes the objects one after another and numbers them from 1 in the order in which they are
// added. A reference is known only once its object is written, so whatever an object refers to has
// to be added before it. Finish comes last, and once.
class PDFWriter {
public:
  explicit PDFWriter(const fs::path& path) : m_out(path, std::ios::binary) {
    m_out.exceptions(std::ios::failbit | std::ios::badbit);
    m_out << "%PDF-1.4\n";
  }

  // Both return a reference to the new object.
  std::string AddObject(const std::string& text) {
    // The position is taken before the object's first byte, as the cross-reference table needs it.
    // Pushing it first also makes the size of the vector the number of this object.
    m_offsets.push_back(m_out.tellp());
    m_out << m_offsets.size() << " 0 obj\n" << text << "\nendobj\n";
    return std::to_string(m_offsets.size()) + " 0 R";
  }
  // Takes the bytes uncompressed. /Length counts the deflated bytes, without the line break before
  // endstream. The entries go in unchanged, so they have to be in PDF syntax.
  std::string AddStream(const std::string& bytes, const std::string& entries = "") {
    const std::string deflated = Deflate(bytes);
    return AddObject("<<" + entries + "/Filter/FlateDecode/Length " + std::to_string(deflated.size()) +
                     ">>\nstream\n" + deflated + "\nendstream");
  }

  void Finish(const std::string& trailer_entries) {
    const std::streamoff start = m_out.tellp();
    const std::size_t size = m_offsets.size() + 1;
    m_out << "xref\n0 " << size << "\n0000000000 65535 f \n" << std::setfill('0');
    // Each entry has to be exactly 20 bytes long, as readers compute its position from its number.
    // The header takes 9 bytes, so the first object has the offset 0000000009. The width holds for
    // one number, and so is set again in each round.
    for (const std::streamoff offset : m_offsets) m_out << std::setw(10) << offset << " 00000 n \n";
    m_out << "trailer\n<</Size " << size << trailer_entries << ">>\nstartxref\n" << start << "\n%%EOF\n";
    // Closing here lets a failed last write throw, which the destructor wouldn't.
    m_out.close();
  }

private:
  std::ofstream m_out;
  std::vector<std::streamoff> m_offsets;
};

std::string WithoutComments(const std::string& program) {
  std::istringstream lines(program);
  std::string rest;
  for (std::string line; std::getline(lines, line);)
    if (!line.empty() && line[0] != '%') rest += line + '\n';
  return rest;
}

// Only the collections' own folders: files beside them have licences that closed apps can't meet.
std::string AddCMaps(PDFWriter& writer, const fs::path& folder) {
  // Directories are read in no particular order; the set sorts the paths, so that the same input
  // gives the same file.
  std::set<fs::path> paths;
  for (const fs::path& path : fs::recursive_directory_iterator(folder))
    if (path.parent_path().filename().string().starts_with("Adobe-")) paths.insert(path);
  Check(!paths.empty(), "No CMaps in " + folder.string());
  std::string entries;
  for (const fs::path& path : paths)
    entries += '/' + path.filename().string() + ' ' + writer.AddStream(WithoutComments(ReadFile(path)));
  return writer.AddObject("<<" + entries + ">>");
}

// The symbol fonts' programs claim the standard encoding, so their dictionaries must name every glyph.
std::string DescribeEncoding(EncodingKind encoding) {
  if (encoding == e_win_ansi_encoding) return "/WinAnsiEncoding";
  std::string differences;
  const GlyphNameTable& names = GetEncodingTable(encoding);
  for (std::size_t code = 1; code < names.size(); ++code) {
    if (!names[code]) continue;
    // A number opens each run of consecutive codes, and the names behind it count up from there:
    // names at 65, 66 and 70 give " 65/A/B 70/F". Starting at 1 keeps code - 1 inside the table.
    if (!names[code - 1]) differences += ' ' + std::to_string(code);
    differences += std::string("/") + names[code];
  }
  return "<</Type/Encoding/Differences[" + differences + "]>>";
}

// Measures in font units, without scaling. A code without a name, or a name that the font lacks,
// gets glyph 0. The result refers to the face's glyph slot, which the next call overwrites, so
// copy it to keep it, as AddDescriptor does for p.
const FT_Glyph_Metrics& MeasureGlyph(FT_Face face, const char* name) {
  Check(FT_Load_Glyph(face, name ? FT_Get_Name_Index(face, name) : 0, FT_LOAD_NO_SCALE) == 0, "Bad glyph");
  return face->glyph->metrics;
}

std::string AddDescriptor(PDFWriter& writer, const StandardFont& font, FT_Face face, const fs::path& path) {
  const FT_BBox& box = face->bbox;
  const bool is_latin = font.flags & e_latin;
  std::ostringstream dict;
  dict << "<</Type/FontDescriptor/FontName/" << font.name << "/Flags " << font.flags;
  dict << "/FontBBox[" << box.xMin << ' ' << box.yMin << ' ' << box.xMax << ' ' << box.yMax << ']';
  dict << "/Ascent " << (is_latin ? MeasureGlyph(face, "d").horiBearingY : box.yMax);
  // The bottom of a glyph is its top less its height: 460 - 680 would give a /Descent of -220. For
  // the symbol fonts the font's box serves instead.
  const FT_Glyph_Metrics p = MeasureGlyph(face, "p");
  dict << "/Descent " << (is_latin ? p.horiBearingY - p.height : box.yMin);
  dict << "/CapHeight " << (is_latin ? MeasureGlyph(face, "H").horiBearingY : box.yMax);
  dict << "/ItalicAngle " << (font.flags & e_italic ? -12 : 0) << "/StemV " << font.stem_width;
  // The file goes in as it is, so in spite of its .pfb ending it has to hold the bare CFF program
  // that /Type1C stands for. This writes the stream to the output while the descriptor is still
  // being put together in dict.
  dict << "/FontFile3 " << writer.AddStream(ReadFile(path), "/Subtype/Type1C") << ">>";
  return writer.AddObject(dict.str());
}

std::string AddFont(PDFWriter& writer, const StandardFont& font, FT_Library library, const fs::path& path) {
  FT_Face face = nullptr;
  // PDF gives the widths of such fonts in thousandths of the font size. With 1000 units per em the
  // font's own units are just that, and MeasureGlyph's numbers can go out unconverted.
  Check(FT_New_Face(library, path.c_str(), 0, &face) == 0 && face->units_per_EM == 1000,
        "Can't use " + path.string());
  std::ostringstream dict;
  dict << "<</Type/Font/Subtype/Type1/BaseFont/" << font.name << "/Encoding"
       << DescribeEncoding(font.encoding);
  dict << "/FirstChar 32/LastChar 255/Widths[";
  for (int code = 32; code <= 255; ++code)
    dict << MeasureGlyph(face, GetEncodingTable(font.encoding)[code]).horiAdvance << ' ';
  dict << "]/FontDescriptor " << AddDescriptor(writer, font, face, path) << ">>";
  return writer.AddObject(dict.str());
}

std::string AddFonts(PDFWriter& writer, const fs::path& folder) {
  FT_Library library = nullptr;
  Check(FT_Init_FreeType(&library) == 0, "Can't start FreeType");
  std::string entries;
  for (const StandardFont& font : s_fonts)
    entries += std::string("/") + font.name + ' ' + AddFont(writer, font, library, folder / font.file);
  // Also closes the faces that AddFont has opened.
  FT_Done_FreeType(library);
  return writer.AddObject("<<" + entries + ">>");
}

}  // namespace

int main(int argc, char** argv) try {
  Check(argc == 4, "Usage: make_resource_doc FOLDER_OF_THE_CMAPS FOLDER_OF_THE_FONTS OUTPUT");
  PDFWriter writer(argv[3]);
  const std::string catalog = writer.AddObject("<</Type/Catalog>>");
  const std::string fonts = AddFonts(writer, argv[2]);
  const std::string cmaps = AddCMaps(writer, argv[1]);
  writer.Finish("/Root " + catalog + "/F " + fonts + "/C " + cmaps);
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
