#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "XPS/PackageRelationship.h"

namespace flx::Common {
class Exception;
}

namespace flx::xps {
class ColorProfiles;
class CoreProperties;
class DocumentStructure;
class FixedDocumentSequence;
class PackageAllowance;
class ResourceDictionary;
class XPSFont;
struct PageContent;

// Told of each element, resource, page or document that had to be left out.
using ErrorCallback = std::function<void(const Common::Exception& error)>;

// Reads an XPS or OpenXPS package. Part names begin with "/" and ignore the case of ASCII letters. Opening a
// package reads only its lists of files, content types and relationships, and its core properties. Use it
// from one thread at a time; its streams must not outlive it.
class Package {
public:
  explicit Package(const std::string& utf8_path);
  // The stream must be seekable.
  explicit Package(std::unique_ptr<Filters::Filter> stream);
  ~Package();

  // Also tells it what the constructor left out.
  void SetErrorCallback(ErrorCallback callback);
  void ReportError(const Common::Exception& error) const;

  // Null when there is no such part.
  std::unique_ptr<Filters::Filter> GetPart(std::string_view part_name);
  // The whole part. False when there is no such part.
  bool ReadPart(std::string_view part_name, std::vector<std::uint8_t>& bytes);
  // The type that is declared for the part or its extension, else the extension.
  std::string GetContentType(std::string_view part_name) const;
  // The whole font, no longer disguised; empty when there is no such part. What follows a "#" doesn't count.
  std::vector<std::uint8_t> ReadFont(std::string_view part_name);
  // The same, kept: the faces of a part share it.
  std::shared_ptr<const std::vector<std::uint8_t>> GetFontData(std::string_view part_name);
  // The font's measures, read at their first use.
  const XPSFont& GetFont(const std::string& font_uri);
  std::vector<PackageRelationship> GetRelationships(const std::string& part_name);
  // Those of the package itself.
  std::vector<PackageRelationship> GetRelationshipsByType(std::string_view type) const;

  // Null when the package has none that can be read.
  const CoreProperties* GetCoreProperties() const;
  const FixedDocumentSequence& GetSequence();
  // All pages of all documents.
  const std::vector<PageContent>& GetPageContents();
  int GetPageCount();
  // From 1 on; 0 when no page has this entry's source.
  int GetPageNumber(const PageContent& page);
  // The page that a link to this name in this document, sequence or page leads to; 0 when there is none. Each
  // text may be empty.
  int FindLinkTarget(std::string_view part_name, std::string_view name);
  // Null when no document has one. The entries of all documents follow each other.
  const DocumentStructure* GetOutline();

  // A dictionary that is a part of its own. Read once; throws each time when that failed.
  std::shared_ptr<const ResourceDictionary> GetResourceDictionary(const std::string& part_name);
  ColorProfiles& GetColorProfiles();
  // For all that parses one of its parts.
  PackageAllowance& GetAllowance();
  // Throws at once when the parts have more elements together than the allowance has room for. Whoever
  // converts them needn't work until it is used up.
  void CheckElementCount(const std::set<std::string>& part_names);

  // Offset and length of what must have arrived before a part can be read, for files that are still
  // arriving. A part may be stored in several pieces.
  using ByteRanges = std::vector<std::pair<std::uint64_t, std::uint64_t>>;
  ByteRanges GetPartByteRanges(std::string_view part_name) const;
  // Of the page and its relationships.
  ByteRanges GetPageByteRanges(int page_number);
  ByteRanges GetPageResourceByteRanges(int page_number);
  ByteRanges GetDocumentStructureByteRanges();

private:
  struct Impl;
  std::unique_ptr<Impl> mp_impl;
};

}  // namespace flx::xps
