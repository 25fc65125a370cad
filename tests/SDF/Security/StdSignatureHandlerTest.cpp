/*
 * Tests that a signer loaded from PKCS #12 data, in memory or from a path, makes signatures that
 * verify over exactly the bytes appended since its reset, and that unusable keys make its
 * constructor throw. One helper runs a reset, append and sign cycle. The failures come from a
 * table whose rows give the condition and message expected in the exception, so rewording either
 * in the handler breaks a row here.
 */
#include "SDF/Security/StdSignatureHandler.h"

#include <functional>

#include <gtest/gtest.h>
#include <openssl/err.h>

#include "Common/Exception.h"
#include "Platform/Scratch.h"
#include "SDF/TestKeys.h"

namespace flx::SDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes AsBytes(std::string_view text) { return {text.begin(), text.end()}; }

Bytes Sign(StdSignatureHandler& handler, std::string_view first, std::string_view second) {
  handler.Reset();
  handler.AppendData(AsBytes(first));
  handler.AppendData(AsBytes(second));
  return handler.CreateSignature();
}

}  // namespace

TEST(StdSignatureHandler, SignsWhatWasAppendedSinceTheReset) {
  const TestKey key("Signer"), issuer("Issuer");
  for (const auto contents : {TestKey::e_key_and_certificate, TestKey::e_old_ciphers}) {
    // The password is given as UTF-8 bytes C3 A4 when the key is made and as UTF-16 00E4 when it
    // is opened, so a wrong conversion of non-ASCII text fails here.
    StdSignatureHandler handler(key.MakePKCS12("p\xC3\xA4ss", contents, &issuer), UString(u"p\u00E4ss"));
    const Bytes signature = Sign(handler, "first ", "second");
    EXPECT_TRUE(IsValid(signature, AsBytes("first second")));
    EXPECT_FALSE(IsValid(signature, AsBytes("first Second")));
    // Signing again with nothing appended must cover the same data, so creating a signature may
    // not use up what was collected.
    EXPECT_TRUE(IsValid(handler.CreateSignature(), AsBytes("first second"))) << "the second time";
  }
  EXPECT_EQ(ERR_peek_error(), 0u) << "errors are left to the host program";
}

TEST(StdSignatureHandler, RefusesUnusableKeys) {
  const TestKey key("Signer");
  const Scratch scratch;
  const Bytes p12 = key.MakePKCS12("secret");
  const std::string path = scratch.Write("key.p12", {reinterpret_cast<const char*>(p12.data()), p12.size()});
  EXPECT_NO_THROW(StdSignatureHandler(UString(path, UString::e_utf8), UString(u"secret")));

  const UString secret(u"secret"), wrong(u"Secret");
  // Bytes() is expected to arrive as a null pointer, first(0) as a valid pointer with no length,
  // hence their different conditions.
  const struct {
    const char* name;
    // Deferred, so that the constructor throws inside the loop's try block.
    std::function<void()> make;
    const char *condition, *message;
  } cases[] = {
      {"no file", [&] { StdSignatureHandler(UString(u"/no/such.p12"), secret); }, "fp != NULL",
       "Failed opening private key file!"},
      {"no bytes", [&] { StdSignatureHandler(Bytes(), secret); }, "in_pkcs12Buffer != NULL",
       "Failed opening private key file!"},
      {"size 0", [&] { StdSignatureHandler(std::span(p12).first(0), secret); }, "in_pkcs12BuffSize != 0",
       "Failed opening private key file!"},
      {"cut off", [&] { StdSignatureHandler(std::span(p12).first(100), secret); }, "p12 != NULL",
       "Failed to parse private key file!"},
      {"another file", [&] { StdSignatureHandler(AsBytes("0\x03\x02\x01\x09"), secret); }, "p12 != NULL",
       "Failed to parse private key file!"},
      {"wrong password", [&] { StdSignatureHandler(p12, wrong); }, "parseResult != 0",
       "Failed to parse private key file!"},
      {"wrong password for a file", [&] { StdSignatureHandler(UString(path, UString::e_utf8), wrong); },
       "parseResult != 0", "Failed to parse private key file!"},
      {"no key", [&] { StdSignatureHandler(key.MakePKCS12("secret", TestKey::e_certificate_only), secret); },
       "parseResult != 0", "Failed to parse private key file!"},
  };
  for (const auto& c : cases) {
    try {
      c.make();
      ADD_FAILURE() << c.name;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetCondition(), c.condition) << c.name;
      EXPECT_EQ(e.GetMessage(), c.message) << c.name;
    }
  }
}

}  // namespace flx::SDF
