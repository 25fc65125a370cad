/*
 * Checks the JPEG 2000 decoder and encoder by round trips through memory. Encode builds an image
 * with OpenJPEG from a Layout and a function of component, column and row; Decode drains a
 * JPXDecode over those bytes and returns its rows. The tests compare the rows with values worked
 * out from the same function, for reduced sizes, colours, raw samples, palettes and tiles.
 * JPXCompress is tested through the same Decode. The hostile tests feed broken or oversized data
 * and expect a Common::Exception or a recorded failure.
 */
#include <gtest/gtest.h>
#include <openjpeg.h>

#include <functional>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/Raster/JP2Streams.h"
#include "Filters/Raster/JPXDecode.h"
#include "Filters/Raster/JPXEncode.h"

namespace flx::Filters {

namespace {

// dx and dy are the distances between samples on the image's grid, so 2 halves a direction. A
// nonzero alpha marks the component as opacity.
struct Component {
  std::uint32_t depth = 8;
  bool is_signed = false;
  std::uint32_t dx = 1, dy = 1;
  std::uint16_t alpha = 0;
};

// The defaults give a 4 by 2 picture at the grid's origin, coded as one tile. With is_file unset
// the result is a bare codestream without the boxes of a JP2 file.
struct Layout {
  std::uint32_t width = 4, height = 2;
  std::vector<Component> components;
  OPJ_COLOR_SPACE color_space = OPJ_CLRSPC_SRGB;
  std::uint32_t x0 = 0, y0 = 0;
  std::uint32_t tile_size = 0;
  bool is_file = true;
};

// Encodes what the function gives for a component and a pixel of it.
ByteVector Encode(const Layout& layout, const std::function<int(int, int, int)>& sample) {
  std::vector<opj_image_cmptparm_t> parameters;
  for (const Component& c : layout.components) {
    opj_image_cmptparm_t p{};
    p.dx = c.dx, p.dy = c.dy, p.prec = c.depth, p.sgnd = c.is_signed;
    p.x0 = layout.x0, p.y0 = layout.y0;
    // A component has samples where the grid position is a multiple of dx, so its width is the
    // rounded-up end less the rounded-up start. With x0 = 3, width = 3 and dx = 2 that is 3 - 2 =
    // 1 sample, not 2.
    p.w = (layout.x0 + layout.width + c.dx - 1) / c.dx - (layout.x0 + c.dx - 1) / c.dx;
    p.h = (layout.y0 + layout.height + c.dy - 1) / c.dy - (layout.y0 + c.dy - 1) / c.dy;
    parameters.push_back(p);
  }
  const auto count = static_cast<OPJ_UINT32>(parameters.size());
  const JP2Image image(opj_image_create(count, parameters.data(), layout.color_space));
  // opj_image_create takes the sizes of the components but leaves the area of the image itself to
  // the caller.
  image->x0 = layout.x0, image->y0 = layout.y0;
  image->x1 = layout.x0 + layout.width, image->y1 = layout.y0 + layout.height;
  for (OPJ_UINT32 i = 0; i < count; ++i) {
    // The alpha mark isn't part of the creation parameters either, so it must be set before the
    // encoder is set up.
    image->comps[i].alpha = layout.components[i].alpha;
    for (OPJ_UINT32 p = 0; p < parameters[i].w * parameters[i].h; ++p)
      image->comps[i].data[p] = sample(static_cast<int>(i), static_cast<int>(p % parameters[i].w),
                                       static_cast<int>(p / parameters[i].w));
  }
  opj_cparameters_t coding;
  opj_set_default_encoder_parameters(&coding);
  // One quality layer with the rate left at its default of 0 discards nothing, and the default
  // wavelet is reversible. The exact comparisons below depend on this.
  coding.tcp_numlayers = 1;
  coding.cp_disto_alloc = 1;
  // Reducing by 2 needs at least three resolutions, so the larger pictures get five. A picture of
  // 4 by 2 is too small to be halved that often.
  coding.numresolution = std::min(layout.width, layout.height) < 100 ? 1 : 5;
  if (layout.tile_size) {
    coding.tile_size_on = OPJ_TRUE;
    coding.cp_tdx = coding.cp_tdy = static_cast<int>(layout.tile_size);
  }
  MemoryFilter file(0, false);
  LumoraJP2OutputFilter output(file);
  const JP2Codec codec(opj_create_compress(layout.is_file ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K));
  // The library requires this order of calls, and && stops at the first that fails.
  EXPECT_TRUE(opj_setup_encoder(codec.get(), &coding, image.get()) &&
              opj_start_compress(codec.get(), image.get(), output.GetStream()) &&
              opj_encode(codec.get(), output.GetStream()) &&
              opj_end_compress(codec.get(), output.GetStream()));
  // The output has to be finished before the bytes are taken from the memory behind it.
  output.Finish();
  return {file.GetData().begin(), file.GetData().end()};
}

// With has_decode_array the samples come out as they are coded, without it a component_count of 0
// renders them as RGB. The last check makes sure that a drained filter stays at its end instead of
// starting again.
ByteVector Decode(const ByteVector& data, int component_count = 0, int bits = 8,
                  bool has_decode_array = false, bool four_byte_pixels = false) {
  JPXDecode filter(Source(data, 1000), component_count, four_byte_pixels, bits, has_decode_array);
  ByteVector rows = ReadAll(filter);
  EXPECT_EQ(filter.Process(), 0u);
  return rows;
}

// One value for each component, the same in all pixels.
std::function<int(int, int, int)> Plain(std::vector<int> values) {
  // The values are captured by copy because the returned function outlives the argument.
  return [values](int component, int, int) { return values[static_cast<std::size_t>(component)]; };
}

const Component s_plain;
// Half the samples in each direction, so a quarter of them in total, as is usual for the colour
// parts of YCC.
const Component s_quarter{.dx = 2, .dy = 2};

}  // namespace

TEST(JPXDecode, ReducesWhereverTheImageLiesOnTheGrid) {
  // The sizes aren't multiples of 4. The second image starts off the origin: its own reduced grid
  // has 204 / 4 = 51 less 3 / 4 rounded up = 1, so 50 columns, yet 51 are expected. The third has
  // a component of 51 by 50 samples on a grid of 101 by 100.
  const Layout layouts[] = {
      {.width = 201, .height = 150, .components = {{}}},
      {.width = 201, .height = 153, .components = {{}}, .x0 = 3, .y0 = 5, .tile_size = 64},
      {.width = 101, .height = 100, .components = {{.dx = 2, .dy = 2}}},
  };
  for (const Layout& layout : layouts) {
    // A slope of one half keeps the values below 256 and survives the smoothing of a reduction. A
    // reduced pixel at column i and row j stands for 4i and 4j, so its value is near (4i + 4j) / 2
    // = 2 (i + j).
    const ByteVector file = Encode(layout, [](int, int x, int y) { return (x + y) / 2; });
    JPXDecode decoder(std::make_unique<ExtBufInputFilter>(file), 1, false, 8, false);
    // The full size is read before Reduce, since the expected size is derived from it.
    const auto [full_width, full_height, components] = decoder.GetLayout();
    ASSERT_EQ(decoder.Reduce(2), 2);
    ByteVector samples;
    FilterReader(decoder).ReadAll(samples);
    // Sizes round up: 201 columns become 204 / 4 = 51 and 150 rows become 153 / 4 = 38.
    const std::size_t width = (full_width + 3) / 4, height = (full_height + 3) / 4;
    ASSERT_EQ(samples.size(), width * height);
    for (std::size_t i = 0; i < samples.size(); ++i)
      ASSERT_NEAR(samples[i], 2 * (i % width + i / width), 5) << i;
  }
}

TEST(JPXDecode, GivesUpWhenCancelled) {
  const ByteVector file =
      Encode({.width = 201, .height = 150, .components = {{}}}, [](int, int x, int) { return x; });
  JPXDecode decoder(std::make_unique<ExtBufInputFilter>(file), 1, false, 8, false);
  decoder.Reduce(1);
  const std::atomic<bool> cancel = true;
  // The flag is already true when the first data is asked for, so the decoder must report an end
  // without an exception.
  decoder.SetCancelFlag(&cancel);
  EXPECT_EQ(decoder.Size(), 0U);
}

TEST(JPXDecode, RendersColors) {
  const Component alpha{.alpha = 1};
  // The expected bytes follow from simple sums. 16 bits of 0x8080 shrink to 128, 4 bits of 5 grow
  // to 5 * 17 = 85, and signed samples move up by 128. An alpha of 51 is a fifth, so 100 on white
  // gives 20 + 204 = 224. In CMYK a black of 204 leaves 255 - 204 = 51.
  const struct {
    const char* name;
    Layout layout;
    std::vector<int> samples;
    ByteVector pixel;
    // Four unmarked components are read as CMYK when the caller asks for 4. The other cases leave
    // the choice to the decoder with 0.
    int component_count = 0;
  } cases[] = {
      {"RGB", {.components = {s_plain, s_plain, s_plain}}, {10, 200, 30}, {10, 200, 30}},
      {"bare codestream",
       {.components = {s_plain, s_plain, s_plain}, .is_file = false},
       {10, 200, 30},
       {10, 200, 30}},
      {"gray", {.components = {s_plain}, .color_space = OPJ_CLRSPC_GRAY}, {77}, {77, 77, 77}},
      {"more and less depth",
       {.components = {{.depth = 16}, {.depth = 1}, {.depth = 4}}},
       {0x8080, 1, 5},
       {128, 255, 85}},
      {"signed",
       {.components = {{.is_signed = true}, {.is_signed = true}, {.is_signed = true}}},
       {-128, 0, 127},
       {0, 128, 255}},
      {"YCC",
       {.components = {s_plain, s_plain, s_plain}, .color_space = OPJ_CLRSPC_SYCC},
       {76, 85, 255},
       {254, 0, 0}},
      {"YCC with less colour",
       {.components = {s_plain, s_quarter, s_quarter}, .color_space = OPJ_CLRSPC_UNSPECIFIED},
       {76, 85, 255},
       {254, 0, 0}},
      {"alpha on white",
       {.components = {s_plain, s_plain, s_plain, alpha}},
       {0, 255, 100, 51},
       {204, 255, 224}},
      {"gray and alpha on white",
       {.components = {s_plain, alpha}, .color_space = OPJ_CLRSPC_GRAY},
       {0, 51},
       {204, 204, 204}},
      {"CMYK for a colour space of four",
       {.components = {s_plain, s_plain, s_plain, s_plain}, .color_space = OPJ_CLRSPC_UNSPECIFIED},
       {255, 0, 51, 0},
       {0, 255, 204},
       4},
      {"black of CMYK",
       {.components = {s_plain, s_plain, s_plain, s_plain}, .color_space = OPJ_CLRSPC_UNSPECIFIED},
       {0, 0, 0, 204},
       {51, 51, 51},
       4},
  };
  for (const auto& c : cases) {
    ByteVector expected;
    // The layouts of the table keep the default size, so the one pixel is repeated 4 * 2 times.
    for (int i = 0; i < 4 * 2; ++i) expected.insert(expected.end(), c.pixel.begin(), c.pixel.end());
    EXPECT_EQ(Decode(Encode(c.layout, Plain(c.samples)), c.component_count), expected) << c.name;
  }
  const ByteVector with_alpha = Encode(
      {.width = 1, .height = 1, .components = {s_plain, s_plain, s_plain, alpha}}, Plain({1, 2, 3, 4}));
  // Pixels of four bytes keep their alpha, and the colours aren't blended with white.
  EXPECT_EQ(Decode(with_alpha, 0, 8, false, true), (ByteVector{1, 2, 3, 4}));
  // Here the last argument says that the colours are already multiplied by alpha, so only the
  // white is added: 1 + (255 - 4) = 252. Multiplying again would give about 251 for each of the
  // three.
  JPXDecode premultiplied(Source(with_alpha), 3, false, 8, false, true);
  EXPECT_EQ(ReadAll(premultiplied), (ByteVector{252, 253, 254}));
}

TEST(JPXDecode, DeliversSamples) {
  // The value tells where a sample comes from: 112 is component 1, row 1, column 2.
  const auto coordinates = [](int component, int x, int y) { return 100 * component + 10 * y + x; };
  // Components of other sizes are fitted to the first. If the first has 2 by 1 samples, the
  // full-sized second gives its columns 0 and 2, so 100 and 102. If the second is the smaller one,
  // its samples are repeated: 100, 100, 101, 101.
  const struct {
    const char* name;
    Layout layout;
    // A count of -1 asks for all components, and 0 bits keep the depth of the samples. Otherwise
    // they are scaled and rounded: in 8 bits the 16-bit values 200, 300 and 400 become 1, 1 and 2,
    // and in one bit 0 to 3 become 0, 0, 1, 1.
    int component_count, bits;
    // Samples are interleaved by pixel, and each takes a whole byte even if it has fewer bits.
    ByteVector rows;
  } cases[] = {
      {"gray", {.components = {s_plain}, .color_space = OPJ_CLRSPC_GRAY}, 1, 8, {0, 1, 2, 3, 10, 11, 12, 13}},
      {"alpha is dropped",
       {.components = {s_plain, {.alpha = 1}}, .color_space = OPJ_CLRSPC_GRAY},
       1,
       8,
       {0, 1, 2, 3, 10, 11, 12, 13}},
      {"two colours",
       {.width = 2, .height = 2, .components = {s_plain, s_plain}},
       2,
       8,
       {0, 100, 1, 101, 10, 110, 11, 111}},
      {"all components",
       {.width = 1,
        .height = 1,
        .components = {s_plain, s_plain, {.depth = 16}, {.depth = 16}, {.depth = 16}}},
       -1,
       8,
       {0, 100, 1, 1, 2}},
      {"fewer bits", {.width = 4, .height = 1, .components = {{.depth = 2}}}, 1, 1, {0, 0, 1, 1}},
      {"their own bits", {.width = 4, .height = 1, .components = {{.depth = 4}}}, 1, 0, {0, 1, 2, 3}},
      {"other sizes", {.width = 4, .height = 2, .components = {s_quarter, s_plain}}, 2, 8, {0, 100, 1, 102}},
      {"larger first component",
       {.width = 4, .height = 1, .components = {s_plain, s_quarter}},
       2,
       8,
       {0, 100, 1, 100, 2, 101, 3, 101}},
      {"off the origin",
       {.width = 3, .height = 1, .components = {s_plain, s_quarter}, .x0 = 3, .y0 = 2},
       2,
       8,
       {0, 100, 1, 100, 2, 100}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Decode(Encode(c.layout, coordinates), c.component_count, c.bits, true), c.rows) << c.name;
}

TEST(JPXDecode, AppliesPalettes) {
  // The samples 0 and 1 stand for two colours; the boxes say so at the end of the file's header.
  const ByteVector boxes = {0, 0, 0, 20, 'p', 'c', 'l', 'r', 0, 2, 3, 7, 7, 7, 10, 20, 30, 200, 210, 220,
                            0, 0, 0, 20, 'c', 'm', 'a', 'p', 0, 0, 1, 0, 0, 0, 1,  1,  0,  0,   1,   2};
  for (const std::uint32_t height : {2, 1500}) {
    const Layout layout{.width = 3000, .height = height, .components = {s_plain}};
    ByteVector file = Encode(layout, [](int, int x, int) { return x % 2; });
    const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
    // The type of a box follows its length of four bytes. So header - 1 is the lowest byte of the
    // header box's length, and the codestream box starts 4 bytes before its name.
    const std::size_t header = text.find("jp2h");
    const std::size_t codestream = text.find("jp2c") - 4;
    // The header box grows by the 40 inserted bytes. Changing one byte is enough as long as the
    // sum stays below 256.
    file[header - 1] = static_cast<std::uint8_t>(file[header - 1] + boxes.size());
    // The insertion may move the bytes that text refers to, so both offsets are taken before it.
    file.insert(file.begin() + static_cast<std::ptrdiff_t>(codestream), boxes.begin(), boxes.end());

    ByteVector colors, numbers;
    // Columns alternate between the samples 0 and 1, so each step adds two pixels.
    for (std::uint32_t i = 0; i < 3000 * height; i += 2) {
      colors.insert(colors.end(), {10, 20, 30, 200, 210, 220});
      numbers.insert(numbers.end(), {0, 1});
    }
    EXPECT_TRUE(Decode(file) == colors) << height;
    EXPECT_TRUE(Decode(file, 3, 8, true) == colors) << height;
    // A caller that wants one component gets the indices, not the colours.
    EXPECT_TRUE(Decode(file, 1) == numbers) << height;
    std::uint32_t component_count = 0, other = 0;
    EXPECT_TRUE(JPXGetImageInfo(*Source(file), other, other, component_count, other));
    // One component is coded, but the palette turns it into three, and that is the number to
    // report.
    EXPECT_EQ(component_count, 3u);
  }
}

TEST(JPXDecode, JoinsBands) {
  const auto sample = [](int component, int x, int y) { return (x + y / 4 + component * 50) & 255; };
  // Tiles of 300 don't divide the width of 1000, so the last column of tiles is 100 wide. Tiles of
  // 1500 are wider than the image, and 0 sets no tile size.
  for (const std::uint32_t tile_size : {0, 300, 1500}) {
    const Layout layout{
        .width = 1000, .height = 1500, .components = {s_plain, s_plain, s_plain}, .tile_size = tile_size};
    const ByteVector data = Encode(layout, sample);
    // Three unsigned components of 8 bits need no conversion, so rendered and raw rows must be
    // equal.
    for (const bool raw : {false, true}) {
      const ByteVector rows = Decode(data, 3, 8, raw);
      ASSERT_EQ(rows.size(), 1000u * 1500 * 3);
      // Differences are counted, so that a failure gives one message instead of up to 4.5 million.
      std::size_t wrong = 0;
      for (std::size_t i = 0; i < rows.size(); ++i)
        wrong += rows[i] !=
                 sample(static_cast<int>(i % 3), static_cast<int>(i / 3 % 1000), static_cast<int>(i / 3000));
      EXPECT_EQ(wrong, 0u) << tile_size << ' ' << raw;
    }
  }
}

TEST(JPXDecode, ReadsImageInfo) {
  // Starting at 1 shows that each value is really written.
  std::uint32_t width = 1, height = 1, component_count = 1, bit_depth = 1;
  Layout layout{.width = 5, .height = 3, .components = {{.depth = 12}, s_plain, s_plain}};
  const ByteVector file = Encode(layout, Plain({0, 0, 0}));
  for (const bool seeks : {false, true}) {
    const std::unique_ptr<Filter> input =
        seeks ? std::make_unique<ExtBufInputFilter>(file) : Source(file, 10);
    EXPECT_TRUE(JPXGetImageInfo(*input, width, height, component_count, bit_depth));
    // The depth of 12 is that of the first component, though the others have 8.
    EXPECT_EQ((std::vector{width, height, component_count, bit_depth}), (std::vector{5u, 3u, 3u, 12u}));
  }
  // A bare codestream can be decoded, but its information is refused like that of data that is no
  // image.
  layout.is_file = false;
  for (const ByteVector& data : {Encode(layout, Plain({0, 0, 0})), ByteVector{1, 2, 3}, ByteVector{}}) {
    EXPECT_FALSE(JPXGetImageInfo(*Source(data), width, height, component_count, bit_depth));
    // The variables still hold 5, 3, 3 and 12 at first, so a failing call must reset them.
    EXPECT_EQ(width + height + component_count + bit_depth, 0u);
  }
}

TEST(JPXCompress, IsLossless) {
  const struct {
    int color_kind, component_count;
    // The length of 11 is given because the text contains zero bytes, at the first of which it
    // would otherwise end.
    std::string_view color_box;
  } cases[] = {
      {0, 1, {"colr\x01\0\0\0\0\0\x11", 11}}, {1, 2, {"colr\x01\0\0\0\0\0\x11", 11}},
      {2, 3, {"colr\x01\0\0\0\0\0\x10", 11}}, {3, 4, {"colr\x01\0\0\0\0\0\x10", 11}},
      {4, 4, {"colr\x01\0\0\0\0\0\x0C", 11}},
  };
  for (const auto& c : cases) {
    for (const int size : {1, 2, 70}) {
      // Each row is followed by a byte that isn't part of the image.
      ByteVector input, pixels;
      for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size * c.component_count; ++x) {
          pixels.push_back(static_cast<std::uint8_t>(x * 31 + y * y));
          input.push_back(pixels.back());
        }
        // The stride passed below is one larger than the row. A 99 among the decoded pixels would
        // mean that the stride was ignored.
        input.push_back(99);
      }
      ExtBufInputFilter source(input);
      FilterReader reader(source);
      std::unique_ptr<Filter> out;
      JPX::JPXCompress(out, reader, size, size, size * c.component_count + 1, c.color_kind, 0,
                       c.component_count);
      // The span refers to memory of the filter in out, which therefore has to live until the
      // checks are done.
      const std::span<const std::uint8_t> file = dynamic_cast<MemoryFilter&>(*out).GetData();
      // Raw samples are compared, since rendering would blend alpha and convert CMYK.
      EXPECT_EQ(Decode({file.begin(), file.end()}, c.component_count, 8, true), pixels)
          << c.color_kind << ' ' << size;
      const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
      EXPECT_NE(text.find(c.color_box), std::string_view::npos) << c.color_kind;
    }
  }
}

TEST(JPXCompress, RefusesImpossibleImages) {
  ExtBufInputFilter source({});
  FilterReader reader(source);
  std::unique_ptr<Filter> out;
  try {
    JPX::JPXCompress(out, reader, 0, 5, 0, 2, 0, 3);
    ADD_FAILURE();
  } catch (const Common::Exception& e) {
    // The text is the same as the decoder's, so the function and the source file are what tell the
    // two apart.
    EXPECT_EQ(e.GetMessage(), "JPXDecode: An error occurred reading the image");
    EXPECT_EQ(e.GetFunction(), "flx::Filters::JPX::JPXErrorHandler::flush");
    EXPECT_EQ(e.GetSourceFile(), "JPXEncode");
  }
}

TEST(JPXDecodeHostile, RefusesWhatIsNoImage) {
  for (const int component_count : {0, 1}) {
    for (const ByteVector& data : {ByteVector{}, Bytes("not an image at all"),
                                   ByteVector{0, 0, 0, 12, 'j', 'P', ' ', ' ', 13, 10, 135, 10}}) {
      // Decode builds the filter and also reads it, so the exception may come from either step.
      try {
        Decode(data, component_count);
        ADD_FAILURE();
      } catch (const Common::Exception& e) {
        EXPECT_EQ(e.GetMessage(), "JPXDecode: An error occurred reading the image");
        EXPECT_EQ(e.GetFunction(), "flx::Filters::JPXErrorHandler::put_text");
      }
    }
    // Nothing is read here, so the constructor itself has to refuse a missing input.
    EXPECT_THROW(JPXDecode(nullptr, component_count, false, 8, false), Common::Exception);
  }
}

// Whoever puts the result in place of the image must know that rows are missing.
TEST(JPXDecodeHostile, RemembersThatMemoryRanOut) {
  // In a bare codestream the sizes lie at fixed offsets: 8 and 12 for the image, 24 and 28 for the
  // tile, with the high byte first.
  ByteVector data = Encode({.components = {s_plain, s_plain, s_plain}, .is_file = false}, Plain({1, 2, 3}));
  // The data is captured by reference, so the second call sees the changed sizes.
  const auto decode = [&data] {
    JPXDecode decoder(Source(data), 3, false, 8, false);
    const std::size_t size = ReadAll(decoder).size();
    return std::pair(size, decoder.HasFailed());
  };
  EXPECT_EQ(decode(), std::pair(std::size_t{4 * 2 * 3}, false));
  // The size of the image and that of its one tile: a million pixels each way.
  for (const std::size_t offset : {8, 12, 24, 28}) data[offset + 1] = 0x0F, data[offset + 2] = 0x42;
  // Running out of memory throws nothing: the data just ends, and HasFailed is the sign of it.
  EXPECT_EQ(decode(), std::pair(std::size_t{0}, true));
}

TEST(JPXDecodeHostile, SurvivesDamage) {
  const auto sample = [](int component, int x, int y) { return (x * x + y * 3 + component * 50) & 255; };
  const ByteVector file = Encode(
      {.width = 60, .height = 50, .components = {s_plain, s_quarter, s_plain, {.alpha = 1}}, .tile_size = 40},
      sample);
  // A fixed start makes the damage the same in each run, so a failure can be repeated.
  std::uint32_t random = 1;
  // The low bits of such a generator repeat quickly, so the lowest eight are dropped.
  const auto next = [&random] { return (random = random * 1664525 + 1013904223) >> 8; };
  for (int i = 0; i < 400; ++i) {
    ByteVector data = file;
    // Even rounds cut the file, perhaps down to nothing, and odd rounds overwrite one or three
    // bytes, so no round is left without damage.
    if (i % 2 == 0) data.resize(next() % data.size());
    // Damage in the headers is the most dangerous.
    for (int changes = i % 4; changes > 0 && !data.empty(); --changes)
      data[next() % std::min<std::size_t>(data.size(), i % 3 ? 300 : 100000)] =
          static_cast<std::uint8_t>(next());
    try {
      JPXDecode filter(Source(data, 1000), i % 5, false, 8, i % 7 == 0);
      std::uint64_t total = 0;
      // A damaged header may promise a gigantic image, so reading stops after 16 MiB.
      for (std::uint64_t size = filter.Size(); size > 0 && total < 1 << 24; size = filter.Size()) {
        filter.Consume(size);
        total += size;
      }
    } catch (const Common::Exception&) {
      // Not every header can be read.
    }
  }
}

}  // namespace flx::Filters
