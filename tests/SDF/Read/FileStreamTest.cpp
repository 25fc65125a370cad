/*
 * Checks how the streams of a document are created, replaced, measured, decoded, enciphered and
 * written. Most tests build a small PDF in memory with MakeFile, open it, fetch object 1 and
 * compare its decoded or written bytes with what went in. The NewStream tests start from an empty
 * document and run twice, with the stream cache on disk and in memory. MessageOf turns an
 * exception into its text, so failures can be compared like results. The temporary path is global,
 * so a test that sets it has to reset it before it ends.
 */
#include "SDF/Read/FileStream.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "Common/Exception.h"
#include "Common/MessageOf.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/Predictors.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/Raster/JPXEncode.h"
#include "Filters/Raster/PNGCompress.h"
#include "PDF/Lumora.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/Parser.h"
#include "SDF/SaveRecord.h"
#include "SDF/Security/StdSecurityHandler.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// The span only points into the text and owns nothing, so the text has to live as long as anything
// reads through the span.
std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Takes the filter over and destroys it on return, so a caller that needs the filter afterwards
// cannot use this.
std::string ReadAll(std::unique_ptr<Filters::Filter> filter) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*filter).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

// The encoder passes its output on to next, so Flate(Flate()) compresses the data twice.
std::unique_ptr<Filters::Filter> Flate(std::unique_ptr<Filters::Filter> next = nullptr) {
  return std::make_unique<Filters::FlateEncode>(std::move(next));
}

// A file whose object 1 is a stream: the entries of its dictionary, and all from the data to the next object.
std::string MakeFile(const std::string& entries, const std::string& rest, const std::string& trailer = "") {
  std::string file = "%PDF-1.7\n";
  // Each offset is taken just before its object is appended, since the cross-reference table must
  // point at the first digit of "1 0 obj" and "2 0 obj". The caller's rest has to bring its own
  // "endstream" and "endobj", or leave them out on purpose.
  const std::size_t offset = file.size();
  file += "1 0 obj\n<<" + entries + ">>\nstream\n" + rest;
  const std::size_t catalog = file.size();
  file += "2 0 obj\n<</Type/Catalog>>\nendobj\n";
  const std::size_t xref = file.size();
  char lines[64];
  // A table line has exactly 20 bytes: 10 digits, a space, 5 digits, a space, the letter and a
  // two-byte line end. Two lines and the closing zero take 41 of the 64 bytes.
  std::snprintf(lines, sizeof lines, "%010zu 00000 n\r\n%010zu 00000 n\r\n", offset, catalog);
  file += "xref\n0 3\n0000000000 65535 f\r\n" + std::string(lines) + "trailer\n<</Size 3/Root 2 0 R" +
          trailer + ">>\nstartxref\n" + std::to_string(xref) + "\n%%EOF\n";
  return file;
}

// The parameter says whether new stream data may be cached on disk, and every test here must give
// the same results either way.
class NewStream : public testing::TestWithParam<bool> {
protected:
  NewStream() {
    // The path is set before any test body creates a stream, so cache files land in the scratch
    // directory and not in the system's own.
    Lumora::SetTempPath(UString(m_scratch.Path(""), UString::e_utf8));
    doc.GetImpl().EnableDiskCaching(GetParam());
  }
  ~NewStream() override { Lumora::SetTempPath(UString()); }

  Scratch m_scratch;
  // Declared after m_scratch and so destroyed before it: the document lets go of its cache while
  // the directory still exists.
  SDFDoc doc;
};
INSTANTIATE_TEST_SUITE_P(, NewStream, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnDisk" : "InMemory"; });

// The three streams cover data without a filter, behind two filters, and no data at all. Even the
// empty one must give a reader that ends at once, not a null pointer.
TEST_P(NewStream, StoresData) {
  Obj* const plain = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("some data"), nullptr);
  Obj* const twice = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("more data"), Flate(Flate()));
  Obj* const empty = FileStream::CreateIndirectStream(doc.GetImpl(), {}, nullptr);
  EXPECT_TRUE(plain->IsIndirect() && plain->IsNewStream() && plain->IsModified());
  EXPECT_EQ(plain->FindObj(e_Filter), nullptr);
  EXPECT_EQ(plain->FindObj(e_Length)->GetNumber(), 9);
  EXPECT_EQ(ReadAll(plain->GetDecodedStream()), "some data");
  // One name is listed for each encoder in the chain, so a reader can undo them one after the
  // other.
  EXPECT_EQ(WriteText(*twice->FindObj(e_Filter)), "[/FlateDecode /FlateDecode]");
  EXPECT_EQ(ReadAll(twice->GetDecodedStream()), "more data");
  // With true, compression is left in place. 'x' is 0x78, the usual first byte of zlib data, which
  // "more data" could not begin with.
  EXPECT_EQ(ReadAll(twice->GetDecodedStream(true)).substr(0, 1), "x");
  EXPECT_EQ(ReadAll(empty->GetDecodedStream()), "");
  EXPECT_EQ(empty->GetRawStreamLength(), 0u);
}

// New data without an encoder must also remove the old Filter entry and correct Length, while
// unrelated entries such as Type stay.
TEST_P(NewStream, ReplacesData) {
  Obj* const stream = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("old data"), Flate());
  stream->PutName(e_Type, e_XObject);
  // Opened before the data are replaced and read only afterwards, so the old bytes have to outlive
  // the change for as long as this reader exists.
  const std::unique_ptr<Filters::Filter> reader = stream->GetRawStream(true);
  const std::uint64_t old_length = stream->GetRawStreamLength();
  stream->SetStreamData(Bytes("new"), nullptr);
  EXPECT_EQ(WriteText(static_cast<FileStream*>(stream->GetDirect())->GetDict()),
            "<</Length 3/Type/XObject>>");
  EXPECT_EQ(ReadAll(stream->GetDecodedStream()), "new");
  // Whoever reads the old data can finish.
  EXPECT_EQ(reader->Size(), old_length);
  EXPECT_EQ(*reader->Begin(), 'x');
}

TEST_P(NewStream, KeepsOldDataWhenEncodingFails) {
  // An encoder that accepts nothing, as Process returns 0. It bears the name of a known filter, so
  // the call fails while encoding and not already at the check of names.
  class Full final : public Filters::BufFilter {
  public:
    Full() : BufFilter(nullptr, 4, false) {}
    const char* GetName() const override { return "FlateDecode"; }
    void Flush() override {}
    std::uint64_t Process() override { return 0; }
  };
  Obj* const stream = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("old data"), Flate());
  // The failure comes after encoding has begun, so the stream may switch to the new data only once
  // they are complete.
  EXPECT_EQ(MessageOf([&] { stream->SetStreamData(Bytes("new data"), std::make_unique<Full>()); }),
            "Output stream is corrupt");
  EXPECT_EQ(ReadAll(stream->GetDecodedStream()), "old data");
}

TEST_P(NewStream, RefusesFiltersThatNoReaderKnows) {
  // Makes a new filter for each call, because both functions under test take ownership of what
  // they get.
  const auto make_memory = [] { return std::make_unique<Filters::MemoryFilter>(0, false); };
  const char* const message = "No reader could decode the data of this filter: MemoryFilter";
  Obj* const stream = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("old data"), Flate());
  // MemoryFilter stores bytes but stands for no decoder, so a dictionary naming it could not be
  // read again. The refusal must leave the earlier data and their Filter entry as they were.
  EXPECT_EQ(MessageOf([&] { stream->SetStreamData(Bytes("new data"), make_memory()); }), message);
  EXPECT_EQ(ReadAll(stream->GetDecodedStream()), "old data");
  EXPECT_EQ(
      MessageOf([&] { FileStream::CreateIndirectStream(doc.GetImpl(), Bytes("new data"), make_memory()); }),
      message);
}

// Once a document has a security handler, its plain stream data may not lie in temporary files.
// That concerns what was cached earlier as well as what is created or replaced later.
TEST(FileStream, ProtectedDataStayOffTheDisk) {
  const Scratch scratch;
  Lumora::SetTempPath(UString(scratch.Path(""), UString::e_utf8));
  SDFDoc doc;
  Obj* const stream = doc.CreateIndirectStream(Bytes("secret"));
  Obj* const packed = doc.CreateIndirectStream(Bytes("secret"), Flate());
  // Two streams but one file: the cache is shared by the streams of a document.
  EXPECT_EQ(scratch.Names().size(), 1u);
  // Kept open over the change of handler, so the file must disappear even while a reader of its
  // data exists.
  const std::unique_ptr<Filters::Filter> reader = stream->GetDecodedStream();
  doc.SetSecurityHandler(std::make_unique<StdSecurityHandler>(128, 2, "Standard"));
  // The data have left the disk by now but must still be readable, whether they were stored plain
  // or compressed.
  EXPECT_EQ(ReadAll(stream->GetDecodedStream()), "secret");
  EXPECT_EQ(ReadAll(packed->GetDecodedStream()), "secret");
  EXPECT_EQ(scratch.Names().size(), 0u);
  // Neither a new stream nor new data for an old one may bring the cache file back.
  doc.CreateIndirectStream(Bytes("secret"));
  stream->SetStreamData(Bytes("new secret"), nullptr);
  EXPECT_EQ(scratch.Names().size(), 0u);
  Lumora::SetTempPath(UString());
}

// A stream can take new data only as part of a document, and the helper can fill only an object
// that is a stream.
TEST(FileStream, RefusesToUpdateOthers) {
  SDFDoc doc;
  Filters::ExtBufInputFilter source(Bytes("data"));
  Filters::FilterReader reader(source);
  // This stream belongs to no indirect object and so to no document, which is why both calls on it
  // fail, each with its own message.
  FileStream alone(std::make_unique<Dict>(), 0, 0, 0);
  EXPECT_EQ(MessageOf([&] { alone.SetStreamData(Bytes("data"), nullptr); }), "Wrong object type");
  EXPECT_EQ(MessageOf([&] { alone.GetRawStream(true); }), "Stm -> NULL doc");
  EXPECT_EQ(MessageOf([&] {
              // The target is an indirect dictionary, not a stream, and has to be refused although
              // it belongs to a document.
              FileStream::CreateIndirectHelper(nullptr, reader, nullptr, nullptr, doc.CreateIndirectDict());
            }),
            "Wrong object type");
}

TEST(DecodeChain, UsesFilterAndParameters) {
  // Two rows of three bytes, the second as differences to the first.
  const std::string rows("\0\1\2\3\2\1\1\1", 8);
  const std::string undone = "\1\2\3\2\3\4";
  // Filter and DecodeParms may each be a single value or an array. A single dictionary belongs to
  // the first filter only, so behind /Crypt it has no effect on Flate; a short array leaves the
  // other filters without parameters. Predictor 2 adds the byte to the left: 0 1 2 3 2 1 1 1
  // becomes 0 1 3 6 8 9 10 11. Two billion columns times two billion colors must be refused, not
  // overflow into a small row size.
  const struct {
    const char* filter;
    const char* params;
    std::string expected;
  } cases[] = {
      {"/FlateDecode", "null", rows},
      {"/Fl", "null", rows},
      {"[/FlateDecode]", "null", rows},
      {"[]", "null", ""},
      {"/FlateDecode", "<</Predictor 1/Columns 3>>", rows},
      {"/FlateDecode", "<</Predictor 12/Columns 3>>", undone},
      {"/FlateDecode", "[<</Predictor 12/Columns 3>>]", undone},
      {"[/FlateDecode]", "<</Predictor 12/Columns 3>>", undone},
      {"[/FlateDecode]", "[<</Predictor 12/Columns 3>>]", undone},
      {"[/FlateDecode]", "[null]", rows},
      {"[/Crypt /FlateDecode]", "<</Predictor 12/Columns 3>>", rows},
      {"[/Crypt /FlateDecode]", "[null <</Predictor 12/Columns 3>>]", undone},
      {"[/Crypt /FlateDecode]", "[null]", rows},
      {"/FlateDecode", "<</Predictor 2/Columns 8>>", std::string("\0\1\3\6\10\11\12\13", 8)},
      {"/FlateDecode", "<</Predictor 3>>", "Unknown predictor function."},
      {"/FlateDecode", "<</Predictor 12/Columns 2000000000/Colors 2000000000>>",
       "Unknown predictor function."},
      {"/flatedecode", "null", "Unknown filter"},
  };
  // The encoder on the next line takes ownership, and the raw pointer is kept to get at the
  // output. It is valid for as long as the encoder lives.
  Filters::MemoryFilter* encoded = new Filters::MemoryFilter(64, false);
  const std::unique_ptr<Filters::Filter> encoder = Flate(std::unique_ptr<Filters::Filter>(encoded));
  Filters::FilterWriter writer(*encoder);
  writer.WriteString(rows);
  // The compressor holds bytes back until it is flushed, so the data would be incomplete without
  // this.
  writer.FlushAll();
  const std::string data(encoded->GetData().begin(), encoded->GetData().end());
  for (const auto& c : cases) {
    const std::string entries =
        "/Length " + std::to_string(data.size()) + "/Filter " + c.filter + "/DecodeParms " + c.params;
    const SDFDoc doc(Bytes(MakeFile(entries, data + "\nendstream\nendobj\n")), false);
    std::string decoded;
    const std::string message = MessageOf([&] { decoded = ReadAll(doc.GetObj(1)->GetDecodedStream()); });
    // With an empty filter array nothing is decoded, so the compressed bytes themselves are
    // expected and the table cannot hold them.
    const std::string expected = c.filter == std::string("[]") ? data : c.expected;
    // MessageOf answers "no exception" when decoding succeeds. Otherwise its message is compared,
    // so one column serves for both outcomes.
    EXPECT_EQ(message == "no exception" ? decoded : message, expected) << c.filter << " " << c.params;
  }
}

TEST(DecodeChain, KnowsTheFilters) {
  // Each filter is tried by its full name and its short one. In run-length data, byte 1 copies the
  // next 2 bytes, byte 255 repeats the next one 257 - 255 = 2 times, and byte 128 ends the data.
  // In the last case the hexadecimal layer has to go first, since filters are listed in the order
  // of decoding.
  const struct {
    const char* filter;
    std::string data;
    std::string decoded;
  } cases[] = {
      {"/ASCIIHexDecode", "41 42>", "AB"},
      {"/AHx", "41 42>", "AB"},
      {"/ASCII85Decode", "5sdq,~>", "ABCD"},
      {"/A85", "5sdq,~>", "ABCD"},
      {"/RunLengthDecode", "\1AB\200", "AB"},
      {"/RL", "\377A\200", "AA"},
      {"/LZWDecode", "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01", "-----A---B"},
      {"/LZW", "\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01", "-----A---B"},
      {"[/AHx /RL]", "01 41 42 80>", "AB"},
  };
  for (const auto& c : cases) {
    const std::string entries = "/Length " + std::to_string(c.data.size()) + "/Filter" + c.filter;
    const SDFDoc doc(Bytes(MakeFile(entries, c.data + "\nendstream\nendobj\n")), false);
    EXPECT_EQ(ReadAll(doc.GetObj(1)->GetDecodedStream()), c.decoded) << c.filter;
  }
}

// A white row of eight pixels takes one bit in Group 4.
TEST(DecodeChain, FaxRowsFollowTheImageHeight) {
  // With Rows given, the larger of Rows and Height counts: 7 and 2 give 7, 1 and 2 give 2. Without
  // Rows, Height is no limit, and the eight one bits of the single data byte give 8 rows. Each
  // white row decodes to one byte 0xFF.
  const struct {
    const char* entries;
    std::size_t rows;
  } cases[] = {
      {"/Height 7/DecodeParms<</K -1/Columns 8/Rows 2/EndOfBlock false>>", 7},
      {"/Height 1/DecodeParms<</K -1/Columns 8/Rows 2/EndOfBlock false>>", 2},
      {"/Height 2/DecodeParms<</K -1/Columns 8/EndOfBlock false>>", 8},
  };
  for (const auto& c : cases) {
    const SDFDoc doc(
        Bytes(MakeFile(std::string("/Length 1/Filter/CCF") + c.entries, "\377\nendstream\nendobj\n")), false);
    EXPECT_EQ(ReadAll(doc.GetObj(1)->GetDecodedStream()), std::string(c.rows, '\377')) << c.entries;
  }
}

TEST(DecodeChain, ReadsWholePNGFiles) {
  Filters::ExtBufInputFilter pixels(Bytes("\1\2\3\4"));
  Filters::FilterReader reader(pixels);
  Filters::MemoryFilter file(0, false);
  Filters::FilterWriter writer(file);
  Filters::PNG::PNGCompress(writer, reader, 2, 2, 2, 0, 8);
  const std::string data(file.GetData().begin(), file.GetData().end());
  // Here the stream data are a complete PNG file with signature and chunks, not just its
  // compressed pixels.
  const auto decode = [](const std::string& png) {
    const std::string entries = "/Filter/PNGCompress/Length " + std::to_string(png.size());
    const SDFDoc doc(Bytes(MakeFile(entries, png + "\nendstream\nendobj\n")), false);
    return ReadAll(doc.GetObj(1)->GetDecodedStream());
  };
  EXPECT_EQ(decode(data), "\1\2\3\4");
  // 20 bytes hold the signature (8), the length and type of the first chunk (8) and the width (4),
  // so the file breaks off before the height.
  EXPECT_EQ(MessageOf([&] { decode(data.substr(0, 20)); }), "Failed to embed PNG image");
}

// Samples of one component stay what they are, and others become RGB.
TEST(DecodeChain, JPXFollowsTheColorSpace) {
  // Indexed samples are positions in a palette, so converting them would change their meaning.
  // With a color space that is not known, sample 1 becomes the RGB pixel 1 1 1.
  const struct {
    const char* entries;
    std::string decoded;
  } cases[] = {
      {"", "\1\2"},
      {"/ColorSpace/DeviceGray", "\1\2"},
      {"/ColorSpace[/Indexed/DeviceRGB 1<000000FFFFFF>]", "\1\2"},
      {"/ColorSpace/Unheard", "\1\1\1\2\2\2"},
  };
  Filters::ExtBufInputFilter pixels(Bytes("\1\2"));
  Filters::FilterReader reader(pixels);
  std::unique_ptr<Filters::Filter> image;
  Filters::JPX::JPXCompress(image, reader, 2, 1, 2, 0, 0, 1);
  // The span points into the filter that image owns, so the bytes are copied into a string before
  // the documents are built.
  const std::span<const std::uint8_t> encoded = static_cast<Filters::MemoryFilter&>(*image).GetData();
  const std::string data(encoded.begin(), encoded.end());
  for (const auto& c : cases) {
    const std::string entries = "/Length " + std::to_string(data.size()) + "/Filter/JPXDecode" + c.entries;
    const SDFDoc doc(Bytes(MakeFile(entries, data + "\nendstream\nendobj\n")), false);
    EXPECT_EQ(ReadAll(doc.GetObj(1)->GetDecodedStream()), c.decoded) << c.entries;
  }
}

TEST(FileStream, FindsTheLength) {
  // Length is believed only if "endstream" follows the counted bytes; otherwise the keyword is
  // searched for. Length 2 would be followed by "CD", and 2 0 R leads to the catalog, which is no
  // number. Just one line end before the keyword is dropped, so "ABCD\n\n" keeps one. In
  // "endstrendstream" the search must start again at the second "e" after a partial match. An
  // "endstream" with a comma behind it is data.
  const struct {
    const char* length;
    const char* rest;
    const char* data;
  } cases[] = {
      // A number is right when the keyword follows.
      {"/Length 4", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 2", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 6", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 2 0 R", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"", "ABCD\r\nendstream\r\nendobj\r\n", "ABCD"},
      {"", "ABCD\n\nendstream % a comment\n endobj\n", "ABCD\n"},
      {"", "ABCDendstream endobj\n", "ABCD"},
      {"", "endstream endobj\n", ""},
      {"/Length -4", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 1000000", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 0", "ABCD\nendstream\nendobj\n", "ABCD"},
      {"/Length 0", "\nendstream\nendobj\n", ""},
      {"/Length /Four", "ABCD\nendstream\nendobj\n", "ABCD"},
      // Data may hold the word.
      {"", "endstream, he said\nendstream endobj\n", "endstream, he said"},
      {"", "endstrendstream endobj\n", "endstr"},
      // What follows shows that "endobj" is missing.
      {"", "ABCD\nendstream\n", "ABCD"},
  };
  for (const auto& c : cases) {
    const SDFDoc doc(Bytes(MakeFile(c.length, c.rest)), false);
    EXPECT_EQ(ReadAll(doc.GetObj(1)->GetRawStream(true)), c.data) << c.length << " " << c.rest;
    EXPECT_EQ(doc.GetObj(1)->GetRawStreamLength(), std::string(c.data).size());
    // A corrected length is only used for reading and must not mark the document as changed.
    EXPECT_FALSE(doc.IsModified());
  }
}

// Building 100000 decoders would cost memory and deep nesting before a byte is read, so the
// request itself must fail. Nothing is read from the result here.
TEST(FileStreamHostile, LimitsFilters) {
  std::string filters = "/Filter[";
  for (int i = 0; i < 100000; ++i) filters += "/Fl ";
  const SDFDoc doc(Bytes(MakeFile(filters + "]/Length 4", "ABCD\nendstream\nendobj\n")), false);
  EXPECT_EQ(MessageOf([&] { doc.GetObj(1)->GetDecodedStream(); }), "Unknown filter");
}

// The globals of a JBIG2 image are a stream too, here the image itself.
// White scans, empty disks and simple patterns pass, but two filters may not make gigabytes of some bytes.
TEST(FileStreamHostile, LimitsWhatFiltersUnfold) {
  constexpr std::size_t megabyte = 1 << 20;
  // Such an image has 4000 * 5000 * 4 = 80,000,000 bytes of samples. That is more than the 70
  // megabytes refused for content, so the dictionary must raise the limit; 100 megabytes exceed
  // even this.
  const std::string samples = "/Width 4000 /Height 5000 /BitsPerComponent 8 /ColorSpace /DeviceCMYK ";
  const struct {
    const char* name;
    std::size_t size;
    int filter_count;
    std::string entries;
    bool is_attachment, is_read;
  } cases[] = {
      {"content", 20 * megabyte, 2, "", false, true},
      {"endless content", 70 * megabyte, 2, "", false, false},
      {"endless content behind one filter", 70 * megabyte, 1, "", false, false},
      {"an attachment", 70 * megabyte, 1, "", true, true},
      {"an endless attachment", 70 * megabyte, 2, "", true, false},
      {"an image", 4 * 4000 * 5000, 2, samples, false, true},
      {"more than an image", 100 * megabyte, 2, samples, false, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SDFDoc doc;
    auto encoder = c.filter_count == 1 ? Flate() : Flate(Flate());
    Obj* const stream =
        FileStream::CreateIndirectStream(doc.GetImpl(), Bytes(std::string(c.size, ' ')), std::move(encoder));
    const std::string dict = "<<" + c.entries + ">>";
    // The entries are parsed from text and added afterwards, as the stream is created without a
    // dictionary of the caller's. The string dict must outlive this filter, which reads from it.
    Filters::ExtBufInputFilter entries(Bytes(dict));
    Parser parser(nullptr, entries);
    parser.GetObj();
    // The dictionary belongs to the parser's stack, so the stream gets clones of the values.
    for (auto entry = parser.GetStackAt(0)->DictBegin(); entry != parser.GetStackAt(0)->DictEnd(); ++entry)
      stream->PutClone(entry.Key(), entry.Value());
    // Counted outside the lambda, so the amount read so far is still known after an exception.
    std::size_t size = 0;
    const auto read = [&] {
      const auto data = c.is_attachment ? DecodeCompactStream(*stream) : stream->GetDecodedStream();
      // Takes whatever is in the buffer and drops it, so the test does not store the unfolded
      // data.
      for (; data->Size() > 0; data->Consume(data->Size())) size += data->Size();
    };
    if (c.is_read)
      read();
    else
      EXPECT_THROW(read(), Common::Exception);
    // Data that are refused must be stopped before their end, not reported after all of them came
    // out.
    EXPECT_EQ(size == c.size, c.is_read);
  }
}

// Decoding object 1 needs its globals, which are object 1 again. The circle has to be noticed, or
// the decoding would call itself without end.
TEST(FileStreamHostile, NeedsItselfToBeDecoded) {
  const SDFDoc doc(Bytes(MakeFile("/Filter/JBIG2Decode/DecodeParms<</JBIG2Globals 1 0 R>>/Length 4",
                                  "ABCD\nendstream\nendobj\n")),
                   false);
  EXPECT_EQ(MessageOf([&] { doc.GetObj(1)->GetDecodedStream(); }), "Streams need each other to be decoded");
}

// The file gives no Length. The written text needs one, but it may not be entered into the
// dictionary in memory.
TEST(FileStream, WritesWithoutChangingTheDocument) {
  const SDFDoc doc(Bytes(MakeFile("/Type/XObject", "ABCD\nendstream\nendobj\n")), false);
  auto* const stream = static_cast<FileStream*>(doc.GetObj(1)->GetDirect());
  const std::string text = WriteText(*stream);
  EXPECT_EQ(text, "<</Length 4/Type/XObject>>\rstream\nABCD\nendstream");
  EXPECT_EQ(stream->GetWrittenSize(), text.size());
  EXPECT_EQ(stream->FindObj(e_Length), nullptr);
  EXPECT_FALSE(doc.IsModified());
}

// The dictionary is written first, so the length of the enciphered data must be right before there are any.
TEST(FileStream, EnciphersWhatItWrites) {
  const struct {
    int key_bits;
    std::uint32_t version;
    std::size_t size;
    int written;
  } cases[] = {{128, 2, 100, 100}, {128, 4, 100, 128}, {128, 4, 96, 128}, {256, 5, 0, 32}, {256, 5, 31, 48}};
  for (const auto& c : cases) {
    SDFDoc doc;
    doc.GetImpl().EnableDiskCaching(false);
    const std::string data(c.size, 'x');
    Obj* const obj = FileStream::CreateIndirectStream(doc.GetImpl(), Bytes(data), nullptr);
    auto handler = std::make_unique<StdSecurityHandler>(c.key_bits, c.version, "Standard");
    // Taken before the handler is moved into the document, which then owns it and keeps the
    // reference valid.
    StdSecurityHandler& cipher = *handler;
    doc.SetSecurityHandler(std::move(handler));
    cipher.FillEncryptDict(doc);
    const auto* const stream = static_cast<const FileStream*>(obj->GetDirect());
    const std::string text = WriteText(*stream);
    EXPECT_EQ(text.size(), stream->GetWrittenSize());
    const std::string head = "<</Length " + std::to_string(c.written) + ">>\rstream\n";
    ASSERT_EQ(text.substr(0, head.size()), head);
    const std::string enciphered = text.substr(head.size(), static_cast<std::size_t>(c.written));
    EXPECT_EQ(text.substr(head.size() + enciphered.size()), "\nendstream");
    // Deciphering needs the object and generation number with which the stream was written.
    EXPECT_EQ(ReadAll(cipher.CreateDecryptFilter(
                  std::make_unique<Filters::ExtBufInputFilter>(Bytes(enciphered)), obj->GetObjNum(), 0)),
              data);

    // These two say that they are plain.
    obj->PutName(e_Filter, e_Crypt);
    EXPECT_NE(WriteText(*stream).find("stream\n" + data + "\nendstream"), std::string::npos);
    // Filter is removed first, so that in the next check only the type can keep the data plain.
    obj->Erase(e_Filter);
    obj->PutName(e_Type, e_XRef);
    EXPECT_NE(WriteText(*stream).find("stream\n" + data + "\nendstream"), std::string::npos);
  }
}

TEST(FileStream, RemovesTheCipherOfItsFile) {
  const struct {
    int key_bits;
    std::uint32_t version;
  } ciphers[] = {{128, 2}, {128, 4}, {256, 5}};
  for (const auto& [key_bits, version] : ciphers) {
    // The sizes lie around multiples of the 16-byte block, where padding errors would show.
    for (const std::size_t size : {0, 1, 15, 16, 47, 48, 49, 100}) {
      SDFDoc source;
      StdSecurityHandler cipher(key_bits, version, "Standard");
      cipher.SetChanged(true);
      // The dictionary and the ID go into the file below together, since the document has to
      // derive the same key from them again.
      const std::string encrypt_dict = WriteText(*cipher.FillEncryptDict(source)->GetDirect());
      const std::string id = WriteText(*source.GetTrailer()->FindObj(e_ID));
      const std::string data(size, 'x');
      // Object 1, generation 0, as MakeFile numbers the stream; other numbers could give another
      // key.
      const std::string enciphered = ReadAll(
          cipher.CreateEncryptFilter(std::make_unique<Filters::ExtBufInputFilter>(Bytes(data)), 1, 0));

      SDFDoc doc(
          Bytes(MakeFile("/Length " + std::to_string(enciphered.size()), enciphered + "\nendstream\nendobj\n",
                         "/Encrypt" + encrypt_dict + "/ID" + id)),
          false);
      EXPECT_EQ(ReadAll(doc.GetObj(1)->GetDecodedStream()), data);
      // Without a handler the stream is written plain, and Length must be that of the plain data.
      // For 15 bytes under the block cipher the file says 32, and 15 has to be written.
      doc.SetSecurityHandler(nullptr);
      EXPECT_EQ(WriteText(*doc.GetObj(1)->GetDirect()),
                "<</Length " + std::to_string(size) + ">>\rstream\n" + data + "\nendstream")
          << version;
    }
  }
}

TEST(SaveRecord, MovesStreamsToTheNewFile) {
  const std::string file = MakeFile("/Length 4", "ABCD\nendstream\nendobj\n");
  const SDFDoc doc(Bytes(file), false);
  Obj* const stream = doc.GetObj(1);
  // These 8 bytes also stand at the start of the file's cross-reference table, which lets the file
  // pass for a newly saved one that holds the data.
  stream->SetStreamData(Bytes("xref\n0 3"), nullptr);
  // The new data are at hand in the file already.
  SaveRecord record(doc.GetImpl().GetXRefTable());
  record.AddStream(file.find("xref\n"), 8, 1, 0);
  // 77 is just a number to recognize again as the object's new offset.
  record.AddObj(*static_cast<Indirect*>(stream), Indirect::e_in_use, 77, 0);
  // Recording changes nothing yet; a save that fails before Apply leaves the document with its own
  // data.
  EXPECT_TRUE(stream->IsModified() && stream->IsNewStream());
  record.Apply(doc.GetImpl());
  EXPECT_FALSE(stream->IsModified() || stream->IsNewStream());
  EXPECT_EQ(stream->GetOffset(), 77u);
  // The data now come from the recorded place in the file and no longer from the cache.
  EXPECT_EQ(ReadAll(stream->GetDecodedStream()), "xref\n0 3");
}

}  // namespace
}  // namespace flx::SDF
