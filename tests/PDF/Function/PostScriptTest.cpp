/*
 * Runs small PostScript calculator programs as type 4 functions and compares their outputs or the
 * exceptions they end in. RunProgram wraps a program in a stream whose domain and range follow
 * from the inputs and the number of outputs wanted. A program can be refused while it is read or
 * while it runs, and the tests tell these apart by the function named in the exception.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "Common/Exception.h"
#include "PDF/Function/Function.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using Numbers = std::vector<double>;
using testing::DoubleNear;
using testing::Pointwise;

// Runs a program, whose outputs may lie between -100 and 100.
Numbers RunProgram(const std::string& program, const Numbers& in, std::size_t output_count) {
  // The domain cuts each input to between 0 and 1, and the number of range pairs decides how many
  // results come off the stack.
  std::string domain, range;
  for (std::size_t i = 0; i < in.size(); ++i) domain += "0 1 ";
  for (std::size_t i = 0; i < output_count; ++i) range += "-100 100 ";
  SmallDoc doc;
  doc.AddStream(2, "/FunctionType 4 /Domain [" + domain + "] /Range [" + range + "]", program);
  Numbers out(output_count);
  Function(doc.GetObj()).Eval(in.data(), out.data());
  return out;
}

// The input 0.3 lies at the bottom of the stack and the outputs are its topmost values, so
// leftovers below don't matter. Results are cut to the range: 1000 mul gives 300 and arrives as
// 100, and the 270 degrees of -1 0 atan fit once divided by 10. Division by zero leaves the
// dividend, and -9 sqrt stays -9. Halves round away from zero, and a roll of three values by -10
// equals one by -1.
TEST(PostScript, Calculates) {
  const struct {
    const char* program;
    Numbers out;
  } cases[] = {
      {"{ 2 mul }", {0.6}},
      {"{ 1000 mul }", {100}},
      {"{ 1 add 2 }", {1.3, 2}},
      {"{ 1 0.75 sub}", {0.25}},
      {"{ 1 0 div 7 0 idiv 5 0 mod }", {1, 7, 5}},
      {"{ 7 2 idiv -7 2 idiv -7 2 mod }", {3, -3, -1}},
      {"{ 2.5 round -2.5 round -2.7 truncate -2.7 cvi }", {3, -3, -2, -2}},
      {"{ 2.5 floor 2.5 ceiling -2.5 abs 2.5 neg }", {2, 3, 2.5, -2.5}},
      {"{ 0 1 atan 1 0 atan 3 0.03 div }", {0, 90, 100}},
      {"{ -1 0 atan 10 div }", {27}},
      {"{ 30 sin 60 cos 9 sqrt -9 sqrt }", {0.5, 0.5, 3, -9}},
      {"{ 2 5 exp 100 log 1 ln -1 ln }", {32, 2, 0, -1}},
      {"{ 1 3 bitshift 8 -3 bitshift 1 99 bitshift }", {8, 1, 0}},
      {"{ 1 2 3 3 1 roll }", {3, 1, 2}},
      {"{ 1 2 3 3 -1 roll }", {2, 3, 1}},
      {"{ 1 2 3 3 -10 roll }", {2, 3, 1}},
      {"{ 5 6 7 2 index }", {5, 6, 7, 5}},
      {"{ 1 2 2 copy }", {1, 2, 1, 2}},
      {"{ 1 2 exch dup }", {2, 1, 1}},
      {"{ 12 10 and 12 10 or 12 10 xor 12 not }", {8, 14, 6, -13}},
      {"{ true false or { 4 } { 5 } ifelse }", {4}},
      {"{ true true xor not { 4 } { 5 } ifelse }", {4}},
      {"{ 1 1 eq { 4 } if 1 2 ne { 5 } if }", {4, 5}},
      {"{ true true eq { 4 } if true 1 eq { 5 } { 6 } ifelse }", {4, 5}},
      {"{ 1 2 lt { 1 } if 2 2 le { 2 } if 2 1 gt { 3 } if 2 2 ge { 4 } if }", {1, 2, 3, 4}},
      {"{ dup 0.5 gt { pop 1 } { pop 0 } ifelse }", {0}},
      {"{ dup 0.2 gt { pop 1 } { pop 0 } ifelse }", {1}},
      {"{ dup 0.5 lt { pop 0 } if }", {0}},
      {"{ true { false { 1 } { true { 2 } if } ifelse } { 3 } ifelse 4 }", {2, 4}},
      {"{ pop pop 1 }", {1}},
      {"{ 1 2 add", {3}},
      {"{ 7 % a comment }\n }", {7}},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(RunProgram(c.program, {0.3}, c.out.size()), Pointwise(DoubleNear(1e-12), c.out)) << c.program;
  }
}

TEST(PostScript, RefusesInvalidPrograms) {
  // The conditions are the text of the checks themselves, blanks included, so rewording a check
  // changes what is expected here. Entries with an empty message fail while running: 5 copy finds
  // a single value on the stack.
  const struct {
    const char *program, *condition, *message;
  } cases[] = {
      {"3 { 2 mul }", "m_funct.size() == 1 && m_funct[0].instruct_id == e_expression",
       "Invalid PostScript function"},
      {"add { }", "m_funct.size() == 1 && m_funct[0].instruct_id == e_expression",
       "Invalid PostScript function"},
      {"", "m_funct.size() == 1 && m_funct[0].instruct_id == e_expression", "Invalid PostScript function"},
      {"{ { 1 } }", "m_cur_expr.size() == 1",
       "Invalid PostScript function. if/ifelse statements don't match the procedure brackets."},
      {"{ 1 { 2 } ifelse {", "m_cur_expr[0] == 0",
       "Invalid PostScript function. if/ifelse statements don't match the procedure brackets."},
      {"{ foo }", "ins.instruct_id != e_null", "Unknown operator: foo encountered in a PostScript function"},
      {"{ (text) add }", "operand.IsNumber()", "Invalid operand to a PostScript function"},
      {"{ if } if", "m_cur_expr.size()>0&& m_cur_expr.back()<(int)m_funct.size()",
       "Invalid PostScript function"},
      {"{ add }", "exec_stack.size()>=2", ""},
      {"{ pop neg }", "!exec_stack.empty()", ""},
      {"{ and }", "sz>=2", ""},
      {"{ exch }", "stack_sz>=2", ""},
      {"{ 5 index }", "i1<stack_sz", ""},
      {"{ 5 copy }", "i1<=stack_sz && i1+stack_sz<101", ""},
      {"{ 5 1 roll }", "i1>=0 && i1<=stack_sz", ""},
  };
  for (const auto& c : cases) {
    try {
      RunProgram(c.program, {0.3}, 1);
      ADD_FAILURE() << c.program;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetCondition(), c.condition) << c.program;
      EXPECT_EQ(e.GetMessage(), c.message) << c.program;
      const bool runs = e.GetMessage().empty();
      // Compares two truth values, so it also fails when a program that should be refused with a
      // message gets as far as Execute.
      EXPECT_EQ(e.GetFunction() == "flx::PDF::Funct::PostScript::Execute", runs) << e.GetFunction();
    }
  }
}

TEST(PostScriptHostile, StaysInsideItsStack) {
  std::string pushes = "{";
  for (int i = 0; i < 200; ++i) pushes += " 1";
  // The cut at 190 characters leaves 94 pushes, which with the input make 95 values; ten dups
  // would bring them to 105, past the 100 that fit.
  for (const std::string& program :
       {pushes + "}", pushes.substr(0, 190) + " dup dup dup dup dup dup dup dup dup dup }",
        std::string("{ -1 index }"), std::string("{ 99999999999999999999 copy }"),
        std::string("{ -99999999999999999999 index }")}) {
    EXPECT_THROW(RunProgram(program, {0.3}, 1), Common::Exception) << program;
  }
  EXPECT_THROW(RunProgram("{ }", Numbers(101, 0.5), 1), Common::Exception);
  EXPECT_EQ(RunProgram("{ pop }", {0.3}, 3), Numbers(3, 0)) << "missing outputs are 0";
  // The lowest int divided by -1 doesn't fit an int, and common processors trap on it, for the
  // remainder as well. The remainder, 0, ends on top, as a copy with a negative count adds
  // nothing.
  EXPECT_EQ(RunProgram("{ -99999999999999999999 -1 idiv pop -2147483648 -1 mod -99999999999999999999 copy }",
                       {0.3}, 1),
            Numbers{0});
}

TEST(PostScriptHostile, RunsDeeplyNestedProcedures) {
  // The conditions are all true, so the innermost 5 is the result. One native call per nested
  // procedure would take 100,000 frames. The outermost bracket stays open, which is accepted.
  std::string program = "{";
  for (int i = 0; i < 100'000; ++i) program += " true {";
  program += " 5 ";
  for (int i = 0; i < 100'000; ++i) program += "} { 6 } ifelse ";
  EXPECT_EQ(RunProgram(program, {0.3}, 1), Numbers{5});
}

}  // namespace
}  // namespace flx::PDF
