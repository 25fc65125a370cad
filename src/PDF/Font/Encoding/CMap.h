#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "Common/Exception.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::Fnt {

// Maps the codes of a font's strings to CIDs or, as a font's /ToUnicode, to text. A CMap never changes, so
// any thread may use it. The predefined ones are read once, and shared by all documents.
class CMap {
public:
  // The built-in resources, which hold the predefined CMaps, can't be opened.
  class CMapNotFoundExc : public Common::Exception {
  public:
    using Exception::Exception;
    const char* GetTypeName() const noexcept override { return "CMapNotFoundExc"; }
  };

  // From the name of a predefined CMap, or from a stream. Of a damaged stream it keeps what can be read. Null
  // for other objects and unknown names, and when a stream maps nothing.
  static std::shared_ptr<const CMap> Create(SDF::Obj* obj);
  static std::shared_ptr<const CMap> CreateFromName(const std::string& name);
  virtual ~CMap() = default;

  // The CID; 0 when the code isn't mapped.
  virtual std::uint32_t Lookup(std::uint32_t code) const = 0;
  // Reads the code that the bytes start with, and returns its length. That may exceed `size` when the string
  // ends inside a code. A code that isn't mapped has the value 0.
  int Decode(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& value) const;
  // Stores at most `capacity` UTF-16 units. False, with U+FFFD, when the code isn't mapped.
  virtual bool GetUnicode(std::uint32_t code, char16_t* text, int capacity, int& count) const = 0;

  // The stream; null for a predefined CMap.
  virtual SDF::Obj* GetSDFObj() const = 0;
  // Empty for a CMap from a stream.
  virtual std::string GetName() const = 0;
  // About how much memory it keeps alive, for caches.
  virtual std::size_t GetByteSize() const = 0;
  bool IsHorizontal() const { return m_horizontal; }
  // What the program says, although the /WMode of its stream may overrule it.
  bool IsProgramHorizontal() const { return m_program_horizontal; }

protected:
  explicit CMap(bool horizontal = true) : m_horizontal(horizontal), m_program_horizontal(horizontal) {}

private:
  friend class CMapStm;
  // As `Decode`, but 0 when the bytes start with no mapped code.
  virtual int DecodeMapped(const std::uint8_t* data, int size, std::uint32_t& code,
                           std::uint32_t& value) const = 0;
  // What the codespace ranges make of bytes that start with no mapped code.
  virtual int GetCodeLength(const std::uint8_t* data, int size) const = 0;

  bool m_horizontal;
  bool m_program_horizontal;
};

}  // namespace flx::PDF::Fnt
