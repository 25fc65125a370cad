/*
 * Writes content operands and operators into a memory buffer, and joins strings shown one after
 * another into a single text operator. ShowText only collects: m_codes holds the codes of all
 * waiting strings, and m_strings holds where each ends and the number before it. FlushText writes
 * them out and empties both.
 */
#include "PDF/Content/ContentOutput.h"

#include <charconv>
#include <cmath>

#include "Common/Matrix2D.h"
#include "SDF/Obj.h"

namespace flx::PDF {

void ContentOutput::WriteOperand(double number) {
  // Text that waits was shown earlier, so it must be written before this number.
  FlushText();
  WriteNumber(number);
  m_writer.WriteUChar(' ');
}

void ContentOutput::WriteOperand(const SDF::Obj& obj) {
  obj.Write(GetWriter());
  m_writer.WriteUChar(' ');
}

void ContentOutput::WriteOperands(std::span<const double> numbers) {
  for (const double number : numbers) WriteOperand(number);
}

void ContentOutput::WriteOperator(std::string_view keyword) { GetWriter().WriteLine(keyword); }

void ContentOutput::WriteOperator(std::initializer_list<double> operands, std::string_view keyword) {
  WriteOperands(operands);
  WriteOperator(keyword);
}

void ContentOutput::WriteOperator(const SDF::Obj& operand, std::string_view keyword) {
  WriteOperand(operand);
  WriteOperator(keyword);
}

void ContentOutput::WriteOperator(const Common::Matrix2D& operand, std::string_view keyword) {
  WriteOperator({operand.m_a, operand.m_b, operand.m_c, operand.m_d, operand.m_h, operand.m_v}, keyword);
}

void ContentOutput::ShowText(std::span<const std::uint8_t> codes, double adjustment) {
  m_codes.insert(m_codes.end(), codes.begin(), codes.end());
  // Without an adjustment the codes extend the last string. AB, CD and then E with -50 give two
  // entries, ending at 4 and 5, and are written as one array of ABCD, -50 and E.
  if (adjustment != 0 || m_strings.empty()) m_strings.push_back({adjustment, 0});
  m_strings.back().end = m_codes.size();
}

void ContentOutput::FlushText() {
  if (m_strings.empty()) return;
  // Only the first entry can have an adjustment of zero, so the last one tells whether there is
  // any number to write.
  const bool is_array = m_strings.back().adjustment != 0;
  if (is_array) m_writer.WriteUChar('[');
  std::size_t start = 0;
  for (const WaitingString& string : m_strings) {
    if (string.adjustment != 0) WriteNumber(string.adjustment);
    SDF::Str::WriteLiteral(m_writer, std::span(m_codes).subspan(start, string.end - start));
    start = string.end;
  }
  m_writer.WriteLine(is_array ? "] TJ" : " Tj");
  m_strings.clear();
  m_codes.clear();
}

std::span<const std::uint8_t> ContentOutput::GetData() {
  GetWriter().Flush();
  return m_buffer.GetData();
}

void ContentOutput::Clear() {
  m_strings.clear();
  m_codes.clear();
  // Flushed before the reset, or bytes still held by the writer would turn up in the emptied
  // buffer.
  m_writer.Flush();
  m_buffer.ResetBuffer();
}

void ContentOutput::WriteNumber(double number) {
  // Maps and drawings shift by large amounts, of which six digits would lose the fraction.
  const bool is_large_fraction = std::fabs(number) >= 10000 && number != std::floor(number);
  if (!is_large_fraction) return m_writer.WriteDouble(number);
  // No double of more than 16 digits has a fraction.
  char text[24];
  // 12345.5 comes out as 12345.500 and is cut to 12345.5; 20000.0001 ends as 20000.0, since one
  // digit stays after the point.
  const char* end = std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, 3).ptr;
  while (end[-1] == '0' && end[-2] != '.') --end;
  m_writer.WriteString({text, end});
}

}  // namespace flx::PDF
