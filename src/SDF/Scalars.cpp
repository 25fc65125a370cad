/*
 * Implements the simple PDF objects: null, booleans, numbers, names and strings. Each hands itself
 * to a visitor, clones itself and writes its PDF syntax to a FilterWriter; the setters replace the
 * value and then mark the object modified. Names borrow standard texts from a table and own copies
 * of others, while strings own their bytes. Names and literal strings share WriteText, which
 * passes plain runs through whole and escapes the bytes between them.
 */
#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "Common/Text/UString.h"
#include "Filters/FilterWriter.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/SecurityHandler.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

void Null::Accept(ObjVisitor& visitor) { visitor.VisitNull(this); }
Obj* Null::Clone() const { return new Null; }
void Null::Write(Filters::FilterWriter& writer) const { writer.WriteString("null"); }

void Bool::Accept(ObjVisitor& visitor) { visitor.VisitBool(this); }
Obj* Bool::Clone() const { return new Bool(m_value); }
void Bool::Write(Filters::FilterWriter& writer) const { writer.WriteString(m_value ? "true" : "false"); }
void Bool::SetBool(bool value) {
  m_value = value;
  SetModified(true);
}

void Number::Accept(ObjVisitor& visitor) { visitor.VisitNumber(this); }
Obj* Number::Clone() const { return new Number(m_value); }
void Number::Write(Filters::FilterWriter& writer) const { writer.WriteDouble(m_value); }
void Number::SetNumber(double value) {
  m_value = value;
  SetModified(true);
}

// The result is either a pointer into the standard table, which must not be freed, or a heap copy
// that the name owns. DeleteText tells them apart by asking the table again.
const char* Name::MakeText(std::string_view text) {
  if (const std::optional<StdName> name = StdNameTable::Find(text)) return StdNameTable::GetText(*name);
  char* const copy = static_cast<char*>(operator new(text.size() + 1));
  text.copy(copy, text.size());
  copy[text.size()] = '\0';
  return copy;
}

void Name::DeleteText() {
  // The size must match the one allocated in MakeText. It does because no stored text contains a
  // null byte.
  if (!StdNameTable::Holds(mp_text)) operator delete(const_cast<char*>(mp_text), std::strlen(mp_text) + 1);
}

Name::Name(const char* text) : mp_text(MakeText(text)) {}
Name::Name(const std::string& text) : Name(std::string_view(text)) {}
// Cuts the text at its first null byte, so that strlen in DeleteText finds the allocated size.
// Without a null byte, find returns npos and the whole text is kept.
Name::Name(std::string_view text) : mp_text(MakeText(text.substr(0, text.find('\0')))) {}
// The base starts afresh instead of being copied, so the clone doesn't take over the base state of
// the other name. A standard text is shared without another lookup.
Name::Name(const Name& other)
    : Obj(), mp_text(StdNameTable::Holds(other.mp_text) ? other.mp_text : MakeText(other.mp_text)) {}
Name::~Name() { DeleteText(); }

void Name::Accept(ObjVisitor& visitor) { visitor.VisitName(this); }
Obj* Name::Clone() const { return new Name(*this); }

namespace {

using ByteSet = std::array<bool, 256>;

// All visible ASCII characters but some.
constexpr ByteSet MakePlainBytes(char first, std::string_view others) {
  ByteSet set{};
  // Bytes that the loop doesn't reach stay false and so get escaped: control characters, 0x7F and
  // everything from 0x80 on.
  for (char c = first; c < 0x7F; ++c)
    set[static_cast<std::uint8_t>(c)] = others.find(c) == std::string_view::npos;
  return set;
}

// Alternates between a run of plain bytes and one special byte, which the callback writes. The
// name "A B" goes out as the run A, the callback for the space, and the run B, which makes /A#20B.
template <class WriteSpecial>
void WriteText(Filters::FilterWriter& writer, std::span<const std::uint8_t> bytes, const ByteSet& plain,
               WriteSpecial write_special) {
  auto next = bytes.begin();
  for (;;) {
    const auto run_end = std::find_if(next, bytes.end(), [&](std::uint8_t byte) { return !plain[byte]; });
    // The run is empty when two special bytes are adjacent or the text ends with one.
    writer.WriteBuffer({next, run_end});
    if (run_end == bytes.end()) return;
    write_special(*run_end);
    next = run_end + 1;
  }
}

}  // namespace

void Name::Write(Filters::FilterWriter& writer) const {
  // Starting at '!' leaves out the space. The '#' has to be escaped since it begins an escape
  // itself, and the others are delimiters that would end the name.
  static constexpr ByteSet regular = MakePlainBytes('!', "#%()/<>[]{}");
  writer.WriteUChar('/');
  const std::string_view text = mp_text;
  WriteText(writer, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, regular,
            [&](std::uint8_t byte) {
              writer.WriteUChar('#');
              writer.WriteHex({&byte, 1});
            });
}

void Name::SetName(const char* text) {
  // Made before the old text is deleted, so the argument may point into this name's own text, and
  // a failed allocation leaves the name unchanged.
  const char* const new_text = MakeText(text);
  DeleteText();
  mp_text = new_text;
  SetModified(true);
}

namespace {

std::vector<std::uint8_t> EncodeText(const UString& text) {
  // The first call, without a buffer, only asks for the size; the second fills the bytes.
  std::vector<std::uint8_t> bytes(text.ConvertToPDFText(nullptr, 0));
  text.ConvertToPDFText(bytes.data(), bytes.size());
  return bytes;
}

}  // namespace

Str::Str(std::span<const std::uint8_t> bytes) { Assign(bytes); }
// Ends at the first null byte. Data that may contain one must come in through the span
// constructor.
Str::Str(const char* text) { Assign({reinterpret_cast<const std::uint8_t*>(text), std::strlen(text)}); }
Str::Str(const UString& text) { Assign(EncodeText(text)); }

// Copies before it deletes, so the bytes may be part of the present string. An empty string has no
// buffer, just a null pointer and size 0.
void Str::Assign(std::span<const std::uint8_t> bytes) {
  std::uint8_t* const copy = bytes.empty() ? nullptr : static_cast<std::uint8_t*>(operator new(bytes.size()));
  std::copy(bytes.begin(), bytes.end(), copy);
  operator delete(mp_bytes, m_size);
  mp_bytes = copy;
  m_size = bytes.size();
}

void Str::Accept(ObjVisitor& visitor) { visitor.VisitStr(this); }
Obj* Str::Clone() const { return new Str(std::span<const std::uint8_t>(mp_bytes, m_size)); }

void Str::GetAsPDFText(UString& text) const {
  if (m_size == 0)
    text = UString();
  else
    text = UString(mp_bytes, static_cast<std::ptrdiff_t>(m_size), UString::e_pdftext);
}

namespace {

void WriteHexString(Filters::FilterWriter& writer, std::span<const std::uint8_t> bytes) {
  writer.WriteUChar('<');
  writer.WriteHex(bytes);
  writer.WriteUChar('>');
}

void WriteEscaped(Filters::FilterWriter& writer, std::uint8_t byte) {
  // Both lists must keep the same order, since the index found in the first picks the letter in
  // the second: a line feed is at index 2 and becomes \n.
  constexpr std::string_view escaped = "\b\t\n\f\r()\\";
  constexpr std::string_view letters = "btnfr()\\";
  const std::size_t index = escaped.find(static_cast<char>(byte));
  writer.WriteUChar('\\');
  if (index != std::string_view::npos) return writer.WriteUChar(static_cast<std::uint8_t>(letters[index]));
  // Writes three octal digits even for small values, so that a digit that follows in the text
  // can't be read as part of the escape. 0xE9 becomes \351 and 5 becomes \005.
  for (const int shift : {6, 3, 0}) writer.WriteUChar(static_cast<std::uint8_t>('0' + (byte >> shift & 7)));
}

}  // namespace

void Str::Write(Filters::FilterWriter& writer) const {
  const std::span<const std::uint8_t> bytes(mp_bytes, m_size);
  const SDFDoc* const doc = GetDoc();
  const DocImpl* const impl = doc ? &doc->GetImpl() : nullptr;
  // Encryption is checked first: its output is written in hex whatever WritesHexStrings says. A
  // string without a document is written as a plain literal.
  if (impl && impl->EncryptsStrings() && impl->GetSecurityHandler()) {
    // Enciphers a copy, because the object in memory has to keep its plain bytes.
    std::vector<std::uint8_t> copy(bytes.begin(), bytes.end());
    impl->GetSecurityHandler()->EncryptString(copy, GetObjNum(), GetGenNum());
    return WriteHexString(writer, copy);
  }
  if (impl && impl->WritesHexStrings()) return WriteHexString(writer, bytes);
  WriteLiteral(writer, bytes);
}

void Str::WriteLiteral(Filters::FilterWriter& writer, std::span<const std::uint8_t> bytes) {
  // Parentheses are escaped even where they are balanced, so a(b) is written as (a\(b\)).
  static constexpr ByteSet unescaped = MakePlainBytes(' ', "()\\");
  writer.WriteUChar('(');
  WriteText(writer, bytes, unescaped, [&](std::uint8_t byte) { WriteEscaped(writer, byte); });
  writer.WriteUChar(')');
}

void Str::SetString(const UString& text) {
  Assign(EncodeText(text));
  SetModified(true);
}

void Str::SetString(std::span<const std::uint8_t> bytes) {
  Assign(bytes);
  SetModified(true);
}

}  // namespace flx::SDF
