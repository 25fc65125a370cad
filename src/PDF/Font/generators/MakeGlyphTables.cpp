// Runs during the build: writes the tables of GlyphNames.cpp from the published glyph lists.
//   make_glyph_tables FOLDER_OF_THE_LISTS OUTPUT
#include <fstream>
#include <iostream>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>

#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"

namespace {

using GlyphList = std::map<std::string, std::u16string>;
using CharacterTable = std::map<char16_t, std::size_t>;

// Its lines look like "dalethatafpatah;05D3 05B2".
GlyphList ReadGlyphList(const std::string& path) {
  std::ifstream file(path);
  GlyphList list;
  for (std::string line; std::getline(file, line);) {
    const std::size_t separator = line.find(';');
    if (line.starts_with('#') || separator == std::string::npos) continue;
    std::u16string& text = list[line.substr(0, separator)];
    std::istringstream values(line.substr(separator + 1));
    // A name takes as many units as it has hex values: the example above gives U+05D3 followed by
    // U+05B2. The cast keeps 16 bits, so each value has to fit one UTF-16 unit.
    for (unsigned value; values >> std::hex >> value;) text += static_cast<char16_t>(value);
  }
  // A file that couldn't be opened yields no lines and so ends here too, before the output is
  // touched.
  if (list.empty()) throw std::runtime_error("Can't read " + path);
  return list;
}

bool IsInStandardFont(const std::string& glyph_name) {
  using flx::PDF::Fnt::StdGlyphWidthTable;
  return StdGlyphWidthTable::FindTable("Helvetica")->FindWidth(glyph_name) ||
         StdGlyphWidthTable::FindTable("Symbol")->FindWidth(glyph_name);
}

// Picks one name for each character. Since emplace keeps the first name that arrives, the order of
// the passes is the order of preference: the two fixed names, then names that Helvetica or Symbol
// has, then names that stand for a single character. Within a pass the alphabetically first name
// wins.
std::map<char16_t, std::string> ChooseCharacterNames(const GlyphList& glyphs) {
  std::map<char16_t, std::string> names = {{u'\u00A0', "space"}, {u'\u00AD', "hyphen"}};
  for (const auto& [name, text] : glyphs)
    if (IsInStandardFont(name)) names.emplace(text[0], name);
  for (const auto& [name, text] : glyphs)
    if (text.size() == 1) names.emplace(text[0], name);
  return names;
}

// The name of a variant is that of its plain character with an ending.
CharacterTable DerivePrivateUse(const GlyphList& glyphs) {
  // The endings can't lead to these: dotlessj has none, and registerserif without its ending is
  // "register", not "registered". A list that lacks one of the three names makes at() throw.
  CharacterTable plain = {{glyphs.at("registerserif")[0], u'\u00AE'},
                          {glyphs.at("registersans")[0], u'\u00AE'},
                          {glyphs.at("dotlessj")[0], u'\u0237'}};
  for (const auto& [name, text] : glyphs) {
    if (text[0] < 0xF634 || text[0] > 0xF8EA) continue;
    for (const std::string ending :
         {"small", "oldstyle", "superior", "inferior", "serif", "sans", "fitted"}) {
      if (!name.ends_with(ending)) continue;
      std::string base = name.substr(0, name.size() - ending.size());
      // Small capitals stand for lowercase letters, so "Aacutesmall" is cut to "Aacute" and looked
      // up as "aacute". The other endings leave the case alone: "oneoldstyle" becomes "one".
      if (ending == "small")
        for (char& letter : base) letter = static_cast<char>(std::tolower(letter));
      if (const auto found = glyphs.find(base); found != glyphs.end()) plain[text[0]] = found->second[0];
    }
  }
  return plain;
}

// WriteNames has to come first, because the other tables refer to names by the offsets that it
// collects. A failed write throws.
class TableWriter {
public:
  explicit TableWriter(const std::string& path) : m_out(path) {
    m_out.exceptions(std::ios::failbit | std::ios::badbit);
  }

  void WriteNames(std::initializer_list<const GlyphList*> lists) {
    m_out << "constexpr char s_names[] =\n";
    std::size_t offset = 0;
    for (const GlyphList* list : lists) {
      for (const auto& [name, text] : *list) {
        // Each name takes its length and a terminating null: A, AE and B would stand at 0, 2 and
        // 5. A name that is in both lists is written twice, but emplace keeps its first offset.
        m_offsets.emplace(name, offset);
        offset += name.size() + 1;
        // Closing the literal after each null keeps a digit at the start of the next name out of
        // the escape sequence.
        m_out << '"' << name << "\\0\"\n";
      }
    }
    m_out << ";\n";
  }

  void WriteGlyphList(const char* variable, const GlyphList& list) {
    m_out << "constexpr NamedText " << variable << "[] = {\n";
    for (const auto& [name, text] : list) {
      m_out << '{' << GetOffset(name) << ", {";
      for (const unsigned unit : text) m_out << unit << ',';
      m_out << "}},\n";
    }
    // Flushing makes a failed write throw here; the destructor of the stream would swallow it.
    m_out << "};" << std::endl;
  }

  void WriteCharacterTable(const char* variable, const CharacterTable& table) {
    m_out << "constexpr CharacterValue " << variable << "[] = {\n";
    for (const auto& [character, value] : table)
      m_out << '{' << unsigned{character} << ", " << value << "},\n";
    m_out << "};" << std::endl;
  }

  std::size_t GetOffset(const std::string& name) const { return m_offsets.at(name); }

private:
  std::ofstream m_out;
  std::map<std::string, std::size_t> m_offsets;
};

void MakeGlyphTables(const std::string& folder, const std::string& output) {
  const GlyphList glyphs = ReadGlyphList(folder + "/glyphlist.txt");
  const GlyphList dingbats = ReadGlyphList(folder + "/zapfdingbats.txt");
  TableWriter writer(output);
  writer.WriteNames({&glyphs, &dingbats});
  writer.WriteGlyphList("s_glyphs", glyphs);
  writer.WriteGlyphList("s_dingbats", dingbats);

  CharacterTable names;
  for (const auto& [character, name] : ChooseCharacterNames(glyphs))
    names[character] = writer.GetOffset(name);
  writer.WriteCharacterTable("s_character_names", names);
  // Here the values are characters, while those of s_character_names are offsets into s_names.
  writer.WriteCharacterTable("s_private_use", DerivePrivateUse(glyphs));
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 3) throw std::runtime_error("Usage: make_glyph_tables FOLDER_OF_THE_LISTS OUTPUT");
  MakeGlyphTables(argv[1], argv[2]);
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
