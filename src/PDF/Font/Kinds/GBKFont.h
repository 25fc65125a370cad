#pragma once

namespace flx::SDF {
class Obj;
}

// Some Chinese typesetters describe a font of their system as a simple TrueType font with WinAnsiEncoding and
// no program, and then show text in GBK with it, which has two bytes for most characters.
namespace flx::PDF::Fnt {

bool IsGBKFont(const SDF::Obj& font_dict);
// Writes the entries of the Type 0 font that such a font stands for, as direct objects. The target may be the
// font itself.
void DescribeAsType0(const SDF::Obj& gbk_font, SDF::Obj& target);

}  // namespace flx::PDF::Fnt
