#include "Convert/Convert.h"

#include <gmock/gmock.h>

#include <functional>

#include "Common/MessageOf.h"
#include "Convert/SDFOptions.h"
#include "Convert/Text2PDF.h"
#include "Image/ImageTools.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "Platform/Scratch.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

using Img::AppendLittle;
using testing::ElementsAre;
using testing::HasSubstr;

std::string MakeBMP(std::uint32_t width, std::uint32_t height) {
  Img::ByteVector file;
  const std::uint32_t data_size = (width * 3 + 3) / 4 * 4 * height;
  Img::Append(file, "BM");
  for (const std::uint32_t number : {54 + data_size, 0U, 54U, 40U, width, height})
    AppendLittle(file, number, 4);
  AppendLittle(file, 1, 2);
  AppendLittle(file, 24, 2);
  for (const std::uint32_t number : {0U, data_size, 0U, 0U, 0U, 0U}) AppendLittle(file, number, 4);
  file.resize(54 + data_size);
  return {file.begin(), file.end()};
}

struct TIFFPage {
  std::uint32_t width, height, hres, vres;
};

// Gray pages without compression.
std::string MakeTIFF(const std::vector<TIFFPage>& pages) {
  Img::ByteVector file;
  Img::Append(file, "II*");
  file.push_back(0);
  for (const TIFFPage& page : pages) {
    // The offset of this directory, behind the resolutions and the samples.
    const auto start = static_cast<std::uint32_t>(file.size()) + 4;
    const std::uint32_t size = page.width * page.height;
    AppendLittle(file, start + 16 + (size + 1) / 2 * 2, 4);
    for (const std::uint32_t number : {page.hres, 1U, page.vres, 1U}) AppendLittle(file, number, 4);
    file.resize(file.size() + (size + 1) / 2 * 2);
    const struct {
      std::uint32_t tag, type, value;
    } entries[] = {{256, 4, page.width}, {257, 4, page.height}, {258, 3, 8},         {259, 3, 1},
                   {262, 3, 1},          {273, 4, start + 16},  {277, 3, 1},         {278, 4, page.height},
                   {279, 4, size},       {282, 5, start},       {283, 5, start + 8}, {296, 3, 2}};
    AppendLittle(file, std::size(entries), 2);
    for (const auto& entry : entries) {
      AppendLittle(file, entry.tag, 2);
      AppendLittle(file, entry.type, 2);
      AppendLittle(file, 1, 4);
      AppendLittle(file, entry.value, 4);
    }
  }
  AppendLittle(file, 0, 4);
  return {file.begin(), file.end()};
}

class Conversion : public testing::Test {
protected:
  UString Write(const char* name, std::string_view contents) const {
    return UString(m_files.Write(name, contents), UString::e_utf8);
  }
  UString Path(const char* name) const { return UString(m_files.Path(name), UString::e_utf8); }

  const Scratch m_files;
};

std::vector<std::string> GetPageSizes(const PDFDoc& doc) {
  std::vector<std::string> sizes;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    const Rect box = (*page).GetBox(Page::e_media);
    sizes.push_back(std::to_string(static_cast<int>(box.x2)) + "x" +
                    std::to_string(static_cast<int>(box.y2)));
  }
  return sizes;
}

std::string GetText(const PDFDoc& doc) {
  std::string text;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    TextExtractor extractor;
    extractor.Begin(*page);
    UString page_text;
    extractor.GetAsText(page_text);
    text += page_text.ConvertToUtf8();
  }
  return text;
}

TEST_F(Conversion, GivesPicturesPagesOfTheirProportions) {
  const struct {
    const char* name;
    std::string file;
    std::vector<std::string> sizes;
  } cases[] = {
      {"wide.bmp", MakeBMP(10, 5), {"612x306"}},
      {"high.BMP", MakeBMP(5, 10), {"396x792"}},
      {"square.bmp", MakeBMP(3, 3), {"792x792"}},
      {"thin.bmp", MakeBMP(1, 1000), {"3x792"}},
      {"flat.bmp", MakeBMP(1000, 1), {"612x3"}},
      {"pages.tif", MakeTIFF({{85, 110, 100, 100}, {10, 10, 100, 200}}), {"612x792", "612x306"}},
      {"no.tif", MakeBMP(10, 5), {"612x306"}},
  };
  for (const auto& c : cases) {
    PDFDoc doc;
    Convert::ToPdf(doc, Write(c.name, c.file));
    EXPECT_EQ(GetPageSizes(doc), c.sizes) << c.name;
  }
}

TEST_F(Conversion, AppendsPagesOfOtherDocuments) {
  const UString path = Write("a.PDF", PagesDoc()
                                          .AddPage("", "/CropBox [0 0 1 1] /Rotate 90")
                                          .AddPage("", "/MediaBox [0 0 9 9]")
                                          .Finish()
                                          .Text());
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate({0, 0, 5, 5}));
  Convert::ToPdf(doc, path);
  EXPECT_THAT(GetPageSizes(doc), ElementsAre("5x5", "612x792", "9x9"));
  // Further files change nothing in the name, beside which external streams are looked for.
  Convert::ToPdf(doc, Write("b.bmp", MakeBMP(1, 1)));
  EXPECT_EQ(doc.GetSDFDoc().GetImpl().GetFileName(), path);
  EXPECT_EQ(GetPDFDocFromFilename(path).GetPageCount(), 2U);
  EXPECT_EQ(GetPDFDocFromFilename(Path("b.bmp")).GetPageCount(), 1U);
}

TEST_F(Conversion, RefusesWhatItCannotRead) {
  Write("report", "x");
  Write("archive.", "x");
  Write("drawing.wmf", "x");
  Write("latin1.txt", "caf\xE9 au lait");
  const struct {
    const char *name, *message;
  } cases[] = {
      {"missing.txt", "Input file does not exist."},
      {"report", "Input file is of unknown type because file extension is not specified."},
      {"archive.", "ToPDF cannot convert this file format on this platform."},
      {"drawing.wmf", "ToPDF cannot convert this file format on this platform."},
      {"latin1.txt",
       "Error converting text content using Text2PDF module. "
       "The file isn't Unicode text: save it in the encoding UTF-8."},
  };
  for (const auto& c : cases) {
    PDFDoc doc;
    try {
      Convert::ToPdf(doc, Path(c.name));
      ADD_FAILURE() << c.name;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message) << c.name;
      EXPECT_EQ(e.GetFunction(), "flx::PDF::Convert::ToPdf") << c.name;
    }
    EXPECT_EQ(doc.GetPageCount(), 0U) << c.name;
  }
  EXPECT_THAT(MessageOf([&] { GetPDFDocFromFilename(Path("missing")); }),
              HasSubstr("missing does not exist"));
}

TEST(TextExtensions, AreToldByTheWholeExtension) {
  const struct {
    const char16_t* extension;
    bool is_text, is_source;
  } cases[] = {{u".TXT", true, false},   {u".Cpp", true, true},        {u".monotext", true, true},
               {u".text", false, false}, {u".plaintext", true, false}, {u"", false, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(IsTextExtension(UString(c.extension)), c.is_text);
    EXPECT_EQ(IsSourceCodeExtension(UString(c.extension)), c.is_source);
  }
}

TEST(TextOptionReader, ChecksWhatItReads) {
  const auto read = [](const std::function<void(SDFOptionsBase&)>& put) {
    SDFOptionsBase options;
    put(options);
    return TextOptionReader(options);
  };
  EXPECT_EQ(read([](SDFOptionsBase& o) { o.PutNumber("BytesPerBite", 2048.9); }).bytes_per_bite, 2048U);
  EXPECT_EQ(read([](SDFOptionsBase& o) { o.PutNumber("BytesPerBite", -1); }).bytes_per_bite, 1024U);
  EXPECT_EQ(read([](SDFOptionsBase& o) { o.PutNumber("BytesPerBite", 1e30); }).bytes_per_bite, 1U << 24);
  EXPECT_EQ(read([](SDFOptionsBase& o) { o.PutBool("FontFace", true).PutBool("Other", true); }).font_size,
            12);
  const struct {
    const char* message;
    std::function<void(SDFOptionsBase&)> put;
  } failures[] = {
      {"value must be a double", [](SDFOptionsBase& o) { o.PutString("FontSize", "9"); }},
      {"value must be a uint", [](SDFOptionsBase& o) { o.PutBool("BytesPerBite", true); }},
      {"value must be a bool", [](SDFOptionsBase& o) { o.PutNumber("UseSourceCodeFormatting", 1); }},
      {"FontSize", [](SDFOptionsBase& o) { o.PutNumber("FontSize", 0); }},
      {"PageWidth", [](SDFOptionsBase& o) { o.PutNumber("PageWidth", HUGE_VAL); }},
      {"MarginLeft", [](SDFOptionsBase& o) { o.PutNumber("MarginLeft", 8); }},
      {"MarginBottom", [](SDFOptionsBase& o) { o.PutNumber("MarginBottom", -1); }},
  };
  for (const auto& c : failures) EXPECT_THAT(MessageOf([&] { read(c.put); }), HasSubstr(c.message));
}

TEST(SDFOptions, LiveInTheDictionary) {
  SDF::Dict dict;
  dict.PutNumber("a", 1.5);
  dict.PutName("b", "name");
  SDF::Obj* const nested = dict.PutArray("c");
  {
    SDFOptionsBase options(&dict);
    EXPECT_THAT(options.GetKeys(), ElementsAre("a", "b", "c"));
    EXPECT_EQ(options.Get("a").GetDouble(), 1.5);
    EXPECT_EQ(options.Get("b").m_val_type, KeyValuePair::kJsonNull);
    EXPECT_EQ(options.Get("c").mp_object, nested);
    EXPECT_EQ(options.Get("missing").m_val_type, KeyValuePair::kJsonNull);
    options.PutString("a", std::string_view("x\0y", 3));
    EXPECT_EQ(options.Get(std::string_view("a\0z", 3)).GetString(), std::string_view("x\0y", 3));
  }
  EXPECT_TRUE(dict.FindObj("a")->IsString());
  EXPECT_THROW(SDFOptionsBase(static_cast<const SDF::Obj*>(&dict)).PutBool("a", true), Common::Exception);
}

TEST_F(Conversion, LaysOutTextInEveryUnicodeEncoding) {
  const std::u32string text = U"Grüße aus Łódź\r\nПривет, 世界!\r\n";
  const auto encode = [&](int unit_size, bool big_endian, bool has_mark) {
    Img::ByteVector bytes;
    for (const char32_t c : (has_mark ? U"\uFEFF" : U"") + text)
      (big_endian ? Img::AppendBig : AppendLittle)(bytes, c, unit_size);
    return std::string(bytes.begin(), bytes.end());
  };
  const std::string utf8 = "Grüße aus Łódź\r\nПривет, 世界!\r\n";
  const struct {
    const char* name;
    std::string file;
  } cases[] = {{"utf8", utf8},
               {"utf8 with a mark", "\xEF\xBB\xBF" + utf8},
               {"utf16le", encode(2, false, true)},
               {"utf16be", encode(2, true, true)},
               {"utf32le", encode(4, false, true)},
               {"utf32be", encode(4, true, true)}};
  for (const auto& c : cases) {
    PDFDoc doc;
    Convert::ToPdf(doc, Write("notes.txt", c.file));
    EXPECT_THAT(GetPageSizes(doc), ElementsAre("612x792")) << c.name;
    EXPECT_EQ(GetText(doc), "Grüße aus Łódź\nПривет, 世界!\n") << c.name;
  }
}

TEST_F(Conversion, ReadsXMLInTheEncodingThatItNames) {
  const struct {
    const char *name, *encoding;
    bool is_known;
  } cases[] = {
      {"latin.xml", "ISO-8859-1", true}, {"other.xml", "KOI8-R", false}, {"latin.txt", "ISO-8859-1", false}};
  for (const auto& c : cases) {
    const std::string head = std::string("<?xml version='1.0' encoding='") + c.encoding + "'?>";
    const UString path = Write(c.name, head + "\r\n<a b='&lt;'>caf\xE9 &amp;<!-- \xFC --></a>");
    PDFDoc doc;
    const auto convert = [&] { Convert::ToPdf(doc, path); };
    if (!c.is_known) {
      EXPECT_THAT(MessageOf(convert), HasSubstr("UTF-8")) << c.name;
      continue;
    }
    convert();
    EXPECT_EQ(GetText(doc), head + "\n<a b='&lt;'>café &amp;<!-- ü --></a>\n");
  }
}

TEST_F(Conversion, GivesEachWordOfALongTextOnce) {
  // Words of all lengths, so that every cut between two pieces of the file is met.
  std::string file, expected;
  for (int i = 0; i < 20000; ++i) {
    const std::string word = std::string(static_cast<std::size_t>(i % 13), 'x') + std::to_string(i);
    file += word + (i % 50 == 49 ? "\r\n" : " ");
    expected += word + ' ';
  }
  PDFDoc doc;
  Convert::ToPdf(doc, Write("long.txt", file));
  std::string text = GetText(doc);
  std::replace(text.begin(), text.end(), '\n', ' ');
  EXPECT_EQ(text, expected);
}

TEST_F(Conversion, GivesAnEmptyFileAPage) {
  PDFDoc doc;
  Convert::ToPdf(doc, Write("empty.txt", ""));
  EXPECT_THAT(GetPageSizes(doc), ElementsAre("612x792"));
}

}  // namespace
}  // namespace flx::PDF
