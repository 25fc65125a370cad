#include "SDF/Read/Parser.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/NumberText.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Read/NameMender.h"
#include "SDF/Read/ParsedReal.h"
#include "SDF/Read/Syntax.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace PDFA = PDF::PDFA;

namespace {

constexpr int gl_max_levels = 1000;
constexpr std::size_t s_longest_token = 1000;

using Syntax::Is;
using enum Syntax::CharClass;

int HexDigit(int byte) {
  if (byte >= '0' && byte <= '9') return byte - '0';
  if (byte >= 'A' && byte <= 'F') return byte - 'A' + 10;
  if (byte >= 'a' && byte <= 'f') return byte - 'a' + 10;
  return -1;
}

// Of those that may follow an open array or dictionary.
bool EndsObject(std::string_view keyword) {
  for (const char* const end :
       {"", "]", ">", "endobj", "endstream", "obj", "stream", "xref", "trailer", "startxref"})
    if (keyword == end) return true;
  return false;
}

std::string_view ToText(const std::uint8_t* begin, const std::uint8_t* end) {
  return {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(end - begin)};
}

}  // namespace

// An open array or dictionary.
class Parser::ContainerScope {
public:
  ContainerScope(Parser& parser, bool is_array)
      : m_parser(parser), m_was_in_array(parser.m_is_in_array), m_outer_base(parser.m_container_base) {
    parser.m_container_base = parser.m_operand_stack.size();
    parser.m_is_in_array = is_array;
    parser.m_open_arrays += is_array;
  }
  ~ContainerScope() {
    m_parser.m_open_arrays -= m_parser.m_is_in_array;
    m_parser.m_is_in_array = m_was_in_array;
    m_parser.m_container_base = m_outer_base;
    --m_parser.m_max_nesting;
  }
  ContainerScope(const ContainerScope&) = delete;
  ContainerScope& operator=(const ContainerScope&) = delete;

private:
  Parser& m_parser;
  const bool m_was_in_array;
  const std::size_t m_outer_base;
};

Parser::Parser(DocImpl* doc) : mp_doc(doc) {
  m_token.reserve(1024);
  m_operand_stack.reserve(256);
}

Parser::Parser(DocImpl* doc, Filters::Filter& input) : Parser(doc) { m_stream = WindowReader(input); }

Parser::~Parser() = default;

bool Parser::ContainerOperator(std::string_view) { return false; }
void Parser::ProcessString(std::vector<std::uint8_t>&) {}
bool Parser::ContinueString(char, char) { return false; }

unsigned Parser::GetPDFALevel() const { return mp_doc ? mp_doc->GetPDFALevel() : 0; }
void Parser::ReportPDFA(PDFA::ErrorCode error) const { mp_doc->GetPDFAErrors().AddError(error); }

template <class Kind, class... Args>
void Parser::Push(Args&&... args) {
  OwnedValue& obj = m_operand_stack.emplace_back(new Kind(std::forward<Args>(args)...));
  obj->SetOwner(mp_owner);
}

void Parser::PushStack(OwnedValue obj) { m_operand_stack.push_back(std::move(obj)); }

void Parser::PushNumber(double value) {
  // Plain numbers are smaller, and write these without loss.
  constexpr double exact_limit = 1e15;
  const bool is_integer = std::fabs(value) < exact_limit && value == static_cast<std::int64_t>(value);
  if (is_integer) return Push<Number>(value);
  Push<ParsedReal>(value);
}

OwnedValue Parser::TakeStack() {
  OwnedValue top = std::move(m_operand_stack.back());
  m_operand_stack.pop_back();
  return top;
}

void Parser::PopStack() {
  if (!m_operand_stack.empty()) m_operand_stack.pop_back();
}

void Parser::ReserveStack(std::size_t size) { m_operand_stack.reserve(size); }

void Parser::Reset() {
  m_token.clear();
  ClearStack();
  m_stream.Flush();
}

void Parser::SkipSpaceAndComments() { Syntax::SkipSpaceAndComments(m_stream); }

int Parser::SkipEOLPeek() {
  const int first = m_stream.Peek();
  if (first != '\r' && first != '\n') return first;
  m_stream.Get();
  if (first == '\r' && m_stream.Peek() == '\n') m_stream.Get();
  return m_stream.Peek();
}

int Parser::SkipEOLGet() {
  SkipEOLPeek();
  return m_stream.Get();
}

void Parser::SkipStreamEOL() {
  int next = m_stream.Peek();
  while (next > 0 && next != '\r' && next != '\n') {
    m_stream.Get();
    next = m_stream.Peek();
  }
  SkipEOLPeek();
}

void Parser::NextToken() {
  m_token.clear();
  SkipSpaceAndComments();
  if (Is(m_stream.Peek(), e_delimiter)) {
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
  } else {
    const auto ends_token = [](std::uint8_t byte) { return Is(byte, e_token_end); };
    for (int next = m_stream.Peek(); next != -1 && !ends_token(next); next = m_stream.Peek()) {
      const std::uint8_t* const begin = m_stream.WindowBegin();
      const std::uint8_t* const end = std::find_if(begin, m_stream.WindowEnd(), ends_token);
      // Nothing that means anything is longer.
      const std::size_t room = s_longest_token - m_token.size();
      m_token.insert(m_token.end(), begin, begin + std::min<std::size_t>(end - begin, room));
      m_stream.MoveTo(end);
    }
  }
  m_token.push_back(0);
}

void Parser::SkipStrayParentheses() {
  do {
    m_stream.Get();
    if (!m_skips_stray_parentheses) FLX_CHECK(false, "')' is not matched");
    if (GetPDFALevel() != 0) ReportPDFA(PDFA::e_corrupt_document);
    SkipSpaceAndComments();
  } while (m_stream.Peek() == ')');
}

bool Parser::GetObj() {
  SkipSpaceAndComments();
  const int next = m_stream.Peek();
  if (Is(next, e_digit | e_sign)) {
    if (!LexPlainNumber()) LexNumber();
    return true;
  }
  switch (next) {
    case '/':
      m_stream.Get();
      if (!LexPlainName()) LexName();
      return true;
    case '(':
      m_stream.Get();
      LexLiteralString();
      return true;
    case ')':
      SkipStrayParentheses();
      return GetObj();
    case '[':
      m_stream.Get();
      return LexArray();
    case '<':
      m_stream.Get();
      if (m_stream.Peek() == '<') {
        m_stream.Get();
        LexDict();
      } else if (SkipStrayBracket()) {
        return GetObj();
      } else {
        LexHexString();
      }
      return true;
    default:
      break;
  }
  NextToken();
  const std::string_view token = GetToken();
  if (token == "true" || token == "false") {
    Push<Bool>(token == "true");
  } else if (token == "null") {
    Push<Null>();
  } else {
    return false;
  }
  return true;
}

// False when a keyword ended the container instead of the terminator.
bool Parser::LexElements(char terminator) {
  for (;;) {
    while (GetObj()) FLX_CHECK(m_items_left-- != 0, "Exceeds maximum nesting level");
    const std::string_view token = GetToken();
    if (token.size() == 1 && token[0] == terminator) {
      const bool is_stray = m_skips_single_signs && terminator == '>' && m_stream.Peek() != '>';
      if (is_stray) continue;
      return true;
    }
    if (ContainerOperator(token)) continue;
    if (GetPDFALevel() != 0) ReportPDFA(PDFA::e_corrupt_document);
    return false;
  }
}

bool Parser::GetUnopenedDict() {
  SkipSpaceAndComments();
  const int first = m_stream.Peek();
  const std::uint8_t* const begin = m_stream.WindowBegin();
  if (first != '/' && (first != '<' || (m_stream.WindowEnd() - begin > 1 && begin[1] == '<'))) return false;
  const auto start = static_cast<std::int64_t>(m_stream.Tell());
  if (first == '<') {
    m_stream.Get();
    SkipSpaceAndComments();
  }
  if (m_stream.Peek() == '/') {
    const auto first_key = static_cast<std::int64_t>(m_stream.Tell());
    GetObj();
    PopStack();
    SkipSpaceAndComments();
    // Most often the name is all there is.
    if (m_stream.Peek() != 'e') {
      m_stream.Seek(first_key, Filters::Filter::e_begin);
      if (LexDict()) return true;
      PopStack();
    }
  }
  m_stream.Seek(start, Filters::Filter::e_begin);
  return false;
}

bool Parser::SkipDamagedStreamKeyword() {
  constexpr std::string_view keyword = "stream";
  if (GetStackSize() != 1 || !GetStackAt(0)->IsDict()) return false;
  SkipSpaceAndComments();
  // Nearly always there is "endobj", or the right keyword.
  const std::uint8_t* const next = m_stream.WindowBegin();
  const bool is_right = m_stream.WindowEnd() - next > std::ssize(keyword) &&
                        std::equal(keyword.begin(), keyword.end(), next) && Is(next[keyword.size()], e_white);
  if (is_right || m_stream.Peek() == 'e' || !FindUnloaded(*GetStackAt(0), e_Length)) return false;
  const auto start = static_cast<std::int64_t>(m_stream.Tell());
  std::string text;
  while (text.size() <= keyword.size() + 1 && m_stream.Peek() != -1 && !Is(m_stream.Peek(), e_white))
    text.push_back(static_cast<char>(m_stream.Get()));
  if (text != keyword && IsSlipOf(text, keyword)) return true;
  m_stream.Seek(start, Filters::Filter::e_begin);
  return false;
}

bool Parser::LexDict() {
  const ContainerScope scope(*this, false);
  FLX_CHECK(++m_max_nesting < gl_max_levels, "Exceeds maximum nesting level");
  const bool is_complete = LexElements('>');
  if (is_complete && !(m_mends_dicts && m_stream.Peek() != '>'))
    FLX_CHECK(m_stream.Get() == '>', "'<<' is not matched");
  if (m_mends_dicts) MendPairs();

  const auto base = static_cast<std::ptrdiff_t>(m_container_base);
  const std::ptrdiff_t num_elements = static_cast<std::ptrdiff_t>(m_operand_stack.size()) - base;
  FLX_CHECK(num_elements>=0 && (num_elements % 2 == 0), "the number of key-value elements should be even");
  // Mended pairs have their keys.
  for (std::ptrdiff_t i = m_mends_dicts ? base : base + num_elements - 1; i > base; i -= 2)
    FLX_CHECK(!m_operand_stack[i-1]->IsIndirect() && m_operand_stack[i-1]->IsName(), "Bad key");

  const std::span<OwnedValue> pairs = std::span(m_operand_stack).subspan(m_container_base);
  if (m_mends_dicts) MendNames(pairs, mp_owner);
  OwnedValue dict(new Dict(pairs, mp_owner));
  if (GetPDFALevel() != 0 && dict->Size() > 4095) ReportPDFA(PDFA::e_dict_too_long);
  m_operand_stack.resize(m_container_base);
  PushStack(std::move(dict));
  return is_complete;
}

bool Parser::SkipWord(std::string_view keyword) {
  // This one has lost its "[".
  if (keyword == "]" && m_open_arrays == 0) return true;
  if (EndsObject(keyword)) return false;
  m_has_mended = true;
  // Most arrays hold coordinates.
  if (m_is_in_array)
    PushNumber(0);
  else
    Push<Null>();
  return true;
}

bool Parser::HasReference() const {
  const auto is_number = [this](std::size_t place) {
    const Obj& obj = *m_operand_stack[m_operand_stack.size() - place];
    return !obj.IsIndirect() && obj.IsNumber();
  };
  return GetContainerSize() >= 2 && is_number(1) && is_number(2);
}

std::optional<Parser::Reference> Parser::TakeReference(std::string_view keyword) {
  const bool is_sound = keyword == "R";
  if (HasReference()) {
    // Two numbers mean nothing else in a dictionary, nor behind a reference.
    const bool is_damaged =
        !is_sound && m_mends_dicts && !EndsObject(keyword) &&
        (!m_is_in_array || (GetContainerSize() > 2 && m_operand_stack.end()[-3]->IsIndirect()));
    if (!is_sound && !is_damaged) return std::nullopt;
    // The next key may have lost its slash.
    m_has_mended |= keyword.size() > 1;
    const double generation = TakeStack()->GetNumber();
    return Reference{TakeStack()->GetNumber(), generation};
  }
  if (!is_sound || !m_mends_dicts || m_is_in_array) return std::nullopt;
  // The generation can't be read, or hangs together with the number.
  if (GetContainerSize() > 2 && m_operand_stack.back()->IsNull()) PopStack();
  const bool has_number = GetContainerSize() % 2 == 0 && GetContainerSize() > 0 &&
                          !m_operand_stack.back()->IsIndirect() && m_operand_stack.back()->IsNumber();
  return has_number ? std::optional(Reference{TakeStack()->GetNumber(), 0}) : std::nullopt;
}

// Makes keys and values of what the innermost container holds.
void Parser::MendPairs() {
  const auto is_key = [](const OwnedValue& obj) { return !obj->IsIndirect() && obj->IsName(); };
  const std::size_t size = m_operand_stack.size();
  std::size_t first_wrong = m_container_base;
  while (first_wrong + 1 < size && is_key(m_operand_stack[first_wrong])) first_wrong += 2;
  if (first_wrong == size) return;

  m_has_mended = true;
  std::vector<OwnedValue> rest(std::make_move_iterator(m_operand_stack.begin() + first_wrong),
                               std::make_move_iterator(m_operand_stack.end()));
  m_operand_stack.resize(first_wrong);
  for (auto next = rest.begin(); next != rest.end(); ++next) {
    if (is_key(*next)) {
      PushStack(std::move(*next));
      if (next + 1 == rest.end())
        Push<Null>();
      else
        PushStack(std::move(*++next));
    } else if (GetContainerSize() > 0 && is_key(m_operand_stack.back()) && (*next)->IsIndirect()) {
      // The key before has lost its value, and so took this one's key for it.
      OwnedValue key = TakeStack();
      m_operand_stack.back() = std::move(key);
      PushStack(std::move(*next));
    }
  }
  FLX_CHECK(GetContainerSize() > 0, "Bad key");
}

bool Parser::LexArray() {
  const ContainerScope scope(*this, true);
  FLX_CHECK(++m_max_nesting < gl_max_levels, "Exceeds maximum nesting level");
  const bool is_complete = LexElements(']');
  FLX_CHECK(m_operand_stack.size() >= m_container_base, "the number of elements should be positive");
  OwnedValue array(new Array(std::span(m_operand_stack).subspan(m_container_base), mp_owner));
  if (GetPDFALevel() != 0 && array->Size() > 8191) ReportPDFA(PDFA::e_array_too_long);
  m_operand_stack.resize(m_container_base);
  PushStack(std::move(array));
  return is_complete;
}

// Nearly all numbers are a few digits that lie in the window, with their end.
bool Parser::LexPlainNumber() {
  const std::uint8_t* next = m_stream.WindowBegin();
  double value;
  if (!Syntax::ScanPlainNumber(next, m_stream.WindowEnd(), value)) return false;
  if (GetPDFALevel() != 0 && std::fabs(value) > 2147483647.0) return false;
  m_stream.MoveTo(next);
  PushNumber(value);
  return true;
}

// What to take for the token, whose beginning has this value.
double Parser::MendNumber(double value) {
  // Programs that write exponents do so for what is next to 0.
  if (!m_mends_dicts || GetToken().find_first_of("eE") != std::string_view::npos) return 0;
  const std::size_t wrong = GetToken().find_first_not_of("+-.0123456789");
  if (wrong == std::string_view::npos) return 0;
  // Digits behind the wrong byte are lost.
  m_has_mended |= wrong + 1 < GetToken().size();
  return value;
}

void Parser::LexNumber() {
  NextToken();
  double value;
  const bool is_number = Filters::TextToNumber(reinterpret_cast<const char*>(m_token.data()), value);
  // A reference such as "5 0R" or "5 0?R".
  if (!is_number && m_mends_dicts && GetToken().ends_with('R')) {
    m_token.pop_back();
    if (m_token.size() > 2 && !Is(m_token.end()[-2], e_digit)) m_token.pop_back();
    m_token.back() = 0;  // in place of the "R"
    if (Filters::TextToNumber(reinterpret_cast<const char*>(m_token.data()), value)) {
      PushNumber(value);
      ContainerOperator("R");
      return;
    }
  }
  if (!is_number) value = MendNumber(value);
  m_has_wrong_number |= !is_number;
  const bool is_integer_in_range =
      value != std::floor(value) || (value <= 2147483647.0 && value >= -2147483648.0);
  if (GetPDFALevel() != 0 && !(is_number && is_integer_in_range)) ReportPDFA(PDFA::e_integer_out_of_range);
  PushNumber(value);
}

// Nearly all names lie in the window and have no escapes.
bool Parser::LexPlainName() {
  if (GetPDFALevel() != 0) return false;
  const std::uint8_t* const begin = m_stream.WindowBegin();
  const std::uint8_t* const end = m_stream.WindowEnd();
  const std::uint8_t* next = begin;
  while (next != end && !Is(*next, e_token_end) && *next != '#') ++next;
  if (next == end || *next == '#') return false;
  m_stream.MoveTo(next);
  Push<Name>(ToText(begin, next));
  return true;
}

void Parser::LexName() {
  m_token.clear();
  for (int next = m_stream.Peek(); next != -1 && !Is(next, e_token_end); next = m_stream.Peek()) {
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
    if (next != '#') continue;
    const int first = m_stream.Peek();
    if (HexDigit(first) < 0) continue;
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
    const int second = m_stream.Peek();
    if (HexDigit(second) < 0) continue;
    m_stream.Get();
    m_token.pop_back();
    m_token.back() = static_cast<std::uint8_t>(HexDigit(first) * 16 + HexDigit(second));
  }
  const std::string_view text = ToText(m_token.data(), m_token.data() + m_token.size());
  if (GetPDFALevel() != 0 && text.size() > 127) ReportPDFA(PDFA::e_name_too_long);
  if (GetPDFALevel() >= 3) {
    try {
      const UString check(text.data(), static_cast<int>(text.size()), UString::e_utf8);
    } catch (const Common::Exception&) {
      ReportPDFA(PDFA::e_bad_utf8);
    }
  }
  Push<Name>(text);
}

// Whether a "<" in a damaged dictionary or array begins no string: another sign comes before its ">".
bool Parser::SkipStrayBracket() {
  if (!m_mends_dicts || m_max_nesting == 0) return false;
  const auto is_delimiter = [](int byte) { return Is(byte, e_delimiter); };
  const std::uint8_t* const found = std::find_if(m_stream.WindowBegin(), m_stream.WindowEnd(), is_delimiter);
  int next = found == m_stream.WindowEnd() ? -1 : *found;
  if (next == -1) {
    // A long one.
    const auto start = static_cast<std::int64_t>(m_stream.Tell());
    do next = m_stream.Get();
    while (next != -1 && !is_delimiter(next));
    m_stream.Seek(start, Filters::Filter::e_begin);
  }
  m_has_mended |= next != '>';
  return next != '>';
}

// Reads the digits of a hexadecimal string, each as a byte of the token. What is none counts as 0, or not at
// all: whichever leaves the others in pairs.
void Parser::LexHexDigits() {
  constexpr std::uint8_t wrong_digit = 16;
  m_token.clear();
  std::size_t wrong_count = 0;
  for (;;) {
    SkipSpaceAndComments();
    const int byte = m_stream.Get();
    if (byte == '>') break;
    if (byte == -1 && ContinueString('<', '>')) continue;
    // These show that the string isn't closed.
    if (byte == -1 || Is(byte, e_delimiter)) FLX_CHECK(false, "Bad String");
    const int digit = HexDigit(byte);
    m_token.push_back(digit < 0 ? wrong_digit : static_cast<std::uint8_t>(digit));
    wrong_count += digit < 0;
  }
  if (GetPDFALevel() != 0 && (wrong_count > 0 || m_token.size() % 2 != 0)) ReportPDFA(PDFA::e_bad_hex_string);
  if (wrong_count == 0) return;
  if (2 * wrong_count >= m_token.size()) FLX_CHECK(false, "Bad String");
  if ((m_token.size() - wrong_count) % 2 == 0)
    std::erase(m_token, wrong_digit);
  else
    std::replace(m_token.begin(), m_token.end(), wrong_digit, std::uint8_t{0});
}

void Parser::LexHexString() {
  LexHexDigits();
  if (m_token.size() % 2 != 0) m_token.push_back(0);
  for (std::size_t i = 0; i < m_token.size(); i += 2)
    m_token[i / 2] = static_cast<std::uint8_t>(m_token[i] * 16 + m_token[i + 1]);
  m_token.resize(m_token.size() / 2);
  ProcessString(m_token);
  Push<Str>(std::span<const std::uint8_t>(m_token));
}

// Appends what a backslash stands for together with what follows it.
static void LexEscape(Filters::FilterReader& stream, std::vector<std::uint8_t>& bytes) {
  int next = stream.Get();
  switch (next) {
    case -1:
      return;
    case 'n':
      next = '\n';
      break;
    case 'r':
      next = '\r';
      break;
    case 't':
      next = '\t';
      break;
    case 'b':
      next = '\b';
      break;
    case 'f':
      next = '\f';
      break;
    case '\n':
      return;
    case '\r':
      if (stream.Peek() == '\n') stream.Get();
      return;
    default:
      if (next < '0' || next > '7') break;
      next -= '0';
      for (int i = 0; i < 2 && stream.Peek() >= '0' && stream.Peek() <= '7'; ++i)
        next = next * 8 + stream.Get() - '0';
      break;
  }
  bytes.push_back(static_cast<std::uint8_t>(next));
}

void Parser::LexLiteralString() {
  m_token.clear();
  for (int depth = 1; depth > 0;) {
    const int next = m_stream.Get();
    switch (next) {
      case -1:
        if (ContinueString('(', ')')) continue;
        FLX_CHECK(false, "Corrupt string");
        break;
      case '\\':
        LexEscape(m_stream, m_token);
        continue;
      case '\r':
        if (m_stream.Peek() == '\n') m_stream.Get();
        m_token.push_back('\n');
        continue;
      case '(':
        ++depth;
        break;
      case ')':
        --depth;
        break;
      default:
        break;
    }
    m_token.push_back(static_cast<std::uint8_t>(next));
  }
  m_token.pop_back();
  ProcessString(m_token);
  Push<Str>(std::span<const std::uint8_t>(m_token));
}

std::optional<std::pair<std::size_t, std::size_t>> Parser::FindHeaderText(std::span<const std::uint8_t> bytes,
                                                                          std::size_t max_length) {
  std::size_t next = 0;
  const auto is_next = [&](std::uint8_t character_class) {
    return next < bytes.size() && Is(bytes[next], character_class);
  };
  const auto skip_all = [&](std::uint8_t character_class) {
    if (!is_next(character_class)) return false;
    while (is_next(character_class)) ++next;
    return true;
  };
  const auto skip_char = [&](std::uint8_t c) { return next < bytes.size() && bytes[next] == c && ++next; };

  while (next < bytes.size()) {
    const std::size_t start = next;
    if (!skip_char('%') || !is_next(e_letter)) {
      ++next;
    } else if (skip_all(e_letter) && skip_char('-') && skip_all(e_digit) && skip_char('.') &&
               skip_all(e_digit)) {
      if (next == bytes.size() || next - start > max_length) return std::nullopt;
      return std::pair(start, next);
    }
  }
  return std::nullopt;
}

void Parser::RefuseHeader() {
  Common::Exception failure("false", __LINE__, __FILE__, "flx::SDF::Parser::SkipHeader", "Header not found");
  failure.SetCause("Header not found, so this is no PDF or FDF document");
  throw failure;
}

void Parser::SkipHeader() {
  std::array<std::uint8_t, 4096> window;
  const std::span<const std::uint8_t> bytes = std::span(window).first(m_stream.Read(window));
  const auto header = FindHeaderText(bytes, 20);
  if (!header) RefuseHeader();
  const auto [begin, end] = *header;
  if (mp_doc) mp_doc->GetFileStructure().header = ToText(bytes.data() + begin, bytes.data() + end);
  m_stream.Seek(static_cast<std::int64_t>(end), Filters::Filter::e_begin);
}

}  // namespace flx::SDF
