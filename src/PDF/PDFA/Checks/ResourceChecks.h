#pragma once
#include <cstdint>
#include <unordered_map>

#include "PDF/PDFA/PDFACheckContext.h"

namespace flx::PDF::PDFA {

// The rules for the dictionary of an image or a form that is drawn. Both return whether it uses transparency.
bool CheckImageXObject(const PDFACheckContext& context, SDF::Obj& image);
bool CheckFormXObject(const PDFACheckContext& context, SDF::Obj& form);

// The rules for resource dictionaries, and their repairs. Thousands of pages may share one, so nothing is
// done twice.
class ResourceCheck {
public:
  // What content can find fault with. A repair changes all resources of the kind, used or not.
  enum Flaw : std::uint32_t {
    e_transfer = 1 << 0,
    e_soft_mask = 1 << 1,
    e_blending = 1 << 2,
    e_stroke_opacity = 1 << 3,
    e_fill_opacity = 1 << 4,
    e_overprint = 1 << 5,
    e_postscript = 1 << 6,
  };

  explicit ResourceCheck(PDFACheckContext& context) : m_context(context) {}

  // Before content that has them is read.
  void Check(SDF::Obj& resources);
  // After it, in a conversion.
  void Repair(SDF::Obj& resources, const ContentUse& use, std::uint32_t flaws);

private:
  void CheckHalftone(SDF::Obj& state) const;
  void RepairGraphicsState(SDF::Obj& state, std::uint32_t flaws) const;

  PDFACheckContext& m_context;
  // The flaws that were repaired in each dictionary that was checked.
  std::unordered_map<const SDF::Obj*, std::uint32_t> m_repaired;
};

}  // namespace flx::PDF::PDFA
