#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class AbstractPackage;
class Filter;
namespace zip {
class FileEntry;
}
}  // namespace flx::Filters

// What all packages of parts have in common. Nothing here reads XML.
namespace flx::opc {

// The part that a relationship's target names, without a leading "/". The directory is that of the part whose
// relationship it is. No target leads out of the package.
std::string ResolvePartName(std::string_view directory, std::string_view target);

// Up to and including the last "/"; empty when there is none.
std::string_view GetPartDirectory(std::string_view part_name);

// The part that holds the relationships of another one, or of the package itself when the name is empty.
std::string GetRelationshipsPartName(std::string_view part_name);

// The archive's entries that hold a part: one, or its numbered pieces in order, or none when there is no such
// part. Names differ in their percent escapes from program to program, so the part is found under each
// spelling.
std::vector<const Filters::zip::FileEntry*> FindPartEntries(const Filters::AbstractPackage& package,
                                                            std::string_view part_name);

bool HasPart(const Filters::AbstractPackage& package, std::string_view part_name);

// Null when there is no such part. The stream must not outlive the package.
std::unique_ptr<Filters::Filter> OpenPart(Filters::AbstractPackage& package, std::string_view part_name);

// Embedded fonts are stored with their first 32 bytes disguised by a GUID, which the font's name or its
// declaration gives, with or without braces. The same call disguises a font. False, with the font unchanged,
// when it has fewer than 32 bytes or the text is no GUID.
bool DeobfuscateFont(std::span<std::uint8_t> font, std::string_view guid);

}  // namespace flx::opc
