#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
class SecurityHandler;

// Deciphers the strings of an object that was read from an encrypted file. The numbers are those in the
// object's header there. Neither the Encrypt dictionary nor members of object streams have such strings.
void DecipherStrings(Obj& obj, SecurityHandler& handler, std::uint32_t obj_num, std::uint16_t gen_num);

}  // namespace flx::SDF
