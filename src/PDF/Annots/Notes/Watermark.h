#pragma once
#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// Graphics that are printed at a fixed size and place, whatever the paper.
class Watermark : public Annot {
public:
  explicit Watermark(SDF::Obj* obj = nullptr) : Annot(obj) {}
};

}  // namespace flx::PDF::Annots
