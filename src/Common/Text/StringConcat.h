#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace flx {
class iStringStream;

// Texts and numbers joined into one string, with one reservation and no strings in between:
//   StringConcat({"Page ", page_number, ": ", width, " pt"}).ToStdString()
// The pieces last only as long as the expression, so never keep one of these in a variable.
class StringConcat {
public:
  class Piece {
  public:
    Piece(std::string_view text) : m_kind(e_text), m_text(text) {}    // NOLINT(google-explicit-constructor)
    Piece(const char* text) : m_kind(e_text), m_text(text) {}         // NOLINT(google-explicit-constructor)
    Piece(const std::string& text) : m_kind(e_text), m_text(text) {}  // NOLINT(google-explicit-constructor)
    Piece(double value) : m_kind(e_double), m_double(value) {}        // NOLINT(google-explicit-constructor)
    Piece(std::int32_t value) : m_kind(e_int), m_int(value) {}        // NOLINT(google-explicit-constructor)
    Piece(std::uint32_t value) : m_kind(e_uint), m_uint(value) {}     // NOLINT(google-explicit-constructor)

    // Lower-case digits without leading zeros.
    static Piece Hex(std::uint32_t value) {
      Piece piece(value);
      piece.m_kind = e_hex;
      return piece;
    }
    // How printf writes the doubles that follow; "%g" again when null. Never pass text from outside.
    static Piece Format(const char* format) {
      Piece piece(std::string_view{});
      piece.m_kind = e_format;
      piece.m_format = format;
      return piece;
    }

  private:
    friend class StringConcat;
    enum Kind { e_double, e_int, e_uint, e_hex, e_text, e_format };

    Kind m_kind;
    union {
      double m_double;
      std::int32_t m_int;
      std::uint32_t m_uint;
      const char* m_format;
      std::string_view m_text;
    };
  };

  StringConcat(std::initializer_list<Piece> pieces) : m_pieces(pieces) {}

  // Appends to the stream and returns its whole content.
  std::string_view WriteTo(iStringStream& stream) const;
  std::string ToStdString() const;

private:
  std::initializer_list<Piece> m_pieces;
};

}  // namespace flx
