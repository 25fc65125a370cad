/*
 * Feeds short texts to the parser and compares the objects it builds, written back with WriteText,
 * or the exception it throws. A Reading keeps a text, the filter over it and the parser together.
 * GetObj returns false for a keyword as well as at the end of the data, and the token left behind
 * tells the two apart. The texts of plain objects are also read through small windows, which must
 * not change the result.
 */
#include "SDF/Read/Parser.h"

#include <gtest/gtest.h>

#include <string>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

std::span<const std::uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Offers a few bytes at a time, so that tokens cross the ends of its windows.
class TrickleFilter final : public Filters::BufFilter {
public:
  TrickleFilter(std::string_view text, std::size_t step) : BufFilter(nullptr, step, true), m_rest(text) {}
  const char* GetName() const override { return "Trickle"; }
  void Flush() override {}
  std::uint64_t Process() override {
    // Copies at most BufSize() bytes and returns the count: a text of seven bytes in steps of 3
    // gives 3, 3, 1 and then 0.
    const std::size_t size = m_rest.copy(reinterpret_cast<char*>(mp_buf_begin), BufSize());
    m_rest.remove_prefix(size);
    return size;
  }

private:
  std::string_view m_rest;
};

struct Reading {
  // Members are built in the order of their declaration, each reading from the one before. The
  // filter views the member text, not the argument, so a temporary may be passed in.
  explicit Reading(std::string_view data) : text(data), input(AsBytes(text)), parser(nullptr, input) {}
  const std::string text;
  Filters::ExtBufInputFilter input;
  Parser parser;
};

std::string ReadAll(Parser& parser) {
  std::string result;
  while (parser.GetObj()) result += (result.empty() ? "" : " ") + WriteText(*parser.TakeStack());
  return result;
}

// An empty result means that nothing was thrown, and condition is then left as it was.
std::string GetError(std::string_view text, std::string* condition = nullptr) {
  try {
    Reading reading(text);
    while (reading.parser.GetObj()) {
    }
  } catch (const Common::Exception& error) {
    if (condition) *condition = error.GetCondition();
    return error.GetMessage();
  }
  return "";
}

// Malformed numbers become 0 instead of errors. A # without two hex digits stands for itself, so
// /A#2 comes back as /A#232. An octal escape takes at most three digits: \0539 is a plus sign and
// a 9. An odd last hex digit is padded with 0, which turns the final A of <901FA> into the byte
// A0, octal 240.
TEST(Parser, ReadsObjects) {
  const struct {
    std::string_view input;
    const char* output;
  } cases[] = {
      {"0 7 +5 -3 .5 -.5 1.25 +-5 007 4294967296", "0 7 5 -3 0.5 -0.5 1.25 5 7 4294967296"},
      {"1.2.3 5e3 12abc - .", "0 0 0 0 0"},
      {"123456789012345678901234567890123456789", "0"},
      {"true false null", "true false null"},
      {"/A /A#20B /A#2 /A#G1 /#41 /", "/A /A#20B /A#232 /A#23G1 /A /"},
      {"/Name%comment\n/Type(x)", "/Name /Type (x)"},
      {"% a comment\r12 % another\n%", "12"},
      {"(a\\(b) (a(b)c) () (\\101\\5\\0539)", "(a\\(b) (a\\(b\\)c) () (A\\005+9)"},
      {"(a\\\r\nb\\\nc\\\rd) (a\r\nb\rc\nd) (\\n\\r\\t\\b\\f\\x\\\\)",
       "(abcd) (a\\nb\\nc\\nd) (\\n\\r\\t\\b\\fx\\\\)"},
      {"<901FA> <9 0 1F> <> <4%>\n1>", "(\\220\\037\\240) (\\220\\037) () (A)"},
      {"[1[2 3]/A(b)<</C[]>>]", "[1 [2 3] /A (b) <</C[]>>]"},
      {"<< /A 1 /B 2 /A 3 >>", "<</A 3/B 2>>"},
      {std::string_view("1\0002\f3\t4", 7), "1 2 3 4"},
  };
  for (const auto& c : cases) {
    Reading reading(c.input);
    EXPECT_EQ(ReadAll(reading.parser), c.output) << c.input;
    for (const std::size_t step : {1, 3, 7}) {
      TrickleFilter input(c.input, step);
      Parser parser(nullptr, input);
      EXPECT_EQ(ReadAll(parser), c.output) << c.input << " in steps of " << step;
    }
  }
}

TEST(Parser, LeavesKeywordsAsTokens) {
  Reading reading("1 truex [1 2 foo 3] endobj");
  Parser& parser = reading.parser;
  EXPECT_TRUE(parser.GetObj());
  EXPECT_FALSE(parser.GetObj());
  EXPECT_EQ(parser.GetToken(), "truex");
  EXPECT_FALSE(parser.GetObj());
  EXPECT_EQ(parser.GetToken(), "foo");
  // The word foo broke the array off, yet the two numbers before it are kept. The 3 is then read
  // as an object of its own, and the bracket has nothing left to close.
  EXPECT_EQ(WriteText(*parser.TakeStack()), "[1 2]");
  EXPECT_TRUE(parser.GetObj());
  EXPECT_FALSE(parser.GetObj());
  EXPECT_EQ(parser.GetToken(), "]");
  EXPECT_FALSE(parser.GetObj());
  EXPECT_EQ(parser.GetToken(), "endobj");
  EXPECT_FALSE(parser.GetObj());
  EXPECT_EQ(parser.GetToken(), "");
}

// The rest of the long word is skipped, not returned as further tokens, so b comes next.
TEST(ParserHostile, KeepsLittleOfLongWords) {
  Reading reading(std::string(100'000, 'a') + " b");
  reading.parser.NextToken();
  EXPECT_EQ(reading.parser.GetToken(), std::string(1000, 'a'));
  reading.parser.NextToken();
  EXPECT_EQ(reading.parser.GetToken(), "b");
}

// Each key comes twice, with i in the first round and 1000 + i in the second: K500 must end up as
// 1500, and 2000 pairs must shrink to 1000 entries.
TEST(Parser, KeepsTheLastOfEqualKeysInLargeDictionaries) {
  std::string text = "<<";
  for (int round = 0; round < 2; ++round)
    for (int i = 999; i >= 0; --i) text += "/K" + std::to_string(i) + " " + std::to_string(round * 1000 + i);
  Reading reading(text + ">>");
  ASSERT_TRUE(reading.parser.GetObj());
  const OwnedValue dict = reading.parser.TakeStack();
  EXPECT_EQ(dict->Size(), 1000u);
  for (const int i : {0, 1, 500, 999})
    EXPECT_EQ(dict->FindObj(("K" + std::to_string(i)).c_str())->GetNumber(), 1000 + i);
}

TEST(Parser, FindsTheHeader) {
  const struct {
    const char* name;
    std::string input;
    // The character at which the reader must stand after the header, or -2 where SkipHeader must
    // throw. A version needs a character behind it, so a header that ends the data is refused.
    int next;
  } cases[] = {
      {"at the start", "%PDF-1.4\n", '\n'},
      {"behind rubbish", std::string(100, 'x') + "%PDF-1.7 ", ' '},
      {"another format", "%FDF-1.2\r", '\r'},
      {"after a false start", "%PDF-x %PDF-2.0\n", '\n'},
      {"none", "PDF-1.4", -2},
      {"past the first 4096 bytes", std::string(4096, 'x') + "%PDF-1.4\n", -2},
      {"at the end of the data", "%PDF-1.4", -2},
      {"too long", "%PDFPDFPDFPDFPDF-1.44\n", -2},
  };
  for (const auto& c : cases) {
    Reading reading(c.input);
    if (c.next == -2) {
      EXPECT_THROW(reading.parser.SkipHeader(), Common::Exception) << c.name;
      continue;
    }
    reading.parser.SkipHeader();
    EXPECT_EQ(reading.parser.GetReader().Peek(), c.next) << c.name;
  }
}

// The count of elements is checked before the keys: << /A 1 /B >> has three and fails there, while
// << 1 2 >> has two and fails on its key.
TEST(ParserHostile, RefusesWhatIsNoObject) {
  const struct {
    const char* input;
    const char* message;
    const char* condition;
  } cases[] = {
      {")", "')' is not matched", "false"},
      {"<< /A 1 /B >>", "the number of key-value elements should be even",
       "num_elements>=0 && (num_elements % 2 == 0)"},
      {"<< 1 2 >>", "Bad key", "!m_operand_stack[i-1]->IsIndirect() && m_operand_stack[i-1]->IsName()"},
      {"<< /A 1 > ", "'<<' is not matched", "m_stream.Get() == '>'"},
      {"<4G>", "Bad String", "false"},
      {"<4", "Bad String", "false"},
      {"(a(b)", "Corrupt string", "false"},
      {"(a\\", "Corrupt string", "false"},
  };
  for (const auto& c : cases) {
    std::string condition;
    EXPECT_EQ(GetError(c.input, &condition), c.message) << c.input;
    EXPECT_EQ(condition, c.condition) << c.input;
  }
}

TEST(ParserHostile, LimitsNesting) {
  for (const std::string open : {"[", "<</A"}) {
    const auto nest = [&](int levels) {
      std::string text;
      for (int i = 0; i < levels; ++i) text += open;
      return text;
    };
    // The brackets are never closed, so another error may well come up here; only the one about
    // nesting is ruled out.
    EXPECT_NE(GetError(nest(999)), "Exceeds maximum nesting level") << open;
    EXPECT_EQ(GetError(nest(1000)), "Exceeds maximum nesting level") << open;
  }
  // A failure leaves nothing behind that counts against the next object.
  Reading reading(std::string(1000, '[') + std::string(999, '[') + std::string(999, ']'));
  // The throw uses up the first 1000 brackets. What remains is a whole array 999 levels deep,
  // which fits only if the count of levels starts again from zero.
  EXPECT_THROW(reading.parser.GetObj(), Common::Exception);
  reading.parser.ClearStack();
  EXPECT_TRUE(reading.parser.GetObj());
}

}  // namespace
}  // namespace flx::SDF
