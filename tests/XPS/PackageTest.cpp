/*
 * Tests packages built in memory: finding parts and their types, following relationships to pages,
 * outline, dictionaries and properties, and limiting what a small file may unfold to. What makes a
 * request impossible fails the call, and FailureOf returns the message, or "none" if there was no
 * failure. What can be skipped is noted in the error list of the TestPackage, and reading goes on.
 * Several tests ask twice, since a second call must give the same answer without adding entries or
 * errors.
 */
#include "XPS/Package.h"

#include <gtest/gtest.h>

#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"
#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"
#include "XPS/Elements/ResourceDictionary.h"
#include "XPS/Elements/ResourceElement.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/FixedPage.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

using Parts = std::vector<Filters::zip::Entry>;

// Both end in a slash, so that relationship types can be appended. The namespace of the elements
// is the same without the slash, which TwoDocuments cuts off.
constexpr const char* s_xps = "http://schemas.microsoft.com/xps/2005/06/";
constexpr const char* s_open_xps = "http://schemas.openxps.org/oxps/v1.0/";

std::string Read(Package& package, std::string_view name) {
  const auto stream = package.GetPart(name);
  return stream ? Filters::ReadText(*stream) : "none";
}

TEST(XPSPackage, FindsPartsAndTheirTypes) {
  TestPackage package(
      {{"[Content_Types].xml",
        "<Types xmlns='http://schemas.openxmlformats.org/package/2006/content-types'>"
        "<Default Extension='JPG' ContentType='image/jpeg'/><Default Extension='jpg' ContentType='second'/>"
        "<Override PartName='/A/One.jpg' ContentType='special'/></Types>"},
       {"A/One.jpg", "1"},
       {"two/[0].piece", "a"},
       {"two/[1].last.piece", "b"},
       {"three/[0].last.piece", "c"}});
  // Names are compared without regard to case, and a part stored in pieces is found under the name
  // of its folder, with the pieces joined in order.
  EXPECT_EQ(Read(*package, "/a/one.JPG"), "1");
  EXPECT_EQ(Read(*package, "/two"), "ab");
  EXPECT_EQ(Read(*package, "/three"), "c");
  EXPECT_EQ(Read(*package, "/four"), "none");

  // An Override for the part goes before a Default for its extension, and of two Defaults that
  // differ only by case the first counts. Without either, the extension itself is returned in
  // lower case, or nothing if there is none.
  EXPECT_EQ(package->GetContentType("/a/ONE.jpg"), "special");
  EXPECT_EQ(package->GetContentType("/b.Jpg"), "image/jpeg");
  EXPECT_EQ(package->GetContentType("/b.XYZ"), "xyz");
  EXPECT_EQ(package->GetContentType("/a/b"), "");
}

TEST(XPSPackage, KeepsExternalTargetsAsTheyAre) {
  TestPackage package(
      {{"d/_rels/p.xml.rels", Relationships("<Relationship Type='t' Target='x.' TargetMode='External'/>"
                                            "<Relationship Type='t'/>"
                                            "<Relationship Type='u' Target='../../a/./b' Id='i'/>")}});
  // The one without a Target is dropped, so two of three remain. The part p.xml need not exist:
  // its relationships are found by name alone.
  const auto relationships = package->GetRelationships("/d/p.xml");
  ASSERT_EQ(relationships.size(), 2U);
  EXPECT_EQ(relationships[0].target, "x.");
  // Resolved against /d/, the second step up would climb above the root and is ignored, which
  // leaves /a/b.
  EXPECT_EQ(FilterByType(relationships, "u").front().target, "/a/b");
  EXPECT_TRUE(package->GetRelationships("/none").empty());
}

TEST(XPSPackage, RestoresFonts) {
  const std::string font = "0123456789abcdef0123456789abcdefrest";
  std::string disguised = font;
  // The GUID below has the bytes 00 to 0f, so from its end the key runs 15, 14 and so on to 0,
  // twice over the first 32 bytes. The four bytes of "rest" are stored unchanged.
  for (std::size_t i = 0; i < 32; ++i) disguised[i] ^= static_cast<char>(15 - i % 16);  // the GUID backwards
  const std::string guid = "00010203-0405-0607-0809-0a0b0c0d0e0f";
  TestPackage package({{guid + ".ODTTF", disguised}, {"plain.ttf", font}, {"bad.odttf", font}});
  const auto read = [&](const std::string& name) {
    const auto bytes = package->ReadFont(name);
    return std::string(bytes.begin(), bytes.end());
  };
  EXPECT_EQ(read("/" + guid + ".odttf#1"), font);
  EXPECT_EQ(read("/plain.ttf"), font);
  EXPECT_EQ(read("/none.ttf"), "");
  // A name ending in .odttf has to hold the GUID that undoes the XOR, and bad does not. That is a
  // failure, while a font that does not exist just gives no bytes.
  EXPECT_EQ(FailureOf([&] { read("/bad.odttf"); }), "Could not restore font /bad.odttf");
}

// Three pages in two documents, with an outline in the second.
Parts TwoDocuments(const std::string& vocabulary) {
  // Good references are mixed with some that lack a Source or lead nowhere, and both documents
  // have a target X, so the tests can see what is skipped and which X is chosen. Pages a and b are
  // in the first document, c is in the second.
  const std::string space = "xmlns='" + vocabulary.substr(0, vocabulary.size() - 1) + "' ";
  return {{"_rels/.rels", Relationships(Relationship(vocabulary + "fixedrepresentation", "/s.fdseq"))},
          {"s.fdseq", "<FixedDocumentSequence " + space +
                          "><DocumentReference Source='1/D.fdoc'/><DocumentReference/>"
                          "<DocumentReference Source='missing'/><DocumentReference Source='2/D.fdoc'/>"
                          "</FixedDocumentSequence>"},
          {"1/D.fdoc", "<FixedDocument " + space +
                           "><PageContent Source='a.fpage' Width='10'/><PageContent/>"
                           "<PageContent Source='b.fpage'><PageContent.LinkTargets><LinkTarget Name='X'/>"
                           "<LinkTarget/><LinkTarget Name='Y'/></PageContent.LinkTargets></PageContent>"
                           "</FixedDocument>"},
          {"2/D.fdoc", "<FixedDocument " + space +
                           "><PageContent Source='c.fpage'><PageContent.LinkTargets><LinkTarget Name='X'/>"
                           "</PageContent.LinkTargets></PageContent></FixedDocument>"},
          {"2/_rels/D.fdoc.rels", Relationships(Relationship(vocabulary + "documentstructure", "o.struct"))},
          {"2/o.struct", "<DocumentStructure xmlns='" + vocabulary +
                             "documentstructure'><DocumentStructure.Outline><DocumentOutline xml:lang='en'>"
                             "<OutlineEntry Description='R &amp; D' OutlineTarget='D.fdoc#X'/>"
                             "<OutlineEntry OutlineLevel='2' OutlineTarget='../1/b.fpage'/>"
                             "<OutlineEntry OutlineTarget='nowhere'/>"
                             "</DocumentOutline></DocumentStructure.Outline></DocumentStructure>"}};
}

TEST(XPSPackage, ListsPagesAndOutlineOfBothKinds) {
  for (const std::string vocabulary : {s_xps, s_open_xps}) {
    TestPackage package(TwoDocuments(vocabulary));
    ASSERT_EQ(package->GetPageCount(), 3) << vocabulary;
    EXPECT_EQ(package->GetSequence().IsOpenXPS(), vocabulary == s_open_xps);
    // The page error comes first because a document is read as soon as the sequence refers to it,
    // before the next reference is looked at.
    EXPECT_EQ(package.m_errors,
              (std::vector<std::string>{"PageContent missing required attribute Source.",
                                        "DocumentRefernce missing required attribute Source.",
                                        "Could not find document /missing"}));
    const auto& pages = package->GetPageContents();
    EXPECT_EQ(pages[0].source, "/1/a.fpage");
    EXPECT_EQ(pages[0].width, 10);
    EXPECT_EQ(pages[1].link_targets, (std::vector<std::string>{"X", "Y"}));
    EXPECT_EQ(package->GetPageNumber(pages[2]), 3);

    for (int i = 0; i < 2; ++i) {  // the second time nothing is added
      const DocumentStructure* const outline = package->GetOutline();
      ASSERT_TRUE(outline);
      ASSERT_EQ(outline->m_entries.size(), 3U);
      EXPECT_EQ(outline->m_entries[0].description, "R & D");
      // The target is relative to /2/o.struct and so means X in the second document, on page 3,
      // not the X on page 2. A target that is not found gives 0, and its entry stays.
      EXPECT_EQ(outline->m_entries[0].page_number, 3);
      EXPECT_EQ(outline->m_entries[1].level, 2);
      EXPECT_EQ(outline->m_entries[1].page_number, 2);
      EXPECT_EQ(outline->m_entries[2].page_number, 0);
    }
  }
}

TEST(XPSPackage, FindsLinkTargets) {
  TestPackage package(TwoDocuments(s_xps));
  // X is looked for in the document that is named; with no part given, the first X in the package
  // is taken. An empty name means the page itself or the first page of the document. A number is
  // taken as a page number, so 4 finds nothing among three pages and gives 0.
  const struct {
    const char *part, *name;
    int page;
  } cases[] = {
      {"/1/d.FDOC", "X", 2}, {"/2/D.fdoc", "X", 3}, {"/s.fdseq", "Y", 2}, {"", "X", 2},
      {"/1/b.fpage", "", 2}, {"/2/D.fdoc", "", 3},  {"/s.fdseq", "3", 3}, {"/1/D.fdoc", "2", 2},
      {"/s.fdseq", "4", 0},  {"/other", "Z", 0},
  };
  for (const auto& c : cases) EXPECT_EQ(package->FindLinkTarget(c.part, c.name), c.page) << c.part << c.name;
}

TEST(XPSPackage, RefusesPackagesWithoutPages) {
  const std::string relationship = Relationship(std::string(s_xps) + "fixedrepresentation", "s.fdseq");
  const std::string space = s_page_namespaces;
  const struct {
    Parts parts;
    const char* failure;
  } cases[] = {
      {{{"a", ""}}, "Unable to read the document."},
      {{{"_rels/.rels", Relationships(relationship + relationship)}}, "Unable to read the document."},
      {{{"_rels/.rels", Relationships(relationship)}}, "Document does not contain a FixedDocumentSequence."},
      {{{"_rels/.rels", Relationships(relationship)}, {"s.fdseq", "<FixedDocument " + space + "/>"}},
       "Document does not contain a FixedDocumentSequence."},
      {{{"_rels/.rels", Relationships(relationship)}, {"s.fdseq", "<FixedDocumentSequence " + space + "/>"}},
       "Document does not contain any pages."},
  };
  for (const auto& c : cases) {
    TestPackage package(c.parts);
    // Asked twice because a failed first try must not leave a state that lets the second call
    // succeed.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(FailureOf([&] { package->GetPageCount(); }), c.failure);
  }
}

TEST(XPSPackage, LoadsSharedDictionariesOnce) {
  const auto dictionary = [](const std::string& source) {
    return "<ResourceDictionary " + std::string(s_page_namespaces) + "><Canvas x:Key='k'><Canvas.Resources>" +
           "<ResourceDictionary Source='" + source + "'/></Canvas.Resources><Path/></Canvas>" +
           "<SolidColorBrush x:Key='b' Color='#000000'/></ResourceDictionary>";
  };
  // The second dictionary refers back to the first in another case, so the circle is only noticed
  // if names are compared without regard to case.
  TestPackage package({{"a.dict", dictionary("b.dict")}, {"b.dict", dictionary("A.dict")}});
  const auto first = package->GetResourceDictionary("/a.dict");
  EXPECT_EQ(package->GetResourceDictionary("/A.dict"), first);
  // The circle costs only what closes it.
  EXPECT_TRUE(first->Find("b"));
  EXPECT_EQ(package.m_errors, std::vector<std::string>{"Remote Resource /A.dict refers to itself."});
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(FailureOf([&] { package->GetResourceDictionary("/x.dict"); }),
              "Remote Resource /x.dict does not exist.");
  }
}

// A small package can mean endless pages.
TEST(XPSPackageHostile, BoundsTheNumberOfPages) {
  std::string pages, documents;
  // The references all name the same document, so 1001 of them with 1001 pages each make 1,002,001
  // pages out of some two thousand elements.
  for (int i = 0; i < 1001; ++i) {
    pages += "<PageContent Source='p'/>";
    documents += "<DocumentReference Source='d.fdoc'/>";
  }
  Parts parts = OnePage("");
  // This counts on the order in which OnePage lists its parts: the sequence at 1, the document at
  // 2 and, used further down, the page at 3.
  parts[1].data = "<FixedDocumentSequence " + std::string(s_page_namespaces) + ">" + documents +
                  "</FixedDocumentSequence>";
  parts[2].data = "<FixedDocument " + std::string(s_page_namespaces) + ">" + pages + "</FixedDocument>";
  TestPackage package(parts);
  EXPECT_EQ(FailureOf([&] { package->GetPageCount(); }), "Document has too many pages.");
}

TEST(XPSPackageHostile, BoundsWhatASmallFileUnfoldsTo) {
  const auto make_paths = [](int count, const char* path = "<Path/>") {
    std::string paths;
    for (int i = 0; i < count; ++i) paths += path;
    return paths;
  };
  const auto read = [](const Parts& parts, int times = 1) {
    // All passes share one package, with a new reader for each, so what the package counts adds up
    // from one pass to the next.
    TestPackage package(parts);
    return FailureOf([&] {
      for (int i = 0; i < times; ++i) {
        FixedPageReader reader(*package, package->GetPageContents()[0]);
        while (reader.GetNextSkippingErrors()) {
        }
      }
    });
  };
  // Stored, the 1,010,000 paths take about seven million bytes in the file itself, so what is read
  // stays in proportion to its size.
  EXPECT_EQ(read(OnePage(make_paths(1'010'000))), "none") << "stored as they are";
  Parts parts = OnePage(make_paths(300'000));
  EXPECT_EQ(read(parts, 5), "none");
  const auto deflate = [](Filters::zip::Entry& part) {
    const auto deflated = Filters::Encode({part.data.begin(), part.data.end()}, [](auto sink) {
      return std::make_unique<Filters::FlateEncode>(std::move(sink), -1, true);
    });
    part.data.assign(deflated.begin(), deflated.end());
    // 8 is the ZIP method for deflate and has to be set together with the packed data.
    part.method = 8;
  };
  // Now the same 300,000 paths come out of a much smaller file. Three passes make 900,000 and are
  // let through, eight make 2,400,000 and are not, though five passes over the stored page were
  // fine.
  deflate(parts[3]);
  EXPECT_EQ(read(parts, 3), "none");
  EXPECT_EQ(read(parts, 8), "The package holds too much for its size");

  // The same page under many names.
  parts = OnePage(make_paths(300'000, "<Path Data='M0,0h9v9z' Fill='#000000'/>"));
  deflate(parts[3]);
  std::set<std::string> names;
  for (int i = 0; i < 12; ++i) {
    parts.push_back(parts[3]);
    parts.back().name = std::to_string(i);
    names.insert("/" + parts.back().name);
  }
  TestPackage package(parts);
  // Two copies come to 600,000 paths and pass; all twelve come to 3,600,000.
  EXPECT_EQ(FailureOf([&] { package->CheckElementCount({"/0", "/1"}); }), "none");
  EXPECT_EQ(FailureOf([&] { package->CheckElementCount(names); }), "The package holds too much for its size");
}

TEST(XPSPackageHostile, CutsOffEndlessTexts) {
  const std::string space = s_xps + std::string("documentstructure");
  std::string outline =
      "<DocumentStructure xmlns='" + space + "'><DocumentStructure.Outline><DocumentOutline>";
  // One entry more than is kept. The outline is asked for twice below, yet the cut is reported
  // once.
  for (int i = 0; i < 100'001; ++i) outline += "<OutlineEntry Description='a'/>";
  Parts parts = OnePage("");
  parts.push_back({"_rels/d.fdoc.rels", Relationships(Relationship(space, "o.struct"))});
  parts.push_back(
      {"o.struct", outline + "</DocumentOutline></DocumentStructure.Outline></DocumentStructure>"});
  TestPackage package(parts);
  ASSERT_TRUE(package->GetOutline());
  EXPECT_EQ(package->GetOutline()->m_entries.size(), 100'000U);
  EXPECT_EQ(package.m_errors, std::vector<std::string>{"The outline is too long and was cut off"});

  const std::string type =
      "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties";
  TestPackage titled(
      {{"_rels/.rels", Relationships(Relationship(type, "c.xml"))},
       {"c.xml",
        "<coreProperties xmlns='http://schemas.openxmlformats.org/package/2006/metadata/core-properties' "
        "xmlns:dc='http://purl.org/dc/elements/1.1/'><dc:title>" +
            std::string(2'000'000, 'a') + "</dc:title></coreProperties>"}});
  ASSERT_TRUE(titled->GetCoreProperties());
  const std::string& title = titled->GetCoreProperties()->GetTitle();
  // The exact place of the cut is left open: of two million characters, more than 900,000 and at
  // most 1,000,000 have to remain.
  EXPECT_GT(title.size(), 900'000U);
  EXPECT_LE(title.size(), 1'000'000U);
  EXPECT_EQ(titled.m_errors, std::vector<std::string>{"A core property is too long and was cut off"});
}

TEST(XPSPackage, TellsWhereItsPartsLie) {
  Parts parts = OnePage("");
  parts.push_back({"x/[0].piece", "ab"});
  parts.push_back({"x/[1].last.piece", "c"});
  TestPackage package(parts);
  // Header, name, extra field and data, from one entry to the next.
  const auto ranges = package->GetPartByteRanges("/x");
  ASSERT_EQ(ranges.size(), 2U);
  // A local ZIP header has 30 bytes, the name x/[0].piece 11, the extra field in the test package
  // 3 and the data 2, together 46. A range is an offset and a length, so the next one starts at
  // their sum.
  EXPECT_EQ(ranges[0].second, 30U + 11 + 3 + 2);
  EXPECT_EQ(ranges[1].first, ranges[0].first + ranges[0].second);
  EXPECT_EQ(ranges[1].second, 30U + 16 + 3 + 1);
  EXPECT_EQ(package->GetPageByteRanges(1), package->GetPartByteRanges("/Pages/1.fpage"));
  // Pages count from 1, so in a package of one page neither 2 nor 0 gives a range.
  EXPECT_TRUE(package->GetPageByteRanges(2).empty());
  EXPECT_TRUE(package->GetPageResourceByteRanges(0).empty());
}

TEST(XPSPackage, ReadsAndWritesCoreProperties) {
  const std::string properties =
      "<p:coreProperties xmlns:p='http://schemas.openxmlformats.org/package/2006/metadata/core-properties' "
      "xmlns:dc='http://purl.org/dc/elements/1.1/' xmlns:t='http://purl.org/dc/terms/'>"
      "<dc:title> R &amp; D\n</dc:title><p:title>other</p:title><t:created>2026&amp;</t:created>"
      "</p:coreProperties>";
  const std::string type =
      "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties";
  TestPackage package({{"_rels/.rels", Relationships(Relationship(type, "c.xml"))}, {"c.xml", properties}});
  const CoreProperties* const read = package->GetCoreProperties();
  ASSERT_TRUE(read);
  // The element p:title has the right name in the wrong namespace and does not replace the title.
  // Space around the text is trimmed and entities are resolved.
  EXPECT_EQ(read->GetTitle(), "R & D");
  EXPECT_EQ(read->GetCreated(), "2026&");

  const std::string written = Written([&](auto& output) { read->Write(output); });
  EXPECT_NE(written.find("<dcterms:created xsi:type=\"dcterms:W3CDTF\">2026&amp;</dcterms:created>"
                         "<dc:title>R &amp; D</dc:title>\n</coreProperties>\n"),
            std::string::npos)
      << written;
  // Those before the broken place stay.
  TestPackage broken({{"_rels/.rels", Relationships(Relationship(type, "c.xml"))},
                      {"c.xml", properties.substr(0, properties.find("<t:"))}});
  ASSERT_TRUE(broken->GetCoreProperties());
  EXPECT_EQ(broken->GetCoreProperties()->GetTitle(), "R & D");
  EXPECT_EQ(broken.m_errors, std::vector<std::string>{"XML Parsing error"});
}

}  // namespace
}  // namespace flx::xps
