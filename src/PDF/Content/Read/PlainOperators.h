#pragma once
#include "PDF/Content/Syntax/Operator.h"

namespace flx::PDF {
class ElementBuilderImpl;
class Operands;

// Carries out an operator that needs nothing but its operands, of which there are as many as it takes. False
// for those that need resources or a reader. An operand of the wrong kind throws before anything changes.
bool ApplyPlainOperator(Operator op, Operands& operands, ElementBuilderImpl& element);

}  // namespace flx::PDF
