#include "OOXML/Schema/Names.h"

#include <iterator>

#include "OOXML/Schema/NameHash.h"
#include "OOXML/Schema/ParserBranch.h"

namespace flx::OOXML {
namespace {

#include "OOXML/Schema/SchemaNames.inc"

// The words stand one behind the other, each with a zero byte.
std::string_view WordAt(const char* words, const std::uint16_t* starts, std::size_t index) {
  return {words + starts[index], std::size_t{starts[index + 1]} - starts[index] - 1};
}

// The word's index, or -1.
int FindWord(std::string_view word, std::uint32_t hash, const std::uint16_t* slots, const char* words,
             const std::uint16_t* starts) {
  for (std::uint32_t slot = NameHash::FirstSlot(hash); slots[slot]; slot = NameHash::NextSlot(slot))
    if (WordAt(words, starts, slots[slot] - 1u) == word) return slots[slot] - 1;
  return -1;
}

}  // namespace

ElementId LookupElementName(std::string_view name, std::uint32_t hash) {
  const int index = FindWord(name, hash, s_element_slots, s_element_words, s_element_starts);
  return index < 0 ? ElementId::e_none : static_cast<ElementId>(index);
}

ElementId LookupElementName(std::string_view name) { return LookupElementName(name, NameHash::Of(name)); }

Token LookupEnumValue(std::string_view value) {
  return static_cast<Token>(
      FindWord(value, NameHash::Of(value), s_token_slots, s_token_words, s_token_starts));
}

const char* GetEnumTokenName(Token token) {
  for (const auto& identifier : s_token_identifiers)
    if (identifier.token == token) return identifier.name;
  const auto index = static_cast<std::size_t>(token);
  return index < std::size(s_token_starts) - 1 ? s_token_words + s_token_starts[index] : nullptr;
}

std::string_view ParserBranch::GetTypeName() const {
  return WordAt(s_class_words, s_class_starts, static_cast<std::size_t>(m_type));
}

}  // namespace flx::OOXML
