#pragma once
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <utility>

namespace flx {

// A Unicode string of UTF-16 units, in which names, texts, messages and file names cross the kit's
// interfaces. It may hold zero units and unpaired surrogates. Copying copies the units; short strings need
// no memory of their own.
class UString {
public:
  // How bytes become units.
  enum SourceEncoding : int {
    e_bytes = 0,    // ISO 8859-1, up to a NUL byte
    e_pdfdoc = 1,   // PDFDocEncoding
    e_winansi = 2,  // WinAnsiEncoding
    e_pdftext = 3,  // a PDF text string: its first bytes tell UTF-16 and UTF-8 from PDFDocEncoding
    e_utf16be = 4,  // UTF-16BE, with or without FE FF in front
    e_utf8 = 5,     // throws when it isn't valid
    e_bytes_counted = 6
  };

  UString() = default;
  explicit UString(const char16_t* text) : m_units(text) {}
  UString(const char16_t* units, std::size_t count);
  explicit UString(char16_t unit) : m_units(1, unit) {}
  explicit UString(std::u16string units) noexcept : m_units(std::move(units)) {}
  // With e_bytes and e_utf8 the length may be -1: up to the first NUL byte.
  UString(const char* bytes, std::ptrdiff_t length, SourceEncoding encoding);
  UString(const std::uint8_t* bytes, std::ptrdiff_t length, SourceEncoding encoding)
      : UString(reinterpret_cast<const char*>(bytes), length, encoding) {}
  UString(const std::string& bytes, SourceEncoding encoding)
      : UString(bytes.data(), static_cast<std::ptrdiff_t>(bytes.size()), encoding) {}

  // In units.
  std::size_t Length() const noexcept { return m_units.size(); }
  bool IsEmpty() const noexcept { return m_units.empty(); }
  // Ends in a zero unit.
  const char16_t* GetBuffer() const noexcept { return m_units.c_str(); }
  const std::u16string& Units() const noexcept { return m_units; }

  // A negative count means up to the end. Throws std::out_of_range when the start lies outside the string.
  UString SubStr(std::int32_t start, std::int32_t count = -1) const;
  // The units may lie in this string. Without a count they end at the first zero unit.
  void AssignUnits(const char16_t* units, std::ptrdiff_t count = -1);
  void ToLower();

  // Units beyond ASCII become "\U" and four hexadecimal digits.
  std::string ConvertToAscii() const;
  // Writes whole pieces as long as they fit, and returns the number of bytes.
  std::size_t ConvertToAscii(char* output, std::size_t capacity) const;
  // Throws when a surrogate lacks its other half.
  std::string ConvertToUtf8() const;
  // Returns the number of bytes written; without an output, the number of bytes there are.
  std::size_t ConvertToUtf8(char* output, std::size_t capacity) const;
  // A surrogate that lacks its other half becomes U+0081.
  std::u32string ConvertToUtf32() const;
  // The bytes of a PDF text string: PDFDocEncoding where that can say it, otherwise UTF-16BE after FE FF.
  // Returns the number of bytes written; without an output, the number of bytes there are.
  std::size_t ConvertToPDFText(std::uint8_t* output, std::size_t capacity) const;
  std::u16string ConvertToNativeWString() const { return m_units; }
  // The units before the first zero unit.
  std::u16string ToWString() const { return m_units.c_str(); }

  friend UString operator+(const UString& left, const UString& right) {
    return UString(left.m_units + right.m_units);
  }
  // These compare unit by unit.
  friend bool operator==(const UString& left, const UString& right) { return left.m_units == right.m_units; }
  friend auto operator<=>(const UString& left, const UString& right) {
    return left.m_units <=> right.m_units;
  }
  // Writes the ASCII form.
  friend std::ostream& operator<<(std::ostream& stream, const UString& text);

private:
  std::u16string m_units;
};

namespace Uni {
// The byte that stands for the unit in PDFDocEncoding, or -1.
int ToPDFDocEncodingByte(char16_t unit);
}  // namespace Uni

}  // namespace flx
