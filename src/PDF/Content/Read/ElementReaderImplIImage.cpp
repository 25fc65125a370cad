/*
 * Hands inline images to the current element, from recorded samples or from the content stream. On
 * the stream path the scanner and the decoder share one input, so the dictionary is settled first
 * and the samples follow. With PDF/A checking on, the filters are checked in between.
 */
#include <algorithm>
#include <optional>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Content/Read/ElementReaderImpl.h"
#include "PDF/Content/Read/InlineImageDict.h"

namespace flx::PDF {

// The input stands behind ID. Afterwards it stands behind EI, also when the image is bad: its data must not
// be taken for operators.
void ElementReaderImpl::InlineImage(Operands& operands) {
  const auto open = [&](InlineImageDict& dict) {
    return dict.TakeInfo([this](const char* name) {
      return GetColorSpace(*m_resources.GetResource(SDF::e_ColorSpace, name));
    });
  };
  const std::int32_t intent = mp_element->GetState().GetRenderingIntent();
  if (mp_level->records) {
    InlineImageDict dict(operands, intent);
    Filters::ExtBufInputFilter recorded(mp_level->records->GetImageSamples());
    Filters::FilterReader samples(recorded);
    return mp_element->InitInlineImage(open(dict), samples);
  }
  Filters::FilterReader& input = m_scanner.GetReader();
  // One byte, the white space that follows ID, isn't part of the samples.
  input.Get();
  input.ConsumeWindow();
  BorrowedFilter& content = mp_level->input.GetFilter();
  std::optional<InlineImageDict> dict;
  InlineImageInfo info;
  try {
    info = open(dict.emplace(operands, intent));
    if (IsCheckingPDFA()) CheckInlineImageFilters(dict->GetFilter());
  } catch (const Common::Exception&) {
    // Nothing has decoded the samples yet, so they are skipped here before the error goes on to
    // the caller.
    SkipInlineImage(content);
    throw;
  }
  dict->DecodeSamples(content,
                      [&](Filters::FilterReader& samples) { mp_element->InitInlineImage(info, samples); });
}

void ElementReaderImpl::CheckInlineImageFilters(const SDF::Obj* filters) const {
  constexpr std::string_view allowed[] = {"FlateDecode",    "Fl",  "ASCIIHexDecode",  "AHx",
                                          "ASCII85Decode",  "A85", "RunLengthDecode", "RL",
                                          "CCITTFaxDecode", "CCF", "DCTDecode",       "DCT"};
  if (!filters || !(filters->IsName() || filters->IsArray())) return;
  // A name stands for itself, an array for its entries in turn. For [/A85 /LZW] the first passes
  // and the second is reported as e_lzw; a name such as /Crypt gives e_bad_filter.
  for (std::size_t i = 0; i < filters->Size(); ++i) {
    const std::string_view name = (filters->IsName() ? filters : filters->GetAt(i))->GetName();
    if (std::find(std::begin(allowed), std::end(allowed), name) == std::end(allowed))
      Report(name == "LZWDecode" || name == "LZW" ? PDFA::e_lzw : PDFA::e_bad_filter);
  }
}

}  // namespace flx::PDF
