/*
 * Deciphers in place the strings of one object just read. DecipherStrings sends a visitor into it,
 * which goes down through arrays, dictionaries and stream dictionaries and replaces the bytes of
 * each string it meets. The object and generation numbers stay the same all the way, since nested
 * strings are enciphered under the object that holds them. A second run would decipher the same
 * strings again.
 */
#include "SDF/Security/StringCipher.h"

#include <vector>

#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/SecurityHandler.h"
#include "SDF/Stream.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

class DecipherVisitor final : public ObjVisitor {
public:
  DecipherVisitor(SecurityHandler& handler, std::uint32_t obj_num, std::uint16_t gen_num)
      : m_handler(handler), m_obj_num(obj_num), m_gen_num(gen_num) {}

  void VisitStr(Str* string) override {
    // The buffer is a member, so that its memory serves one string after another.
    m_bytes.assign(string->GetBuffer(), string->GetBuffer() + string->Size());
    m_handler.DecryptString(m_bytes, m_obj_num, m_gen_num);
    string->SetLoadedBytes(m_bytes);
  }

  void VisitArray(Array* array) override {
    for (std::size_t i = 0; i < array->Size(); ++i) array->GetAt(i)->Accept(*this);
  }

  void VisitDict(Dict* dict) override {
    // A signature is written after everything is enciphered. Its keys are compared here, since looking one
    // up may load the very object that is being read.
    bool is_signature = false;
    for (DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
      if (entry.Key().Compare(e_ByteRange) == 0) is_signature = true;
    }
    for (DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
      if (!is_signature || entry.Key().Compare(e_Contents) != 0) entry.Value()->Accept(*this);
    }
  }

  void VisitStream(Stream* stream) override { VisitDict(&stream->GetDict()); }
  // The target is enciphered under its own numbers, and references can form loops.
  void VisitIndirect(Indirect*) override {}

private:
  SecurityHandler& m_handler;
  const std::uint32_t m_obj_num;
  const std::uint16_t m_gen_num;
  std::vector<std::uint8_t> m_bytes;
};

}  // namespace

void DecipherStrings(Obj& obj, SecurityHandler& handler, std::uint32_t obj_num, std::uint16_t gen_num) {
  DecipherVisitor visitor(handler, obj_num, gen_num);
  obj.Accept(visitor);
}

}  // namespace flx::SDF
