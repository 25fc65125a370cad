/*
 * Chooses an encoder for raw samples from the caller's hints and the image's format, and stores
 * the result as a new stream with its filter. The choice falls before the first sample is read,
 * because the reader can be consumed only once. Small Flate data, JPEG, JPEG 2000 and temporary
 * PNG files are built in memory and then stored, while larger Flate data and raw samples stream
 * straight into the document. JBIG2 and temporary PNG streams are also entered in the document's
 * ImageQueue, which finishes them at the save.
 */
#include "PDF/Image/ImageEncoding.h"

#include <string_view>

#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/FlatePacking.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/JPXEncode.h"
#include "Filters/RowMaker.h"
#include "PDF/Image/Files/ExportRaster.h"
#include "PDF/Image/ImageQueue.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

constexpr int s_best_level = 9, s_quick_level = 6;
constexpr int s_max_jpeg_side = 65500, s_max_png_side = 1'000'000;
constexpr std::size_t s_first_file_size = 65536;
// Sooner done when all is in memory.
constexpr std::uint64_t s_most_packed_bytes = 4 << 20;

// Reads the hints without checking them as a whole. Null and anything but an array have size 0, so
// the array tests fail and the defaults apply.
class Hints {
public:
  explicit Hints(const SDF::Obj* hints)
      : mp_hints(hints), m_size(hints && hints->IsArray() ? hints->Size() : 0) {}

  bool IsArrayOf(std::string_view method) const {
    return m_size > 0 && SDF::IsNamed(mp_hints->GetAt(0), method);
  }
  bool IsNameOrArrayOf(std::string_view method) const {
    return SDF::IsNamed(mp_hints, method) || IsArrayOf(method);
  }
  // For methods that have only this parameter.
  int GetSoleParameter(std::string_view key, int default_value) const {
    // Only the exact form of method, key and number counts. [/Flate /Level 6] gives 6, while
    // [/Flate] or a longer array gives the default.
    const bool is_given =
        m_size == 3 && SDF::IsNamed(mp_hints->GetAt(1), key) && mp_hints->GetAt(2)->IsNumber();
    return is_given ? SDF::GetInteger(mp_hints->GetAt(2)) : default_value;
  }
  // Walks over the keys after the method name and skips unknown ones. In [/JBIG2 /Threshold 0.85
  // /SharePages 10] it finds keys at 1 and 3 and their values at 2 and 4.
  void ApplyJBIG2Settings(ImageQueue& queue) const {
    for (std::size_t i = 1; i + 1 < m_size; ++i) {
      const bool is_threshold = SDF::IsNamed(mp_hints->GetAt(i), "Threshold");
      if (!is_threshold && !SDF::IsNamed(mp_hints->GetAt(i), "SharePages")) continue;
      // The loop condition guarantees that a value follows. Stepping onto it here keeps it from
      // being read as the next key.
      const SDF::Obj* const value = mp_hints->GetAt(++i);
      if (!value->IsNumber()) continue;
      is_threshold ? queue.SetThreshold(value->GetNumber()) : queue.SetSharePages(SDF::GetInteger(value));
    }
  }

private:
  const SDF::Obj* mp_hints;
  std::size_t m_size;
};

// An encoder that has read samples can't leave them to another, so these decide beforehand.

bool HasByteSamples(const ImageFormat& format, int max_side) {
  // The coders know gray, RGB and CMYK, so 2 components or more than 4 don't qualify. An image
  // without rows doesn't either.
  const int count = format.color_space.GetComponentNum();
  return format.bits_per_component == 8 && (count == 1 || count == 3 || count == 4) && format.height > 0 &&
         format.width <= max_side && format.height <= max_side;
}

bool SuitsJPEG(const ImageFormat& format) {
  const ColorSpace::Type type = format.color_space.GetType();
  // Indexes can't be approximated, and the coder would take the other two for RGB.
  const bool is_unfit =
      type == ColorSpace::e_indexed || type == ColorSpace::e_lab || type == ColorSpace::e_device_n;
  return !is_unfit && HasByteSamples(format, s_max_jpeg_side);
}

bool SuitsJPX(const ImageFormat& format) {
  // An ICC space is judged by its alternate, and an empty alternate rules the format out. The
  // comparison with e_cal_rgb below depends on the order of ColorSpace::Type.
  const bool is_icc = format.color_space.GetType() == ColorSpace::e_icc;
  const ColorSpace space = is_icc ? format.color_space.GetAlternateColorSpace() : format.color_space;
  return space && space.GetType() <= ColorSpace::e_cal_rgb && HasByteSamples(format, s_max_png_side);
}

// Holds references to the document and the reader, and each compressing method uses up the
// samples. So only one of them may be called for an image.
class Encoder {
public:
  Encoder(SDF::SDFDoc& doc, Filters::FilterReader& samples, const ImageFormat& format)
      : m_doc(doc),
        m_samples(samples),
        m_width(format.width),
        m_height(format.height),
        m_components(format.color_space.GetComponentNum()),
        m_size((std::uint64_t{1} * m_width * m_components * format.bits_per_component + 7) / 8 * m_height) {}

  SDF::Obj* Store(std::unique_ptr<Filters::Filter> encoder) const {
    return SDF::FileStream::CreateIndirectStream(m_doc.GetImpl(), m_samples, std::move(encoder));
  }
  SDF::Obj* CompressFlate(int level) const {
    // Up to 4 MiB, the limit included, is compressed in memory. Larger images, and levels outside
    // 0 to 9, go through the streaming encoder.
    if (m_size > s_most_packed_bytes || level < 0 || level > s_best_level)
      return Store(std::make_unique<Filters::FlateEncode>(nullptr, level));
    std::vector<std::uint8_t> bytes;
    m_samples.ReadAll(bytes, m_size);
    // The packed bytes are a temporary that lives until the end of this statement, so the view
    // must not be kept beyond it.
    SDF::Obj* const stream = m_doc.CreateIndirectStream(Filters::PackFlate(bytes, level).View());
    stream->PutName(SDF::e_Filter, "FlateDecode");
    return stream;
  }

  SDF::Obj* CompressImageJPEG(int quality) const {
    Filters::MemoryFilter file(s_first_file_size, false);
    // This coder takes the height before the width, unlike the JPEG 2000 one. Halving the
    // component count gives its colour kind: 1, 3 and 4 become 0, 1 and 2.
    Filters::JPEG::JPEGCompress(file, m_samples, m_height, m_width, m_width * m_components, m_components / 2,
                                quality);
    return StoreFile(file, "DCTDecode");
  }

  SDF::Obj* CompressImageJPX() const {
    const int color_kind = m_components == 1 ? 0 : m_components == 3 ? 2 : 4;
    std::unique_ptr<Filters::Filter> file;
    Filters::JPX::JPXCompress(file, m_samples, m_width, m_height, m_width * m_components, color_kind, 0,
                              m_components);
    // The cast relies on JPXCompress handing back a MemoryFilter.
    return StoreFile(static_cast<Filters::MemoryFilter&>(*file), "JPXDecode");
  }

  SDF::Obj* CompressImageTempPNG() const {
    ExportRaster raster(m_width, m_height, 3, 8, nullptr);
    // The callback ignores the row number and reads the next bytes, so the rows have to be fetched
    // in order from the top.
    raster.data =
        Filters::MakeRows("TempPNG", raster.RowSize(), m_height,
                          [this](std::uint64_t, std::span<std::uint8_t> row) { m_samples.Read(row); });
    const Palette palette = PalettizeRGBRaster(raster);
    Filters::MemoryFilter file(s_first_file_size, false);
    Filters::FilterWriter writer(file);
    WritePNG(std::move(raster), writer, 96, palette);
    // PDF has no filter of this name. It marks the stream as provisional, which is why it must
    // also be entered in the queue.
    SDF::Obj* const stream = StoreFile(file, "PNGCompress");
    ImageQueue::Of(m_doc).AddTempPNGImage(*stream);
    return stream;
  }

private:
  SDF::Obj* StoreFile(const Filters::MemoryFilter& file, const char* filter_name) const {
    SDF::Obj* const stream = m_doc.CreateIndirectStream(file.GetData());
    stream->PutName(SDF::e_Filter, filter_name);
    return stream;
  }

  SDF::SDFDoc& m_doc;
  Filters::FilterReader& m_samples;
  int m_width, m_height, m_components;
  // Declared last because its initialiser uses the three members above. Rows are rounded up to
  // bytes: 10 pixels of 3 one-bit components take (30 + 7) / 8 = 4.
  std::uint64_t m_size;
};

}  // namespace

// Only JBIG2 and RAW work as a bare name; the other methods need an array. A hint that doesn't fit
// the samples is passed over: JPEG 2000 asked for 16-bit samples ends up as Flate.
SDF::Obj* EncodeImageSamples(SDF::SDFDoc& doc, Filters::FilterReader& samples, const ImageFormat& format,
                             const SDF::Obj* hints_obj) {
  const Hints hints(hints_obj);
  const Encoder encoder(doc, samples, format);
  const int components = format.color_space.GetComponentNum();
  if (hints.IsNameOrArrayOf("JBIG2") && format.bits_per_component == 1 && components == 1) {
    // The stream is complete as Flate already, and the queue only notes it for JBIG2. The settings
    // go to the queue and so apply to the whole document, not just to this image.
    SDF::Obj* const stream = encoder.CompressFlate(s_best_level);
    ImageQueue& queue = ImageQueue::Of(doc);
    queue.AddJBIG2Image(*stream);
    hints.ApplyJBIG2Settings(queue);
    return stream;
  }
  if (hints.IsArrayOf("Flate")) return encoder.CompressFlate(hints.GetSoleParameter("Level", s_best_level));
  if (hints.IsNameOrArrayOf("RAW")) return encoder.Store(nullptr);
  if ((hints.IsArrayOf("JPEG2000") || hints.IsArrayOf("JP2")) && SuitsJPX(format))
    return encoder.CompressImageJPX();
  if (hints.IsArrayOf("TMPPNG") && components == 3 && HasByteSamples(format, s_max_png_side))
    return encoder.CompressImageTempPNG();
  if (!SuitsJPEG(format)) return encoder.CompressFlate(s_best_level);
  // A quality of -1 stands for none given.
  return encoder.CompressImageJPEG(hints.IsArrayOf("JPEG") ? hints.GetSoleParameter("Quality", -1) : -1);
}

SDF::Array MakeQuickFlateHints() {
  // The best level takes many times as long for a few percent.
  SDF::Array hints;
  // Exactly these three elements, since GetSoleParameter ignores the level in an array of any
  // other length.
  hints.PushBackName("Flate");
  hints.PushBackName("Level");
  hints.PushBackNumber(s_quick_level);
  return hints;
}

bool AreQuickFlateHints(const SDF::Obj* hints_obj) {
  const Hints hints(hints_obj);
  // A plain [/Flate] doesn't qualify, because its level defaults to 9.
  return hints.IsArrayOf("Flate") && hints.GetSoleParameter("Level", s_best_level) == s_quick_level;
}

}  // namespace flx::PDF
