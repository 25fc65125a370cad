/*
 * Checks images made from raw samples, from image files and streams, and from data that is already
 * encoded, along with their masks and their export. Most tests start from MakeImage, a small RGB
 * picture stored without loss, and ReadSamples decodes an image back to bytes so that a round trip
 * can be compared exactly. Each asynchronous call is waited for with Get before its result is
 * used. The last test feeds in broken input and checks that it is refused.
 */
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/Runtime/Streams.h>

#include "LumoraWinRT/Content/ResourceDoc.h"
#include "Platform/Scratch.h"

namespace folivex::PDF {
namespace {

using ImageTest = LibraryTest;
using ImageHostile = LibraryTest;

// Two rows of red, green and blue.
const std::vector<std::uint8_t> s_samples = {255, 0, 0,   0, 255, 0, 0,   0, 255,
                                             0,   0, 255, 0, 255, 0, 255, 0, 0};

// Flate is lossless. With a lossy filter the decoded bytes could differ from s_samples and the
// exact comparisons would fail.
Ref<SDF::Obj> MakeLosslessHints(const Ref<PDFDoc>& doc) {
  const Ref<SDF::Obj> hints = doc->GetSDFDoc()->CreateIndirectArray();
  hints->PushBackName("Flate");
  return hints;
}

Ref<Image> MakeImage(const Ref<PDFDoc>& doc) {
  return Image::Create(doc->GetSDFDoc(), s_samples, 3, 2, 8, ColorSpace::CreateDeviceRGB(),
                       MakeLosslessHints(doc));
}

// Reads at most 100 bytes, well above the 18 of the largest picture here, and then shrinks the
// buffer to the count that Read returns. A larger test image would be cut off and needs a larger
// buffer.
std::vector<std::uint8_t> ReadSamples(const Ref<Image>& image) {
  std::vector<std::uint8_t> bytes(100);
  const Ref<Filters::IFilter> data = image->GetSDFObj()->GetDecodedStream();
  bytes.resize(Filters::FilterReader::New(data)->Read(bytes));
  return bytes;
}

TEST_F(ImageTest, TellsItsProperties) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Image> image = MakeImage(doc);
  EXPECT_TRUE(image->IsValid());
  EXPECT_EQ(image->GetImageWidth(), 3);
  EXPECT_EQ(image->GetImageHeight(), 2);
  // The size is that of the decoded samples: 3 pixels by 2 rows by 3 components of one byte make
  // 18.
  EXPECT_EQ(image->GetImageDataSize(), 18);
  EXPECT_EQ(image->GetBitsPerComponent(), 8);
  EXPECT_EQ(image->GetComponentNum(), 3);
  EXPECT_EQ(image->GetImageColorSpace()->GetType(), ColorSpaceType::e_device_rgb);
  EXPECT_EQ(image->GetImageRenderingIntent(), RenderingIntent::e_intent_relative_colorimetric);
  EXPECT_FALSE(image->IsImageInterpolate());
  for (const auto& part : {image->GetDecodeArray(), image->GetMask(), image->GetSoftMask()})
    EXPECT_EQ(part, nullptr);
  // The value above is the default for an image without an Intent entry; once the entry is
  // written, the getter follows it.
  image->GetSDFObj()->PutName("Intent", "Saturation");
  EXPECT_EQ(image->GetImageRenderingIntent(), RenderingIntent::e_intent_saturation);
  EXPECT_EQ(ReadSamples(image), s_samples);
}

TEST_F(ImageTest, TakesMasks) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<Image> image = MakeImage(doc);
  // Each row of a one-bit mask starts on a new byte, so 3 pixels take one byte and 2 rows take
  // two. The top three bits count: 0x40 is 010 and 0x80 is 100.
  const std::vector<std::uint8_t> bits = {0x40, 0x80};
  const Ref<Image> mask = Image::CreateImageMask(doc->GetSDFDoc(), bits, 3, 2);
  EXPECT_TRUE(mask->IsImageMask());
  EXPECT_EQ(mask->GetBitsPerComponent(), 1);
  image->SetMask(mask);
  EXPECT_TRUE(image->GetMask()->IsEqual(mask->GetSDFObj()));
  // A colour key mask has a lowest and a highest value for each component, so RGB needs six
  // numbers.
  const Ref<SDF::Obj> colors = doc->GetSDFDoc()->CreateIndirectArray();
  for (int i = 0; i < 6; ++i) colors->PushBackNumber(i);
  image->SetMask(colors);
  EXPECT_EQ(image->GetMask()->Size(), 6u);
  image->SetSoftMask(
      Image::Create(doc->GetSDFDoc(), std::vector<std::uint8_t>(6), 3, 2, 8, ColorSpace::CreateDeviceGray()));
  EXPECT_TRUE(image->GetSoftMask()->IsStream());
  // An image mask cannot be masked itself, and the RGB image serves neither as a stencil nor as a
  // soft mask.
  EXPECT_NE(GetFailure([&] { mask->SetMask(colors); }), S_OK);
  EXPECT_NE(GetFailure([&] { image->SetMask(image); }), S_OK);
  EXPECT_NE(GetFailure([&] { image->SetSoftMask(image); }), S_OK);
}

TEST_F(ImageTest, TravelsThroughFiles) {
  const flx::Scratch scratch;
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<SDF::SDFDoc> target = doc->GetSDFDoc();
  const Ref<Image> image = MakeImage(doc);
  image->ExportAsPng(scratch.Path("a.png"));
  image->ExportAsTiff(scratch.Path("a.tif"));
  // Nothing of a longer file may stay.
  scratch.Write("b.tif", std::string(10'000, 'x'));
  image->ExportAsTiffAsync(StorageFile::New(scratch.Path("b.tif")))->Get();
  image->ExportAsPngAsync(StorageFile::New(scratch.Path("b.png")))->Get();
  // The asynchronous exports must write the same bytes as the direct ones.
  EXPECT_EQ(scratch.Read("b.tif"), scratch.Read("a.tif"));
  EXPECT_EQ(scratch.Read("b.png"), scratch.Read("a.png"));

  const std::string png = scratch.Read("a.png");
  const std::vector<std::uint8_t> bytes(png.begin(), png.end());
  const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New();
  stream->Write(bytes);
  // Covers a path, a buffer, a storage file and a stream. The stream is not rewound after the
  // write, yet the whole picture must come back.
  const Ref<Image> copies[] = {Image::Create(target, scratch.Path("a.tif")), Image::Create(target, bytes),
                               Image::CreateAsync(target, scratch.Path("b.png"))->Get(),
                               Image::CreateAsync(target, stream, MakeLosslessHints(doc))->Get()};
  for (const Ref<Image>& copy : copies) EXPECT_EQ(ReadSamples(copy), s_samples);
}

TEST_F(ImageTest, TakesEncodedData) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  // Three hex pairs give the three gray pixels 0, 255 and 128; the > ends the data.
  const std::string_view text = "00FF80>";
  const std::vector<std::uint8_t> data(text.begin(), text.end());
  const auto create = [&](const auto& source) {
    return Image::Create(doc->GetSDFDoc(), source, 3, 1, 8, ColorSpace::CreateDeviceGray(),
                         ImageInputFormat::e_ascii_hex);
  };
  const Ref<Filters::MemoryFilter> filter = Filters::MemoryFilter::New(0, false);
  const Ref<Filters::FilterWriter> writer = Filters::FilterWriter::New(filter);
  writer->WriteBuffer(data);
  // The writer has to be flushed before the filter is turned round for reading, or buffered bytes
  // could be missing.
  writer->Flush();
  filter->SetAsInputFilter();
  const Ref<Filters::FilterReader> reader = Filters::FilterReader::New(filter);
  for (const Ref<Image>& image : {create(data), create(reader)})
    EXPECT_EQ(ReadSamples(image), (std::vector<std::uint8_t>{0, 255, 128}));
  // A closed reader leads to a null image here, not to a failure.
  reader->Close();
  EXPECT_EQ(Image::CreateImageMask(doc->GetSDFDoc(), reader, 1, 1), nullptr);
}

TEST_F(ImageHostile, RefusesWhatIsNoImage) {
  const flx::Scratch scratch;
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<SDF::SDFDoc> target = doc->GetSDFDoc();
  const Ref<Image> none = Image::New(target->CreateIndirectDict());
  EXPECT_FALSE(none->IsValid());
  // A failed export must leave an existing file as it was, so the image has to be checked before
  // the file is emptied.
  scratch.Write("old.png", "old");
  EXPECT_NE(GetFailure([&] { none->GetImageWidth(); }), S_OK);
  EXPECT_NE(GetFailure([&] { none->ExportAsPng(scratch.Path("old.png")); }), S_OK);
  EXPECT_NE(GetFailure([&] { MakeImage(doc)->SetSoftMask(none); }), S_OK);
  EXPECT_EQ(scratch.Read("old.png"), "old");
  // Assign turns the invalid handle into a valid one.
  none->Assign(MakeImage(doc));
  EXPECT_TRUE(none->IsValid());

  const std::vector<std::uint8_t> too_few(5), no_bytes;
  const Ref<ColorSpace> gray = ColorSpace::CreateDeviceGray();
  // Five bytes are one short in both calls: 3 by 2 gray pixels need 6, and a mask 9 wide needs 2
  // bytes a row, so 6 for 3 rows.
  EXPECT_NE(GetFailure([&] { Image::Create(target, too_few, 3, 2, 8, gray); }), S_OK);
  EXPECT_NE(GetFailure([&] { Image::CreateImageMask(target, too_few, 9, 3); }), S_OK);
  EXPECT_NE(GetFailure([&] { Image::Create(target, no_bytes); }), S_OK);
  EXPECT_NE(GetFailure([&] { Image::Create(target, too_few); }), S_OK);
  const Ref<IRandomAccessStream> empty = InMemoryRandomAccessStream::New();
  EXPECT_NE(GetFailure([&] { Image::CreateAsync(target, empty)->Get(); }), S_OK);
}

}  // namespace
}  // namespace folivex::PDF
