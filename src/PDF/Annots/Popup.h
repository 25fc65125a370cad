#pragma once
#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// The window that shows the contents of a markup annotation, its parent.
class Popup : public Annot {
public:
  explicit Popup(SDF::Obj* obj = nullptr) : Annot(obj) {}
  static Popup Create(SDF::SDFDoc& doc, const Rect& rect);

  Annot GetParent() const;
  void SetParent(const Annot& parent);
  bool IsOpen() const;
  void SetOpen(bool is_open);
};

}  // namespace flx::PDF::Annots
