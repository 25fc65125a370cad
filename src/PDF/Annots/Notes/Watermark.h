#pragma once
#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// Graphics that are printed at a fixed size and place, whatever the paper.
class Watermark : public Annot {
public:
  explicit Watermark(SDF::Obj* obj = nullptr) : Annot(obj) {}
  static Watermark Create(SDF::SDFDoc& doc, const Rect& rect) {
    return Watermark(Annot::Create(doc, e_Watermark, rect).GetSDFObj());
  }
};

}  // namespace flx::PDF::Annots
