#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// A place in a document: a page and how to show it. A handle that owns nothing.
class Destination {
public:
  enum FitType : std::uint32_t { e_XYZ, e_Fit, e_FitH, e_FitV, e_FitR, e_FitB, e_FitBH, e_FitBV };

  // Takes the name of a destination too, as a string or a name. The handle isn't valid when there is no such
  // one.
  explicit Destination(SDF::Obj* obj = nullptr);

  bool IsValid() const;
  // An array, a dictionary with one under /D, or null.
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  SDF::Obj* GetExplicitDestObj() const;
  FitType GetFitType() const;
  SDF::Obj* GetPage() const;
  void SetPage(SDF::Obj* page);

private:
  SDF::Obj* mp_obj;
};

// What the destination's name stands for, or the destination itself. Null when there is no such one.
SDF::Obj* IMPL_FLX_DestinationResolveNamed(SDF::Obj* obj);
bool IMPL_FLX_DestinationIsValid(const SDF::Obj* obj);

// The following take a valid destination.

// The array of page, fit type and parameters.
SDF::Obj* IMPL_FLX_DestinationGetExplicitDestObj(SDF::Obj* mp_obj);
Destination::FitType IMPL_FLX_DestinationGetFitType(SDF::Obj* obj);
// The page's dictionary. Destinations in other documents have a number, which counts from 0.
SDF::Obj* IMPL_FLX_DestinationGetPage(SDF::Obj* obj);

// Each makes a new array in the page's document.
SDF::Obj* IMPL_FLX_DestinationCreateXYZ(SDF::Obj* page, double left, double top, double zoom);
SDF::Obj* IMPL_FLX_DestinationCreateFit(SDF::Obj* page);
SDF::Obj* IMPL_FLX_DestinationCreateFitH(SDF::Obj* page, double top);
SDF::Obj* IMPL_FLX_DestinationCreateFitV(SDF::Obj* page, double left);
SDF::Obj* IMPL_FLX_DestinationCreateFitR(SDF::Obj* page, double left, double bottom, double right,
                                         double top);
SDF::Obj* IMPL_FLX_DestinationCreateFitB(SDF::Obj* page);
SDF::Obj* IMPL_FLX_DestinationCreateFitBH(SDF::Obj* page, double top);
SDF::Obj* IMPL_FLX_DestinationCreateFitBV(SDF::Obj* page, double left);

}  // namespace flx::PDF
