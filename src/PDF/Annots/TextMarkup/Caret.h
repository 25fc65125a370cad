#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// Marks where text is to be inserted.
class Caret : public Markup {
public:
  explicit Caret(SDF::Obj* obj = nullptr) : Markup(obj) {}
  static Caret Create(SDF::SDFDoc& doc, const Rect& rect);

  // "P" for a paragraph sign beside the caret, which makes the rectangle grow; else "None".
  const char* GetSymbol() const;
  void SetSymbol(const char* symbol);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
