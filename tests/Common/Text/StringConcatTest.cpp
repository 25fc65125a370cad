/*
 * Writes lists of mixed pieces through StringConcat, into several kinds of stream and directly
 * into a string. The same routine runs for each stream type, so they have to agree on appending,
 * shrinking and content. The last test changes the locale of the whole process and puts it back.
 */
#include "Common/Text/StringConcat.h"

#include <gtest/gtest.h>

#include <clocale>

#include "Common/Text/StringSlice.h"
#include "Common/Text/StringStream.h"

namespace flx {
namespace {

using Piece = StringConcat::Piece;

template <class Stream>
void WriteTwice() {
  Stream stream;
  EXPECT_EQ(StringConcat({0.5, -7, Piece::Hex(255)}).WriteTo(stream), "0.5-7ff");
  // The second write returns what the first one left as well, so WriteTo gives the whole content
  // of the stream.
  EXPECT_EQ(StringConcat({std::string(300, 'x'), 1U}).WriteTo(stream),
            "0.5-7ff" + std::string(300, 'x') + "1");
  // 7 + 300 + 1 characters less 303 leave 5. Shrinking by 99 then empties the stream instead of
  // failing.
  stream.Shrink(303);
  EXPECT_EQ(stream.GetContent(), "0.5-7");
  stream.Shrink(99);
  EXPECT_EQ(stream.GetContent(), "");
}

TEST(StringConcat, WritesIntoAnyStream) {
  WriteTwice<StdStringStream>();
  WriteTwice<FlexStringStream<>>();
  WriteTwice<FlexStringStream<256>>();
}

TEST(StringConcat, KeepsEveryDigitOfTheLastPiece) {
  // Written as a subtraction because 2147483648 doesn't fit an int.
  EXPECT_EQ(StringConcat({-2147483647 - 1}).ToStdString(), "-2147483648");
  EXPECT_EQ(StringConcat({4294967295U}).ToStdString(), "4294967295");
  EXPECT_EQ(StringConcat({Piece::Hex(0xFFFFFFFF)}).ToStdString(), "ffffffff");
  EXPECT_EQ(StringConcat({-1.23457e-100}).ToStdString(), "-1.23457e-100");
  EXPECT_EQ(StringConcat({}).ToStdString(), "");
}

TEST(StringConcat, FormatHoldsForTheFollowingDoubles) {
  // "%.2f" reaches past the " " piece to 2.0, until the null format restores the default.
  EXPECT_EQ(StringConcat({0.5, " ", Piece::Format("%.2f"), 1e20, " ", 2.0, Piece::Format(nullptr), " ", 2.0})
                .ToStdString(),
            "0.5 100000000000000000000.00 2.00 2");
}

// Skipped where no locale with a decimal comma is installed.
TEST(StringConcat, NumbersDoNotFollowTheLocale) {
  // Copied, because a later setlocale call may overwrite the string it returned.
  const std::string previous = std::setlocale(LC_ALL, nullptr);
  const char* comma = nullptr;
  for (const char* name : {"de_DE.UTF-8", "de_DE.utf8", "fr_FR.UTF-8", "de_DE"}) {
    if (!comma) comma = std::setlocale(LC_ALL, name);
  }
  if (!comma) GTEST_SKIP();
  // EXPECT, not ASSERT, so that a failure still reaches the line that restores the locale.
  EXPECT_EQ(StringConcat({0.5}).ToStdString(), "0.5");
  double value = 0;
  EXPECT_TRUE(StringSlice::ToDouble("0.5", value));
  std::setlocale(LC_ALL, previous.c_str());
}

}  // namespace
}  // namespace flx
