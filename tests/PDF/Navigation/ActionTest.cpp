/*
 * Checks how actions are classified, how they are written and what executing them changes, on
 * small documents built from text. Reading and writing are tested on the dictionaries themselves.
 * The tests of Execute compare state afterwards: the hidden flags of annotations, or the layer
 * states in a context.
 */
#include "PDF/Navigation/Action.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/OCG/Context.h"
#include "PDF/SmallDoc.h"
#include "PDF/TestDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

// GetDirect makes the object itself appear in the text; an indirect object would be written as a
// mere reference.
std::string Text(const Obj* obj) { return SDF::WriteText(*obj->GetDirect()); }

TEST(Action, HasATypeAndMaybeADestination) {
  // A destination is reported just for GoTo actions whose /D can be resolved, so the same array
  // under /URI gives none.
  const struct {
    const char* obj;
    Action::Type type;
    bool has_dest;
  } cases[] = {
      {"<< /S /GoTo /D [7 /Fit] >>", Action::e_GoTo, true},
      {"<< /S /GoTo /D (missing) >>", Action::e_GoTo, false},
      {"<< /S /URI /D [7 /Fit] >>", Action::e_URI, false},
      {"<< /S /RichMediaExecute >>", Action::e_RichMediaExecute, false},
      {"<< /S /Foo >>", Action::e_Unknown, false},
      {"<< >>", Action::e_Unknown, false},
      // A destination in place of an action.
      {"[7 /Fit]", Action::e_GoTo, true},
  };
  for (const auto& c : cases) {
    SmallDoc doc(c.obj);
    const Action action(doc.GetObj());
    EXPECT_EQ(action.GetType(), c.type) << c.obj;
    EXPECT_EQ(action.GetDest().IsValid(), c.has_dest) << c.obj;
  }
  EXPECT_FALSE(Action().IsValid());
  // An action without an object throws, whereas an empty dictionary has the type e_Unknown.
  EXPECT_THROW(Action().GetType(), Common::Exception);
}

TEST(Action, WritesWhatReadersFollow) {
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  SDF::SDFDoc& sdf_doc = doc.GetSDFDoc();
  Obj* const dest = IMPL_FLX_DestinationCreateFit(doc.GetPage(1).GetSDFObj());
  // Written without GetDirect, so this is the reference that /D is expected to hold.
  const std::string ref = SDF::WriteText(*dest);
  EXPECT_EQ(Text(Action::CreateGoto(Destination(dest)).GetSDFObj()), "<</D " + ref + "/S/GoTo>>");

  // The zero byte in the key must survive: a size of 3 shows that the name isn't cut off at it.
  const std::uint8_t key[] = {'k', 0, '1'};
  const Action named(IMPL_FLX_ActionCreateGoto(key, dest));
  EXPECT_EQ(named.GetSDFObj()->FindObj(SDF::e_D)->Size(), 3u);
  EXPECT_EQ(named.GetDest().GetPage(), doc.GetPage(1).GetSDFObj());

  Obj* const file = FileSpec::CreateURL(sdf_doc, "x.pdf").GetSDFObj();
  // A remote destination names its page by number, counted from 0, as it can't refer to an object
  // in another file.
  EXPECT_EQ(Text(IMPL_FLX_ActionCreateGotoRemote(file, 0)),
            "<</D[0 /Fit]/F " + SDF::WriteText(*file) + "/S/GoToR>>");
  EXPECT_EQ(Text(IMPL_FLX_ActionCreateURI(sdf_doc, "http://a/")), "<</S/URI/URI(http://a/)>>");
}

// Object 7 starts out hidden through /F 2, so it is in each list except where /H false shows the
// widgets of k. A value of /H that isn't a boolean, such as 5, hides like a missing one.
TEST(Action, HidesAnnotations) {
  // Object 3 is an annotation. The fields are m, merged with its widget, and k with the widgets 6 and 7.
  const struct {
    const char* action;
    // An unknown name ends the work on an array: in the case with (unknown), 4 was hidden before
    // it, but 3 behind it stays visible.
    std::vector<std::uint32_t> hidden;
  } cases[] = {
      {"<< /S /Hide /T 3 0 R >>", {3, 7}},
      {"<< /S /Hide /T (m) /H 5 >>", {4, 7}},
      {"<< /S /Hide /T (k) >>", {6, 7}},
      {"<< /S /Hide /T (k) /H false >>", {}},
      {"<< /S /Hide /T [7 (m) 3 0 R] /H true >>", {3, 4, 7}},
      {"<< /S /Hide /T [(m) (unknown) 3 0 R] >>", {4, 7}},
      {"<< /S /Hide >>", {7}},
      {"<< /S /Named /N /NextPage /T 3 0 R >>", {7}},
      {"[0 /Fit]", {7}},
  };
  for (const auto& c : cases) {
    // Each case needs a fresh document, because Execute changes the flags in it.
    const PDFDoc doc = MakeDoc({
        "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R] >> >>",
        "<< /Type /Pages /Count 0 /Kids [] >>",
        "<< /Subtype /Text >>",
        "<< /Subtype /Widget /FT /Tx /T (m) >>",
        "<< /FT /Btn /T (k) /Kids [6 0 R 7 0 R] >>",
        "<< /Subtype /Widget /Parent 5 0 R >>",
        "<< /Subtype /Widget /Parent 5 0 R /F 2 >>",
        c.action,
    });
    Action(doc.GetSDFDoc().GetObj(8)).Execute();
    std::vector<std::uint32_t> hidden;
    for (std::uint32_t i = 3; i <= 7; ++i) {
      if (Annot(doc.GetSDFDoc().GetObj(i)).GetFlag(Annot::e_hidden)) hidden.push_back(i);
    }
    EXPECT_EQ(hidden, c.hidden) << c.action;
  }
}

TEST(Action, ChangesLayersWhereTheyAreRead) {
  const PDFDoc doc = MakeDoc({
      "<< /Type /Catalog /Pages << >> /OCProperties << /OCGs [2 0 R] /D << >> >> >>",
      "<< /Type /OCG >>",
      "<< /S /SetOCGState /State [/OFF 2 0 R] >>",
  });
  // The context takes its states from the configuration before either call. Execute without a
  // context leaves it alone; given the context, it turns the layer off there and the document
  // remains unmodified.
  OCG::Context context{OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc()))};
  const Action action(doc.GetSDFDoc().GetObj(3));
  action.Execute();
  EXPECT_TRUE(context.GetState(doc.GetSDFDoc().GetObj(2)));
  action.Execute(&context);
  EXPECT_FALSE(context.GetState(doc.GetSDFDoc().GetObj(2)));
  EXPECT_FALSE(doc.IsModified());
}

}  // namespace
}  // namespace flx::PDF
