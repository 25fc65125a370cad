#pragma once
#include <string>
#include <unordered_map>

#include "PDF/Color/ColorSpace.h"
#include "PDF/PDFA/PDFACheckContext.h"

namespace flx::PDF::PDFA {

// From PDF/A-2 on, each spot colour of a document must be described, and in one way only.
class SpotColorCheck {
public:
  explicit SpotColorCheck(PDFACheckContext& context) : m_context(context) {}

  // For a Separation or DeviceN space. Returns what the descriptions of a DeviceN space's colorants use.
  ContentUse Check(const ColorSpace& space);

private:
  struct Verdict {
    // Held so that no other space gets its address.
    ColorSpace space;
    ContentUse use;
  };
  // Copies, since the space of an inline image goes with its element.
  struct Description {
    SDF::OwnedValue alternate, tint_transform;
  };

  void CheckSeparation(const ColorSpace& space);
  ContentUse CheckDeviceN(const ColorSpace& space);

  PDFACheckContext& m_context;
  std::unordered_map<const Color::ColorSpaceImpl*, Verdict> m_verdicts;
  // What was first met for each colorant.
  std::unordered_map<std::string, Description> m_separations;
};

}  // namespace flx::PDF::PDFA
