#pragma once
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::Common {
class Matrix2D;
}
namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// The text of a content stream, as it grows in memory. Each operator ends a line, with a carriage return.
//
// Strings that are shown wait until anything else is written, so that those in a row share one operator.
class ContentOutput {
public:
  ContentOutput() = default;
  ContentOutput(const ContentOutput&) = delete;
  ContentOutput& operator=(const ContentOutput&) = delete;

  // Each operand is followed by a blank.
  void WriteOperand(double number);
  void WriteOperand(const SDF::Obj& obj);
  void WriteOperands(std::span<const double> numbers);
  void WriteOperator(std::string_view keyword);
  void WriteOperator(std::initializer_list<double> operands, std::string_view keyword);
  void WriteOperator(const SDF::Obj& operand, std::string_view keyword);
  void WriteOperator(const Common::Matrix2D& operand, std::string_view keyword);
  // For what has a form of its own. The strings that wait come first.
  Filters::FilterWriter& GetWriter() {
    FlushText();
    return m_writer;
  }

  // The adjustment is the number before the string in a "TJ" array, or 0.
  void ShowText(std::span<const std::uint8_t> codes, double adjustment);
  void FlushText() {
    if (!m_strings.empty()) WriteStrings();
  }
  // Goes before the strings that wait.
  void WriteRaw(std::span<const std::uint8_t> bytes) { m_writer.WriteBuffer(bytes); }

  // Valid until the next write.
  std::span<const std::uint8_t> GetData();
  // Puts other text in the place of what was written between two sizes of the data. They don't overlap.
  struct Change {
    std::size_t start, end;
    std::vector<std::uint8_t> text;
  };
  void Apply(std::vector<Change> changes);
  // Keeps the memory.
  void Clear();

private:
  struct WaitingString {
    double adjustment;
    // In m_codes.
    std::size_t end;
  };

  void WriteStrings();
  void WriteNumber(double number);
  // For a few bytes, which aren't worth a call.
  void WriteShort(std::string_view text) {
    for (const char byte : text) m_writer.WriteUChar(static_cast<std::uint8_t>(byte));
  }

  Filters::MemoryFilter m_buffer{8192, false};
  Filters::FilterWriter m_writer{m_buffer};
  std::vector<WaitingString> m_strings;
  std::vector<std::uint8_t> m_codes;
};

}  // namespace flx::PDF
