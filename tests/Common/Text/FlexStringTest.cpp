/*
 * Checks where the text of a FlexString is stored, that it stays terminated through each change of
 * length, and that a FlexBuffer can append a part of itself.
 */
#include "Common/Text/FlexString.h"

#include <gtest/gtest.h>

namespace flx {
namespace {

template <class String>
bool IsInline(String& string) {
  // Text is inline when its address falls within the bytes of the object.
  const char* object = reinterpret_cast<const char*>(&string);
  return string.Data() >= object && string.Data() < object + sizeof string;
}

TEST(FlexString, KeepsShortTextInTheObject) {
  // 126 characters still fit; the 127th moves the text out.
  FlexString string(std::string(126, 'a'));
  EXPECT_TRUE(IsInline(string));
  string.Append("b");
  EXPECT_FALSE(IsInline(string));
  EXPECT_EQ(string.CStr(), std::string(126, 'a') + "b");
  string.Append("");
  EXPECT_EQ(string.Length(), 127U);
}

TEST(FlexString, EndsInANulByte) {
  FlexString string;
  EXPECT_STREQ(string.CStr(), "");
  string.Append("hello");
  string.Resize(4);
  EXPECT_STREQ(string.CStr(), "hell");
  string.Resize(6);
  // Growing fills with zero bytes, which a comparison of C strings wouldn't show.
  EXPECT_EQ(string.View(), std::string_view("hell\0\0", 6));
  string.Resize(4);
  EXPECT_STREQ(string.Concat("o").CStr(), "hello");
  const FlexString copy = string;
  EXPECT_STREQ(copy.CStr(), "hell");
  EXPECT_EQ(copy.ToStdString(), "hell");
  const FlexString moved = std::move(string);
  EXPECT_STREQ(moved.CStr(), "hell");
  EXPECT_STREQ(string.CStr(), "");  // NOLINT(bugprone-use-after-move,clang-analyzer-cplusplus.Move)
}

TEST(FlexString, AppendsItself) {
  FlexBuffer buffer("0123456789");
  std::string expected = "0123456789";
  for (int i = 0; i < 6; ++i) {
    // The source lies in the buffer that Append may have to enlarge. Lengths run 10, 19, 37 up to
    // 577.
    buffer.Append(buffer.View().substr(1));
    expected += expected.substr(1);
  }
  EXPECT_EQ(buffer.View(), expected);
}

}  // namespace
}  // namespace flx
