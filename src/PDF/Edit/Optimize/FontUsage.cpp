/*
 * Gathers, by the object number of the font, the character codes that text elements draw.
 */
#include "PDF/Edit/Optimize/FontUsage.h"

#include "PDF/Content/Element.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

void FontUsage::Codes::Add(Fnt::CharCode code) {
  if (code.length <= 2) {
    // Keeps equal values of different length apart: 65 as one byte has index 65, as two bytes 256
    // + 65 = 321.
    const std::size_t index = code.length == 1 ? code.value : 256 + code.value;
    if (index >= m_is_known.size()) m_is_known.resize(index + 1);
    if (m_is_known[index]) return;
    m_is_known[index] = true;
  }
  m_all.insert(code);
}

void FontUsage::Record(const Element& text) {
  const SDF::Obj* const font = SDF::GetReference(text.GetGState()->GetFont().GetSDFObj());
  if (!SDF::Exists(font)) return;
  Codes& codes = m_fonts[font->GetObjNum()];
  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    if (it->bytes > 0) codes.Add({it->char_code, static_cast<int>(it->bytes)});
  }
}

}  // namespace flx::PDF
