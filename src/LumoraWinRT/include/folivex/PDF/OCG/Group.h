#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}
namespace folivex::PDF {
class PDFDoc;
}

// Optional content, which readers of PDF files call layers: groups that can be shown or hidden.
namespace folivex::PDF::OCG {
class Context;

// Which groups are on at first, and how they are listed.
class Config : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OCG.Config";
    virtual Ref<Config> New(const Ref<SDF::Obj>& config_dict) = 0;
    virtual Ref<Config> Create(const Ref<PDFDoc>& doc, bool default_config) = 0;
  };
  static Ref<Config> New(const Ref<SDF::Obj>& config_dict) { return Factory<Statics>().New(config_dict); }
  // An empty one. The default one is what readers start with.
  static Ref<Config> Create(const Ref<PDFDoc>& doc, bool default_config) {
    return Factory<Statics>().Create(doc, default_config);
  }

  // The groups as readers list them, in nested arrays. Null erases it.
  virtual Ref<SDF::Obj> GetOrder() = 0;
  virtual void SetOrder(const Ref<SDF::Obj>& order) = 0;
  virtual String GetName() = 0;
  virtual void SetName(const String& name) = 0;
  virtual String GetCreator() = 0;
  virtual void SetCreator(const String& creator) = 0;

  // "ON", "OFF" or "Unchanged": the state of the groups that the next two don't list.
  virtual String GetBaseState() = 0;
  // Arrays of groups, or null.
  virtual Ref<SDF::Obj> GetOnGroups() = 0;
  virtual Ref<SDF::Obj> GetOffGroups() = 0;
  virtual void SetBaseState(const String& state) = 0;
  virtual void SetOnGroups(const Ref<SDF::Obj>& groups) = 0;
  virtual void SetOffGroups(const Ref<SDF::Obj>& groups) = 0;

  // A name or an array of them. Null erases it.
  virtual Ref<SDF::Obj> GetIntent() = 0;
  virtual void SetIntent(const Ref<SDF::Obj>& intent) = 0;
  // The groups whose state users may not change. Null erases the list.
  virtual Ref<SDF::Obj> GetLockedGroups() = 0;
  virtual void SetLockedGroups(const Ref<SDF::Obj>& locked) = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

// Content that is shown or hidden together.
class Group : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OCG.Group";
    virtual Ref<Group> New(const Ref<SDF::Obj>& group_dict) = 0;
    virtual Ref<Group> Create(const Ref<PDFDoc>& doc, const String& name) = 0;
  };
  static Ref<Group> New(const Ref<SDF::Obj>& group_dict) { return Factory<Statics>().New(group_dict); }
  // Joins the document's groups, but no configuration.
  static Ref<Group> Create(const Ref<PDFDoc>& doc, const String& name) {
    return Factory<Statics>().Create(doc, name);
  }

  // Whether the document lists it as one of its groups.
  virtual bool IsValid() = 0;
  virtual String GetName() = 0;
  virtual void SetName(const String& name) = 0;
  // False for a group that the context doesn't know, whose state can't be set.
  virtual bool GetCurrentState(const Ref<Context>& context) = 0;
  virtual void SetCurrentState(const Ref<Context>& context, bool on) = 0;
  virtual bool GetInitialState(const Ref<Config>& config) = 0;
  virtual void SetInitialState(const Ref<Config>& config, bool on) = 0;
  // A name or an array of them. Null erases it.
  virtual Ref<SDF::Obj> GetIntent() = 0;
  virtual void SetIntent(const Ref<SDF::Obj>& intent) = 0;
  // Whether users may not change the state.
  virtual bool IsLocked(const Ref<Config>& config) = 0;
  virtual void SetLocked(const Ref<Config>& config, bool locked) = 0;
  // What kind of content it is, by keys such as "Print". Only for valid groups.
  virtual bool HasUsage() = 0;
  virtual Ref<SDF::Obj> GetUsage(const String& key) = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

// Which states of the groups show the content.
enum class VisibilityPolicy { e_AllOn, e_AnyOn, e_AnyOff, e_AllOff };

// Content that is shown depending on several groups.
class OCMD : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OCG.OCMD";
    virtual Ref<OCMD> New(const Ref<SDF::Obj>& membership_dict) = 0;
    virtual Ref<OCMD> Create(const Ref<PDFDoc>& doc, const Ref<SDF::Obj>& groups,
                             VisibilityPolicy policy) = 0;
  };
  static Ref<OCMD> New(const Ref<SDF::Obj>& membership_dict) {
    return Factory<Statics>().New(membership_dict);
  }
  // For a group or an array of them.
  static Ref<OCMD> Create(const Ref<PDFDoc>& doc, const Ref<SDF::Obj>& groups, VisibilityPolicy policy) {
    return Factory<Statics>().Create(doc, groups, policy);
  }

  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetOCGs() = 0;
  virtual VisibilityPolicy GetVisibilityPolicy() = 0;
  virtual void SetVisibilityPolicy(VisibilityPolicy policy) = 0;
  // An array such as [/And group [/Not group]], or null. The policy counts only without it.
  virtual Ref<SDF::Obj> GetVisibilityExpression() = 0;
  virtual bool IsCurrentlyVisible(const Ref<Context>& context) = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

// What becomes of optional content.
enum class OCDrawMode { e_ByVisibility, e_ShowAll, e_HideAll };

// Which groups are on while content is read or drawn. Changes reach no document.
class Context : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.OCG.Context";
    virtual Ref<Context> New(const Ref<Config>& config) = 0;
    virtual Ref<Context> New(const Ref<Context>& other) = 0;
  };
  // The groups start as the configuration says, or as they are in another context.
  static Ref<Context> New(const auto& source) { return Factory<Statics>().New(source); }

  // False for a group that was unknown when the context was made, whose state can't be set.
  virtual bool GetState(const Ref<Group>& group) = 0;
  virtual void SetState(const Ref<Group>& group, bool on) = 0;
  virtual void SetAllStates(bool on) = 0;
  // Whether content that belongs to no group is drawn.
  virtual void SetNonOCDrawing(bool draw) = 0;
  virtual bool GetNonOCDrawing() = 0;
  virtual void SetOCDrawMode(OCDrawMode mode) = 0;
  virtual OCDrawMode GetOCDrawMode() = 0;
};

}  // namespace folivex::PDF::OCG
