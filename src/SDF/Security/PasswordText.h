#pragma once
#include <cstdint>
#include <vector>

namespace flx {
class UString;
}

namespace flx::SDF {

// The bytes of a password. AES-256 (revision 5 and 6) wants UTF-8; older encryption PDFDocEncoding, and UTF-8
// for letters that this lacks.
std::vector<std::uint8_t> EncodePassword(const UString& password, bool is_utf8);
// All that a program may have made of a password, for opening a file. Not all follow the rules.
std::vector<std::vector<std::uint8_t>> ListPasswordEncodings(const UString& password);

}  // namespace flx::SDF
