#include <algorithm>
#include <cstring>
#include <vector>

#include "Common/UString.h"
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

const char* Name::MakeText(std::string_view text) {
  if (const std::optional<StdName> name = StdNameTable::Find(text)) return StdNameTable::GetText(*name);
  char* const copy = static_cast<char*>(operator new(text.size() + 1));
  text.copy(copy, text.size());
  copy[text.size()] = '\0';
  return copy;
}

void Name::DeleteText() {
  if (!StdNameTable::Holds(mp_text)) operator delete(const_cast<char*>(mp_text), std::strlen(mp_text) + 1);
}

Name::Name(const char* text) : mp_text(MakeText(text)) {}
Name::Name(const std::string& text) : Name(std::string_view(text)) {}
Name::Name(std::string_view text) : mp_text(MakeText(text.substr(0, text.find('\0')))) {}
Name::Name(const Name& other)
    : Obj(), mp_text(StdNameTable::Holds(other.mp_text) ? other.mp_text : MakeText(other.mp_text)) {}
Name::~Name() { DeleteText(); }

void Name::Accept(ObjVisitor& visitor) { visitor.VisitName(this); }
Obj* Name::Clone() const { return new Name(*this); }

namespace {

bool IsRegular(char c) { return c > ' ' && c < 0x7F && !std::strchr("#%()/<>[]{}", c); }

}  // namespace

void Name::Write(Filters::FilterWriter& writer) const {
  writer.WriteUChar('/');
  const std::string_view text = mp_text;
  for (std::size_t start = 0; start < text.size();) {
    const auto run_end = std::find_if_not(text.begin() + start, text.end(), IsRegular);
    const std::size_t end = static_cast<std::size_t>(run_end - text.begin());
    writer.WriteString(text.substr(start, end - start));
    if (end < text.size()) {
      writer.WriteUChar('#');
      const std::uint8_t byte = static_cast<std::uint8_t>(text[end]);
      writer.WriteHex({&byte, 1});
    }
    start = end + 1;
  }
}

void Name::SetName(const char* text) {
  const char* const new_text = MakeText(text);
  DeleteText();
  mp_text = new_text;
  SetModified(true);
}

namespace {

std::vector<std::uint8_t> EncodeText(const UString& text) {
  std::vector<std::uint8_t> bytes(text.ConvertToPDFText(nullptr, 0));
  text.ConvertToPDFText(bytes.data(), bytes.size());
  return bytes;
}

}  // namespace

Str::Str(std::span<const std::uint8_t> bytes) { Assign(bytes); }
Str::Str(const char* text) { Assign({reinterpret_cast<const std::uint8_t*>(text), std::strlen(text)}); }
Str::Str(const UString& text) { Assign(EncodeText(text)); }

void Str::Assign(std::span<const std::uint8_t> bytes) {
  std::unique_ptr<std::uint8_t[]> copy;
  if (!bytes.empty()) {
    copy.reset(new std::uint8_t[bytes.size()]);
    std::copy(bytes.begin(), bytes.end(), copy.get());
  }
  mp_bytes = std::move(copy);
  m_size = bytes.size();
}

void Str::Accept(ObjVisitor& visitor) { visitor.VisitStr(this); }
Obj* Str::Clone() const { return new Str(std::span<const std::uint8_t>(mp_bytes.get(), m_size)); }

void Str::GetAsPDFText(UString& text) const {
  if (m_size == 0)
    text = UString();
  else
    text = UString(mp_bytes.get(), static_cast<std::ptrdiff_t>(m_size), UString::e_pdftext);
}

namespace {

void WriteHexString(Filters::FilterWriter& writer, std::span<const std::uint8_t> bytes) {
  writer.WriteUChar('<');
  writer.WriteHex(bytes);
  writer.WriteUChar('>');
}

void WriteLiteralByte(Filters::FilterWriter& writer, std::uint8_t byte) {
  constexpr std::string_view escaped = "\b\t\n\f\r()\\";
  constexpr std::string_view letters = "btnfr()\\";
  const std::size_t index = escaped.find(static_cast<char>(byte));
  if (index == std::string_view::npos && byte >= 0x20 && byte <= 0x7E) return writer.WriteUChar(byte);
  writer.WriteUChar('\\');
  if (index != std::string_view::npos) return writer.WriteUChar(static_cast<std::uint8_t>(letters[index]));
  for (const int shift : {6, 3, 0}) writer.WriteUChar(static_cast<std::uint8_t>('0' + (byte >> shift & 7)));
}

}  // namespace

void Str::Write(Filters::FilterWriter& writer) const {
  const std::span<const std::uint8_t> bytes(mp_bytes.get(), m_size);
  const SDFDoc* const doc = GetDoc();
  const DocImpl* const impl = doc ? &doc->GetImpl() : nullptr;
  if (impl && impl->EncryptsStrings() && impl->GetSecurityHandler()) {
    std::vector<std::uint8_t> copy(bytes.begin(), bytes.end());
    impl->GetSecurityHandler()->EncryptString(copy, GetObjNum(), GetGenNum());
    return WriteHexString(writer, copy);
  }
  if (impl && impl->WritesHexStrings()) return WriteHexString(writer, bytes);
  writer.WriteUChar('(');
  for (const std::uint8_t byte : bytes) WriteLiteralByte(writer, byte);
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
