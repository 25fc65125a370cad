#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "PDF/PDFA/Conformance.h"

namespace flx {
class UString;
}
namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::PDFA {

// Checks a document against a level of PDF/A and, when asked to convert, repairs it in memory. The
// constructor does all the work.
//
// After a conversion the errors are those of the source, repaired or not, and the document claims the level
// either way. To learn what is left, save it and check the result.
class PDFACompliance {
public:
  // The password may be null. Each error keeps up to `max_refs` object numbers, all when that is negative.
  // With `first_stop` a run that doesn't convert may end at an error, so that others go unreported.
  PDFACompliance(bool convert, const UString& path, const char* password, Conformance conformance,
                 std::int32_t max_refs = 10, bool first_stop = false);
  // Copies the bytes.
  PDFACompliance(bool convert, std::span<const std::uint8_t> file, const char* password,
                 Conformance conformance, std::int32_t max_refs = 10, bool first_stop = false);
  ~PDFACompliance();

  // The errors (see SDF/PDFAErrors.h), and the numbers of the objects that show each, in ascending order.
  std::int32_t ErrorCount() const;
  std::int32_t ErrorAt(std::int32_t index) const;
  std::int32_t RefCount(std::int32_t id) const;
  // 0 when the index is out of range.
  std::uint32_t RefAt(std::int32_t id, std::int32_t index) const;
  static const char* MessageFor(std::int32_t id);
  // Whether the conversion has left out content or annotations that layers hid. Part 1 has no layers.
  bool HadHiddenLayers() const;

  void Save(const UString& path, bool linearize = false);

private:
  std::unique_ptr<SDF::SDFDoc> mp_doc;
};

}  // namespace flx::PDF::PDFA
