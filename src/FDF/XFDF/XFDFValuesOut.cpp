// Objects as the texts of XFDF.
#include <algorithm>
#include <charconv>
#include <cstdio>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/XMLEscape.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"

namespace flx::FDF {

using SDF::Obj;
using Text = std::optional<std::string>;

namespace {

// The text is built from the range up to the pointer that to_chars returns, as to_chars writes no
// terminator. With the 6 decimals that Join asks for, the longest text has a sign, 309 digits, a
// point and 6 decimals, 317 characters in all, which fits the buffer.
std::string ToChars(double number, std::chars_format format, int precision) {
  // The largest number has 309 digits.
  char text[320];
  // Adding 0 takes the sign off a zero.
  return {text, std::to_chars(text, std::end(text), number + 0.0, format, precision).ptr};
}

// Whole numbers get all their digits and no point, so 3.0 gives "3". Others get six significant
// digits without trailing zeros, so 12.3456789 gives "12.3457".
std::string FormatNumber(double number) {
  return number == std::trunc(number) ? ToChars(number, std::chars_format::fixed, 0)
                                      : ToChars(number, std::chars_format::general, 6);
}

// One element that isn't a number rejects the whole array. An empty array gives an empty list,
// which callers can tell from nullopt.
std::optional<std::vector<double>> ReadNumbers(const Obj* array) {
  if (!array || !array->IsArray()) return std::nullopt;
  std::vector<double> numbers;
  for (std::size_t i = 0; i < array->Size(); ++i) {
    if (!array->GetAt(i)->IsNumber()) return std::nullopt;
    numbers.push_back(array->GetAt(i)->GetNumber());
  }
  return numbers;
}

// Even indexes after the first get between_pairs in front, odd ones a comma. With ';' the numbers
// 1, 2, 3, 4 become "1.000000,2.000000;3.000000,4.000000".
std::string Join(std::span<const double> numbers, char between_pairs = ',') {
  std::string text;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    if (i > 0) text += i % 2 == 0 ? between_pairs : ',';
    text += ToChars(numbers[i], std::chars_format::fixed, 6);
  }
  return text;
}

Text FormatLinePoint(const Obj& line, std::size_t index) {
  const auto numbers = ReadNumbers(&line);
  // Both points must be there even though one is asked for; index 1 then picks the numbers at 2
  // and 3.
  if (!numbers || numbers->size() < 4) return std::nullopt;
  return Join(std::span(*numbers).subspan(2 * index, 2));
}

// Free text has a single ending.
Text FormatLineEnding(const Obj& endings, std::size_t index) {
  // A lone value counts as the ending at index 0, so index 1 gets no text.
  if (!endings.IsArray()) return index == 0 ? FormatAs(XFDFAttribute::e_name, &endings) : std::nullopt;
  return index < endings.Size() ? FormatAs(XFDFAttribute::e_name, endings.GetAt(index)) : std::nullopt;
}

Text FormatFlags(const Obj& value) {
  // A value that isn't a number counts as 0, and 0 gives no text instead of an empty one.
  const std::int32_t flags = value.IsNumber() ? SDF::GetInteger(&value) : 0;
  if (flags == 0) return std::nullopt;
  std::string text;
  for (std::size_t bit = 0; bit < std::size(s_flag_words); ++bit) {
    // Bit n picks word n, so flags of 5 give words 0 and 2 with a comma between them. Bits past
    // the table are ignored.
    if (flags >> bit & 1) text.append(text.empty() ? "" : ",").append(s_flag_words[bit]);
  }
  return text;
}

Text FormatColor(const Obj& value) {
  // Anything but an array of numbers becomes an empty list here, so the check of the count rejects
  // it too.
  const std::vector<double> components = ReadNumbers(&value).value_or(std::vector<double>());
  const int count = static_cast<int>(components.size());
  if (count != 1 && count != 3 && count != 4) return std::nullopt;
  PDF::ColorPt color;
  for (int i = 0; i < count; ++i) color[i] = Common::Clip(components[i], 0, 1);
  // Three components are RGB already and keep this copy; one or four are converted over it.
  PDF::ColorPt rgb = color;
  if (count != 3) PDF::Annots::DeviceColorSpaceForCount(count).Convert2RGB(color, rgb);
  return FormatRGBHex(Common::ToRoundedByte(rgb[0]), Common::ToRoundedByte(rgb[1]),
                      Common::ToRoundedByte(rgb[2]));
}

Text FormatWord(std::span<const XFDFWord> table, const Obj& value) {
  const char* const word = value.IsName() ? FindWord(table, value.GetName()) : nullptr;
  return word ? Text(word) : std::nullopt;
}

Text FormatReplyType(const Obj& value) {
  if (!value.IsName()) return std::nullopt;
  UString type = GetTextOf(&value);
  type.ToLower();
  return Common::UStringToXMLUtf8(type);
}

// The texts that are displayed.
std::string FormatOptions(const Obj& options) {
  if (!options.IsArray()) return FormatValue(&options);
  std::string text;
  for (std::size_t i = 0; i < options.Size(); ++i) {
    const Obj* const option = options.GetAt(i);
    if (i > 0) text += ',';
    // An option that is itself an array shows its second element.
    text += FormatValue(option->IsArray() && option->Size() > 1 ? option->GetAt(1) : option);
  }
  return text;
}

Text FormatFileName(const Obj& file_spec) {
  const UString path = PDF::IMPL_FLX_FileSpecGetFilePath(&file_spec);
  return path.IsEmpty() ? std::nullopt : Text(Common::UStringToXMLUtf8(path));
}

Text FormatOperators(const Obj& value) {
  if (!value.IsString()) return std::nullopt;
  return Common::UStringToXMLUtf8(DecodeName(Common::AsText({value.GetBuffer(), value.Size()})));
}

// None for text on the left.
Text FormatJustification(const Obj& value) {
  const double quadding = SDF::AsNumber(&value).value_or(0);
  return quadding == 1 ? Text("centered") : quadding == 2 ? Text("right") : std::nullopt;
}

// FormatValue returns a text for whatever it is given, so the check of the kind has to come before
// it.
Text FormatIf(bool is_right_kind, const Obj& value) {
  return is_right_kind ? Text(FormatValue(&value)) : std::nullopt;
}

}  // namespace

// Null is accepted and goes on to GetValueText, as does each kind other than names and numbers.
UString GetTextOf(const Obj* value) {
  if (value && value->IsName()) return DecodeName(value->GetName());
  if (value && value->IsNumber()) return FromUtf8(FormatNumber(value->GetNumber()));
  return PDF::acroforms::GetValueText(value);
}

UString DecodeName(std::string_view bytes) {
  try {
    // UTF-8 is tried first because FromUtf8 reports bytes it can't read by throwing, which leaves
    // the PDF text encoding as the fallback.
    return FromUtf8(bytes);
  } catch (const Common::Exception&) {
    return {bytes.data(), std::ssize(bytes), UString::e_pdftext};
  }
}

std::string FormatValue(const Obj* value) {
  if (value && value->IsBool()) return value->GetBool() ? "yes" : "no";
  return Common::UStringToXMLUtf8(GetTextOf(value));
}

Text FormatAs(XFDFAttribute::Form form, const Obj* value) {
  // The formatters below take a reference, so null has to be gone before the switch.
  if (!value) return std::nullopt;
  switch (form) {
    using enum XFDFAttribute::Form;
    case e_text:
    case e_name:
      return FormatIf(value->IsString() || value->IsName() || value->IsStream(), *value);
    case e_operators:
      return FormatOperators(*value);
    case e_number:
      return FormatIf(value->IsNumber(), *value);
    case e_integer:
      // Halves round away from zero, so 2.5 gives "3". A value of -0.4 rounds to a negative zero,
      // which ToChars writes as "0".
      return value->IsNumber() ? Text(FormatNumber(std::round(value->GetNumber()))) : std::nullopt;
    case e_boolean:
      return FormatIf(value->IsBool(), *value);
    case e_flags:
      return FormatFlags(*value);
    case e_color:
      return FormatColor(*value);
    case e_numbers:
    case e_points:
      return FormatNumberList(value);
    case e_start:
    case e_end:
      return FormatLinePoint(*value, form == e_start ? 0 : 1);
    case e_head:
    case e_tail:
      return FormatLineEnding(*value, form == e_head ? 0 : 1);
    case e_border_style:
      return FormatWord(s_border_styles, *value);
    case e_border_effect:
      return FormatWord(s_border_effects, *value);
    case e_reply_type:
      return FormatReplyType(*value);
    case e_annot_name:
      // A dictionary is represented by its NM entry; any other value is taken as the name itself.
      return FormatValue(value->IsDict() ? value->FindObj(SDF::e_NM) : value);
    case e_options:
      return FormatOptions(*value);
    case e_file_spec:
      return FormatFileName(*value);
    case e_justification:
      return FormatJustification(*value);
  }
  return std::nullopt;
}

Text FormatNumberList(const Obj* array) {
  const auto numbers = ReadNumbers(array);
  // An empty array gives an empty text here, not nullopt.
  return numbers ? Text(Join(*numbers)) : std::nullopt;
}

Text FormatPointList(const Obj* array) {
  const auto numbers = ReadNumbers(array);
  // A last number without a partner is dropped: of 5 numbers, 5 / 2 * 2 = 4 are kept.
  return numbers ? Text(Join(std::span(*numbers).first(numbers->size() / 2 * 2), ';')) : std::nullopt;
}

// Expects parts from 0 to 255, since a larger one would take more than two digits. 255, 128, 0
// gives "#FF8000".
std::string FormatRGBHex(int red, int green, int blue) {
  char text[32];
  std::snprintf(text, sizeof text, "#%02X%02X%02X", red, green, blue);
  return text;
}

}  // namespace flx::FDF
