#include "PDF/Font/Encoding/CMap.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "Common/Numbers.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Font/Encoding/CodeTable.h"
#include "SDF/Read/Parser.h"
#include "SDF/SDFDoc.h"
#include "SDF/SharedResource.h"

namespace flx::PDF::Fnt {

using SDF::Obj;

namespace {

constexpr int s_max_code_length = 4;
// Limits for hostile files.
constexpr std::size_t s_max_program_size = 64 << 20;
constexpr std::size_t s_max_codespace_ranges = 100;
constexpr int s_max_syntax_errors = 100;
constexpr int s_max_parents = 8;

// Big-endian. Bytes beyond `size` count as zeros.
std::uint32_t ReadCode(const std::uint8_t* data, int size, int length) {
  std::uint32_t code = 0;
  for (int i = 0; i < length; ++i) code = code << 8 | (i < size ? data[i] : 0);
  return code;
}

struct CodespaceRange {
  int length;
  std::uint32_t low, high;

  // Each byte has its own limits.
  int CountMatchingBytes(const std::uint8_t* data, int size) const {
    int count = 0;
    for (; count < std::min(size, length); ++count) {
      const int shift = 8 * (length - 1 - count);
      if (data[count] < (low >> shift & 0xFF) || data[count] > (high >> shift & 0xFF)) break;
    }
    return count;
  }
};

// As much as can be decoded.
std::vector<std::uint8_t> ReadProgram(const Obj& stream) {
  std::vector<std::uint8_t> program;
  try {
    const std::unique_ptr<Filters::Filter> input = stream.GetDecodedStream();
    while (const std::size_t size = std::min(input->Size(), s_max_program_size - program.size())) {
      program.insert(program.end(), input->Begin(), input->Begin() + size);
      input->Consume(size);
    }
  } catch (const Common::Exception&) {
    // The entries before the damage still serve.
  }
  return program;
}

std::shared_ptr<const CMap> CreateCMap(Obj* obj, int depth);

}  // namespace

class CMapIdentity final : public CMap {
public:
  explicit CMapIdentity(bool horizontal) : CMap(horizontal) {}

  std::uint32_t Lookup(std::uint32_t code) const override { return code; }
  bool GetUnicode(std::uint32_t code, char16_t* text, int capacity, int& count) const override {
    if (capacity >= 1) {
      text[0] = static_cast<char16_t>(code);
      count = 1;
    }
    return true;
  }
  Obj* GetSDFObj() const override { return nullptr; }
  std::string GetName() const override { return IsHorizontal() ? "Identity-H" : "Identity-V"; }
  std::size_t GetByteSize() const override { return sizeof(*this); }

private:
  int DecodeMapped(const std::uint8_t* data, int size, std::uint32_t& code,
                   std::uint32_t& value) const override {
    const int length = GetCodeLength(data, size);
    code = value = ReadCode(data, size, length);
    return length;
  }
  int GetCodeLength(const std::uint8_t*, int size) const override { return std::clamp(size, 0, 2); }
};

// A CMap that a program describes.
class CMapStm final : public CMap {
public:
  // `depth` counts the CMaps that this one is read for, as their parent or a further ancestor.
  CMapStm(Obj& stream, int depth);
  CMapStm(std::string name, const Obj& resource) : m_name(std::move(name)) { Parse(resource); }
  bool MapsNothing() const;

  std::uint32_t Lookup(std::uint32_t code) const override;
  bool GetUnicode(std::uint32_t code, char16_t* text, int capacity, int& count) const override;
  Obj* GetSDFObj() const override { return mp_stream; }
  std::string GetName() const override { return m_name; }
  std::size_t GetByteSize() const override;

private:
  friend class CMapStmParser;
  void Parse(const Obj& stream);
  void SetVertical() { m_horizontal = m_program_horizontal = false; }
  std::optional<CodeTable::Target> Find(std::uint32_t code) const;
  int DecodeMapped(const std::uint8_t* data, int size, std::uint32_t& code,
                   std::uint32_t& value) const override;
  int GetCodeLength(const std::uint8_t* data, int size) const override;

  // One for each length of codes.
  std::array<CodeTable, s_max_code_length> m_tables;
  std::vector<CodespaceRange> m_codespace;
  Obj* mp_stream = nullptr;
  std::string m_name;
  std::shared_ptr<const CMap> mp_parent;
};

class CMapStmParser final : SDF::Parser {
public:
  CMapStmParser(Filters::Filter& program, CMapStm& cmap) : Parser(nullptr, program), m_cmap(cmap) {}
  // Passes over entries that make no sense. After it has thrown, another call goes on behind the flaw.
  void ParseCMap();

private:
  enum Block { e_codespace, e_cid_chars, e_cid_ranges, e_text_chars, e_text_ranges };
  // Both return the keyword that ends the operands.
  const char* ReadOperands();
  const char* ReadEntries(Block block);
  void AddEntry(Block block);
  void AddText(CodeTable& table, std::uint32_t low, std::uint32_t high, const Obj& text);
  void Define();

  CMapStm& m_cmap;
  std::u16string m_units;
};

// --- Parsing

void CMapStmParser::ParseCMap() {
  for (;;) {
    const char* str = ReadOperands();
    const std::string_view keyword = str;
    if (keyword.empty() || keyword == "endcmap") return;
    if (keyword == "beginbfrange") {
      FLX_CHECK(m_operand_stack.size() >= 1, "Invalid CMap: beginbfrange operand");
      str = ReadEntries(e_text_ranges);
      FLX_CHECK(strcmp(str, "endbfrange") == 0, "Invalid CMap");
    } else if (keyword == "beginbfchar") {
      FLX_CHECK(m_operand_stack.size() >= 1, "Invalid CMap: beginbfchar operand");
      str = ReadEntries(e_text_chars);
      FLX_CHECK(strcmp(str, "endbfchar") == 0, "Invalid CMap: endbfchar expected");
    } else if (keyword == "begincidchar") {
      FLX_CHECK(m_operand_stack.size() >= 1, "Invalid CMap: begincidchar operand");
      str = ReadEntries(e_cid_chars);
      FLX_CHECK(strcmp(str, "endcidchar") == 0, "Invalid CMap: endcidchar expected");
    } else if (keyword == "begincidrange") {
      FLX_CHECK(m_operand_stack.size() >= 1, "Invalid CMap: begincidrange operand");
      str = ReadEntries(e_cid_ranges);
      FLX_CHECK(strcmp(str, "endcidrange") == 0, "Invalid CMap: endcidrange expected");
    } else if (keyword == "begincodespacerange") {
      ReadEntries(e_codespace);
    } else if (keyword == "usecmap") {
      FLX_CHECK(m_operand_stack.size() == 1, "Invalid CMap: usecmap operand");
      m_cmap.mp_parent = CMap::CreateFromName(m_operand_stack[0]->GetName());
    } else if (keyword == "def") {
      Define();
    }
  }
}

const char* CMapStmParser::ReadOperands() {
  ClearStack();
  // No keyword takes more than two, so a third only has to show that there are too many.
  while (GetObj())
    if (m_operand_stack.size() > 3) PopStack();
  return GetToken().data();
}

const char* CMapStmParser::ReadEntries(Block block) {
  const std::size_t entry_size = block == e_cid_ranges || block == e_text_ranges ? 3 : 2;
  ClearStack();
  while (GetObj()) {
    if (m_operand_stack.size() < entry_size) continue;
    AddEntry(block);
    ClearStack();
  }
  return GetToken().data();
}

void CMapStmParser::AddEntry(Block block) {
  const bool is_range = block != e_cid_chars && block != e_text_chars;
  const Obj& first = *m_operand_stack[0];
  const Obj& last = *m_operand_stack[is_range ? 1 : 0];
  const Obj& target = *m_operand_stack.back();
  if (!first.IsString() || !last.IsString() || first.Size() < 1 || first.Size() > s_max_code_length) return;
  const auto to_code = [](const Obj& string) {
    const int size = static_cast<int>(std::min<std::size_t>(string.Size(), s_max_code_length));
    return ReadCode(string.GetBuffer(), size, size);
  };
  const std::uint32_t low = to_code(first), high = to_code(last);
  CodeTable& table = m_cmap.m_tables[first.Size() - 1];

  if (block == e_codespace) {
    if (m_cmap.m_codespace.size() < s_max_codespace_ranges)
      m_cmap.m_codespace.push_back({static_cast<int>(first.Size()), low, high});
  } else if (block == e_cid_chars || block == e_cid_ranges) {
    if (target.IsNumber())
      table.Add(low, high, {{}, Common::SaturatedInteger<std::uint32_t>(target.GetNumber())});
  } else if (target.IsArray()) {
    for (std::uint32_t i = 0; i < target.Size() && std::uint64_t{low} + i <= high; ++i)
      AddText(table, low + i, low + i, *target.GetAt(i));
  } else {
    AddText(table, low, high, target);
  }
}

void CMapStmParser::AddText(CodeTable& table, std::uint32_t low, std::uint32_t high, const Obj& text) {
  if (!text.IsString() || text.Size() == 0) return;
  const std::uint8_t* const bytes = text.GetBuffer();
  m_units.clear();
  // An odd last byte is a unit by itself.
  for (std::size_t i = 0; i < text.Size(); i += 2)
    m_units += static_cast<char16_t>(i + 1 < text.Size() ? bytes[i] << 8 | bytes[i + 1] : bytes[i]);
  table.Add(low, high, {{m_units.data(), m_units.size() - 1}, m_units.back()});
}

void CMapStmParser::Define() {
  if (m_operand_stack.size() != 2) return;
  const Obj& key = *m_operand_stack[0];
  const Obj& value = *m_operand_stack[1];
  if (key.IsName() && std::strcmp(key.GetName(), "WMode") == 0 && value.IsNumber() && value.GetNumber() == 1)
    m_cmap.SetVertical();
}

CMapStm::CMapStm(Obj& stream, int depth) : mp_stream(&stream) {
  Parse(stream);
  if (Obj* const parent = stream.FindObj("UseCMap"))
    mp_parent = depth < s_max_parents ? CreateCMap(parent, depth + 1) : nullptr;
  if (const Obj* const mode = stream.FindObj("WMode"); mode && mode->IsNumber())
    m_horizontal = Common::SaturatedInteger<int>(mode->GetNumber()) != 1;
}

void CMapStm::Parse(const Obj& stream) {
  const std::vector<std::uint8_t> program = ReadProgram(stream);
  Filters::ExtBufInputFilter input(program);
  CMapStmParser parser(input, *this);
  for (int errors = 0; errors < s_max_syntax_errors; ++errors) {
    try {
      parser.ParseCMap();
      break;
    } catch (const Common::Exception&) {
      // What was read stays, and the blocks behind the flaw may be sound.
    }
  }
  for (CodeTable& table : m_tables) table.Finish();
}

// --- Looking codes up

bool CMapStm::MapsNothing() const {
  return !mp_parent && std::all_of(m_tables.begin(), m_tables.end(), std::mem_fn(&CodeTable::IsEmpty));
}

std::size_t CMapStm::GetByteSize() const {
  // A predefined parent stays anyway.
  std::size_t size = sizeof(*this) + (mp_parent && mp_parent->GetSDFObj() ? mp_parent->GetByteSize() : 0);
  for (const CodeTable& table : m_tables) size += table.GetByteSize();
  return size;
}

std::optional<CodeTable::Target> CMapStm::Find(std::uint32_t code) const {
  for (const CodeTable& table : m_tables)
    if (const auto target = table.Find(code)) return target;
  return std::nullopt;
}

std::uint32_t CMapStm::Lookup(std::uint32_t code) const {
  if (const auto target = Find(code)) return target->GetFirst();
  return mp_parent ? mp_parent->Lookup(code) : 0;
}

bool CMapStm::GetUnicode(std::uint32_t code, char16_t* text, int capacity, int& count) const {
  if (capacity < 1) return false;
  if (const auto target = Find(code)) {
    count = static_cast<int>(target->leading.copy(text, capacity));
    if (count < capacity) text[count++] = static_cast<char16_t>(target->last);
    return true;
  }
  if (mp_parent) return mp_parent->GetUnicode(code, text, capacity, count);
  text[0] = u'\uFFFD';
  count = 1;
  return false;
}

int CMapStm::DecodeMapped(const std::uint8_t* data, int size, std::uint32_t& code,
                          std::uint32_t& value) const {
  for (int length = 1; length <= s_max_code_length; ++length) {
    code = ReadCode(data, size, length);
    if (const auto target = m_tables[length - 1].Find(code)) {
      value = target->GetFirst();
      return length;
    }
  }
  return mp_parent ? mp_parent->DecodeMapped(data, size, code, value) : 0;
}

// ISO 32000-1, 9.7.6.3: a range that holds the code, else the longest partial match; of equals the shortest.
int CMapStm::GetCodeLength(const std::uint8_t* data, int size) const {
  if (m_codespace.empty()) return mp_parent ? mp_parent->GetCodeLength(data, size) : 1;
  const auto rank = [&](const CodespaceRange& range) {
    const int matching = range.CountMatchingBytes(data, size);
    return std::pair(matching == range.length ? s_max_code_length : matching, -range.length);
  };
  return std::max_element(m_codespace.begin(), m_codespace.end(),
                          [&](const auto& a, const auto& b) { return rank(a) < rank(b); })
      ->length;
}

int CMap::Decode(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& value) const {
  if (const int length = DecodeMapped(data, size, code, value)) return length;
  const int length = GetCodeLength(data, size);
  code = ReadCode(data, size, length);
  value = 0;
  return length;
}

// --- Creating

namespace {

std::shared_ptr<const CMap> CreateCMap(Obj* obj, int depth) {
  if (obj && obj->IsName()) return CMap::CreateFromName(obj->GetName());
  if (!obj || !obj->IsStream()) return nullptr;
  auto cmap = std::make_shared<const CMapStm>(*obj, depth);
  return cmap->MapsNothing() ? nullptr : cmap;
}

}  // namespace

std::shared_ptr<const CMap> CMap::Create(Obj* obj) { return CreateCMap(obj, 0); }

std::shared_ptr<const CMap> CMap::CreateFromName(const std::string& name) {
  if (name == "Identity-H" || name == "Identity-V") return std::make_shared<CMapIdentity>(name.back() == 'H');

  const std::lock_guard lock(SDF::GetResourceMutex());
  static auto& loaded = *new std::map<std::string, std::shared_ptr<const CMap>>;
  if (const auto found = loaded.find(name); found != loaded.end()) return found->second;
  SDF::SDFDoc* const doc = SDF::SDFDoc::GetResourceDoc();
  FLX_CHECK_AS(CMapNotFoundExc, doc,
               "Searching for 'lumora.res'. Use Lumora::SetResourcesPath()\nto set the correct resource path.");
  const Obj* const resource = doc->GetTrailer()->Get("C").Value()->FindObj(name);
  if (!resource) return nullptr;
  return loaded[name] = std::make_shared<CMapStm>(name, *resource);
}

}  // namespace flx::PDF::Fnt
