#include "PDF/Content/Syntax/ContentScanner.h"

#include <algorithm>
#include <string>

#include "Common/Exception.h"
#include "Filters/NumberText.h"
#include "SDF/PDFAErrors.h"
#include "SDF/Read/Syntax.h"

namespace flx::PDF {

namespace {

namespace Syntax = SDF::Syntax;

constexpr std::size_t s_max_operand_size = 1 << 20;

// Leaves all arrays and dictionaries that are open.
struct Interruption {};

// These end an operand that was left open, and then take it.
bool TakesContainer(Operator op) {
  switch (op) {
    case Operator::show_text:
    case Operator::show_text_array:
    case Operator::new_line_show_text:
    case Operator::new_line_show_text_spaced:
    case Operator::marked_begin:
    case Operator::marked_begin_props:
    case Operator::marked_point:
    case Operator::marked_point_props:
      return true;
    default:
      return false;
  }
}

}  // namespace

ContentScanner::ContentScanner(IHost* host) : Parser(nullptr), mp_host(host) { Abandon(); }

void ContentScanner::SetDoc(SDF::DocImpl* doc) {
  mp_doc = doc;
  m_checks_pdfa = GetPDFALevel() != 0;
}

void ContentScanner::SetInput(Filters::Filter* input) {
  m_stream.ConsumeWindow();
  m_stream = SDF::WindowReader(input ? *input : m_no_input);
}

void ContentScanner::Abandon() {
  m_stream = SDF::WindowReader(m_no_input);
  m_operands.Clear();
  ClearStack();
}

// Reads numbers and known operators straight from the window, as the parser would. True when it has found an
// operator; false when it has stopped before something else.
inline bool ContentScanner::ScanWindow() {
  const std::uint8_t* next = m_stream.WindowBegin();
  const std::uint8_t* const end = m_stream.WindowEnd();
  while (end - next > 3) {
    if (Syntax::Is(*next, Syntax::e_white)) {
      ++next;
    } else if (Syntax::Is(*next, Syntax::e_letter)) {
      std::uint32_t code = *next;
      int length = 1;
      for (; length < 4 && !Syntax::Is(next[length], Syntax::e_token_end); ++length)
        code |= std::uint32_t{next[length]} << (8 * length);
      m_operator = FindOperator(code);
      if (m_operator.op == Operator::unknown) break;
      m_stream.MoveTo(next + length);
      return true;
    } else {
      double number;
      if (!Syntax::Is(*next, Syntax::e_digit | Syntax::e_sign) || !Syntax::ScanPlainNumber(next, end, number))
        break;
      m_operands.Push(number);
      next += *next == ' ';
    }
  }
  m_stream.MoveTo(next);
  return false;
}

// Some writers leave out the space between a number and its operator.
std::optional<ContentScanner::Result> ContentScanner::ScanOddNumber() {
  NextToken();
  std::string text(GetToken());
  const std::size_t length = std::min(text.find_first_not_of("+-.0123456789"), text.size());
  m_operator = FindOperator(std::string_view(text).substr(length));
  const bool has_operator = length < text.size() && m_operator.op != Operator::unknown;
  if (has_operator) text.resize(length);
  double number;
  const bool is_number = Filters::TextToNumber(text.c_str(), number);
  // Longer than any number, but what is so far off mustn't come to the edge of the page.
  constexpr double far_off = 1e36;
  if (!is_number) number = number < far_off ? 0 : text.starts_with('-') ? -number : number;
  m_operands.Push(number);
  return has_operator ? std::optional(Result::found) : std::nullopt;
}

// None when the token was an operand.
std::optional<ContentScanner::Result> ContentScanner::ScanToken() {
  SkipSpaceAndComments();
  if (!m_checks_pdfa && Syntax::Is(m_stream.Peek(), Syntax::e_digit | Syntax::e_sign)) return ScanOddNumber();
  ClearStack();
  m_has_pending_keyword = false;
  bool is_operand;
  try {
    is_operand = GetObj();
  } catch (const Interruption&) {
    return Result::interrupted;
  }
  if (GetStackSize() != 0) m_operands.Push(TakeStack());
  if (is_operand && !m_has_pending_keyword) return std::nullopt;
  if (GetToken().empty()) return Result::ended;
  m_operator = FindOperator(GetToken());
  return Result::found;
}

ContentScanner::Result ContentScanner::ReadOperator() {
  SetRoom(s_max_operand_size);
  for (;;) {
    if (!m_checks_pdfa && ScanWindow()) return Result::found;
    if (const std::optional<Result> result = ScanToken()) return *result;
  }
}

bool ContentScanner::ContainerOperator(std::string_view keyword) {
  m_has_pending_keyword = false;
  if (!mp_host) return false;
  if (keyword.empty()) {
    mp_host->ContinueOperand();
    return true;
  }
  if (m_checks_pdfa) ReportPDFA(PDFA::e_corrupt_content);
  const OperatorInfo info = FindOperator(keyword);
  m_has_pending_keyword = TakesContainer(info.op);
  if (m_has_pending_keyword) return false;
  if (RunInContainer(info)) return true;
  if (m_checks_pdfa) ReportPDFA(PDFA::e_corrupt_document);
  throw Interruption();
}

// Some writers forget to escape them in a string, whose text must show, and be found, all the same.
void ContentScanner::SkipStrayParentheses() {
  do {
    m_stream.Get();
    if (m_checks_pdfa) ReportPDFA(PDFA::e_corrupt_document);
    SkipSpaceAndComments();
  } while (m_stream.Peek() == ')');
}

// A page may be cut into streams anywhere. But where a string was never closed, the next stream is sound, and
// has strings of its own.
bool ContentScanner::ContinueString(char begin, char end) {
  if (!mp_host) return false;
  mp_host->ContinueOperand();
  // One without data is followed by another.
  if (m_stream.Peek() == -1) return true;
  for (const std::uint8_t* next = m_stream.WindowBegin(); next < m_stream.WindowEnd(); ++next) {
    if (*next == end) return true;
    if (*next == begin) return false;
    if (*next == '\\') ++next;
  }
  return false;
}

// The operator takes its operands out of the innermost open container.
bool ContentScanner::RunInContainer(const OperatorInfo& info) {
  std::size_t count = GetContainerSize();
  if (!TakesAllOperands(info.op)) count = count < info.operand_count ? 0 : info.operand_count;
  const std::size_t first = m_operand_stack.size() - count;
  Operands operands;
  for (std::size_t i = first; i < m_operand_stack.size(); ++i) operands.Push(std::move(m_operand_stack[i]));
  m_operand_stack.resize(first);
  try {
    return mp_host->ContainerOperator(info, operands);
  } catch (const Common::Exception&) {
    return false;
  }
}

}  // namespace flx::PDF
