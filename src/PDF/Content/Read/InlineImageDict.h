#pragma once
#include <functional>
#include <memory>

#include "PDF/Content/InlineImage.h"
#include "SDF/Obj.h"

namespace flx::PDF {
class BorrowedFilter;
class Operands;

// What stands between BI and ID, and with it the way to the data that follow.
class InlineImageDict {
public:
  // Takes the values out of the operands of ID. The intent serves an image that names none.
  InlineImageDict(Operands& operands, std::int32_t state_intent);

  // Null, a name or an array of names, unless the image is bad.
  const SDF::Obj* GetFilter() const { return m_filter.get(); }

  using ColorSpaceFinder = std::function<ColorSpace(const char* resource_name)>;
  // Only once.
  InlineImageInfo TakeInfo(const ColorSpaceFinder& find_color_space);

  using SampleReader = std::function<void(Filters::FilterReader& samples)>;
  // The content stands at the first byte of the data, and afterwards behind EI, also when this throws. The
  // samples are read a second time when the first decoding has run into what follows the image.
  void DecodeSamples(BorrowedFilter& content, const SampleReader& read) const;

private:
  void Decode(BorrowedFilter& content, const SampleReader& read) const;
  std::unique_ptr<Filters::Filter> OpenFilters(BorrowedFilter& content) const;

  InlineImageInfo m_info;
  SDF::OwnedValue m_color_space, m_filter, m_filter_params;
};

// Moves from the first byte of an image that can't be read behind its EI.
void SkipInlineImage(BorrowedFilter& content);

}  // namespace flx::PDF
