/*
 * Turns one entry of a stream's /Filter into a decoder that reads from the filter before it.
 * StreamCreateDecodeFilter picks the decoder by name, takes its settings from the parameter
 * dictionary and, for some image formats, from the stream's own dictionary, and returns the new
 * end of the chain. Flate and LZW data may pass through a predictor as well, and decoders whose
 * output can grow far beyond their input get a size limit on top. Missing or mistyped settings
 * fall back to defaults, while unknown filters and predictors throw.
 */
#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Pixels/Samples.h"
#include "Filters/Bilevel/CCITTFaxDecode.h"
#include "Filters/Bilevel/JBIG2Decode.h"
#include "Filters/Codecs/ASCIIDecode.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/LZWDecode.h"
#include "Filters/Codecs/Predictors.h"
#include "Filters/Codecs/RunLengthDecode.h"
#include "Filters/FilterReader.h"
#include "Filters/OutputLimit.h"
#include "Filters/Raster/DCTDecode.h"
#include "Filters/Raster/JPXDecode.h"
#include "Filters/RowMaker.h"
#include "Image/PNGImage.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/ImageColors.h"

namespace flx::SDF {

using Filters::Filter;

namespace {

// A null dictionary, a missing entry and one of another type all give the default. Numbers too
// large for an int end at its limits instead of wrapping.
int GetInteger(const Obj* dict, StdName key, int default_value) {
  const Obj* const value = dict ? dict->FindObj(key) : nullptr;
  return value && value->IsNumber() ? Common::SaturatedInteger<int>(value->GetNumber()) : default_value;
}

bool GetFlag(const Obj* dict, StdName key, bool default_value) {
  const Obj* const value = dict ? dict->FindObj(key) : nullptr;
  return value && value->IsBool() ? value->GetBool() : default_value;
}

std::unique_ptr<Filter> CreateFaxDecoder(const Obj* params, std::unique_ptr<Filter> input,
                                         const Obj* stream) {
  int rows = GetInteger(params, e_Rows, 0);
  // Some writers give fewer rows than the image has.
  if (rows != 0 && stream) rows = std::max(rows, GetInteger(stream, e_Height, 0));
  return std::make_unique<Filters::CCITTFaxDecode>(
      std::move(input), GetInteger(params, e_K, 0), GetFlag(params, e_EndOfLine, false),
      GetFlag(params, e_EncodedByteAlign, false), GetInteger(params, e_Columns, 1728), rows,
      GetFlag(params, e_EndOfBlock, true), GetFlag(params, e_BlackIs1, false),
      GetInteger(params, e_DamagedRowsBeforeError, 0));
}

std::unique_ptr<Filter> CreateJBIG2Decoder(const Obj* params, std::unique_ptr<Filter> input,
                                           const Obj* stream) {
  // The globals are a stream with filters of its own, so decoding them goes through
  // GetDecodedStream again, one level deeper.
  const Obj* const globals = params ? params->FindObj(e_JBIG2Globals) : nullptr;
  const auto get_size = [&](StdName key) {
    // Negative sizes become 0 before the cast, which would turn -1 into 4294967295.
    return static_cast<std::uint32_t>(std::max(GetInteger(stream, key, 0), 0));
  };
  return std::make_unique<Filters::JBIG2Decode>(
      std::move(input), globals && globals->IsStream() ? globals->GetDecodedStream() : nullptr,
      get_size(e_Width), get_size(e_Height));
}

std::unique_ptr<Filter> CreateJPXDecoder(std::unique_ptr<Filter> input, const Obj* stream) {
  // The data may not tell that their four colours are CMYK, and the image calls what is delivered RGB.
  const std::optional<ImageColors> colors = stream ? FindImageColors(*stream) : std::nullopt;
  const int component_count = colors ? colors->component_count : -1;
  // The numbers of palette entries, whatever /BitsPerComponent says.
  const int bits = colors && colors->is_indexed ? 0 : 8;
  const bool has_decode_array = stream && stream->FindObj(e_Decode);
  // In /SMaskInData, 2 says that the colours are already multiplied by the opacity that the image
  // data carry.
  const bool is_premultiplied = GetInteger(stream, e_SMaskInData, 0) == 2;
  return std::make_unique<Filters::JPXDecode>(std::move(input), component_count, false, bits,
                                              has_decode_array, is_premultiplied);
}

// A palette only makes the file smaller: the image's samples are RGB.
std::unique_ptr<Filter> CreatePNGDecoder(Filter& input) {
  Filters::FilterReader file_reader(input);
  // Shared, because the rows of a palette image are made after this function has returned and
  // still need the palette and the sizes.
  const auto image = std::make_shared<const Img::PNGImage>(Img::ReadFilterToBuffer(file_reader));
  FLX_CHECK(image->IsValid(), "Failed to embed PNG image");
  if (image->m_color != Img::Image::e_indexed) return image->GetImageData();

  std::vector<std::uint8_t> indexes;
  Filters::FilterReader(*image->GetImageData()).ReadAll(indexes);
  auto look_up = [image, indexes = std::move(indexes)](std::uint64_t y, std::span<std::uint8_t> row) {
    // Rows of indexes are padded to whole bytes, so the length of one comes from the data: 10
    // pixels of 4 bits take 5 bytes, and row 3 begins at byte 15.
    const std::uint8_t* const in = &indexes[indexes.size() / image->m_height * y];
    const std::size_t entry_size = image->m_has_alpha ? 4 : 3;
    for (std::size_t x = 0; x < image->m_width; ++x) {
      // Palette entries have 4 bytes with alpha and 3 without. Index 5 thus begins at byte 20 or
      // 15, and only its first three bytes are copied. An index beyond the palette copies nothing.
      const std::size_t entry = Common::ReadSample(in, x, image->m_bits_per_comp) * entry_size;
      if (entry < image->m_palette.size()) std::copy_n(&image->m_palette[entry], 3, &row[3 * x]);
    }
  };
  return Filters::MakeRows("PNGDecode", std::uint64_t{3} * image->m_width, image->m_height,
                           std::move(look_up));
}

}  // namespace

std::unique_ptr<Filter> StreamCreatePredictorFilter(const Obj& params, std::unique_ptr<Filter> input) {
  const int predictor = GetInteger(&params, e_Predictor, 1);
  // Without a predictor the input itself is handed back, with no filter added.
  if (predictor <= 1) return input;
  const int columns = std::max(GetInteger(&params, e_Columns, 1), 1);
  const int colors = std::max(GetInteger(&params, e_Colors, 1), 1);
  const int bits = std::clamp(GetInteger(&params, e_BitsPerComponent, 8), 1, 32);
  // Damaged files name sizes that would take all memory.
  constexpr double largest_row = 64 * 1024 * 1024;
  // Computed in double because the product could overflow an int. The limit is 536870912 bits:
  // 200000000 columns of one 8-bit colour need 1600000000 and are refused.
  const bool fits = static_cast<double>(columns) * colors * bits <= largest_row * 8;
  if (fits && predictor == 2)
    return std::make_unique<Filters::TIFFPredictorDecode>(std::move(input), columns, colors, bits);
  if (fits && predictor >= 10 && predictor <= 15)
    return std::make_unique<Filters::PNGPredictorDecode>(std::move(input), columns, colors, bits);
  // Reached by unknown predictor numbers and also by known ones whose rows are too large.
  FLX_CHECK(false, "Unknown predictor function.");
}

// Knows the full names only, not the abbreviations. SetData asks here before it stores encoded
// data, so the list has to agree with the branches of StreamCreateDecodeFilter: a name missing
// here can't be written, and one missing there can't be read back.
bool HasStreamDecoder(std::string_view filter_name) {
  constexpr std::string_view names[] = {"FlateDecode",     "LZWDecode",   "ASCII85Decode",  "ASCIIHexDecode",
                                        "RunLengthDecode", "DCTDecode",   "CCITTFaxDecode", "JBIG2Decode",
                                        "JPXDecode",       "PNGCompress", "Crypt"};
  return std::find(std::begin(names), std::end(names), filter_name) != std::end(names);
}

std::unique_ptr<Filter> StreamCreateDecodeFilter(const Obj* name, const Obj* params,
                                                 std::unique_ptr<Filter> input, const Obj* stream,
                                                 std::uint64_t max_size) {
  // UINT64_MAX stands for no limit and saves the extra filter. Otherwise OutputLimit becomes the
  // outermost filter, where GetDecodedStream looks for it to raise the limit.
  const auto limit = [&](std::unique_ptr<Filter> decoder) -> std::unique_ptr<Filter> {
    if (max_size == UINT64_MAX) return decoder;
    return std::make_unique<Filters::OutputLimit>(std::move(decoder), max_size);
  };
  const std::string_view filter_name = name->GetName();
  const auto is = [&](std::string_view full, std::string_view abbreviation) {
    return filter_name == full || filter_name == abbreviation;
  };
  const Obj* const dict = params && params->IsDict() ? params : nullptr;
  if (is("FlateDecode", "Fl") || is("LZWDecode", "LZW")) {
    std::unique_ptr<Filter> decoder;
    // Both names of Flate begin with F and both of LZW with L, so one letter is enough here.
    if (filter_name.starts_with('F'))
      decoder = std::make_unique<Filters::FlateDecode>(std::move(input));
    else
      decoder = std::make_unique<Filters::LZWDecode>(std::move(input), GetInteger(dict, e_EarlyChange, 1));
    // The predictor was applied before compression, so it is undone after decompression. The limit
    // then counts the bytes that leave the predictor.
    if (dict) decoder = StreamCreatePredictorFilter(*dict, std::move(decoder));
    return limit(std::move(decoder));
  }
  if (is("ASCII85Decode", "A85")) return std::make_unique<Filters::ASCII85Decode>(std::move(input));
  if (is("ASCIIHexDecode", "AHx")) return std::make_unique<Filters::ASCIIHexDecode>(std::move(input));
  if (is("RunLengthDecode", "RL")) return limit(std::make_unique<Filters::RunLengthDecode>(std::move(input)));
  // A /ColorTransform that isn't given is passed as -1, which keeps it apart from an explicit 0.
  if (is("DCTDecode", "DCT"))
    return std::make_unique<Filters::DCTDecode>(std::move(input), GetInteger(dict, e_ColorTransform, -1),
                                                GetInteger(stream, e_Height, 0));
  if (is("CCITTFaxDecode", "CCF")) return CreateFaxDecoder(dict, std::move(input), stream);
  if (filter_name == "JBIG2Decode") return CreateJBIG2Decoder(dict, std::move(input), stream);
  if (filter_name == "JPXDecode") return CreateJPXDecoder(std::move(input), stream);
  // Our own: whole PNG files, kept while a document is being made.
  if (filter_name == "PNGCompress") return CreatePNGDecoder(*input);
  // The stream has chosen the cipher already, when it opened its data.
  if (filter_name == "Crypt") return input;
  FLX_CHECK(false, "Unknown filter");
}

}  // namespace flx::SDF
