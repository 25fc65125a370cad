/*
 * Builds functions from PDF syntax and compares what they compute, or how they fail, with expected
 * values. The source goes into a SmallDoc, whose object 2 becomes the Function; Eval then sizes
 * its output by the cardinality the function reports, while FailureOf turns the exception of a
 * refused one into text. The hostile tests feed sizes, nesting and output counts that don't fit
 * together.
 */
#include "PDF/Function/Function.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "Common/Exception.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Numbers = std::vector<double>;
using namespace std::string_view_literals;
using testing::DoubleNear;
using testing::Pointwise;

// A wrong input count is reported but the call goes on, so pass at least as many numbers as the
// function reads.
Numbers Eval(const Function& function, const Numbers& in) {
  EXPECT_EQ(static_cast<std::size_t>(function.GetInputCardinality()), in.size());
  // With -99 as the start value, an output that the function leaves unwritten fails the
  // comparison; 0 could pass for a result.
  Numbers out(static_cast<std::size_t>(function.GetOutputCardinality()), -99);
  function.Eval(in.data(), out.data());
  return out;
}

// The message of the failure, or its condition when there is no message.
template <class Call>
std::string FailureOf(Call call) {
  try {
    call();
    return "none";
  } catch (const Common::Exception& e) {
    return e.GetMessage().empty() ? e.GetCondition() : e.GetMessage();
  }
}

std::string Repeat(int count, const char* text) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

TEST(Function, Identity) {
  // The odd spelling is accepted, so the case of the letters doesn't matter, while "Default" is
  // refused.
  SDF::Name name("IdenTity"), other("Default");
  const Function function(&name);
  EXPECT_EQ(function.GetType(), Function::e_identity);
  EXPECT_EQ(Eval(function, {7.5}), Numbers{7.5});
  EXPECT_EQ(FailureOf([&] { Function refused(&other); }), "Unknown function type.");
}

TEST(Function, EmptyHandle) {
  const Function empty(nullptr);
  EXPECT_EQ(empty.GetSDFObj(), nullptr);
  EXPECT_EQ(FailureOf([&] { empty.GetType(); }), "NULL Function");
}

// An output is C0 + x^N * (C1 - C0), from 0 to 1 when neither is given, so N 2 at 0.5 gives 0.25.
// The input is first cut to the domain: 3 becomes 1 and yields 20. With /Range [0 12] that 20
// becomes 12. Where C0 has three numbers and C1 one, a single output remains.
TEST(Function, InterpolatesByAPower) {
  const struct {
    const char* entries;
    double in;
    Numbers out;
  } cases[] = {
      {"/N 2 /Domain [0 1]", 0.5, {0.25}},
      {"/FunctionType 2.9 /N 1 /Domain [0 1]", 0.5, {0.5}},
      {"/N 1 /Domain [0 1] /C0 [0 0 1] /C1 [1 0.5 0]", 0.5, {0.5, 0.25, 0.5}},
      {"/N 1 /Domain [0 1] /C0 [10] /C1 [20]", 3, {20}},
      {"/N 1 /Domain [0 1] /C0 [10] /C1 [20] /Range [0 12]", 1, {12}},
      {"/N 1 /Domain [0 1] /C0 [1 2 3] /C1 [5]", 0, {1}},
      {"/N 1 /Domain [0 1] /C1 [5 6]", 1, {5, 6}},
  };
  for (const auto& c : cases) {
    SmallDoc doc(std::string("<< /FunctionType 2 ") + c.entries + " >>");
    EXPECT_EQ(Eval(Function(doc.GetObj()), {c.in}), c.out) << c.entries;
  }
}

TEST(Function, StitchesFunctions) {
  // The first and third part share object 3, which returns its input; the third runs it backwards
  // through /Encode [1 0]. Object 4 returns 7 for any input, so a 7 tells that the middle part was
  // chosen.
  const std::string start =
      "<< /FunctionType 3 /Domain [0 1] /Range [0 0.1] /Functions [3 0 R 4 0 R 3 0 R] /Encode [0 1 0 1 1 0] ";
  SmallDoc doc(start + "/Bounds [0.5 0.5] >>");
  doc.Add(3, "<< /FunctionType 2 /N 1 /Domain [0 1] >>");
  doc.Add(4, "<< /FunctionType 2 /N 1 /Domain [0 1] /C0 [7] /C1 [7] >>");
  doc.Add(5, start + "/Bounds [0.5 1] >>");
  const Function function(doc.GetObj());
  EXPECT_EQ(Eval(function, {0.25}), Numbers{0.5}) << "not cut to the range";
  // Both bounds are 0.5, which leaves the middle part empty. The third covers 0.5 to 1 and maps
  // 0.5 to 1, 0.75 to 0.5, and 1, to which the input 2 is cut, to 0.
  EXPECT_EQ(Eval(function, {0.5}), Numbers{1}) << "the last of the functions that start there";
  EXPECT_EQ(Eval(function, {0.75}), Numbers{0.5});
  EXPECT_EQ(Eval(function, {2}), Numbers{0});
  EXPECT_EQ(Eval(Function(doc.GetObj(5)), {0.75}), Numbers{7});
  // The third part is the single point 1 here. With no width to divide by, the input becomes the
  // first number of its /Encode pair, 1.
  EXPECT_EQ(Eval(Function(doc.GetObj(5)), {1}), Numbers{1}) << "a domain without width";
}

// The first input varies fastest: (9, -9) is cut to (1, 0), which is the second sample, 255. The
// 4-bit case blends the pairs (0, 1), (15, 2), (0, 3) and (15, 4) to 7.5 and 2.5, and its first
// range scales 7.5 to 0.5. With /Decode [-3 3], 0.25 gives -1.5, which the range cuts to 0.
TEST(Function, InterpolatesSamples) {
  const struct {
    const char *name, *entries;
    // Needs the sv suffix on the literals: made from a plain char pointer, the view would end at
    // the first zero byte.
    std::string_view data;
    Numbers in, out;
  } cases[] = {
      {"middle", "/Domain [0 1] /Range [0 1] /Size [2] /BitsPerSample 8", "\x00\xff"sv, {0.25}, {0.25}},
      {"the end", "/Domain [0 1] /Range [0 1] /Size [2] /BitsPerSample 8", "\x00\xff"sv, {1}, {1}},
      {"below and above",
       "/Domain [0 1 0 1] /Range [0 1] /Size [2 2] /BitsPerSample 8",
       "\x00\xff\x00\x00"sv,
       {9, -9},
       {1}},
      {"two inputs, two outputs",
       "/Domain [0 1 0 1] /Range [0 1 0 15] /Size [2 2] /BitsPerSample 4",
       "\x01\xf2\x03\xf4"sv,
       {0.5, 0.5},
       {0.5, 2.5}},
      {"decoded",
       "/Domain [0 1] /Range [-9 9] /Decode [-3 3] /Size [2] /BitsPerSample 8",
       "\x00\xff"sv,
       {0.5},
       {0}},
      {"cut to the range",
       "/Domain [0 1] /Range [0 1] /Decode [-3 3] /Size [2] /BitsPerSample 8",
       "\x00\xff"sv,
       {0.25},
       {0}},
      {"encoded",
       "/Domain [0 1] /Range [0 1] /Encode [1 0] /Size [2] /BitsPerSample 8",
       "\x00\xff"sv,
       {0.25},
       {0.75}},
      {"32 bits",
       "/Domain [0 1] /Range [0 1] /Size [1] /BitsPerSample 32",
       "\xff\xff\xff\xff"sv,
       {0.25},
       {1}},
      {"an empty domain", "/Domain [1 1] /Range [0 1] /Size [2] /BitsPerSample 8", "\x00\xff"sv, {1}, {0}},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    doc.AddStream(2, std::string("/FunctionType 0 ") + c.entries, c.data);
    EXPECT_THAT(Eval(Function(doc.GetObj()), c.in), Pointwise(DoubleNear(1e-12), c.out)) << c.name;
  }
}

TEST(Function, RefusesInvalidOnes) {
  // 1024 pairs are still accepted: one more pair makes too many inputs, whereas one more number
  // leaves 1024 inputs and gets as far as the check for a single input.
  const std::string many_pairs = Repeat(1024, "0 1 ");
  const std::string sampled = "/FunctionType 0 /BitsPerSample 8 /Domain [0 1] ";
  const std::string stitching = "/FunctionType 3 /Domain [0 1] ";
  const std::string exponential = "<< /FunctionType 2 /N 1 /Domain [0 1] >>";
  const struct {
    std::string entries, message;
  } cases[] = {
      {"/FunctionType 1 /Domain [0 1]", "Unknown function type."},
      {"/FunctionType 2 /N 1", "The dictionary does not contain required key: Domain"},
      {"/FunctionType 2 /Domain [0 1]", "The dictionary does not contain required key: N"},
      {"/FunctionType 2 /N 1 /Domain [" + many_pairs + "0 1]", "Function has invalid number of inputs."},
      {"/FunctionType 2 /N 1 /Domain [" + many_pairs + "0]", "Exponential function expects a single input."},
      {"/FunctionType 2 /N 1 /Domain [0 1] /Range [" + many_pairs + "0 1]",
       "Function has invalid number of outputs."},
      {"/FunctionType 2 /N 1 /Domain [0 1] /Range [0 1] /C0 [1 2]", "Invalid size of function's C0 array."},
      {"/FunctionType 2 /N 1 /Domain [0 1] /Range [0 1] /C1 [1 2]", "Invalid size of function's C1 array."},
      {sampled + "/Size [2]", "Sampled function is missing the range"},
      {sampled + "/Range [0 1] /Size [2 2]", "The function has invalid sample size."},
      {sampled + "/Range [0 1] /Size [0]", "The function has invalid sample size."},
      {sampled + "/Range [0 1] /Size [2] /Encode [0]", "The function has invalid Encode array."},
      {sampled + "/Range [0 1] /Size [2] /Decode [0]", "The function has invalid Decode array."},
      {sampled + "/Range [0 1] /Size [20]", "BitsPerSample per sample is not valid."},
      {stitching + "/Functions [] /Bounds [] /Encode []", "Invalid size of Stitching Bounds array"},
      {stitching + "/Functions [" + exponential + "] /Bounds [] /Encode [0]",
       "Invalid size of Stitching Encode array"},
      {stitching + "/Functions [" + exponential + " << /FunctionType 2 /N 1 /Domain [0 1] /C0 [1 2] >>]",
       "Stitching functions must have the same cardinality"},
      {"/FunctionType 4 /Domain [0 1]", "PostScript function is missing the range"},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    // To the sampled functions this is two bytes, enough for /Size [2] and too few for /Size [20];
    // to type 4 it is an empty program.
    doc.AddStream(2, c.entries, "{}");
    EXPECT_EQ(FailureOf([&] { Function function(doc.GetObj()); }), c.message) << c.entries;
  }
}

TEST(FunctionHostile, EndsCleanly) {
  const struct {
    const char* name;
    std::string entries;
  } cases[] = {
      {"contains itself", "/FunctionType 3 /Domain [0 1] /Functions [2 0 R] /Bounds [] /Encode [0 1]"},
      {"claims 10^18 samples",
       "/FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /BitsPerSample 8 /Size [1000000000 1000000000]"},
      {"claims more samples than there are",
       "/FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /BitsPerSample 8 /Size [4000 4000]"},
      {"samples of 0 bits", "/FunctionType 0 /Domain [0 1] /Range [0 1] /BitsPerSample 0 /Size [2]"},
      {"negative size",
       "/FunctionType 0 /Domain [0 1] /Range [0 1] /BitsPerSample 8 /Size [-99999999999999999999]"},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    doc.AddStream(2, c.entries, "1234");
    // The constructor itself has to throw, before an evaluation could read beyond the four bytes
    // of the stream or follow the function into itself.
    EXPECT_THROW(Function function(doc.GetObj()), Common::Exception) << c.name;
  }
}

// Blending all corners of such a grid would take hours for an image.
TEST(FunctionHostile, ManyInputsBetweenGridPoints) {
  SmallDoc doc;
  // Two grid points for each of 20 inputs make 2^20 samples of one bit, 131072 bytes. All bits are
  // set, so the result is 1 for any weights that add up to 1.
  doc.AddStream(2,
                "/FunctionType 0 /Domain [" + Repeat(20, "0 1 ") + "] /Range [0 1] /BitsPerSample 1 /Size [" +
                    Repeat(20, "2 ") + "]",
                std::string((1 << 20) / 8, '\xff'));
  const Function function(doc.GetObj());
  for (int i = 0; i < 1000; ++i) EXPECT_NEAR(Eval(function, Numbers(20, 0.3))[0], 1, 1e-9);
}

TEST(FunctionHostile, StitchedFunctionsWithOtherOutputCountThanTheRange) {
  // The inner function computes three values, but the range declares one output, and Eval's buffer
  // has room for just that one.
  SmallDoc doc(
      "<< /FunctionType 3 /Domain [0 1] /Range [0 1] /Bounds [] /Encode [0 1]"
      "/Functions [<< /FunctionType 2 /N 1 /Domain [0 1] /C0 [1 2 3] /C1 [1 2 3] >>] >>");
  EXPECT_EQ(Eval(Function(doc.GetObj()), {0}), Numbers{1});
}

}  // namespace
}  // namespace flx::PDF
