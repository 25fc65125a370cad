#pragma once
#include <folivex/Runtime/Activation.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Page;

enum class DestinationFitType { e_XYZ, e_Fit, e_FitH, e_FitV, e_FitR, e_FitB, e_FitBH, e_FitBV };

// A place in a document: a page, and how to show it.
class Destination : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Destination";
    virtual Ref<Destination> New(const Ref<SDF::Obj>& dest) = 0;
    virtual Ref<Destination> CreateXYZ(const Ref<Page>& page, double left, double top, double zoom) = 0;
    virtual Ref<Destination> CreateFit(const Ref<Page>& page) = 0;
    virtual Ref<Destination> CreateFitH(const Ref<Page>& page, double top) = 0;
    virtual Ref<Destination> CreateFitV(const Ref<Page>& page, double left) = 0;
    virtual Ref<Destination> CreateFitR(const Ref<Page>& page, double left, double bottom, double right,
                                        double top) = 0;
    virtual Ref<Destination> CreateFitB(const Ref<Page>& page) = 0;
    virtual Ref<Destination> CreateFitBH(const Ref<Page>& page, double top) = 0;
    virtual Ref<Destination> CreateFitBV(const Ref<Page>& page, double left) = 0;
  };
  // Takes the name of a destination too, as a string or a name object. The result isn't valid when there is
  // no such one.
  static Ref<Destination> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // All of these make a new destination on the page, in points.
  //
  // With this point in the upper left corner. The zoom is a factor; 0 keeps the viewer's.
  static Ref<Destination> CreateXYZ(const Ref<Page>& page, double left, double top, double zoom) {
    return Factory<Statics>().CreateXYZ(page, left, top, zoom);
  }
  // The whole page.
  static Ref<Destination> CreateFit(const Ref<Page>& page) { return Factory<Statics>().CreateFit(page); }
  // The whole width, with this height at the upper edge.
  static Ref<Destination> CreateFitH(const Ref<Page>& page, double top) {
    return Factory<Statics>().CreateFitH(page, top);
  }
  // The whole height, with this at the left edge.
  static Ref<Destination> CreateFitV(const Ref<Page>& page, double left) {
    return Factory<Statics>().CreateFitV(page, left);
  }
  static Ref<Destination> CreateFitR(const Ref<Page>& page, double left, double bottom, double right,
                                     double top) {
    return Factory<Statics>().CreateFitR(page, left, bottom, right, top);
  }
  // As those without the B, but only as much of the page as isn't empty.
  static Ref<Destination> CreateFitB(const Ref<Page>& page) { return Factory<Statics>().CreateFitB(page); }
  static Ref<Destination> CreateFitBH(const Ref<Page>& page, double top) {
    return Factory<Statics>().CreateFitBH(page, top);
  }
  static Ref<Destination> CreateFitBV(const Ref<Page>& page, double left) {
    return Factory<Statics>().CreateFitBV(page, left);
  }

  // Becomes the other destination, and changes neither.
  virtual void Assign(const Ref<Destination>& other) = 0;
  // All but this, Assign and GetSDFObj fail for a destination that isn't.
  virtual bool IsValid() = 0;
  virtual DestinationFitType GetFitType() = 0;
  // Null when the document has no such page.
  virtual Ref<Page> GetPage() = 0;
  virtual void SetPage(const Ref<Page>& page) = 0;
  // An array, or a dictionary with one under "D". Null when there is none.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // That array.
  virtual Ref<SDF::Obj> GetExplicitDestObj() = 0;
};

}  // namespace folivex::PDF
