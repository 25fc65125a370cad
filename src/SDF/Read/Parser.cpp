/*
 * Turns bytes into PDF objects by recursive descent. GetObj() chooses a reader by the first byte,
 * and each reader pushes its result onto m_operand_stack. Arrays and dictionaries call GetObj()
 * again through LexElements(), then replace their part of the stack with one object. Numbers and
 * names are first tried directly in the reader's window, and go through m_token when that fails.
 * Strings, names and keywords share m_token, so a token must be used before the next read. PDF/A
 * errors are reported on the way when the document has a level.
 */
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
#include "SDF/Read/ParsedReal.h"
#include "SDF/Read/Slips.h"
#include "SDF/Read/Syntax.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace PDFA = PDF::PDFA;

namespace {

// The check increments first, so 999 containers may be open within each other and the next one
// throws. This bounds the recursion through GetObj().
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

std::string_view ToText(const std::uint8_t* begin, const std::uint8_t* end) {
  return {reinterpret_cast<const char*>(begin), static_cast<std::size_t>(end - begin)};
}

}  // namespace

// Opens an array or dictionary.
class Parser::ContainerScope {
public:
  // Takes the stack size as the start of the new container's objects, and the container open so
  // far as the outer one, before mp_container is redirected. The parser then points into this
  // scope, which must therefore stay where it is.
  ContainerScope(Parser& parser, bool is_array)
      : m_parser(parser), m_container{is_array, parser.m_operand_stack.size(), parser.mp_container} {
    parser.mp_container = &m_container;
  }
  // Also runs when an exception passes. It takes back the increment of m_max_nesting that
  // LexDict() and LexArray() make right after opening the scope, so whoever opens one must
  // increment exactly once.
  ~ContainerScope() {
    m_parser.mp_container = m_container.outer;
    --m_parser.m_max_nesting;
  }
  ContainerScope(const ContainerScope&) = delete;
  ContainerScope& operator=(const ContainerScope&) = delete;

private:
  Parser& m_parser;
  const Container m_container;
};

Parser::Parser(DocImpl* doc) : mp_doc(doc) {
  // Holds the longest token of NextToken() with its NUL, 1001 bytes, without growing.
  m_token.reserve(1024);
  m_operand_stack.reserve(256);
}

Parser::Parser(DocImpl* doc, Filters::Filter& input) : Parser(doc) { m_stream = WindowReader(input); }

Parser::~Parser() = default;

// Without an override, any keyword ends the container it stands in.
bool Parser::ContainerOperator(std::string_view) { return false; }
void Parser::ProcessString(std::vector<std::uint8_t>&) {}
bool Parser::ContinueString(char, char) { return false; }

void Parser::SkipStrayParentheses() {
  m_stream.Get();
  FLX_CHECK(false, "')' is not matched");
}

void Parser::PushWrongNumber(double) {
  if (GetPDFALevel() != 0) ReportPDFA(PDFA::e_integer_out_of_range);
  PushNumber(0);
}

unsigned Parser::GetPDFALevel() const { return mp_doc ? mp_doc->GetPDFALevel() : 0; }
// Uses mp_doc without a test. Callers first check that GetPDFALevel() isn't 0, which it is without
// a document.
void Parser::ReportPDFA(PDFA::ErrorCode error) const { mp_doc->GetPDFAErrors().AddError(error); }

template <class Kind, class... Args>
void Parser::Push(Args&&... args) {
  OwnedValue& obj = m_operand_stack.emplace_back(new Kind(std::forward<Args>(args)...));
  obj->SetOwner(mp_owner);
}

// Unlike Push(), this leaves the object's owner as it is.
void Parser::PushStack(OwnedValue obj) { m_operand_stack.push_back(std::move(obj)); }

void Parser::PushNumber(double value) {
  // Plain numbers are smaller, and write these without loss.
  constexpr double exact_limit = 1e15;
  // The limit is tested first because the cast is undefined for values that don't fit. So 12.0
  // becomes a Number, while 12.5 and 1e15 become a ParsedReal.
  const bool is_integer = std::fabs(value) < exact_limit && value == static_cast<std::int64_t>(value);
  if (is_integer) return Push<Number>(value);
  Push<ParsedReal>(value);
}

// The stack must not be empty here, whereas PopStack() accepts that.
OwnedValue Parser::TakeStack() {
  OwnedValue top = std::move(m_operand_stack.back());
  m_operand_stack.pop_back();
  return top;
}

void Parser::PopStack() {
  if (!m_operand_stack.empty()) m_operand_stack.pop_back();
}

void Parser::ReserveStack(std::size_t size) { m_operand_stack.reserve(size); }

// The owner and the remaining room stay as they were.
void Parser::Reset() {
  m_token.clear();
  ClearStack();
  m_stream.Flush();
}

void Parser::SkipSpaceAndComments() { Syntax::SkipSpaceAndComments(m_stream); }

// CR LF counts as one line end, but LF CR as two: there the CR is returned.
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
  // A zero byte and the end of the data stop this too, and then no line end is skipped.
  while (next > 0 && next != '\r' && next != '\n') {
    m_stream.Get();
    next = m_stream.Peek();
  }
  SkipEOLPeek();
}

void Parser::NextToken() {
  m_token.clear();
  SkipSpaceAndComments();
  // A delimiter is a token of its own, so ">>" takes two reads. LexPairs() relies on that.
  if (Is(m_stream.Peek(), e_delimiter)) {
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
  } else {
    const auto ends_token = [](std::uint8_t byte) { return Is(byte, e_token_end); };
    // A token may go on in the next window, so each round peeks again before it looks at the
    // window. Bytes beyond the longest token are passed over but not kept.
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

// Leaves the token as NextToken() does, with a NUL that GetToken() cuts off. The text must not be
// a view of the current token, since assign() can't read from the vector it overwrites.
void Parser::SetToken(std::string_view text) {
  m_token.assign(text.begin(), text.end());
  m_token.push_back(0);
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
      // Reached only when an override skipped the parentheses instead of throwing.
      return GetObj();
    case '[':
      m_stream.Get();
      // When a keyword ended the array, the array is on the stack but the result is false, and the
      // keyword is still the token. An outer LexElements() then judges the same keyword.
      return LexArray();
    case '<':
      m_stream.Get();
      if (m_stream.Peek() != '<') return LexHexString();
      m_stream.Get();
      // The result is dropped: a dictionary that a keyword cut short still counts as an object.
      LexDict();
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

// Calls GetObj() until it fails, then judges the token that stopped it. That is the terminator, a
// keyword that ContainerOperator() may handle, or something that ends the container early, such as
// the empty token at the end of the data. Each object read here takes one from m_room.
bool Parser::LexElements(char terminator) {
  for (;;) {
    while (GetObj()) FLX_CHECK(m_room-- != 0, "Exceeds maximum nesting level");
    const std::string_view token = GetToken();
    if (token.size() == 1 && token[0] == terminator) return true;
    if (ContainerOperator(token)) continue;
    if (GetPDFALevel() != 0) ReportPDFA(PDFA::e_corrupt_document);
    return false;
  }
}

bool Parser::LexDict() {
  const ContainerScope scope(*this, false);
  FLX_CHECK(++m_max_nesting < gl_max_levels, "Exceeds maximum nesting level");
  const bool is_complete = LexPairs();
  // Built while its objects still lie on the stack. Only then are their places dropped, and the
  // dictionary is pushed last, or the resize would remove it as well.
  OwnedValue dict(new Dict(GetContainerObjs(), mp_owner));
  if (GetPDFALevel() != 0 && dict->Size() > 4095) ReportPDFA(PDFA::e_dict_too_long);
  m_operand_stack.resize(mp_container->first);
  PushStack(std::move(dict));
  return is_complete;
}

bool Parser::LexPairs() {
  const bool is_complete = LexElements('>');
  // LexElements() took the first ">" as a token. The second must follow at once, so "> >" fails.
  if (is_complete) FLX_CHECK(m_stream.Get() == '>', "'<<' is not matched");
  const auto base = static_cast<std::ptrdiff_t>(mp_container->first);
  // Signed, so that a stack that shrank below the container's start shows as a negative count.
  const std::ptrdiff_t num_elements = static_cast<std::ptrdiff_t>(m_operand_stack.size()) - base;
  FLX_CHECK(num_elements>=0 && (num_elements % 2 == 0), "the number of key-value elements should be even");
  // Goes over the values from the last one down and checks the key before each. With four
  // elements, i is base + 3 and base + 1, and the keys are at base + 2 and base.
  for (std::ptrdiff_t i = base + num_elements - 1; i > base; i -= 2)
    FLX_CHECK(!m_operand_stack[i-1]->IsIndirect() && m_operand_stack[i-1]->IsName(), "Bad key");
  return is_complete;
}

bool Parser::LexArray() {
  const ContainerScope scope(*this, true);
  FLX_CHECK(++m_max_nesting < gl_max_levels, "Exceeds maximum nesting level");
  const bool is_complete = LexElements(']');
  FLX_CHECK(m_operand_stack.size() >= mp_container->first, "the number of elements should be positive");
  OwnedValue array(new Array(GetContainerObjs(), mp_owner));
  if (GetPDFALevel() != 0 && array->Size() > 8191) ReportPDFA(PDFA::e_array_too_long);
  m_operand_stack.resize(mp_container->first);
  PushStack(std::move(array));
  return is_complete;
}

// Nearly all numbers are a few digits that lie in the window, with their end.
bool Parser::LexPlainNumber() {
  const std::uint8_t* next = m_stream.WindowBegin();
  double value;
  // Moves only the local pointer. On failure the reader hasn't moved, so LexNumber() starts at the
  // same byte.
  if (!Syntax::ScanPlainNumber(next, m_stream.WindowEnd(), value)) return false;
  // Left to LexNumber(), which does the exact range check and reports.
  if (GetPDFALevel() != 0 && std::fabs(value) > 2147483647.0) return false;
  m_stream.MoveTo(next);
  PushNumber(value);
  return true;
}

void Parser::LexNumber() {
  NextToken();
  double value;
  // Only a pointer is passed, so the NUL behind the token is what ends the text.
  if (!Filters::TextToNumber(GetToken().data(), value)) return PushWrongNumber(value);
  // Numbers with a fraction pass at any size. -2147483648 passes and 2147483648 is reported, but
  // both are pushed.
  const bool is_in_range = value != std::floor(value) || (value <= 2147483647.0 && value >= -2147483648.0);
  if (GetPDFALevel() != 0 && !is_in_range) ReportPDFA(PDFA::e_integer_out_of_range);
  PushNumber(value);
}

// Nearly all names lie in the window and have no escapes.
bool Parser::LexPlainName() {
  // LexName() makes the PDF/A checks.
  if (GetPDFALevel() != 0) return false;
  const std::uint8_t* const begin = m_stream.WindowBegin();
  const std::uint8_t* const end = m_stream.WindowEnd();
  const std::uint8_t* next = begin;
  while (next != end && !Is(*next, e_token_end) && *next != '#') ++next;
  // At the window's end the name might go on, so nothing is consumed and LexName() reads it from
  // its start.
  if (next == end || *next == '#') return false;
  m_stream.MoveTo(next);
  Push<Name>(ToText(begin, next));
  return true;
}

void Parser::LexName() {
  m_token.clear();
  for (int next = m_stream.Peek(); next != -1 && !Is(next, e_token_end); next = m_stream.Peek()) {
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
    // A "#" without two hexadecimal digits behind it stays in the name, as does a single digit
    // after it.
    if (next != '#') continue;
    const int first = m_stream.Peek();
    if (HexDigit(first) < 0) continue;
    m_token.push_back(static_cast<std::uint8_t>(m_stream.Get()));
    const int second = m_stream.Peek();
    if (HexDigit(second) < 0) continue;
    m_stream.Get();
    // For "#41" the token ends with "#4" here. The "4" is dropped and the "#" becomes 4 * 16 + 1 =
    // 65, an "A".
    m_token.pop_back();
    m_token.back() = static_cast<std::uint8_t>(HexDigit(first) * 16 + HexDigit(second));
  }
  const std::string_view text = ToText(m_token.data(), m_token.data() + m_token.size());
  if (GetPDFALevel() != 0 && text.size() > 127) ReportPDFA(PDFA::e_name_too_long);
  if (GetPDFALevel() >= 3) {
    try {
      // Built only to see whether it throws.
      const UString check(text.data(), static_cast<int>(text.size()), UString::e_utf8);
    } catch (const Common::Exception&) {
      ReportPDFA(PDFA::e_bad_utf8);
    }
  }
  TakeRoomForText();
  Push<Name>(text);
}

// Reads the digits of a hexadecimal string, each as a byte of the token.
void Parser::LexHexDigits() {
  m_token.clear();
  bool has_wrong_digit = false;
  for (;;) {
    SkipSpaceAndComments();
    const int byte = m_stream.Get();
    // Must come before the test for delimiters, which would take the closing sign for an error.
    if (byte == '>') break;
    if (byte == -1 && ContinueString('<', '>')) continue;
    // These show that the string isn't closed.
    if (byte == -1 || Is(byte, e_delimiter)) FLX_CHECK(false, "Bad String");
    const int digit = HexDigit(byte);
    // A wrong digit keeps its place, so that MendHexDigits() sees the whole string before it is
    // given up.
    m_token.push_back(digit < 0 ? s_wrong_digit : static_cast<std::uint8_t>(digit));
    has_wrong_digit |= digit < 0;
  }
  if (GetPDFALevel() != 0 && (has_wrong_digit || m_token.size() % 2 != 0)) ReportPDFA(PDFA::e_bad_hex_string);
  if (has_wrong_digit && !MendHexDigits(m_token)) FLX_CHECK(false, "Bad String");
}

// For the bytes of the token.
void Parser::TakeRoomForText() {
  // Checked before subtracting, as m_room is unsigned and would wrap around.
  FLX_CHECK(m_token.size() <= m_room, "The text is too long");
  m_room -= m_token.size();
}

bool Parser::LexHexString() {
  LexHexDigits();
  // A missing last digit counts as 0: "<415>" gives the bytes 0x41 and 0x50.
  if (m_token.size() % 2 != 0) m_token.push_back(0);
  // Packs the digits in place. Writing at i / 2 never overtakes the reading at i.
  for (std::size_t i = 0; i < m_token.size(); i += 2)
    m_token[i / 2] = static_cast<std::uint8_t>(m_token[i] * 16 + m_token[i + 1]);
  m_token.resize(m_token.size() / 2);
  TakeRoomForText();
  ProcessString(m_token);
  Push<Str>(std::span<const std::uint8_t>(m_token));
  return true;
}

// Appends what a backslash stands for together with what follows it.
static void LexEscape(Filters::FilterReader& stream, std::vector<std::uint8_t>& bytes) {
  int next = stream.Get();
  switch (next) {
    case -1:
      // Adds nothing. The caller's next read meets the end of the data again and deals with it.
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
      // A backslash before a line end joins the lines, so neither leaves a byte.
      return;
    case '\r':
      if (stream.Peek() == '\n') stream.Get();
      return;
    default:
      // Any other character stands for itself, so an escaped parenthesis doesn't change the
      // caller's depth.
      if (next < '0' || next > '7') break;
      next -= '0';
      // Up to three octal digits: "\101" gives 65. "\777" gives 511, of which the cast below keeps
      // the low eight bits, 255.
      for (int i = 0; i < 2 && stream.Peek() >= '0' && stream.Peek() <= '7'; ++i)
        next = next * 8 + stream.Get() - '0';
      break;
  }
  bytes.push_back(static_cast<std::uint8_t>(next));
}

void Parser::LexLiteralString() {
  m_token.clear();
  // The opening parenthesis has been read already. Inner pairs belong to the text, so the string
  // ends where the depth reaches 0.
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
        // CR and CR LF in a string both become a single LF.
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
  // The closing parenthesis was appended like the inner ones. The loop ends only after one, so the
  // token isn't empty.
  m_token.pop_back();
  TakeRoomForText();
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
  // The increment comes last and gives a nonzero value, so a match yields true.
  const auto skip_char = [&](std::uint8_t c) { return next < bytes.size() && bytes[next] == c && ++next; };

  while (next < bytes.size()) {
    const std::size_t start = next;
    if (!skip_char('%') || !is_next(e_letter)) {
      ++next;
    } else if (skip_all(e_letter) && skip_char('-') && skip_all(e_digit) && skip_char('.') &&
               skip_all(e_digit)) {
      // Digits that reach the end of the bytes may be cut off, so they don't count as a whole
      // version.
      if (next == bytes.size() || next - start > max_length) return std::nullopt;
      // For "xx%PDF-1.7" and a line end this is (2, 10): the percent sign is included, the line
      // end isn't.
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
  // The offset counts from the start of the window but is used from the start of the data, so the
  // reader must stand at the beginning when this is called.
  m_stream.Seek(static_cast<std::int64_t>(end), Filters::Filter::e_begin);
}

}  // namespace flx::SDF
