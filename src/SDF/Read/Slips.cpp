/*
 * Corrects misspelt dictionary keys and filter names by their likeness to standard ones, and drops
 * or zeroes bad digits in hex strings. MendNames walks the keys of one dictionary, looks unknown
 * ones up with FindMeant and hands the value of a filter key to MendFilter, while IsSlipOf decides
 * what is near enough. Replacements are new objects put into the caller's span, and nothing is
 * remembered between calls.
 */
#include "SDF/Read/Slips.h"

#include <algorithm>
#include <utility>

#include "SDF/Array.h"

namespace flx::SDF {

namespace {

// Only streams and dictionaries of these types are mended: apps may have keys of their own elsewhere.
constexpr StdName gl_types[] = {e_Catalog, e_Pages, e_Page, e_Font, e_XObject, e_Annot};
constexpr StdName gl_keys[] = {e_Contents, e_Resources,   e_Kids,     e_Pages,           e_MediaBox,
                               e_Filter,   e_DecodeParms, e_Encoding, e_DescendantFonts, e_ToUnicode,
                               e_BaseFont, e_Subtype,     e_AcroForm, e_FontDescriptor,  e_FirstChar};
constexpr StdName gl_filters[] = {e_FlateDecode,    e_LZWDecode,       e_ASCII85Decode,
                                  e_ASCIIHexDecode, e_RunLengthDecode, e_CCITTFaxDecode,
                                  e_DCTDecode,      e_JBIG2Decode,     e_JPXDecode};

// The first name in the list that fits wins, so order matters if a text is one byte away from two
// names.
template <std::size_t count>
const StdName* FindMeant(const StdName (&names)[count], std::string_view text) {
  const StdName* const found = std::find_if(std::begin(names), std::end(names), [&](StdName name) {
    return IsSlipOf(text, StdNameTable::GetText(name));
  });
  return found == std::end(names) ? nullptr : found;
}

bool IsUnknownName(const Obj& obj) {
  return !obj.IsIndirect() && obj.IsName() && !StdNameTable::Holds(obj.GetName());
}

OwnedValue MakeName(StdName text, Indirect* owner) {
  OwnedValue name(new Name(text));
  name->SetOwner(owner);
  return name;
}

OwnedValue MendFilterName(const Obj& name, Indirect* owner) {
  const StdName* const meant = IsUnknownName(name) ? FindMeant(gl_filters, name.GetName()) : nullptr;
  return meant ? MakeName(*meant, owner) : nullptr;
}

void MendFilter(OwnedValue& value, Indirect* owner) {
  if (OwnedValue name = MendFilterName(*value, owner)) value = std::move(name);
  // A name that was just replaced leaves here too. What follows handles chains such as
  // [/ASCII85Decode /FlatDecode].
  if (value->IsIndirect() || !value->IsArray()) return;
  // A change of the array itself would count as the user's.
  std::vector<OwnedValue> names;
  bool is_mended = false;
  for (std::size_t i = 0; i < value->Size(); ++i) {
    const Obj& name = *value->GetAt(i);
    // One reference or other value leaves the whole array as it is, even if an earlier entry could
    // have been mended.
    if (name.IsIndirect() || !name.IsName()) return;
    OwnedValue mended = MendFilterName(name, owner);
    is_mended |= mended != nullptr;
    names.push_back(mended ? std::move(mended) : OwnedValue(name.Clone()));
    names.back()->SetOwner(owner);
  }
  if (is_mended) value.reset(new Array(names, owner));
}

}  // namespace

// Strips the common beginning, then the common end, and looks at what is left. "Contnts" against
// "Contents" leaves nothing and "e", which passes; "Lenght" against "Length" leaves "ht" and "th",
// so swapped letters don't.
bool IsSlipOf(std::string_view text, std::string_view name) {
  const auto [text_rest, name_rest] = std::mismatch(text.begin(), text.end(), name.begin(), name.end());
  text.remove_prefix(static_cast<std::size_t>(text_rest - text.begin()));
  name.remove_prefix(static_cast<std::size_t>(name_rest - name.begin()));
  while (!text.empty() && !name.empty() && text.back() == name.back()) {
    text.remove_suffix(1);
    name.remove_suffix(1);
  }
  return text.size() <= 1 && name.size() <= 1;
}

void MendNames(std::span<OwnedValue> keys_and_values, Indirect* owner) {
  const auto get_key = [&](std::size_t i) { return static_cast<const Name&>(*keys_and_values[i]).GetName(); };
  const auto has = [&](StdName key) {
    for (std::size_t i = 0; i < keys_and_values.size(); i += 2)
      if (get_key(i) == StdNameTable::GetText(key)) return true;
    return false;
  };
  const auto is_known = [&] {
    for (std::size_t i = 0; i < keys_and_values.size(); i += 2) {
      const char* const key = get_key(i);
      // Compares addresses, not letters, which relies on a Name with a standard text returning the
      // table's own pointer.
      if (key == StdNameTable::GetText(e_Length)) return true;
      const Obj& value = *keys_and_values[i + 1];
      if (key != StdNameTable::GetText(e_Type) || value.IsIndirect() || !value.IsName()) continue;
      return std::any_of(std::begin(gl_types), std::end(gl_types),
                         [&](StdName type) { return value.GetName() == StdNameTable::GetText(type); });
    }
    return false;
  };
  const char* const filter = StdNameTable::GetText(e_Filter);
  bool is_marked = false;
  for (std::size_t i = 0; i < keys_and_values.size(); i += 2) {
    const char* const text = get_key(i);
    if (text == filter) MendFilter(keys_and_values[i + 1], owner);
    if (StdNameTable::Holds(text)) continue;
    // Asked once, at the first unknown key. A no ends the loop, since it holds for the whole
    // dictionary.
    if (!is_marked && !is_known()) return;
    is_marked = true;
    const StdName* const meant = FindMeant(gl_keys, text);
    // Keeps "Contnts" beside a good Contents from giving two equal keys. Keys mended earlier in
    // this loop count too.
    if (!meant || has(*meant)) continue;
    keys_and_values[i] = MakeName(*meant, owner);
    // The test above saw the misspelt key, say "Filtr", and passed over its value.
    if (*meant == e_Filter) MendFilter(keys_and_values[i + 1], owner);
  }
}

bool MendHexDigits(std::vector<std::uint8_t>& digits) {
  const auto wrong_count = static_cast<std::size_t>(std::count(digits.begin(), digits.end(), s_wrong_digit));
  // Refuses an empty string too, as 0 >= 0.
  if (2 * wrong_count >= digits.size()) return false;
  // Five digits with one wrong leave four, so the wrong one is dropped. Six with one wrong leave
  // five, so it becomes 0 and six remain.
  if ((digits.size() - wrong_count) % 2 == 0)
    std::erase(digits, s_wrong_digit);
  else
    std::replace(digits.begin(), digits.end(), s_wrong_digit, std::uint8_t{0});
  return true;
}

}  // namespace flx::SDF
