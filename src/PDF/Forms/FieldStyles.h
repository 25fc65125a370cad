#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "PDF/Forms/Field.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class Font;

namespace acroforms {
class FieldFont;

// The /DA string of the field, or else of its form. Null when there is none.
const SDF::Obj* FindDefaultAppearance(const Field& field);

// The default appearances and the fonts of one document's fields, most of which share them.
class FieldStyles {
public:
  FieldStyles();
  ~FieldStyles();

  const GState& GetDefaultAppearance(const Field& field);
  // The preferred font, which may be empty, if it is embedded and has all of the text; else one like it.
  FieldFont& ChooseFont(SDF::SDFDoc& doc, const Font& preferred, const UString& text);

private:
  // By the /DA string and the field's own resources.
  std::map<std::pair<std::string, const SDF::Obj*>, Field> m_appearances;
  // By the serial number of the preferred font; substitutes also by the character set.
  std::map<std::uint64_t, std::unique_ptr<FieldFont>> m_embedded_fonts;
  std::map<std::pair<std::uint64_t, std::uint32_t>, std::unique_ptr<FieldFont>> m_substitutes;
};

}  // namespace acroforms
}  // namespace flx::PDF
