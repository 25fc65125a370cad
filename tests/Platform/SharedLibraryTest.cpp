/*
 * Loads the system's maths library, calls a function from it by name, and expects an exception for
 * a missing function or library.
 */
#include "Platform/SharedLibrary.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"

namespace flx::Platform {
namespace {

TEST(SharedLibrary, GivesFunctionsOrThrows) {
  const SharedLibrary math("libm.so.6");
  EXPECT_EQ(math.GetFunction<double(double)>("sqrt")(9), 3);
  EXPECT_THROW(math.GetFunction<void()>("no_such_function"), Common::Exception);
  EXPECT_THROW(SharedLibrary("libno-such-library.so.1"), Common::Exception);
}

}  // namespace
}  // namespace flx::Platform
