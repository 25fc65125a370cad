/*
 * Gives apps a document's information entries and its viewer preferences. Both classes hold only a
 * pointer to the core document and ask it for the info or preferences object again at each call,
 * so they keep no copy that could grow old. Small templates carry the calls: they take a pointer
 * to the core's method, convert the arguments with Use and run inside Call. The information texts
 * need an unlocked document, which the preferences don't ask for.
 */
#include "PDF/PDFDocInfo.h"

#include <folivex/PDF/Date.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/PDFDocInfo.h>
#include <folivex/PDF/PDFDocViewPrefs.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal {

namespace {

class PDFDocInfoImpl final : public Holder<PDF::PDFDocInfo, core::PDFDoc*> {
  using Info = core::PDFDocInfo;

  // Without the document's password, the texts are ciphertext.
  static Info GetInfo(const core::PDFDoc& doc) {
    // Ask, Set and FindEntry all come through GetInfo, so on a locked document this stops setters
    // and raw entries as well as getters.
    doc.GetSDFDoc().GetImpl().RequireUnlocked();
    return doc.GetDocInfo();
  }
  template <class Result>
  auto Ask(Result (Info::*getter)() const) {
    return Call([=](const core::PDFDoc& doc) { return (GetInfo(doc).*getter)(); });
  }
  // Use picks the conversion by the type of the value, which lets one template serve both the
  // texts and the dates.
  template <class Setter, class Value>
  void Set(Setter setter, const Value& value) {
    Call([&](const core::PDFDoc& doc) { (GetInfo(doc).*setter)(Use(value)); });
  }
  Ref<SDF::Obj> FindEntry(const char* key) {
    return Call([=](const core::PDFDoc& doc) { return GetInfo(doc).FindEntry(key); });
  }

public:
  using Holder::Holder;
  String GetTitle() override { return Ask(&Info::GetTitle); }
  Ref<SDF::Obj> GetTitleObj() override { return FindEntry("Title"); }
  void SetTitle(const String& title) override { Set(&Info::SetTitle, title); }
  String GetAuthor() override { return Ask(&Info::GetAuthor); }
  Ref<SDF::Obj> GetAuthorObj() override { return FindEntry("Author"); }
  void SetAuthor(const String& author) override { Set(&Info::SetAuthor, author); }
  String GetSubject() override { return Ask(&Info::GetSubject); }
  Ref<SDF::Obj> GetSubjectObj() override { return FindEntry("Subject"); }
  void SetSubject(const String& subject) override { Set(&Info::SetSubject, subject); }
  String GetKeywords() override { return Ask(&Info::GetKeywords); }
  Ref<SDF::Obj> GetKeywordsObj() override { return FindEntry("Keywords"); }
  void SetKeywords(const String& keywords) override { Set(&Info::SetKeywords, keywords); }
  String GetCreator() override { return Ask(&Info::GetCreator); }
  Ref<SDF::Obj> GetCreatorObj() override { return FindEntry("Creator"); }
  void SetCreator(const String& creator) override { Set(&Info::SetCreator, creator); }
  String GetProducer() override { return Ask(&Info::GetProducer); }
  Ref<SDF::Obj> GetProducerObj() override { return FindEntry("Producer"); }
  void SetProducer(const String& producer) override { Set(&Info::SetProducer, producer); }

  Ref<PDF::Date> GetCreationDate() override { return Ask(&Info::GetCreationDate); }
  void SetCreationDate(const Ref<PDF::Date>& date) override { Set(&Info::SetCreationDate, date); }
  Ref<PDF::Date> GetModDate() override { return Ask(&Info::GetModDate); }
  void SetModDate(const Ref<PDF::Date>& date) override { Set(&Info::SetModDate, date); }

  Ref<SDF::Obj> GetSDFObj() override {
    // This is the file's trailer and not the information dictionary, which a PDF trailer refers to
    // in its Info entry. It doesn't go through GetInfo, so it also works while the document is
    // locked.
    return Call([](const core::PDFDoc& doc) { return doc.GetSDFDoc().GetTrailer(); });
  }
};
// Registered by name alone, without a class of statics: the objects come from MakeDocInfo.
Registration doc_info_registration("folivex.PDF.PDFDocInfo");

class PDFDocViewPrefsImpl final : public Holder<PDF::PDFDocViewPrefs, core::PDFDoc*> {
  using Prefs = core::PDFDocViewPrefs;

  // Serves getters and setters alike: without arguments the pack is empty, otherwise each argument
  // goes through Use. The result is whatever the core's method returns, which may be void.
  template <class Member, class... Args>
  auto Ask(Member member, const Args&... args) {
    return Call([&](const core::PDFDoc& doc) { return (doc.GetViewPrefs().*member)(Use(args)...); });
  }
  static void CheckPref(PDF::ViewerPref pref) {
    // An enum from an app can hold a number that none of its names has, so anything outside the
    // first and last preference is refused before the core sees it. Both ends are allowed.
    if (pref < PDF::ViewerPref::e_HideToolbar || pref > PDF::ViewerPref::e_DisplayDocTitle)
      throw Exception(E_INVALIDARG, "There is no such preference");
  }

public:
  using Holder::Holder;
  void SetInitialPage(const Ref<PDF::Destination>& dest) override { Ask(&Prefs::SetInitialPage, dest); }
  PDF::PageMode GetPageMode() override { return Ask(&Prefs::GetPageMode); }
  void SetPageMode(PDF::PageMode mode) override { Ask(&Prefs::SetPageMode, mode); }
  PDF::PageLayout GetLayoutMode() override { return Ask(&Prefs::GetLayoutMode); }
  void SetLayoutMode(PDF::PageLayout layout) override { Ask(&Prefs::SetLayoutMode, layout); }
  bool GetPref(PDF::ViewerPref pref) override {
    CheckPref(pref);
    return Ask(&Prefs::GetPref, pref);
  }
  void SetPref(PDF::ViewerPref pref, bool value) override {
    CheckPref(pref);
    Ask(&Prefs::SetPref, pref, value);
  }
  // The core's directions are the other way round.
  bool GetDirection() override { return !Ask(&Prefs::GetDirection); }
  // SetDirection(true) gives the core false, and GetDirection turns that false back into true. The
  // two negations belong together: dropping one would make the app read the opposite of what it
  // set.
  void SetDirection(bool left_to_right) override { Ask(&Prefs::SetDirection, !left_to_right); }
  PDF::PageBox GetViewArea() override { return Ask(&Prefs::GetViewArea); }
  void SetViewArea(PDF::PageBox box) override { Ask(&Prefs::SetViewArea, box); }
  PDF::PageBox GetViewClip() override { return Ask(&Prefs::GetViewClip); }
  void SetViewClip(PDF::PageBox box) override { Ask(&Prefs::SetViewClip, box); }
  PDF::PageBox GetPrintArea() override { return Ask(&Prefs::GetPrintArea); }
  void SetPrintArea(PDF::PageBox box) override { Ask(&Prefs::SetPrintArea, box); }
  PDF::PageBox GetPrintClip() override { return Ask(&Prefs::GetPrintClip); }
  void SetPrintClip(PDF::PageBox box) override { Ask(&Prefs::SetPrintClip, box); }
  Ref<SDF::Obj> GetSDFObj() override {
    // Null when the catalog has no such dictionary. In PDF, the page mode and layout are entries
    // of the catalog itself, so they aren't found in this object.
    return Call(
        [](const core::PDFDoc& doc) { return doc.GetSDFDoc().GetRoot()->FindObj("ViewerPreferences"); });
  }
};
Registration view_prefs_registration("folivex.PDF.PDFDocViewPrefs");

}  // namespace

// Only the address is kept, so the document has to outlive its use through the object made here.
Ref<PDF::PDFDocInfo> MakeDocInfo(core::PDFDoc& doc) { return Make<PDFDocInfoImpl>(&doc); }
Ref<PDF::PDFDocViewPrefs> MakeViewPrefs(core::PDFDoc& doc) { return Make<PDFDocViewPrefsImpl>(&doc); }

}  // namespace folivex::Internal
