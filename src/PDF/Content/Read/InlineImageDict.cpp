#include "PDF/Content/Read/InlineImageDict.h"

#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Content/Syntax/BorrowedFilter.h"
#include "PDF/Content/Syntax/Operands.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/Syntax.h"

namespace flx::PDF {

using Filters::Filter;

namespace {

// More than the samples of any.
constexpr std::uint64_t s_max_decoded_size = std::uint64_t{512} << 20;

// Fax data may lack a mark at their end, and their decoder reads a few bytes ahead, which it can hand back
// only within one window.
bool IsFaxDecoder(const Filter& filter) { return std::string_view(filter.GetName()) == "CCITTFaxDecode"; }

// More than fax data of that size take, but for noise.
std::size_t GetFaxSizeLimit(double width, double height) {
  return Common::SaturatedInteger<std::size_t>(std::min((width / 2 + 8) * height + 64, 1e6));
}

// Decoders stop at the image's last byte, before the end of their own data. This makes them read that too,
// and hand back what they have read ahead.
void DrainDecoders(std::unique_ptr<Filter> chain) {
  constexpr std::uint64_t max_surplus = 1 << 20;
  for (; chain->GetAttachedFilter(); chain = chain->ReleaseAttachedFilter()) {
    if (IsFaxDecoder(*chain)) continue;
    for (std::uint64_t surplus = 0; surplus < max_surplus && chain->Size() != 0;) {
      surplus += chain->Size();
      chain->Consume(chain->Size());
    }
  }
}

bool IsWhiteOrEnd(int byte) { return byte == -1 || SDF::Syntax::Is(byte, SDF::Syntax::e_white); }

// Moves behind an EI that follows the data at once. The decoder may have left the mark that ends them.
bool SkipNearEnd(BorrowedFilter& content) {
  constexpr int longest_end_mark = 10;
  Filters::FilterReader reader(content);
  bool is_found = false;
  for (int skipped = 0, byte; !is_found && skipped <= longest_end_mark && (byte = reader.Get()) != -1;) {
    if (byte == 'E' && reader.Peek() == 'I') {
      reader.Get();
      is_found = skipped == 0 || IsWhiteOrEnd(reader.Peek());
    }
    if (skipped != 0 || !IsWhiteOrEnd(byte)) ++skipped;
  }
  reader.ConsumeWindow();
  return is_found;
}

// Each image may search all that follows it, and thousands of bad ones would take hours. From this many bytes
// on, any EI before white space ends one.
bool MaySearchAhead(const BorrowedFilter& content) { return content.GetRewoundSize() < 128 << 20; }

// The bytes before the next EI between white space, behind which the content then stands. Where there is
// none, an EI that only ends in white space has to do for what follows, but the image is lost.
std::vector<std::uint8_t> TakeData(BorrowedFilter& content) {
  // Nothing real comes near this.
  constexpr std::size_t max_size = 64 << 20;
  std::vector<std::uint8_t> data;
  const auto find_end = [&](bool is_strict) {
    data.clear();
    Filters::FilterReader reader(content);
    bool is_found = false;
    for (int before = ' ', byte; data.size() < max_size && (byte = reader.Get()) != -1; before = byte) {
      if (byte == 'E' && reader.Peek() == 'I' && (!is_strict || IsWhiteOrEnd(before))) {
        reader.Get();
        is_found = IsWhiteOrEnd(reader.Peek());
        if (is_found) break;
        data.push_back('E');
        byte = 'I';
      }
      data.push_back(static_cast<std::uint8_t>(byte));
    }
    reader.ConsumeWindow();
    return is_found;
  };
  const bool may_search = MaySearchAhead(content);
  if (find_end(may_search)) return data;
  if (may_search) content.Rewind();
  if (!may_search || !find_end(false)) {
    content.Release();
    while (content.Size() != 0) content.Consume(content.Size());
  }
  FLX_CHECK(false, "Inline image has no end");
}

ColorSpace MakeColorSpace(SDF::OwnedValue value, const InlineImageDict::ColorSpaceFinder& find_color_space) {
  if (value->IsArray()) return ColorSpace::Adopt(std::move(value));
  const std::string_view name = value->GetName();
  if (name == "G") return ColorSpace::CreateDeviceGray();
  if (name == "RGB") return ColorSpace::CreateDeviceRGB();
  if (name == "CMYK") return ColorSpace::CreateDeviceCMYK();
  if (const ColorSpace* const device_space = ColorSpace::FindDeviceSpace(name)) return *device_space;
  return find_color_space(value->GetName());
}

}  // namespace

InlineImageDict::InlineImageDict(Operands& operands, std::int32_t state_intent) {
  std::int32_t width = -1, height = -1, bpc = -1;
  bool has_short_filter = false;
  m_info.rendering_intent = state_intent;
  const std::size_t sz = operands.Size();
  for (std::size_t index = 0; index < sz; ++index) {
    const std::string_view key = operands.GetName(index++);
    FLX_CHECK(index != sz, "Invalid inline image dictionary.");
    const auto integer = [&] { return Common::SaturatedInteger<std::int32_t>(operands.GetNumber(index)); };
    if (key == "W" || key == "Width") {
      width = integer();
    } else if (key == "H" || key == "Height") {
      height = integer();
    } else if (key == "BPC" || key == "BitsPerComponent") {
      bpc = integer();
    } else if (key == "CS" || key == "ColorSpace") {
      m_color_space = operands.Take(index);
    } else if (key == "D" || key == "Decode") {
      m_info.decode = operands.Take(index);
    } else if (key == "DP" || key == "DecodeParms") {
      m_filter_params = operands.Take(index);
    } else if (key == "F") {
      m_filter = operands.Take(index);
      has_short_filter = true;
    } else if (key == "Filter") {
      // Other programs go by the short key too.
      if (!has_short_filter) m_filter = operands.Take(index);
    } else if (key == "IM" || key == "ImageMask") {
      m_info.is_mask = operands.GetObj(index).GetBool();
    } else if (key == "I" || key == "Interpolate") {
      m_info.interpolate = operands.GetObj(index).GetBool();
    } else if (key == "Intent") {
      m_info.rendering_intent = RenderingIntentFromName(operands.GetName(index));
    }
  }
  if (m_info.is_mask) bpc = 1;
  FLX_CHECK(width>=0, "Inline image is missing W");
  FLX_CHECK(height>=0, "Inline image is missing H");
  FLX_CHECK(bpc>0, "Inline image is missing BPC");
  m_info.width = width;
  m_info.height = height;
  m_info.bits_per_component = bpc;
}

InlineImageInfo InlineImageDict::TakeInfo(const ColorSpaceFinder& find_color_space) {
  InlineImageInfo info = m_info;
  if (m_color_space && !info.is_mask) {
    info.color_space = MakeColorSpace(std::move(m_color_space), find_color_space);
    info.component_num = info.color_space.GetComponentNum();
  } else {
    info.component_num = info.bits_per_component == 1 ? 1 : 3;
  }
  return info;
}

void InlineImageDict::DecodeSamples(BorrowedFilter& content, const SampleReader& read) const {
  content.Mark();
  const Common::ScopeExit release([&] { content.Release(); });
  try {
    if (MaySearchAhead(content)) {
      Decode(content, read);
      if (SkipNearEnd(content)) return;
    }
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // What follows the image may have spoiled its data.
  }
  content.Rewind();
  const std::vector<std::uint8_t> data = TakeData(content);
  Filters::ExtBufInputFilter source(data);
  BorrowedFilter bounded(&source);
  Decode(bounded, read);
}

void InlineImageDict::Decode(BorrowedFilter& content, const SampleReader& read) const {
  std::unique_ptr<Filter> chain = OpenFilters(content);
  if (IsFaxDecoder(*chain)) content.Gather(GetFaxSizeLimit(m_info.width, m_info.height));
  Filters::FilterReader samples(*chain);
  read(samples);
  samples.ConsumeWindow();
  DrainDecoders(std::move(chain));
}

// The decoders, if there are any, over the content.
std::unique_ptr<Filter> InlineImageDict::OpenFilters(BorrowedFilter& content) const {
  const SDF::Obj* const inline_filter = m_filter.get();
  const SDF::Obj* const inline_filter_params = m_filter_params.get();
  std::unique_ptr<Filter> chain = std::make_unique<BorrowedFilter>(&content);
  if (!inline_filter || !(inline_filter->IsName() || inline_filter->IsArray())) return chain;

  const bool has_params_array = inline_filter_params && inline_filter_params->IsArray();
  for (std::size_t i = 0; i < inline_filter->Size(); ++i) {
    const SDF::Obj* const fname = inline_filter->IsName() ? inline_filter : inline_filter->GetAt(i);
    using std::strcmp;
    if (inline_filter->IsName())
      FLX_CHECK(strcmp(inline_filter->GetName(), "JBIG2Decode"), "JBIG2 filter is not allowed for inline images.");
    FLX_CHECK(strcmp(fname->GetName(), "JBIG2Decode"), "JBIG2 filter is not allowed for inline images.");

    const SDF::Obj* params = inline_filter_params;
    if (params && !params->IsNull() && (has_params_array || inline_filter->Size() > 1)) {
      FLX_CHECK(inline_filter_params->Size() == inline_filter->Size(), "DP doesn't match filters");
      params = inline_filter_params->GetAt(i);
    }
    chain = SDF::StreamCreateDecodeFilter(fname, params, std::move(chain), nullptr, s_max_decoded_size);
  }
  return chain;
}

void SkipInlineImage(BorrowedFilter& content) {
  content.Mark();
  const Common::ScopeExit release([&] { content.Release(); });
  try {
    TakeData(content);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // The image was bad before.
  }
}

}  // namespace flx::PDF
