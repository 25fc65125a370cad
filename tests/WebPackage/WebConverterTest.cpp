/*
 * Checks the packages made from PDF documents: their parts, the references between them, the order
 * of the text, flattening, masks, passwords and damaged input. Most tests build a small document,
 * convert it to a file or read it from a WebPackageStream, and load the archive into a map from
 * lower-case names to contents. FindAll puts the names it finds in lower case too, so that they
 * can be looked up there. Font names differ from one conversion to the next, so tests that compare
 * two packages blank them first.
 */
#include "WebPackage/WebConverter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <regex>
#include <set>

#include "../Platform/Scratch.h"
#include "Common/Crypto/AES.h"
#include "Common/Exception.h"
#include "Filters/Bytes.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/PDFDoc.h"
#include "SDF/PDFFile.h"
#include "WebPackage/WebOptions.h"
#include "WebPackage/WebPackageStream.h"
#include "ZIP/FileEntry.h"
#include "ZIP/ZipFile.h"

namespace flx::webpackage {
namespace {

// Three pages that share a font. Only the last uses some of its letters, and only the second a group.
PDF::PDFDoc MakeDocument() {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R /Outlines 20 0 R >>");
  // The pages have no resources of their own and inherit these, as they do the media box.
  file.Add(2,
           "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 /MediaBox [0 0 200 100] "
           "/Resources << /Font << /F 9 0 R >> /XObject << /G 10 0 R /I 11 0 R >> >> >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 6 0 R >>");
  file.Add(4, "<< /Type /Page /Parent 2 0 R /Contents 7 0 R >>");
  // The rotation swaps the sides, so this page of 200 by 100 is shown 100 wide and 200 high.
  file.Add(5, "<< /Type /Page /Parent 2 0 R /Contents 8 0 R /Rotate 90 >>");
  file.AddStream(6, "", "BT /F 20 Tf 9 50 Td (first) Tj ET");
  file.AddStream(7, "", "/G Do q 9 0 0 9 0 0 cm /I Do Q BT /F 20 Tf 9 50 Td (middle) Tj ET");
  file.AddStream(8, "", "q 9 0 0 9 0 0 cm /I Do Q BT /F 20 Tf 9 50 Td (QUEUE) Tj ET");
  file.Add(9, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  file.AddStream(10, "/Subtype /Form /BBox [0 0 200 100] /Group << /S /Transparency >>",
                 "1 0 0 rg 100 10 50 20 re f");
  // Two RGB pixels of 8 bits a component need 2 * 3 = 6 bytes, one for each letter.
  file.AddStream(11, "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB",
                 "abcdef");
  file.Add(20, "<< /First 21 0 R /Last 21 0 R >>");
  file.Add(21, "<< /Title (Chapter) /Parent 20 0 R /Dest [4 0 R /Fit] >>");
  return PDF::PDFDoc(file.AddXRef("/Root 1 0 R").Bytes());
}

std::vector<std::uint8_t> ReadAll(Filters::Filter& filter) {
  std::vector<std::uint8_t> bytes;
  // Size tells how many bytes can be read at Begin now, not how many the filter holds in all.
  // Consume moves on to the next ones, and a size of 0 is the end.
  for (std::uint64_t size = filter.Size(); size > 0; size = filter.Size()) {
    bytes.insert(bytes.end(), filter.Begin(), filter.Begin() + size);
    filter.Consume(size);
  }
  return bytes;
}

// By their names in lower case, as the archive's reader gives them.
using Parts = std::map<std::string, std::string>;

Parts ReadParts(Filters::zip::ZipFile& archive) {
  Parts parts;
  for (const auto& entry : archive.GetEntries()) {
    const std::vector<std::uint8_t> bytes = ReadAll(*archive.GetEntryStream(*entry));
    // A name that is already in the map makes emplace return false, so an archive with two entries
    // of one name fails here.
    EXPECT_TRUE(parts.emplace(entry->getFileName(), std::string(bytes.begin(), bytes.end())).second);
  }
  return parts;
}

Parts Convert(const WebOptions& options) {
  const Scratch folder;
  const UString path(folder.Path("package.qdx"), UString::e_utf8);
  PDF::PDFDoc doc = MakeDocument();
  WebConverter::Convert(doc, path, options);
  Filters::zip::ZipFile archive(path.ConvertToUtf8());
  // The parts are copied into memory, so the result doesn't depend on the archive or the folder,
  // which both end here.
  return ReadParts(archive);
}

std::set<std::string> FindAll(const std::string& text, const std::string& pattern) {
  const std::regex regex(pattern);
  std::set<std::string> found;
  for (std::sregex_iterator it(text.begin(), text.end(), regex), end; it != end; ++it)
    found.insert(Filters::zip::ToLowerName((*it)[1].str()));
  return found;
}

TEST(WebConverter, NamesEveryPartThatAPageNeeds) {
  const Parts parts = Convert({});
  for (int page = 1; page <= 3; ++page) {
    const std::string number = std::to_string(page);
    // Finds quoted paths that begin with F or I, such as those of fonts and images, and stops at a
    // hash, so that a link's target is left off.
    const std::set<std::string> used = FindAll(parts.at("pages/" + number + ".xaml"), "\"/([FI][^\"#]+)"),
                                related = FindAll(parts.at("pages/_rels/" + number + ".xaml.rels"),
                                                  "Target=\"/([^\"]+)");
    // std::includes needs sorted ranges, which the sets provide. The page may relate to more than
    // its markup names, such as the thumbnail.
    EXPECT_TRUE(std::includes(related.begin(), related.end(), used.begin(), used.end())) << page;
    EXPECT_TRUE(related.contains("thumbs/" + number + ".jpg")) << page;
    for (const std::string& name : related) EXPECT_TRUE(parts.contains(name)) << name;
    EXPECT_FALSE(used.empty()) << page;
  }
  EXPECT_NE(parts.at("document/structure/docstruct.struct").find("Chapter"), std::string::npos);
  // This is the rotated page, in units of 1/96 inch: 100 * 96 / 72 = 133.3 and 200 * 96 / 72 =
  // 266.7, with the fractions cut off.
  EXPECT_NE(parts.at("document/fixeddocument.fdoc").find("Width=\"133\" Height=\"266\""), std::string::npos);
}

TEST(WebConverter, WritesOneFontForAllPages) {
  for (const bool is_prepared : {false, true}) {
    WebOptions options;
    options.is_prepared = is_prepared;
    const Parts parts = Convert(options);
    // Helvetica's "Q" is 778 thousandths of an em wide.
    EXPECT_NE(parts.at("struct/font.xml").find("<c bbox=\"0:778\">Q</c>"), std::string::npos);
    // One font part serves all three pages, though they use different letters of it.
    EXPECT_EQ(std::count_if(parts.begin(), parts.end(),
                            [](const auto& part) { return part.first.starts_with("fonts/"); }),
              1);
  }
}

TEST(WebConverter, GivesEveryPartAContentType) {
  const Parts parts = Convert({});
  const std::set<std::string> types = FindAll(parts.at("[content_types].xml"), "Extension=\"([^\"]+)");
  for (const auto& [name, data] : parts) {
    // The part that lists the types isn't listed in itself.
    if (name == "[content_types].xml") continue;
    // Looks up what follows the last dot. Without a dot, rfind gives npos, adding 1 wraps to 0,
    // and the whole name is looked up, which then fails.
    EXPECT_TRUE(types.contains(name.substr(name.rfind('.') + 1))) << name;
  }
}

TEST(WebConverter, LeavesOutThumbnails) {
  WebOptions options;
  options.has_thumbnails = false;
  const Parts parts = Convert(options);
  EXPECT_FALSE(parts.contains("thumbs/1.jpg"));
  EXPECT_NE(parts.at("document/fixeddocument.fdoc").find("IncludesThumbs=\"false\""), std::string::npos);
}

TEST(WebConverter, TellsTheOrderOfTheText) {
  // The glyphs of the third page spell "QUEUE"; those of the second are one word too.
  const Parts parts = Convert({});
  for (const char* const name : {"struct/2.xml", "struct/3.xml"}) {
    const std::string& text = parts.at(name);
    // Drops what comes before the text. Without an "<F>", substr throws and the test fails.
    const std::string words = text.substr(text.find("<F>"));
    // The eighth character of the name is the page number. The six glyphs of "middle" have the
    // numbers 0 to 5, and the five of "QUEUE" 0 to 4, so a single range shows that each was taken
    // as one word.
    EXPECT_EQ(words, std::string("<F><P><L>0:") + (name[7] == '2' ? '5' : '4') + "</L></P></F></TextData>");
  }
  WebOptions options;
  options.is_compatible = true;
  // Compatible packages hold the words themselves rather than glyph numbers.
  EXPECT_NE(Convert(options).at("text/2.xml").find("<UnicodeString>middle"), std::string::npos);
}

TEST(WebConverter, TurnsPagesIntoPicturesWithTheirText) {
  // The group makes the page a picture in every mode.
  for (const auto mode : {WebOptions::e_flatten_fast, WebOptions::e_flatten_simple}) {
    WebOptions options;
    options.flatten_content = mode;
    const Parts parts = Convert(options);
    const std::string &markup = parts.at("pages/2.xaml"), &text = parts.at("struct/2.xml");
    EXPECT_NE(markup.find("UnicodeString=\"middle\""), std::string::npos) << markup;
    // The red rectangle has to be in the picture, so its color may not be left in the markup.
    EXPECT_EQ(markup.find("#FF0000"), std::string::npos) << "the group's rectangle";
    // The group and the image that was drawn over it share one picture.
    EXPECT_EQ(FindAll(markup, "ImageSource=\"([^\"]+)").size(), 1U) << markup;
    // The range is the same as without flattening, so the glyph numbers still fit the text that
    // was kept.
    EXPECT_NE(text.find("<L>0:5</L>"), std::string::npos) << text;
  }
}

TEST(WebConverter, NamesBlendModesBesideThePixelsThatTheyMake) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 90 90] >>")
      .Add(3,
           "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /ExtGState << /M << /BM /Multiply >> "
           ">> "
           "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> /XObject << /G 5 0 R >> >> "
           ">>")
      .AddStream(4, "",
                 "1 1 0 rg 0 0 90 90 re f /M gs 0 1 1 rg 9 9 9 9 re f BT /F 9 Tf 9 50 Td (a) Tj ET /G Do")
      .AddStream(5, "/Subtype /Form /BBox [0 0 90 90] /Group << /S /Transparency >>", "30 30 9 9 re f");
  for (const bool is_compatible : {false, true}) {
    WebOptions options;
    options.flatten_content = WebOptions::e_flatten_off;
    options.is_compatible = is_compatible;
    // AddXRef is called on a copy, so that the file stays as it was for the next round.
    PDF::PDFDoc doc(SDF::PDFFile(file).AddXRef("/Root 1 0 R").Bytes());
    const Scratch folder;
    const std::string path = folder.Path("package.qdx");
    WebConverter::Convert(doc, UString(path, UString::e_utf8), options);
    Filters::zip::ZipFile archive(path);
    const std::string markup = ReadParts(archive).at("pages/1.xaml");
    for (const char* const element : {"Path", "Glyphs", "Canvas"}) {
      // The pattern can't pass a ">", so the attribute has to be in the tag of that element and
      // not in a later one.
      const std::regex blended("<" + std::string(element) + "[^>]* flx:BlendMode=\"multiply\"");
      // Compatible packages leave the attribute out, but both kinds have the picture.
      EXPECT_EQ(std::regex_search(markup, blended), !is_compatible) << element << markup;
    }
    EXPECT_EQ(FindAll(markup, "ImageSource=\"([^\"]+)").size(), 1U) << markup;
  }
}

TEST(WebConverter, MakesPicturesOfPagesWithMasks) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 90 90] >>")
      .Add(3,
           "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /ExtGState << /M << /SMask << /S "
           "/Luminosity /G 5 0 R >> >> >> /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> "
           ">> >> >>")
      .AddStream(4, "", "BT /F 9 Tf 9 50 Td (a) Tj ET /M gs 9 9 9 9 re f")
      .AddStream(5, "/Subtype /Form /BBox [0 0 90 90] /Group << /S /Transparency /CS /DeviceGray >>",
                 ".5 g 0 0 90 90 re f");
  // Without renders_masks the letter stays text, and the one picture is a PNG even though JPEG is
  // preferred. With it the page has no text left, and the preference decides the format.
  const struct {
    bool renders_masks, prefers_jpeg;
    const char* image;
  } cases[] = {{false, true, ".png"}, {true, false, ".png"}, {true, true, ".jpg"}};
  for (const auto& c : cases) {
    WebOptions options;
    options.flatten_content = WebOptions::e_flatten_off;
    options.renders_masks = c.renders_masks;
    options.prefers_jpeg = c.prefers_jpeg;
    PDF::PDFDoc doc(SDF::PDFFile(file).AddXRef("/Root 1 0 R").Bytes());
    const Scratch folder;
    const std::string path = folder.Path("package.qdx");
    WebConverter::Convert(doc, UString(path, UString::e_utf8), options);
    Filters::zip::ZipFile archive(path);
    const Parts parts = ReadParts(archive);
    const std::set<std::string> images = FindAll(parts.at("pages/1.xaml"), "ImageSource=\"/([^\"]+)");
    // Stops the test if there is no image, since the next lines read the first one.
    ASSERT_EQ(images.size(), 1U);
    EXPECT_TRUE(images.begin()->ends_with(c.image)) << *images.begin();
    EXPECT_TRUE(parts.contains(*images.begin()));
    // The numbers of the glyphs count in what is there.
    EXPECT_EQ(parts.at("pages/1.xaml").find("<Glyphs") == std::string::npos, c.renders_masks);
    EXPECT_EQ(parts.at("struct/1.xml").find("<L>") == std::string::npos, c.renders_masks);
  }
}

// Of an entry that the password "AB" hides. Its key is made of that, of the end of its name, and of the
// numbers from 0 to 15.
std::string Reveal(const std::string& archive, const std::string& name) {
  // A local file header in a ZIP archive has 30 bytes before the name, and the first place where
  // the name occurs is taken for that header. If the name isn't found, the start is out of range
  // and substr throws.
  const std::size_t start = archive.find(name) - 30;
  EXPECT_EQ(archive.substr(start, 4), "PK\3\4") << name;
  std::size_t size = 0;
  // The compressed size is at offset 18 with its low byte first, so the loop goes from the highest
  // byte down.
  for (std::size_t i = 4; i-- > 0;) size = size << 8 | static_cast<std::uint8_t>(archive[start + 18 + i]);
  // The data is read right behind the name, which holds for headers with an empty extra field.
  std::vector<std::uint8_t> data(
      archive.begin() + static_cast<std::ptrdiff_t>(start + 30 + name.size()),
      archive.begin() + static_cast<std::ptrdiff_t>(start + 30 + name.size() + size));
  std::uint8_t key[16];
  // The password is filled up with zeros at its end, but the name at its front. "Annots.xfdf" has
  // 11 characters, so 5 zeros come before it.
  const std::string end = std::string(16, '\0') + name, password = "AB" + std::string(14, '\0');
  // The three values are joined with OR. For "Annots.xfdf" the first byte is 0 | 0x41 | 0 = 0x41
  // and the second 1 | 0x42 | 0 = 0x43.
  for (std::size_t i = 0; i < 16; ++i)
    key[i] = static_cast<std::uint8_t>(i | static_cast<std::uint8_t>(password[i]) |
                                       static_cast<std::uint8_t>(end[end.size() - 16 + i]));
  Common::AESContext context;
  Common::AESExpandDecryptKey128(key, context);
  // The first 16 bytes are the initialization vector, so the text begins behind them and is
  // decrypted in place.
  std::uint8_t* const text = data.data() + 16;
  Common::AESDecryptCBC(text, text, static_cast<std::int32_t>(size - 16), data.data(), context);
  // The last decrypted byte tells how many bytes of padding to cut off, itself included. This has
  // to wait for the decryption.
  const std::vector<std::uint8_t> deflated(data.begin() + 16, data.end() - data.back());
  // ZIP entries hold bare deflate data without the zlib header, hence raw.
  Filters::FlateDecode inflated(std::make_unique<Filters::ExtBufInputFilter>(deflated), /*raw=*/true);
  return Filters::ReadText(inflated);
}

TEST(WebConverter, HidesEveryPartBehindAPassword) {
  WebOptions options;
  options.password = "AB";
  PDF::PDFDoc doc = MakeDocument();
  WebPackageStream stream(doc, options);
  const std::vector<std::uint8_t> bytes = ReadAll(stream);
  const std::string archive(bytes.begin(), bytes.end());
  const Parts plain = Convert({});
  // The names are in the case in which the archive writes them, as they are searched for in its
  // bytes and go into the key. The map of the plain package needs them in lower case.
  for (const char* const name :
       {"Pages/_rels/1.xaml.rels", "Struct/2.xml", "Annots.xfdf", "[Content_Types].xml"}) {
    const auto without_fonts = [](const std::string& text) {
      return std::regex_replace(text, std::regex("Fonts/[^\"]*"), "Fonts/");
    };
    EXPECT_EQ(without_fonts(Reveal(archive, name)), without_fonts(plain.at(Filters::zip::ToLowerName(name))))
        << name;
  }
}

TEST(WebConverter, WritesLooseFiles) {
  const Scratch folder;
  PDF::PDFDoc doc = MakeDocument();
  WebOptions options;
  // With this option the path names a folder, and the parts become files in it under their own
  // names.
  options.has_external_parts = true;
  WebConverter::Convert(doc, UString(folder.Path("package"), UString::e_utf8), options);
  for (const char* const name :
       {"package/Pages/3.xaml", "package/[Content_Types].xml", "package/Thumbs/2.jpg"})
    EXPECT_GT(std::filesystem::file_size(folder.Path(name)), 0u) << name;
}

TEST(WebConverterHostile, ConvertsThePagesThatAreThere) {
  // The page tree counts too many, and the page has no area.
  SDF::PDFFile file;
  // The count promises two pages, but there is one, and its media box is empty.
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 2 >>")
      .Add(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 0 0] >>");
  PDF::PDFDoc doc(file.AddXRef("/Root 1 0 R").Bytes());
  WebPackageStream stream(doc, {});
  const std::vector<std::uint8_t> bytes = ReadAll(stream);
  auto memory = std::make_unique<Filters::MemoryFilter>(bytes.size(), true);
  // The bytes have to be in place before the archive takes over the filter, because it reads the
  // directory from them.
  std::copy(bytes.begin(), bytes.end(), memory->Begin());
  Filters::zip::ZipFile archive(std::move(memory));
  const Parts parts = ReadParts(archive);
  // Even a page without area gets a thumbnail, and the page that was merely counted gets no part.
  EXPECT_TRUE(parts.contains("thumbs/1.jpg"));
  EXPECT_FALSE(parts.contains("pages/2.xaml"));
}

// The app may change the document before it reads the rest.
TEST(WebConverterHostile, FailsForPagesThatWereDeleted) {
  SDF::PDFFile file;
  // The page is written directly into the array, so erasing Kids takes away the last reference to
  // it.
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] >>] /Count 1 >>");
  PDF::PDFDoc doc(file.AddXRef("/Root 1 0 R").Bytes());
  WebPackageStream stream(doc, {});
  // Comes after the stream is made and before it is read, so the exception is expected from the
  // reading and not from the constructor.
  doc.GetSDFDoc().GetObj(2)->Erase("Kids");
  EXPECT_THROW(ReadAll(stream), Common::Exception);
}

// But for the fonts, whose names are random and are the keys that disguise them.
Parts WithoutFonts(Parts parts) {
  Parts rest;
  for (auto& [name, data] : parts) {
    // Leaves out the font parts and, in the others, cuts each font's path down to its folder. The
    // pattern stops before the closing quote, so the text around it is still compared.
    if (!name.starts_with("fonts/"))
      rest[name] = std::regex_replace(data, std::regex("Fonts/[^\"]*"), "Fonts/");
  }
  return rest;
}

TEST(WebPackageStream, GivesTheEntriesOfTheFile) {
  PDF::PDFDoc doc = MakeDocument();
  WebPackageStream stream(doc, {});
  const std::vector<std::uint8_t> bytes = ReadAll(stream);
  // The stream still answers 0 once it has been read to the end.
  EXPECT_EQ(stream.Size(), 0u);
  auto memory = std::make_unique<Filters::MemoryFilter>(bytes.size(), true);
  std::copy(bytes.begin(), bytes.end(), memory->Begin());
  Filters::zip::ZipFile archive(std::move(memory));
  // The streamed package and the one written to a file come from separate conversions, and must
  // agree in names and contents apart from the fonts.
  EXPECT_EQ(WithoutFonts(ReadParts(archive)), WithoutFonts(Convert({})));
}

}  // namespace
}  // namespace flx::webpackage
