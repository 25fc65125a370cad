/*
 * Checks how XFDF text turns into an FDF document and how it is merged into an existing one. Read
 * wraps a fragment in a root element and parses it; the tests then print the resulting objects as
 * text and compare that with PDF syntax, or follow single entries by pointer. The merge tests
 * build a document first, apply commands or field values to it and look at what is left, also
 * after a failure.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "FDF/FDFText.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Content/PagesDoc.h"
#include "Platform/Scratch.h"

namespace flx::FDF {
namespace {

// The namespace is an arbitrary one, so these tests don't depend on the official XFDF namespace.
// CreateFromXFDF gets the XML itself here, but a path in ReadsTheFirstFileName.
FDFDoc Read(const std::string& content) {
  return FDFDoc::CreateFromXFDF(U("<xfdf xmlns='urn:any'>" + content + "</xfdf>"));
}

// Callers dereference the result, so the content they parse must produce an annotation list.
SDF::Obj* GetAnnots(const FDFDoc& doc) { return doc.GetFDF()->FindObj("Annots"); }

TEST(XFDFReader, ReadsFields) {
  // Names of nested fields are joined with dots, and several values become an array. A field
  // without a name loses its value, but its child still counts, as a=(2) shows. The last case
  // closes the wrapping fields element early, so its field lies outside and isn't read.
  const struct {
    const char *fields, *result;
  } cases[] = {
      {"<field name='a'><field name='b'><value>1</value></field></field><field "
       "name='c'><value>Ω</value></field>",
       "a.b=(1) c=(Ω)"},
      {"<field name='a.b'><value>1</value></field><field name='c'><value/></field>", "a.b=(1) c=()"},
      {"<field name='a'><value>1</value><value>2</value><value>3</value></field>", "a=[(1) (2) (3)]"},
      {"<field name='a'><value>1</value><field name='b'><value>2</value></field></field>", "a=(1) a.b=(2)"},
      {"<value>0</value><field><value>1</value><field name='a'><value>2</value></field></field>", "a=(2)"},
      {"</fields><field name='a'><value>1</value></field><fields>", ""},
  };
  for (const auto& c : cases)
    EXPECT_EQ(ShowFields(Read(std::string("<fields>") + c.fields + "</fields>")), c.result) << c.fields;
}

TEST(XFDFReader, ReadsTheFirstFileName) {
  const Scratch files;
  const std::string path = files.Write("a.xfdf", "<any><ids/><f href='é.pdf'/><f href='b.pdf'/></any>");
  EXPECT_EQ(FDFDoc::CreateFromXFDF(U(path)).GetPDFFileName(), U("é.pdf"));
  // The first f element decides even if it has no href: the name stays empty instead of coming
  // from the second one.
  EXPECT_EQ(Read("<f/><f href='b.pdf'/>").GetPDFFileName(), U(""));
}

TEST(XFDFReader, ReadsAnnotations) {
  // Colour bytes are divided by 255, so 33 hex, or 51, becomes 0.2. Flag names add up their bits:
  // hidden 2, print 4 and noview 32 make 38. A list of numbers ends at the first thing that isn't
  // one, so "5,6 x 7" keeps 5 and 6. Attributes with unusable values are left out, except that the
  // opacity 'x' becomes 0. The link disappears together with its children.
  const struct {
    const char *element, *result;
  } cases[] = {
      {"<square color='#fF0033' width='2' style='dash' dashes='3 , +2' FT='Tx'/>",
       "<</BS <</D [3 2] /S /D /W 2>> /C [1 0 0.2] /Subtype /Square>>"},
      {"<circle style='cloudy' intensity='2' opacity='x'/>", "<</BE <</I 2 /S /C>> /CA 0 /Subtype /Circle>>"},
      {"<line end='30,40' start='10,20' tail='Circle'/>",
       "<</L [10 20 30 40] /LE [/None /Circle] /Subtype /Line>>"},
      {"<freetext head='Slash' tail='Circle' justification='right' callout='1,2;3,4'><defaultappearance>0 "
       "g</defaultappearance></freetext>",
       "<</CL [1 2 3 4] /DA (0 g) /LE /Slash /Q 2 /Subtype /FreeText>>"},
      {"<text flags='togglenoview' replyType='GROUP' inreplyto='Zoë' name='Ω' open='no'/>",
       "<</F 256 /IRT (Zoë) /NM (Ω) /Open false /RT /Group /Subtype /Text>>"},
      {"<text flags='hidden print;noview,' file='a' size='1'/>", "<</F 38 /Subtype /Text>>"},
      {"<ink><inklist><gesture>1,2;3,4</gesture><gesture>5,6 x 7</gesture></inklist></ink>",
       "<</InkList [[1 2 3 4] [5 6]] /Subtype /Ink>>"},
      {"<polygon><vertices>1,2;3,4</vertices><contents>a&#13;b</contents></polygon>",
       "<</Contents (a\rb) /Subtype /Polygon /Vertices [1 2 3 4]>>"},
      {"<square color='' interior-color='#12345g' style='wavy' width='nan' rect='1,inf' page='1e999'/>",
       "<</Subtype /Square>>"},
      {"<link><popup/><contents>x</contents></link><stamp><imagedata>none</imagedata></stamp>",
       "<</Subtype /Stamp>>"},
  };
  // The brackets are those of the whole array, so a case also fails if an additional annotation
  // turns up.
  for (const auto& c : cases) EXPECT_EQ(Show(GetAnnots(Read(c.element))), std::string("[") + c.result + "]");
}

TEST(XFDFReader, ListsAPopupBeforeItsParent) {
  const FDFDoc doc = Read("<text><popup open='yes'/></text>");
  const SDF::Obj& annots = *GetAnnots(doc);
  EXPECT_EQ(Show(annots.GetAt(0)), "<</Open true /Subtype /Popup>>");
  // The printed popup above has no Parent although the entry exists, so the links in both
  // directions are checked by comparing object addresses.
  EXPECT_EQ(annots.GetAt(0)->FindObj("Parent"), annots.GetAt(1));
  EXPECT_EQ(annots.GetAt(1)->FindObj("Popup"), annots.GetAt(0));
}

TEST(XFDFReader, RebuildsRichText) {
  const FDFDoc doc = Read(
      "<text><contents-richtext><body xmlns:x='http://www.xfa.org/schema/xfa-data/1.0/' xmlns:y='y' "
      "x:spec='9' "
      "style='&quot;'><p xml:lang='en' y:a='1'>a&lt;<b x:spacerun='yes'>é</b>c<br/>d</p><p><text>e</text></p>"
      "</body></contents-richtext></text>");
  ASSERT_EQ(GetAnnots(doc)->Size(), 1u);
  const SDF::Obj& annot = *GetAnnots(doc)->GetAt(0);
  // Both the br element and the border between two paragraphs become a carriage return in the
  // plain text.
  EXPECT_EQ(Show(annot.FindObj("Contents")), "(a<éc\rd\re)");
  // Attributes are recognized by namespace, not prefix: x:spec comes back as xfa:spec with a fixed
  // value, and y:a, from a namespace that isn't known, is dropped. The beginning of the body tag
  // isn't compared, hence EndsWith.
  EXPECT_THAT(
      Show(annot.FindObj("RC")),
      testing::EndsWith(R"(xfa:spec="2.0.2" style="&quot;"><p xml:lang="en">a&lt;<b xfa:spacerun="yes">)"
                        "&#xE9;</b>c<br></br>d</p><p><text>e</text></p></body>)"));
}

TEST(XFDFReader, EmbedsFiles) {
  // Raw data are still encoded by the named filter: the hexadecimal digits give "4869>", which
  // ASCIIHexDecode turns into "Hi". Filtered data are already plain, so "Hi" needs no
  // decompression despite FlateDecode. The line break between digits and the wrong length don't
  // matter.
  for (const char* const data :
       {"<data MODE='filtered' encoding='ascii' filter='FlateDecode'>Hi</data>",
        "<data MODE='filtered' encoding='hex' length='9'>48\n69</data>",
        "<data mode='raw' encoding='hex' filter='ASCIIHexDecode'>343836393E</data>"}) {
    const FDFDoc doc =
        Read(std::string("<fileattachment file='é' size='2' mimetype='a/b'>") + data + "</fileattachment>");
    const PDF::FileSpec file(GetAnnots(doc)->GetAt(0)->FindObj("FS"));
    EXPECT_EQ(file.GetFilePath(), U("é"));
    EXPECT_EQ(PDF::GetContentText(file.GetEmbeddedStream()), "Hi") << data;
    EXPECT_EQ(Show(file.GetEmbeddedStream()->FindObj("Params")), "<</Size 2>>");
  }
}

TEST(XFDFCommands, RespectTheAuthor) {
  // With an author, annotations titled with somebody else's name can't be added, changed or
  // deleted, while untitled ones can be added; an empty author lifts this. Deleting Zoë takes its
  // popup p along, and modifying it puts the new version at the end. Elements outside a command
  // are ignored. In the last case the trailing space comes from the annotation without a name.
  const struct {
    const char *commands, *author, *names;
  } cases[] = {
      {"<add><text name='c' title='Ann'><popup name='q'/></text></add>", "", "p Zoë b q c"},
      {"<add><text name='c' title='Ann'/><text name='d'/></add><text name='e'/>", "José", "p Zoë b d"},
      {"<delete><id>Zoë</id><id>b</id><id>x</id></delete>", "José", "b"},
      {"<id>b</id>", "", "p Zoë b"},
      {"<modify><text name='Zoë' title='José'/></modify>", "José", "b Zoë"},
      {"<modify><text name='Zoë' title='Ann'/><text name='b' title='José'/></modify>", "José", "p Zoë b"},
      {"<modify><text name='c'/><text/></modify><delete><id>c</id></delete>", "", "p Zoë b "},
  };
  for (const auto& c : cases) {
    FDFDoc doc = Read("<text name='Zoë' title='José'><popup name='p'/></text><text name='b' title='Ann'/>");
    doc.MergeXFDF(U(std::string("<a>") + c.commands + "</a>"), U(c.author));
    std::string names;
    for (std::size_t i = 0; i < GetAnnots(doc)->Size(); ++i)
      names += (i > 0 ? " " : "") + SDF::GetText(GetAnnots(doc)->GetAt(i)->FindObj("NM")).ConvertToUtf8();
    EXPECT_EQ(names, c.names) << c.commands;
  }
}

TEST(XFDFCommands, ChangeValuesOfFieldsThatExist) {
  // Field c is unknown to the document, so the merge must not create it. Two annotations share the
  // title a, and just the first one receives the new value.
  FDFDoc doc = MakeFDF(
      "/Fields [<< /T (a) /V (1) >> << /T (b) /V (2) >>] /Annots [<< /T (a) >> << /T (a) >> << /T (c) >>]");
  // The values pass through SaveAsXFDF first, so the writer's output is checked as input for the
  // merge too.
  doc.MergeXFDF(
      U(Read("<fields><field name='a'><value>é</value></field><field name='c'><value/></field></fields>")
            .SaveAsXFDF()));
  EXPECT_EQ(ShowFields(doc), "a=(é) b=(2)");
  EXPECT_EQ(Show(GetAnnots(doc)), "[<</T (a) /V (é)>> <</T (a)>> <</T (c)>>]");
}

TEST(XFDFHostile, FailsAndChangesNothing) {
  const struct {
    std::string rest, message;
  } cases[] = {
      {"<open>", "XML Parsing error"},
      {"&unknown;", "XML Parsing error"},
      {"<field name='" + std::string(256, '.') + "'><value/></field>", "Exceeds maximum nesting level"},
      {"<field name='" + std::string(40000, 'x') + "'/>", "The name of a field is too long"},
      {"<stamp><imagedata>data:image/png;base64,A*</imagedata></stamp>",
       "attempt to decode a value not in base64 char set"},
      {"<fileattachment><data encoding='hex'>48x9</data></fileattachment>",
       "The data of an attached file aren't hexadecimal"},
  };
  FDFDoc doc = MakeFDF("/Fields [<< /T (a) /V (1) >>]");
  for (const auto& c : cases) {
    // The valid changes stand before the faulty part. If the merge applied them while still
    // reading, the comparison below would find the value 2 or an annotation.
    const std::string xfdf =
        "<fields><field name='a'><value>2</value></field><add><text/></add>" + c.rest + "</fields>";
    EXPECT_EQ(GetFailure([&] { doc.MergeXFDF(U(xfdf)); }), c.message);
    EXPECT_EQ(Show(doc.GetFDF()), "<</Fields [<</T (a) /V (1)>>]>>");
  }
}

TEST(XFDFHostile, ReadsNoOtherFiles) {
  const Scratch files;
  // The entity points to a file that exists and can be read, so its text would appear in the field
  // if the parser followed the reference. The field is kept, with an empty value.
  const std::string doctype =
      "<!DOCTYPE fields [<!ENTITY e SYSTEM '" + files.Write("secret", "secret") + "'>]>";
  EXPECT_EQ(ShowFields(FDFDoc::CreateFromXFDF(
                U(doctype + "<fields><field name='a'><value>&e;</value></field></fields>"))),
            "a=()");
}

}  // namespace
}  // namespace flx::FDF
