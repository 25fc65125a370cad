#include <algorithm>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Content/Read/ElementReaderImpl.h"
#include "PDF/Content/Read/InlineImageDict.h"

namespace flx::PDF {

// The input stands behind ID. Afterwards it stands behind EI, also when the image is bad: its data must not
// be taken for operators.
void ElementReaderImpl::InlineImage(Operands& operands) {
  if (mp_level->records) return ReadInlineImage(operands);
  Filters::FilterReader& input = m_scanner.GetReader();
  input.Get();
  input.ConsumeWindow();
  try {
    ReadInlineImage(operands);
  } catch (const Common::Exception&) {
    SkipInlineImageEnd(input);
    throw;
  }
  SkipInlineImageEnd(input);
}

void ElementReaderImpl::ReadInlineImage(Operands& operands) {
  InlineImageDict dict(operands, mp_element->GetState().GetRenderingIntent());
  InlineImageInfo info = dict.TakeInfo(
      [this](const char* name) { return GetColorSpace(*m_resources.GetResource(SDF::e_ColorSpace, name)); });
  const auto make_element = [&](Filters::FilterReader& samples) {
    mp_element->InitInlineImage(std::move(info), samples);
  };
  if (mp_level->records) {
    Filters::ExtBufInputFilter recorded(mp_level->records->GetImageSamples());
    Filters::FilterReader samples(recorded);
    return make_element(samples);
  }
  if (IsCheckingPDFA()) CheckInlineImageFilters(dict.GetFilter());
  dict.DecodeSamples(mp_level->input.GetFilter(), make_element);
}

void ElementReaderImpl::CheckInlineImageFilters(const SDF::Obj* filters) const {
  constexpr std::string_view allowed[] = {"FlateDecode",    "Fl",  "ASCIIHexDecode",  "AHx",
                                          "ASCII85Decode",  "A85", "RunLengthDecode", "RL",
                                          "CCITTFaxDecode", "CCF", "DCTDecode",       "DCT"};
  if (!filters || !(filters->IsName() || filters->IsArray())) return;
  for (std::size_t i = 0; i < filters->Size(); ++i) {
    const std::string_view name = (filters->IsName() ? filters : filters->GetAt(i))->GetName();
    if (std::find(std::begin(allowed), std::end(allowed), name) == std::end(allowed))
      Report(name == "LZWDecode" || name == "LZW" ? e_lzw_filter : e_unknown_filter);
  }
}

}  // namespace flx::PDF
