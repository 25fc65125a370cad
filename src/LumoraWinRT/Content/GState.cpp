/*
 * Lets an app read and change the graphics state that a GStateSource supplies. Every call asks the
 * source for its state again, and plain values go straight to or from the core through Do. Fonts,
 * colour spaces, patterns and other objects are also recorded in GStateObjects, so that getters
 * can start from what the app gave. The setters for them prepare the record, then change the
 * core's state, and store the record last. KeepResources and Check use the records to find objects
 * that can't be used any more.
 */
#include "PDF/Content/State/GState.h"

#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/GState.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/SDF/Obj.h>

#include "Common/Geometry/Matrix2D.h"
#include "LumoraWinRT/Content/GStateSource.h"
#include "LumoraWinRT/Content/ResourceHolder.h"
#include "PDF/Base/ColorPt.h"

namespace folivex::Internal {

namespace {

using CoreGState = core::GState;
using GStatePtr = std::shared_ptr<GStateSource>;

// Holds a share in the source, never a reference to its state. A source such as an element reader
// moves on, and the state has to be the one of its newest element.
class GStateImpl final : public Holder<PDF::GState, GStatePtr, Kind::e_view> {
  template <class F, class... Args>
  auto Do(F function, const Args&... args) {
    // With a plain auto, a reference that the core returns would be copied here, before Call gets
    // to see it.
    return Call([&](const GStatePtr& source) -> decltype(auto) {
      return Invoke(function, source->GetState(), Use(args)...);
    });
  }
  template <class F>
  auto GetFrom(F get) {
    // For getters that need the app's recorded objects as well as the state. Both come from the
    // same source within one call.
    return Call([&](const GStatePtr& source) { return get(source->GetState(), source->GetStateObjects()); });
  }

  Ref<PDF::ColorSpace> GetColorSpace(CoreGState::Side side) {
    return GetFrom([=](const CoreGState& state, const GStateObjects& objects) {
      // The side is also the index into the recorded spaces. WrapFrom gets the record and a
      // lambda, so the core is asked only if WrapFrom calls it.
      return WrapFrom(objects.spaces[side], [&] { return state.GetColorSpace(side); });
    });
  }
  Ref<PDF::PatternColor> GetPattern(CoreGState::Side side) {
    return Call([=](const GStatePtr& source) {
      const CoreGState& state = source->GetState();
      // When the source may have stale patterns, the core's pattern counts only while the side's
      // colour space is a pattern space. With such a source and an RGB fill space, is_used is
      // false and the core's part is an empty pattern. If the space is a pattern space, or the
      // source has no stale patterns, the core's pattern is taken.
      const bool is_used = !source->HasStalePatterns() || IsPatternSpace(state.GetColorSpace(side));
      return WrapFrom(source->GetStateObjects().patterns[side],
                      [&] { return is_used ? state.GetPattern(side) : core::PatternColor(); });
    });
  }
  // The getter and the record must belong together. The records for soft mask, transfer, black
  // generation, UCR and halftone have one type, so a wrong pair would compile and return another
  // object. SetObj has the same rule.
  Ref<SDF::Obj> GetObj(flx::SDF::Obj* (CoreGState::*getter)() const, Ref<SDF::Obj> GStateObjects::*object) {
    return GetFrom([=](const CoreGState& state, const GStateObjects& objects) {
      return WrapFrom(objects.*object, [&] { return (state.*getter)(); });
    });
  }

  // The order matters when a step fails. If MakeOwn throws, nothing has changed; if the core
  // refuses the space, the old record stays beside the old state. Storing the record first would
  // make the getter show a space that the state never took.
  void SetColorSpace(CoreGState::Side side, const Ref<PDF::ColorSpace>& space) {
    Call([&](const GStatePtr& source) {
      Ref<PDF::ColorSpace> own = MakeOwn(space);
      source->GetState().SetColorSpace(side, Use(space));
      source->GetStateObjects().spaces[side] = std::move(own);
    });
  }
  void SetPattern(CoreGState::Side side, const Ref<PDF::PatternColor>& pattern) {
    Call([&](const GStatePtr& source) {
      // Null takes the pattern away: the core gets an empty PatternColor and the record becomes
      // null. For a pattern, its SDF object is recorded, not the app's PatternColor.
      Ref<SDF::Obj> own = pattern ? pattern->GetSDFObj() : nullptr;
      source->GetState().SetPattern(side, pattern ? Use(pattern) : core::PatternColor());
      source->GetStateObjects().patterns[side] = std::move(own);
    });
  }
  // Follows the same order as SetColorSpace. It differs in that null is allowed, which UseOrNull
  // passes on to the core's setter.
  void SetObj(const Ref<SDF::Obj>& value, void (CoreGState::*setter)(flx::SDF::Obj*),
              Ref<SDF::Obj> GStateObjects::*object) {
    Call([&](const GStatePtr& source) {
      Ref<SDF::Obj> own = MakeOwn(value);
      (source->GetState().*setter)(UseOrNull(value));
      source->GetStateObjects().*object = std::move(own);
    });
  }

public:
  using Holder::Holder;

  Ref<Common::Matrix2D> GetTransform() override { return Do(&CoreGState::GetTransform); }
  Ref<PDF::ColorSpace> GetStrokeColorSpace() override { return GetColorSpace(CoreGState::e_stroke); }
  Ref<PDF::ColorSpace> GetFillColorSpace() override { return GetColorSpace(CoreGState::e_fill); }
  Ref<PDF::ColorPt> GetStrokeColor() override { return Do(&CoreGState::GetStrokeColor); }
  Ref<PDF::PatternColor> GetStrokePattern() override { return GetPattern(CoreGState::e_stroke); }
  Ref<PDF::ColorPt> GetFillColor() override { return Do(&CoreGState::GetFillColor); }
  Ref<PDF::PatternColor> GetFillPattern() override { return GetPattern(CoreGState::e_fill); }
  double GetFlatness() override { return Do(&CoreGState::GetFlatness); }
  PDF::LineCap GetLineCap() override { return Do(&CoreGState::GetLineCap); }
  PDF::LineJoin GetLineJoin() override { return Do(&CoreGState::GetLineJoin); }
  double GetLineWidth() override { return Do(&CoreGState::GetLineWidth); }
  double GetMiterLimit() override { return Do(&CoreGState::GetMiterLimit); }
  std::vector<double> GetDashes() override {
    // The lambda returns by value, so the app's list doesn't refer to the state even if the core's
    // getter gives a reference.
    return Do([](const CoreGState& state) { return state.GetDashes(); });
  }
  double GetPhase() override { return Do(&CoreGState::GetPhase); }
  double GetCharSpacing() override { return Do(&CoreGState::GetCharSpacing); }
  double GetWordSpacing() override { return Do(&CoreGState::GetWordSpacing); }
  double GetHorizontalScale() override { return Do(&CoreGState::GetHorizontalScale); }
  double GetLeading() override { return Do(&CoreGState::GetLeading); }
  Ref<PDF::Font> GetFont() override {
    return GetFrom([](const CoreGState& state, const GStateObjects& objects) {
      // Uses MakeFont and not Wrap, so a state without a font gives a font object and not null.
      // The app can ask its IsValid.
      return WrapFrom(objects.font, [&] { return MakeFont(state.GetFont()); });
    });
  }
  double GetFontSize() override { return Do(&CoreGState::GetFontSize); }
  PDF::TextRenderingMode GetTextRenderMode() override { return Do(&CoreGState::GetTextRenderMode); }
  double GetTextRise() override { return Do(&CoreGState::GetTextRise); }
  bool IsTextKnockout() override { return Do(&CoreGState::IsTextKnockout); }
  PDF::RenderingIntent GetRenderingIntent() override { return Do(&CoreGState::GetRenderingIntent); }
  PDF::BlendMode GetBlendMode() override { return Do(&CoreGState::GetBlendMode); }
  double GetFillOpacity() override { return Do(&CoreGState::GetFillOpacity); }
  double GetStrokeOpacity() override { return Do(&CoreGState::GetStrokeOpacity); }
  bool GetAISFlag() override { return Do(&CoreGState::GetAISFlag); }
  Ref<SDF::Obj> GetSoftMask() override {
    return GetFrom([](const CoreGState& state, const GStateObjects& objects) {
      return WrapFrom(objects.soft_mask, [&] {
        // The core has a class of its own for the mask and gives a null pointer when there is
        // none. That has to be tested before its object is asked for.
        const core::SoftMask* const mask = state.GetSoftMask();
        return mask ? mask->GetSDFObj() : nullptr;
      });
    });
  }
  Ref<Common::Matrix2D> GetSoftMaskTransform() override { return Do(&CoreGState::GetSoftMaskTransform); }
  bool GetStrokeOverprint() override { return Do(&CoreGState::GetStrokeOverprint); }
  bool GetFillOverprint() override { return Do(&CoreGState::GetFillOverprint); }
  std::int32_t GetOverprintMode() override { return Do(&CoreGState::GetOverprintMode); }
  bool GetAutoStrokeAdjust() override { return Do(&CoreGState::GetStrokeAdjust); }
  double GetSmoothnessTolerance() override { return Do(&CoreGState::GetSmoothnessTolerance); }
  Ref<SDF::Obj> GetTransferFunct() override {
    return GetObj(&CoreGState::GetTransferFunct, &GStateObjects::transfer);
  }
  Ref<SDF::Obj> GetBlackGenFunct() override {
    return GetObj(&CoreGState::GetBlackGenFunct, &GStateObjects::black_gen);
  }
  Ref<SDF::Obj> GetUCRFunct() override { return GetObj(&CoreGState::GetUCRFunct, &GStateObjects::ucr); }
  Ref<SDF::Obj> GetHalftone() override { return GetObj(&CoreGState::GetHalftone, &GStateObjects::halftone); }

  void SetBlendMode(PDF::BlendMode mode) override { Do(&CoreGState::SetBlendMode, mode); }
  void SetFillOpacity(double opacity) override { Do(&CoreGState::SetFillOpacity, opacity); }
  void SetStrokeOpacity(double opacity) override { Do(&CoreGState::SetStrokeOpacity, opacity); }
  void SetAISFlag(bool alpha_is_shape) override { Do(&CoreGState::SetAISFlag, alpha_is_shape); }
  // Keeps the order of the other setters but can't use SetObj, as the core takes a SoftMask and
  // not an object.
  void SetSoftMask(const Ref<SDF::Obj>& soft_mask) override {
    Call([&](const GStatePtr& source) {
      Ref<SDF::Obj> own = MakeOwn(soft_mask);
      // For null, a mask is built around a null object, and the core still gets a valid pointer.
      // The mask is local and ends with this call.
      const core::SoftMask mask(UseOrNull(soft_mask));
      source->GetState().SetSoftMask(&mask);
      source->GetStateObjects().soft_mask = std::move(own);
    });
  }
  void SetStrokeOverprint(bool overprint) override { Do(&CoreGState::SetStrokeOverprint, overprint); }
  void SetFillOverprint(bool overprint) override { Do(&CoreGState::SetFillOverprint, overprint); }
  void SetOverprintMode(std::int32_t mode) override { Do(&CoreGState::SetOverprintMode, mode); }
  void SetAutoStrokeAdjust(bool adjust) override { Do(&CoreGState::SetStrokeAdjust, adjust); }
  void SetSmoothnessTolerance(double tolerance) override {
    Do(&CoreGState::SetSmoothnessTolerance, tolerance);
  }
  void SetBlackGenFunct(const Ref<SDF::Obj>& function) override {
    SetObj(function, &CoreGState::SetBlackGenFunct, &GStateObjects::black_gen);
  }
  void SetUCRFunct(const Ref<SDF::Obj>& function) override {
    SetObj(function, &CoreGState::SetUCRFunct, &GStateObjects::ucr);
  }
  void SetTransferFunct(const Ref<SDF::Obj>& function) override {
    SetObj(function, &CoreGState::SetTransferFunct, &GStateObjects::transfer);
  }
  void SetHalftone(const Ref<SDF::Obj>& halftone) override {
    SetObj(halftone, &CoreGState::SetHalftone, &GStateObjects::halftone);
  }
  void SetTransform(const Ref<Common::Matrix2D>& matrix) override {
    // The core has SetTransform with one argument and with six. The address of an overloaded
    // function can't be deduced as Do's parameter, so these calls, like those to Concat, are made
    // in lambdas.
    Do([&](CoreGState& state) { state.SetTransform(Use(matrix)); });
  }
  void SetTransform(double a, double b, double c, double d, double h, double v) override {
    Do([&](CoreGState& state) { state.SetTransform(a, b, c, d, h, v); });
  }
  void Concat(const Ref<Common::Matrix2D>& matrix) override {
    Do([&](CoreGState& state) { state.Concat(Use(matrix)); });
  }
  void Concat(double a, double b, double c, double d, double h, double v) override {
    Do([&](CoreGState& state) { state.Concat(a, b, c, d, h, v); });
  }
  void SetStrokeColorSpace(const Ref<PDF::ColorSpace>& space) override {
    SetColorSpace(CoreGState::e_stroke, space);
  }
  void SetFillColorSpace(const Ref<PDF::ColorSpace>& space) override {
    SetColorSpace(CoreGState::e_fill, space);
  }
  void SetStrokeColor(const Ref<PDF::ColorPt>& color) override {
    Do([&](CoreGState& state) { state.SetStrokeColor(Use(color)); });
  }
  void SetStrokeColor(const Ref<PDF::PatternColor>& pattern) override {
    SetPattern(CoreGState::e_stroke, pattern);
  }
  void SetStrokeColor(const Ref<PDF::PatternColor>& pattern, const Ref<PDF::ColorPt>& color) override {
    // These are two separate calls. If the colour fails, the pattern isn't touched; if the pattern
    // fails, the new colour stays. SetFillColor works the same way.
    SetStrokeColor(color);
    SetStrokeColor(pattern);
  }
  void SetFillColor(const Ref<PDF::ColorPt>& color) override {
    Do([&](CoreGState& state) { state.SetFillColor(Use(color)); });
  }
  void SetFillColor(const Ref<PDF::PatternColor>& pattern) override {
    SetPattern(CoreGState::e_fill, pattern);
  }
  void SetFillColor(const Ref<PDF::PatternColor>& pattern, const Ref<PDF::ColorPt>& color) override {
    SetFillColor(color);
    SetFillColor(pattern);
  }
  void SetFlatness(double flatness) override { Do(&CoreGState::SetFlatness, flatness); }
  void SetLineCap(PDF::LineCap cap) override { Do(&CoreGState::SetLineCap, cap); }
  void SetLineJoin(PDF::LineJoin join) override { Do(&CoreGState::SetLineJoin, join); }
  void SetLineWidth(double width) override { Do(&CoreGState::SetLineWidth, width); }
  void SetMiterLimit(double limit) override { Do(&CoreGState::SetMiterLimit, limit); }
  // The phase is the distance into the pattern at which a line starts. With dashes of 3 and 2 and
  // a phase of 1, a line begins with 2 units on, then 2 off, then 3 on.
  void SetDashPattern(std::span<const double> dashes, double phase) override {
    Do(&CoreGState::SetDashPattern, dashes, phase);
  }
  void SetCharSpacing(double spacing) override { Do(&CoreGState::SetCharSpacing, spacing); }
  void SetWordSpacing(double spacing) override { Do(&CoreGState::SetWordSpacing, spacing); }
  void SetHorizontalScale(double percent) override { Do(&CoreGState::SetHorizontalScale, percent); }
  void SetLeading(double leading) override { Do(&CoreGState::SetLeading, leading); }
  // The font and its size go to the core together, but only the font is recorded. GetFontSize
  // therefore reads the state alone.
  void SetFont(const Ref<PDF::Font>& font, double font_size) override {
    Call([&](const GStatePtr& source) {
      Ref<PDF::Font> own = MakeOwn(font);
      source->GetState().SetFont(Use(font), font_size);
      source->GetStateObjects().font = std::move(own);
    });
  }
  void SetTextRenderMode(PDF::TextRenderingMode mode) override { Do(&CoreGState::SetTextRenderMode, mode); }
  void SetTextRise(double rise) override { Do(&CoreGState::SetTextRise, rise); }
  void SetTextKnockout(bool knockout) override { Do(&CoreGState::SetTextKnockout, knockout); }
  void SetRenderingIntent(PDF::RenderingIntent intent) override {
    Do(&CoreGState::SetRenderingIntent, intent);
  }
};

struct GStateStatics final : PDF::GState::Statics {
  PDF::RenderingIntent GetRenderingIntentType(const String& name) override {
    return Guard([&] { return core::RenderingIntentFromName(ToAscii(name)); });
  }
};
Registration<GStateStatics> gstate_registration;

}  // namespace

// Handles a font or colour space from the app that can't be used any more by having the state
// release it, where Check goes on to fail for other objects. Null records are skipped, as the app
// gave nothing there. The records themselves stay, since this method is const.
void GStateObjects::KeepResources(CoreGState& state) const {
  if (font && !IsUsable(font)) state.ReleaseFont();
  for (const CoreGState::Side side : {CoreGState::e_stroke, CoreGState::e_fill})
    if (spaces[side] && !IsUsable(spaces[side])) state.ReleaseColorSpace(side);
}

// Fonts and colour spaces come first, so they are dealt with even when one of the later objects
// makes this throw. For those objects the result of Use is dropped: it's called only so that it
// fails for one that can't be used.
void GStateObjects::Check(CoreGState& state) const {
  KeepResources(state);
  for (const Ref<SDF::Obj>& obj : patterns)
    if (obj) Use(obj);
  // The list holds pointers because an initializer list of Ref would copy each of them.
  for (const Ref<SDF::Obj>* const obj : {&soft_mask, &transfer, &black_gen, &ucr, &halftone})
    if (*obj) Use(*obj);
}

// An empty space counts as no pattern space, and the test in front keeps GetType from being called
// on it.
bool IsPatternSpace(const core::ColorSpace& space) {
  return space && space.GetType() == core::ColorSpace::e_pattern;
}

// The new object shares ownership of the source, so the source lives at least as long as the app's
// GState. The watched object goes to the holder.
Ref<PDF::GState> MakeGState(std::shared_ptr<GStateSource> source, const flx::SDF::Obj* watched) {
  return Make<GStateImpl>(std::move(source), watched);
}
// Asks the source anew, like the members above. The reference is for immediate use: after the
// source moves on, it may not be the state of the newest element.
core::GState& Use(const Ref<PDF::GState>& state) { return GStateImpl::Of(*state)->GetState(); }

}  // namespace folivex::Internal
