/*
 * Recognizes the two symbol families by name, and translates Wingdings codes through a table that
 * starts at the space.
 */
#include "PDF/Font/Substitutes/SymbolFamily.h"

#include "Common/Text/StringSlice.h"
#include "PDF/Font/FontName.h"

namespace flx::PDF::Fnt {

SymbolFamily FindSymbolFamily(std::string_view font_name) {
  const std::string family = NormalizeFontName(font_name, false, false).family;
  const auto is = [&](std::string_view name) { return StringSlice::EqualsNoCase(family, name); };
  if (is("Symbol") || is("SymbolMT")) return SymbolFamily::e_symbol;
  return is("Wingdings") || is("WingdingsRegular") ? SymbolFamily::e_wingdings : SymbolFamily::e_none;
}

char16_t WingdingsToUnicode(std::uint8_t code) {
  static constexpr std::u16string_view from_space =
      u" ✏✂✁••••☎✆✉✉••••"
      u"••••••⌛⌨••••••✇✍"
      u"✍✌•••☜☞☝☟•☺•☹•☠⚐"
      u"⚑✈☼•❄✞✞✝✠✡☪☯•☸♈♉"
      u"♊♋♌♍♎♏♐♑♒♓&&●❍■□"
      u"◻❑❒♦⧫◆❖⬥⌧•⌘❀✿❝❞•"
      u"⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹"
      u"❺❻❼❽❾❿❧❧❧❧❧❧❧❧·•"
      u"▪○○○◉◎❍▪◻✦✦★✶✴✹✵"
      u"⌖⌖✧⌑•✪✰◷◷◷◷◷◷◷◷◷"
      u"◷◷◷↲↳↰↱↰↱↲↳❖❖❧❧❧"
      u"❧❧❧❧❧⌫⌦◄➢▲▼←➲↑↓←"
      u"→↑↓↖↗↙↘⬅➔⬆⬇⬉⬈⬋⬊⇦"
      u"⇨⇧⇩⬄⇳⬁⬀⬃⬂▭▫✗✓☒☑•";
  // There is one UTF-16 unit for each code from 32 to 255, 224 in all. A character that needs a
  // surrogate pair would shift all that follow.
  static_assert(from_space.size() == 256 - ' ');
  // Code 74, for instance, reads entry 42, the smiling face.
  return code < ' ' ? u' ' : from_space[code - ' '];
}

}  // namespace flx::PDF::Fnt
