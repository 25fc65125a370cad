#include "ZIP/OPC.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "Filters/Filter.h"
#include "ZIP/AbstractPackage.h"
#include "ZIP/PartsMergerFilter.h"

namespace flx::opc {
namespace {

int HexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

// Works in one pass, so that "%2541" gives "%41" and not "A". A "%" without two hex digits behind
// it stays as it is.
std::string Unescape(std::string_view name) {
  std::string result;
  for (std::size_t i = 0; i < name.size(); ++i) {
    const bool is_escape =
        name[i] == '%' && i + 2 < name.size() && HexValue(name[i + 1]) >= 0 && HexValue(name[i + 2]) >= 0;
    if (is_escape) {
      result += static_cast<char>(HexValue(name[i + 1]) << 4 | HexValue(name[i + 2]));
      i += 2;
    } else {
      result += name[i];
    }
  }
  return result;
}

// Escapes what a URI's path can't hold as it stands.
std::string Escape(std::string_view name) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string result;
  for (const char c : name) {
    const auto byte = static_cast<unsigned char>(c);
    // The range test also keeps a null character from strchr, which would find it as the end of
    // its list.
    if (byte > 0x20 && byte < 0x7F && !std::strchr("\"%<>[\\]^`{|}#?", c)) {
      result += c;
    } else {
      result += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return result;
}

// As the part may be spelled in the archive; empty when it isn't there.
std::string FindStoredName(const Filters::AbstractPackage& package, std::string_view part_name) {
  const std::string unescaped = Unescape(part_name);
  // The given spelling goes first. Escape gets the unescaped name, since escaping "%20" again
  // would give "%2520". A part in pieces is known by its piece 0.
  for (const std::string& name : {std::string(part_name), unescaped, Escape(unescaped)}) {
    if (package.HasEntry(name) || package.HasEntry(name + "/[0].piece") ||
        package.HasEntry(name + "/[0].last.piece"))
      return name;
  }
  return {};
}

}  // namespace

std::string ResolvePartName(std::string_view directory, std::string_view target) {
  constexpr std::string_view separators = "/\\";
  const bool is_absolute = !target.empty() && separators.find(target.front()) != std::string_view::npos;
  std::string path = is_absolute ? "" : std::string(directory) + "/";
  path += target;

  std::string result;
  for (std::size_t at = 0; at <= path.size();) {
    const std::size_t end = std::min(path.find_first_of(separators, at), path.size());
    const std::string_view segment = std::string_view(path).substr(at, end - at);
    at = end + 1;
    if (segment == "..") {
      // Drops the last segment: "word/media" becomes "word", and "word" becomes empty. On an empty
      // result it does nothing, so ".." can't climb above the root.
      const std::size_t parent_end = result.rfind('/');
      result.erase(parent_end == std::string::npos ? 0 : parent_end);
    } else if (!segment.empty() && segment != ".") {
      if (!result.empty()) result += '/';
      result += segment;
    }
  }
  return result;
}

std::string_view GetPartDirectory(std::string_view part_name) {
  // Without a "/", npos + 1 wraps to 0 and the result is empty.
  return part_name.substr(0, part_name.rfind('/') + 1);
}

// "word/document.xml" gives "word/_rels/document.xml.rels", and an empty name gives "_rels/.rels".
std::string GetRelationshipsPartName(std::string_view part_name) {
  const std::string_view directory = GetPartDirectory(part_name);
  std::string result(directory);
  result += "_rels/";
  result += part_name.substr(directory.size());
  return result += ".rels";
}

std::vector<const Filters::zip::FileEntry*> FindPartEntries(const Filters::AbstractPackage& package,
                                                            std::string_view part_name) {
  const std::string name = FindStoredName(package, part_name);
  if (name.empty()) return {};
  if (const auto* const entry = package.GetFileEntry(name)) return {entry};

  std::vector<const Filters::zip::FileEntry*> pieces;
  for (;;) {
    // The count so far is the next piece's number, so a gap ends the search. What was found by
    // then is returned even without a last piece.
    const std::string piece = name + "/[" + std::to_string(pieces.size()) + "]";
    if (const auto* const entry = package.GetFileEntry(piece + ".piece")) {
      pieces.push_back(entry);
      continue;
    }
    if (const auto* const last = package.GetFileEntry(piece + ".last.piece")) pieces.push_back(last);
    return pieces;
  }
}

bool HasPart(const Filters::AbstractPackage& package, std::string_view part_name) {
  return !FindStoredName(package, part_name).empty();
}

std::unique_ptr<Filters::Filter> OpenPart(Filters::AbstractPackage& package, std::string_view part_name) {
  const std::string name = FindStoredName(package, part_name);
  if (name.empty()) return nullptr;
  if (auto stream = package.GetEntryStreamByName(name)) return stream;
  // The name was found but no whole entry has it, so it exists as piece 0.
  return std::make_unique<PartsMergerFilter>(package, name);
}

bool DeobfuscateFont(std::span<std::uint8_t> font, std::string_view guid) {
  std::array<std::uint8_t, 16> key;
  if (font.size() < 2 * key.size()) return false;

  // The key is the GUID read backwards.
  std::size_t digit_count = 0;
  for (const char c : guid) {
    // What follows the 32nd digit isn't looked at, such as a closing brace or a file's ending.
    if (digit_count == 2 * key.size()) break;
    if (c == '{' || c == '-') continue;
    const int value = HexValue(c);
    if (value < 0) return false;
    // Digits 0 and 1 go to key[15], 30 and 31 to key[0]; the first of a pair ends up in the high
    // half.
    std::uint8_t& byte = key[key.size() - 1 - digit_count++ / 2];
    byte = static_cast<std::uint8_t>(byte << 4 | value);
  }
  if (digit_count < 2 * key.size()) return false;

  // XOR with the same key undoes itself. The 16 key bytes are used twice: font[20] meets key[4].
  // The failures above return before this first change to the font.
  for (std::size_t i = 0; i < 2 * key.size(); ++i) font[i] ^= key[i % key.size()];
  return true;
}

}  // namespace flx::opc
