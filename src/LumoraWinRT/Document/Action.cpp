/*
 * Puts the core's actions and destinations behind the interfaces that apps see. Calls on an object
 * run in Call on the core value that it holds, and the static factories run in Guard on the
 * argument that they build from. Where the core has a function that takes raw PDF objects, the
 * factories pass on the SDF object of the page, file or destination. At the end stand the
 * conversions for other code: Use leads from an app's object to the core's, while Wrap and
 * MakeAction or MakeDestination lead back and differ in what an empty value becomes.
 */
#include "PDF/Navigation/Action.h"

#include <optional>
#include <string_view>

#include <folivex/PDF/Action.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/Pages/Page.h"
#include "SDF/SDFDoc.h"

namespace folivex::Internal {

namespace {

class ActionImpl final : public Holder<PDF::Action, core::Action> {
public:
  using Holder::Holder;
  void Assign(const Ref<PDF::Action>& other) override { CopyFrom(other); }
  bool IsValid() override { return Call(&Core::IsValid); }
  PDF::ActionType GetType() override { return Call(&Core::GetType); }
  void Execute() override {
    Call([](const Core& action) { action.Execute(); });
  }
  bool GetFormActionFlag(std::int32_t flag) override { return Call(&Core::GetFormActionFlag, flag); }
  void SetFormActionFlag(std::int32_t flag, bool value) override {
    Call(&Core::SetFormActionFlag, flag, value);
  }
  // Uses MakeDestination and not Wrap, so an action without a destination gives the app an object
  // that it can ask IsValid, and not null.
  Ref<PDF::Destination> GetDest() override {
    return Call([](const Core& action) { return MakeDestination(action.GetDest()); });
  }
  Ref<SDF::Obj> GetNext() override { return Call(&Core::GetNext); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
};

struct ActionStatics final : PDF::Action::Statics {
  Ref<PDF::Action> New(const Ref<SDF::Obj>& action) override {
    return Guard(action, [&] { return core::Action(Use(action)); });
  }
  Ref<PDF::Action> CreateGoto(const Ref<PDF::Destination>& dest) override {
    return Guard(dest, [&] { return core::Action::CreateGoto(Use(dest)); });
  }
  Ref<PDF::Action> CreateGoto(const String& key, const Ref<PDF::Destination>& dest) override {
    return Guard(dest, [&] {
      const std::string ascii = ToAscii(key);
      // Going through c_str() ends the name at the first zero character: a key of 'a', 'b', zero,
      // 'c' becomes the two bytes "ab". The view points into ascii, which has to live until
      // CreateNamedGoto returns.
      const std::string_view name = ascii.c_str();
      return CreateNamedGoto({reinterpret_cast<const std::uint8_t*>(name.data()), name.size()}, dest);
    });
  }
  Ref<PDF::Action> CreateGoto(std::span<const std::uint8_t> key, std::int32_t key_size,
                              const Ref<PDF::Destination>& dest) override {
    return Guard(dest, [&] {
      // The sign is tested first, since -1 would turn into a huge number in the cast. With a key
      // of 5 bytes, a key_size of 3 takes the first three, 0 gives an empty key and 6 throws.
      if (key_size < 0 || static_cast<std::size_t>(key_size) > key.size())
        throw Exception(E_INVALIDARG, "The key doesn't have that many bytes");
      return CreateNamedGoto(key.first(static_cast<std::size_t>(key_size)), dest);
    });
  }
  Ref<PDF::Action> CreateGotoRemote(const Ref<PDF::FileSpec>& file, std::int32_t page_num) override {
    // An empty optional says that the app made no choice, which isn't the same as false. It can't
    // turn into a bool implicitly, so this call reaches the private overload.
    return CreateGotoRemote(file, page_num, std::optional<bool>());
  }
  Ref<PDF::Action> CreateGotoRemote(const Ref<PDF::FileSpec>& file, std::int32_t page_num,
                                    bool new_window) override {
    // The optional is needed to reach the private overload: a plain bool would fit this very
    // method best, and it would call itself without end.
    return CreateGotoRemote(file, page_num, std::optional(new_window));
  }
  Ref<PDF::Action> CreateURI(const Ref<SDF::SDFDoc>& doc, const String& uri) override {
    // The converted URI is a temporary that lives until the whole expression is done, so the
    // pointer from c_str() is good for the core's call but must not be kept in a variable.
    return Guard(doc,
                 [&] { return core::Action(core::IMPL_FLX_ActionCreateURI(Use(doc), ToUri(uri).c_str())); });
  }
  Ref<PDF::Action> CreateSubmitForm(const Ref<PDF::FileSpec>& url) override {
    return Guard(url, [&] { return core::Action::CreateSubmitForm(Use(url)); });
  }
  Ref<PDF::Action> CreateLaunch(const Ref<SDF::SDFDoc>& doc, const String& path) override {
    return Guard(doc, [&] { return core::Action::CreateLaunch(Use(doc), Use(path)); });
  }
  Ref<PDF::Action> CreateImportData(const Ref<SDF::SDFDoc>& doc, const String& path) override {
    return Guard(doc, [&] { return core::Action::CreateImportData(Use(doc), Use(path)); });
  }
  Ref<PDF::Action> CreateResetForm(const Ref<SDF::SDFDoc>& doc) override {
    return Guard(doc, [&] { return core::Action::CreateResetForm(Use(doc)); });
  }
  Ref<PDF::Action> CreateJavaScript(const Ref<SDF::SDFDoc>& doc, const String& script) override {
    return Guard(doc, [&] { return core::Action::CreateJavaScript(Use(doc), Use(script)); });
  }

private:
  // Both overloads with a key end here, one with the characters of a string and the other with raw
  // bytes. The core gets the destination's SDF object, not the destination itself. Runs inside the
  // caller's Guard.
  static core::Action CreateNamedGoto(std::span<const std::uint8_t> key, const Ref<PDF::Destination>& dest) {
    return core::Action(core::IMPL_FLX_ActionCreateGoto(key, Use(dest).GetSDFObj()));
  }
  // Common end of the two public overloads. The optional goes to the core as it is, so all three
  // cases stay apart: true, false and not given.
  static Ref<PDF::Action> CreateGotoRemote(const Ref<PDF::FileSpec>& file, std::int32_t page_num,
                                           std::optional<bool> new_window) {
    return Guard(file, [&] {
      return core::Action(core::IMPL_FLX_ActionCreateGotoRemote(Use(file).GetSDFObj(), page_num, new_window));
    });
  }
};
// Nothing here uses this object by name: its constructor does the work when the program's static
// objects are set up.
Registration<ActionStatics> action_registration;

class DestinationImpl final : public Holder<PDF::Destination, core::Destination> {
public:
  using Holder::Holder;
  void Assign(const Ref<PDF::Destination>& other) override { CopyFrom(other); }
  bool IsValid() override { return Call(&Core::IsValid); }
  PDF::DestinationFitType GetFitType() override { return Call(&Core::GetFitType); }
  Ref<PDF::Page> GetPage() override {
    return Call([](const Core& dest) {
      // A destination can name a page that isn't valid. The app then gets what an empty core page
      // converts to, and not a page built on the unusable object.
      const core::Page page(dest.GetPage());
      return page.IsValid() ? page : core::Page();
    });
  }
  void SetPage(const Ref<PDF::Page>& page) override {
    Call([&](Core& dest) { dest.SetPage(Use(page).GetSDFObj()); });
  }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  Ref<SDF::Obj> GetExplicitDestObj() override { return Call(&Core::GetExplicitDestObj); }
};

struct DestinationStatics final : PDF::Destination::Statics {
  Ref<PDF::Destination> New(const Ref<SDF::Obj>& dest) override {
    // Calls MakeDestination itself, so even a core destination without an SDF object comes back as
    // an object and not as null.
    return Guard(dest, [&] { return MakeDestination(core::Destination(Use(dest))); });
  }
  Ref<PDF::Destination> CreateXYZ(const Ref<PDF::Page>& page, double left, double top, double zoom) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateXYZ, left, top, zoom);
  }
  Ref<PDF::Destination> CreateFit(const Ref<PDF::Page>& page) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFit);
  }
  Ref<PDF::Destination> CreateFitH(const Ref<PDF::Page>& page, double top) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitH, top);
  }
  Ref<PDF::Destination> CreateFitV(const Ref<PDF::Page>& page, double left) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitV, left);
  }
  Ref<PDF::Destination> CreateFitR(const Ref<PDF::Page>& page, double left, double bottom, double right,
                                   double top) override {
    // All four numbers are doubles, so the compiler can't notice when two of them change places.
    // The order is left, bottom, right, top.
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitR, left, bottom, right, top);
  }
  Ref<PDF::Destination> CreateFitB(const Ref<PDF::Page>& page) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitB);
  }
  Ref<PDF::Destination> CreateFitBH(const Ref<PDF::Page>& page, double top) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitBH, top);
  }
  Ref<PDF::Destination> CreateFitBV(const Ref<PDF::Page>& page, double left) override {
    return CreateOn(page, core::IMPL_FLX_DestinationCreateFitBV, left);
  }

private:
  // Shared by all the Create methods for the fit types. The core function gets the page's SDF
  // object first and then the numbers in the order given: CreateFitR(page, 10, 20, 110, 220) calls
  // create(page object, 10, 20, 110, 220), and CreateFit passes the page object alone.
  template <class Create, class... Numbers>
  static Ref<PDF::Destination> CreateOn(const Ref<PDF::Page>& page, Create create, Numbers... numbers) {
    return Guard(page, [&] { return core::Destination(create(Use(page).GetSDFObj(), numbers...)); });
  }
};
Registration<DestinationStatics> destination_registration;

}  // namespace

// The reference leads into the app's object, which must not be null and has to outlive the use of
// the result.
const core::Action& Use(const Ref<PDF::Action>& action) { return ActionImpl::Of(*action); }
// For callers that want null when there is no action. MakeAction is for those that want an object
// in any case.
Ref<PDF::Action> Wrap(const core::Action& action) {
  return action.GetSDFObj() ? MakeAction(action) : nullptr;
}
// Doesn't test the SDF object, which is null for an empty action.
Ref<PDF::Action> MakeAction(const core::Action& action) {
  return Make<ActionImpl>(action, action.GetSDFObj());
}
const core::Destination& Use(const Ref<PDF::Destination>& destination) {
  return DestinationImpl::Of(*destination);
}
Ref<PDF::Destination> Wrap(const core::Destination& destination) {
  return destination.GetSDFObj() ? MakeDestination(destination) : nullptr;
}
// Like MakeAction, accepts an empty destination. GetDest relies on this.
Ref<PDF::Destination> MakeDestination(const core::Destination& dest) {
  return Make<DestinationImpl>(dest, dest.GetSDFObj());
}

}  // namespace folivex::Internal
