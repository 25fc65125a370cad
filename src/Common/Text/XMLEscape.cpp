#include "Common/Text/XMLEscape.h"

#include <algorithm>
#include <cstdio>

#include "Common/Text/UString.h"

namespace flx::Common {
namespace {

constexpr std::size_t s_longest_reference = 13;

const char* EntityOf(unsigned code) {
  switch (code) {
    case '"':
      return "&quot;";
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    default:
      return nullptr;
  }
}

// Of the control characters XML has only three.
constexpr bool IsTextCode(unsigned code) {
  return code >= 0x20 || code == '\t' || code == '\n' || code == '\r';
}

bool IsSurrogatePair(std::u16string_view text, std::size_t index) {
  return index + 1 < text.size() && (text[index] & 0xFC00) == 0xD800 && (text[index + 1] & 0xFC00) == 0xDC00;
}

// For a unit outside a surrogate pair.
bool FitsXML(char16_t unit) { return IsTextCode(unit) && (unit & 0xF800) != 0xD800 && unit < 0xFFFE; }

}  // namespace

void XMLEscapeChar(unsigned code, char* buffer) {
  if (const char* entity = EntityOf(code)) {
    std::snprintf(buffer, s_longest_reference, "%s", entity);
  } else if (code >= 0x20 && code < 0x7F) {
    buffer[0] = static_cast<char>(code);
    buffer[1] = '\0';
  } else {
    const int digits = code >= 0xFFFF ? 6 : code >= 0xFF ? 4 : 2;
    std::snprintf(buffer, s_longest_reference, "&#x%0*X;", digits, code);
  }
}

std::string XMLEscapeCodePoints(std::u16string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  char buffer[s_longest_reference];
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (IsSurrogatePair(text, i)) {
      const unsigned code = 0x10000U + ((text[i] & 0x3FFU) << 10) + (text[i + 1] & 0x3FFU);
      std::snprintf(buffer, sizeof buffer, "&#x%X;", code);
      escaped += buffer;
      ++i;
    } else if (FitsXML(text[i])) {
      XMLEscapeChar(text[i], buffer);
      escaped += buffer;
    } else {
      escaped += '\t';
    }
  }
  return escaped;
}

std::string UStringToXMLUtf8(const UString& text) {
  std::u16string units = text.Units();
  for (std::size_t i = 0; i < units.size(); ++i) {
    if (IsSurrogatePair(units, i)) {
      ++i;
    } else if (!FitsXML(units[i])) {
      units[i] = u'\t';
    }
  }
  return UString(std::move(units)).ConvertToUtf8();
}

std::string XMLEscape(std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  const auto is_plain = [](unsigned char byte) { return IsTextCode(byte) && !EntityOf(byte); };
  for (auto position = text.begin(); position != text.end();) {
    const auto run_end = std::find_if_not(position, text.end(), is_plain);
    escaped.append(position, run_end);
    if (run_end == text.end()) break;
    const char* entity = EntityOf(static_cast<unsigned char>(*run_end));
    escaped += entity ? entity : "\t";
    position = run_end + 1;
  }
  return escaped;
}

std::string XMLEscapeUString(const UString& text) { return XMLEscape(UStringToXMLUtf8(text)); }

void XMLTextToPDFText(std::string& text) {
  const UString decoded(UString(text, UString::e_utf8).ToWString());
  text.resize(decoded.ConvertToPDFText(nullptr, 0));
  decoded.ConvertToPDFText(reinterpret_cast<std::uint8_t*>(text.data()), text.size());
}

}  // namespace flx::Common
