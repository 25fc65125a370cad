/*
 * Reads a pattern dictionary as a colour. The constructor works out the type once, and the
 * accessors for shadings and tilings check that stored type before they read their entry, anew at
 * each call. GetTypeOfObj() takes objects that may be no pattern at all: it looks for the numbers
 * that ReadType() needs before calling it, and answers e_null where the constructor would throw.
 */
#include "PDF/Content/State/PatternColor.h"

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

PatternColor::Type ReadType(const SDF::Obj* pattern) {
  const SDF::Obj* const type_obj = pattern ? pattern->FindObj(SDF::e_PatternType) : nullptr;
  // A null pattern or a missing type counts as 0, and ends as e_null.
  const int type = type_obj ? SDF::GetInteger(type_obj) : 0;
  if (type == 2) return PatternColor::e_shading;
  if (type != 1) return PatternColor::e_null;
  const int paint_type = SDF::GetInteger(pattern->Get(SDF::e_PaintType).Value());
  if (paint_type == 1) return PatternColor::e_colored_tiling_pattern;
  return paint_type == 2 ? PatternColor::e_uncolored_tiling_pattern : PatternColor::e_null;
}

}  // namespace

PatternColor::Type PatternColor::GetTypeOfObj(const SDF::Obj& obj) {
  if (!obj.IsDict() && !obj.IsStream()) return e_null;
  const std::optional<double> type = SDF::AsNumber(obj.FindObj(SDF::e_PatternType));
  // Only type 1 needs a paint type: 2 is whole by itself, while 1 without a numeric /PaintType
  // gives e_null.
  const bool is_whole = type && (*type != 1 || SDF::AsNumber(obj.FindObj(SDF::e_PaintType)));
  return is_whole ? ReadType(&obj) : e_null;
}

PatternColor::PatternColor(SDF::Obj* pattern, int container_level)
    : mp_pattern(pattern), m_type(ReadType(pattern)), m_container_level(container_level) {}

Common::Matrix2D PatternColor::GetMatrix() const {
  return ReadMatrixFromArray(mp_pattern ? mp_pattern->FindObj(SDF::e_Matrix) : nullptr);
}

Shading PatternColor::GetShading() const {
  FLX_CHECK(m_type == e_shading, "GetShading() can't be applied to this type of pattern.");
  // A shading from SetShading() wins, and the dictionary is then not read.
  return m_shading ? m_shading : Shading(mp_pattern->Get(SDF::e_Shading).Value());
}

PatternColor::TilingType PatternColor::GetTilingType() const {
  FLX_CHECK(m_type == e_colored_tiling_pattern || m_type == e_uncolored_tiling_pattern,
            "GetTilingType() can't be applied to this type of pattern.");
  const int type = SDF::GetInteger(mp_pattern->Get(SDF::e_TilingType).Value());
  // Any number but 2 and 3 counts as constant spacing, so 1 and 7 give the same.
  if (type == 2) return e_no_distortion;
  return type == 3 ? e_constant_spacing_fast_fill : e_constant_spacing;
}

Rect PatternColor::GetBBox() const {
  FLX_CHECK(m_type == e_colored_tiling_pattern || m_type == e_uncolored_tiling_pattern,
            "GetBBox() can't be applied to this type of pattern.");
  return Rect(mp_pattern->Get(SDF::e_BBox).Value());
}

double PatternColor::GetXStep() const {
  FLX_CHECK(m_type == e_colored_tiling_pattern || m_type == e_uncolored_tiling_pattern,
            "GetXStep() can't be applied to this type of pattern.");
  return mp_pattern->Get(SDF::e_XStep).Value()->GetNumber();
}

double PatternColor::GetYStep() const {
  FLX_CHECK(m_type == e_colored_tiling_pattern || m_type == e_uncolored_tiling_pattern,
            "GetYStep() can't be applied to this type of pattern.");
  return mp_pattern->Get(SDF::e_YStep).Value()->GetNumber();
}

}  // namespace flx::PDF
