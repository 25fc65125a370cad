/*
 * Puts off the final coding of new images until Compress runs, so that several bitonal ones can
 * share one set of JBIG2 globals. A document has one queue, made by Of on first use. Compress
 * codes the JBIG2 images, lossless ones singly and the others in batches, then weighs each against
 * its alternative, and last recodes the PNG images with Flate. The lists hold bare pointers, so
 * Forget has to hear of a stream before it is freed.
 */
#include "PDF/Image/ImageQueue.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Bilevel/JBIG2Encode.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "PDF/Image/Image.h"
#include "SDF/Indirect.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// The image may have been changed since it was queued.
bool IsBitonal(SDF::Obj* stream) {
  // An image whose dictionary can't be read counts as not bitonal, so it keeps its present form
  // and doesn't stop the others.
  try {
    const Image image(stream);
    return image.IsValid() && image.GetBitsPerComponent() == 1 && image.GetComponentNum() == 1 &&
           image.GetImageWidth() > 0 && image.GetImageHeight() > 0;
  } catch (const Common::Exception&) {
    return false;
  }
}

std::vector<std::uint8_t> ReadSamples(const SDF::Obj& stream) {
  std::vector<std::uint8_t> samples;
  Filters::FilterReader(*stream.GetDecodedStream()).ReadAll(samples);
  return samples;
}

void CompressWithoutLoss(SDF::Obj& stream) {
  try {
    const Image image(&stream);
    // The samples are decoded and encoded before SetStreamData is entered, so when either step
    // throws, the stream still has its old data and filter.
    stream.SetStreamData(
        Filters::EncodeLosslessJBIG2(ReadSamples(stream), image.GetImageWidth(), image.GetImageHeight()),
        nullptr);
    // The data go in already coded and without a filter object, so the dictionary is told here how
    // to decode them.
    stream.PutName(SDF::e_Filter, "JBIG2Decode");
  } catch (const std::exception&) {
    // The image is only larger than it might be.
  }
}

}  // namespace

ImageQueue& ImageQueue::Of(SDF::SDFDoc& doc) {
  std::unique_ptr<SDF::IImageQueue>& queue = doc.GetImpl().GetImageQueue();
  if (!queue) queue = std::make_unique<ImageQueue>(doc);
  return static_cast<ImageQueue&>(*queue);
}

void ImageQueue::AddJBIG2Image(SDF::Obj& image, bool is_lossless) {
  m_jbig2_images.push_back({image.GetDirect(), is_lossless});
}
void ImageQueue::AddTempPNGImage(SDF::Obj& image) { m_png_images.push_back(image.GetDirect()); }

void ImageQueue::SetAlternative(SDF::Obj& image, SDF::Obj& alternative) {
  // Searched from the back: if an image was queued twice, its latest entry gets the alternative.
  // For an image that isn't queued nothing happens.
  const auto entry = std::find_if(m_jbig2_images.rbegin(), m_jbig2_images.rend(),
                                  [&](const Entry& e) { return e.image == image.GetDirect(); });
  if (entry != m_jbig2_images.rend()) entry->alternative = alternative.GetDirect();
}

void ImageQueue::Forget(const SDF::Obj& stream) {
  if (!stream.IsStream()) return;
  // PNG entries are removed, while JBIG2 entries stay in place with a null pointer, which
  // KeepSmaller skips.
  std::erase(m_png_images, &stream);
  for (Entry& entry : m_jbig2_images) {
    if (entry.image == &stream) entry.image = nullptr;
    if (entry.alternative == &stream) entry.alternative = nullptr;
  }
}

void ImageQueue::Compress() {
  CompressJBIG2Images();
  // A failure here fails the save, or the file would hold an image that nobody can show.
  for (; !m_png_images.empty(); m_png_images.pop_back()) {
    // An entry leaves the list only after its image is done. If this throws, the image and those
    // not yet reached are still queued.
    SDF::Obj& image = *m_png_images.back();
    if (SDF::IsNamed(image.FindObj(SDF::e_Filter), "PNGCompress"))
      image.SetStreamData(ReadSamples(image), std::make_unique<Filters::FlateEncode>(nullptr, 9));
  }
}

void ImageQueue::CompressJBIG2Images() {
  std::vector<SDF::Obj*> images;
  for (const Entry& entry : m_jbig2_images) {
    if (!IsBitonal(entry.image)) continue;
    entry.is_lossless ? CompressWithoutLoss(*entry.image) : images.push_back(entry.image);
  }
  // Seven images with a setting of 3 make batches of 3, 3 and 1. The inner max comes before the
  // conversion to size_t, where a negative setting would become huge and put all images into one
  // batch.
  for (std::span<SDF::Obj* const> rest = images; !rest.empty();) {
    const std::size_t count = std::clamp<std::size_t>(std::max(m_share_pages, 1), 1, rest.size());
    try {
      CompressBatch(rest.first(count));
    } catch (const std::exception&) {
      // The images are only larger than they might be.
    }
    rest = rest.subspan(count);
  }
  // Only now do the images have their final lengths, which is what KeepSmaller compares. Entries
  // go even if their coding failed.
  for (; !m_jbig2_images.empty(); m_jbig2_images.pop_back()) KeepSmaller(m_jbig2_images.back());
}

void ImageQueue::CompressBatch(std::span<SDF::Obj* const> images) const {
  // The encoder is made for the largest width and height in the batch, and each page is then added
  // with its own size.
  int max_width = 0, max_height = 0;
  for (SDF::Obj* const stream : images) {
    max_width = std::max(max_width, Image(stream).GetImageWidth());
    max_height = std::max(max_height, Image(stream).GetImageHeight());
  }
  Filters::JBIG2Encoder encoder(max_width, max_height,
                                static_cast<float>(Common::Clip(m_threshold, 0.4, 0.9)));
  for (SDF::Obj* const stream : images)
    encoder.AddPage(ReadSamples(*stream), Image(stream).GetImageWidth(), Image(stream).GetImageHeight());
  const Filters::JBIG2Encoder::Result result = encoder.Encode();

  // Made only after Encode has succeeded, so a failed encoding leaves neither a stray stream nor a
  // changed image. All images of the batch refer to this one object.
  SDF::Obj* const globals = m_doc.CreateIndirectStream(result.globals);
  for (std::size_t i = 0; i < images.size(); ++i) {
    images[i]->SetStreamData(result.pages[i], nullptr);
    images[i]->PutName(SDF::e_Filter, "JBIG2Decode");
    images[i]->PutDict(SDF::e_DecodeParms)->Put("JBIG2Globals", globals);
  }
}

// With 9000 bytes for the image and 7000 for the alternative, the two swap numbers, so references
// to the image now find the smaller one. At equal length there is no swap and the alternative
// goes. The entry is a copy, so changes to the list don't touch it.
void ImageQueue::KeepSmaller(Entry entry) const {
  if (!entry.image || !entry.alternative) return;
  SDF::Indirect* const spare = entry.alternative->GetOwner();
  if (entry.alternative->GetRawStreamLength() < entry.image->GetRawStreamLength())
    m_doc.GetImpl().Swap(entry.image->GetObjNum(), spare->GetObjNum());
  m_doc.GetImpl().FreeObj(spare);
}

}  // namespace flx::PDF
