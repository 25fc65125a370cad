/*
 * Builds a tiny Type 1 font in memory, so that tests know each of its three parts. The clear text,
 * the encrypted part and the trailer of zeros are made once for each object; BuildPFB then wraps
 * them in binary segments, and BuildPFA writes the encrypted part as hexadecimal digits.
 */
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace flx::PDF {

// A Type 1 program named "Small". Code 66 is its "A": a triangle in a box of 100 by 50, with an advance of
// 107.
class SmallType1 {
public:
  const std::string clear_text =
      "%!PS-AdobeFont-1.0: Small\n9 dict begin\n/FontInfo 1 dict dup begin /ItalicAngle -12 def end def\n"
      "/FontName /Small def\n/FontType 1 def\n/FontMatrix [0.001 0 0 0.001 0 0] def\n/FontBBox {0 0 100 50} "
      "def\n"
      "/Encoding 256 array\ndup 66 /A put\nreadonly def\ncurrentdict end\ncurrentfile eexec\n";
  // Encryption is applied twice: Glyph encrypts each charstring with its own key, and the result
  // is encrypted again as part of this text.
  const std::string encrypted = Encrypt(
      "dup /Private 2 dict dup begin\n/lenIV 4 def\n2 index /CharStrings 2 dict dup begin\n" +
          Glyph(".notdef", "\x8B\x95\x0D\x0E") + Glyph("A", "\x8B\xF6\x0D\x8B\x16\xEF\x06\xBD\x07\x09\x0E") +
          "end end\nmark currentfile closefile\n",
      55665);
  const std::string trailer = std::string(256, '0') + "\r\n" + std::string(256, '0') + "\ncleartomark\n";

  // With the encrypted part in two segments.
  std::string BuildPFB() const {
    // The split after 20 bytes makes a reader join neighbouring segments of the same type.
    return Segment(1, clear_text) + Segment(2, encrypted.substr(0, 20)) + Segment(2, encrypted.substr(20)) +
           Segment(1, trailer) + "\x80\3";
  }
  std::string BuildPFA() const {
    std::string text = clear_text;
    for (const std::uint8_t byte : encrypted)
      text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text + " \n" + trailer;
  }

private:
  static std::string Encrypt(const std::string& plain, std::uint16_t key) {
    // A reader drops four bytes after decryption, as lenIV says, so four have to stand in front.
    std::string cipher = "salt" + plain;
    for (char& byte : cipher) {
      byte = static_cast<char>(byte ^ key >> 8);
      // The next key depends on the encrypted byte, so it is computed after the byte is replaced.
      // Just the low 16 bits are kept.
      key = (static_cast<std::uint8_t>(byte) + key) * 52845U + 22719;
    }
    return cipher;
  }
  static std::string Glyph(const std::string& name, const std::string& charstring) {
    // The length includes the four bytes in front: the 4 bytes of .notdef are announced as 8.
    return '/' + name + ' ' + std::to_string(charstring.size() + 4) + " RD " + Encrypt(charstring, 4330) +
           " ND\n";
  }
  static std::string Segment(char type, const std::string& data) {
    // The length is little-endian in four bytes, of which two are filled, so data must be shorter
    // than 65536 bytes.
    return std::string{'\x80', type, static_cast<char>(data.size()), static_cast<char>(data.size() >> 8),
                       0,      0} +
           data;
  }
};

}  // namespace flx::PDF
