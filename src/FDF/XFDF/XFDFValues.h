#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Text/UString.h"
#include "FDF/XFDF/XFDFFormat.h"

namespace flx::SDF {
class Obj;
}

// Values on their way between PDF objects and the texts of XFDF, which are UTF-8.
namespace flx::FDF {

// --- To XFDF. All take null. Those that may give none do so for an object of the wrong kind.

// Of a string, a stream, a name or a number; empty for all else.
UString GetTextOf(const SDF::Obj* value);
// UTF-8 where the bytes are that, and otherwise a text string.
UString DecodeName(std::string_view bytes);

// The same text, and "yes" or "no" for a boolean.
std::string FormatValue(const SDF::Obj* value);
std::optional<std::string> FormatAs(XFDFAttribute::Form form, const SDF::Obj* value);
// As in "1.000000,2.000000,3.000000,4.000000" and "1.000000,2.000000;3.000000,4.000000".
std::optional<std::string> FormatNumberList(const SDF::Obj* array);
std::optional<std::string> FormatPointList(const SDF::Obj* array);
std::string FormatRGBHex(int red, int green, int blue);

// --- From XFDF

// Up to the first text that is no number. None when one of them isn't finite.
std::optional<std::vector<double>> ParseNumbers(std::string_view text, std::string_view separators);
// Gives the dictionary the entry that an attribute stands for, unless it has it already or the text makes no
// sense.
void PutXFDFValue(SDF::Obj& dict, const XFDFAttribute& attribute, std::string_view text);
UString FromUtf8(std::string_view text);

}  // namespace flx::FDF
