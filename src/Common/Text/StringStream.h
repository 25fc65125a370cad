#pragma once
#include <algorithm>
#include <span>
#include <string>
#include <string_view>

#include "Common/Text/FlexString.h"

namespace flx {

// A string that grows at its end, wherever it keeps its bytes.
class iStringStream {
public:
  virtual ~iStringStream() = default;
  // Lengthens the string by zero bytes and returns these, which are valid until the next call.
  virtual std::span<char> Extend(std::size_t count) = 0;
  // Shortens the string, at most to nothing.
  virtual void Shrink(std::size_t count) = 0;
  virtual std::string_view GetContent() const = 0;
};

class StdStringStream final : public iStringStream {
public:
  std::span<char> Extend(std::size_t count) override {
    m_text.resize(m_text.size() + count);
    return std::span(m_text).last(count);
  }
  void Shrink(std::size_t count) override { m_text.resize(m_text.size() - std::min(count, m_text.size())); }
  std::string_view GetContent() const override { return m_text; }
  std::string TakeString() { return std::exchange(m_text, {}); }

private:
  std::string m_text;
};

template <std::uint32_t inline_size = 128>
class FlexStringStream final : public iStringStream {
public:
  std::span<char> Extend(std::size_t count) override {
    const std::uint32_t length = m_text.Length();
    m_text.Resize(std::uint64_t{length} + count);
    return {m_text.Data() + length, count};
  }
  void Shrink(std::size_t count) override {
    const std::uint32_t length = m_text.Length();
    m_text.Resize(length - std::min<std::size_t>(count, length));
  }
  std::string_view GetContent() const override { return m_text.View(); }

private:
  BasicFlexString<inline_size> m_text;
};

}  // namespace flx
