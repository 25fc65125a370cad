#pragma once
#include <span>
#include <string_view>

#include "SDF/Obj.h"

namespace flx::SDF {

// Whether one byte of the name is wrong, missing or too many.
bool IsSlipOf(std::string_view text, std::string_view name);

// Puts right keys without which a stream, a page or a font loses its contents, and the names of filters,
// where one byte is wrong, missing or doubled. Takes keys and values that alternate, before they have a
// container.
void MendNames(std::span<OwnedValue> keys_and_values, Indirect* owner);

}  // namespace flx::SDF
