/*
 * Walks the tokens of a decoded stream and hands keywords or top-level names to a callback. Both
 * public functions go through ForEachToken, which repeats VisitNextToken until the data end or
 * failures pile up. The visitor tells a keyword from an operand by the null pointer. A stream that
 * can't be opened gives no tokens.
 */
#include "PDF/Content/Syntax/ContentTokens.h"

#include "Common/Exception.h"
#include "SDF/Read/Parser.h"

namespace flx::PDF {

namespace {

// A decoder may throw for ever.
constexpr int s_max_failures_in_a_row = 1000;

bool IsWhiteSpace(int byte) {
  return byte == ' ' || byte == '\n' || byte == '\r' || byte == '\t' || byte == '\f' || byte == 0;
}

// Stops after white space, EI and white space again, or at the end of the data. The next byte is
// only peeked at, so that in a space, a line feed and EI the line feed still counts as the white
// space before E.
void SkipInlineSamples(Filters::FilterReader& reader) {
  for (int byte = reader.Get(); byte != -1; byte = reader.Get()) {
    if (!IsWhiteSpace(byte) || reader.Peek() != 'E') continue;
    reader.Get();
    if (reader.Peek() != 'I') continue;
    reader.Get();
    if (IsWhiteSpace(reader.Peek())) return;
  }
}

class TokenParser final : public SDF::Parser {
public:
  explicit TokenParser(Filters::Filter& content) : Parser(nullptr, content) {}
  bool GetOperand() {
    ClearStack();
    SetRoom(1 << 20);
    return GetObj();
  }
};

// Calls visit(operand, {}) or visit(nullptr, keyword). False at the end.
template <class Visitor>
bool VisitNextToken(TokenParser& parser, const Visitor& visit) {
  if (parser.GetOperand()) {
    visit(parser.GetStackAt(0), {});
    return true;
  }
  const std::string_view keyword = parser.GetToken();
  if (keyword.empty()) return false;
  visit(nullptr, keyword);
  if (keyword == "ID") SkipInlineSamples(parser.GetReader());
  return true;
}

std::unique_ptr<Filters::Filter> TryDecode(const SDF::Obj& stream) {
  try {
    return stream.GetDecodedStream();
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

template <class Visitor>
void ForEachToken(const SDF::Obj& stream, const Visitor& visit) {
  const std::unique_ptr<Filters::Filter> content = TryDecode(stream);
  if (!content) return;
  TokenParser parser(*content);
  for (int failures = 0; failures < s_max_failures_in_a_row;) {
    try {
      if (!VisitNextToken(parser, visit)) return;
      // Only failures in a row count, so one good token allows a full run of them again.
      failures = 0;
    } catch (const Common::Exception&) {
      // Exceptions of this type from the visitor land here too, and one alone doesn't end the
      // walk.
      ++failures;
    }
  }
}

}  // namespace

void ForEachKeyword(const SDF::Obj& stream, const std::function<void(std::string_view)>& visit) {
  ForEachToken(stream, [&](const SDF::Obj* operand, std::string_view keyword) {
    if (!operand) visit(keyword);
  });
}

void ForEachName(const SDF::Obj& stream, const std::function<void(const SDF::Name&)>& visit) {
  ForEachToken(stream, [&](const SDF::Obj* operand, std::string_view) {
    if (operand && operand->IsName()) visit(static_cast<const SDF::Name&>(*operand));
  });
}

}  // namespace flx::PDF
