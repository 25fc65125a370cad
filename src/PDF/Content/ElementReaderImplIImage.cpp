/*
 * Takes an inline image out of a content stream and into the current element. InlineImage collects
 * the operands into an InlineImageDict; ReadInlineImage then settles the colour space, stacks the
 * decoders over the level's input and lets the element read the samples. The scanner and the
 * decoders share that one input, so each has to settle what it has read ahead before the other
 * goes on. That is why the decoders are drained before SkipImageEnd looks for EI.
 */
#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/ElementReaderImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/Syntax.h"

namespace flx::PDF {

using Filters::Filter;

namespace {

// Fax data may lack a mark at their end, and their decoder reads a few bytes ahead, which it can hand back
// only within one window.
bool IsFaxDecoder(const Filter& filter) { return std::string_view(filter.GetName()) == "CCITTFaxDecode"; }

// More than fax data of that size take, but for noise.
std::size_t GetFaxSizeLimit(const InlineImageInfo& info) {
  // For 1728 by 100 pixels this is (864 + 8) * 100 + 64 = 87,264 bytes. Reckoned in doubles, so
  // large dimensions can't overflow before the cap of a million applies.
  return Common::SaturatedInteger<std::size_t>(std::min((info.width / 2.0 + 8) * info.height + 64, 1e6));
}

// Decoders stop at the image's last byte, before the end of their own data. This makes them read that too,
// and hand back what they have read ahead.
void DrainDecoders(std::unique_ptr<Filter> chain) {
  // Counted afresh for each decoder, so one that goes on producing data can't hold up the reader
  // for long.
  constexpr std::uint64_t max_surplus = 1 << 20;
  // Goes from the outermost decoder inwards. The innermost filter, which has nothing attached, is
  // the content itself; draining it would swallow the operators behind the image.
  for (; chain->GetAttachedFilter(); chain = chain->ReleaseAttachedFilter()) {
    // Without an end mark, reading on would take the operators behind the data for fax codes.
    if (IsFaxDecoder(*chain)) continue;
    for (std::uint64_t surplus = 0; surplus < max_surplus && chain->Size() != 0;) {
      surplus += chain->Size();
      chain->Consume(chain->Size());
    }
  }
}

// Moves behind EI. The decoder may have left the mark that ends its data. Further on there may be anything,
// so there EI counts only between white space.
void SkipImageEnd(Filters::FilterReader& input) {
  using namespace SDF::Syntax;
  constexpr std::uint64_t longest_end_mark = 10;
  // White space ahead of the first other byte doesn't count. In "~>EI " two bytes are skipped
  // before the E, which is near enough to need no white space in front.
  std::uint64_t skipped = 0;
  for (int before = 0, byte; (byte = input.Get()) != -1; before = byte) {
    const bool is_near = skipped <= longest_end_mark;
    if (byte == 'E' && (is_near || Is(before, e_white)) && input.Peek() == 'I') {
      input.Get();
      // Directly behind the data, whatever ends a token may follow EI. Once other bytes have been
      // skipped, the letters may have turned up by chance, so white space is required. The byte
      // that follows is only peeked at and stays in the input.
      if (input.Peek() == -1 || Is(input.Peek(), skipped == 0 ? e_token_end : e_white)) return;
    }
    if (skipped != 0 || !Is(byte, e_white)) ++skipped;
  }
}

}  // namespace

// What stands between BI and ID.
struct ElementReaderImpl::InlineImageDict {
  InlineImageDict(Operands& operands, RenderingIntent state_intent);

  InlineImageInfo info;
  SDF::OwnedValue color_space, filter, filter_params;
};

ElementReaderImpl::InlineImageDict::InlineImageDict(Operands& operands, RenderingIntent state_intent) {
  // -1 stands for a missing entry, so the checks at the end refuse missing and negative values
  // alike. A width or height of 0 passes.
  std::int32_t width = -1, height = -1, bpc = -1;
  // The intent of the graphics state holds unless the dictionary names its own.
  info.rendering_intent = state_intent;
  const std::size_t sz = operands.Size();
  // Keys and values alternate, and the index moves twice per round: for /W 8 /H 4 the keys are at
  // 0 and 2, the values at 1 and 3. An unknown key is passed over along with its value.
  for (std::size_t index = 0; index < sz; ++index) {
    const std::string_view key = operands.GetName(index++);
    // A last key without a value brings the index to `sz`: with three operands, the key at 2 moves
    // it to 3.
    FLX_CHECK(index != sz, "Invalid inline image dictionary.");
    const auto integer = [&] { return Common::SaturatedInteger<std::int32_t>(operands.GetNumber(index)); };
    if (key == "W" || key == "Width") {
      width = integer();
    } else if (key == "H" || key == "Height") {
      height = integer();
    } else if (key == "BPC" || key == "BitsPerComponent") {
      bpc = integer();
    } else if (key == "CS" || key == "ColorSpace") {
      color_space = operands.Take(index);
    } else if (key == "D" || key == "Decode") {
      info.decode = operands.Take(index);
    } else if (key == "DP" || key == "DecodeParms") {
      filter_params = operands.Take(index);
    } else if (key == "F" || key == "Filter") {
      filter = operands.Take(index);
    } else if (key == "IM" || key == "ImageMask") {
      info.is_mask = operands.GetObj(index).GetBool();
    } else if (key == "I" || key == "Interpolate") {
      info.interpolate = operands.GetObj(index).GetBool();
    } else if (key == "Intent") {
      info.rendering_intent = RenderingIntentFromName(operands.GetName(index));
    }
  }
  // A mask has one bit per sample whatever BPC says, so it may also leave BPC out. This has to
  // precede the check below.
  if (info.is_mask) bpc = 1;
  FLX_CHECK(width>=0, "Inline image is missing W");
  FLX_CHECK(height>=0, "Inline image is missing H");
  FLX_CHECK(bpc>0, "Inline image is missing BPC");
  info.width = width;
  info.height = height;
  info.bits_per_component = bpc;
}

// The input stands behind ID. Afterwards it stands behind EI, also when the image is bad: its data must not
// be taken for operators.
void ElementReaderImpl::InlineImage(Operands& operands) {
  Filters::FilterReader& input = m_scanner.GetReader();
  // The one white-space character after ID separates it from the data and isn't part of them.
  input.Get();
  try {
    // A bad dictionary throws before any data are read, bad data in the midst of them. By the time
    // the handler runs, unwinding has destroyed the decoders, so the input is free for the search
    // for EI.
    ReadInlineImage(InlineImageDict(operands, mp_element->GetState().GetRenderingIntent()));
  } catch (const Common::Exception&) {
    SkipImageEnd(input);
    throw;
  }
  SkipImageEnd(input);
}

void ElementReaderImpl::ReadInlineImage(InlineImageDict dict) {
  InlineImageInfo& info = dict.info;
  // A mask has no colours of its own, so its colour space is ignored. Without one, an image of one
  // bit gets one component and any deeper one gets three.
  if (dict.color_space && !info.is_mask) {
    info.color_space = GetInlineColorSpace(std::move(dict.color_space));
    info.component_num = info.color_space.GetComponentNum();
  } else {
    info.component_num = info.bits_per_component == 1 ? 1 : 3;
  }

  std::unique_ptr<Filter> chain = OpenInlineImageFilters(dict.filter.get(), dict.filter_params.get());
  // Has to come before the first read, so that the decoder finds its data in a single window and
  // can return what it didn't need.
  if (IsFaxDecoder(*chain)) mp_level->input.Gather(GetFaxSizeLimit(info));
  Filters::FilterReader samples(*chain);
  mp_element->InitInlineImage(std::move(info), samples);
  // `samples` refers to the outermost decoder, which DrainDecoders destroys. Its window is
  // therefore settled first, and it must not be read from afterwards.
  samples.ConsumeWindow();
  DrainDecoders(std::move(chain));
}

// An array is the colour space itself. A name is tried as an abbreviation, then as a device space,
// and only then looked up in the resources, so a resource called G or RGB isn't reached.
ColorSpace ElementReaderImpl::GetInlineColorSpace(SDF::OwnedValue value) {
  if (value->IsArray()) return ColorSpace::Adopt(std::move(value));
  const std::string_view name = value->GetName();
  if (name == "G") return ColorSpace::CreateDeviceGray();
  if (name == "RGB") return ColorSpace::CreateDeviceRGB();
  if (name == "CMYK") return ColorSpace::CreateDeviceCMYK();
  if (const ColorSpace* const device_space = ColorSpace::FindDeviceSpace(name)) return *device_space;
  return GetColorSpace(*m_resources.GetResource(SDF::e_ColorSpace, value->GetName()));
}

// The decoders, if there are any, over the content.
std::unique_ptr<Filter> ElementReaderImpl::OpenInlineImageFilters(const SDF::Obj* inline_filter,
                                                                  const SDF::Obj* inline_filter_params) {
  // The decoders are about to read the same input, so the scanner's reader settles its window
  // first; they have to start at the byte where it stopped.
  m_scanner.GetReader().ConsumeWindow();
  std::unique_ptr<Filter> chain = std::make_unique<BorrowedFilter>(&mp_level->input);
  // Without a usable filter entry the samples are read from the content as they stand.
  if (!inline_filter || !(inline_filter->IsName() || inline_filter->IsArray())) return chain;

  const bool has_params_array = inline_filter_params && inline_filter_params->IsArray();
  // The first filter sits next to the content and the last becomes the outermost: for [/A85 /Fl],
  // Fl reads what A85 decodes. A lone name takes the same loop, which counts on its Size() being
  // 1.
  for (std::size_t i = 0; i < inline_filter->Size(); ++i) {
    const SDF::Obj* const fname = inline_filter->IsName() ? inline_filter : inline_filter->GetAt(i);
    CheckInlineImageFilter(fname->GetName());
    using std::strcmp;
    // strcmp gives 0 for equal strings, so the check fails for just this name.
    if (inline_filter->IsName())
      FLX_CHECK(strcmp(inline_filter->GetName(), "JBIG2Decode"), "JBIG2 filter is not allowed for inline images.");
    FLX_CHECK(strcmp(fname->GetName(), "JBIG2Decode"), "JBIG2 filter is not allowed for inline images.");

    const SDF::Obj* params = inline_filter_params;
    // A single filter may have its parameters written without an array. Otherwise they are matched
    // by index, and the counts have to agree.
    if (params && !params->IsNull() && (has_params_array || inline_filter->Size() > 1)) {
      FLX_CHECK(inline_filter_params->Size() == inline_filter->Size(), "DP doesn't match filters");
      params = inline_filter_params->GetAt(i);
    }
    chain = SDF::StreamCreateDecodeFilter(fname, params, std::move(chain), nullptr);
  }
  return chain;
}

// Matters only while checking for PDF/A. Full names and abbreviations are both accepted, and LZW
// is reported apart from other filters.
void ElementReaderImpl::CheckInlineImageFilter(std::string_view name) const {
  constexpr std::string_view allowed[] = {"FlateDecode",    "Fl",  "ASCIIHexDecode",  "AHx",
                                          "ASCII85Decode",  "A85", "RunLengthDecode", "RL",
                                          "CCITTFaxDecode", "CCF", "DCTDecode",       "DCT"};
  if (!IsCheckingPDFA() || std::find(std::begin(allowed), std::end(allowed), name) != std::end(allowed))
    return;
  Report(name == "LZWDecode" || name == "LZW" ? e_lzw_filter : e_unknown_filter);
}

}  // namespace flx::PDF
