#pragma once

namespace flx::PDF {
class Font;
}

// The rules for a font as a whole, whatever text it shows.
namespace flx::PDF::PDFA {
class PDFACheckContext;

// At the levels A and U a font must say what its codes mean, unless its encoding does.
void CheckToUnicode(const PDFACheckContext& context, const Font& font);

// The program, the subset, the CMap and the encoding of any font but one of Type 3. A conversion mends what
// it can in place. False when only embedding the font anew would help.
bool CheckFont(const PDFACheckContext& context, const Font& font);

// False also for a program that can't be read, or that doesn't suit the font.
bool HasProgram(const Font& font);

}  // namespace flx::PDF::PDFA
