#include "SDF/Read/MendingParser.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/NumberText.h"
#include "SDF/Read/Slips.h"
#include "SDF/Read/Syntax.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

using Syntax::Is;
using enum Syntax::CharClass;

// Of those that may follow an open array or dictionary.
bool EndsObject(std::string_view keyword) {
  for (const char* const end :
       {"", "]", ">", "endobj", "endstream", "obj", "stream", "xref", "trailer", "startxref"})
    if (keyword == end) return true;
  return false;
}

// A reference would read another object, with this parser, to tell its kind.
bool IsKey(const OwnedValue& obj) { return !obj->IsIndirect() && obj->IsName(); }
bool IsDirectNumber(const OwnedValue& obj) { return !obj->IsIndirect() && obj->IsNumber(); }
bool IsDirectNull(const OwnedValue& obj) { return !obj->IsIndirect() && obj->IsNull(); }

// But for blanks, which it passes over.
bool IsAtLineEnd(Filters::FilterReader& reader) {
  while (reader.Peek() == ' ' || reader.Peek() == '\t') reader.Get();
  return reader.Peek() == '\r' || reader.Peek() == '\n';
}

}  // namespace

// --- Header, body and what follows it

bool MendingParser::SkipDamagedHeader(std::uint64_t offset, std::uint32_t obj_num, std::uint16_t gen_num) {
  m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  const auto is_next = [&](std::uint64_t number) {
    NextToken();
    return GetToken() == std::to_string(number);
  };
  const bool has_number = is_next(obj_num);
  // That of another object.
  if (!has_number && GetToken().find_first_not_of("0123456789") == std::string_view::npos) return false;
  const bool has_generation = is_next(gen_num);
  NextToken();
  const bool has_keyword = GetToken() == "obj";
  // A reference begins like a header.
  return has_number + has_generation + has_keyword == 2 && GetToken() != "R";
}

void MendingParser::BeginObj() {
  ClearStack();
  m_has_lost_part = false;
  m_end_of_open_container = std::nullopt;
}

MendingParser::Body MendingParser::ReadBody(Purpose purpose) {
  BeginObj();
  Body body = ReadBodyObjs(purpose);
  if (purpose == Purpose::e_scan) return body;
  // A doubled ">" may have closed the dictionary before its last keys came.
  if (GetStackSize() > 1 && GetStackAt(0)->IsDict() && GetStackAt(1)->IsName()) {
    m_stream.Seek(static_cast<std::int64_t>(body.begin), Filters::Filter::e_begin);
    BeginObj();
    m_skips_single_signs = true;
    const Common::ScopeExit reset([this] { m_skips_single_signs = false; });
    body = ReadBodyObjs(purpose);
  }
  m_has_lost_part |= HasLeftovers();
  return body;
}

MendingParser::Body MendingParser::ReadBodyObjs(Purpose purpose) {
  SkipSpaceAndComments();
  const std::uint64_t begin = m_stream.Tell();
  Body body = {begin, begin, begin, false, false};
  std::uint64_t last = begin;
  while (GetBodyObj()) {
    if (GetPDFALevel() != 0) body.ends_line = IsAtLineEnd(m_stream);
    if (purpose == Purpose::e_load) continue;
    body.last_two = std::exchange(last, body.end);
    SkipSpaceAndComments();
    body.end = m_stream.Tell();
    if (!m_end_of_open_container) continue;
    body.end = *m_end_of_open_container;
    m_stream.Seek(static_cast<std::int64_t>(body.end), Filters::Filter::e_begin);
    NextToken();
    break;
  }
  body.is_open = m_end_of_open_container.has_value();
  return body;
}

bool MendingParser::ReadTrailerDict() {
  BeginObj();
  SkipSpaceAndComments();
  const int first = m_stream.Peek();
  return (first == '<' || first == '/') && GetBodyObj() && GetStackAt(0)->IsDict();
}

bool MendingParser::ReadMember() {
  BeginObj();
  return GetObj();
}

// As GetObj().
bool MendingParser::GetBodyObj() {
  if (GetStackSize() == 0 && GetUnopenedDict()) return true;
  return !SkipDamagedStreamKeyword() && GetObj();
}

// Still at the same place when no such dictionary begins here.
bool MendingParser::GetUnopenedDict() {
  SkipSpaceAndComments();
  const int first = m_stream.Peek();
  const std::uint8_t* const begin = m_stream.WindowBegin();
  if (first != '/' && (first != '<' || (m_stream.WindowEnd() - begin > 1 && begin[1] == '<'))) return false;
  const auto start = static_cast<std::int64_t>(m_stream.Tell());
  if (first == '<') {
    m_stream.Get();
    SkipSpaceAndComments();
  }
  bool is_dict = false;
  if (m_stream.Peek() == '/') {
    const auto first_key = static_cast<std::int64_t>(m_stream.Tell());
    GetObj();
    PopStack();
    SkipSpaceAndComments();
    // Most often the name is all there is.
    if (m_stream.Peek() != 'e') {
      m_stream.Seek(first_key, Filters::Filter::e_begin);
      is_dict = LexDict();
      m_end_of_open_container = std::nullopt;
      if (!is_dict) PopStack();
    }
  }
  if (!is_dict) m_stream.Seek(start, Filters::Filter::e_begin);
  return is_dict;
}

// The token is the right one then.
bool MendingParser::SkipDamagedStreamKeyword() {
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
  if (text != keyword && IsSlipOf(text, keyword)) {
    SetToken(keyword);
    return true;
  }
  m_stream.Seek(start, Filters::Filter::e_begin);
  return false;
}

// Whether something follows the object that should have belonged to it. The header of the next one doesn't.
bool MendingParser::HasLeftovers() const {
  constexpr std::string_view ends[] = {"endobj", "obj", "xref", "trailer", "startxref"};
  if (m_operand_stack.empty()) return false;
  const std::string_view keyword = GetToken();
  const std::size_t own_size = keyword.starts_with("obj") ? 3 : 1;
  if (m_operand_stack.size() > own_size) return true;
  const bool is_at_end = keyword.empty() || std::any_of(std::begin(ends), std::end(ends),
                                                        [&](auto end) { return keyword.starts_with(end); });
  const Obj& obj = *m_operand_stack.front();
  return !is_at_end && keyword != "stream" && obj.IsDict() && FindUnloaded(obj, e_Length);
}

// --- Keywords in arrays and dictionaries

bool MendingParser::ContainerOperator(std::string_view keyword) {
  const auto reference = TakeReference(keyword);
  if (!reference) return SkipWord(keyword);
  const auto obj_num = Common::CheckedInteger<std::uint32_t>(reference->obj_num).value_or(0);
  if (obj_num == 0)
    PushNull();
  else
    PushStack(MakeReference(obj_num, reference->generation));
  return true;
}

bool MendingParser::HasNumbersOfReference() {
  const std::span<OwnedValue> objs = GetContainerObjs();
  return objs.size() >= 2 && IsDirectNumber(objs.back()) && IsDirectNumber(objs[objs.size() - 2]);
}

// Takes the two numbers before "R" off the innermost open container. None for another keyword. A wrong byte
// in any of the three doesn't cost what a dictionary refers to.
std::optional<MendingParser::Reference> MendingParser::TakeReference(std::string_view keyword) {
  const bool is_sound = keyword == "R";
  if (HasNumbersOfReference()) {
    // Two numbers mean nothing else in a dictionary, nor behind a reference.
    const bool is_damaged =
        !is_sound && !EndsObject(keyword) &&
        (!IsInArray() || (GetContainerSize() > 2 && m_operand_stack.end()[-3]->IsIndirect()));
    if (!is_sound && !is_damaged) return std::nullopt;
    // The next key may have lost its slash.
    m_has_lost_part |= keyword.size() > 1;
    const double generation = TakeStack()->GetNumber();
    return Reference{TakeStack()->GetNumber(), generation};
  }
  if (!is_sound || IsInArray()) return std::nullopt;
  // The generation can't be read, or hangs together with the number.
  if (GetContainerSize() > 2 && IsDirectNull(m_operand_stack.back())) PopStack();
  const bool has_number =
      GetContainerSize() % 2 == 0 && GetContainerSize() > 0 && IsDirectNumber(m_operand_stack.back());
  return has_number ? std::optional(Reference{TakeStack()->GetNumber(), 0}) : std::nullopt;
}

// Takes 0 or null for a word that means nothing. False when it ends the object.
bool MendingParser::SkipWord(std::string_view keyword) {
  const Container* array = GetContainer();
  while (array && !array->is_array) array = array->outer;
  // This one has lost its "[".
  if (keyword == "]" && !array) return true;
  if (EndsObject(keyword)) {
    if (!m_end_of_open_container) m_end_of_open_container = m_stream.Tell() - keyword.size();
    return false;
  }
  m_has_lost_part = true;
  // Most arrays hold coordinates.
  if (IsInArray())
    PushNumber(0);
  else
    PushNull();
  return true;
}

void MendingParser::PushNull() {
  OwnedValue null(new Null);
  null->SetOwner(mp_owner);
  PushStack(std::move(null));
}

// --- Numbers, strings and pairs

void MendingParser::PushWrongNumber(double beginning) {
  std::string token(GetToken());
  // A reference such as "5 0R" or "5 0?R".
  if (token.ends_with('R')) {
    token.pop_back();
    if (token.size() > 1 && !Is(static_cast<std::uint8_t>(token.back()), e_digit)) token.pop_back();
    double generation;
    if (Filters::TextToNumber(token.c_str(), generation)) {
      PushNumber(generation);
      ContainerOperator("R");
      return;
    }
  }
  if (GetPDFALevel() != 0) ReportPDFA(PDF::PDFA::e_integer_out_of_range);
  const std::size_t wrong = token.find_first_not_of("+-.0123456789");
  // Programs that write exponents do so for what is next to 0.
  if (wrong == std::string::npos || token.find_first_of("eE") != std::string::npos) return PushNumber(0);
  // Digits behind the wrong byte are lost.
  m_has_lost_part |= wrong + 1 < token.size();
  PushNumber(beginning);
}

bool MendingParser::LexHexString() {
  if (!GetContainer() || !IsBracketStray()) return Parser::LexHexString();
  m_has_lost_part = true;
  return GetObj();
}

// Whether the "<" begins no string: another sign comes before its ">".
bool MendingParser::IsBracketStray() {
  const auto is_delimiter = [](int byte) { return Is(byte, e_delimiter); };
  const std::uint8_t* const found = std::find_if(m_stream.WindowBegin(), m_stream.WindowEnd(), is_delimiter);
  if (found != m_stream.WindowEnd()) return *found != '>';
  // A long one.
  const auto start = static_cast<std::int64_t>(m_stream.Tell());
  int next;
  do next = m_stream.Get();
  while (next != -1 && !is_delimiter(next));
  m_stream.Seek(start, Filters::Filter::e_begin);
  return next != '>';
}

bool MendingParser::LexPairs() {
  bool is_complete = LexElements('>');
  while (is_complete && m_skips_single_signs && m_stream.Peek() != '>') is_complete = LexElements('>');
  if (is_complete && m_stream.Peek() == '>') m_stream.Get();
  MendPairs();
  MendNames(GetContainerObjs(), mp_owner);
  return is_complete;
}

// Makes keys and values of what the innermost container holds.
void MendingParser::MendPairs() {
  const std::size_t size = m_operand_stack.size();
  std::size_t first_wrong = GetContainer()->first;
  while (first_wrong + 1 < size && IsKey(m_operand_stack[first_wrong])) first_wrong += 2;
  if (first_wrong == size) return;

  m_has_lost_part = true;
  std::vector<OwnedValue> rest(std::make_move_iterator(m_operand_stack.begin() + first_wrong),
                               std::make_move_iterator(m_operand_stack.end()));
  m_operand_stack.resize(first_wrong);
  for (auto next = rest.begin(); next != rest.end(); ++next) {
    if (IsKey(*next)) {
      PushStack(std::move(*next));
      if (next + 1 == rest.end())
        PushNull();
      else
        PushStack(std::move(*++next));
    } else if (GetContainerSize() > 0 && IsKey(m_operand_stack.back()) && (*next)->IsIndirect()) {
      // The key before has lost its value, and so took this one's key for it.
      OwnedValue key = TakeStack();
      m_operand_stack.back() = std::move(key);
      PushStack(std::move(*next));
    }
  }
  FLX_CHECK(GetContainerSize() > 0, "Bad key");
}

}  // namespace flx::SDF
