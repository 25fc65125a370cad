#pragma once
#include <cstdint>

#include <folivex/PDF/Annot.h>

namespace folivex::PDF {
class Action;
class QuadPoint;
}  // namespace folivex::PDF

namespace folivex::PDF::Annots {

enum class LinkHighlightingMode { e_none, e_invert, e_outline, e_push };

// A region that leads somewhere when it is clicked.
class Link : public virtual IAnnot {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annots.Link";
    virtual Ref<Link> New(const Ref<SDF::Obj>& annot_dict) = 0;
    virtual Ref<Link> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos) = 0;
    virtual Ref<Link> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos,
                             const Ref<Action>& action) = 0;
    virtual String NormalizeUrl(const String& url) = 0;
  };
  static Ref<Link> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // A new link, on no page yet. It leads nowhere without an action.
  static Ref<Link> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
  // With "http://" in front, unless it names a scheme or is an e-mail address.
  static String NormalizeUrl(const String& url) { return Factory<Statics>().NormalizeUrl(url); }

  virtual void RemoveAction() = 0;
  // One that isn't valid when there is none.
  virtual Ref<Action> GetAction() = 0;
  virtual void SetAction(const Ref<Action>& action) = 0;
  // How a click shows.
  virtual LinkHighlightingMode GetHighlightingMode() = 0;
  virtual void SetHighlightingMode(LinkHighlightingMode mode) = 0;
  // What can be clicked, line by line. Without any, the middle of the border around the rectangle stands for
  // one.
  virtual std::int32_t GetQuadPointCount() = 0;
  virtual Ref<QuadPoint> GetQuadPoint(std::int32_t idx) = 0;
  virtual void SetQuadPoint(std::int32_t idx, const Ref<QuadPoint>& qp) = 0;
};

}  // namespace folivex::PDF::Annots
