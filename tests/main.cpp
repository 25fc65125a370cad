// Linked as an object, not from a library: a stray second main function then fails the link, where it would
// otherwise take this one's place and pass without running a test.
#include <gmock/gmock.h>

int main(int argc, char** argv) {
  testing::InitGoogleMock(&argc, argv);
  if (testing::UnitTest::GetInstance()->total_test_count() == 0) return 1;
  return RUN_ALL_TESTS();
}
