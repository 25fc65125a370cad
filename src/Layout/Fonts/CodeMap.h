#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>

namespace flx::Layout {

// The bytes that stand for characters in a simple font, and back.
class CodeMap {
public:
  // The encoding of the Symbol font, and the Windows code page 1252.
  enum Kind { e_symbol, e_1252 };
  // Made when first asked for. Any thread may use them.
  static const CodeMap& Get(Kind kind);

  // Characters without a byte of their own may get that of a similar one.
  std::optional<std::uint8_t> FindByte(char32_t character) const;
  // 0 for a byte that stands for none.
  char32_t GetCharacter(std::uint8_t byte) const { return m_characters[byte]; }

private:
  explicit CodeMap(Kind kind);
  void AddSymbols();
  void AddWinAnsi();
  void Add(char32_t character, std::uint8_t byte);

  std::map<char32_t, std::uint8_t> m_bytes;
  // The first character that each byte stands for.
  std::array<char32_t, 256> m_characters{};
};

}  // namespace flx::Layout
