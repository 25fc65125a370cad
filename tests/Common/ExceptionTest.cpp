/*
 * Checks what an exception records and how it prints. The check macros throw when their condition
 * is false and store the condition's text, the function, the file and the message; a helper
 * catches the exception so that tests can read these fields. The function name is cut out of a
 * compiler-made signature, which is also tested on its own with sample signatures.
 */
#include "Common/Exception.h"

#include <gtest/gtest.h>

namespace flx::Common {
namespace {

// Gives the macros a constructor, a call operator and a static template to fail in, whose
// signatures differ in form.
struct Thrower {
  explicit Thrower(bool ok) { FLX_CHECK(ok, "Bad thrower"); }
  bool operator()(int value) const {
    // The uneven spacing is deliberate: the recorded condition must match the source text exactly.
    FLX_CHECK(value > 0 && value<9, std::string("Bad value ") + std::to_string(value));
    return true;
  }
  template <class T>
  static std::string* Make(T value) {
    FLX_CHECK_AS(BadAllocException, value == 0, "");
    return nullptr;
  }
};

// Returns a copy of what the call throws. The copy is a plain Exception even if a derived class
// was thrown, so the class has to be tested otherwise. If nothing is thrown, an empty exception
// comes back.
template <class Call>
Exception Caught(Call call) {
  try {
    call();
  } catch (const Exception& e) {
    return e;
  }
  return {};
}

TEST(Exception, FullTextNamesEveryField) {
  const Exception e("cpIn <= 0x10FFFF", -7, "a\\b/Uni.cpp", "flx::Uni::FromUTF16", "Bad UTF16", 12);
  EXPECT_EQ(e.ToString(),
            "Exception: \n\t Message: Bad UTF16\n\t Conditional expression: cpIn <= 0x10FFFF"
            "\n\t Filename   : Uni.cpp\n\t Function   : flx::Uni::FromUTF16\n\t Linenumber : -7\n");
  EXPECT_STREQ(e.what(), "Bad UTF16");
  EXPECT_EQ(e.GetCode(), 12U);
  EXPECT_STREQ(e.GetTypeName(), "unspecified");
}

TEST(Exception, KeepsTheBaseNameOfTheFile) {
  const struct {
    const char *path, *name;
  } cases[] = {{"a/b\\c.cpp", "c.cpp"}, {"a\\b/c.cpp", "c.cpp"}, {"c.cpp", "c.cpp"}, {"a/b/", ""}};
  // Both kinds of slash separate folders, whichever comes last counts, and a path that ends in one
  // has an empty base name.
  for (const auto& c : cases) EXPECT_EQ(Exception("", 0, c.path, "", "").GetSourceFile(), c.name) << c.path;
}

TEST(Exception, ChecksRecordConditionFunctionAndMessage) {
  const Exception constructor = Caught([] { Thrower thrower(false); });
  EXPECT_EQ(constructor.GetCondition(), "ok");
  EXPECT_TRUE(constructor.GetFunction().ends_with("Thrower::Thrower")) << constructor.GetFunction();
  EXPECT_EQ(constructor.GetSourceFile(), "ExceptionTest.cpp");

  const Exception call = Caught([] { Thrower(true)(12); });
  EXPECT_EQ(call.GetCondition(), "value > 0 && value<9");
  EXPECT_EQ(call.GetMessage(), "Bad value 12");
}

TEST(Exception, ChecksRecordMacrosAsWritten) {
  const void* const nothing = nullptr;
  // NULL is a macro. If the condition were expanded before being turned into text, its definition
  // would be recorded instead of the name.
  EXPECT_EQ(Caught([&] { FLX_CHECK(nothing != NULL, ""); }).GetCondition(), "nothing != NULL");
  EXPECT_EQ(Caught([&] { FLX_CHECK_AS(Exception, nothing != NULL, ""); }).GetCondition(), "nothing != NULL");
}

TEST(Exception, DerivedChecksThrowTheirClass) { EXPECT_THROW(Thrower::Make(1), BadAllocException); }

TEST(Exception, CutsSignaturesToTheQualifiedName) {
  const struct {
    const char *signature, *name;
  } cases[] = {
      {"virtual void flx::Filters::Filter::Seek(int64_t, int)", "flx::Filters::Filter::Seek"},
      {"std::unique_ptr<a::B<int (*)(char)> > flx::C::D(std::function<void(int)>) const", "flx::C::D"},
      {"flx::UString::UString(const char*)", "flx::UString::UString"},
      {"const char* flx::{anonymous}::Find(int)", "flx::Find"},
      {"const char *flx::(anonymous namespace)::Find(int)", "flx::Find"},
      {"bool flx::A::operator()(int) const", "flx::A::operator()"},
      {"flx::A::operator bool() const", "flx::A::operator bool"},
      {"static T flx::A::Make(T) [with T = int]", "flx::A::Make"},
      {"flx::A::B(int)::<lambda(int)>", "flx::A::B"},
      {"int main()", "main"},
  };
  // Return types, parameters, template notes, lambdas and unnamed namespaces go; the parentheses
  // of operator() and the type in operator bool belong to the name and stay.
  for (const auto& c : cases) EXPECT_EQ(QualifiedName(c.signature), c.name) << c.signature;
}

}  // namespace
}  // namespace flx::Common
