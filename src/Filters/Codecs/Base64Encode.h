#pragma once
#include <memory>

#include "Filters/CodecFilter.h"

namespace flx::Filters {

// Writes Base64 text. It is complete only after Flush, which ends it.
class Base64Encode final : public CodecFilter<FilterWriter> {
public:
  // Lines end after this many characters; a negative length keeps all on one line.
  Base64Encode(std::unique_ptr<Filter> attached, int line_length, std::uint64_t buf_size);

  const char* GetName() const override { return "Base64Encode"; }
  std::uint64_t Process() override;
  void Flush() override;

private:
  void EncodeBuffer();
  void WriteGroup();
  void EndLine();
  bool IsLineFull() const { return m_line_length >= 0 && m_line_size > 0 && m_line_size >= m_line_length; }

  int m_line_length;
  int m_line_size = 0;
  std::uint8_t m_group[3] = {};  // Waits for its third byte.
  int m_group_size = 0;
  bool m_finished = false;
};

}  // namespace flx::Filters
