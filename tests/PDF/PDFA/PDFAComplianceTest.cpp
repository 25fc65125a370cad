/*
 * Tests PDFACompliance as a whole: the error list it reports, encrypted input, and the rules for
 * catalog, pages, objects, structure, output intents, colours, actions and annotations. Files come
 * from ArchiveFile; tables go through Check, while tests of a repair convert a file and follow
 * keys from its catalog with Find. Objects of interest often hang on a private /Kept key, which
 * gives Find a way to them. The last tests use long chains, nesting and broken syntax to show that
 * checking ends and still reports what it can.
 */
#include "PDF/PDFA/PDFACompliance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Image/Image.h"
#include "PDF/Lumora.h"
#include "PDF/PDFA/ArchiveFile.h"
#include "SDF/Security/StdSecurityHandler.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::AsBytes;
using SDF::Obj;
using testing::IsEmpty;

// Follows keys from the catalog; "0" is the first element of an array.
Obj* Find(const ArchiveFile::Converted& result, std::initializer_list<const char*> keys) {
  Obj* obj = result.doc.GetSDFDoc().GetRoot();
  for (const char* const key : keys) {
    // Once a key is missing, the null is carried to the end, so callers can test for absence. For
    // an array the key must be a number, or std::stoul throws.
    if (obj) obj = obj->IsArray() ? obj->GetAt(std::stoul(key)) : obj->FindObj(key);
  }
  return obj;
}

std::string ReadData(const Obj* stream) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

std::string Replace(std::string text, std::string_view from, std::string_view to) {
  // If the text isn't found, replace throws std::out_of_range, so a changed file layout can't go
  // unnoticed. Callers use a replacement of equal length, because the cross-reference table of the
  // file holds byte offsets that would no longer fit.
  return text.replace(text.find(from), from.size(), to);
}

// Up to 10 objects are kept per error, as the test of max_refs below shows.
Errors Validate(const std::string& file, bool first_stop = false) {
  return GetErrors(PDFACompliance(false, AsBytes(file), nullptr, e_Level2B, 10, first_stop));
}

// The example of the PDF standard, in hexadecimal, and what it decodes to.
const ArchiveFile::Stream s_lzw = {"/Filter[/ASCIIHexDecode/LZWDecode]", "800B6050220C0C8501>"};
constexpr const char* s_lzw_text = "-----A---B";
constexpr const char* s_script = "<</S/JavaScript/JS(x)>>";
// The same as ArchiveFile's default intent, but with the CMYK profile in object 7.
constexpr const char* s_cmyk_intent =
    "[<</S/GTS_PDFA1/OutputConditionIdentifier(x)/DestOutputProfile 7 0 R>>]";

TEST(PDFACompliance, ListsErrorsAndObjectsInOrder) {
  ArchiveFile file{.catalog = "/AA<<>>/Requirements[]"};
  // Twelve LZW streams, objects 10 to 21, give one error, 1101, with twelve objects.
  for (int number = 10; number < 22; ++number) file.streams[number] = s_lzw;
  const auto check = [&](int max_refs) {
    return PDFACompliance(false, AsBytes(file.Text()), nullptr, e_Level2B, max_refs);
  };
  const PDFACompliance result = check(10);
  // The errors come in rising order: 621 for /AA, 1101 for LZW, and 11000.
  ASSERT_EQ(result.ErrorCount(), 3);
  EXPECT_EQ(result.ErrorAt(0), 621);
  EXPECT_EQ(result.ErrorAt(2), 11000);
  EXPECT_EQ(result.RefCount(1101), 10);
  // With a limit of 10 the objects 10 to 19 are kept, so index 9 is object 19.
  EXPECT_EQ(result.RefAt(1101, 9), 19U);
  // An index out of range gives 0, which is no object a file can use. Asking for an error that
  // isn't there throws instead.
  EXPECT_EQ(result.RefAt(1101, 10), 0U);
  EXPECT_EQ(result.RefAt(1101, -1), 0U);
  EXPECT_THROW(result.ErrorAt(3), Common::Exception);
  EXPECT_THROW(result.RefCount(10), Common::Exception);
  EXPECT_EQ(check(0).RefCount(1101), 0);
  // A negative limit means no limit, and 0 keeps the error but none of its objects.
  EXPECT_EQ(check(-1).RefCount(1101), 12);
  EXPECT_STREQ(PDFACompliance::MessageFor(3), "Doc catalog is missing AF entry");
  EXPECT_STREQ(PDFACompliance::MessageFor(0), "Bad id");
}

TEST(PDFACompliance, NeverStopsWithoutAReport) {
  // Stopping at the first error leaves exactly one, whichever check comes first. The /AA in these
  // files would also bring 621, but another check reports before it.
  EXPECT_EQ(Validate(ArchiveFile{.catalog = "/AA<<>>", .trailer = "/ID[<><>]"}.Text(), true), Errors{131});
  EXPECT_EQ(Validate(ArchiveFile{.catalog = "/AA<<>>/OCProperties<<>>"}.Text(), true), Errors{10});
  EXPECT_EQ(Validate(ArchiveFile{.catalog = "/AA<<>>/Names<</JavaScript<<>>>>"}.Text(), true), Errors{622});
}

TEST(PDFACompliance, RemovesEncryption) {
  const Scratch folder;
  const UString path(folder.Path("file.pdf"), UString::e_utf8);
  PDFDoc doc(AsBytes(ArchiveFile{.content = "0 0 9 9 re f"}.Text()));
  auto handler = std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard");
  handler->SetUserPassword({'k', 'e', 'y'});
  doc.SetSecurityHandler(std::move(handler));
  // The header says 1.4, and object streams came with PDF 1.5, so they are turned off.
  doc.GetSDFDoc().Save(path, SDF::SaveNoObjectStreams, nullptr, "%PDF-1.4");

  // The cast gives both elements of the list the same type; a bare nullptr beside a string would
  // keep it from being deduced. No password and a wrong one must fail alike.
  for (const char* const password : {static_cast<const char*>(nullptr), "wrong"}) {
    EXPECT_THAT(
        [&] { PDFACompliance(false, path, password, e_Level2B); },
        testing::ThrowsMessage<Common::Exception>(testing::HasSubstr("Document is password protected")));
  }
  PDFACompliance conversion(true, path, "key", e_Level2B);
  // Encryption is reported even though the password opened the file, since PDF/A forbids it.
  EXPECT_TRUE(GetErrors(conversion).contains(132));
  // Saves over the file it was opened from, so the check below reads the converted file, now
  // without a password.
  conversion.Save(path, true);
  EXPECT_THAT(GetErrors(PDFACompliance(false, path, nullptr, e_Level2B)), IsEmpty());
  EXPECT_EQ(ReadData(PDFDoc(path).GetPage(1).GetContents()), "0 0 9 9 re f");
}

TEST(PDFACompliance, ChecksTheCatalogAndThePages) {
  // Without a given level a case is for 2B, and the same entry can be right there and wrong in
  // part 1, as /UR3 shows. A flag set to false is no error. A page side of 3 units passes and 2.5
  // doesn't, which the conversion leaves. A missing output intent matters once something is
  // transparent, here an annotation with /CA .5.
  Check({
      {"sound", {}, {}},
      {"no identifier", {.trailer = ""}, {131}},
      {"usage rights", {.catalog = "/Perms<</UR3<<>>>>"}, {}},
      {"usage rights in part 1", {.level = e_Level1B, .catalog = "/Perms<</UR3<<>>>>"}, {11210}},
      {"digest", {.catalog = "/Perms<</DocMDP<</Reference[<</DigestMethod/MD5>>]>>>>"}, {11210}},
      {"names",
       {.level = e_Level1B, .catalog = "/Names<</EmbeddedFiles<<>>/AlternatePresentations<<>>>>"},
       {1112, 6101}},
      {"layers in part 1", {.level = e_Level1B, .catalog = "/OCProperties<</OCGs[]/D<<>>>>"}, {1131}},
      {"layers without a configuration", {.catalog = "/OCProperties<</OCGs[]>>"}, {10}},
      {"form",
       {.catalog = "/AcroForm<</Fields[]/NeedAppearances true/XFA[]>>/NeedsRendering true"},
       {92, 93, 94}},
      {"form flags off",
       {.catalog = "/AcroForm<</Fields[]/NeedAppearances false>>/NeedsRendering false"},
       {}},
      {"smallest page", {.page = "/MediaBox[0 0 3 792]"}, {}},
      {"page too small", {.page = "/MediaBox[0 0 2.5 792]"}, {1135}, {1135}},
      {"group in part 1", {.level = e_Level1B, .page = "/Group<</S/Transparency>>"}, {43}},
      {"thumbnail without colours",
       {.page = "/Thumb 10 0 R", .streams = {{10, {"/BitsPerComponent 8", ""}}}},
       {11}},
      {"opaque without intent", {.intents = "[]"}, {}},
      {"transparent without intent",
       {.page = "/Annots[<</Subtype/Text/F 4/Rect[0 0 9 9]/CA .5/AP<</N 8 0 R>>>>]", .intents = "[]"},
       {21020}},
  });
}

TEST(PDFACompliance, HiddenLayersStayHiddenInPart1) {
  const std::string form = "/Subtype/Form/BBox[0 0 9 9]/Resources<</Properties<</Off 11 0 R>>>>";
  // Layer 10 is on and 11 off. Object 12 asks for all of its groups to be off, which holds for 11,
  // so the content under /NotOff is visible. Part 1 has no layers, so hidden things must go for
  // good, or they would appear.
  const ArchiveFile file = {
      .level = e_Level1B,
      .catalog = "/OCProperties<</OCGs[10 0 R 11 0 R]/D<</OFF[11 0 R]>>>>",
      .page = "/Annots[<</Subtype/Link/F 4/OC 11 0 R>><</Subtype/Link/F 4/OC 10 0 R>>]",
      .resources = "/Properties<</On 10 0 R/Off 11 0 R/NotOff 12 0 R>>/XObject<</A 13 0 R/B 14 0 R>>",
      // The hidden clip and its transform hold for what follows.
      .content =
          "/OC/On BDC 0 0 2 2 re f EMC /OC/NotOff BDC 0 0 3 3 re f EMC "
          "/OC/Off BDC 1 0 0 1 4 4 cm 0 0 5 5 re W f EMC 0 0 6 6 re f /A Do /B Do",
      .objects = {{10, "<</Type/OCG/Name(a)>>"},
                  {11, "<</Type/OCG/Name(b)>>"},
                  {12, "<</Type/OCMD/OCGs 11 0 R/P/AllOff>>"}},
      .streams = {{13, {form, "0 0 7 7 re f /OC/Off BDC 0 0 8 8 re f EMC"}},
                  {14, {form + "/OC 11 0 R", "0 0 9 9 re f"}}}};
  const ArchiveFile::Converted result = file.Convert();
  EXPECT_THAT(result.errors, IsEmpty());
  const Page page = result.doc.GetPage(1);
  // The link in the hidden layer goes, the one in layer 10 stays.
  EXPECT_EQ(page.GetNumAnnots(), 1U);
  // In the hidden part "f" has become "n": the path still clips but paints nothing, and "cm" stays
  // because later content is placed by it. The draw of B is gone, as its own /OC is hidden.
  EXPECT_EQ(ReadData(page.GetContents()),
            "/OC /Pr0 BDC\r0 0 2 2  re\rf\rEMC\r/OC /Pr1 BDC\r0 0 3 3  re\rf\rEMC\r"
            "/OC /Pr2 BDC\r1 0 0 1 4 4 cm\r0 0 5 5  re\rW\rn\rEMC\r0 0 6 6  re\rf\r/Fm3 Do\r");
  const Obj& forms = *page.GetSDFObj()->FindObj("Resources")->FindObj("XObject");
  ASSERT_EQ(forms.Size(), 1U);
  // The hidden rectangle in A affects nothing behind it, so it is dropped together with its marks.
  EXPECT_EQ(ReadData(forms.DictBegin().Value()), "0 0 7 7  re\rf\r");
}

TEST(PDFAObjects, ChecksFilters) {
  const auto with = [](ArchiveFile::Stream stream) {
    return ArchiveFile{.catalog = "/Kept 10 0 R", .streams = {{10, std::move(stream)}}};
  };
  // LZW can be removed only if the data can be decoded, so beside an unknown filter the error
  // stays after a conversion. /Crypt passes if its parameters name /Identity.
  Check({
      {"LZW", with(s_lzw), {1101}},
      {"unknown behind LZW", with({"/Filter[/LZWDecode/X]", ""}), {1101}, {1101}},
      {"unknown before LZW", with({"/Filter[/X/LZWDecode]", ""}), {1101, 1103}, {1101, 1103}},
      {"number", with({"/Filter 5", ""}), {1103}, {1103}},
      {"number in an array", with({"/Filter[5]", ""}), {11}, {11}},
      {"identity", with({"/Filter/Crypt/DecodeParms<</Name/Identity>>", "a"}), {}},
      {"crypt", with({"/Filter/Crypt", "a"}), {1102}},
      {"external", with({"/F(file)/FFilter/FlateDecode", ""}), {174}},
  });
  EXPECT_EQ(ReadData(Find(with(s_lzw).Convert(), {"Kept"})), s_lzw_text);

  // Decoding stops before DCTDecode, since the JPEG filter is allowed and unpacking would only
  // enlarge the data.
  const auto result =
      with({"/Filter[/ASCIIHexDecode/LZWDecode/DCTDecode]/DecodeParms[null null<</ColorTransform 0>>]",
            s_lzw.data})
          .Convert();
  EXPECT_TRUE(SDF::IsNamed(Find(result, {"Kept", "Filter"}), "DCTDecode"));
  // The parameters were the third element of an array. With one filter left they must stand alone,
  // or they would be lost or apply to the wrong filter.
  EXPECT_TRUE(Find(result, {"Kept", "DecodeParms", "ColorTransform"}));
  // The raw data is now what LZW decoded to, the ten characters of s_lzw_text.
  EXPECT_EQ(Find(result, {"Kept"})->GetRawStreamLength(), 10U);
}

TEST(PDFAObjects, MakesUTF8OfFontNames) {
  const ArchiveFile file{.catalog = "/Kept[<</BaseFont/A+#CB#CE/FontName/#C3#A4>>]"};
  // The bytes CB CE are no valid UTF-8 and are replaced by their hexadecimal digits, with "A+"
  // kept. C3 A4 is valid and stays as it is.
  EXPECT_EQ(file.Validate(), Errors{187});
  const auto result = file.Convert();
  EXPECT_EQ(result.errors, Errors{});
  EXPECT_TRUE(SDF::IsNamed(Find(result, {"Kept", "0", "BaseFont"}), "A+CBCE"));
  EXPECT_TRUE(SDF::IsNamed(Find(result, {"Kept", "0", "FontName"}), "\xC3\xA4"));
}

TEST(PDFAObjects, ChecksWhatFollowsTheData) {
  const std::string file = ArchiveFile{.streams = {{10, {"", "DATA"}}}}.Text();
  // The endings have the same 15 bytes as the text they replace, so the offsets of later objects
  // stay right. A lone CR counts as a line end. A letter in its place, a misspelt keyword and a
  // space behind the keyword have an error each.
  const auto with = [&](const char* ending) { return Validate(Replace(file, "DATA\nendstream\n", ending)); };
  EXPECT_EQ(with("DATA\rendstream\r"), Errors{});
  EXPECT_EQ(with("DATAAendstream\n"), Errors{173});
  EXPECT_EQ(with("DATA\nendstreaM\n"), Errors{172});
  EXPECT_EQ(with("DATA\nendstream "), Errors{184});
}

TEST(PDFAObjects, ConvertsJPEG2000ForPart1) {
  // Lets the library itself encode a flat 64 by 64 image, every sample 100, and returns the raw
  // JPEG 2000 data to put into another file.
  const auto encode = [](const ColorSpace& space) {
    PDFDoc doc;
    Obj* const hints = doc.GetSDFDoc().CreateIndirectArray();
    hints->PushBackName("JPEG2000");
    const std::vector<std::uint8_t> samples(64 * 64 * static_cast<std::size_t>(space.GetComponentNum()), 100);
    const Image image = Image::Create(doc.GetSDFDoc(), samples, 64, 64, 8, space, hints);
    std::vector<std::uint8_t> bytes;
    Filters::FilterReader(*image.GetSDFObj()->GetRawStream(false)).ReadAll(bytes);
    return std::string(bytes.begin(), bytes.end());
  };
  // There is no /ColorSpace, as JPEG 2000 data carries its own. Once the image is unpacked the
  // dictionary has to name one, which the checks after the conversion look for.
  const std::string entries = "/Subtype/Image/Width 64/Height 64/Filter/JPXDecode";
  ArchiveFile file{.catalog = "/Kept[10 0 R 12 0 R]",
                   .streams = {{10, {entries + "/SMask 11 0 R", encode(ColorSpace::CreateDeviceRGB())}},
                               {11, {entries, encode(ColorSpace::CreateDeviceGray())}}}};
  EXPECT_EQ(file.Validate(), Errors{});
  // The same file passes at 2B and fails in part 1, which doesn't know this filter.
  file.level = e_Level1B;
  EXPECT_EQ(file.Validate(), Errors{13});
  const auto result = file.Convert();
  EXPECT_EQ(result.errors, Errors{});
  EXPECT_TRUE(SDF::IsNamed(Find(result, {"Kept", "0", "ColorSpace", "0"}), "ICCBased"));
  EXPECT_TRUE(SDF::IsNamed(Find(result, {"Kept", "0", "SMask", "ColorSpace"}), "DeviceGray"));
  // Three bytes per pixel, all with the old value: nothing changed on the way through the codec or
  // into the profiled space.
  EXPECT_EQ(ReadData(Find(result, {"Kept", "0"})), std::string(64 * 64 * 3, 100));
}

// The file specification is complete, so an error can come only from the embedded data or from a
// missing /AF in the catalog.
ArchiveFile WithAttachment(Conformance level, const std::string& data, const std::string& catalog = "") {
  return {.level = level,
          .catalog = "/Kept 10 0 R" + catalog,
          .objects = {{10, "<</Type/Filespec/F(a)/UF(a)/AFRelationship/Data/EF<</F 11 0 R>>>>"}},
          .streams = {{11, {"/Subtype/text#2Fplain", data}}}};
}

TEST(PDFAObjects, ChecksAttachments) {
  // Part 1 takes no attachments, part 2 takes PDF/A files of parts 1 and 2, and part 3 takes other
  // data too if something refers to it through /AF. The bare case lacks the relationship, the MIME
  // type and /F, one error each. Without /EF nothing is embedded, so there is nothing to check.
  Check({
      {"part 1", WithAttachment(e_Level1B, ArchiveFile{.level = e_Level1B}.Text()), {1111}},
      {"1b in part 2", WithAttachment(e_Level2B, ArchiveFile{.level = e_Level1B}.Text()), {}},
      {"2b in part 2", WithAttachment(e_Level2B, ArchiveFile{}.Text()), {}},
      {"plain PDF in part 2", WithAttachment(e_Level2B, ArchiveFile{.catalog = "/AA<<>>"}.Text()), {1111}},
      {"text in part 2", WithAttachment(e_Level2B, "text"), {1111}},
      {"not associated", WithAttachment(e_Level3B, "text"), {3}},
      {"associated", WithAttachment(e_Level3B, "text", "/AF[10 0 R]"), {}},
      {"bare",
       {.level = e_Level3B,
        .page = "/AF[10 0 R]",
        .objects = {{10, "<</Type/Filespec/UF(a)/EF<</UF 11 0 R>>>>"}},
        .streams = {{11, {"", "text"}}}},
       {1, 2, 81}},
      {"link to a file", {.objects = {{10, "<</Type/Filespec/F(a)>>"}}}, {}},
  });
}

TEST(PDFAObjects, ReadsLargeAttachmentsThroughAFile) {
  // The inner file holds 17 MiB of data, 17,825,792 bytes, in one stream.
  const ArchiveFile large{.streams = {{10, {"", std::string(17 << 20, 'x')}}}};
  const Scratch folder;
  Lumora::SetTempPath(UString(folder.Path(""), UString::e_utf8));
  EXPECT_EQ(WithAttachment(e_Level2B, large.Text()).Validate(), Errors{});
  // The path is shared by the whole process, so it is set back for later tests.
  Lumora::SetTempPath(UString());
}

// Level 2A asks for tagging. The marks and the tree root are there, so the cases can bring in
// errors by their entries alone.
ArchiveFile WithStructure(const std::string& entries) {
  return {.level = e_Level2A, .catalog = "/MarkInfo<</Marked true>>/StructTreeRoot<<" + entries + ">>"};
}

TEST(PDFAStructure, ChecksTypes) {
  // A type passes if the role map leads to a standard one, here from A over B to P. A map that
  // returns to A leads nowhere and counts as unmapped. The marked-content reference and the number
  // in /K are no elements and need no /S.
  Check({
      {"untagged", {.level = e_Level1A}, {822, 8331}},
      {"standard", WithStructure("/K<</Type/StructElem/S/Figure/K[0<</Type/MCR>>]>>"), {}},
      {"no /Type", WithStructure("/K[<</Type/StructElem/S/P/K<</S/Span>>>>]"), {8332}},
      {"no /S", WithStructure("/K<</Type/StructElem>>"), {8341}},
      {"bad /S", WithStructure("/K<</Type/StructElem/S 1>>"), {11}},
      {"unmapped", WithStructure("/K<</Type/StructElem/S/A>>"), {8341}},
      {"mapped in two steps", WithStructure("/K<</Type/StructElem/S/A>>/RoleMap<</A/B/B/P>>"), {}},
      {"mapped in a circle", WithStructure("/K<</Type/StructElem/S/A>>/RoleMap<</A/B/B/A>>"), {8341}},
  });
}

TEST(PDFAOutputIntent, IsChecked) {
  const auto intent = [](const std::string& entries) {
    return "<</S/GTS_PDFA1/OutputConditionIdentifier(x)" + entries + ">>";
  };
  const std::string rgb = intent("/DestOutputProfile 6 0 R");
  const ArchiveFile bad_profile{.streams = {{10, {"/N 3", "no profile"}}},
                                .intents = "[" + intent("/DestOutputProfile 10 0 R") + "]"};
  // Several intents may share one profile object, but 6 and 7 together are an error. The stream
  // with the text "no profile" exists and still counts as no profile, just like a dictionary that
  // is no stream.
  Check({
      {"one profile twice", {.intents = "[" + rgb + rgb + "]"}, {}},
      {"two profiles", {.intents = "[" + rgb + intent("/DestOutputProfile 7 0 R") + "]"}, {221}},
      {"reference", {.intents = "[" + intent("/DestOutputProfileRef<<>>") + "]"}, {2310}},
      {"no stream", {.intents = "[" + intent("/DestOutputProfile<<>>") + "]"}, {232}},
      {"no profile", bad_profile, {232}},
      {"no subtype", {.intents = "[<<>>" + rgb + "]"}, {11}},
  });
}

TEST(PDFAOutputIntent, OutlivesDamageElsewhere) {
  const auto result = ArchiveFile{.streams = {{10, {"/Filter[5]", ""}}}, .intents = s_cmyk_intent}.Convert();
  // /N 4 shows that the CMYK profile survived. Had the repair of the broken filter led to a fresh
  // RGB intent, it would be 3.
  EXPECT_EQ(Find(result, {"OutputIntents", "0", "DestOutputProfile", "N"})->GetNumber(), 4);
}

// Each space is used for a fill, because a space that is merely listed paints nothing. Functions
// 10 and 11 have three outputs for RGB and differ in their full tint, while 12 has four for CMYK.
ArchiveFile WithSpaces(const std::string& a, const std::string& b = "/DeviceGray") {
  return {.resources = "/ColorSpace<</A" + a + "/B" + b + ">>",
          .content = "/A cs 0 0 9 9 re f /B cs 0 0 9 9 re f",
          .objects = {{10, "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[1 0 0]>>"},
                      {11, "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0]/C1[0 1 0]>>"},
                      {12, "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 1 0 0]>>"}}};
}

TEST(PDFAColor, MustSuitTheOutputIntent) {
  const std::string red = "[/Separation/Ink/DeviceRGB 10 0 R]", print = "[/Separation/Ink/DeviceCMYK 12 0 R]";
  // Gray needs some intent but suits either kind. One ink name must mean the same everywhere: two
  // spaces with function 10 agree, 10 and 11 don't. Cyan is a process colour and needs no
  // description, unlike Ink in DeviceN. The described ink fails for another reason, its CMYK
  // alternate under an RGB intent.
  Check({
      {"gray without intent", {.content = "0 g 0 0 9 9 re f", .intents = "[]"}, {2331}},
      {"gray for print", {.content = "0 g 0 0 9 9 re f", .intents = s_cmyk_intent}, {}},
      {"RGB for print", {.content = "0 0 0 rg 0 0 9 9 re f", .intents = s_cmyk_intent}, {2332}},
      {"indexed CMYK", WithSpaces("[/Indexed/DeviceCMYK 0(abcd)]"), {2332}},
      {"CMYK as alternate", WithSpaces(print), {2341}},
      {"one ink twice", WithSpaces(red, red), {}},
      {"one ink in two ways", WithSpaces(red, "[/Separation/Ink/DeviceRGB 11 0 R]"), {24222}, {24222}},
      {"process ink", WithSpaces("[/DeviceN[/Cyan]/DeviceRGB 10 0 R]"), {}},
      {"undescribed ink", WithSpaces("[/DeviceN[/Ink]/DeviceRGB 10 0 R]"), {24221}, {24221}},
      {"described ink",
       WithSpaces("[/DeviceN[/Ink]/DeviceCMYK 12 0 R<</Colorants<</Ink" + print + ">>>>]"),
       {2341}},
  });
}

TEST(PDFAActions, AreChecked) {
  const auto open = [](const std::string& action) { return ArchiveFile{.catalog = "/OpenAction " + action}; };
  const std::string script = s_script;
  // Turning pages is an allowed named action, printing isn't. /Next is followed through arrays, so
  // the chain reports both of its actions, and a chain that returns to itself is an error of its
  // own.
  Check({
      {"destination", open("[3 0 R/Fit]"), {}},
      {"dead destination", open("<</S/GoTo/D(nowhere)>>"), {623}},
      {"page turn", open("<</S/Named/N/NextPage>>"), {}},
      {"print", open("<</S/Named/N/Print>>"), {612}},
      {"nameless", open("<</S/Named>>"), {11}},
      {"chain", open("<</S/URI/Next[" + script + "<</S/Named/N/Print>>]>>"), {611, 612}},
      {"circle", {.catalog = "/OpenAction 10 0 R", .objects = {{10, "<</S/URI/Next 10 0 R>>"}}}, {11}},
      {"page", {.page = "/AA<</O" + script + ">>"}, {611}},
      {"bookmark", {.catalog = "/Outlines<</First<</Dest[3 0 R/Fit]/A" + script + ">>>>"}, {611}},
  });
}

TEST(PDFAActions, CuttingACircleKeepsTheBookmarks) {
  const ArchiveFile file{.catalog = "/Outlines<</First 10 0 R>>",
                         .objects = {{10, "<</Next 11 0 R>>"}, {11, "<</Title(b)/Next 10 0 R>>"}}};
  Check({{"circle", file, {11}}});
  // 10 and 11 point at each other. Just the link back to 10 may go; cutting at the first link
  // would lose the title in 11.
  EXPECT_TRUE(Find(file.Convert(), {"Outlines", "First", "Next", "Title"}));
}

ArchiveFile WithAnnot(Conformance level, const std::string& entries) {
  return {.level = level, .page = "/Annots[10 0 R]", .objects = {{10, "<</Rect[0 0 9 9]" + entries + ">>"}}};
}

// Looks at the first annotation of the first page. After a removal that is the one which has moved
// up.
Obj* FindInAnnot(const ArchiveFile::Converted& result, const char* key) {
  return Find(result, {"Pages", "Kids", "0", "Annots", "0", key});
}

TEST(PDFAAnnotations, AreChecked) {
  // Flag 4 is Print, which PDF/A wants set, and object 8 is an empty form, so "drawn" adds nothing
  // wrong.
  const std::string drawn = "/F 4/AP<</N 8 0 R>>", button = "/Subtype/Widget/FT/Btn/T(a)";
  ArchiveFile without_intent = WithAnnot(e_Level1B, "/Subtype/Square/F 4/C[0]/IC[]");
  without_intent.intents = "[]";
  // 259 is 256 + 2 + 1, which sets ToggleNoView, Hidden and Invisible but not Print (4), hence
  // four errors. A button needs a dictionary of states under /N and other annotations need a
  // stream, so 5343 covers both mistakes. A pop-up does without flags and appearance. Without an
  // RGB intent in part 1, /C and /IC are errors themselves.
  Check({
      {"no dictionary", {.page = "/Annots[1]"}, {521}},
      {"caret in part 1", WithAnnot(e_Level1B, "/Subtype/Caret" + drawn), {527}},
      {"caret", WithAnnot(e_Level2B, "/Subtype/Caret" + drawn), {}},
      {"sound", WithAnnot(e_Level3B, "/Subtype/Sound" + drawn), {523}},
      {"opacity", WithAnnot(e_Level1B, "/Subtype/Text/CA .5" + drawn), {531}},
      {"no flags", WithAnnot(e_Level2B, "/Subtype/Link"), {5321}},
      {"pop-up", WithAnnot(e_Level2B, "/Subtype/Popup"), {}},
      {"wrong flags", WithAnnot(e_Level2B, "/Subtype/Link/F 259"), {5322, 5323, 5324, 5325}},
      {"colours", without_intent, {5331, 5333}},
      {"no appearance", WithAnnot(e_Level2B, "/Subtype/Square/F 4/C[1 0 0]"), {5340}},
      {"none that can be drawn", WithAnnot(e_Level2B, "/Subtype/TrapNet/F 4"), {5340}},
      {"more appearances", WithAnnot(e_Level2B, "/Subtype/Text/F 4/AP<</D 8 0 R/N 8 0 R/R 8 0 R>>"), {5341}},
      {"no normal one", WithAnnot(e_Level2B, "/Subtype/Text/F 4/AP<</D 8 0 R>>"), {5342, 5343}},
      {"states", WithAnnot(e_Level2B, "/Subtype/Text/F 4/AS/A/AP<</N<</A 8 0 R>>>>"), {5343}},
      {"button without states", WithAnnot(e_Level2B, button + drawn), {5343}},
      {"widget's action", WithAnnot(e_Level2B, "/Subtype/Widget/FT/Tx/AA<<>>" + drawn), {91}},
      {"link's action", WithAnnot(e_Level2B, std::string("/Subtype/Link/F 4/A") + s_script), {611}},
  });
}

TEST(PDFAAnnotations, KeepTheirLooks) {
  const auto box = WithAnnot(e_Level1B, "/Subtype/Widget/FT/Btn/F 4/AS/Yes/AP<</N<</Off 8 0 R/Yes 8 0 R>>>>");
  EXPECT_EQ(box.Validate(), Errors{});
  // Both states have to survive, not just the /Yes that /AS selects, or the box could no longer be
  // drawn unchecked.
  EXPECT_EQ(FindInAnnot(box.Convert(), "AP")->FindObj("N")->Size(), 2U);

  const auto square = WithAnnot(e_Level1B, "/Subtype/Square/F 4/C[.5]/IC[]").Convert();
  EXPECT_FALSE(FindInAnnot(square, "AP")) << "an empty appearance would hide it";
  EXPECT_FALSE(FindInAnnot(square, "IC"));
  // The gray .5 has become three equal RGB components, so there is now an element at index 2.
  EXPECT_EQ(FindInAnnot(square, "C")->GetAt(2)->GetNumber(), 0.5);

  // An opaque highlight would hide the text, and viewers draw their own.
  for (const Conformance level : {e_Level1B, e_Level2B}) {
    const auto highlight = WithAnnot(level, "/Subtype/Highlight/F 4/C[1 0 0]/CA .5/AP<</N 8 0 R>>").Convert();
    EXPECT_EQ(FindInAnnot(highlight, "AP") == nullptr, level == e_Level1B);
    // Part 1 has no opacity, so the colour is mixed with white instead: green is 0 * .5 + 1 * .5 =
    // .5. Part 2 keeps /CA and the old colour.
    EXPECT_EQ(FindInAnnot(highlight, "C")->GetAt(1)->GetNumber(), level == e_Level1B ? 0.5 : 0);
  }

  const ArchiveFile two{.page = "/Annots[<</Subtype/Text/F 4/AP<<>>>><</Subtype/Link/F 4>>]"};
  EXPECT_TRUE(SDF::IsNamed(FindInAnnot(two.Convert(), "Subtype"), "Link")) << "only the first one goes";

  ArchiveFile field = WithAnnot(e_Level2B, "/Subtype/Widget/FT/Tx/F 4/AP<</N 11 0 R>>");
  field.catalog = "/AcroForm<</Fields[]/DR<</ExtGState<</G<<>>>>>>>>";
  // The appearance uses G without resources of its own; G is found in the form's /DR. After the
  // conversion it must be named in the appearance itself.
  field.streams[11] = {"/Subtype/Form/BBox[0 0 9 9]", "/G gs"};
  EXPECT_TRUE(FindInAnnot(field.Convert(), "AP")->FindObj("N")->FindObj("Resources")->FindObj("ExtGState"));
}

TEST(PDFAHostile, LongChainsNeedNoDeepStack) {
  ArchiveFile file = WithStructure("/K 10 0 R");
  file.catalog += "/OpenAction 10 0 R/Outlines<</First 10 0 R>>/Kept 10 0 R";
  constexpr int last = 50'000;
  // Each object is a structure element, an action and a bookmark at once, and the last one leads
  // back to 10. A walk that called itself for each link would go almost 50,000 calls deep.
  for (int number = 10; number <= last; ++number) {
    const std::string next = std::to_string(number < last ? number + 1 : 10) + " 0 R";
    file.objects[number] = "<</Type/StructElem/S/URI/K " + next + "/Next " + next + "/First " + next + ">>";
  }
  // 11 stands for the circle, and 8341 for /URI, which is no standard structure type.
  EXPECT_EQ(file.Validate(), (Errors{11, 8341}));
}

TEST(PDFAHostile, AttachmentsAreFollowedOnlySoDeep) {
  ArchiveFile file;
  for (int depth = 1; depth <= 5; ++depth) {
    // Each round wraps the previous file, so at depth 5 there are five attachments inside one
    // another. Four levels are followed; beyond that the attachment can't be confirmed and counts
    // as not allowed.
    file = WithAttachment(e_Level2B, file.Text());
    EXPECT_EQ(file.Validate(), depth <= 4 ? Errors{} : Errors{1111}) << depth;
  }
}

TEST(PDFAHostile, StringsThatNeverEndTakeLittleTime) {
  ArchiveFile file;
  // None of the 29,990 strings is closed. If each were read up to the end of the file, the time
  // would grow with the square of the file's size.
  for (int number = 10; number < 30'000; ++number) file.objects[number] = "((x";
  Check({{"open strings", file, {11}}});
}

TEST(PDFAHostile, ALostCatalogIsReportedAndFound) {
  // Both names have five characters, so the file's offsets stay right and the catalog is missing
  // from the trailer alone.
  const std::string file = Replace(ArchiveFile{.catalog = "/AA<<>>"}.Text(), "/Root", "/Lost");
  // 621 comes from the catalog's /AA, so it proves that the catalog was found without /Root. Other
  // errors may come with the damage, so a superset is enough.
  EXPECT_THAT(Validate(file), testing::IsSupersetOf({11, 621}));
}

TEST(PDFAHostile, AnObjectThatCannotBeLoadedCostsNoVerdict) {
  // Object 10 has no content at all. The link before it has no flags, and its error 5321 must
  // still be reported beside the 11 for the damage.
  const ArchiveFile file{.page = "/Annots[<</Subtype/Link>> 10 0 R]", .objects = {{10, ""}}};
  Check({{"empty object", file, {11, 5321}}});
}

}  // namespace
}  // namespace flx::PDF::PDFA
