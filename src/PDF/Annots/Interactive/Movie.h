#pragma once
#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// The place of a film, in the form from before screen annotations.
class Movie : public Annot {
public:
  explicit Movie(SDF::Obj* obj = nullptr) : Annot(obj) {}
  static Movie Create(SDF::SDFDoc& doc, const Rect& rect);

  UString GetTitle() const;
  void SetTitle(const UString& title);
  // When the annotation is activated.
  bool IsToBePlayed() const;
  void SetToBePlayed(bool is_played);
};

}  // namespace flx::PDF::Annots
