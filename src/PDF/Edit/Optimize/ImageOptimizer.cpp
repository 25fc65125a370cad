/*
 * Downsamples, recodes and slices images as planned, with the slow part kept apart from the
 * document. OptimizeImages turns each plan into an ImageJob whose task has two steps: Work
 * decodes, scales and encodes into m_bands, and Apply builds new objects from these and swaps them
 * in. Apply therefore needs a finished Work. Width, height, bits, colour space and /Decode are
 * members that change along with the samples, so they have to be up to date before the next size
 * is computed.
 */
#include "PDF/Edit/Optimize/ImageOptimizer.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Pixels/ImageResample.h"
#include "Filters/FilterReader.h"
#include "Filters/Raster/IRasterDecoder.h"
#include "Image/PixelBuffer.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Edit/Optimize/WorkBatch.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Draw/ImageSlices.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/ImageEncoding.h"
#include "PDF/Image/ImageQueue.h"
#include "PDF/Image/StoredSamples.h"
#include "SDF/Array.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using Encoding = ImagePlan::Encoding;
using SDF::Obj;

namespace {

// The resolution of an oblong image is judged a little low: halving a scan of 300 dpi is as good as asked
// for.
constexpr double s_scale_tolerance = 0.04;
// The decoder isn't asked to halve the shorter side below this: 10 pixels may become 5, but 9
// stay.
constexpr std::uint32_t s_min_side = 5;

// Null leaves the choice to the encoder.
std::unique_ptr<Obj> MakeHints(const ImagePlan& plan) {
  if (plan.encoding == Encoding::creators_choice) return nullptr;
  auto hints = std::make_unique<SDF::Array>();
  if (plan.encoding == Encoding::jpeg) {
    hints->PushBackName("JPEG");
    hints->PushBackName("Quality");
    hints->PushBackNumber(plan.jpeg_quality);
  } else if (plan.encoding == Encoding::jpeg2000) {
    hints->PushBackName("JP2");
  } else {
    // JBIG2 waits as Flate for the save.
    hints->PushBackName(plan.encoding == Encoding::none ? "RAW" : "Flate");
  }
  return hints;
}

// How small it gets is known only at the save.
bool IsJBIG2(const ImagePlan& plan) {
  return plan.encoding == Encoding::jbig2 || plan.encoding == Encoding::lossless_jbig2;
}

// These entries belong to the old bytes. CreateImage leaves them out when it clones the dictionary
// and sets /Filter and /Decode itself.
bool DescribesData(const SDF::Name& key) {
  constexpr std::string_view keys[] = {"Length", "Filter",  "DecodeParms",  "DL",
                                       "F",      "FFilter", "FDecodeParms", "Decode"};
  return std::find(std::begin(keys), std::end(keys), key.GetName()) != std::end(keys);
}

Img::PixelBuffer ReadExactly(Filters::Filter& samples, std::uint64_t size) {
  Img::PixelBuffer buffer;
  FLX_CHECK(buffer.Allocate(size), "The image is too large");
  // Later steps cut the buffer into whole rows without looking at its length, so short data must
  // not pass. Surplus data are left unread.
  FLX_CHECK(Filters::FilterReader(samples).Read(buffer.Bytes()) == size, "The image's data end early");
  return buffer;
}

// The work on one image. Only Apply changes the document.
class ImageJob : public std::enable_shared_from_this<ImageJob> {
public:
  ImageJob(Obj& image, const ImagePlan& plan);

  WorkBatch::Task MakeTask();

private:
  // The whole image, or a slice.
  struct Band {
    Rect rows;
    std::vector<std::uint8_t> data;
    // Empty for none.
    std::string filter;
  };

  std::uint64_t GetRowSize() const {
    // Rows end on a whole byte: 10 pixels of one bit take (10 + 7) / 8 = 2 bytes. The 64-bit type
    // keeps the product of large measures from wrapping.
    return (std::uint64_t{m_width} * m_space.GetComponentNum() * m_bits + 7) / 8;
  }
  std::uint64_t GetSize() const {
    return Common::SaturatedInteger<std::uint64_t>(static_cast<double>(GetRowSize()) * m_height);
  }

  void Work();
  std::optional<double> LetDecoderHalve(double scale);
  Img::PixelBuffer ExpandPalette(const Img::PixelBuffer& indexes);
  void Encode(std::span<const std::uint8_t> samples);

  void Apply() const;
  Obj& CreateImage(const Band& band) const;
  Obj& CreateFormOfSlices() const;

  const Image m_image;
  Obj& m_dict;
  SDF::SDFDoc& m_doc;
  const ImagePlan m_plan;
  std::unique_ptr<Filters::Filter> mp_samples;
  // These follow the samples as they change.
  std::uint32_t m_width, m_height, m_bits;
  // A stencil mask has no space of its own and passes as gray, which gives it one component.
  ColorSpace m_space;
  const Obj* mp_decode;
  std::vector<Band> m_bands;
};

ImageJob::ImageJob(Obj& image, const ImagePlan& plan)
    : m_image(&image),
      m_dict(image),
      m_doc(*image.GetDoc()),
      m_plan(plan),
      mp_samples(m_image.GetImageData()),
      m_width(m_image.GetImageWidth()),
      m_height(m_image.GetImageHeight()),
      m_bits(m_image.GetBitsPerComponent()),
      m_space(m_image.IsImageMask() ? ColorSpace::CreateDeviceGray() : m_image.GetImageColorSpace()),
      mp_decode(m_image.GetDecodeArray()) {
  // MakeTask divides by m_bits, so zero must not get through.
  FLX_CHECK(m_bits >= 1 && m_bits <= 16, "Invalid Arguments");
}

WorkBatch::Task ImageJob::MakeTask() {
  const double size = static_cast<double>(GetSize()) * (m_plan.expands_palette ? 24.0 / m_bits : 1);
  // The scale counts twice since both sides shrink. An RGB image of 1000 x 1000 with 8 bits has
  // 3,000,000 bytes and 750,000 at a scale of 0.5, so the task gets 3,750,000 for the samples and,
  // as JPEG, 93,750 for the result.
  const double new_size = size * m_plan.scale.value_or(1) * m_plan.scale.value_or(1);
  const double compression = m_plan.encoding == Encoding::jpeg ? 8 : 1;
  const std::shared_ptr<ImageJob> self = shared_from_this();
  return {Common::SaturatedInteger<std::uint64_t>(size + new_size),
          Common::SaturatedInteger<std::uint64_t>(new_size / compression), [self] { self->Work(); },
          [self] { self->Apply(); }};
}

void ImageJob::Work() {
  const auto layout = GetStoredLayout(mp_samples.get(), m_width, m_height);
  const bool has_its_colors = !layout || std::cmp_equal(layout->components, m_space.GetComponentNum());
  // Row sizes come from m_space, so data with another number of components would be cut in the
  // wrong places.
  FLX_CHECK(has_its_colors, "The image's data have other colors");
  // Has to come before any size is taken, because it may lower m_width and m_height. An image too
  // large in full can thus pass the limit below once it is halved.
  const std::optional<double> scale = m_plan.scale ? LetDecoderHalve(*m_plan.scale) : std::nullopt;
  // Packed samples that unfold to more are better left alone.
  constexpr double most_bytes = 400 << 20;
  const double size = static_cast<double>(GetSize()) * (m_plan.expands_palette ? 24.0 / m_bits : 1);
  FLX_CHECK(size<=most_bytes, "The image is too large");
  // The decoder's memory goes as soon as the samples are there.
  Img::PixelBuffer samples = ReadExactly(*std::exchange(mp_samples, nullptr), GetSize());
  if (m_plan.expands_palette) samples = ExpandPalette(samples);
  if (!scale) return Encode(samples.Bytes());
  std::vector<std::uint8_t> resampled;
  Common::ImageResample(samples.Bytes(), m_width, m_height,
                        Common::SaturatedInteger<std::uint32_t>(static_cast<double>(GetRowSize())),
                        m_space.GetComponentNum(), m_bits, *scale, resampled);
  // Frees the unscaled samples before the encoder needs memory.
  samples = {};
  Encode(resampled);
}

// JPEG and JPEG 2000 decode at half the size in a fraction of the time. Returns the scale that remains.
std::optional<double> ImageJob::LetDecoderHalve(double scale) {
  auto* const decoder = dynamic_cast<Filters::IRasterDecoder*>(mp_samples.get());
  if (!decoder || m_bits != 8 || m_plan.expands_palette) return scale;
  const Filters::IRasterDecoder::Layout layout = decoder->GetLayout();
  // If the dictionary and the data disagree about the size, halving the dictionary's measures
  // wouldn't give those of the decoded rows.
  if (layout.width != m_width || layout.height != m_height) return scale;
  int wanted = 0;
  // Each halving doubles the scale left to do. From 0.3 one is wanted, as 0.6 is below 1.04 and
  // 1.2 is not; from 0.25 two, as 0.5 and 1.0 both are.
  while (std::ldexp(scale, wanted + 1) < 1 + s_scale_tolerance &&
         std::min(m_width, m_height) >> (wanted + 1) >= s_min_side)
    ++wanted;
  const int halvings = decoder->Reduce(wanted);
  for (int i = 0; i < halvings; ++i) {
    m_width = (m_width + 1) / 2;
    m_height = (m_height + 1) / 2;
    scale *= 2;
  }
  // From 0.49 one halving leaves 0.98, which is close enough to skip the resampling.
  if (halvings > 0 && scale > 1 - s_scale_tolerance) return std::nullopt;
  return scale;
}

Img::PixelBuffer ImageJob::ExpandPalette(const Img::PixelBuffer& indexes) {
  // The source takes the old space, bits and /Decode, so it has to be made before these members
  // change. ReadExactly comes after, since GetSize must count the new bytes: 100 x 100 indexes of
  // 8 bits grow from 10,000 to 30,000 in RGB.
  ImageSource source(static_cast<int>(m_width), static_cast<int>(m_height), static_cast<int>(m_bits), false,
                     m_space, mp_decode, indexes.CreateFilter());
  const std::unique_ptr<Filters::Filter> colors = m_plan.is_gray
                                                      ? std::make_unique<Image2Gray>(std::move(source))
                                                      : std::make_unique<Image2RGB>(std::move(source));
  m_space = m_plan.is_gray ? ColorSpace::CreateDeviceGray() : ColorSpace::CreateDeviceRGB();
  m_bits = 8;
  mp_decode = nullptr;
  return ReadExactly(*colors, GetSize());
}

void ImageJob::Encode(std::span<const std::uint8_t> samples) {
  std::vector<Rect> slices;
  xps::GetImageSliceDimensions(m_width, m_height, slices, m_plan.max_pixels);
  const std::unique_ptr<Obj> hints = MakeHints(m_plan);
  // The encoders deliver streams, and this thread must not add any to the real document.
  SDF::SDFDoc scratch;
  scratch.GetImpl().EnableDiskCaching(false);
  for (const Rect& slice : slices) {
    const int first_row = static_cast<int>(slice.y1), row_count = static_cast<int>(slice.y2 - slice.y1);
    // y1 counts rows from the top of the samples: with 300 bytes a row, a slice from row 50 starts
    // at byte 15,000.
    Filters::ExtBufInputFilter rows(samples.subspan(first_row * GetRowSize(), row_count * GetRowSize()));
    Filters::FilterReader reader(rows);
    const ImageFormat format{static_cast<int>(m_width), row_count, static_cast<int>(m_bits), m_space};
    const Obj* const stream = EncodeImageSamples(scratch, reader, format, hints.get());
    // The scratch document ends with this method, so the band takes the bytes and the filter's
    // name out of it.
    m_bands.push_back({slice, {}, SDF::GetNameOrText(stream->FindObj(SDF::e_Filter))});
    Filters::FilterReader(*stream->GetRawStream(false)).ReadAll(m_bands.back().data);
  }
}

void ImageJob::Apply() const {
  const bool must_shrink = m_bands.size() == 1 && !m_plan.always_replaces;
  const bool is_decided_later = must_shrink && IsJBIG2(m_plan);
  // A single image has to be smaller than the old data unless the plan insists. For JBIG2 the size
  // here is only that of Flate, so the queue gets the old image as an alternative instead.
  if (must_shrink && !is_decided_later && m_bands[0].data.size() >= m_dict.GetRawStreamLength()) return;
  Obj& replacement = m_bands.size() == 1 ? CreateImage(m_bands[0]) : CreateFormOfSlices();
  if (is_decided_later) ImageQueue::Of(m_doc).SetAlternative(replacement, m_dict);
  // References go by number, so they lead to the replacement without being touched.
  m_doc.GetImpl().Swap(m_dict.GetObjNum(), replacement.GetObjNum());
}

Obj& ImageJob::CreateImage(const Band& band) const {
  Obj& image = *m_doc.CreateIndirectStream(band.data);
  for (auto entry = m_dict.DictBegin(); entry != m_dict.DictEnd(); ++entry) {
    if (!DescribesData(entry.Key())) image.PutClone(entry.Key(), entry.Value());
  }
  if (!band.filter.empty()) image.PutName(SDF::e_Filter, band.filter);
  // DescribesData held the old /Decode back. It returns only if the samples still need it.
  if (mp_decode) image.PutClone(SDF::e_Decode, mp_decode);
  image.PutName(SDF::e_Type, SDF::e_XObject);
  image.PutName(SDF::e_Subtype, SDF::e_Image);
  image.PutNumber(SDF::e_Width, m_width);
  image.PutNumber(SDF::e_Height, band.rows.y2 - band.rows.y1);
  image.PutNumber(SDF::e_BitsPerComponent, m_bits);
  // Any other space is the old one, which came with the entries.
  if (const char* const name = m_space.GetDeviceName(); name && !m_image.IsImageMask())
    image.PutName(SDF::e_ColorSpace, name);
  if (IsJBIG2(m_plan)) {
    ImageQueue& queue = ImageQueue::Of(m_doc);
    queue.AddJBIG2Image(image, m_plan.encoding == Encoding::lossless_jbig2);
    queue.SetThreshold(m_plan.jbig2_threshold);
  }
  return image;
}

Obj& ImageJob::CreateFormOfSlices() const {
  // These apply to the image as a whole, so they move from the slices to the form.
  constexpr SDF::StdName keys_of_the_whole[] = {SDF::e_OC, SDF::e_StructParent};
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(m_doc);
  for (const Band& band : m_bands) {
    Obj& slice = CreateImage(band);
    for (const SDF::StdName key : keys_of_the_whole) slice.Erase(key);
    const double height = (band.rows.y2 - band.rows.y1) / m_height;
    // The slices share the unit square, where y points up while rows count down. Of 1000 rows, 0
    // to 250 get the height 0.25 and the lower edge 1 - 0.25 = 0.75.
    writer.WritePlacedElement(builder.CreateImage(Image(&slice), 0, 1 - band.rows.y2 / m_height, 1, height));
  }
  Obj& form = *writer.End();
  form.PutName(SDF::e_Type, SDF::e_XObject);
  form.PutName(SDF::e_Subtype, SDF::e_Form);
  // An image fills the unit square too, so content that draws the old number paints the form in
  // the same place.
  form.PutRect(SDF::e_BBox, 0, 0, 1, 1);
  for (const SDF::StdName key : keys_of_the_whole) {
    if (const Obj* const value = m_dict.FindObj(key)) form.PutClone(key, value);
  }
  return form;
}

}  // namespace

void OptimizeImages(std::span<const ImageUse> images, const ImagePolicy& policy) {
  WorkBatch batch;
  for (const ImageUse& use : images) {
    // Caught image by image, so one that can't be planned or opened doesn't stop the rest.
    try {
      if (const std::optional<ImagePlan> plan = PlanImage(use, policy))
        batch.Add(std::make_shared<ImageJob>(*use.image, *plan)->MakeTask());
    } catch (const Common::Exception&) {
      // A damaged image stays as it is.
    }
  }
  batch.Run();
}

}  // namespace flx::PDF::optimizer
