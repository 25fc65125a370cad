// The texts of XFDF as objects.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Entries.h"
#include "SDF/Array.h"

namespace flx::FDF {

using SDF::Obj;
using SDF::OwnedValue;

namespace {

// Skips one of the characters.
void Skip(std::string_view& text, std::string_view characters) {
  if (!text.empty() && characters.find(text.front()) != characters.npos) text.remove_prefix(1);
}

void SkipSpace(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\r"), text.size()));
}

OwnedValue MakeName(std::string_view text) {
  // Null for an empty text, so that the entry is left out. MakeText does make an empty string.
  return OwnedValue(text.empty() ? nullptr : new SDF::Name(text));
}
OwnedValue MakeText(std::string_view text) { return OwnedValue(new SDF::Str(FromUtf8(text))); }

OwnedValue MakeArray(std::span<const double> numbers) {
  OwnedValue array(new SDF::Array(numbers.size()));
  PDF::Annots::AppendNumbers(*array, numbers);
  return array;
}

OwnedValue ParseNumber(std::string_view text) {
  const auto numbers = ParseNumbers(text, "");
  // Text without a number counts as 0, and of several numbers the first is taken; one that isn't
  // finite gives null.
  return OwnedValue(numbers ? new SDF::Number(numbers->empty() ? 0 : numbers->front()) : nullptr);
}

OwnedValue ParseArray(std::string_view text, std::string_view separators) {
  const auto numbers = ParseNumbers(text, separators);
  return numbers ? MakeArray(*numbers) : nullptr;
}

// Programs separate the words in all ways.
OwnedValue ParseFlags(std::string_view text) {
  int flags = 0;
  while (!text.empty()) {
    const auto* const word = std::find_if(std::begin(s_flag_words), std::end(s_flag_words),
                                          [text](std::string_view known) { return text.starts_with(known); });
    const bool is_known = word != std::end(s_flag_words);
    if (is_known) flags |= 1 << (word - s_flag_words);
    // An unknown character is skipped alone. For "print,nozoom" that gives bit 2, a skipped comma
    // and bit 3, so 4 + 8 = 12.
    text.remove_prefix(is_known ? word->size() : 1);
  }
  return OwnedValue(new SDF::Number(flags));
}

OwnedValue ParseColor(std::string_view text) {
  if (text.size() != 7 || text[0] != '#') return nullptr;
  const char* const end = text.data() + text.size();
  unsigned rgb = 0;
  // Parsing stops short of the end at a character that is no hex digit. "#FF8000" gives 1, 128 /
  // 255 or about 0.502, and 0.
  if (std::from_chars(text.data() + 1, end, rgb, 16).ptr != end) return nullptr;
  return MakeArray({{(rgb >> 16) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0}});
}

OwnedValue ParseWord(std::span<const XFDFWord> table, std::string_view text) {
  const char* const name = FindName(table, text);
  return name ? MakeName(name) : nullptr;
}

OwnedValue ParseReplyType(std::string_view text) {
  UString type = FromUtf8(text);
  type.ToLower();
  std::string name = type.ConvertToUtf8();
  // For an empty text, name[0] is the terminating zero, and MakeName then gives null. "group"
  // becomes "Group".
  if (name[0] >= 'a' && name[0] <= 'z') name[0] += 'A' - 'a';
  return MakeName(name);
}

OwnedValue ParseJustification(std::string_view text) {
  // Both "center" and "centered" give 1. Other words count as left, so there is an entry for them
  // too.
  const int quadding = text == "right" ? 2 : text.starts_with("center") ? 1 : 0;
  return OwnedValue(new SDF::Number(quadding));
}

// Null when the text makes no sense.
OwnedValue Parse(XFDFAttribute::Form form, std::string_view text) {
  switch (form) {
    using enum XFDFAttribute::Form;
    case e_text:
      return MakeText(text);
    case e_annot_name:
      return text.empty() ? nullptr : MakeText(text);
    case e_operators:
      return OwnedValue(new SDF::Str(std::string(text).c_str()));
    case e_name:
      return MakeName(text);
    case e_number:
      return ParseNumber(text);
    case e_boolean:
      return OwnedValue(new SDF::Bool(text != "no"));
    case e_flags:
      return ParseFlags(text);
    case e_color:
      return ParseColor(text);
    case e_numbers:
      return ParseArray(text, ",");
    case e_points:
      return ParseArray(text, ",;");
    case e_border_style:
      return ParseWord(s_border_styles, text);
    case e_border_effect:
      return ParseWord(s_border_effects, text);
    case e_reply_type:
      return ParseReplyType(text);
    case e_justification:
      return ParseJustification(text);
    // Forms that are only written, such as e_options, and those that PutXFDFValue deals with
    // before it gets here.
    default:
      return nullptr;
  }
}

void PutLinePoint(Obj& annot, bool is_start, std::string_view text) {
  const auto point = ParseNumbers(text, ",");
  if (!point) return;
  std::vector<double> line = PDF::Annots::ReadNumberArray(annot.FindObj(SDF::e_L));
  // The start goes to the front and the end to the back, so their order in the tag doesn't matter:
  // "3,4" as the end and then "1,2" as the start give [1 2 3 4].
  line.insert(is_start ? line.begin() : line.end(), point->begin(), point->end());
  PDF::Annots::AppendNumbers(*annot.PutArray(SDF::e_L), line);
}

void PutLineEnding(Obj& annot, bool is_head, std::string_view text) {
  if (text.empty()) return;
  // A free text has one line ending, stored as a name and not as an array, so a tail is dropped.
  if (SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "FreeText")) {
    if (is_head) annot.PutName(SDF::e_LE, SDF::Name(text));
    return;
  }
  // Filled up to two, so that a tail alone finds its place: "OpenArrow" gives [/None /OpenArrow].
  Obj& endings = PDF::Annots::FindOrPutArray(annot, SDF::e_LE);
  while (endings.Size() < 2) endings.PushBackName("None");
  endings.GetAt(is_head ? 0 : 1)->SetName(std::string(text).c_str());
}

void PutFileName(Obj& annot, std::string_view text) {
  Obj* const file_spec = annot.FindObj(SDF::e_FS);
  // XFDFRecord makes /FS for file attachments alone, so "file" has no effect on its other
  // annotations. A second name doesn't replace the first.
  if (!file_spec || file_spec->FindObj(SDF::e_F)) return;
  for (const char* const key : {"F", "UF"}) file_spec->PutText(key, FromUtf8(text));
}

}  // namespace

std::optional<std::vector<double>> ParseNumbers(std::string_view text, std::string_view separators) {
  std::vector<double> numbers;
  for (;;) {
    SkipSpace(text);
    Skip(text, "+");
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The normal way out, also at the end of the text. As one separator is skipped after a number,
    // "1,,2" ends at the second comma and gives just 1.
    if (error == std::errc::invalid_argument) return numbers;
    // An overflow gives an error, while "inf" and "nan" parse without one and need the second
    // test.
    if (error != std::errc() || !std::isfinite(number)) return std::nullopt;
    numbers.push_back(number);
    text.remove_prefix(end - text.data());
    SkipSpace(text);
    Skip(text, separators);
  }
}

void PutXFDFValue(Obj& dict, const XFDFAttribute& attribute, std::string_view text) {
  using enum XFDFAttribute::Form;
  const XFDFAttribute::Form form = attribute.form;
  // Line points and line endings may be half filled by the other attribute of the pair, so they
  // bypass the test for an existing key below.
  if (form == e_start || form == e_end) return PutLinePoint(dict, form == e_start, text);
  if (form == e_head || form == e_tail) return PutLineEnding(dict, form == e_head, text);
  if (form == e_file_spec) return PutFileName(dict, text);

  OwnedValue value = Parse(form, text);
  if (!value) return;
  // Made after the value has parsed, so a bad one leaves no empty /BS or /BE behind.
  Obj& holder = attribute.holder ? PDF::Annots::FindOrPutDict(dict, attribute.holder) : dict;
  const SDF::Name key(attribute.key);
  if (holder.FindObj(key)) return;
  // The dictionary takes the object over. Releasing it after Put keeps it owned if Put throws.
  holder.Put(key, value.get());
  static_cast<void>(value.release());
}

UString FromUtf8(std::string_view text) { return {text.data(), std::ssize(text), UString::e_utf8}; }

}  // namespace flx::FDF
