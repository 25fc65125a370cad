#pragma once
#include <cstddef>
#include <string>

#include "PDF/Font/Creation/CharCode.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF::Fnt {

// Turns a font, embedded or not, into a Type 0 font with a new program that has only the glyphs of these
// codes. Strings keep their meaning. The suffix tells the programs of a document apart.
//
// The new font takes the number of the old one, whose handles become empty and whose objects stay in the
// document. Nothing happens to a direct dictionary, nor to a Type 0 font without encoding or descendant.
void WriteEmbeddedFont(SDF::Obj& font_dict, const CodeSet& codes, const std::string& name_suffix);

// How many different characters were written since the last save, and can't be seen.
std::size_t CountMissingCharacters(const SDF::SDFDoc& doc);

}  // namespace flx::PDF::Fnt
