/*
 * Exposes the core's text markups and redactions to apps. The methods hold no state of their own:
 * each hands a pointer to a core member function to a helper such as CallAs, which reaches the
 * annotation through MarkupImpl. Four subtypes share AnyTextMarkupImpl and differ only in template
 * arguments, while redactions have a class of their own. The registration objects at namespace
 * scope tie the classes to the core's subtype numbers during static initialization.
 */
#include "PDF/Annots/TextMarkup/TextMarkup.h"

#include <folivex/PDF/Annots/TextMarkup.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "PDF/Annots/TextMarkup/Redaction.h"

namespace folivex::Internal {

namespace {

using CoreRedaction = core::Annots::Redaction;
using CoreTextMarkup = core::Annots::TextMarkup;
using PDF::Annots::RedactionQuadForm;

// Not final, because SubtypeImpl joins it with the app class of each subtype. The interface is a
// virtual base, so an app class that also inherits it virtually shares the one subobject, and
// these overrides serve both.
class AnyTextMarkupImpl : public MarkupImpl, public virtual PDF::Annots::ITextMarkup {
public:
  using MarkupImpl::MarkupImpl;
  std::int32_t GetQuadPointCount() override { return CallAs(&CoreTextMarkup::GetQuadPointCount); }
  Ref<PDF::QuadPoint> GetQuadPoint(std::int32_t index) override {
    return CallAs(&CoreTextMarkup::GetQuadPoint, index);
  }
  // An app's QuadPoint corresponds to an array of four points in the core. The index is passed on
  // as it came.
  void SetQuadPoint(std::int32_t index, const Ref<PDF::QuadPoint>& quad) override {
    CallAs(&CoreTextMarkup::SetQuadPoint, index, quad);
  }
};

// Offers only New, over an existing dictionary. It has no Create, since the general class names no
// subtype to write into a new annotation.
struct TextMarkupStatics final : PDF::Annots::TextMarkup::Statics {
  Ref<PDF::Annots::TextMarkup> New(const Ref<SDF::Obj>& annot_dict) override {
    return NewAnnot<SubtypeImpl<AnyTextMarkupImpl, PDF::Annots::TextMarkup>>(annot_dict);
  }
};
// A plain Registration, without a subtype number, unlike the ones below.
Registration<TextMarkupStatics> text_markup_registration;

// Subtype appears twice on purpose: it is mixed into the implementation, and it is the app class
// whose statics are registered. CoreClass is the core's counterpart.
template <class Subtype, class CoreClass>
using TextMarkupRegistration =
    SubtypeRegistration<SubtypeStatics<SubtypeImpl<AnyTextMarkupImpl, Subtype>, Subtype, CoreClass>>;
// App class, core class and subtype number are given separately, so all three must be kept in step
// here and in the lines below.
TextMarkupRegistration<PDF::Annots::Highlight, core::Annots::Highlight> highlight_registration(
    core::Annot::e_Highlight);
TextMarkupRegistration<PDF::Annots::Underline, core::Annots::Underline> underline_registration(
    core::Annot::e_Underline);
TextMarkupRegistration<PDF::Annots::Squiggly, core::Annots::Squiggly> squiggly_registration(
    core::Annot::e_Squiggly);
TextMarkupRegistration<PDF::Annots::StrikeOut, core::Annots::StrikeOut> strike_out_registration(
    core::Annot::e_StrikeOut);

// Repeats the quad point methods instead of deriving from AnyTextMarkupImpl, whose calls are bound
// to members of CoreTextMarkup, while these need those of CoreRedaction.
class RedactionImpl final : public MarkupImpl, public virtual PDF::Annots::Redaction {
public:
  using MarkupImpl::MarkupImpl;
  std::int32_t GetQuadPointCount() override { return CallAs(&CoreRedaction::GetQuadPointCount); }
  Ref<PDF::QuadPoint> GetQuadPoint(std::int32_t index) override {
    return CallAs(&CoreRedaction::GetQuadPoint, index);
  }
  void SetQuadPoint(std::int32_t index, const Ref<PDF::QuadPoint>& quad) override {
    CallAs(&CoreRedaction::SetQuadPoint, index, quad);
  }
  Ref<SDF::Obj> GetAppFormXO() override { return CallAs(&CoreRedaction::GetAppFormXO); }
  void SetAppFormXO(const Ref<SDF::Obj>& form) override { SetObjAs(&CoreRedaction::SetAppFormXO, form); }
  String GetOverlayText() override { return CallAs(&CoreRedaction::GetOverlayText); }
  void SetOverlayText(const String& text) override { CallAs(&CoreRedaction::SetOverlayText, text); }
  bool GetUseRepeat() override { return CallAs(&CoreRedaction::GetUseRepeat); }
  void SetUseRepeat(bool repeat) override { CallAs(&CoreRedaction::SetUseRepeat, repeat); }
  String GetOverlayTextAppearance() override { return CallAs(&CoreRedaction::GetOverlayTextAppearance); }
  void SetOverlayTextAppearance(const String& appearance) override {
    CallAs(&CoreRedaction::SetOverlayTextAppearance, appearance);
  }
  RedactionQuadForm GetQuadForm() override { return CallAs(&CoreRedaction::GetQuadForm); }
  void SetQuadForm(RedactionQuadForm alignment) override { CallAs(&CoreRedaction::SetQuadForm, alignment); }
};
SubtypeRegistration<SubtypeStatics<RedactionImpl, PDF::Annots::Redaction, CoreRedaction>>
    redaction_registration(core::Annot::e_Redact);

}  // namespace

}  // namespace folivex::Internal
