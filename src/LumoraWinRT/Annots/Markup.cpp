#include "PDF/Annots/Markup.h"

#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Date.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"

namespace folivex::Internal {

namespace {

using CoreMarkup = core::Annots::Markup;
using CorePopup = core::Annots::Popup;

class PopupImpl final : public AnnotImpl, public virtual PDF::Annots::Popup {
public:
  using AnnotImpl::AnnotImpl;
  Ref<PDF::IAnnot> GetParent() override {
    return Call([](const Core& annot) { return MakePlainAnnot(CorePopup(annot.GetSDFObj()).GetParent()); });
  }
  void SetParent(const Ref<PDF::IAnnot>& parent) override { CallAs(&CorePopup::SetParent, parent); }
  bool IsOpen() override { return CallAs(&CorePopup::IsOpen); }
  void SetOpen(bool open) override { CallAs(&CorePopup::SetOpen, open); }
};

SubtypeRegistration<SubtypeStatics<PopupImpl, PDF::Annots::Popup, CorePopup>> popup_registration(
    core::Annot::e_Popup);
Registration markup_registration("folivex.PDF.Annots.Markup");

}  // namespace

Ref<PDF::Annots::Popup> MakePopup(const core::Annot& annot) { return MakeAnnot<PopupImpl>(annot); }

String MarkupImpl::GetTitle() { return CallAs(&CoreMarkup::GetTitle); }
void MarkupImpl::SetTitle(const String& title) { CallAs(&CoreMarkup::SetTitle, title); }
String MarkupImpl::GetSubject() { return CallAs(&CoreMarkup::GetSubject); }
void MarkupImpl::SetSubject(const String& subject) { CallAs(&CoreMarkup::SetSubject, subject); }
Ref<PDF::Date> MarkupImpl::GetCreationDates() { return CallAs(&CoreMarkup::GetCreationDates); }
void MarkupImpl::SetCreationDates(const Ref<PDF::Date>& date) { CallAs(&CoreMarkup::SetCreationDates, date); }
Ref<PDF::Annots::Popup> MarkupImpl::GetPopup() {
  return Call([](const Core& annot) { return MakePopup(CoreMarkup(annot.GetSDFObj()).GetPopup()); });
}
void MarkupImpl::SetPopup(const Ref<PDF::Annots::Popup>& popup) {
  Call([&](const Core& annot) {
    CoreMarkup(annot.GetSDFObj()).SetPopup(CorePopup(Use(Ref<PDF::IAnnot>(popup)).GetSDFObj()));
  });
}

double MarkupImpl::GetOpacity() { return CallAs(&CoreMarkup::GetOpacity); }
void MarkupImpl::SetOpacity(double opacity) { CallAs(&CoreMarkup::SetOpacity, opacity); }
PDF::Annots::BorderEffect MarkupImpl::GetBorderEffect() { return CallAs(&CoreMarkup::GetBorderEffect); }
double MarkupImpl::GetBorderEffectIntensity() { return CallAs(&CoreMarkup::GetBorderEffectIntensity); }
void MarkupImpl::SetBorderEffectIntensity(double intensity) {
  CallAs(&CoreMarkup::SetBorderEffectIntensity, intensity);
}
Ref<PDF::ColorPt> MarkupImpl::GetInteriorColor() { return CallAs(&CoreMarkup::GetInteriorColor); }
std::int32_t MarkupImpl::GetInteriorColorCompNum() { return CallAs(&CoreMarkup::GetInteriorColorCompNum); }
void MarkupImpl::SetInteriorColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) {
  SetColorAs(&CoreMarkup::SetInteriorColor, color, comp_num);
}

Ref<PDF::Rect> MarkupImpl::GetInnerRect() { return CallAs(&CoreMarkup::GetContentRect); }
void MarkupImpl::SetInnerRect(const Ref<PDF::Rect>& inner) { CallAs(&CoreMarkup::SetContentRect, inner); }
Ref<PDF::Rect> MarkupImpl::GetRectDifferences() { return CallAs(&CoreMarkup::GetPadding); }
void MarkupImpl::SetRectDifferences(const Ref<PDF::Rect>& differences) {
  CallAs(&CoreMarkup::SetPadding, differences);
}

}  // namespace folivex::Internal
