/*
 * Turns a password into the byte strings from which a PDF program may have derived a key, UTF-8
 * first, without repeats.
 */
#include "SDF/Security/PasswordText.h"

#include <algorithm>
#include <string>

#include "Common/Text/UString.h"

namespace flx::SDF {

std::vector<std::uint8_t> EncodePassword(const UString& password, bool is_utf8) {
  // The first call only measures, and the second fills the buffer.
  std::vector<std::uint8_t> bytes(password.ConvertToPDFText(nullptr, 0));
  password.ConvertToPDFText(bytes.data(), bytes.size());
  // One byte for each letter, unless PDFDocEncoding lacks some.
  if (!is_utf8 && bytes.size() == password.Length()) return bytes;
  const std::string utf8 = password.ConvertToUtf8();
  return {utf8.begin(), utf8.end()};
}

std::vector<std::vector<std::uint8_t>> ListPasswordEncodings(const UString& password) {
  // Older versions of the kit escaped what isn't ASCII.
  const std::string ascii = password.ConvertToAscii();
  std::vector<std::vector<std::uint8_t>> encodings;
  // An é is c3 a9 in UTF-8 but e9 in PDFDocEncoding, so both are kept. When EncodePassword falls
  // back to UTF-8, the second equals the first and is dropped.
  for (auto& bytes : {EncodePassword(password, true), EncodePassword(password, false),
                      std::vector<std::uint8_t>(ascii.begin(), ascii.end())})
    if (std::find(encodings.begin(), encodings.end(), bytes) == encodings.end()) encodings.push_back(bytes);
  return encodings;
}

}  // namespace flx::SDF
