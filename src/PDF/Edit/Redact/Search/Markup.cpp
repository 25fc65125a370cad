/*
 * Turns marked-up text into plain text, with what was hidden in comments and attribute values put
 * behind it. RemoveMarkup goes through the text once, and its helpers take sections and tags from
 * the front of the same view, so each step starts where the last one ended. Whatever lacks its
 * closing mark runs to the end of the text. If asked, it also notes for each unit of the plain
 * part which units of the source it came from.
 */
#include "PDF/Edit/Redact/Search/Markup.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include "Common/Text/Uni.h"

namespace flx::PDF {

namespace {

// Names are compared exactly, so that OElig and oelig stay apart.
constexpr std::pair<std::u16string_view, char16_t> s_entities[] = {
    {u"amp", u'&'},      {u"lt", u'<'},       {u"gt", u'>'},      {u"quot", u'"'},    {u"apos", u'\''},
    {u"ndash", 0x2013},  {u"mdash", 0x2014},  {u"lsquo", 0x2018}, {u"rsquo", 0x2019}, {u"ldquo", 0x201C},
    {u"rdquo", 0x201D},  {u"hellip", 0x2026}, {u"OElig", 0x0152}, {u"oelig", 0x0153}, {u"Scaron", 0x0160},
    {u"scaron", 0x0161}, {u"euro", 0x20AC}};
// Those from U+00A0 on.
constexpr std::u16string_view s_latin_entities =
    u" nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 "
    u"sup3 "
    u"acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde "
    u"Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute "
    u"Ocirc "
    u"Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig agrave aacute acirc atilde auml "
    u"aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc "
    u"otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml ";

// 0 for none.
char32_t FindEntity(std::u16string_view name) {
  // Both "#233" and "#xE9" give 233. Without digits, or with a number too large for 32 bits, value
  // stays 0, which means none.
  if (name.starts_with(u'#')) {
    const bool is_hex = name.substr(1, 1) == u"x" || name.substr(1, 1) == u"X";
    const std::string digits(name.begin() + (is_hex ? 2 : 1), name.end());
    std::uint32_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value, is_hex ? 16 : 10);
    return value <= 0x10FFFF ? value : 0;
  }
  for (const auto& [entity, unit] : s_entities)
    if (name == entity) return unit;
  // The blanks on both sides make sure that a whole name matches: "sup" doesn't find "sup2".
  const std::size_t place = s_latin_entities.find(u' ' + std::u16string(name) + u' ');
  if (name.empty() || place == s_latin_entities.npos) return 0;
  // The blanks before the match count the names before it: none for nbsp, which gives U+00A0, and
  // two for cent, which gives U+00A2. So the list must keep its order, with exactly one blank
  // between names.
  return 0xA0 +
         static_cast<char32_t>(std::count(s_latin_entities.begin(), s_latin_entities.begin() + place, u' '));
}

// With the characters in place of references such as "&#233;". What is none stands for itself. Calls append
// with units, and with what stands for them.
template <class Append>
void ReplaceReferences(std::u16string_view text, Append append) {
  // Keeps a lone "&" from being paired with a semicolon far behind it.
  constexpr std::size_t longest_reference = 32;
  while (!text.empty()) {
    const std::size_t start = std::min(text.find(u'&'), text.size());
    append(text.substr(0, start), text.substr(0, start));
    text.remove_prefix(start);
    if (text.empty()) return;
    const std::size_t end = text.substr(0, longest_reference).find(u';');
    const char32_t character = end == text.npos ? 0 : FindEntity(text.substr(1, end - 1));
    char16_t units[2] = {u'&'};
    const std::size_t count = character ? Uni::CodePoint_to_UTF16Nat(character, units, 2) : 1;
    // Where there is no reference, just the "&" is taken and the rest is looked at again. So
    // "&x&lt;" becomes "&x<", although the first try reads up to the semicolon.
    const std::u16string_view reference = text.substr(0, character ? end + 1 : 1);
    append(std::u16string_view(units, count), reference);
    text.remove_prefix(reference.size());
  }
}

// Takes what stands between two marks from the front of the text, if it begins with the first.
std::optional<std::u16string_view> TakeSection(std::u16string_view& text, std::u16string_view begin,
                                               std::u16string_view end) {
  // Leaves the text untouched, so that the caller can try the next kind.
  if (!text.starts_with(begin)) return std::nullopt;
  text.remove_prefix(begin.size());
  const std::u16string_view section = text.substr(0, text.find(end));
  text.remove_prefix(std::min(text.size(), section.size() + end.size()));
  return section;
}

// What only says how a text looks, or is the same in all.
bool IsFormatting(std::u16string_view tag) {
  // The tag ends before the opening quote here, as in "p style=", so the name still has its "="
  // and is compared by its beginning.
  const std::u16string_view name = tag.substr(tag.find_last_of(u" \t\r\n") + 1);
  return tag.starts_with(u'?') || name.starts_with(u"xmlns") || name.starts_with(u"xfa:") ||
         name.starts_with(u"style") || name.starts_with(u"dir");
}

// Takes a tag from the front of the text. Its attributes may have a ">" in quotes.
std::u16string_view TakeTag(std::u16string_view& text, std::u16string& asides) {
  text.remove_prefix(1);
  const std::u16string_view tag = text;
  std::size_t end = 0;
  while (end < text.size() && text[end] != u'>') {
    const char16_t quote = text[end];
    const bool begins_value = end > 0 && text[end - 1] == u'=' && (quote == u'"' || quote == u'\'');
    // A quote that is never closed counts as an ordinary character, and the next ">" still ends
    // the tag.
    const std::size_t value_end = begins_value ? text.find(quote, end + 1) : text.npos;
    if (value_end != text.npos) {
      if (!IsFormatting(text.substr(0, end))) {
        ReplaceReferences(text.substr(end + 1, value_end - end - 1),
                          [&](std::u16string_view units, std::u16string_view) { asides += units; });
      }
      asides += u'\n';
      // Together with the step below, this skips the whole value, and a ">" in it isn't seen.
      end = value_end;
    }
    ++end;
  }
  text.remove_prefix(std::min(text.size(), end + 1));
  return tag.substr(0, end);
}

}  // namespace

std::u16string RemoveMarkup(std::u16string_view text, MarkupPlaces* places) {
  std::u16string plain, asides = u"\n";
  const char16_t* const start = text.data();
  const auto append = [&](std::u16string_view units, std::u16string_view source) {
    plain += units;
    if (!places) return;
    // Sources must be views into the original text, even empty ones, as their place is told by
    // their address. Plain units map one to one, while the "&" from an "&amp;" at 10 gets all of
    // 10 to 15.
    const std::size_t offset = source.data() - start, is_same = units.size() == source.size();
    for (std::size_t i = 0; i < units.size(); ++i)
      places->push_back(is_same ? std::pair(offset + i, offset + i + 1)
                                : std::pair(offset, offset + source.size()));
  };
  while (!text.empty()) {
    const std::size_t length = std::min(text.find(u'<'), text.size());
    ReplaceReferences(text.substr(0, length), append);
    text.remove_prefix(length);
    if (text.empty()) break;
    // Sections and comments must be tried before tags, since they begin with "<" too and may
    // contain ">". References in a section aren't replaced.
    if (const auto characters = TakeSection(text, u"<![CDATA[", u"]]>")) {
      append(*characters, *characters);
    } else if (const auto comment = TakeSection(text, u"<!--", u"-->")) {
      (asides += *comment) += u'\n';
    } else {
      // Formatting may begin inside a word, but paragraphs part words.
      const std::u16string_view tag = TakeTag(text, asides);
      // Compared by their beginnings, so "/t" also stands for "/td" and "/tr". The empty source
      // gives the line break a place of no length right behind the tag.
      for (const std::u16string_view parting : {u"p", u"/p", u"br", u"/v", u"/t", u"/li", u"/div"})
        if (tag.starts_with(parting)) append(u"\n", text.substr(0, 0));
    }
  }
  // The asides have no places, so they must come last: up to them, the index of a unit is also
  // that of its place.
  return plain + asides;
}

}  // namespace flx::PDF
