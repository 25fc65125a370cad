/*
 * Runs CheckMetadata on small documents whose metadata packet and info dictionary are built from
 * text, and compares the error codes with a table. Packet and its helpers build the XMP, and
 * MetadataDoc puts it into a PDF beside an Info entry. The free Check takes each case through one
 * pass without conversion and two with it, all on the same document, so a later pass sees what an
 * earlier one wrote.
 */
#include "PDF/PDFA/XMP/XMPMetadata.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using Errors = std::set<int>;
using testing::HasSubstr;
using testing::Not;

// The claim becomes attributes of a first r:Description and the properties go inside a second, so
// an id: element among the properties adds to the same claim or repeats part of it.
std::string Packet(const std::string& properties,
                   const std::string& claim = "id:part='1' id:conformance='B'") {
  return "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?>"
         "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#' "
         "xmlns:id='http://www.aiim.org/pdfa/ns/id/' "
         "xmlns:dc='http://purl.org/dc/elements/1.1/' xmlns:xmp='http://ns.adobe.com/xap/1.0/' "
         "xmlns:pdf='http://ns.adobe.com/pdf/1.3/' xmlns:my='urn:my' "
         "xmlns:pdfaExtension='http://www.aiim.org/pdfa/ns/extension/' "
         "xmlns:pdfaSchema='http://www.aiim.org/pdfa/ns/schema#' "
         "xmlns:pdfaType='http://www.aiim.org/pdfa/ns/type#' "
         "xmlns:pdfaProperty='http://www.aiim.org/pdfa/ns/property#' "
         "xmlns:pdfaField='http://www.aiim.org/pdfa/ns/field#'><r:Description " +
         claim + "/><r:Description>" + properties + "</r:Description></r:RDF><?xpacket end='w'?>";
}

std::string Element(const std::string& name, const std::string& content) {
  return "<" + name + ">" + content + "</" + name + ">";
}

// The x-default text comes second, so a reader that takes the first item gets "x" instead.
std::string Title(const std::string& text) {
  return Element("dc:title",
                 "<r:Alt><r:li xml:lang='de'>x</r:li><r:li xml:lang='x-default'>" + text + "</r:li></r:Alt>");
}

// Changes the first match only, so both ends of an element take two calls. If the text is absent,
// find returns npos and replace throws, so no case runs on an unchanged packet.
std::string Replace(std::string text, std::string_view from, std::string_view to) {
  return text.replace(text.find(from), from.size(), to);
}

class MetadataDoc {
public:
  // The info text is pasted between << and >> as PDF syntax, so strings bring their own
  // parentheses and escapes.
  MetadataDoc(const std::string& packet, const std::string& info)
      : m_doc(PagesDoc()
                  .AddStream(100, "", packet)
                  .Add(101, "<<" + info + ">>")
                  .Open("", "/Metadata 100 0 R")) {
    Doc().GetTrailer()->Put("Info", Doc().GetObj(101));
  }

  Errors Check(Conformance level, bool convert) {
    PDFACheckContext context(Doc(), {.level = level, .convert = convert});
    PDFAComplianceImpl& sink = context.GetSink();
    // Comes before CheckMetadata because the loop below keeps only recent codes. The set folds
    // repeats, so two undescribed properties still compare equal to {781}.
    sink.ClearRecent();
    CheckMetadata(context);
    Errors errors;
    for (std::size_t i = 0; i < sink.ErrorCount(); ++i) {
      if (sink.IsRecent(sink.ErrorAt(i))) errors.insert(sink.ErrorAt(i));
    }
    return errors;
  }
  std::string GetPacket() { return GetContentText(Doc().GetRoot()->FindObj("Metadata")); }
  std::u16string GetInfo(const char* key) { return SDF::GetText(Doc().GetObj(101)->FindObj(key)).Units(); }

private:
  SDF::SDFDoc& Doc() { return m_doc.GetSDFDoc(); }

  PDFDoc m_doc;
};

struct Case {
  const char* name;
  std::string packet;
  Errors found;
  std::string info = {};
  Conformance level = e_Level1B;
};

// Whatever is found, a repair passes.
void Check(std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    MetadataDoc doc(c.packet, c.info);
    EXPECT_EQ(doc.Check(c.level, false), c.found) << c.name;
    // The codes of this pass are ignored; what counts is that the next one finds none in the
    // document it leaves.
    doc.Check(c.level, true);
    EXPECT_EQ(doc.Check(c.level, true), Errors()) << c.name;
  }
}

TEST(XMPMetadata, ChecksThePacketAndItsClaim) {
  // Part '01' doesn't pass for 1. Conformance A is enough where 2U is asked, B isn't enough for
  // 1A, and U is refused with part 1 even though only B was asked.
  Check({
      {"sound", Packet(""), {}},
      {"padded with zeros", Packet("") + std::string(9, 0), {}},
      {"no wrapper", Replace(Replace(Packet(""), "xpacket", "a"), "xpacket", "a"), {725}},
      {"encoding in the wrapper", Replace(Packet(""), "begin", "encoding"), {751}},
      {"unknown basic property", Packet(Element("xmp:Foo", "x")), {724}},
      {"plain identifier", Packet(Element("xmp:Identifier", "x")), {739}},
      {"no claim", Packet("", ""), {7111}},
      {"other part", Packet("", "id:part='01' id:conformance='A'"), {7114}},
      {"less than asked", Packet(""), {7113}, "", e_Level1A},
      {"A serves for U", Packet("", "id:part='2' id:conformance='A'"), {}, "", e_Level2U},
      {"no U in part 1", Packet("", "id:part='1' id:conformance='U'"), {7113}},
      {"amendment", Packet(Element("id:amd", "2005:Amd.1")), {}},
      {"bad amendment", Packet(Element("id:amd", "2005:Amd")), {7115}},
  });
}

TEST(XMPMetadata, ComparesInfoWithThePacket) {
  // 00:30 at +01:00 is 23:30 UTC on the day before, 29 February. So D:20240229233000Z agrees, the
  // same digits without Z don't, and D:20240301003000Z repeats the packet's clock time but is an
  // hour later.
  const std::string date = Packet(Element("xmp:CreateDate", "2024-03-01T00:30+01:00"));
  const std::string authors =
      Packet(Element("dc:creator", "<r:Seq><r:li>Ann</r:li><r:li>Bob</r:li></r:Seq>"));
  // Octal 344 is 0xE4, the letter the packet holds as C3 A4 in UTF-8. A bad ModifyDate doesn't end
  // the comparison: the missing title is still reported. The Keywords mix U+0000, U+0001, a lone
  // surrogate and U+FFFF with a valid pair, and the repaired packet must still be readable XML.
  Check({
      {"same instant", date, {}, "/CreationDate(D:20240229233000Z)"},
      {"other instant", date, {737}, "/CreationDate(D:20240301003000Z)"},
      {"no offset", date, {737}, "/CreationDate(D:20240229233000)"},
      {"no date at all", Packet(""), {738}, "/ModDate(soon)"},
      {"impossible date", Packet(""), {738}, "/ModDate(D:20241345256199Z)"},
      {"bad date in the packet", Packet(Element("xmp:ModifyDate", "soon")), {723, 731}, "/Title(a)"},
      {"default language", Packet(Title("\xC3\xA4")), {}, "/Title(\\344)"},
      {"other title", Packet(Title("a")), {731}, "/Title(b)"},
      {"other title in part 2",
       Packet(Title("a"), "id:part='2' id:conformance='B'"),
       {},
       "/Title(b)",
       e_Level2B},
      {"plain title", Packet(Element("dc:title", "a")), {739}, "/Title(b)"},
      {"plain author", Packet(Element("dc:creator", "a")), {723}},
      {"first of two authors", authors, {739}, "/Author(Ann)"},
      {"second of two authors", authors, {732}, "/Author(Bob)"},
      {"qualified value",
       Packet("<pdf:Producer r:parseType='Resource'><r:value>p</r:value><my:q>1</my:q></pdf:Producer>"),
       {},
       "/Producer(p)"},
      {"structure", Packet("<pdf:Producer my:q='1'/>"), {739}},
      {"what XML can't hold", Packet(""), {734}, "/Keywords<FEFF003C0000000D0001D800FFFFD83DDE00>"},
  });
}

TEST(XMPMetadata, ReadsWideEncodings) {
  for (const std::size_t size : {2, 4}) {
    for (const bool is_big_endian : {false, true}) {
      for (const std::u16string_view mark : {u"", u"\uFEFF"}) {
        std::string bytes;
        for (const char16_t unit :
             std::u16string(mark) + UString(Packet(Title("\xE2\x82\xAC")), UString::e_utf8).Units()) {
          // Writes one unit as size bytes: 0x20AC becomes 20 AC in big-endian UTF-16 and AC 20 00
          // 00 in little-endian UTF-32. Without a mark, the encoding has to be found from such
          // patterns.
          for (std::size_t i = 0; i < size; ++i)
            bytes += static_cast<char>(char32_t{unit} >> 8 * (is_big_endian ? size - 1 - i : i));
        }
        Check({{"wide", bytes, {}, "/Title<FEFF20AC>"}});
      }
    }
  }
}

TEST(XMPMetadata, RepairKeepsTheNewerSide) {
  const std::string packet = Packet(Element("xmp:ModifyDate", "2020-01-01T00:00:00Z") + Title("a\tb") +
                                    Element("pdf:Keywords", "c\td") + Element("my:secret", "x"));
  // Info is from 2019 and the packet from 2020, so the packet's title wins, its tab turned into a
  // space, while Keywords keep theirs. The property my:secret, which no schema describes, is
  // dropped.
  MetadataDoc older(packet, "/ModDate(D:20190101000000Z)/Title(info)");
  older.Check(e_Level3U, true);
  EXPECT_EQ(older.GetInfo("Title"), u"a b");
  EXPECT_EQ(older.GetInfo("Keywords"), u"c\td");
  EXPECT_THAT(older.GetPacket(), HasSubstr("<xmp:ModifyDate>2020-01-01T00:00:00Z<"));
  EXPECT_THAT(older.GetPacket(), Not(HasSubstr("CreateDate")));
  EXPECT_THAT(older.GetPacket(), Not(HasSubstr("secret")));

  MetadataDoc newer(packet, "/ModDate(D:20210101000000-05'30')/Title(info)");
  newer.Check(e_Level3U, true);
  EXPECT_EQ(newer.GetInfo("Title"), u"info");
  EXPECT_THAT(newer.GetPacket(), HasSubstr("2021-01-01T00:00:00-05:30"));
}

TEST(XMPMetadata, AsksForDescriptionsOfWhatIsUsed) {
  // Describes what is used from urn:my: a has a simple type, and b a structure, Pair, with the
  // field f. The entry named unused has an undefined type and still causes no error. Structures
  // come as parseType='Resource', as attributes and as a nested r:Description.
  const std::string sound = Packet(
      "<my:a>1</my:a><my:b my:f='2'/><pdfaExtension:schemas><r:Bag><r:li r:parseType='Resource'>"
      "<pdfaSchema:namespaceURI>urn:my</pdfaSchema:namespaceURI><pdfaSchema:property><r:Seq>"
      "<r:li pdfaProperty:name='a' pdfaProperty:valueType='closed Choice of Text'/>"
      "<r:li pdfaProperty:name='b' pdfaProperty:valueType='Pair'/>"
      "<r:li pdfaProperty:name='unused' pdfaProperty:valueType='Unknown'/></r:Seq></pdfaSchema:property>"
      "<pdfaSchema:valueType><r:Seq><r:li><r:Description pdfaType:type='Pair' pdfaType:description='x' "
      "pdfaType:namespaceURI='urn:my'><pdfaType:field><r:Seq>"
      "<r:li pdfaField:name='f' pdfaField:valueType='Text' pdfaField:description='y'/>"
      "</r:Seq></pdfaType:field></r:Description></r:li></r:Seq></pdfaSchema:valueType>"
      "</r:li></r:Bag></pdfaExtension:schemas>");
  // Each replacement relies on its first match: >urn:my< passes over the xmlns declaration, and
  // type='Pair' in lower case passes over valueType='Pair', so b is left naming an undefined type.
  Check({
      {"sound", sound, {}},
      {"no container", Packet(Element("my:a", "1")), {781}},
      {"no schemas", Packet(Element("my:a", "1") + Element("pdfaExtension:x", "")), {783}},
      {"other schema", Replace(sound, ">urn:my<", ">urn:other<"), {781}},
      {"ordered schemas", Replace(Replace(sound, "r:Bag", "r:Seq"), "r:Bag", "r:Seq"), {784}},
      {"other prefix",
       Replace(sound, "xmlns:my", "xmlns:f='http://www.aiim.org/pdfa/ns/field#' xmlns:my"),
       {7815}},
      {"property without name", Replace(sound, "pdfaProperty:name='a'", ""), {787, 789}},
      {"other type", Replace(sound, "type='Pair'", "type='Other'"), {7818}},
      {"type without namespace", Replace(sound, "pdfaType:namespaceURI='urn:my'", ""), {7822}},
      {"field without description", Replace(sound, "pdfaField:description='y'", ""), {7828}},
      {"field of unknown type", Replace(sound, "valueType='Text'", "valueType='Odd'"), {7830}},
      {"text for a structure", Replace(sound, "<my:b my:f='2'/>", "<my:b>2</my:b>"), {7831}},
  });
}

TEST(XMPMetadataHostile, RefusesWhatIsNoPacket) {
  // The deep text opens 100,000 elements and closes none, which recursion without a limit might
  // not survive. The wide one is well-formed, so its 1,100,000 items alone must get it refused.
  std::string deep, wide;
  for (int i = 0; i < 100'000; ++i) deep += "<my:a r:parseType='Resource'>";
  for (int i = 0; i < 1'100'000; ++i) wide += "<r:li/>";
  Check({
      {"empty", "", {723}},
      {"cut off", Packet("").substr(0, 600), {723}},
      {"entities", "<!DOCTYPE a [<!ENTITY e 'x'>]>" + Packet(""), {723}},
      {"property twice", Packet(Element("id:part", "1")), {723}},
      {"text beside an array", Packet(Element("dc:subject", "x<r:Bag/>")), {723}},
      {"deep", Packet(deep), {723}},
      {"wide", Packet(Element("dc:subject", Element("r:Bag", wide))), {723}},
  });
}

}  // namespace
}  // namespace flx::PDF::PDFA
