#include "OOXML/Package/DOCXFile.h"

#include <gtest/gtest.h>

#include "Filters/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "OOXML/PackageTestTools.h"
#include "OOXML/Schema/Schema.h"
#include "ZIP/ArchiveTestTools.h"

namespace flx::OOXML {
namespace {

// The type, the place and the message of what the action throws.
template <class Action>
std::string FailureOf(Action&& action) {
  try {
    action();
  } catch (const Common::Exception& e) {
    return std::string(e.GetTypeName()) + "|" + e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

Filters::ByteVector Bytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST(DocxFile, RefusesWhatIsNoPackage) {
  const struct {
    std::string bytes, failure;
  } cases[] = {
      {"PK", "OOXMLBadDocxException|source.Size() > 2|source is too small to be a valid OOXML package"},
      {"<?xml", "OOXMLBadDocxException|first == 'P' && second == 'K'|source has an invalid file header"},
  };
  for (const auto& c : cases) {
    const auto bytes = Bytes(c.bytes);
    EXPECT_EQ(FailureOf([&] { DocxFile file(std::make_unique<Filters::ExtBufInputFilter>(bytes)); }),
              c.failure);
  }
  // The archive's own failures have the same type.
  const auto cut = Bytes("PK\x03\x04 and no more");
  EXPECT_THROW(DocxFile file(std::make_unique<Filters::ExtBufInputFilter>(cut)), OOXMLBadDocxException);
}

TEST(DocxFile, ReadsArchives) {
  const auto archive =
      Filters::zip::Archive({{"_rels/.rels",
                              "<Relationships><Relationship Id='1' Type='t/officeDocument' "
                              "Target='/word/document.xml'/></Relationships>"},
                             {"word/document.xml/[0].piece", "<w:document><w:bo"},
                             {"word/document.xml/[1].last.piece", "dy><w:p/></w:body></w:document>"}})
          .End();
  DocxFile file(std::make_unique<Filters::ExtBufInputFilter>(archive.m_bytes));
  const WordDoc* const document = file.GetMainDocument();
  ASSERT_TRUE(document && document->GetDocumentElement());
  EXPECT_EQ(document->GetPartName(), "word/document.xml");
  EXPECT_EQ(document->GetDocumentElement()->Child_body()->Children().size(), 1U);
  EXPECT_EQ(file.GetMainDocument(), document);
  EXPECT_EQ(file.GetStyles(), nullptr);
}

TEST(DocxFile, FindsPartsByTheirRelationships) {
  const auto file = MakePackage("", {{"styles.xml", "<styles/>"},
                                     {"numbering.xml", "<fonts/>"},
                                     {"header1.xml", "<hdr><p/></hdr>"},
                                     {"footer1.xml", "<ftr/>"}});
  ASSERT_TRUE(file->GetStyles());
  EXPECT_TRUE(file->GetStyles()->GetStylesElement());
  ASSERT_TRUE(file->GetNumbering());
  EXPECT_FALSE(file->GetNumbering()->GetRootElement()->Child_numbering());
  EXPECT_EQ(file->GetTheme(), nullptr);

  const HdrFtrParserRoot* const header = file->DocumentHdrFtrPart("header1", KnownFileTypes::kHeader);
  ASSERT_TRUE(header);
  EXPECT_TRUE(header->GetRootElement()->Child_hdr());
  EXPECT_EQ(file->DocumentHdrFtrPart("header1", KnownFileTypes::kFooter), nullptr);
  EXPECT_EQ(file->DocumentHdrFtrPart("styles", KnownFileTypes::kHeader), nullptr);
  EXPECT_EQ(FailureOf([&] { file->DocumentHdrFtrPart("header1", "/Header"); }),
            "unspecified|type == KnownFileTypes::kHeader || type == KnownFileTypes::kFooter|"
            "Invalid Header/Footer type");
}

TEST(DocxFile, MissesPartsInSilence) {
  const auto empty = MakePackageOfParts({});
  EXPECT_EQ(empty->GetMainDocument(), nullptr);
  EXPECT_EQ(empty->GetStyles(), nullptr);
  EXPECT_EQ(empty->GetExtendedProperties(), nullptr);
  EXPECT_EQ(empty->DocumentHdrFtrPart("1", KnownFileTypes::kHeader), nullptr);

  // One part can't be of two kinds.
  const auto twice = MakePackageOfParts(
      {{"_rels/.rels", "<Relationships><Relationship Type='/officeDocument' Target='a'/></Relationships>"},
       {"_rels/a.rels", "<Relationships><Relationship Type='/styles' Target='A'/></Relationships>"},
       {"a", "<document/>"}});
  EXPECT_TRUE(twice->GetMainDocument());
  EXPECT_EQ(twice->GetStyles(), nullptr);
}

TEST(DocxFile, KnowsTheStrictFormOfExtendedProperties) {
  for (const std::string type : {"extended-properties", "extendedProperties"}) {
    const auto file = MakePackageOfParts({{"_rels/.rels", "<Relationships><Relationship Type='urn:r/" + type +
                                                              "' Target='app.xml'/></Relationships>"},
                                          {"app.xml", "<Properties><Pages> 7 </Pages></Properties>"}});
    ASSERT_TRUE(file->GetExtendedProperties()) << type;
    const CT::SimpleXSDint* const pages =
        file->GetExtendedProperties()->GetRootElement()->Child_Properties()->Child_Pages();
    EXPECT_TRUE(pages->value.given);
    EXPECT_EQ(pages->value.value, 7);
  }
}

TEST(DocxFile, OpensOnlyWhatLiesInThePackage) {
  const auto file = MakePackageOfParts(
      {{"_rels/.rels",
        "<Relationships><Relationship Type='/officeDocument' Target='word/document.xml'/></Relationships>"},
       {"word/document.xml", "<document/>"},
       {"word/_rels/document.xml.rels",
        "<Relationships>"
        "<Relationship Id='near' Target='media/1.png'/><Relationship Id='up' Target='../media/2.png'/>"
        "<Relationship Id='root' Target='media/2.png'/><Relationship Id='gone' Target='media/3.png'/>"
        "<Relationship Id='near' Target='media/2.png'/>"
        "<Relationship Id='net' TargetMode='External' Target='media/1.png'/>"
        "<Relationship Id='file' Target='/etc/passwd'/>"
        "</Relationships>"},
       {"word/media/1.png", "one"},
       {"media/2.png", "two"}});
  const ParserRoot& document = *file->GetMainDocument();
  const struct {
    const char *id, *target, *text;
  } cases[] = {
      {"near", "media/1.png", "one"},  {"up", "../media/2.png", "two"}, {"root", "media/2.png", "two"},
      {"gone", "media/3.png", "none"}, {"net", "media/1.png", "none"},  {"file", "/etc/passwd", "none"},
      {"other", "", "none"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(file->GetRelationshipTarget(document, c.id), c.target);
    const auto stream = file->OpenRelatedPart(document, c.id);
    EXPECT_EQ(stream ? Filters::ReadText(*stream) : "none", c.text) << c.id;
    const auto bytes = file->ReadRelatedPart(document, c.id);
    EXPECT_EQ(bytes ? std::string(bytes->begin(), bytes->end()) : "none", c.text) << c.id;
  }
}

TEST(DocxFileHostile, EndsCleanly) {
  const auto repeat = [](std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
  };
  const struct {
    std::string document, failure;
  } cases[] = {
      {"<document>", "unspecified|false|XML Parsing error"},
      {"", "unspecified|false|XML Parsing error"},
      {"<!DOCTYPE a [<!ENTITY e 'ha'>]><document>&e;</document>",
       "OOXMLBadDocxException|false|The document declares an XML entity"},
      {"<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><document>&e;</document>", "none"},
      {"<document>" + repeat("<body>", 300),
       "OOXMLBadDocxException|state.m_open_count + state.m_skipped_count <= s_deepest_nesting|"
       "The document's elements are nested too deeply"},
  };
  for (const auto& c : cases) {
    const auto file = MakePackageOfParts(
        {{"_rels/.rels", "<Relationships><Relationship Type='/officeDocument' Target='a'/></Relationships>"},
         {"a", c.document}});
    EXPECT_EQ(FailureOf([&] { file->GetMainDocument(); }), c.failure) << c.document.substr(0, 80);
    // A damaged part is read again when it is asked for again.
    EXPECT_EQ(FailureOf([&] { file->GetMainDocument(); }), c.failure);
  }
}

// Claims to unpack to more than any document may.
class HugePicture final : public Filters::ExtBufInputFilter {
public:
  HugePicture() : ExtBufInputFilter({}) {}
  std::uint64_t Size() override { return std::uint64_t{1} << 31; }
};

class HugePackage final : public Filters::AbstractPackage {
public:
  std::unique_ptr<Filters::Filter> GetEntryStreamByName(std::string_view name) override {
    if (name == "huge.png") return std::make_unique<HugePicture>();
    return m_others.GetEntryStreamByName(name);
  }
  bool HasEntry(std::string_view name) const override {
    return name == "huge.png" || m_others.HasEntry(name);
  }

private:
  TextPackage m_others{
      {{"_rels/.rels", "<Relationships><Relationship Type='/officeDocument' Target='a'/></Relationships>"},
       {"_rels/a.rels", "<Relationships><Relationship Id='1' Target='huge.png'/></Relationships>"},
       {"a", "<document/>"}}};
};

TEST(DocxFileHostile, LimitsWhatAPackageUnpacks) {
  DocxFile file(std::make_unique<HugePackage>());
  EXPECT_EQ(FailureOf([&] { file.ReadRelatedPart(*file.GetMainDocument(), "1"); }),
            "OOXMLBadDocxException|size <= m_left|The document is too large");
}

}  // namespace
}  // namespace flx::OOXML
