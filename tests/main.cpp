// Linked as an object, not from a library: a stray second main function then fails the link, where it would
// otherwise take this one's place and pass without running a test.
#include <gmock/gmock.h>

// The library of the tests' web server isn't built with the thread sanitizer, which so misses the guards of
// its static variables. None of the kit's code runs on that server's threads.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libcpp-httplib.so";
}

int main(int argc, char** argv) {
  testing::InitGoogleMock(&argc, argv);
  if (testing::UnitTest::GetInstance()->total_test_count() == 0) return 1;
  return RUN_ALL_TESTS();
}
