/*
 * Compiles the text of a program into a flat list in one pass. ParseExpression calls OprDispatch
 * once per keyword, which first adds the operands read before it and then deals with the keyword.
 * An opening bracket adds a provisional record and puts its index on m_cur_expr. A later if or
 * ifelse takes the latest indexes off again and turns the records into jumps, as only then the
 * ends of the procedures are known.
 */
#include "PDF/Function/PostScriptFunctionParser.h"

#include <algorithm>
#include <iterator>
#include <string>

#include "Common/Exception.h"

namespace flx::PDF::Funct {

namespace {

using enum PostScript::Operator;

// Has to stay sorted for the binary search and in step with the first values of
// PostScript::Operator, since the position of a name is cast to the operator.
constexpr std::string_view s_operator_names[] = {
    "abs",   "add",  "and",   "atan", "bitshift", "ceiling", "copy", "cos",      "cvi",  "cvr", "div",
    "dup",   "eq",   "exch",  "exp",  "false",    "floor",   "ge",   "gt",       "idiv", "if",  "ifelse",
    "index", "le",   "ln",    "log",  "lt",       "mod",     "mul",  "ne",       "neg",  "not", "or",
    "pop",   "roll", "round", "sin",  "sqrt",     "sub",     "true", "truncate", "xor"};

PostScript::Operator FindOperator(std::string_view name) {
  if (name == "{") return e_expression;
  const auto* const found = std::lower_bound(std::begin(s_operator_names), std::end(s_operator_names), name);
  if (found == std::end(s_operator_names) || *found != name) return e_null;
  return static_cast<PostScript::Operator>(found - std::begin(s_operator_names));
}

}  // namespace

void PostScriptFunctionParser::ParseExpression() {
  OprDispatch();
  // The first keyword has to be the opening bracket, with no operand before it.
  FLX_CHECK(m_funct.size() == 1 && m_funct[0].instruct_id == e_expression,
            "Invalid PostScript function");
  while (OprDispatch()) {
    // A picture may need it a million times.
    constexpr std::size_t longest = 1'000'000;
    FLX_CHECK(m_funct.size() <= longest, "Invalid PostScript function");
  }
  m_funct[0].operand = static_cast<double>(m_funct.size() - 1);
  // Only the outermost procedure may be left, at index 0; one that no if or ifelse took would
  // still be listed.
  FLX_CHECK(m_cur_expr.size() == 1,
            "Invalid PostScript function. if/ifelse statements don't match the procedure brackets.");
  FLX_CHECK(m_cur_expr[0] == 0,
            "Invalid PostScript function. if/ifelse statements don't match the procedure brackets.");
}

bool PostScriptFunctionParser::OprDispatch() {
  ClearStack();
  while (GetObj()) {
  }
  const std::string_view keyword = GetToken();
  if (keyword.empty()) return false;
  CompileOperands();
  // A closing bracket adds nothing, since if and ifelse work out the end from the size of the
  // list.
  if (keyword == "}") return true;
  const PostScript::Instruction ins = {FindOperator(keyword), 0};
  FLX_CHECK(ins.instruct_id != e_null,
            "Unknown operator: " + std::string(keyword) + " encountered in a PostScript function");
  if (ins.instruct_id == e_if) {
    CompileIf();
  } else if (ins.instruct_id == e_ifelse) {
    CompileIfElse();
  } else {
    // Taken before the record is added, so this is the index of that record.
    if (ins.instruct_id == e_expression) m_cur_expr.push_back(static_cast<int>(m_funct.size()));
    m_funct.push_back(ins);
  }
  return true;
}

void PostScriptFunctionParser::CompileOperands() {
  for (std::size_t i = 0; i < GetStackSize(); ++i) {
    const SDF::Obj& operand = *GetStackAt(i);
    if (operand.IsBool()) {
      m_funct.push_back({operand.GetBool() ? e_true : e_false, 0});
    } else {
      FLX_CHECK(operand.IsNumber(), "Invalid operand to a PostScript function");
      m_funct.push_back({e_number, operand.GetNumber()});
    }
  }
}

void PostScriptFunctionParser::CompileIf() {
  FLX_CHECK(m_cur_expr.size()>0&& m_cur_expr.back()<(int)m_funct.size(), "Invalid PostScript function");
  FLX_CHECK(m_funct[m_cur_expr.back()].instruct_id == e_expression, "Invalid PostScript function");
  // The jump stands before its procedure, where the condition is on top of the stack. In { dup 0
  // lt { neg } if }, the record at 4 gets 6, the index after neg at 5.
  m_funct[m_cur_expr.back()] = {e_if, static_cast<double>(m_funct.size())};
  m_cur_expr.pop_back();
}

void PostScriptFunctionParser::CompileIfElse() {
  FLX_CHECK(m_cur_expr.size()>1&& m_cur_expr.back()<(int)m_funct.size(), "Invalid PostScript function");
  FLX_CHECK(m_funct[m_cur_expr.back()].instruct_id == e_expression, "Invalid PostScript function");
  FLX_CHECK(m_funct[m_cur_expr[m_cur_expr.size()-2]].instruct_id == e_expression,
            "Invalid PostScript function");
  const int second = m_cur_expr.back();
  // In { 0 lt { 1 } { 2 } ifelse }, the procedures have their records at 3 and 5, and the last
  // instruction is 6. Record 5 gets 6, to leave after the first procedure, and record 3 gets 5, to
  // reach the second.
  m_funct[second].operand = static_cast<double>(m_funct.size() - 1);
  m_cur_expr.pop_back();
  m_funct[m_cur_expr.back()] = {e_ifelse, static_cast<double>(second)};
  m_cur_expr.pop_back();
}

}  // namespace flx::PDF::Funct
