#pragma once
#include <string>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class ElementBuilderImpl;

// Reads the /DA string of a field or annotation, such as "/Helv 12 Tf 0 0 1 rg", into a graphics state.
class DAParser {
public:
  // Resets the element and applies the operators of colour, line and text state; others are passed over.
  // Names are looked for in `resources` first, then in the form's /DR; either may be null. Wrong operands
  // throw, and what came before them stays applied.
  void Parse(ElementBuilderImpl& builder, const SDF::Obj& da, SDF::Obj* default_resources,
             SDF::Obj* resources);
  // The same for files: goes as far as the string can be read, and doesn't throw.
  void ParseLeniently(ElementBuilderImpl& builder, const SDF::Obj& da, SDF::Obj* default_resources,
                      SDF::Obj* resources);

  // The operands of the last Tf, also when no resources have that font. Empty and 0 without one.
  const std::string& GetFontName() const { return m_font_name; }
  double GetFontSize() const { return m_font_size; }

private:
  std::string m_font_name;
  double m_font_size = 0;
};

}  // namespace flx::PDF
