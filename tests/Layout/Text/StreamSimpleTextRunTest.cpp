/*
 * Checks how a stream text run turns a file into text, first by itself and then within a whole
 * layout. The direct tests write bytes to a scratch file and pull chunks from the run one after
 * another, so that both the cuts and the decoding show in one string. The others hand the open
 * file to a paragraph, paginate the document into a recorder and look at the words or pages that
 * arrive.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "Filters/IO/StdFile.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/PageRecorder.h"
#include "Layout/Text/MutableStreamTextRun.h"
#include "Platform/Scratch.h"

namespace flx::Layout {

namespace {

std::unique_ptr<Filters::StdFile> Open(const std::string& path) {
  return std::make_unique<Filters::StdFile>(UString(path, UString::e_utf8), Filters::StdFile::e_read_mode);
}

// All chunks, with a bar between two.
std::string ReadChunks(const std::string& text, TextEncoding encoding, std::size_t chunk_size = 1024) {
  // Declared before the file, so that the folder goes away only after the run and the file are
  // destroyed.
  const Scratch folder;
  const std::string path = folder.Write("text", text);
  const std::unique_ptr<Filters::StdFile> file = Open(path);
  MutableStreamTextRun run(*file, encoding, chunk_size);
  std::string chunks;
  // The last chunk tells the run where to go on. An empty chunk starts at the beginning, and empty
  // text means the end.
  for (TextChunk chunk = run.TextFromFilter({}); !chunk.GetText().empty();
       chunk = run.TextFromFilter(chunk)) {
    chunks += (chunks.empty() ? "" : "|") + std::string(chunk.GetText());
  }
  return chunks;
}

}  // namespace

TEST(StreamSimpleTextRun, CutsChunksBetweenWordsAndLines) {
  // Four short of the chunk size of 1024, so the bytes behind this word decide the cut. With
  // "yyy\r\n" the \r is byte 1023 and the \n byte 1024, just across the limit, and yet both have
  // to arrive together.
  const std::string word(1020, 'x');
  const struct {
    const char* name;
    std::string text, chunks;
  } cases[] = {
      {"a word", word + " yyyyyy z", word + " |yyyyyy |z"},
      {"a line end of two characters", word + "yyy\r\nz", word + "yyy|\r\n|z"},
      {"a line end that may have a second character", word + "yyy\n\nz", word + "yyy|\n\n|z"},
      {"a word that is longer than a chunk", word + word + " y", word + word + " |y"},
      {"an empty file", "", ""},
      {"accents apart from their letters", "e\u0301 e\u0302\u0301 a", "\u00E9 \u1EBF |a"},
      {"a letter without such a form", "x\u0302 \u1112\u1161\u11AB a", "x\u0302 \uD55C |a"},
  };
  for (const auto& c : cases) EXPECT_TRUE(ReadChunks(c.text, TextEncoding::e_utf8) == c.chunks) << c.name;
}

TEST(StreamSimpleTextRun, ReadsAllEncodings) {
  using namespace std::string_literals;
  // Each text is the letter U+00E4, behind its mark where the encoding has one. The suffix s keeps
  // the zero bytes, at which a plain literal would end.
  const struct {
    TextEncoding encoding;
    std::string text;
  } cases[] = {
      {TextEncoding::e_utf8_bom, "\xEF\xBB\xBF\xC3\xA4"},
      {TextEncoding::e_utf16le_bom, "\xFF\xFE\xE4\0"s},
      {TextEncoding::e_utf16be, "\0\xE4"s},
      {TextEncoding::e_utf32le, "\xE4\0\0\0"s},
      {TextEncoding::e_utf32be_bom, "\0\0\xFE\xFF\0\0\0\xE4"s},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ReadChunks(c.text, c.encoding), "\xC3\xA4") << static_cast<int>(c.encoding);
  }
}

TEST(StreamSimpleTextRun, RefusesAnotherByteOrderMark) {
  // The mark for UTF-8 has three bytes: "ab" is too short for it, while "abc" is long enough but
  // differs in its first byte.
  const struct {
    const char* text;
    const char* condition;
  } cases[] = {{"ab", "(bom_bytes == bom.size())"}, {"abc", "(read_bom[i] == bom[i])"}};
  for (const auto& c : cases) {
    try {
      ReadChunks(c.text, TextEncoding::e_utf8_bom);
      ADD_FAILURE() << c.text;
    } catch (const LayoutAssertException& failure) {
      EXPECT_EQ(failure.GetCondition(), c.condition);
      EXPECT_EQ(failure.GetSourceFile(), "StreamSimpleTextRun.cpp");
      EXPECT_EQ(failure.GetFunction(), "flx::Layout::MutableStreamTextRun::TextFromFilter");
    }
  }
}

// Also where a page ends in the middle of a chunk, or a line in two.
TEST(StreamSimpleTextRun, ArrivesWordForWord) {
  const Scratch folder;
  std::string text, words;
  // Ten numbers to a line, about 14000 bytes and so some fourteen chunks. A line end must come out
  // as one space, as in the expected words.
  for (int i = 0; i < 3000; ++i) {
    words += (i == 0 ? "" : " ") + std::to_string(i);
    text += std::to_string(i) + (i % 10 == 9 ? "\r\n" : " ");
  }
  SimpleFlowDocument document;
  SimpleParagraph& paragraph = document.AddParagraph();
  paragraph.AddStreamTextRun(Open(folder.Write("text", text)), TextEncoding::e_utf8, 1024);
  for (const double height : {50.0, 700.0}) {
    SimpleSectionDescription description;
    description.SetPageSize(200, height);
    PageRecorder recorder;
    RunInfo run_info;
    document.Paginate(description, recorder, run_info);
    EXPECT_EQ(recorder.Text(), words) << height;
  }
}

TEST(StreamSimpleTextRun, HasNoLineBehindItsLastLineEnd) {
  const Scratch folder;
  SimpleFlowDocument document;
  document.AddParagraph().AddStreamTextRun(Open(folder.Write("text", "a\nb\n")), TextEncoding::e_utf8, 1024);
  SimpleSectionDescription description;
  description.SetPageSize(200, 15);  // room for a line
  PageRecorder recorder;
  RunInfo run_info;
  document.Paginate(description, recorder, run_info);
  // One page for "a" and one for "b". An empty line behind the last \n would need a third.
  EXPECT_EQ(recorder.pages.size(), 2u);
}

}  // namespace flx::Layout
