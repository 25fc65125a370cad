#include "PDF/Function/Function.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

TEST(Function, IdentityInAnyCase) {
  SDF::Name name("Identity");
  const Function function(&name);
  EXPECT_EQ(function.GetType(), Function::e_identity);
  double out = 0;
  function.Eval(std::begin({0.3}), &out);
  EXPECT_EQ(out, 0.3);
}

}  // namespace
}  // namespace flx::PDF
