#pragma once
#include <algorithm>
#include <cstdint>
#include <span>

namespace flx::PDF {

// One character of a text element.
struct CharData {
  std::uint32_t char_code = 0;
  // Where its glyph goes, in the space of the text matrix.
  double x = 0, y = 0;
  // The code as it stands in the string.
  const std::uint8_t* char_data = nullptr;
  std::uint32_t bytes = 0;
};

// Visits the characters of a text element. It is valid until the element changes.
//
//   for (CharIterator it = element.GetCharIterator(); it.HasNext(); ++it) Draw(it->char_code, it->x, it->y);
class CharIterator {
public:
  // The end.
  CharIterator() = default;
  // The positions are pairs of x and y. Without code lengths, each code is one byte. Bytes that the text
  // lacks, because it was replaced since it was laid out, count as zero.
  CharIterator(std::span<const double> positions, const std::uint32_t* code_lengths,
               std::span<const std::uint8_t> text)
      : m_count(positions.size() / 2),
        mp_position(positions.data()),
        mp_code_length(code_lengths),
        mp_text(text.data()),
        mp_text_end(text.data() + text.size()) {
    if (m_count > 0) ReadCurrent();
  }

  // False at the end, where there is no current character.
  bool HasNext() const { return m_count > 0; }
  const CharData& operator*() const { return m_current; }
  const CharData* operator->() const { return &m_current; }

  CharIterator& operator++() {
    if (m_count == 0 || --m_count == 0) return *this;
    mp_position += 2;
    mp_text += m_current.bytes;
    if (mp_code_length) ++mp_code_length;
    ReadCurrent();
    return *this;
  }
  bool operator==(const CharIterator& other) const {
    return m_count == other.m_count && (m_count == 0 || mp_text == other.mp_text);
  }

private:
  void ReadCurrent() {
    const std::uint32_t length = mp_code_length ? *mp_code_length : 1;
    const auto present = static_cast<std::uint32_t>(std::min<std::ptrdiff_t>(length, mp_text_end - mp_text));
    std::uint32_t code = 0;
    for (std::uint32_t i = 0; i < length; ++i) code = code << 8 | (i < present ? mp_text[i] : 0);
    m_current = {code, mp_position[0], mp_position[1], mp_text, present};
  }

  std::size_t m_count = 0;
  const double* mp_position = nullptr;
  const std::uint32_t* mp_code_length = nullptr;
  const std::uint8_t* mp_text = nullptr;
  const std::uint8_t* mp_text_end = nullptr;
  CharData m_current;
};

}  // namespace flx::PDF
