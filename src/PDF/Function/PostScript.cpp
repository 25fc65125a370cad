/*
 * Runs small programs on a stack of doubles. The constructor has the parser compile the stream
 * into m_funct, a flat list of instructions. Eval pushes the inputs, lets Execute walk the list
 * and pops the outputs from the top down. Execute has to check the depth before it reads or
 * removes operands, since of the Stack methods only Push has a check. The stack is local to Eval
 * and m_funct stays as built, so evaluations don't disturb each other.
 */
#include "PDF/Function/PostScript.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "PDF/Function/PostScriptFunctionParser.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Funct {

namespace {

constexpr double s_radians_per_degree = 0.017453292519943295;

std::int32_t ToInt(double value) { return Common::SaturatedInteger<std::int32_t>(value); }

// In degrees from 0 up to 360.
double GetAngle(double y, double x) {
  // atan2 gives angles from -180 to 180, so negative ones need a full turn: y = -1 and x = 0 give
  // -90, which becomes 270.
  const double angle = std::atan2(y, x) / s_radians_per_degree;
  return angle < 0 ? angle + 360 : angle;
}

double ShiftBits(double value, double count) {
  const std::int32_t shift = ToInt(count);
  // C++ leaves shifts by 32 bits or more undefined, so they are answered here. This also keeps
  // -shift below from overflowing.
  if (shift <= -32 || shift >= 32) return 0;
  // Unsigned bits make a right shift fill with zeros: -1 shifted by -1 gives 2147483647, not -1.
  const auto bits = static_cast<std::uint32_t>(ToInt(value));
  return static_cast<std::int32_t>(shift >= 0 ? bits << shift : bits >> -shift);
}

// A divisor of 0 leaves the dividend.
double DivideInts(double y, double x) {
  // Needs 64 bits, because the lowest 32-bit integer divided by -1 doesn't fit in 32. The quotient
  // is cut towards zero: -7 and 2 give -3.
  const std::int64_t divisor = ToInt(x);
  if (divisor == 0) return y;
  const std::int64_t quotient = ToInt(y) / divisor;
  return static_cast<double>(quotient);
}

double GetRemainder(double y, double x) {
  const std::int64_t divisor = ToInt(x);
  // The sign follows the dividend: -5 and 3 give -2.
  return divisor == 0 ? y : static_cast<double>(ToInt(y) % divisor);
}

}  // namespace

// The operands. Booleans also have a number, for programs that return or add them up.
class PostScript::Stack {
public:
  // The number of a boolean is 1 or 0.
  struct Operand {
    double number;
    bool is_bool;
  };

  int size() const { return m_size; }
  bool empty() const { return m_size == 0; }
  Operand& Top() { return m_operands[m_size - 1]; }
  // Counts from the top, which is 1.
  Operand& FromTop(int position) { return m_operands[m_size - position]; }
  void Pop() { --m_size; }
  double PopNumber() { return m_operands[--m_size].number; }
  // Whether the top was this boolean.
  bool PopIs(bool value) {
    // A plain number is neither true nor false here, so after one, if runs its procedure and
    // ifelse runs its second.
    const Operand& top = m_operands[--m_size];
    return top.is_bool && (top.number != 0) == value;
  }
  void Push(Operand operand) {
    FLX_CHECK(m_size < s_capacity, "");
    m_operands[m_size++] = operand;
  }
  // The result of an operator with two operands takes the place of the lower one.
  void ReplaceTwo(Operand result) { m_operands[--m_size - 1] = result; }

  // Whether the two top operands are integers.
  bool IsInt2Opr() { return IsInt(FromTop(1)) && IsInt(FromTop(2)); }
  // Pushes copies of the top operands.
  void Copy(int count) {
    // The caller makes sure of the room, as there is no check here. Operands 3 4 and a count of 2
    // give 3 4 3 4.
    std::copy_n(m_operands + m_size - count, count, m_operands + m_size);
    m_size += count;
  }
  // Moves the top operands up in a circle.
  void Roll(int count, int shift) {
    Operand* const end = m_operands + m_size;
    // A negative shift becomes the equivalent positive one. For a b c and a count of 3, a shift of
    // 1 gives c a b, while -1 counts as 2 and gives b c a. The count must not be 0, as it is a
    // divisor.
    std::rotate(end - count, end - (shift % count + count) % count, end);
  }

private:
  static bool IsInt(const Operand& operand) {
    // Goes by the value and not by how it came about, so 3.0 is an integer and 3.5 is not.
    return !operand.is_bool && operand.number == ToInt(operand.number);
  }

  static constexpr int s_capacity = 100;
  Operand m_operands[s_capacity];
  int m_size = 0;
};

PostScript::PostScript(SDF::Obj* obj) : FunctionImpl(obj) {
  // Only the range tells how many outputs to pop.
  FLX_CHECK(m_clip_to_range, "PostScript function is missing the range");
  const auto program = obj->GetDecodedStream();
  const SDF::SDFDoc* const doc = obj->GetDoc();
  m_funct.reserve(128);
  PostScriptFunctionParser(doc ? &doc->GetImpl() : nullptr, *program, m_funct).ParseExpression();
}

void PostScript::Eval(const double* in, double* out) const {
  Stack stack;
  for (std::size_t i = 0; i < m_input_sz; ++i) stack.Push({in[i], false});
  // What Execute leaves on top is the last output, which is why the loop below counts down. With 3
  // outputs and 1 operand left, the third gets that operand.
  Execute(stack);
  // Outputs that the program didn't leave are 0.
  for (std::size_t j = m_output_sz; j-- > 0;) out[j] = ClipToRange(stack.empty() ? 0 : stack.PopNumber(), j);
}

// Walks the instructions by index. The loop adds 1 to i after each one, so a jump sets i to the
// place before its target.
void PostScript::Execute(Stack& exec_stack) const {
  const auto unary = [&exec_stack](auto operation) {
    FLX_CHECK(!exec_stack.empty(), "");
    exec_stack.Top() = {operation(exec_stack.Top().number), false};
  };
  // The operation gets the lower operand first and the top one second, so 5 3 sub gives 2.
  const auto binary = [&exec_stack](auto operation) {
    FLX_CHECK(exec_stack.size()>=2, "");
    exec_stack.ReplaceTwo({operation(exec_stack.FromTop(2).number, exec_stack.FromTop(1).number), false});
  };
  const auto compare = [&exec_stack](auto operation) {
    FLX_CHECK(exec_stack.size()>=2, "");
    const bool result = operation(exec_stack.FromTop(2), exec_stack.FromTop(1));
    exec_stack.ReplaceTwo({result ? 1.0 : 0.0, true});
  };
  // Bitwise for two integers, otherwise for truth values.
  const auto logical = [&exec_stack](auto operation) {
    const int sz = exec_stack.size();
    FLX_CHECK(sz>=2, "");
    const double x = exec_stack.FromTop(1).number, y = exec_stack.FromTop(2).number;
    // 12 10 and gives 8. If either is a boolean or has a fraction, both count as truth values and
    // the result is a boolean.
    if (exec_stack.IsInt2Opr()) {
      exec_stack.ReplaceTwo({static_cast<double>(operation(ToInt(y), ToInt(x))), false});
    } else {
      exec_stack.ReplaceTwo({static_cast<double>(operation(y != 0 ? 1 : 0, x != 0 ? 1 : 0)), true});
    }
  };
  using Operand = const Stack::Operand&;
  const auto equal = [](Operand y, Operand x) {
    return x.is_bool ? (x.number != 0) == (y.is_bool && y.number != 0) : y.number == x.number;
  };
  const Instruction* const program = m_funct.data();
  const int program_size = static_cast<int>(m_funct.size());
  // The record of the whole program does nothing.
  for (int i = 1; i < program_size; ++i) {
    const Instruction& ins = program[i];
    switch (ins.instruct_id) {
      // clang-format off
      case e_number: exec_stack.Push({ins.operand, false}); break;
      case e_true: exec_stack.Push({1, true}); break;
      case e_false: exec_stack.Push({0, true}); break;

      case e_add: binary([](double y, double x) { return y + x; }); break;
      case e_sub: binary([](double y, double x) { return y - x; }); break;
      case e_mul: binary([](double y, double x) { return y * x; }); break;
      case e_div: binary([](double y, double x) { return x == 0 ? y : y / x; }); break;
      case e_idiv: binary(DivideInts); break;
      case e_mod: binary(GetRemainder); break;
      case e_exp: binary([](double y, double x) { return std::pow(y, x); }); break;
      case e_atan: binary(GetAngle); break;
      case e_bitshift: binary(ShiftBits); break;

      case e_abs: unary([](double x) { return std::fabs(x); }); break;
      case e_neg: unary([](double x) { return -x; }); break;
      case e_ceiling: unary([](double x) { return std::ceil(x); }); break;
      case e_floor: unary([](double x) { return std::floor(x); }); break;
      case e_round: unary([](double x) { return std::round(x); }); break;
      case e_truncate: unary([](double x) { return std::trunc(x); }); break;
      case e_cvi: unary([](double x) { return static_cast<double>(ToInt(x)); }); break;
      // There is nothing to convert, since operands are doubles already.
      case e_cvr:
        break;
      // Outside their domain, the root and the logarithms leave the operand rather than turn it
      // into NaN or minus infinity: -4 sqrt stays -4.
      case e_sqrt: unary([](double x) { return x >= 0 ? std::sqrt(x) : x; }); break;
      case e_ln: unary([](double x) { return x > 0 ? std::log(x) : x; }); break;
      case e_log: unary([](double x) { return x > 0 ? std::log10(x) : x; }); break;
      case e_sin: unary([](double x) { return std::sin(x * s_radians_per_degree); }); break;
      case e_cos: unary([](double x) { return std::cos(x * s_radians_per_degree); }); break;

      case e_eq: compare(equal); break;
      case e_ne: compare([&](Operand y, Operand x) { return !equal(y, x); }); break;
      case e_ge: compare([](Operand y, Operand x) { return y.number >= x.number; }); break;
      case e_gt: compare([](Operand y, Operand x) { return y.number > x.number; }); break;
      case e_le: compare([](Operand y, Operand x) { return y.number <= x.number; }); break;
      case e_lt: compare([](Operand y, Operand x) { return y.number < x.number; }); break;

      case e_and: logical([](int y, int x) { return y & x; }); break;
      case e_or: logical([](int y, int x) { return y | x; }); break;
      case e_xor: logical([](int y, int x) { return y ^ x; }); break;
      // clang-format on
      case e_not: {
        FLX_CHECK(!exec_stack.empty(), "");
        Stack::Operand& x = exec_stack.Top();
        // 52 gives -53, and true gives false.
        x.number = x.is_bool ? (x.number != 0 ? 0 : 1) : ~ToInt(x.number);
        break;
      }

      case e_pop:
        // An empty stack is let through here, while dup and exch refuse it.
        if (!exec_stack.empty()) exec_stack.Pop();
        break;
      case e_dup:
        FLX_CHECK(!exec_stack.empty(), "");
        exec_stack.Push(exec_stack.Top());
        break;
      case e_exch: {
        const int stack_sz = exec_stack.size();
        FLX_CHECK(stack_sz>=2, "");
        std::swap(exec_stack.FromTop(1), exec_stack.FromTop(2));
        break;
      }
      case e_copy: {
        FLX_CHECK(!exec_stack.empty(), "");
        // The count is popped first, so stack_sz no longer includes it.
        const int i1 = ToInt(exec_stack.PopNumber()), stack_sz = exec_stack.size();
        // When the sum is formed, i1 is at most stack_sz, so it can't overflow. The sum may reach
        // 100, the capacity of the stack. A count of 0 or less copies nothing.
        FLX_CHECK(i1<=stack_sz && i1+stack_sz<101, "");
        if (i1 > 0) exec_stack.Copy(i1);
        break;
      }
      case e_index: {
        FLX_CHECK(!exec_stack.empty(), "");
        const int i1 = ToInt(exec_stack.PopNumber()), stack_sz = exec_stack.size();
        FLX_CHECK(i1<stack_sz, "");
        FLX_CHECK(i1>=0, "");
        // An index of 0 means the top, which FromTop calls 1.
        exec_stack.Push(exec_stack.FromTop(i1 + 1));
        break;
      }
      case e_roll: {
        FLX_CHECK(exec_stack.size()>=2, "");
        // The shift lies above the count, so it has to be popped first.
        const int shift = ToInt(exec_stack.PopNumber()), i1 = ToInt(exec_stack.PopNumber());
        const int stack_sz = exec_stack.size();
        FLX_CHECK(i1>=0 && i1<=stack_sz, "");
        // Roll would divide by a count of 0.
        if (i1 > 0) exec_stack.Roll(i1, shift);
        break;
      }

      case e_if:
        FLX_CHECK(!exec_stack.empty(), "");
        // The operand is the index after the procedure, and the loop adds 1.
        if (exec_stack.PopIs(false)) i = static_cast<int>(ins.operand) - 1;
        break;
      case e_ifelse:
        FLX_CHECK(!exec_stack.empty(), "");
        // The operand is the index of the second procedure's record, which the loop then steps
        // past. After true, control runs on into the first procedure.
        if (!exec_stack.PopIs(true)) i = static_cast<int>(ins.operand);
        break;
      // Reached only from the end of a first procedure, which the second one follows.
      case e_expression:
        // The operand is the index of the second procedure's last instruction, so the loop goes on
        // after it.
        i = static_cast<int>(ins.operand);
        break;
      // The parser rejects names it doesn't know, so it never compiles an e_null.
      case e_null:
        break;
    }
  }
}

}  // namespace flx::PDF::Funct
