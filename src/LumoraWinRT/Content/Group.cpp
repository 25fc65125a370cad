/*
 * Lets an app read and change a PDF's optional content: configurations, groups, membership
 * dictionaries and the contexts that tell which groups are on. The first three kinds of holder
 * keep a core handle on a dictionary, and their setters that take an object share one check that
 * it comes from the same document. A context holder keeps a ContextSource instead, which owns a
 * context or looks one up in each call. Use leads from the app's objects to the core's, and Wrap
 * leads back.
 */
#include "PDF/OCG/Group.h"

#include <optional>

#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Content/ViewContext.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/OCG/Context.h"
#include "PDF/OCG/OCMD.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

namespace {

// The base of the classes for dictionaries.
template <class Interface, class CoreType>
class OCGHolder : public Holder<Interface, CoreType> {
public:
  using Holder<Interface, CoreType>::Holder;
  Ref<SDF::Obj> GetSDFObj() override { return this->Call(&CoreType::GetSDFObj); }

protected:
  // Null erases the entry, where the core allows it.
  void Store(void (CoreType::*set)(flx::SDF::Obj*), const Ref<SDF::Obj>& value) {
    this->Call([&](CoreType& handle) {
      flx::SDF::Obj* const obj = value ? Use(value) : nullptr;
      // This has to run before the setter, so that a value from another document leaves the
      // dictionary as it was. The handle's own dictionary is dereferenced without a test, which
      // holds because Wrap makes no holder for a handle that has none.
      if (obj) CheckSameDocument(*handle.GetSDFObj(), obj);
      (handle.*set)(obj);
    });
  }
};

// The base state and the lists of groups that are on or off are initial states in the core's
// terms. They describe where a context starts; what is on in a context is changed through
// GroupImpl::SetCurrentState or the context itself.
class ConfigImpl final : public OCGHolder<PDF::OCG::Config, core::OCG::Config> {
public:
  using OCGHolder::OCGHolder;
  Ref<SDF::Obj> GetOrder() override { return Call(&Core::GetOrder); }
  void SetOrder(const Ref<SDF::Obj>& order) override { Store(&Core::SetOrder, order); }
  String GetName() override { return Call(&Core::GetName); }
  void SetName(const String& name) override { Call(&Core::SetName, name); }
  String GetCreator() override { return Call(&Core::GetCreator); }
  void SetCreator(const String& creator) override { Call(&Core::SetCreator, creator); }
  String GetBaseState() override {
    return Call([](const Core& config) {
      return flx::UString(config.GetInitBaseState(), -1, flx::UString::e_bytes);
    });
  }
  Ref<SDF::Obj> GetOnGroups() override { return Call(&Core::GetInitOnStates); }
  Ref<SDF::Obj> GetOffGroups() override { return Call(&Core::GetInitOffStates); }
  void SetBaseState(const String& state) override {
    // The string from ToAscii is a temporary that lives until the end of this statement, so the
    // pointer is good for the core's call and no longer.
    Call([&](Core& config) { config.SetInitBaseState(ToAscii(state).c_str()); });
  }
  void SetOnGroups(const Ref<SDF::Obj>& groups) override { Store(&Core::SetInitOnStates, groups); }
  void SetOffGroups(const Ref<SDF::Obj>& groups) override { Store(&Core::SetInitOffStates, groups); }
  Ref<SDF::Obj> GetIntent() override { return Call(&Core::GetIntent); }
  void SetIntent(const Ref<SDF::Obj>& intent) override { Store(&Core::SetIntent, intent); }
  Ref<SDF::Obj> GetLockedGroups() override { return Call(&Core::GetLockedOCGs); }
  void SetLockedGroups(const Ref<SDF::Obj>& locked) override { Store(&Core::SetLockedOCGs, locked); }
};
struct ConfigStatics final : PDF::OCG::Config::Statics {
  Ref<PDF::OCG::Config> New(const Ref<SDF::Obj>& config_dict) override {
    return Guard(config_dict, [&] { return core::OCG::Config(Use(config_dict)); });
  }
  Ref<PDF::OCG::Config> Create(const Ref<PDF::PDFDoc>& doc, bool default_config) override {
    return Guard(doc, [&] { return core::OCG::Config::Create(Use(doc).GetSDFDoc(), default_config); });
  }
};
// Nothing names this variable again. It does its work by being constructed, which happens during
// static initialization and in no set order with that of other source files.
Registration<ConfigStatics> config_registration;

class GroupImpl final : public OCGHolder<PDF::OCG::Group, core::OCG::Group> {
public:
  using OCGHolder::OCGHolder;
  bool IsValid() override { return Call(&Core::IsValid); }
  String GetName() override { return Call(&Core::GetName); }
  void SetName(const String& name) override { Call(&Core::SetName, name); }
  bool GetCurrentState(const Ref<PDF::OCG::Context>& context) override {
    return Call(&Core::GetCurrentState, context);
  }
  void SetCurrentState(const Ref<PDF::OCG::Context>& context, bool on) override {
    Call(&Core::SetCurrentState, context, on);
  }
  // Initial and locked states are kept by a configuration and current states by a context, so the
  // same group may be on in one of them and off in another.
  bool GetInitialState(const Ref<PDF::OCG::Config>& config) override {
    return Call(&Core::GetInitialState, config);
  }
  void SetInitialState(const Ref<PDF::OCG::Config>& config, bool on) override {
    Call(&Core::SetInitialState, config, on);
  }
  Ref<SDF::Obj> GetIntent() override { return Call(&Core::GetIntent); }
  void SetIntent(const Ref<SDF::Obj>& intent) override { Store(&Core::SetIntent, intent); }
  bool IsLocked(const Ref<PDF::OCG::Config>& config) override { return Call(&Core::IsLocked, config); }
  void SetLocked(const Ref<PDF::OCG::Config>& config, bool locked) override {
    Call(&Core::SetLocked, config, locked);
  }
  bool HasUsage() override {
    return Call([](const Core& group) { return group.GetUsage() != nullptr; });
  }
  Ref<SDF::Obj> GetUsage(const String& key) override {
    return Call([&](const Core& group) {
      // A group needs no usage dictionary. Without one there is nothing to search, and the result
      // is null whatever the key.
      flx::SDF::Obj* const usage = group.GetUsage();
      return usage ? usage->FindObj(ToAscii(key)) : nullptr;
    });
  }
};
struct GroupStatics final : PDF::OCG::Group::Statics {
  Ref<PDF::OCG::Group> New(const Ref<SDF::Obj>& group_dict) override {
    return Guard(group_dict, [&] { return core::OCG::Group(Use(group_dict)); });
  }
  Ref<PDF::OCG::Group> Create(const Ref<PDF::PDFDoc>& doc, const String& name) override {
    return Guard(doc, [&] { return core::OCG::Group::Create(Use(doc).GetSDFDoc(), Use(name)); });
  }
};
Registration<GroupStatics> group_registration;

class OCMDImpl final : public OCGHolder<PDF::OCG::OCMD, core::OCG::OCMD> {
public:
  using OCGHolder::OCGHolder;
  bool IsValid() override { return Call(&Core::IsValid); }
  Ref<SDF::Obj> GetOCGs() override { return Call(&Core::GetOCGs); }
  PDF::OCG::VisibilityPolicy GetVisibilityPolicy() override { return Call(&Core::GetVisibilityPolicy); }
  void SetVisibilityPolicy(PDF::OCG::VisibilityPolicy policy) override {
    Call(&Core::SetVisibilityPolicy, policy);
  }
  Ref<SDF::Obj> GetVisibilityExpression() override { return Call(&Core::GetVisibilityExpression); }
  bool IsCurrentlyVisible(const Ref<PDF::OCG::Context>& context) override {
    return Call(&Core::IsCurrentlyVisible, context);
  }
};
struct OCMDStatics final : PDF::OCG::OCMD::Statics {
  Ref<PDF::OCG::OCMD> New(const Ref<SDF::Obj>& membership_dict) override {
    return Guard(membership_dict, [&] { return core::OCG::OCMD(Use(membership_dict)); });
  }
  Ref<PDF::OCG::OCMD> Create(const Ref<PDF::PDFDoc>& doc, const Ref<SDF::Obj>& groups,
                             PDF::OCG::VisibilityPolicy policy) override {
    return Guard(doc, [&] {
      flx::SDF::SDFDoc& target = Use(doc).GetSDFDoc();
      // The membership dictionary doesn't exist yet, so the document's root stands in for it in
      // the comparison. It comes before Create, so that groups of another document fail before
      // anything is added to this one.
      CheckSameDocument(*target.GetRoot(), Use(groups));
      return core::OCG::OCMD::Create(target, Use(groups), Use(policy));
    });
  }
};
Registration<OCMDStatics> ocmd_registration;

// Has either its own context or a function that finds one. Both ways of making it fill exactly one
// of the two members, and Get relies on that: with neither, it would call an empty function.
struct ContextSource {
  core::OCG::Context& Get() {
    // An own context wins. Otherwise the function is asked anew each time, since the context that
    // it found for the last call may be gone by now; null from it means just that and ends in
    // ThrowClosed.
    core::OCG::Context* const context = own ? &*own : find_context();
    if (!context) ThrowClosed();
    return *context;
  }

  std::optional<core::OCG::Context> own;
  std::function<core::OCG::Context*()> find_context;
};

class ContextImpl final : public Holder<PDF::OCG::Context, ContextSource> {
  template <class F, class... Args>
  auto CallContext(F function, const Args&... args) {
    // Get runs inside Call, like all other use of the source, so its failure is reported in the
    // same way as one of the core. The context reference mustn't outlive the call.
    return Call([&](ContextSource& source) { return Invoke(function, source.Get(), Use(args)...); });
  }

public:
  using Holder::Holder;
  bool GetState(const Ref<PDF::OCG::Group>& group) override {
    // The core has this function on the group and not on the context, so the roles are swapped
    // here: the context becomes the argument.
    return CallContext(
        [&](const core::OCG::Context& context) { return Use(group).GetCurrentState(context); });
  }
  void SetState(const Ref<PDF::OCG::Group>& group, bool on) override {
    CallContext([&](core::OCG::Context& context) { Use(group).SetCurrentState(context, on); });
  }
  void SetAllStates(bool on) override { CallContext(&core::OCG::Context::ResetStates, on); }
  void SetNonOCDrawing(bool draw) override { CallContext(&core::OCG::Context::SetDrawUnmarked, draw); }
  bool GetNonOCDrawing() override { return CallContext(&core::OCG::Context::GetDrawUnmarked); }
  void SetOCDrawMode(PDF::OCG::OCDrawMode mode) override {
    CallContext(&core::OCG::Context::SetDrawMode, mode);
  }
  PDF::OCG::OCDrawMode GetOCDrawMode() override { return CallContext(&core::OCG::Context::GetDrawMode); }
};
struct ContextStatics final : PDF::OCG::Context::Statics {
  Ref<PDF::OCG::Context> New(const Ref<PDF::OCG::Config>& config) override {
    return Guard(config, [&] {
      return Make<ContextImpl>(ContextSource{core::OCG::Context(Use(config)), {}});
    });
  }
  Ref<PDF::OCG::Context> New(const Ref<PDF::OCG::Context>& other) override {
    // Copies the context that the other holder leads to at this moment. For a holder with
    // find_context, the new one therefore has an own context and doesn't look for the other's any
    // more.
    return Guard(other, [&] { return Make<ContextImpl>(ContextSource{Use(other), {}}); });
  }
};
Registration<ContextStatics> context_registration;

}  // namespace

const core::OCG::Config& Use(const Ref<PDF::OCG::Config>& config) { return ConfigImpl::Of(*config); }
// A handle without a dictionary becomes null, so that ConfigImpl and its Store can count on having
// one.
Ref<PDF::OCG::Config> Wrap(const core::OCG::Config& config) {
  return config.GetSDFObj() ? Make<ConfigImpl>(config, config.GetSDFObj()) : nullptr;
}
// Gives a reference into the holder or to the context that was just looked up, so callers should
// ask again in each call and not keep it. Fails when the lookup finds nothing.
core::OCG::Context& Use(const Ref<PDF::OCG::Context>& context) { return ContextImpl::Of(*context).Get(); }
// The function is kept as long as the holder and called in each use of it, so whatever it captures
// must stay valid for that time. It has to return null once its context is gone.
Ref<PDF::OCG::Context> MakeViewContext(std::function<core::OCG::Context*()> find_context) {
  return Make<ContextImpl>(ContextSource{std::nullopt, std::move(find_context)});
}
const core::OCG::Group& Use(const Ref<PDF::OCG::Group>& group) { return GroupImpl::Of(*group); }
Ref<PDF::OCG::Group> Wrap(const core::OCG::Group& group) {
  return group.GetSDFObj() ? Make<GroupImpl>(group, group.GetSDFObj()) : nullptr;
}
const core::OCG::OCMD& Use(const Ref<PDF::OCG::OCMD>& membership) { return OCMDImpl::Of(*membership); }
Ref<PDF::OCG::OCMD> Wrap(const core::OCG::OCMD& membership) {
  return membership.GetSDFObj() ? Make<OCMDImpl>(membership, membership.GetSDFObj()) : nullptr;
}

}  // namespace folivex::Internal
