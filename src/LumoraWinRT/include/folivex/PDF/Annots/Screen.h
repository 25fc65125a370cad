#pragma once
#include <folivex/PDF/Annots/Widget.h>

namespace folivex::PDF::Annots {

// A region in which media are played.
class Screen : public virtual IAppearanceCharacteristics {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annots.Screen";
    virtual Ref<Screen> New(const Ref<SDF::Obj>& annot_dict) = 0;
    virtual Ref<Screen> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos) = 0;
  };
  static Ref<Screen> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // A new screen, on no page yet.
  static Ref<Screen> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos) {
    return Factory<Statics>().Create(doc, pos);
  }

  virtual String GetTitle() = 0;
  virtual void SetTitle(const String& title) = 0;
  // One that isn't valid when there is none.
  virtual Ref<Action> GetAction() = 0;
  virtual void SetAction(const Ref<Action>& action) = 0;
  // The dictionary of actions for other events. Null when there is none, which also takes the old one away
  // when it is set.
  virtual Ref<SDF::Obj> GetTriggerAction() = 0;
  virtual void SetTriggerAction(const Ref<SDF::Obj>& actions) = 0;
};

}  // namespace folivex::PDF::Annots
