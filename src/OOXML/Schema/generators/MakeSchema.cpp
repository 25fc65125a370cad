// Runs during the build: writes the schema classes and their tables from their description.
//   make_schema FOLDER_OF_THE_DESCRIPTION OUTPUT_FOLDER
// README.md, beside the description, explains its notation.
#include <algorithm>
#include <fstream>
#include <iostream>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "OOXML/Schema/NameHash.h"

namespace {

using flx::OOXML::NameHash::FirstSlot;
using flx::OOXML::NameHash::NextSlot;

// The size only decides the order of the fields. Their places in the tables come from offsetof, so
// a wrong size would waste space but not misplace a field. The name also becomes an enumerator,
// Kind::e_name, in the generated tables.
struct Kind {
  std::string_view name, type;
  int size;  // The largest come first in a class, so that no space is lost between the fields.
};
// With pointers of 8 bytes, a Measure<std::int32_t> has 4 for the value and 1 for the flag, padded
// to 8, and 8 for its text, which makes 16. With std::int64_t it is 16 + 8 = 24.
constexpr Kind s_kinds[] = {
    {"onoff", "Value::OnOff", 2},
    {"token", "Token", 2},
    {"text", "Value::Text", 8},
    {"color", "Value::Color", 8},
    {"bytes", "Value::Bytes", 16},
    {"hex8", "Value::Number<std::uint8_t>", 2},
    {"hex16", "Value::Number<std::uint16_t>", 4},
    {"hex32", "Value::Number<std::uint32_t>", 8},
    {"int", "Value::Number<std::int32_t>", 8},
    {"byte", "Value::Number<std::int8_t>", 2},
    {"unsigned", "Value::Number<std::uint32_t>", 8},
    {"long", "Value::Number<std::int64_t>", 16},
    {"real", "Value::Number<double>", 16},
    {"size", "Value::Number<std::int64_t>", 16},
    {"twips", "Value::Measure<std::int32_t>", 16},
    {"halfpoints", "Value::Measure<std::int32_t>", 16},
    {"width", "Value::Measure<std::int32_t>", 16},
    {"percent", "Value::Measure<std::int32_t>", 16},
    {"hundredths", "Value::Measure<std::int32_t>", 16},
    {"measure", "Value::Measure<std::int32_t>", 16},
    {"coord", "Value::Measure<std::int64_t>", 24},
    {"adj", "Value::Measure<std::int64_t>", 24},
};

// The name is that of the attribute, which is also what gets hashed; FieldName() makes the C++
// identifier from it. The kind points into s_kinds, so fields can be copied freely.
struct Field {
  std::string name;
  const Kind* kind;
  std::string bounds;  // "{a, b}"
};

using Children = std::map<std::string, std::string>;  // Element to class; a wrapper has none.

// A class or a group of the description. ReadSchema() fills in only the items; Resolve() derives
// the rest from them, once, and follows its progress in the state.
struct Entry {
  enum class State { e_read, e_begun, e_resolved };

  std::vector<std::string> items;
  std::string base;  // The entry that it begins with: its C++ base.
  // The own fields are those that the struct declares itself. The other list has all attributes,
  // those of the base included, but not the "value" that holds the element's text.
  std::vector<Field> own_fields, fields;
  Children own_children, children;
  // The whole description with its bounds, since WriteTables() makes the field from it a second
  // time. Empty when the element has no text.
  std::string text_kind;
  State state = State::e_read;
  bool is_base = false;
};

using Entries = std::map<std::string, Entry>;  // In the order of the type ids.

// There is no recovery from a mistake in the description: the exception goes up to main(), which
// ends the run with an error code.
template <class... Parts>
[[noreturn]] void Fail(const Parts&... parts) {
  std::ostringstream message;
  (message << ... << parts);
  throw std::runtime_error(message.str());
}

// Names with a small first letter are groups, which have no type id and can't be the class of a
// child. They exist to be taken in by other entries.
bool IsClass(const std::string& name) { return (name[0] >= 'A' && name[0] <= 'Z') || name == "tSchemaRoot"; }

std::vector<std::string> Split(const std::string& text, char separator) {
  std::vector<std::string> parts;
  std::istringstream stream(text);
  for (std::string part; std::getline(stream, part, separator);) parts.push_back(part);
  return parts;
}

// The order of the words matters: the position of an element or token becomes the value of its
// enumerator. An empty file fails just like a missing one.
std::vector<std::string> ReadWords(const std::string& path) {
  std::ifstream file(path);
  std::vector<std::string> words;
  for (std::string word; file >> word;) words.push_back(word);
  if (words.empty()) Fail("Can't read ", path);
  return words;
}

// A line that starts with a space continues the entry above it. "A,B x:int" defines two entries
// with the same items, and further lines add to both. All files share the entries, so a name can't
// come back in another file either.
void ReadSchema(const std::string& path, Entries& entries) {
  std::ifstream file(path);
  if (!file) Fail("Can't read ", path);
  std::vector<std::string> names;
  for (std::string line; std::getline(file, line);) {
    // Without a "#", find() gives npos and the whole line is kept.
    std::istringstream words(line.substr(0, line.find('#')));
    std::string word;
    if (!line.starts_with(' ') && words >> word) {
      names = Split(word, ',');
      for (const std::string& name : names)
        if (!entries.emplace(name, Entry{}).second) Fail(name, " is defined twice");
    }
    while (words >> word)
      for (const std::string& name : names) entries[name].items.push_back(word);
  }
}

// "int(0..9)" gets the bounds {0, 9}, "int(9)" only an upper one, and "int(0..)" only a lower one.
// A side that isn't given keeps the limit of 32 bits. The bounds stay text, as they are only
// copied into the generated code.
Field MakeField(const std::string& name, const std::string& description) {
  const std::size_t bracket = description.find('(');
  const std::string kind_name = description.substr(0, bracket);
  const Kind* kind = std::find_if(std::begin(s_kinds), std::end(s_kinds),
                                  [&](const Kind& candidate) { return candidate.name == kind_name; });
  if (kind == std::end(s_kinds)) Fail(name, ": there is no kind \"", kind_name, '"');
  std::string low = "INT32_MIN", high = "INT32_MAX";
  if (bracket != std::string::npos) {
    // The 2 stands for both brackets: "int(0..9)" has 9 characters and its bracket at 3, so 9 - 3
    // - 2 = 4 characters remain, "0..9".
    const std::string range = description.substr(bracket + 1, description.size() - bracket - 2);
    const std::size_t dots = range.find("..");
    if (dots != std::string::npos) low = range.substr(0, dots);
    if (const std::string end = dots == std::string::npos ? range : range.substr(dots + 2); !end.empty())
      high = end;
  }
  return {name, kind, '{' + low + ", " + high + '}'};
}

// The constructor reads and resolves everything, and the writers only read the result. The numbers
// in their outputs agree because each writer walks the same entries, elements and tokens in the
// same order; a change of order in one of them has to be made in all.
class Schema {
public:
  explicit Schema(const std::string& folder)
      : m_elements(ReadWords(folder + "/Elements.txt")), m_tokens(ReadWords(folder + "/Tokens.txt")) {
    // All files are read before the first entry is resolved, since an entry may name one from a
    // later file.
    for (const char* file : {"Package", "Word", "Settings", "Drawing", "Vml", "Math"})
      ReadSchema(folder + '/' + file + ".schema", m_entries);
    const std::set<std::string> known_elements(m_elements.begin(), m_elements.end());
    for (auto& [name, entry] : m_entries) {
      // Resolve() changes entries but never adds one, so the loop and the references into the map
      // stay valid.
      Resolve(name);
      for (const auto& [element, type] : entry.children) {
        if (!known_elements.count(element)) Fail(name, ": \"", element, "\" is not in Elements.txt");
        if (!type.empty() && (!IsClass(type) || !m_entries.count(type))) Fail(name, ": no class ", type);
      }
    }
  }

  void WriteIds(std::ostream& out) const;
  void WriteClasses(std::ostream& out) const;
  void WriteNames(std::ostream& out) const;
  void WriteTables(std::ostream& out) const;

private:
  Entry& Resolve(const std::string& name);
  void Include(const std::string& owner, Entry& entry, const std::string& included, bool is_base);
  void WriteClass(std::ostream& out, const std::string& name, std::set<std::string>& written) const;
  std::string ListIncluded(const std::string& base) const;

  std::vector<std::string> m_elements, m_tokens;
  Entries m_entries;
};

// The search covers the fields of the base too, so a class can't hide an attribute that it
// inherits.
void AddField(const std::string& owner, Entry& entry, const Field& field, bool is_own) {
  for (const Field& other : entry.fields)
    if (other.name == field.name) Fail(owner, " gets the attribute \"", field.name, "\" twice");
  entry.fields.push_back(field);
  if (is_own) entry.own_fields.push_back(field);
}

void AddChild(const std::string& owner, Entry& entry, const std::string& element, const std::string& type,
              bool is_own) {
  // A second child of the same name is refused even when it has the same class.
  if (!entry.children.emplace(element, type).second) Fail(owner, " gets the child \"", element, "\" twice");
  if (is_own) entry.own_children.emplace(element, type);
}

// What comes from the base isn't marked as own, because the struct inherits it. From any other
// entry the members are copied and declared anew. Being a base also makes a group into a struct,
// see WriteClasses().
void Schema::Include(const std::string& owner, Entry& entry, const std::string& included, bool is_base) {
  if (!m_entries.count(included)) Fail(owner, ": there is no ", included);
  Entry& source = Resolve(included);
  for (const Field& field : source.fields) AddField(owner, entry, field, !is_base);
  for (const auto& [element, type] : source.children) AddChild(owner, entry, element, type, !is_base);
  if (!is_base) return;
  entry.base = included;
  source.is_base = true;
}

// Resolves the entries that this one takes in first, by way of Include(). Meeting an entry that is
// only begun means a circle: A takes in B, which takes in A. Children don't lead to a call, so
// classes may well contain each other.
Entry& Schema::Resolve(const std::string& name) {
  Entry& entry = m_entries.at(name);
  if (entry.state == Entry::State::e_resolved) return entry;
  if (entry.state == Entry::State::e_begun) Fail(name, " takes itself in");
  entry.state = Entry::State::e_begun;
  for (const std::string& item : entry.items) {
    // The first mark splits the names from their kind or class. An item without one gets an empty
    // value and is refused below, unless it starts with "+" or "~", so item[mark] is valid in the
    // later branches.
    const std::size_t mark = item.find_first_of(":>=");
    const std::string value = mark == std::string::npos ? "" : item.substr(mark + 1);
    if (item[0] == '+') {
      // Only the very first item can name the base. In "+A +B", A becomes the C++ base and the
      // members of B are copied.
      Include(name, entry, item.substr(1), &item == &entry.items[0]);
    } else if (item[0] == '~') {
      for (const std::string& element : Split(item.substr(1), ',')) AddChild(name, entry, element, "", true);
    } else if (value.empty()) {
      Fail(name, ": \"", item, "\" has no kind or class");
    } else if (item[mark] == '=') {
      entry.own_fields.push_back(MakeField("value", value));
      entry.text_kind = value;
    } else {
      for (const std::string& part : Split(item.substr(0, mark), ',')) {
        if (item[mark] == '>') AddChild(name, entry, part, value, true);
        if (item[mark] == ':') AddField(name, entry, MakeField(part, value), true);
      }
    }
  }
  // Sizes of 2, 16 and 8 end up as 16, 8 and 2. Fields of the same size keep the order of the
  // description. The list for the tables isn't sorted and needn't be, as each row has its own
  // offset.
  std::stable_sort(entry.own_fields.begin(), entry.own_fields.end(),
                   [](const Field& a, const Field& b) { return a.kind->size > b.kind->size; });
  entry.state = Entry::State::e_resolved;
  return entry;
}

// "linear~sigma=linear_sigma": a "~" stands for a space, and the identifier follows where it differs.
std::string TokenText(const std::string& word) {
  std::string text = word.substr(0, word.find('='));
  std::replace(text.begin(), text.end(), '~', ' ');
  return text;
}
// Without a "=", npos + 1 is 0, which makes the whole word the identifier.
std::string TokenIdentifier(const std::string& word) { return word.substr(word.find('=') + 1); }

void WriteEnumerators(std::ostream& out, const std::string& prefix, const std::vector<std::string>& names) {
  for (std::size_t i = 0; i < names.size(); i++) out << (i % 8 ? " " : "\n  ") << prefix << names[i] << ',';
  out << '\n';
}

void Schema::WriteIds(std::ostream& out) const {
  std::vector<std::string> classes, tokens;
  for (const auto& [name, entry] : m_entries)
    if (IsClass(name)) classes.push_back(name);
  for (const std::string& token : m_tokens) tokens.push_back(TokenIdentifier(token));
  // Any takes the 0, so the first class has the id 1. The names and tables have an extra first row
  // to match. Tokens start at 0, since e_unset is -1.
  out << "#pragma once\n#include <cstdint>\n\nnamespace flx::OOXML {\n\n"
         "// One for each class of the namespace CT.\nenum class TypeId : std::uint16_t {\n  Any,";
  WriteEnumerators(out, "", classes);
  out << "};\n\n// The names of elements.\nenum class ElementId : std::uint16_t {";
  WriteEnumerators(out, "e_", m_elements);
  out << "  e_any, e_none\n};\n\n// The words that attributes may have as values.\n"
         "enum class Token : std::int16_t {\n  e_unset = -1,";
  WriteEnumerators(out, "e_", tokens);
  out << "};\n\nclass ParserBranch;\n\nnamespace CT {\n";
  for (const std::string& name : classes) out << "struct " << name << ";\n";
  out << "}  // namespace CT\n\n}  // namespace flx::OOXML\n";
}

// These words are keywords of C++ and can't name a field. Another attribute with such a name has
// to be added here.
std::string FieldName(const std::string& name) {
  static const std::set<std::string> keywords = {"char", "class", "default", "switch"};
  return keywords.count(name) ? name + '_' : name;
}

// The condition that a type id is that of the class, or of one that begins with it.
std::string Schema::ListIncluded(const std::string& base) const {
  std::string condition;
  for (const auto& [name, entry] : m_entries) {
    // Climbs from each entry through its bases until it meets the wanted one or runs out. If B
    // begins with A, the condition for A names both and that for B only B. The climb ends because
    // Resolve() has ruled out circles.
    const std::string* ancestor = &name;
    while (*ancestor != base && !ancestor->empty()) ancestor = &m_entries.at(*ancestor).base;
    if (IsClass(name) && *ancestor == base)
      condition += (condition.empty() ? "" : " || ") + ("id == TypeId::" + name);
  }
  return condition;
}

void Schema::WriteClass(std::ostream& out, const std::string& name, std::set<std::string>& written) const {
  if (!written.insert(name).second) return;
  const Entry& entry = m_entries.at(name);
  // C++ needs the complete base before the derived struct, whatever the order of their names. The
  // set keeps the base from being written again when its own turn comes.
  if (!entry.base.empty()) WriteClass(out, entry.base, written);
  out << "struct " << name << " : " << (entry.base.empty() ? "ParserBranch" : entry.base) << " {\n";
  if (IsClass(name)) out << "  static constexpr TypeId type_id = TypeId::" << name << ";\n";
  out << "  static constexpr bool Includes(TypeId id) { return " << ListIncluded(name) << "; }\n";
  for (const Field& field : entry.own_fields)
    out << "  " << field.kind->type << ' ' << FieldName(field.name) << ";\n";
  // The child's class may only be declared at this point, by SchemaIds.h, and static_cast can't
  // convert to a derived class that isn't complete. Wrappers have no class and get no function.
  for (const auto& [element, type] : entry.own_children)
    if (!type.empty())
      out << "  const CT::" << type << "* Child_" << element
          << "() const { return reinterpret_cast<const CT::" << type << "*>(FindChild(ElementId::e_"
          << element << ")); }\n";
  out << "};\n";
}

void Schema::WriteClasses(std::ostream& out) const {
  out << "#pragma once\n#include \"OOXML/Schema/ParserBranch.h\"\n#include \"OOXML/Schema/Values.h\"\n\n"
         "// The elements of documents. Each has a field for every attribute, and Child_name() for its "
         "first child\n// of that name, which may be null.\nnamespace flx::OOXML::CT {\n\n";
  std::set<std::string> written;
  // A group that is nobody's base needs no struct, since its members were copied into the classes
  // that took it in.
  for (const auto& [name, entry] : m_entries)
    if (IsClass(name) || entry.is_base) WriteClass(out, name, written);
  out << "\n}  // namespace flx::OOXML::CT\n";
}

// All words in one string, each ended by a zero byte, and where they begin.
void WriteWords(std::ostream& out, const std::string& table, const std::vector<std::string>& words) {
  out << "constexpr char " << table << "_words[] =\n";
  // Each word is a literal of its own, so that a digit at the start of the next word can't become
  // part of the "\0".
  for (const std::string& word : words) out << '"' << word << "\\0\"\n";
  out << ";\nconstexpr std::uint16_t " << table << "_starts[] = {";
  std::size_t start = 0;
  for (const std::string& word : words) {
    out << start << ',';
    start += word.size() + 1;
  }
  // One more start than there are words, so that the length of any word is the next start less its
  // own, less 1. "ab" and "c" give 0, 3 and 5, and 3 - 0 - 1 = 2. The starts have 16 bits; a
  // larger number in the braces wouldn't compile.
  out << start << "};\n";
}

// Builds a hash table with open addressing. A slot holds the word's position plus 1, and 0 means
// that it is free. A search has to take the same steps with FirstSlot() and NextSlot(), and there
// must be more slots than words, as the loop ends only at a free one.
void WriteSlots(std::ostream& out, const std::string& table, const std::vector<std::string>& words) {
  std::vector<std::size_t> slots(flx::OOXML::NameHash::s_slot_count);
  for (std::size_t i = 0; i < words.size(); i++) {
    // A token written as "=name" has no text. It keeps its position, and so its number, but can't
    // be looked up.
    if (words[i].empty()) continue;
    std::uint32_t slot = FirstSlot(flx::OOXML::NameHash::Of(words[i]));
    // The same word has the same hash and takes the same path, so a duplicate is sure to be met
    // before a free slot.
    for (; slots[slot]; slot = NextSlot(slot))
      if (words[slots[slot] - 1] == words[i]) Fail('"', words[i], "\" is listed twice");
    slots[slot] = i + 1;
  }
  out << "constexpr std::uint16_t " << table << "_slots[] = {";
  for (const std::size_t number : slots) out << number << ',';
  out << "};\n";
}

void Schema::WriteNames(std::ostream& out) const {
  // The first name belongs to TypeId::Any, which keeps the others in step with their ids.
  std::vector<std::string> classes = {"ParserBranch"}, tokens;
  for (const auto& [name, entry] : m_entries)
    if (IsClass(name)) classes.push_back(name);
  for (const std::string& token : m_tokens) tokens.push_back(TokenText(token));
  WriteWords(out, "s_class", classes);
  WriteWords(out, "s_element", m_elements);
  WriteSlots(out, "s_element", m_elements);
  WriteWords(out, "s_token", tokens);
  WriteSlots(out, "s_token", tokens);
  // Only tokens with an identifier of their own are listed. It may have 15 characters at most, as
  // the zero byte takes the last of the 16.
  out << "constexpr struct {\n  Token token;\n  char name[16];\n} s_token_identifiers[] = {\n";
  for (const std::string& token : m_tokens)
    if (const std::string name = TokenIdentifier(token); name != token)
      out << "{Token::e_" << name << ", \"" << name << "\"},\n";
  out << "};\n";
}

// One pass fills four texts at once, because the rows of a class go into different arrays. The
// counters give the position of the next row in each array, which is where the class's part
// begins.
void Schema::WriteTables(std::ostream& out) const {
  std::ostringstream classes, fields, children, tokens;
  std::size_t field_count = 0, child_count = 0, token_count = 0;
  std::vector<std::string> bounds;
  std::map<std::uint32_t, std::string> hashes;
  for (const auto& [name, entry] : m_entries) {
    if (!IsClass(name)) continue;
    // The field count leaves out the element's text. A class with 3 attributes and a text whose
    // rows begin at 10 has its text at 10 + 3 = 13, and the next class begins at 14.
    classes << "  {sizeof(CT::" << name << "), " << field_count << ", " << entry.fields.size() << ", "
            << child_count << ", " << entry.children.size() << ", " << token_count << ", ";
    const std::size_t first_token = token_count;
    // The element's text has the last field.
    std::vector<Field> all_fields = entry.fields;
    if (!entry.text_kind.empty()) all_fields.push_back(MakeField("value", entry.text_kind));
    for (const Field& field : all_fields) {
      const std::uint32_t hash = flx::OOXML::NameHash::Of(field.name);
      // The table holds the hash but not the name, so two names with one hash couldn't be told
      // apart. The check spans all classes; the same name in several of them is fine.
      if (const std::string& other = hashes.emplace(hash, field.name).first->second; other != field.name)
        Fail("The attributes \"", field.name, "\" and \"", other, "\" have the same hash");
      // Equal bounds share a row. For new ones the search ends at the size of the list, which is
      // just the position they get when they are added below.
      const auto found = std::find(bounds.begin(), bounds.end(), field.bounds);
      const std::string offset = "offsetof(CT::" + name + ", " + FieldName(field.name) + ")";
      fields << "  {" << hash << "u, " << offset << ", Kind::e_" << field.kind->name << ", "
             << found - bounds.begin() << "},\n";
      if (found == bounds.end()) bounds.push_back(field.bounds);
      field_count++;
      if (field.kind->name != "token" && field.kind->name != "color") continue;
      // For a color this is the place of the token inside it, so that all offsets in this table
      // point to a Token.
      tokens << "  " << offset
             << (field.kind->name == "color" ? " + offsetof(Value::Color, token),\n" : ",\n");
      token_count++;
    }
    // Going through the elements rather than the children puts the rows of each class in the order
    // of ElementId. No child is missed, as the constructor has checked that each is a known
    // element, so the count in the class's row holds.
    for (const std::string& element : m_elements) {
      const auto child = entry.children.find(element);
      if (child == entry.children.end()) continue;
      children << "  {ElementId::e_" << element
               << ", TypeId::" << (child->second.empty() ? "Any" : child->second) << "},\n";
      child_count++;
    }
    classes << token_count - first_token << ", " << (entry.text_kind.empty() ? "false" : "true") << "},  // "
            << name << '\n';
  }
  out << "constexpr struct {\n  std::int32_t low, high;\n} s_bounds[] = {";
  for (const std::string& pair : bounds) out << pair << ", ";
  // The empty first row is that of TypeId::Any.
  out << "};\nconstexpr ClassInfo s_classes[] = {\n  {},\n"
      << classes.str() << "};\nconstexpr FieldInfo s_fields[] = {\n"
      << fields.str() << "};\nconstexpr ChildInfo s_children[] = {\n"
      << children.str() << "};\nconstexpr std::uint16_t s_token_offsets[] = {\n"
      << tokens.str() << "};\n";
}

void Write(const std::string& path, const Schema& schema, void (Schema::*write)(std::ostream&) const) {
  std::ofstream file(path);
  (schema.*write)(file);
  // A file that couldn't be opened also fails here, since the stream keeps its error state.
  if (!file.flush()) Fail("Can't write ", path);
}

}  // namespace

int main(int, char** arguments) try {
  // The whole description is checked before the first output is opened. Duplicate words and equal
  // hashes show up only while writing, when earlier outputs already exist.
  const Schema schema(arguments[1]);
  const std::string folder = arguments[2];
  Write(folder + "/SchemaIds.h", schema, &Schema::WriteIds);
  Write(folder + "/Schema.h", schema, &Schema::WriteClasses);
  Write(folder + "/SchemaNames.inc", schema, &Schema::WriteNames);
  Write(folder + "/SchemaTables.inc", schema, &Schema::WriteTables);
  return 0;
} catch (const std::exception& failure) {
  // The try block spans the whole function, so failures of the reading and of the writing both end
  // here, and the code 1 tells the build.
  std::cerr << "make_schema: " << failure.what() << '\n';
  return 1;
}
