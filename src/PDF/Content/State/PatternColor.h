#pragma once
#include <utility>

#include "PDF/Base/Rect.h"
#include "PDF/Shading/Shading.h"

namespace flx::PDF {

// A pattern that was chosen as the colour to fill or stroke with. Copy it freely; the document owns the
// pattern.
class PatternColor {
public:
  enum Type : int { e_uncolored_tiling_pattern, e_colored_tiling_pattern, e_shading, e_null };
  enum TilingType : int { e_constant_spacing, e_no_distortion, e_constant_spacing_fast_fill };

  PatternColor() = default;
  // Throws for a tiling pattern without /PaintType.
  explicit PatternColor(SDF::Obj* pattern, int container_level = -1);
  // e_null for what is no pattern, or a damaged one.
  static Type GetTypeOfObj(const SDF::Obj& obj);

  Type GetType() const { return m_type; }
  bool IsTiling() const { return m_type == e_colored_tiling_pattern || m_type == e_uncolored_tiling_pattern; }
  bool IsValid() const { return mp_pattern != nullptr; }
  SDF::Obj* GetSDFObj() const { return mp_pattern; }
  // From the pattern's space to that of its container.
  Common::Matrix2D GetMatrix() const;
  // The reader's nesting level whose space the pattern lies in; -1 when it isn't known.
  int GetContainerLevel() const { return m_container_level; }
  void SetContainerLevel(int level) { m_container_level = level; }

  // Shading patterns only; the others throw.
  Shading GetShading() const;
  // Answered in place of the pattern's own: the same shading in the default colour spaces of a page.
  void SetShading(Shading shading) { m_shading = std::move(shading); }

  // Tiling patterns only; the others throw.
  TilingType GetTilingType() const;
  Rect GetBBox() const;
  double GetXStep() const;
  double GetYStep() const;

private:
  SDF::Obj* mp_pattern = nullptr;
  Type m_type = e_null;
  int m_container_level = -1;
  Shading m_shading;
};

}  // namespace flx::PDF
