#include "OOXML/Schema/TreeBuilder.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Common/Memory/SlabAllocator.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/NameHash.h"
#include "OOXML/Schema/Names.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"

namespace flx::OOXML {
namespace {

// Those of the schema's description; README.md explains them.
enum class Kind : std::uint8_t {
  e_onoff,
  e_token,
  e_text,
  e_color,
  e_bytes,
  e_hex8,
  e_hex16,
  e_hex32,
  e_int,
  e_byte,
  e_unsigned,
  e_long,
  e_real,
  e_size,
  e_twips,
  e_halfpoints,
  e_width,
  e_percent,
  e_hundredths,
  e_measure,
  e_coord,
  e_adj
};

// Each class has a stretch of the three tables below.
struct ClassInfo {
  std::uint16_t size;
  std::uint16_t first_field, field_count;
  std::uint16_t first_child, child_count;
  std::uint16_t first_token, token_count;
  bool keeps_text;  // In the field that follows those of the attributes.
};

struct FieldInfo {
  std::uint32_t name_hash;  // No two known attributes share one.
  std::uint16_t offset;
  Kind kind;
  std::uint8_t bounds;
};

// In the order of the element ids. A wrapper has no type.
struct ChildInfo {
  ElementId element;
  TypeId type;
};

#include "OOXML/Schema/SchemaTables.inc"

constexpr std::size_t s_deepest_nesting = 256;
constexpr std::size_t s_pointer_size = sizeof(void*);

struct LocalName {
  const char* mp_begin;
  const char* mp_end;
  std::uint32_t hash;
  std::string_view View() const { return {mp_begin, static_cast<std::size_t>(mp_end - mp_begin)}; }
};

LocalName CutPrefix(const char* name) {
  LocalName local{name, name, NameHash::s_start};
  for (; *local.mp_end; local.mp_end++) {
    if (*local.mp_end == ':') {
      local.mp_begin = local.mp_end + 1;
      local.hash = NameHash::s_start;
    } else {
      local.hash = NameHash::Add(local.hash, *local.mp_end);
    }
  }
  return local;
}

const ChildInfo* FindChild(const ClassInfo& info, ElementId element) {
  const ChildInfo* const begin = s_children + info.first_child;
  const ChildInfo* const end = begin + info.child_count;
  const ChildInfo* const found = std::lower_bound(
      begin, end, element, [](const ChildInfo& child, ElementId wanted) { return child.element < wanted; });
  return found != end && found->element == element ? found : nullptr;
}

std::string_view FirstCharacters(std::string_view text, std::size_t count) {
  if (text.size() <= count) return text;
  for (std::size_t i = 0; i < text.size(); i++)
    if ((text[i] & 0xC0) != 0x80 && count-- == 0) return text.substr(0, i);
  return text;
}

bool IsChoiceOfVML(const char* const* attributes) {
  for (; *attributes; attributes += 2)
    if (CutPrefix(attributes[0]).View() == "Requires") return std::string_view(attributes[1]) == "v";
  return false;
}

// Only the lowest bits count in a smaller type.
template <class T, class Source>
Value::Number<T> MakeNumber(std::optional<Source> value) {
  return {value ? static_cast<T>(*value) : T{}, value.has_value()};
}

struct Limits {
  std::int64_t low, high;
};
constexpr Limits s_coordinate_limits = {-27273042329600, 27273042316900};

template <class T, class Source>
Value::Number<T> MakeNumber(std::optional<Source> value, Limits limits) {
  return {static_cast<T>(std::clamp<std::int64_t>(value.value_or(0), limits.low, limits.high)),
          value.has_value()};
}

}  // namespace

struct TreeBuilder::State {
  enum class Role { e_element, e_wrapper, e_alternatives, e_chosen_alternatives, e_lost_choice };
  struct OpenElement {
    Role role;
    // What the contents belong to: the element itself, or the one around a wrapper.
    ParserBranch* mp_branch;
    const ClassInfo* mp_class;
    std::size_t first_child;
    // Of alternatives: whether there was one that can't be read, and the place of its drawing.
    bool has_lost_choice = false;
    const ParserBranch* mp_place = nullptr;
  };

  State(SlabAllocator& storage, MemoryBudget& budget) : m_storage(storage), m_budget(budget) {
    OpenBranch(TypeId::tSchemaRoot, ElementId::e_none);
  }

  OpenElement& Top() { return m_open[m_open_count - 1]; }
  bool KeepsText() { return Top().role == Role::e_element && Top().mp_class->keeps_text; }

  void* Allocate(std::size_t size) {
    m_budget.Charge(size);
    return m_storage.Allocate(size);
  }
  void Open(const OpenElement& element) { m_open[m_open_count++] = element; }
  void OpenWrapper(Role role) { Open({role, Top().mp_branch, Top().mp_class, m_children.size()}); }
  void OpenBranch(TypeId type, ElementId element);
  void CloseBranch();
  void CloseAlternatives(const OpenElement& alternatives);
  void CloseLostChoice(const OpenElement& choice);
  bool IsOfLostChoice(ElementId element) const;
  void AddPlace();
  void FlushText();
  void ReadAttributes(const char* const* attributes);
  void SetField(const FieldInfo& field, std::string_view text);
  Value::Text StoreText(std::string_view text);
  Value::Bytes StoreBytes(std::string_view digits);
  template <class T>
  Value::Measure<T> MakeMeasure(std::string_view text, Limits limits, double units_per_point,
                                double units_per_percent = 0);

  SlabAllocator& m_storage;
  MemoryBudget& m_budget;
  OpenElement m_open[s_deepest_nesting + 1];  // The root stands below the part's own elements.
  std::size_t m_open_count = 0;
  std::size_t m_skipped_count = 0;  // Open elements, the outermost of which the schema doesn't know.
  // Finished elements whose parents are still open, in the order of the file.
  std::vector<const ParserBranch*> m_children;
  std::string m_text;
};

void TreeBuilder::State::OpenBranch(TypeId type, ElementId element) {
  const ClassInfo& info = s_classes[static_cast<std::size_t>(type)];
  m_budget.Charge(s_pointer_size);  // In its parent's list.
  void* const memory = Allocate(info.size);
  std::memset(memory, 0, info.size);
  auto* const branch = static_cast<ParserBranch*>(memory);
  branch->m_type = type;
  branch->m_element = element;
  for (std::size_t i = info.first_token; i < std::size_t{info.first_token} + info.token_count; i++)
    *reinterpret_cast<Token*>(static_cast<char*>(memory) + s_token_offsets[i]) = Token::e_unset;
  Open({Role::e_element, branch, &info, m_children.size()});
}

void TreeBuilder::State::CloseBranch() {
  ParserBranch* const branch = Top().mp_branch;
  const std::size_t first = Top().first_child;
  if (const std::size_t count = m_children.size() - first; count > 0) {
    auto* const children = static_cast<const ParserBranch**>(m_storage.Allocate(count * s_pointer_size));
    std::copy_n(m_children.data() + first, count, children);
    branch->mp_children = children;
    branch->m_child_count = static_cast<std::uint32_t>(count);
    m_children.resize(first);
  }
  m_children.push_back(branch);
}

// Of a drawing that can't be read, only the place counts.
bool TreeBuilder::State::IsOfLostChoice(ElementId element) const {
  constexpr std::size_t depth = 3;
  return element == ElementId::e_graphic && m_open_count >= depth &&
         m_open[m_open_count - depth].role == Role::e_lost_choice;
}

void TreeBuilder::State::CloseLostChoice(const OpenElement& choice) {
  if (m_children.size() > choice.first_child) Top().mp_place = m_children.back();
  m_children.resize(choice.first_child);
}

// To a picture that stands in for such a drawing.
void TreeBuilder::State::AddPlace() {
  constexpr std::size_t depth = 3;
  OpenElement& alternatives = m_open[std::max(m_open_count, depth) - depth];
  if (alternatives.role == Role::e_chosen_alternatives && alternatives.mp_place)
    m_children.push_back(std::exchange(alternatives.mp_place, nullptr));
}

// Where they gave nothing, an empty element tells that something is missing, if the parent can have one.
void TreeBuilder::State::CloseAlternatives(const OpenElement& alternatives) {
  // Some programs write an empty picture for readers of old.
  const bool gave_nothing =
      std::all_of(m_children.begin() + static_cast<std::ptrdiff_t>(alternatives.first_child),
                  m_children.end(), [](const ParserBranch* child) {
                    const auto* const picture = As<CT::Picture>(child);
                    return picture && picture->Children().size() == (picture->Child_drawing() ? 1 : 0);
                  });
  if (!alternatives.has_lost_choice || !gave_nothing) return;
  constexpr ElementId element = ElementId::e_AlternateContent;
  const ChildInfo* const child = FindChild(*Top().mp_class, element);
  if (!child) return;
  OpenBranch(child->type, element);
  CloseBranch();
  m_open_count--;
}

// Text that a child interrupts comes in several stretches, and the last one counts.
void TreeBuilder::State::FlushText() {
  if (m_text.empty()) return;
  const ClassInfo& info = *Top().mp_class;
  SetField(s_fields[info.first_field + info.field_count], m_text);
  m_text.clear();
}

void TreeBuilder::State::ReadAttributes(const char* const* attributes) {
  const FieldInfo* const begin = s_fields + Top().mp_class->first_field;
  const FieldInfo* const end = begin + Top().mp_class->field_count;
  if (begin == end) return;
  for (; *attributes; attributes += 2) {
    const LocalName name = CutPrefix(attributes[0]);
    const FieldInfo* const field =
        std::find_if(begin, end, [&](const FieldInfo& known) { return known.name_hash == name.hash; });
    // A namespace may have the name of an attribute as its prefix.
    if (field != end && !std::string_view(attributes[0]).starts_with("xmlns:"))
      SetField(*field, attributes[1]);
  }
}

Value::Text TreeBuilder::State::StoreText(std::string_view text) {
  if (text.empty()) return Value::Text(nullptr);
  const auto length = static_cast<std::uint32_t>(text.size());
  char* const memory = static_cast<char*>(Allocate(sizeof(length) + text.size() + 1));
  std::memcpy(memory, &length, sizeof(length));
  std::memcpy(memory + sizeof(length), text.data(), text.size());
  memory[sizeof(length) + text.size()] = 0;
  return Value::Text(memory + sizeof(length));
}

Value::Bytes TreeBuilder::State::StoreBytes(std::string_view digits) {
  const std::size_t size = (digits.size() + 1) / 2;
  auto* const bytes = static_cast<std::uint8_t*>(Allocate(size));
  const bool is_valid = ParseHexBinary(digits, bytes);
  return {bytes, static_cast<std::uint32_t>(size), is_valid};
}

template <class T>
Value::Measure<T> TreeBuilder::State::MakeMeasure(std::string_view text, Limits limits,
                                                  double units_per_point, double units_per_percent) {
  return {MakeNumber<T>(ParseMeasure(text, units_per_point, units_per_percent), limits), StoreText(text)};
}

void TreeBuilder::State::SetField(const FieldInfo& field, std::string_view text) {
  char* const memory = reinterpret_cast<char*>(Top().mp_branch) + field.offset;
  const auto set = [memory](const auto& value) { std::memcpy(memory, &value, sizeof(value)); };
  const Limits limits = {s_bounds[field.bounds].low, s_bounds[field.bounds].high};
  switch (field.kind) {
    case Kind::e_onoff: {
      const std::int32_t value = ParseOnOff(text);
      return set(Value::OnOff{value == 1, value >= 0});
    }
    case Kind::e_token:
      return set(LookupEnumValue(Trim(text)));
    case Kind::e_text:
      return set(StoreText(FirstCharacters(text, static_cast<std::size_t>(limits.high))));
    case Kind::e_color: {
      const std::optional<std::uint32_t> value = ParseHexNumber(text);
      return set(Value::Color{value.value_or(0), LookupEnumValue(Trim(text)), value.has_value()});
    }
    case Kind::e_bytes:
      return set(StoreBytes(text));
    case Kind::e_hex8:
      return set(MakeNumber<std::uint8_t>(ParseHexNumber(text)));
    case Kind::e_hex16:
      return set(MakeNumber<std::uint16_t>(ParseHexNumber(text)));
    case Kind::e_hex32:
      return set(MakeNumber<std::uint32_t>(ParseHexNumber(text)));
    case Kind::e_int:
      return set(MakeNumber<std::int32_t>(ParseDecimalNumber(text), limits));
    case Kind::e_byte:
      return set(MakeNumber<std::int8_t>(ParseDecimalNumber(text)));
    case Kind::e_unsigned:
      return set(MakeNumber<std::uint32_t>(ParseMeasure(text, 0)));
    case Kind::e_long:
      return set(MakeNumber<std::int64_t>(ParseMeasure(text, 0)));
    case Kind::e_real:
      return set(MakeNumber<double>(ParseDouble(text)));
    case Kind::e_size:
      return set(MakeNumber<std::int64_t>(ParseMeasure(text, 12700), {0, s_coordinate_limits.high}));
    case Kind::e_twips:
      return set(MakeMeasure<std::int32_t>(text, limits, 20));
    case Kind::e_halfpoints:
      return set(MakeMeasure<std::int32_t>(text, limits, 2));
    case Kind::e_width:
      return set(MakeMeasure<std::int32_t>(text, limits, 20, 50));
    case Kind::e_percent:
      return set(MakeMeasure<std::int32_t>(text, limits, 0, 1));
    case Kind::e_hundredths:
      return set(MakeMeasure<std::int32_t>(text, limits, 100));
    case Kind::e_measure:
      return set(MakeMeasure<std::int32_t>(text, limits, 12700, 1000));
    case Kind::e_coord:
    case Kind::e_adj:
      return set(MakeMeasure<std::int64_t>(text, s_coordinate_limits, 12700));
  }
}

TreeBuilder::TreeBuilder(SlabAllocator& storage, MemoryBudget& budget)
    : mp_state(std::make_unique<State>(storage, budget)) {}

TreeBuilder::~TreeBuilder() = default;

void TreeBuilder::StartElement(const char* name, const char* const* attributes) {
  using Role = State::Role;
  State& state = *mp_state;
  FLX_CHECK_AS(OOXMLBadDocxException, state.m_open_count + state.m_skipped_count <= s_deepest_nesting,
               "The document's elements are nested too deeply");
  if (state.m_skipped_count > 0) {
    state.m_skipped_count++;
    return;
  }
  state.FlushText();
  const LocalName local_name = CutPrefix(name);
  const ElementId element = LookupElementName(local_name.View(), local_name.hash);
  State::OpenElement& parent = state.Top();

  // Of the alternatives, only those in VML and the last resort are for readers of old, as this one is.
  if (parent.role == Role::e_alternatives &&
      (element == ElementId::e_Fallback || (element == ElementId::e_Choice && IsChoiceOfVML(attributes)))) {
    parent.role = Role::e_chosen_alternatives;
    return state.OpenWrapper(Role::e_wrapper);
  }
  const bool is_between_alternatives =
      parent.role == Role::e_alternatives || parent.role == Role::e_chosen_alternatives;
  if (element == ElementId::e_AlternateContent && !is_between_alternatives)
    return state.OpenWrapper(Role::e_alternatives);

  if (is_between_alternatives && element == ElementId::e_Choice) {
    parent.has_lost_choice = true;
    return state.OpenWrapper(Role::e_lost_choice);
  }

  const bool is_skipped = is_between_alternatives || state.IsOfLostChoice(element) ||
                          (parent.role == Role::e_lost_choice && element != ElementId::e_drawing);
  const ChildInfo* const child = is_skipped ? nullptr : FindChild(*parent.mp_class, element);
  if (!child) {
    state.m_skipped_count = 1;
  } else if (child->type == TypeId::Any) {
    state.OpenWrapper(Role::e_wrapper);
  } else {
    state.OpenBranch(child->type, element);
    state.ReadAttributes(attributes);
    if (child->type == TypeId::Picture) state.AddPlace();
  }
}

void TreeBuilder::EndElement() {
  State& state = *mp_state;
  if (state.m_skipped_count > 0) {
    state.m_skipped_count--;
    return;
  }
  state.FlushText();
  const State::OpenElement closed = state.Top();
  if (closed.role == State::Role::e_element) state.CloseBranch();
  state.m_open_count--;
  if (closed.role == State::Role::e_lost_choice) return state.CloseLostChoice(closed);
  state.CloseAlternatives(closed);
}

void TreeBuilder::CharacterData(std::string_view text) {
  if (mp_state->m_skipped_count > 0 || !mp_state->KeepsText()) return;
  std::string& gathered = mp_state->m_text;
  // It is copied and laid out as a whole, so the budget alone would let it take gigabytes.
  constexpr std::size_t longest = std::size_t{64} << 20;
  FLX_CHECK_AS(OOXMLBadDocxException, gathered.size() + text.size() <= longest, "The document is too large");
  gathered += text;
}

const CT::tSchemaRoot* TreeBuilder::Finish() {
  const ParserBranch* const root = mp_state->Top().mp_branch;
  mp_state->CloseBranch();
  return As<CT::tSchemaRoot>(root);
}

}  // namespace flx::OOXML
