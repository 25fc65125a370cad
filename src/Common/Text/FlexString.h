#pragma once
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "Common/Memory/FlexVector.h"

namespace flx {

// A byte string that needs no memory while it is shorter than its inline room. A NUL byte follows the text.
template <std::uint32_t inline_size>
class BasicFlexString {
public:
  BasicFlexString() = default;
  explicit BasicFlexString(std::string_view text) { Append(text); }

  std::uint32_t Length() const { return m_bytes.IsEmpty() ? 0 : m_bytes.Size() - 1; }
  bool IsEmpty() const { return Length() == 0; }
  const char* CStr() const { return m_bytes.IsEmpty() ? "" : m_bytes.Data(); }
  char* Data() { return m_bytes.Data(); }
  std::string_view View() const { return {m_bytes.Data(), Length()}; }
  std::string ToStdString() const { return std::string(View()); }

  // New bytes are zero.
  void Resize(std::uint64_t length) {
    m_bytes.Reserve(length + 1);
    // Shorter first, so that the last byte is a new one too.
    m_bytes.Resize(std::min<std::uint64_t>(length, Length()));
    m_bytes.Resize(length + 1);
  }
  // The text may be a part of this string.
  void Append(std::string_view text) {
    if (text.empty()) return;
    if (m_bytes.IsEmpty()) m_bytes.PushBack('\0');
    const std::uint32_t length = Length();
    m_bytes.Append(text.data(), text.size());
    char* end = m_bytes.Data() + length;
    std::memmove(end, end + 1, text.size());
    end[text.size()] = '\0';
  }
  BasicFlexString Concat(std::string_view text) const {
    BasicFlexString result(*this);
    result.Append(text);
    return result;
  }

private:
  FlexVector<char, inline_size> m_bytes;  // With the final NUL byte, unless there is nothing at all.
};

using FlexString = BasicFlexString<128>;
using FlexBuffer = BasicFlexString<0>;

}  // namespace flx
