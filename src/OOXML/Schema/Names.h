#pragma once
#include <cstdint>
#include <string_view>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::OOXML {

// The element of that local name, or e_none.
ElementId LookupElementName(std::string_view name);
// The same with its hash, NameHash::Of(name), which a parser has already.
ElementId LookupElementName(std::string_view name, std::uint32_t hash);
// The token that an attribute's value stands for, or e_unset.
Token LookupEnumValue(std::string_view value);

// An identifier: "linear_sigma" for the value "linear sigma". Null for what is no token.
const char* GetEnumTokenName(Token token);
inline bool IsEnumSet(Token token) { return token != Token::e_unset; }

}  // namespace flx::OOXML
