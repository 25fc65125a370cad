#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::optimizer {

enum class KeyList { catalog, page, form };

// Leaves the dictionary only the standard entries that are worth their room.
void StripUnlistedKeys(KeyList list, SDF::Obj& dict);

}  // namespace flx::PDF::optimizer
