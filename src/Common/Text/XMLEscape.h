#pragma once
#include <string>
#include <string_view>

namespace flx {
class UString;
}

// Text on its way into an XML file, and back from one.
namespace flx::Common {

// Writes a character as it may stand in XML text: itself, or a reference of at most 12 bytes and a NUL. XML
// has no references to surrogates, so join them first.
void XMLEscapeChar(unsigned code, char* buffer);
// Text as ASCII, with references for all other characters. What XML can't hold becomes a tab.
std::string XMLEscapeCodePoints(std::u16string_view text);
// Text as UTF-8, where characters that XML can't hold became tabs.
std::string UStringToXMLUtf8(const UString& text);
// Escapes the markup characters of text in UTF-8.
std::string XMLEscape(std::string_view text);
// The same for any text: what contents and attributes are written with.
std::string XMLEscapeUString(const UString& text);
// Turns UTF-8 into the bytes of a PDF text string.
void XMLTextToPDFText(std::string& text);

}  // namespace flx::Common
