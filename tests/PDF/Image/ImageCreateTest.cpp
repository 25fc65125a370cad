/*
 * Creates images from samples, coded data and PNG files, then checks the stored filter and the
 * samples that come back. SmallDoc holds the compression hints or a colour space as one small
 * object that the tests hand to the Create calls. Some filters are provisional: a queued image
 * gets its final coding while the document is saved, so several tests save first and then look
 * again. ImageQueue holds the JBIG2 images until then and has to cope with objects that change in
 * between.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/ImageEncoding.h"
#include "PDF/Image/ImageQueue.h"
#include "PDF/SmallDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using Filters::ByteVector;
using testing::StrEq;
using testing::ThrowsMessage;

ByteVector GetSamples(const Image& image) { return Filters::ReadAll(*image.GetImageData()); }
// A missing entry gives an empty string, so a comparison with "" tests for absence.
std::string GetEntry(const Image& image, const char* key) {
  const SDF::Obj* const value = image.GetSDFObj()->FindObj(key);
  return value ? SDF::WriteText(*value->GetDirect()) : "";
}
void Save(SDF::SDFDoc& doc) { doc.Save(0, nullptr, "%PDF-1.7"); }

ByteVector MakeRamp(std::size_t size) {
  ByteVector bytes(size);
  // Three neighbours share a value, so RGB samples form a soft run of greys that JPEG changes very
  // little. The value wraps to 0 after 768 bytes.
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i / 3);
  return bytes;
}

// The hints give way to the image: 16 bits, 65501 pixels across or an indexed space end as Flate
// where JPEG was asked for or is the default, and so does JBIG2 with three components. An empty
// filter means that the samples are stored plain.
TEST(ImageCreate, CompressesAsHintedWhereThatFits) {
  const struct {
    const char *hints, *space;
    int width, bpc;
    const char* filter;
  } cases[] = {
      {"null", "/DeviceRGB", 8, 8, "/DCTDecode"},
      {"/Flate", "/DeviceCMYK", 8, 8, "/DCTDecode"},
      {"[/JPEG /Quality 95]", "/DeviceGray", 8, 8, "/DCTDecode"},
      {"[/JPEG]", "/DeviceGray", 8, 16, "/FlateDecode"},
      {"[/JPEG]", "/DeviceGray", 65501, 8, "/FlateDecode"},
      {"null", "[/Indexed /DeviceGray 0 <00>]", 8, 8, "/FlateDecode"},
      {"[/Flate /Level 1]", "/DeviceRGB", 8, 8, "/FlateDecode"},
      {"[/JP2]", "/DeviceRGB", 8, 8, "/JPXDecode"},
      {"[/JPEG2000]", "[/Lab << /WhitePoint [1 1 1] >>]", 8, 8, "/FlateDecode"},
      {"[/TMPPNG]", "/DeviceRGB", 2, 8, "/PNGCompress"},
      {"[/TMPPNG]", "/DeviceRGB", 99, 8, "/PNGCompress"},
      {"[/TMPPNG]", "/DeviceGray", 8, 8, "/DCTDecode"},
      {"/JBIG2", "/DeviceRGB", 8, 1, "/FlateDecode"},
      {"/RAW", "/DeviceGray", 8, 8, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.hints) + c.space);
    SmallDoc source(c.space), target(c.hints);
    const ColorSpace space(source.GetObj());
    const ByteVector samples = MakeRamp(std::size_t{4} * c.width * space.GetComponentNum() * c.bpc / 8);
    const Image image = Image::Create(target.GetDoc(), samples, c.width, 4, c.bpc, space, target.GetObj());
    EXPECT_TRUE(image.IsValid());
    EXPECT_EQ(GetEntry(image, "Filter"), c.filter);
    EXPECT_EQ(image.GetImageColorSpace().GetType(), space.GetType());
    Save(target.GetDoc());
    // /PNGCompress is no filter that PDF defines, so it must be gone once the document is saved.
    EXPECT_NE(GetEntry(image, "Filter"), "/PNGCompress");
    // DCT may change a sample a little; the other filters, JPX included, have to return it
    // exactly.
    const int tolerance = image.GetCompressionKind() == Image::e_dct ? 4 : 0;
    const ByteVector stored = GetSamples(image);
    EXPECT_TRUE(std::equal(stored.begin(), stored.end(), samples.begin(), samples.end(),
                           [&](int a, int b) { return std::abs(a - b) <= tolerance; }));
  }
}

TEST(ImageCreate, SkipsThePaddingOfRows) {
  SmallDoc doc;
  // Three pixels of 4 bits take 2 bytes but the stride is 3, so the 9 is padding. The last row may
  // end without its padding: 5 bytes are enough, not 6.
  const ByteVector rows = {0x12, 0x30, 9, 0x45, 0x60};
  EXPECT_EQ(GetSamples(Image::Create(doc.GetDoc(), rows, 3, 2, 3, 4, ColorSpace::CreateDeviceGray())),
            (ByteVector{0x12, 0x30, 0x45, 0x60}));
}

TEST(ImageCreate, RefusesWrongArguments) {
  SmallDoc doc;
  const ByteVector rows(8);
  const ColorSpace& gray = ColorSpace::CreateDeviceGray();
  const auto is_refused = ThrowsMessage<Common::Exception>(StrEq("Invalid Arguments"));
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), rows, 0, 1, 8, gray); }, is_refused);
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), rows, 1, -1, 8, gray); }, is_refused);
  // A stride of 3 can't hold 4 bytes of pixels. The next call needs 3 * 4 = 12 bytes and has 8.
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), rows, 4, 2, 3, 8, gray); }, is_refused);
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), rows, 4, 3, 4, 8, gray); }, is_refused);
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), rows, 1, 1, 8, ColorSpace(), ImageInputFilter::e_none); },
              ThrowsMessage<Common::Exception>(StrEq("NULL ColorSpace")));
  // No rows at all are accepted, unlike a width of 0.
  EXPECT_TRUE(Image::Create(doc.GetDoc(), {}, 1, 0, 8, gray).IsValid());
}

TEST(ImageCreate, StoresEncodedDataAsTheyAre) {
  SmallDoc doc;
  // Four white pixels and four black ones.
  const ByteVector fax = {0b00110110, 0b11000000};
  // In Group 4 code 001 announces horizontal mode, 1011 is a white run of 4 and 011 a black run of
  // 4; zeros fill the second byte. White decodes to 1, which gives 0xF0.
  const Image image =
      Image::Create(doc.GetDoc(), fax, 8, 1, 1, ColorSpace::CreateDeviceGray(), ImageInputFilter::e_ccitt_g4);
  EXPECT_EQ(Filters::ReadAll(*image.GetSDFObj()->GetRawStream(true)), fax);
  EXPECT_EQ(GetSamples(image), ByteVector{0xF0});
}

TEST(ImageCreate, KeepsTheRowsOfPNGFilesPacked) {
  const struct {
    const char* space;
    int bpc;
  } cases[] = {{"/DeviceRGB", 8}, {"/DeviceRGB", 16}, {"/DeviceGray", 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.space);
    SmallDoc space(c.space), doc("/RAW");
    const ColorSpace colors(space.GetObj());
    const ByteVector samples = MakeRamp(std::size_t{96} * colors.GetComponentNum() * c.bpc);
    const Image image = Image::Create(doc.GetDoc(), samples, 96, 8, c.bpc, colors, doc.GetObj());
    Filters::MemoryFilter png(0, false);
    Filters::FilterWriter writer(png);
    ExportImageAsPNG(image, writer);
    const ByteVector file(png.GetData().begin(), png.GetData().end());

    const SDF::Array quick = MakeQuickFlateHints();
    const Image packed = Image::Create(doc.GetDoc(), file, &quick);
    // The quick hints keep the prediction that PNG applies to rows, and a decoder needs
    // DecodeParms to undo it. Without hints no such entry is written.
    EXPECT_NE(GetEntry(packed, "DecodeParms"), "");
    EXPECT_EQ(GetSamples(packed), samples);
    EXPECT_EQ(GetEntry(Image::Create(doc.GetDoc(), file), "DecodeParms"), "");
  }
}

TEST(ImageCreate, SetsMasks) {
  SmallDoc doc("/RAW");
  const ByteVector alphas = {255, 255, 0, 0, 255, 0, 0, 0, 255};
  Image image = Image::CreateGrayImage(doc.GetDoc(), alphas, 9, 1, 8, doc.GetObj());
  Image stencil = Image::CreateImageMask(doc.GetDoc(), ByteVector{0}, 8, 1);
  EXPECT_EQ(GetEntry(stencil, "ColorSpace"), "");
  const auto is_refused = ThrowsMessage<Common::Exception>(StrEq("Bad params"));
  EXPECT_THAT([&] { image.SetMask(image); }, is_refused);
  EXPECT_THAT([&] { image.SetMask(doc.GetObj()); }, is_refused);
  EXPECT_THAT([&] { stencil.SetSoftMask(image); }, is_refused);

  image.SetSoftMask(Image::CreateGrayImage(doc.GetDoc(), alphas, 9, 1, 8, doc.GetObj()));
  // Opaque alphas turn into 0 bits, which paint, and transparent ones into 1: 255 255 0 0 255 0 0
  // 0 becomes 00110111. The ninth pixel opens a second byte that is padded with zeros.
  image.ConvertSoftMaskToMask(image.GetSoftMask());
  EXPECT_EQ(image.GetSoftMask(), nullptr);
  EXPECT_EQ(GetSamples(Image(image.GetMask())), (ByteVector{0b00110111, 0}));
}

// 33 pixels wide, with a frame on two sides and the same small mark in several places.
ByteVector MakeScan(int mark_count) {
  ByteVector rows(std::size_t{5} * 40, 0xFF);
  // Black is a cleared bit and the leftmost pixel is the highest one: x = 10 clears 0x80 >> 2 =
  // 0x20 in byte 1 of the row.
  const auto paint = [&](int x, int y) { rows[5 * y + x / 8] &= ~(0x80 >> x % 8); };
  for (int i = 0; i < 33 && mark_count > 0; ++i) paint(i, 0), paint(32, i);
  for (int i = 0; i < mark_count; ++i) {
    // At most 15 marks fit: the last one, i = 14, reaches y = 4 + 4 * 8 + 3 = 39, the bottom row.
    for (const auto& [x, y] : {std::pair{0, 0}, {0, 1}, {0, 2}, {1, 2}, {2, 2}, {2, 3}})
      paint(i % 3 * 9 + x, 4 + i / 3 * 8 + y);
  }
  return rows;
}

TEST(ImageQueue, CodesBatchesOfScansAtTheSave) {
  SmallDoc doc("[/JBIG2 /Threshold 7 /SharePages 2]");
  std::vector<Image> images;
  const int mark_counts[] = {5, 1, 0, 0, 12};
  for (const int count : mark_counts)
    images.push_back(Image::CreateImageMask(doc.GetDoc(), MakeScan(count), 33, 40, doc.GetObj()));
  EXPECT_EQ(images[0].GetCompressionKind(), Image::e_flate);
  Save(doc.GetDoc());

  std::set<const SDF::Obj*> globals;
  for (std::size_t i = 0; i < images.size(); ++i) {
    ASSERT_EQ(images[i].GetCompressionKind(), Image::e_jbig2);
    globals.insert(images[i].GetSDFObj()->FindObj("DecodeParms")->FindObj("JBIG2Globals"));
    EXPECT_EQ(GetSamples(images[i]), MakeScan(mark_counts[i])) << i;
  }
  // With two pages to share, five images form batches of 2 + 2 + 1, so three different values turn
  // up. A missing entry would be null and count as one value too.
  EXPECT_EQ(globals.size(), 3U);
}

TEST(ImageQueueHostile, FollowsWhatHappensToQueuedImages) {
  SmallDoc small("/JBIG2");
  SDF::SDFDoc& doc = small.GetDoc();
  const auto create = [&] {
    return Image::CreateGrayImage(doc, MakeScan(4), 33, 40, 1, small.GetObj()).GetSDFObj();
  };
  SDF::Obj *const freed = create(), *const changed = create();
  doc.GetImpl().FreeObj(doc.GetImpl().GetObj(freed->GetObjNum()));
  // The dictionary no longer describes the 1-bit samples that were queued, so the save must leave
  // this image as Flate.
  changed->PutNumber("BitsPerComponent", 2);
  // As an optimizer does: the new image takes the number of the old, which comes back if it is smaller.
  const auto replace = [&](std::size_t old_size) {
    SDF::Obj *const old = doc.CreateIndirectStream(ByteVector(old_size)), *const replacement = create();
    ImageQueue::Of(doc).SetAlternative(*replacement, *old);
    // The pointers stay with their numbers: from here on "old" reads as the new image and
    // "replacement" as the old stream.
    doc.GetImpl().Swap(old->GetObjNum(), replacement->GetObjNum());
    return std::pair(old, replacement);
  };
  const auto [tiny, spare] = replace(3);
  SDF::Obj* const large = replace(9999).first;
  Save(doc);
  EXPECT_EQ(Image(changed).GetCompressionKind(), Image::e_flate);
  // Three bytes are less than the JBIG2 data, so the old stream returns to its number and the
  // spare object is freed. Against 9999 bytes the new image wins.
  EXPECT_EQ(tiny->GetRawStreamLength(), 3U);
  EXPECT_TRUE(spare->IsFree());
  EXPECT_EQ(Image(large).GetCompressionKind(), Image::e_jbig2);
}

}  // namespace
}  // namespace flx::PDF
