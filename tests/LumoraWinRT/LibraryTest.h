#pragma once
#include <gtest/gtest.h>

#include <ostream>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

#include "LumoraWinRT/TestCalls.h"

namespace folivex {

inline void PrintTo(const String& text, std::ostream* output) { *output << text.ToUtf8(); }

// Finds objects that keep each other alive.
struct LibraryTest : testing::Test {
  void TearDown() override { EXPECT_EQ(DllCanUnloadNow(), S_OK) << "Objects of the library are still alive"; }
};

}  // namespace folivex
