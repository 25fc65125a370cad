/*
 * Checks the names of some tool modes by their numbers, so that a reordered enum is noticed, with
 * 35 giving the fallback name, and finds one mode by its name.
 */
#include "PDF/View/Interaction/ToolMode.h"

#include <gtest/gtest.h>

namespace flx::PDF {
namespace {

TEST(ToolMode, HasNames) {
  using Names = SimpleEnumMapper<ToolMode>;
  const std::pair<int, const char*> cases[] = {{0, "Custom tool"}, {6, "Annotation Edit"}, {8, "Arrow"},
                                               {18, "Text Box"},   {34, "Typewriter"},     {35, "Unknown"}};
  for (const auto& [value, name] : cases) EXPECT_STREQ(Names::GetName(ToolMode{value}), name);
  EXPECT_EQ(Names::GetType("Text Select by Structure"), ToolMode{3});
}

}  // namespace
}  // namespace flx::PDF
