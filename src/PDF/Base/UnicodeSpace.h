#pragma once

namespace flx::PDF {

// Whether the UTF-16 unit shows nothing: a space of any width, or a control or formatting character.
constexpr bool IsUnicodeSpace(char16_t unit) {
  return (unit >= 0x0001 && unit <= 0x0020) || unit == 0x00A0 || (unit >= 0x2000 && unit <= 0x200F) ||
         (unit >= 0x2028 && unit <= 0x202F) || (unit >= 0x206A && unit <= 0x206F);
}

}  // namespace flx::PDF
