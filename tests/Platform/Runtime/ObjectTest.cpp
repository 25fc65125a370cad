/*
 * Exercises text conversion, null references, events, streams and the lookup of classes by name.
 * The stream test supplies only ReadAt and GetSize and gets positions, clones and asynchronous
 * reads from the base class. The event test changes the event while it is being raised, which
 * fixes what handlers may count on.
 */
#include <folivex/Runtime/Object.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <type_traits>
#include <utility>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Event.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/Runtime/String.h>

namespace folivex {
namespace {

TEST(String, ConvertsBetweenUtf8AndUtf16) {
  const struct {
    const char* name;
    std::string utf8;
    std::u16string units;
    // Differs from the input where that is bad.
    std::string back;
  } cases[] = {
      {"one to four bytes", "a\u00E9\u20AC\U0001F600", u"a\u00E9\u20AC\U0001F600", "a\u00E9\u20AC\U0001F600"},
      {"stray and cut", "\x80z\xE2\x82", u"\uFFFDz\uFFFD", "\uFFFDz\uFFFD"},
      {"too long", "\xC0\xAF", u"\uFFFD\uFFFD", "\uFFFD\uFFFD"},
      {"a surrogate", "\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", "\uFFFD\uFFFD\uFFFD"},
      {"beyond Unicode", "\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", "\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"a zero", std::string("a\0b", 3), std::u16string(u"a\0b", 3), std::string("a\0b", 3)},
  };
  // A byte that cannot belong to a sequence gives one U+FFFD of its own, but a sequence cut short
  // gives one in all: C0 AF becomes two marks, E2 82 at the end a single one.
  for (const auto& c : cases) {
    EXPECT_EQ(String(c.utf8).Units(), c.units) << c.name;
    EXPECT_EQ(String(c.units).ToUtf8(), c.back) << c.name;
  }
  // The letter parts the two halves, so each becomes U+FFFD. The closing 0 ends the text.
  const char16_t half_pairs[] = {0xD83D, u'a', 0xDE00, 0};
  EXPECT_EQ(String(half_pairs).ToUtf8(), "\uFFFDa\uFFFD");
  EXPECT_TRUE(String(static_cast<const char*>(nullptr)).IsEmpty());
}

// So that loops over them are safe: `for (char16_t unit : field->GetName().Units())`.
static_assert(std::is_same_v<decltype(std::declval<String>().Units()), std::u16string>);

TEST(Ref, FailsOnNull) {
  const Ref<Buffer> nothing;
  try {
    nothing->GetSize();
    FAIL();
  } catch (const Exception& failure) {
    EXPECT_EQ(failure.GetHResult(), E_POINTER);
  }
}

TEST(Event, HandlersMayChangeIt) {
  Event<int> event;
  std::string log;
  // The first handler needs this token before it is known, so it captures the variable by
  // reference.
  Event<int>::Token second = 0;
  event.Add([&](int) {
    log += "1";
    event.Remove(second);
    event.Add([&](int) { log += "3"; });
  });
  second = event.Add([&](int) { log += "2"; });
  event.Raise(0);
  // A round runs the handlers it started with: the removed 2 still runs and the new 3 waits. The
  // second round runs 1 and one 3, and adds another 3 for later.
  EXPECT_EQ(log, "12");
  event.Raise(0);
  EXPECT_EQ(log, "1213");
}

// The least that an app writes for a stream of its own.
class Alphabet final : public RandomAccessStream {
public:
  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    // Comparing first keeps 26 - offset from wrapping. At offset 20 a buffer of 100 bytes gets
    // min(100, 6) = 6.
    const std::size_t count = offset < 26 ? std::min<std::size_t>(buffer.size(), 26 - offset) : 0;
    for (std::size_t i = 0; i < count; ++i) buffer[i] = static_cast<std::uint8_t>('a' + offset + i);
    return count;
  }
  std::uint64_t GetSize() override { return 26; }
};

std::string ToText(const Ref<Buffer>& bytes) { return {bytes->GetBytes().begin(), bytes->GetBytes().end()}; }

TEST(Streams, HavePositionsOfTheirOwn) {
  const Ref<IRandomAccessStream> stream = Make<Alphabet>();
  const Ref<IInputStream> tail = stream->GetInputStreamAt(20);
  EXPECT_EQ(ToText(stream->ReadAsync(3)->Get()), "abc");
  EXPECT_EQ(ToText(tail->ReadAsync(100)->Get()), "uvwxyz");
  EXPECT_EQ(ToText(stream->CloneStream()->ReadAsync(2)->Get()), "ab");
  EXPECT_EQ(stream->GetPosition(), 3U);
  EXPECT_THROW(stream->WriteAsync(Make<Buffer>(std::size_t{1}))->Get(), Exception);
}

TEST(Activation, KnowsItsClasses) {
  IActivationFactory* factory = nullptr;
  EXPECT_EQ(DllGetActivationFactory("folivex.ThreadPool", &factory), S_OK);
  EXPECT_NE(factory, nullptr);
  // The pointer still holds the first factory here, so the null below shows that a failed call
  // clears it.
  EXPECT_EQ(DllGetActivationFactory("folivex.Nothing", &factory), 0x80040111);
  EXPECT_EQ(factory, nullptr);
}

}  // namespace
}  // namespace folivex
