/*
 * Sets info entries and viewer preferences through PDFDocInfo and PDFDocViewPrefs, then checks
 * them through the getters and in the underlying objects. Several tests take the accessor before
 * its dictionary exists, so it has to work without one and find it once a setter has made it.
 * Comparing the written text as well exposes a setter and getter that agree on a wrong key.
 */
#include "PDF/PDFDocInfo.h"

#include <gtest/gtest.h>

#include "PDF/TestDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;

TEST(PDFDocInfo, CreatesOnlyWhatItSets) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog >>"});
  const Obj* const trailer = doc.GetSDFDoc().GetTrailer();
  // There is no Info yet. The getters must answer with an empty text and year 0 without adding
  // one; the first setter creates it as an indirect object.
  PDFDocInfo info = doc.GetDocInfo();
  EXPECT_TRUE(info.GetTitle().IsEmpty());
  EXPECT_EQ(info.GetCreationDate().m_year, 0);
  EXPECT_EQ(trailer->FindObj(SDF::e_Info), nullptr);

  info.SetTitle(UString(u"Ein Titel \u0416"));
  EXPECT_EQ(info.GetTitle(), UString(u"Ein Titel \u0416"));
  info.SetModDate(Date(2024, 2, 29));
  EXPECT_EQ(info.GetModDate().m_day, 29);
  EXPECT_TRUE(trailer->FindObj(SDF::e_Info)->IsIndirect());
  EXPECT_EQ(trailer->FindObj(SDF::e_Info)->Size(), 2u);
}

TEST(PDFDocInfo, ReplacesEntriesOfTheWrongKind) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog >>"});
  // Title is a name here, which the getter reads as empty and the setter has to replace with a
  // string.
  doc.GetSDFDoc().GetTrailer()->PutDict(SDF::e_Info)->PutName(SDF::e_Title, "Name");
  PDFDocInfo info = doc.GetDocInfo();
  info.FindOrCreateEntry("Author");
  EXPECT_TRUE(info.GetTitle().IsEmpty());
  info.SetTitle(UString(u"Text"));
  EXPECT_EQ(info.GetTitle(), UString(u"Text"));
}

// Some producers write the date once for both entries.
TEST(PDFDocInfo, ChangesNoSharedEntry) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog >>"});
  // Both entries refer to this one string object. Writing the new date into it would move
  // CreationDate to 2024 as well, so SetModDate has to give ModDate a value of its own.
  Obj* const date = doc.GetSDFDoc().CreateIndirectTextString(UString(u"D:20010203040506Z"));
  Obj* const entries = doc.GetSDFDoc().GetTrailer()->PutDict(SDF::e_Info);
  for (const auto key : {SDF::e_CreationDate, SDF::e_ModDate}) entries->Put(key, date);
  PDFDocInfo info = doc.GetDocInfo();
  info.SetModDate(Date(2024, 2, 29));
  EXPECT_EQ(info.GetModDate().m_year, 2024);
  EXPECT_EQ(info.GetCreationDate().m_year, 2001);
}

TEST(PDFDocInfo, HasAnEntryForEachText) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog >>"});
  PDFDocInfo info = doc.GetDocInfo();
  info.SetTitle(UString(u"t"));
  info.SetAuthor(UString(u"a"));
  info.SetSubject(UString(u"s"));
  info.SetKeywords(UString(u"k"));
  info.SetCreator(UString(u"c"));
  info.SetProducer(UString(u"p"));
  info.SetPDFXConformance(UString(u"x"));
  info.SetCreationDate(Date(2024, 1, 1));
  EXPECT_EQ(SDF::WriteText(*doc.GetSDFDoc().GetTrailer()->FindObj(SDF::e_Info)->GetDirect()),
            "<</Author(a)/CreationDate(D:20240101000000Z)/Creator(c)/GTS_PDFXConformance(x)/Keywords(k)"
            "/Producer(p)/Subject(s)/Title(t)>>");
  // Each entry holds a different letter, so a getter that reads the wrong key changes the word
  // taskcpx.
  const UString texts[] = {info.GetTitle(),          info.GetAuthor(),  info.GetSubject(),
                           info.GetKeywords(),       info.GetCreator(), info.GetProducer(),
                           info.GetPDFXConformance()};
  std::u16string all;
  for (const UString& text : texts) all += text.Units();
  EXPECT_EQ(all, u"taskcpx");
}

TEST(PDFDocViewPrefs, ReadsWhatItWrites) {
  const PDFDoc doc = MakeDoc({"<< /Type /Catalog >>"});
  PDFDocViewPrefs prefs = doc.GetViewPrefs();
  EXPECT_FALSE(prefs.GetPref(PDFDocViewPrefs::e_FitWindow));
  EXPECT_FALSE(prefs.GetDirection());
  EXPECT_EQ(prefs.GetViewArea(), Page::e_crop);
  // The reads above return defaults and must add nothing, so Type is still the sole entry.
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->Size(), 1u);

  prefs.SetPageMode(PDFDocViewPrefs::e_UseBookmarks);
  prefs.SetLayoutMode(PDFDocViewPrefs::e_TwoPageRight);
  prefs.SetPref(PDFDocViewPrefs::e_FitWindow, true);
  // False is stored as an entry and not by leaving the key out, as the text below shows.
  prefs.SetPref(PDFDocViewPrefs::e_HideToolbar, false);
  prefs.SetDirection(true);
  // Four different boxes, so that a mix-up among the four keys shows.
  prefs.SetViewArea(Page::e_media);
  prefs.SetViewClip(Page::e_bleed);
  prefs.SetPrintArea(Page::e_trim);
  prefs.SetPrintClip(Page::e_art);
  EXPECT_EQ(SDF::WriteText(*doc.GetSDFDoc().GetRoot()->GetDirect()),
            "<</PageLayout/TwoPageRight/PageMode/UseOutlines/Type/Catalog/ViewerPreferences<</Direction/R2L"
            "/FitWindow true/HideToolbar false/PrintArea/TrimBox/PrintClip/ArtBox/ViewArea/MediaBox"
            "/ViewClip/BleedBox>>>>");
  EXPECT_EQ(prefs.GetPageMode(), PDFDocViewPrefs::e_UseBookmarks);
  EXPECT_EQ(prefs.GetLayoutMode(), PDFDocViewPrefs::e_TwoPageRight);
  EXPECT_TRUE(prefs.GetPref(PDFDocViewPrefs::e_FitWindow));
  EXPECT_FALSE(prefs.GetPref(PDFDocViewPrefs::e_HideToolbar));
  EXPECT_TRUE(prefs.GetDirection());
  EXPECT_EQ(prefs.GetViewArea(), Page::e_media);
  EXPECT_EQ(prefs.GetViewClip(), Page::e_bleed);
  EXPECT_EQ(prefs.GetPrintArea(), Page::e_trim);
  EXPECT_EQ(prefs.GetPrintClip(), Page::e_art);

  // The default is expressed by removing PageLayout, not by writing a name.
  prefs.SetLayoutMode(PDFDocViewPrefs::e_Default);
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_PageLayout), nullptr);
  prefs.SetLayoutMode(static_cast<PDFDocViewPrefs::PageLayout>(9));
  EXPECT_EQ(prefs.GetLayoutMode(), PDFDocViewPrefs::e_SinglePage);
}

TEST(PDFDocViewPrefs, IgnoresUnknownNames) {
  // Unknown names, and a number where a name belongs, read as the defaults: UseNone, Default and
  // the crop box. The unusable HideMenubar must not keep SetPref from storing true in its place.
  const PDFDoc doc =
      MakeDoc({"<< /PageMode /Foo /PageLayout 3 /ViewerPreferences << /ViewArea /Foo "
               "/HideMenubar /Foo >> >>"});
  PDFDocViewPrefs prefs = doc.GetViewPrefs();
  EXPECT_EQ(prefs.GetPageMode(), PDFDocViewPrefs::e_UseNone);
  EXPECT_EQ(prefs.GetLayoutMode(), PDFDocViewPrefs::e_Default);
  EXPECT_EQ(prefs.GetViewArea(), Page::e_crop);
  prefs.SetPref(PDFDocViewPrefs::e_HideMenubar, true);
  EXPECT_TRUE(prefs.GetPref(PDFDocViewPrefs::e_HideMenubar));
}

}  // namespace
}  // namespace flx::PDF
