/*
 * Joins the pieces in two passes over the same list. The first adds up the room they can need at
 * most, the stream is extended once by that much, and the second prints into it and gives back the
 * rest. Both passes must follow the format pieces alike, or a double could outgrow the room
 * measured for it.
 */
#include "Common/Text/StringConcat.h"

#include <charconv>
#include <cstdio>

#include "Common/CLocale.h"
#include "Common/Text/StringStream.h"

namespace flx {
namespace {

constexpr char s_default_format[] = "%g";

// The length of the number's text.
std::size_t PrintDouble(std::span<char> room, const char* format, double value) {
  const CLocale locale;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  // With an empty room this writes nothing and still returns the length the text would have.
  const int length = std::snprintf(room.data(), room.size(), format, value);
#pragma GCC diagnostic pop
  return length > 0 ? static_cast<std::size_t>(length) : 0;
}

template <class Integer>
std::size_t PrintInteger(std::span<char> room, Integer value, int base = 10) {
  return std::to_chars(room.data(), room.data() + room.size(), value, base).ptr - room.data();
}

}  // namespace

std::string_view StringConcat::WriteTo(iStringStream& stream) const {
  // "-2147483648" is the longest; unsigned numbers take up to 10 characters and hexadecimal ones
  // 8.
  constexpr std::size_t longest_integer = 11;

  // Printing a double ends in a NUL byte.
  std::size_t room_needed = 1;
  const char* format = s_default_format;
  for (const Piece& piece : m_pieces) {
    switch (piece.m_kind) {
      case Piece::e_text:
        room_needed += piece.m_text.size();
        break;
      case Piece::e_double:
        room_needed += PrintDouble({}, format, piece.m_double);
        break;
      case Piece::e_format:
        format = piece.m_format ? piece.m_format : s_default_format;
        break;
      default:
        room_needed += longest_integer;
    }
  }

  std::span<char> room = stream.Extend(room_needed);
  format = s_default_format;
  for (const Piece& piece : m_pieces) {
    std::size_t length = 0;
    switch (piece.m_kind) {
      case Piece::e_text:
        length = piece.m_text.copy(room.data(), room.size());
        break;
      case Piece::e_double:
        // The NUL byte isn't part of the length, so the next piece overwrites it or Shrink removes
        // it.
        length = PrintDouble(room, format, piece.m_double);
        break;
      case Piece::e_int:
        length = PrintInteger(room, piece.m_int);
        break;
      case Piece::e_uint:
        length = PrintInteger(room, piece.m_uint);
        break;
      case Piece::e_hex:
        length = PrintInteger(room, piece.m_uint, 16);
        break;
      case Piece::e_format:
        format = piece.m_format ? piece.m_format : s_default_format;
        break;
    }
    room = room.subspan(length);
  }
  // For "Page " and 7, 1 + 5 + 11 = 17 bytes were reserved and 6 used, so 11 go back.
  stream.Shrink(room.size());
  return stream.GetContent();
}

std::string StringConcat::ToStdString() const {
  StdStringStream stream;
  WriteTo(stream);
  return stream.TakeString();
}

}  // namespace flx
