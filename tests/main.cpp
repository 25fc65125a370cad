// Linked as an object, not from a library: a stray second main function then fails the link, where it would
// otherwise take this one's place and pass without running a test.
#include <gmock/gmock.h>

#include <cstdlib>

// Neither the library of the tests' web server nor the standard library is built with the thread sanitizer.
// So it misses the guards of the one's static variables, and how threads share an exception with the other's
// help. None of the kit's code runs on that server's threads.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libcpp-httplib.so\nrace:std::__exception_ptr::exception_ptr::_M_release";
}

int main(int argc, char** argv) {
  // Text is measured alike on all machines.
  setenv("FONTCONFIG_FILE", FLX_TEST_FONTS, 1);
  testing::InitGoogleMock(&argc, argv);
  if (testing::UnitTest::GetInstance()->total_test_count() == 0) return 1;
  return RUN_ALL_TESTS();
}
