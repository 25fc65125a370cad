/*
 * Checks how a form data document is written as XFDF, by comparing the produced XML with literal
 * expected text. Most tests build a small document from PDF syntax, export it through Export and
 * compare a single annotation element. The stamp tests go further: they read the XFDF back and
 * look at the resulting appearance, either as drawn pixels or as the box of the picture. Object
 * numbers tie the inputs together, so the position of a string in the object list decides which
 * reference reaches it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Bytes.h"
#include "FDF/FDFText.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::FDF {
namespace {

using testing::HasSubstr;

// Lets expected XML be written as plain C++ literals without escaped quotes. It also strips line
// breaks and tabs from text content, so a test cannot observe those characters through it.
std::string WithoutIndentation(std::string xml) {
  std::erase_if(xml, [](char c) { return c == '\n' || c == '\t'; });
  std::replace(xml.begin(), xml.end(), '"', '\'');
  return xml;
}

// The element of an annotation, on one line and with single quotes. The annotation is object 2.
std::string Export(const std::string& entries, std::vector<std::string> objs = {}) {
  // The annotation goes in front of the caller's objects, so the first string in objs becomes
  // object 3 and the second object 4.
  objs.insert(objs.begin(), "<< " + entries + " >>");
  // The null entry beside the annotation must add nothing to the output in any case.
  const std::string xml = WithoutIndentation(MakeFDF("/Annots [2 0 R null]", objs).SaveAsXFDF());
  // 8 is the length of "<annots>", so the result starts right after the tag.
  const std::size_t begin = xml.find("<annots>") + 8;
  return xml.substr(begin, xml.rfind("</annots>") - begin);
}

TEST(XFDFExport, WritesTheSections) {
  // #EB is a name escape for one byte, which must come out as ë in UTF-8. The array value of b
  // becomes two value elements, and c, without a value, still gets its field element.
  const FDFDoc doc = MakeFDF(
      "/F (a.pdf) /Fields [<< /T (a) /V /Z#EB /Kids [<< /T (b) /V [(1) (2)] >>] >> << /T (c) >>] "
      "/PageMatrix << /DefaultMatrix [1 2] /Exceptions << /3 [4] >> >>");
  EXPECT_THAT(
      WithoutIndentation(doc.SaveAsXFDF()),
      testing::EndsWith("/xfdf/' xml:space='preserve'><fields><field name='a'><value>Zë</value>"
                        "<field name='b'><value>1</value><value>2</value></field></field>"
                        "<field name='c'></field></fields><pages><defmtx matrix='1.000000,2.000000'></defmtx>"
                        "<pgmtx matrix='4.000000' page='3'></pgmtx></pages><f href='a.pdf'></f></xfdf>"));
  // Without the FDF dictionary the export yields an empty string, not an XML shell.
  doc.GetSDFDoc().GetRoot()->Erase("FDF");
  EXPECT_EQ(doc.SaveAsXFDF(), "");
}

// Flags 260 is 256 + 4, hence togglenoview and print. In /C, 2 is clamped to FF and .5 becomes 80;
// a single gray component in /IC fills all three channels. A cloudy /BE overrides the dashed
// style, while /BE with /S /S writes no intensity. Options given as pairs show their second
// string. Entries of the wrong type are dropped without losing the element, but a popup or an
// annotation without a subtype writes nothing.
TEST(XFDFExport, WritesAnnotations) {
  const struct {
    const char *entries, *element;
  } cases[] = {
      {"/Subtype /Square /T (t) /Subj (s) /Rect [1 -2.5] /NM (n) /M (m) /F 260 /CreationDate (c) /C [2 .5 0]",
       "<square color='#FF8000' creationdate='c' flags='print,togglenoview' date='m' name='n' "
       "rect='1.000000,-2.500000' subject='s' title='t'></square>"},
      {"/Subtype /Circle /BS << /W .5 /S /D /D [3] /BS 2 0 R >> /BE << /S /C /I 1 >> /IC [1]",
       "<circle intensity='1' style='cloudy' dashes='3.000000' width='0.5' "
       "interior-color='#FFFFFF'></circle>"},
      {"/Subtype /Line /L [0 1 2 3] /LE [/Slash /None] /Border [0 0 0 [1]] /BE << /S /S /I 1 >>",
       "<line dashes='1.000000' width='0' start='0.000000,1.000000' end='2.000000,3.000000' head='Slash' "
       "tail='None'></line>"},
      {"/Subtype /Text /Contents (a&b) /IRT << /NM (n) >> /RT /Group /Page 1234567 /DS (s) "
       "/Popup << /Open true /Contents (x) /Popup 2 0 R >>",
       "<text inreplyto='n' page='1234567' replyType='group'><defaultstyle>s</defaultstyle><popup "
       "open='yes'></popup>"
       "<contents>a&amp;b</contents></text>"},
      {"/Subtype /Ink /InkList [[1 2 3 4] 5]",
       "<ink><inklist><gesture>1.000000,2.000000;3.000000,4.000000</gesture></inklist></ink>"},
      {"/Subtype /Widget /FT /Ch /Ff 4096 /Opt [(A) [(b) (Bee)]] /R 90 /Rotate 0 /V (b) /Contents (x) /C [0]",
       "<widget FT='Ch' Ff='4096' Opt='A,Bee' rotation='90'><value>b</value></widget>"},
      {"/Subtype /Line /Rect [/a] /L [1] /C (red) /F /x /LE [1] /BS 1 /Popup 1 /Contents [] /RT 1",
       "<line></line>"},
      {"/Subtype /Popup", ""},
      {"/Rect [0 0 1 1]", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Export(c.entries), c.element);
}

// Object 3 is the action and object 4 the script stream. A null zoom becomes an empty attribute,
// and the number among the submitted fields is skipped. The last case closes the wrapper's Action
// and opens a second one: its /Next list leads back to object 3 twice, yet the export must end,
// with two empty Action elements.
TEST(XFDFExport, WritesActions) {
  const struct {
    const char *action, *element;
  } cases[] = {
      {"/S /GoTo /D [1 /XYZ 0 792 null]",
       "<GoTo><Dest><XYZ Zoom='' Top='792' Left='0' Page='1'></XYZ></Dest></GoTo>"},
      {"/S /URI /URI (a&b)", "<URI Name='a&amp;b'></URI>"},
      {"/S /Named /N /Print", "<Named Name='Print'></Named>"},
      {"/S /Hide /T (a) /H false", "<Hide Hide='false' Fields='a'></Hide>"},
      {"/S /SubmitForm /F (u) /Fields [(a) 1 (b)] /Flags 4",
       "<SubmitForm Flags='4' Fields='a,b' URL='u'></SubmitForm>"},
      {"/S /ResetForm", "<ResetForm Flags='0'></ResetForm>"},
      {"/S /ImportData /F << /F (f) >>", "<ImportData ImportFile='f'></ImportData>"},
      {"/S /JavaScript /JS 4 0 R", "<JavaScript>a&lt;b</JavaScript>"},
      {"/S /Launch /Next [3 0 R << /S /GoTo /D (lost) >> << /S 1 /Next 3 0 R >>]",
       "</Action><Action Trigger='U'>"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Export("/Subtype /Link /A 3 0 R", {std::string("<<") + c.action + ">>", MakeStream("", "a<b")}),
              std::string("<link><OnActivation><Action Trigger='U'>") + c.element +
                  "</Action></OnActivation></link>");
  }
  // /K precedes /F in the source but follows it in the output, and the U trigger from /A comes
  // last. Empty action dictionaries still produce an Action element.
  EXPECT_EQ(Export("/Subtype /Widget /A << >> /AA << /K << >> /F << >> >>"),
            "<widget><OnActivation><Action Trigger='F'></Action><Action Trigger='K'></Action>"
            "<Action Trigger='U'></Action></OnActivation></widget>");
}

// A leading XML declaration is removed before embedding. Text that is malformed, closes the
// wrapper early, uses an undeclared prefix, has two roots, declares a document type or repeats the
// declaration is left out entirely.
TEST(XFDFExportHostile, WritesOnlyRichTextThatIsOneElement) {
  EXPECT_EQ(Export("/Subtype /Text /RC 3 0 R", {MakeStream("", "<?xml version='1.0'?><body>a</body>")}),
            "<text><contents-richtext><body>a</body></contents-richtext></text>");
  for (const std::string text :
       {"a & b", "<a/></contents-richtext><delete/>", "<x:a/>", "<a/><b/>",
        "<!DOCTYPE a [<!ENTITY e 'x'>]><a>&e;</a>", "<?xml?><?xml version='1.0'?><a/>"})
    EXPECT_EQ(Export("/Subtype /Text /RC (" + text + ")"), "<text></text>") << text;
}

// Thousands of them made hundreds of megabytes of a small file.
TEST(XFDFExportHostile, WritesEachStrokeOnce) {
  // Object 3 is listed three times but gives one gesture; the direct array [3 4] is still written.
  EXPECT_EQ(Export("/Subtype /Ink /InkList [3 0 R 3 0 R [3 4] 3 0 R]", {"[1 2]"}),
            "<ink><inklist><gesture>1.000000,2.000000</gesture><gesture>3.000000,4.000000</gesture></inklist>"
            "</ink>");
}

// The length counts stored bytes, before decoding: 3C0D is 4 although it decodes to two
// characters. The carriage return is written as a reference because an XML parser would turn a
// bare one into a line feed. Byte E9 is not ASCII, so hex is used despite the text type. One
// filter on non-text data keeps the stored bytes, 41 giving 3431, while a chain of two is decoded
// down to 41.
TEST(XFDFExport, WritesAttachedFiles) {
  const struct {
    const char *entries, *data, *element;
  } cases[] = {
      {"/Subtype /text#2Fplain /Filter /ASCIIHexDecode", "3C0D",
       "<data MODE='filtered' encoding='ascii' length='4'>&lt;&#13;</data>"},
      {"/Subtype /text#2Fplain", "\xE9", "<data MODE='raw' encoding='hex' length='1'>E9</data>"},
      {"/Filter [/ASCIIHexDecode]", "41",
       "<data MODE='raw' encoding='hex' length='2' filter='ASCIIHexDecode'>3431</data>"},
      {"/Filter [/ASCIIHexDecode /ASCIIHexDecode]", "3431",
       "<data MODE='filtered' encoding='hex' length='4'>41</data>"},
  };
  const std::string annot = "/Subtype /FileAttachment /FS << /F (f) /EF << /F 3 0 R >> >>";
  for (const auto& c : cases)
    EXPECT_THAT(Export(annot, {MakeStream(c.entries, c.data)}), HasSubstr(c.element));

  // With false as the second argument the element carries the file's details but no data child.
  Filters::MemoryFilter output(16, false);
  MakeFDF("/Annots [2 0 R]",
          {"<<" + annot + ">>",
           MakeStream("/Subtype /a /Params << /Size 1 /ModDate (m) /CreationDate (c) >>", "x")})
      .SaveAsXFDF(output, false);
  EXPECT_THAT(
      WithoutIndentation(std::string(Common::AsText(output.GetData()))),
      HasSubstr(
          "<fileattachment creation='c' modification='m' size='1' mimetype='a' file='f'></fileattachment>"));
}

TEST(XFDFExport, TellsTheStyleOfFreeText) {
  const auto export_with = [](const char* content) {
    return Export("/Subtype /FreeText /Q 2 /DS (stored) /AP << /N 3 0 R >>",
                  {MakeStream("/BBox [0 0 9 9] /Resources << /Font << /F << /Type /Font /Subtype /Type1 "
                              "/BaseFont /ABCDEF+Courier >> >> >>",
                              content)});
  };
  EXPECT_EQ(
      export_with("BT /F 9 Tf (a) Tj /F 5.9 Tf 0 2 -2 0 0 0 Tm 1 0 .5 rg (b) Tj (c) Tj ET"),
      "<freetext justification='right' TextColor='#FF007F'><defaultstyle>font: Courier 11pt;color: #FF007F;"
      "text-align:right</defaultstyle></freetext>");
  EXPECT_EQ(export_with("0 0 1 1 re S"),
            "<freetext justification='right'><defaultstyle>stored</defaultstyle></freetext>");
}

// Sends a stamp out and back in, so the returned document holds only what XFDF carried. The
// annotation is written inline here, which makes the form object 2.
FDFDoc SendStamp(const std::string& form_entries, const std::string& content) {
  const FDFDoc doc = MakeFDF("/Annots [<< /Subtype /Stamp /Page 0 /Rect [0 0 40 40] /AP << /N 2 0 R >> >>]",
                             {MakeStream(form_entries, content)});
  return FDFDoc::CreateFromXFDF(U(doc.SaveAsXFDF()));
}

TEST(XFDFExport, AStampKeepsItsLook) {
  // A quarter turn puts the lower left quarter at the lower right.
  PDF::DrawnPage page("0 0 1 rg 0 0 40 40 re f");
  // The matrix maps (x, y) to (-y, x), so the red box covers x -25 to 0 and y 0 to 50 of a turned
  // box 50 wide and 100 high. Fitted to the 40 by 40 rectangle, that is x 20 to 40 and y 0 to 20.
  page.GetDoc().FDFMerge(SendStamp("/BBox [0 0 100 50] /Matrix [0 1 -1 0 0 0]", "1 0 0 rg 0 0 50 25 re f"));
  EXPECT_EQ(page.At(30, 10), PDF::red);
  // Blue is the page itself, so the unpainted parts of the stamp must stay transparent.
  EXPECT_EQ(page.At(10, 10), PDF::blue);
  EXPECT_EQ(page.At(30, 30), PDF::blue);
}

TEST(XFDFExport, LimitsPictures) {
  const auto get_box = [](const char* box) {
    const FDFDoc doc = SendStamp(box, "");
    // The annotation is expected to survive even when its appearance does not, so only AP is
    // checked for null.
    const SDF::Obj* const appearances = doc.GetFDF()->FindObj("Annots")->GetAt(0)->FindObj("AP");
    return Show(appearances ? appearances->FindObj("N")->FindObj("BBox") : nullptr);
  };
  // The box comes back in whole numbers at a ratio of 92 to 72: 72.5 gives 92.64, so 93, and 36.5
  // gives 46.64, so 47.
  EXPECT_EQ(get_box("/BBox [0 0 72 36]"), "[0 0 92 46]");
  EXPECT_EQ(get_box("/BBox [0 0 72.5 36.5]"), "[0 0 93 47]");
  // At that ratio the width would be 184000; it must be cut down instead.
  EXPECT_THAT(get_box("/BBox [0 0 144000 360]"), testing::StartsWith("[0 0 409"));
  // A box with no width, an incomplete one or none at all yields no picture.
  for (const char* const box : {"/BBox [0 0 0 9]", "/BBox [1]", ""}) EXPECT_EQ(get_box(box), "none") << box;
}

}  // namespace
}  // namespace flx::FDF
