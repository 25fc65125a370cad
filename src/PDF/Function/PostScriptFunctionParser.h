#pragma once
#include <vector>

#include "PDF/Function/PostScript.h"
#include "SDF/Read/Parser.h"

namespace flx::PDF::Funct {

// Compiles the program of a calculator function.
class PostScriptFunctionParser final : public SDF::Parser {
public:
  PostScriptFunctionParser(SDF::DocImpl* doc, Filters::Filter& program,
                           std::vector<PostScript::Instruction>& instructions)
      : Parser(doc, program), m_funct(instructions) {}
  void ParseExpression();

private:
  // Compiles the next operator and the operands before it. False at the end of the data.
  bool OprDispatch();
  void CompileOperands();
  void CompileIf();
  void CompileIfElse();

  std::vector<PostScript::Instruction>& m_funct;
  // Where procedures start that no `if` or `ifelse` has claimed yet.
  std::vector<int> m_cur_expr;
};

}  // namespace flx::PDF::Funct
