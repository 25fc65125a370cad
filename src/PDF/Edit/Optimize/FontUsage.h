#pragma once
#include <cstdint>
#include <map>
#include <vector>

#include "PDF/Font/Creation/CharCode.h"

namespace flx::PDF {
class Element;

// The character codes that each font of a document has drawn.
class FontUsage {
public:
  class Codes {
  public:
    void Add(Fnt::CharCode code);
    const Fnt::CodeSet& GetAll() const { return m_all; }

  private:
    Fnt::CodeSet m_all;
    // Spares nearly all characters the search in the set: the codes of one byte, then those of two.
    std::vector<bool> m_is_known;
  };

  // Passes over fonts that aren't indirect objects, which can't be replaced.
  void Record(const Element& text);
  // By object number.
  const std::map<std::uint32_t, Codes>& GetFonts() const { return m_fonts; }

private:
  std::map<std::uint32_t, Codes> m_fonts;
};

}  // namespace flx::PDF
