/*
 * Builds the text of a content stream in memory. Operands and operators go through a writer into a
 * buffer, while shown strings are collected apart and come out as one "Tj" or "TJ" as soon as an
 * operand, an operator or a caller of GetWriter needs the stream. Numbers are written in a short
 * form where that keeps enough digits. Finished text can be read back and patched by position.
 */
#include "PDF/Content/Write/ContentOutput.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "Common/Geometry/Matrix2D.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// Below it a double holds a number's thousandths exactly.
constexpr double s_max_plain_number = 1e12;

// Nearly all numbers of content have at most three decimals, and need no search for their first digit.
bool FitsSixDigits(double size, std::uint64_t thousandths) {
  // Below 1000, three decimals make at most six digits; from there on the last decimal must be 0,
  // so 1234.5 passes and 1234.567 doesn't. A size such as 1e-11 would pass the comparison with 0
  // thousandths, hence the first test.
  return thousandths > 0 && std::fabs(size * 1000 - static_cast<double>(thousandths)) < 1e-7 &&
         (size < 1000 || thousandths % 10 == 0);
}

}  // namespace

void ContentOutput::WriteOperand(double number) {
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

void ContentOutput::WriteOperator(std::string_view keyword) {
  FlushText();
  WriteShort(keyword);
  m_writer.WriteUChar('\r');
}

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
  // A string without an adjustment extends the last one. So every entry after the first has an
  // adjustment other than 0.
  if (adjustment != 0 || m_strings.empty()) m_strings.push_back({adjustment, 0});
  m_strings.back().end = m_codes.size();
}

void ContentOutput::WriteStrings() {
  // If the last adjustment is 0, it belongs to the only string, and a plain "Tj" will do. "AB" and
  // "C" without adjustment, then "D" with -50, give [(ABC)-50(D)] TJ.
  const bool is_array = m_strings.back().adjustment != 0;
  // Writes to m_writer directly: GetWriter would flush the strings, and so call this method again
  // without end.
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

void ContentOutput::Apply(std::vector<Change> changes) {
  if (changes.empty()) return;
  std::sort(changes.begin(), changes.end(),
            [](const Change& one, const Change& other) { return one.start < other.start; });
  const std::span<const std::uint8_t> data = GetData();
  // A copy, because Clear resets the buffer that the span looks into.
  const std::vector<std::uint8_t> old(data.begin(), data.end());
  Clear();
  std::size_t done = 0;
  for (const Change& change : changes) {
    // Positions count in the old data. In "abcdef", a change from 1 to 3 into "X" gives "aXdef".
    // With overlapping changes the subtraction would wrap around.
    WriteRaw(std::span(old).subspan(done, change.start - done));
    WriteRaw(change.text);
    done = change.end;
  }
  WriteRaw(std::span(old).subspan(done));
}

void ContentOutput::Clear() {
  m_strings.clear();
  m_codes.clear();
  // Moves what the writer still holds into the buffer, so that the reset drops it too and it can't
  // turn up in the next text.
  m_writer.Flush();
  m_buffer.ResetBuffer();
}

void ContentOutput::WriteNumber(double number) {
  const double size = std::fabs(number);
  // Put this way round, the test also sends NaN to WriteDouble, before the conversion to an
  // integer.
  if (!(size < s_max_plain_number)) return m_writer.WriteDouble(number);
  const auto thousandths = static_cast<std::uint64_t>(size * 1000 + 0.5);
  const bool is_integer = size == static_cast<double>(thousandths / 1000);
  // Maps and drawings shift by large amounts, of which six digits would lose the fraction.
  if (!is_integer && size < 10000 && !FitsSixDigits(size, thousandths)) return m_writer.WriteDouble(number);

  char text[24];
  char* end = text;
  if (number < 0) *end++ = '-';
  // The four bytes held back are for the point and three decimals.
  end = std::to_chars(end, std::end(text) - 4, thousandths / 1000).ptr;
  if (!is_integer) {
    *end++ = '.';
    // 0.25 has 250 thousandths, gives "0.250" and is cut to "0.25". One digit stays behind the
    // point: 10000.9999 rounds to "10001.0".
    for (const unsigned place : {100, 10, 1}) *end++ = static_cast<char>('0' + thousandths / place % 10);
    while (end[-1] == '0' && end[-2] != '.') --end;
  }
  WriteShort({text, end});
}

}  // namespace flx::PDF
