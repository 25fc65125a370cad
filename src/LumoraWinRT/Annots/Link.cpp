#include "PDF/Annots/Interactive/Link.h"

#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annots/Link.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "LumoraWinRT/Document/Navigation.h"

namespace folivex::Internal {

namespace {

using CoreLink = core::Annots::Link;

class LinkImpl final : public AnnotImpl, public virtual PDF::Annots::Link {
public:
  using AnnotImpl::AnnotImpl;
  void RemoveAction() override { CallAs(&CoreLink::RemoveAction); }
  Ref<PDF::Action> GetAction() override {
    return Call([](const Core& annot) { return MakeAction(CoreLink(annot.GetSDFObj()).GetAction()); });
  }
  void SetAction(const Ref<PDF::Action>& action) override { CallAs(&CoreLink::SetAction, action); }
  PDF::Annots::LinkHighlightingMode GetHighlightingMode() override {
    return CallAs(&CoreLink::GetHighlightingMode);
  }
  void SetHighlightingMode(PDF::Annots::LinkHighlightingMode mode) override {
    CallAs(&CoreLink::SetHighlightingMode, mode);
  }
  std::int32_t GetQuadPointCount() override { return CallAs(&CoreLink::GetQuadPointCount); }
  Ref<PDF::QuadPoint> GetQuadPoint(std::int32_t idx) override { return CallAs(&CoreLink::GetQuadPoint, idx); }
  void SetQuadPoint(std::int32_t idx, const Ref<PDF::QuadPoint>& qp) override {
    CallAs(&CoreLink::SetQuadPoint, idx, qp);
  }
};

struct LinkStatics final : SubtypeStatics<LinkImpl, PDF::Annots::Link, CoreLink> {
  using SubtypeStatics::Create;
  Ref<PDF::Annots::Link> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos,
                                const Ref<PDF::Action>& action) override {
    return Guard(doc, [&] { return MakeAnnot<LinkImpl>(CoreLink::Create(Use(doc), Use(pos), Use(action))); });
  }
  String NormalizeUrl(const String& url) override {
    return Guard([&] { return CoreLink::GetNormalizedUrl(Use(url)); });
  }
};
SubtypeRegistration<LinkStatics> link_registration(core::Annot::e_Link);

}  // namespace

}  // namespace folivex::Internal
