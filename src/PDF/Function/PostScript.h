#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Function/FunctionImpl.h"

namespace flx::PDF::Funct {

// A program for a stack machine, compiled when the function is built.
class PostScript final : public FunctionImpl {
public:
  // The operators come first and in the order of their names.
  enum Operator : std::uint8_t {
    e_abs,
    e_add,
    e_and,
    e_atan,
    e_bitshift,
    e_ceiling,
    e_copy,
    e_cos,
    e_cvi,
    e_cvr,
    e_div,
    e_dup,
    e_eq,
    e_exch,
    e_exp,
    e_false,
    e_floor,
    e_ge,
    e_gt,
    e_idiv,
    e_if,
    e_ifelse,
    e_index,
    e_le,
    e_ln,
    e_log,
    e_lt,
    e_mod,
    e_mul,
    e_ne,
    e_neg,
    e_not,
    e_or,
    e_pop,
    e_roll,
    e_round,
    e_sin,
    e_sqrt,
    e_sub,
    e_true,
    e_truncate,
    e_xor,
    e_expression,
    e_number,
    e_null
  };
  struct Instruction {
    Operator instruct_id;
    // The number to push, or the index that control may jump to.
    double operand;
  };

  explicit PostScript(SDF::Obj* obj);
  Function::Type GetType() const override { return Function::e_postscript; }
  void Eval(const double* in, double* out) const override;
  std::size_t CountSteps() const override { return m_funct.size(); }

private:
  class Stack;
  void Execute(Stack& exec_stack) const;

  // Starts with the record of the whole program. Jumps lead forward only, so each instruction runs at most
  // once.
  std::vector<Instruction> m_funct;
};

}  // namespace flx::PDF::Funct
