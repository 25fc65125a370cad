/*
 * Writes a minimal one-page PDF as text for the PDF/A tests, lets them add entries and objects,
 * and runs it through PDFACompliance. Validate checks the text as it stands; Convert saves a
 * repaired file and checks that again. Check does both for a table of cases and compares the error
 * numbers, so an expected set must name all errors, not just the one of interest.
 */
#pragma once
#include <map>
#include <set>
#include <string>

#include <gtest/gtest.h>

#include "CMS/BuiltInProfiles.h"
#include "PDF/PDFA/PDFACompliance.h"
#include "PDF/PDFDoc.h"
#include "Platform/Scratch.h"
#include "SDF/PDFFile.h"

namespace flx::PDF::PDFA {

using Errors = std::set<int>;

// A set drops the order and repeats of the errors, so tests of order have to ask PDFACompliance
// itself.
inline Errors GetErrors(const PDFACompliance& result) {
  Errors errors;
  for (int i = 0; i < result.ErrorCount(); ++i) errors.insert(result.ErrorAt(i));
  return errors;
}

// A file of one page that conforms until a test adds to it. The catalog is object 1, the page 3, and its
// content 4; 6 is an RGB profile, 7 a CMYK profile and 8 an empty form. Tests have the numbers from 10 on.
struct ArchiveFile {
  struct Stream {
    std::string entries, data;
  };

  // Tests fill these fields with designated initializers, which must follow the order of
  // declaration, so moving a field breaks them. A constructor would end that use too.
  Conformance level = e_Level2B;
  // More entries.
  std::string catalog = {}, page = {}, resources = {};
  std::string content = {};
  std::map<int, std::string> objects = {};
  std::map<int, Stream> streams = {};
  std::string intents = "[<</S/GTS_PDFA1/OutputConditionIdentifier(x)/DestOutputProfile 6 0 R>>]";
  // Goes into the trailer right behind /Root.
  std::string trailer = "/ID[(a)(a)]";

  std::string Text() const {
    const auto as_text = [](std::span<const std::uint8_t> bytes) {
      return std::string(bytes.begin(), bytes.end());
    };
    // The second line is a comment with four bytes above 127, which PDF/A demands after the
    // header.
    SDF::PDFFile file("%PDF-1.4\n%\xE2\xE3\xCF\xD3\n");
    file.Add(1, "<</Type/Catalog/Pages 2 0 R/Metadata 5 0 R/OutputIntents " + intents + catalog + ">>")
        .Add(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 100 100]>>")
        .Add(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>" + page + ">>")
        .AddStream(4, "", content)
        .AddStream(5, "/Type/Metadata/Subtype/XML", MakePacket())
        .AddStream(6, "/N 3", as_text(CMS::GetBuiltInSRGBProfile()))
        .AddStream(7, "/N 4", as_text(CMS::GetBuiltInCMYKProfile()))
        .AddStream(8, "/Subtype/Form/BBox[0 0 9 9]/Resources<<>>", "");
    for (const auto& [number, text] : objects) file.Add(number, text);
    for (const auto& [number, stream] : streams) file.AddStream(number, stream.entries, stream.data);
    return file.AddXRef("/Root 1 0 R" + trailer).Text();
  }

  Errors Validate() const { return GetErrors(PDFACompliance(false, SDF::AsBytes(Text()), nullptr, level)); }

  // The saved result of a conversion, and what a second run finds in it.
  struct Converted {
    PDFDoc doc;
    Errors errors;
  };
  Converted Convert() const {
    const Scratch folder;
    const UString path(folder.Path("out.pdf"), UString::e_utf8);
    // The first argument chooses between converting (true) and checking alone (false).
    PDFACompliance(true, SDF::AsBytes(Text()), nullptr, level).Save(path);
    return {PDFDoc(SDF::AsBytes(folder.Read("out.pdf"))),
            GetErrors(PDFACompliance(false, path, nullptr, level))};
  }

private:
  // The packet claims the part and letter of the level under test, so the claim agrees with what
  // is checked.
  std::string MakePacket() const {
    return "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
           "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description rdf:about='' "
           "xmlns:pdfaid='http://www.aiim.org/pdfa/ns/id/' pdfaid:part='" +
           std::to_string(GetPart(level)) + "' pdfaid:conformance='" + GetLetter(level) +
           "'/></rdf:RDF></x:xmpmeta><?xpacket end='w'?>";
  }
};

struct Case {
  const char* name;
  ArchiveFile file;
  Errors found;
  // After a conversion.
  Errors left = {};
};

inline void Check(std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    EXPECT_EQ(c.file.Validate(), c.found) << c.name;
    EXPECT_EQ(c.file.Convert().errors, c.left) << c.name;
  }
}

}  // namespace flx::PDF::PDFA
