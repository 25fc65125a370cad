/*
 * Lets apps read and change a document's outline through objects that each hold one core bookmark.
 * Methods that lead to another item return a new object around it, made by MakeBookmark, so a step
 * that finds nothing gives an object and not null. Title, action, flags and color are read from
 * the core at each call, and nothing is cached here. Use, Wrap and MakeBookmark at the end convert
 * between the two kinds for this code and for others.
 */
#include "PDF/Navigation/Bookmark.h"

#include <folivex/Common/Boxes.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Navigation/Action.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

class BookmarkImpl final : public Holder<PDF::Bookmark, core::Bookmark> {
public:
  using Holder::Holder;
  void Assign(const Ref<PDF::Bookmark>& other) override { CopyFrom(other); }
  bool IsValid() override { return Call(&Core::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }

  bool HasChildren() override { return Call(&Core::HasChildren); }
  Ref<PDF::Bookmark> GetNext() override { return GetItem(&Core::GetNext); }
  Ref<PDF::Bookmark> GetPrev() override { return GetItem(&Core::GetPrev); }
  Ref<PDF::Bookmark> GetFirstChild() override { return GetItem(&Core::GetFirstChild); }
  Ref<PDF::Bookmark> GetLastChild() override { return GetItem(&Core::GetLastChild); }
  Ref<PDF::Bookmark> GetParent() override { return GetItem(&Core::GetParent); }
  Ref<PDF::Bookmark> Find(const String& title) override {
    // As with the steps to a neighbor, a title that isn't found gives an object whose IsValid the
    // app has to ask.
    return Call([&](const Core& item) { return MakeBookmark(item.Find(Use(title))); });
  }
  std::int32_t GetIndent() override { return Call(&Core::GetIndent); }

  Ref<PDF::Bookmark> AddChild(const String& title) override {
    return Call([&](Core& item) { return item.AddChild(Use(title)); });
  }
  void AddChild(const Ref<PDF::Bookmark>& new_item) override {
    Call([&](Core& item) { item.AddChild(Use(new_item)); });
  }
  Ref<PDF::Bookmark> AddNext(const String& title) override {
    return Call([&](Core& item) { return item.AddNext(Use(title)); });
  }
  void AddNext(const Ref<PDF::Bookmark>& new_item) override {
    Call([&](Core& item) { item.AddNext(Use(new_item)); });
  }
  Ref<PDF::Bookmark> AddPrev(const String& title) override {
    return Call([&](Core& item) { return item.AddPrev(Use(title)); });
  }
  void AddPrev(const Ref<PDF::Bookmark>& new_item) override {
    Call([&](Core& item) { item.AddPrev(Use(new_item)); });
  }
  void Delete() override { Unlink(); }
  void Unlink() override { Call(&Core::Unlink); }

  bool IsOpen() override {
    return Call([](const Core& item) {
      // The validity test comes first because an empty item has no SDF object to search. A Count
      // that is there but isn't a number makes the item closed without asking the core; with no
      // Count, the core decides.
      const flx::SDF::Obj* const count = item.IsValid() ? item.GetSDFObj()->FindObj("Count") : nullptr;
      return (!count || count->IsNumber()) && item.IsOpen();
    });
  }
  void SetOpen(bool open) override { Call(&Core::SetOpen, open); }
  std::int32_t GetOpenCount() override { return Call(&Core::GetOpenCount); }

  String GetTitle() override { return Call(&Core::GetTitle); }
  Ref<SDF::Obj> GetTitleObj() override {
    // This is the raw entry, not the decoded text that GetTitle gives. It is null when the item
    // has no Title.
    return Call([](const Core& item) { return flx::SDF::Require(item.GetSDFObj()).FindObj("Title"); });
  }
  void SetTitle(const String& title) override { Call(&Core::SetTitle, title); }
  Ref<PDF::Action> GetAction() override {
    // An item without an action gives an Action object around nothing, not null, since MakeAction
    // doesn't test for that.
    return Call([](const Core& item) { return MakeAction(core::Action(item.GetAction())); });
  }
  void SetAction(const Ref<PDF::Action>& action) override {
    // The bookmark gets the action's own SDF object, so the action passed in must not be null.
    Call([&](Core& item) { item.SetAction(Use(action).GetSDFObj()); });
  }
  void RemoveAction() override { Call(&Core::RemoveAction); }
  std::int32_t GetFlags() override { return Call(&Core::GetFlags); }
  void SetFlags(std::int32_t flags) override { Call(&Core::SetFlags, flags); }
  void GetColor(const Ref<Common::DoubleRef>& red, const Ref<Common::DoubleRef>& green,
                const Ref<Common::DoubleRef>& blue) override {
    Call([&](const Core& item) {
      // The core writes to plain doubles, while the app's boxes take a value only through
      // SetValue. All three parts are read before the first box is set, so a failing GetColor
      // leaves the boxes as they were.
      double parts[3];
      item.GetColor(parts[0], parts[1], parts[2]);
      red->SetValue(parts[0]);
      green->SetValue(parts[1]);
      blue->SetValue(parts[2]);
    });
  }
  void SetColor(double red, double green, double blue) override { Call(&Core::SetColor, red, green, blue); }

private:
  // Takes a pointer to one of the core's const getters, so that next, previous, child and parent
  // treat a missing item alike.
  Ref<PDF::Bookmark> GetItem(Core (Core::*getter)() const) {
    return Call([&](const Core& item) { return MakeBookmark((item.*getter)()); });
  }
};

struct BookmarkStatics final : PDF::Bookmark::Statics {
  Ref<PDF::Bookmark> New(const Ref<SDF::Obj>& bookmark_dict) override {
    return Guard(bookmark_dict, [&] { return core::Bookmark(Use(bookmark_dict)); });
  }
  Ref<PDF::Bookmark> Create(const Ref<PDF::PDFDoc>& doc, const String& title) override {
    // The core creates bookmarks for the SDF document, so the PDF document is asked for the one
    // inside it.
    return Guard(doc, [&] { return core::Bookmark::Create(Use(doc).GetSDFDoc(), Use(title)); });
  }
};
Registration<BookmarkStatics> bookmark_registration;

}  // namespace

const core::Bookmark& Use(const Ref<PDF::Bookmark>& bookmark) { return BookmarkImpl::Of(*bookmark); }
// Null stands for no bookmark here, unlike in MakeBookmark, which the methods above use.
Ref<PDF::Bookmark> Wrap(const core::Bookmark& bookmark) {
  return bookmark.GetSDFObj() ? MakeBookmark(bookmark) : nullptr;
}
Ref<PDF::Bookmark> MakeBookmark(const core::Bookmark& item) {
  return Make<BookmarkImpl>(item, item.GetSDFObj());
}

}  // namespace folivex::Internal
