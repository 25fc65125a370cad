/*
 * Opens the ZIP file and answers for its parts: their bytes, types, relationships, fonts,
 * dictionaries, pages and places in the file. Content types, the package's relationships and the
 * core properties are read at construction; the page list, outline, fonts and dictionaries on
 * first request, and then kept in Impl. Questions about pages go through GetSequence, which fills
 * the indexes first. Parsing and unpacking draw on one shared allowance. Even plain lookups may
 * fill these stores, and nothing here locks them, so calls from several threads need a lock
 * outside.
 */
#include "XPS/Package.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <map>
#include <optional>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "Filters/FilterReader.h"
#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"
#include "XPS/Elements/ColorProfiles.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/ResourceDictionary.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageAllowance.h"
#include "XPS/XPSFont.h"
#include "XPS/XPSXMLParser.h"
#include "ZIP/FileEntry.h"
#include "ZIP/OPC.h"
#include "ZIP/ZipFile.h"

namespace flx::xps {
namespace {

using Filters::zip::ToLowerName;

constexpr std::string_view s_disguised_font = "application/vnd.ms-package.obfuscated-opentype";
// Of dictionaries that load each other.
constexpr int s_deepest_dictionary = 8;

// Extensions and part names share one map, and part names are told apart by their leading slash.
// Of two entries for the same key, the first stays. Without a readable list the map is empty, and
// GetContentType falls back to extensions.
std::map<std::string, std::string> ReadContentTypes(Filters::Filter* stream, PackageAllowance& allowance) {
  std::map<std::string, std::string> types;
  if (!stream) return types;
  XPSXMLParser reader(*stream, "/", &allowance);
  if (!reader.Advance() || !reader.IsElement(XPSXMLParser::e_content_types, "Types")) return types;
  for (ChildElements children(reader); children.Next();) {
    const char* key = nullptr;
    if (reader.IsElement(XPSXMLParser::e_content_types, "Default")) {
      key = reader.GetAttribute("Extension");
    } else if (reader.IsElement(XPSXMLParser::e_content_types, "Override")) {
      key = reader.GetAttribute("PartName");
    }
    const char* const type = reader.GetAttribute("ContentType");
    if (key && type) types.emplace(ToLowerName(key), type);
  }
  return types;
}

// Counts the starts of elements, in any encoding that XML parsers know.
class ElementCounter {
public:
  // A "<" opens, and the next byte that isn't zero decides: a slash is an end tag, all else
  // counts. So <a><b/></a> gives 2. Skipping zeros makes this work for UTF-16, where they stand
  // between the characters. Comments and declarations count too, so the result may be too high.
  // The open state is a member because a block can end right after the "<".
  void Add(std::span<const std::uint8_t> bytes) {
    const std::uint8_t *next = bytes.data(), *const end = next + bytes.size();
    while (next != end) {
      if (!m_is_open) {
        next = static_cast<const std::uint8_t*>(std::memchr(next, '<', end - next));
        if (!next) return;
        m_is_open = true;
      } else if (*next != 0) {
        m_count += *next != '/' ? 1 : 0;
        m_is_open = false;
      }
      ++next;
    }
  }
  std::uint64_t GetCount() const { return m_count; }

private:
  std::uint64_t m_count = 0;
  bool m_is_open = false;
};

// A positive number, else 0.
int ParsePageNumber(std::string_view text) {
  // The whole text has to be the number: "12" gives 12, while "12a", "-3", an empty text and a
  // number too large for an int give 0.
  int number = 0;
  const char* const end = text.data() + text.size();
  const auto result = std::from_chars(text.data(), end, number);
  return result.ptr == end && result.ec == std::errc() ? std::max(number, 0) : 0;
}

}  // namespace

struct Package::Impl {
  // Has the dictionary once it is read, or the failure if reading it failed. An entry with neither
  // is taken for one that is still being read.
  struct Dictionary {
    std::shared_ptr<const ResourceDictionary> dictionary;
    std::optional<Common::Exception> failure;
  };

  explicit Impl(std::unique_ptr<Filters::zip::ZipFile> zip_file)
      : zip(std::move(zip_file)), allowance(zip->GetDirectoryOffset()) {
    // Each entry reaches up to the next offset in this list. The directory's offset is added so
    // that the last entry has an end as well.
    for (const auto& entry : zip->GetEntries()) entry_offsets.push_back(entry->getLocalHeaderOffset());
    entry_offsets.push_back(zip->GetDirectoryOffset());
    std::sort(entry_offsets.begin(), entry_offsets.end());
    content_types = ReadContentTypes(opc::OpenPart(*zip, "/[Content_Types].xml").get(), allowance);
    relationships = ReadRelationships(opc::OpenPart(*zip, "/_rels/.rels"), "/", allowance);
  }

  void ReadCoreProperties(Package& package);
  void IndexPages(const FixedDocumentSequence& documents);
  int FindPage(const std::string& part_name, std::string_view name) const;

  // The pages of a document, by their numbers.
  struct PageRange {
    // Counted from 1 through the whole package.
    int first;
    int count;
  };

  // Has to stay before the allowance, whose initializer asks it for the directory's offset.
  std::unique_ptr<Filters::zip::ZipFile> zip;
  PackageAllowance allowance;
  std::vector<std::uint64_t> entry_offsets;  // In order, with the directory's.
  std::map<std::string, std::string> content_types;
  std::vector<PackageRelationship> relationships;
  ErrorCallback on_error;
  std::unique_ptr<CoreProperties> core_properties;
  // Until somebody can be told of it.
  std::optional<Common::Exception> core_failure;

  std::unique_ptr<FixedDocumentSequence> sequence;
  std::vector<PageContent> pages;
  // The keys are part names in lower case, and names as they are.
  std::map<std::string, int> page_numbers;
  std::map<std::string, PageRange> documents;
  std::map<std::pair<std::string, std::string>, int> link_targets;
  // The comparison without a type allows a search by string_view, without making a string.
  std::map<std::string, int, std::less<>> first_link_targets;
  std::unique_ptr<DocumentStructure> outline;
  bool is_outline_read = false;

  std::map<std::string, Dictionary> dictionaries;
  int open_dictionary_count = 0;
  ColorProfiles profiles;
  std::map<std::string, std::shared_ptr<const std::vector<std::uint8_t>>> font_data;
  std::map<std::string, XPSFont> fonts;
};

Package::Package(const std::string& utf8_path)
    : mp_impl(std::make_unique<Impl>(std::make_unique<Filters::zip::ZipFile>(utf8_path))) {
  // Can't be done in Impl's constructor, since it calls back into GetPart, which needs mp_impl to
  // be set.
  mp_impl->ReadCoreProperties(*this);
}

Package::Package(std::unique_ptr<Filters::Filter> stream)
    : mp_impl(std::make_unique<Impl>(std::make_unique<Filters::zip::ZipFile>(std::move(stream)))) {
  mp_impl->ReadCoreProperties(*this);
}

Package::~Package() = default;

void Package::SetErrorCallback(ErrorCallback callback) {
  mp_impl->on_error = std::move(callback);
  // The core properties were read before a callback could be set, so their failure has waited
  // until now. The exchange clears it, so that it is told only once.
  if (const auto failure = std::exchange(mp_impl->core_failure, std::nullopt)) ReportError(*failure);
}

void Package::ReportError(const Common::Exception& error) const {
  if (mp_impl->on_error) mp_impl->on_error(error);
}

std::unique_ptr<Filters::Filter> Package::GetPart(std::string_view part_name) {
  return opc::OpenPart(*mp_impl->zip, part_name);
}

// The part's own entry goes before that of its extension. "/Fonts/A.ODTTF" is looked up as
// "/fonts/a.odttf", then as "odttf"; if neither is listed, the answer is "odttf" itself, which
// ReadFont understands. A name without a dot gives an empty string.
std::string Package::GetContentType(std::string_view part_name) const {
  const auto& types = mp_impl->content_types;
  const std::string name = ToLowerName(part_name);
  if (const auto found = types.find(name); found != types.end()) return found->second;
  const std::size_t dot = name.rfind('.');
  if (dot == std::string::npos) return {};
  const std::string extension = name.substr(dot + 1);
  const auto found = types.find(extension);
  return found == types.end() ? extension : found->second;
}

bool Package::ReadPart(std::string_view part_name, std::vector<std::uint8_t>& bytes) {
  const auto stream = GetPart(part_name);
  if (!stream) return false;
  // A part may be stored in several pieces, each an entry of its own, so their sizes are added up.
  std::uint64_t size = 0;
  for (const auto* entry : opc::FindPartEntries(*mp_impl->zip, part_name))
    size += entry->getUncompressedSize();
  // The size that stands there may be too small.
  constexpr std::uint64_t smallest_block = 128, largest_block = 1 << 20;
  // One byte more than the stated size makes the first read come up short when the size is right,
  // which ends the loop at once: 5000 bytes are read with a block of 5001. The upper limit keeps a
  // false size from claiming much memory.
  const std::size_t block_size = std::clamp(size + 1, smallest_block, largest_block);
  Filters::FilterReader reader(*stream);
  // A block that isn't filled marks the end. What the vector held before is overwritten from the
  // start.
  for (std::size_t end = 0, count = block_size; count == block_size; end += count) {
    bytes.resize(end + block_size);
    count = reader.Read({&bytes[end], block_size});
    // Paid block by block, so that a part that unpacks to far more than it states is noticed on
    // the way and not after the last byte.
    mp_impl->allowance.SpendOnBytes(count);
    bytes.resize(end + count);
  }
  return true;
}

std::vector<std::uint8_t> Package::ReadFont(std::string_view part_name) {
  // What follows the "#" chooses a face within the file and isn't part of the part's name.
  part_name = part_name.substr(0, part_name.find('#'));
  std::vector<std::uint8_t> font;
  if (!ReadPart(part_name, font)) return font;

  const std::string type = ToLowerName(GetContentType(part_name));
  // The second name is what GetContentType returns when the package lists no type for the
  // extension.
  if (type != s_disguised_font && type != "odttf") return font;
  // The key to the font's disguised bytes is its file name, so the directory and the extension are
  // cut off.
  std::string_view guid = part_name.substr(opc::GetPartDirectory(part_name).size());
  guid = guid.substr(0, guid.rfind('.'));
  const bool is_restored = opc::DeobfuscateFont(font, guid);
  FLX_CHECK(is_restored, "Could not restore font " + std::string(part_name));
  return font;
}

std::shared_ptr<const std::vector<std::uint8_t>> Package::GetFontData(std::string_view part_name) {
  using Data = const std::vector<std::uint8_t>;
  // Keyed without the "#" and what follows, so the faces of one file share its bytes. The entry
  // starts with empty data, never null: if reading throws, that empty data stays, and later calls
  // return it without trying again.
  const auto [found, is_new] = mp_impl->font_data.try_emplace(
      ToLowerName(part_name.substr(0, part_name.find('#'))), std::make_shared<Data>());
  if (is_new) {
    found->second = std::make_shared<Data>(ReadFont(part_name));
    mp_impl->allowance.SpendOnKeptBytes(found->second->size());
  }
  return found->second;
}

const XPSFont& Package::GetFont(const std::string& font_uri) {
  // The key keeps the part after "#", since each face is a font of its own. The font is built only
  // when the key is new. Entries of a map don't move, so the reference holds as long as the
  // package does.
  return mp_impl->fonts.try_emplace(ToLowerName(font_uri), *this, font_uri).first->second;
}

std::vector<PackageRelationship> Package::GetRelationships(const std::string& part_name) {
  // Read anew on each call, unlike the package's own relationships.
  return ReadRelationships(GetPart(opc::GetRelationshipsPartName(part_name)), part_name, mp_impl->allowance);
}

std::vector<PackageRelationship> Package::GetRelationshipsByType(std::string_view type) const {
  return FilterByType(mp_impl->relationships, type);
}

// A package is as good without them, or with some of them.
void Package::Impl::ReadCoreProperties(Package& package) {
  const auto found = FilterByType(relationships, s_core_properties_relationship);
  if (found.empty()) return;
  const std::string& name = found.front().target;
  try {
    const auto stream = package.GetPart(name);
    FLX_CHECK(stream, "Could not find core properties " + name);
    // Stored before it is read, so the properties found before a failure remain available.
    core_properties = std::make_unique<CoreProperties>();
    core_properties->Read(*stream, name, allowance);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    // Kept for SetErrorCallback, as nobody can be told during construction.
    core_failure = error;
  }
}

const CoreProperties* Package::GetCoreProperties() const { return mp_impl->core_properties.get(); }

const FixedDocumentSequence& Package::GetSequence() {
  if (!mp_impl->sequence) {
    auto sequence = std::make_unique<FixedDocumentSequence>(*this);
    mp_impl->IndexPages(*sequence);
    // Stored last: once a sequence is there, its pages are indexed. If reading it throws, nothing
    // is stored, and the next call tries again.
    mp_impl->sequence = std::move(sequence);
  }
  return *mp_impl->sequence;
}

void Package::Impl::IndexPages(const FixedDocumentSequence& all_documents) {
  for (const FixedDocument& document : all_documents.GetDocuments()) {
    const std::string document_name = ToLowerName(document.GetPartName());
    // Two documents of 3 and 2 pages get the ranges 1 with 3 and 4 with 2.
    const int first = static_cast<int>(pages.size()) + 1;
    documents.emplace(document_name, PageRange{first, static_cast<int>(document.GetPages().size())});
    for (const PageContent& page : document.GetPages()) {
      pages.push_back(page);
      const int number = static_cast<int>(pages.size());
      // A part that serves as several pages keeps the number of the first, and so does a document
      // that is listed twice.
      page_numbers.emplace(ToLowerName(page.source), number);
      for (const std::string& name : page.link_targets) {
        // Within a document, the last page with the name wins. The map below keeps the first one
        // of the whole package.
        link_targets[{document_name, name}] = number;
        first_link_targets.emplace(name, number);
      }
    }
  }
}

const std::vector<PageContent>& Package::GetPageContents() {
  // Called for its effect, as it fills the page list.
  GetSequence();
  return mp_impl->pages;
}

int Package::GetPageCount() { return static_cast<int>(GetPageContents().size()); }

// Goes by the part's name, not by the position of the entry, and gives 0 for an unknown part.
int Package::GetPageNumber(const PageContent& page) {
  GetSequence();
  const auto found = mp_impl->page_numbers.find(ToLowerName(page.source));
  return found == mp_impl->page_numbers.end() ? 0 : found->second;
}

int Package::FindLinkTarget(std::string_view part_name, std::string_view name) {
  GetSequence();
  return mp_impl->FindPage(ToLowerName(part_name), name);
}

int Package::Impl::FindPage(const std::string& part_name, std::string_view name) const {
  // The named document's own target goes first, then the first target of that name anywhere. Only
  // after both is the name tried as a page number, so a target called "5" wins over page 5.
  const auto target = link_targets.find({part_name, std::string(name)});
  if (target != link_targets.end()) return target->second;
  const auto first_target = first_link_targets.find(name);
  if (first_target != first_link_targets.end()) return first_target->second;

  // A document's pages are counted on their own.
  const int number = ParsePageNumber(name);
  if (const auto document = documents.find(part_name); document != documents.end()) {
    const PageRange& range = document->second;
    // With a document that starts at page 4 and has 2 pages, "2" gives 5. "7" is beyond its end
    // and gives 4, its first page, as does a name that is no number.
    return range.count == 0 ? 0 : range.first + (number <= range.count ? std::max(number, 1) - 1 : 0);
  }
  if (const auto page = page_numbers.find(part_name); page != page_numbers.end()) return page->second;
  // The part is neither a document nor a page, so the number counts through the whole package. 0
  // means not found.
  return number <= static_cast<int>(pages.size()) ? number : 0;
}

const DocumentStructure* Package::GetOutline() {
  // The flag is needed because a null outline is a valid result: without it, a package that has
  // none would be searched on each call.
  if (!mp_impl->is_outline_read) {
    std::unique_ptr<DocumentStructure> outline;
    for (const FixedDocument& document : GetSequence().GetDocuments()) {
      auto structure = document.GetDocumentStructure(*this);
      if (!structure) continue;
      // Worked out before the merge, while both lists still have their own sizes. The current
      // document's entries are still added; it is the documents after it that are left out.
      const bool is_cut_off =
          structure->m_is_cut_off || (outline && outline->m_entries.size() + structure->m_entries.size() >
                                                     DocumentStructure::s_most_entries);
      if (outline) {
        std::move(structure->m_entries.begin(), structure->m_entries.end(),
                  std::back_inserter(outline->m_entries));
      } else {
        outline = std::move(structure);
      }
      if (!is_cut_off) continue;
      ReportError(Common::Exception("outline", __LINE__, __FILE__, "flx::xps::Package::GetOutline",
                                    "The outline is too long and was cut off"));
      break;
    }
    mp_impl->outline = std::move(outline);
    mp_impl->is_outline_read = true;
  }
  return mp_impl->outline.get();
}

std::shared_ptr<const ResourceDictionary> Package::GetResourceDictionary(const std::string& part_name) {
  const std::string key = ToLowerName(part_name);
  if (const auto found = mp_impl->dictionaries.find(key); found != mp_impl->dictionaries.end()) {
    const Impl::Dictionary& known = found->second;
    if (known.failure) throw Common::Exception(*known.failure);
    // A dictionary asked for while it is being read leads back to itself, directly or through
    // others. This check ends the circle.
    FLX_CHECK(known.dictionary, "Remote Resource " + part_name + " refers to itself.");
    return known.dictionary;
  }
  // Comes before the entry is made, so a dictionary refused here isn't marked as failed and can
  // still be loaded from a place that is less deep. With 8 open, a ninth is refused.
  FLX_CHECK(mp_impl->open_dictionary_count < s_deepest_dictionary, "Remote Resources are nested too deep.");

  // The reference has to survive nested calls that add entries of their own, which a std::map
  // allows.
  Impl::Dictionary& known = mp_impl->dictionaries[key];
  try {
    const auto filter = GetPart(part_name);
    FLX_CHECK(filter.get(), "Remote Resource " + part_name + " does not exist.");

    ++mp_impl->open_dictionary_count;
    // Lowers the count when parsing throws as well; otherwise each failure would use up a level
    // for good.
    const Common::ScopeExit close([this] { --mp_impl->open_dictionary_count; });
    auto dictionary = std::make_shared<ResourceDictionary>();
    MarkupContext context(*this);
    context.PushDictionary(*dictionary);
    XPSXMLParser reader(*filter, part_name, &mp_impl->allowance);
    // A part with another root element gives an empty dictionary, not a failure.
    if (reader.Advance() && reader.IsElement(XPSXMLParser::e_markup, "ResourceDictionary"))
      dictionary->ParseDictionary(reader, context);
    known.dictionary = std::move(dictionary);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    // Later requests throw a copy of this and don't read the part again.
    known.failure = error;
    throw;
  }
  return known.dictionary;
}

ColorProfiles& Package::GetColorProfiles() { return mp_impl->profiles; }
PackageAllowance& Package::GetAllowance() { return mp_impl->allowance; }

// Tries a cheap bound first and unpacks only if that isn't enough. Throws when the parts may hold
// more elements than the allowance has room for.
void Package::CheckElementCount(const std::set<std::string>& part_names) {
  std::uint64_t size = 0;
  for (const std::string& name : part_names) {
    for (const auto* entry : opc::FindPartEntries(*mp_impl->zip, name)) size += entry->getCompressedSize();
  }
  // Deflate can't do better, and shorter elements draw nothing.
  constexpr std::uint64_t most_unpacked = 1032, least_element_size = 40;
  // 10,000 packed bytes can't unpack to more than 10,320,000, which makes 258,000 elements at
  // most. If there is room for that many, nothing has to be read.
  if (mp_impl->allowance.HasRoomForElements(size * most_unpacked / least_element_size)) return;
  // One counter for all the parts, since it is their sum that has to fit.
  ElementCounter elements;
  std::vector<std::uint8_t> block(1 << 16);
  for (const std::string& name : part_names) {
    const auto stream = GetPart(name);
    if (!stream) continue;
    Filters::FilterReader reader(*stream);
    for (std::size_t read = block.size(); read == block.size();) {
      read = reader.Read(block);
      elements.Add({block.data(), read});
      // Checked after each block, so the rest of an oversized part is never unpacked.
      FLX_CHECK_AS(Common::BadAllocException, mp_impl->allowance.HasRoomForElements(elements.GetCount()),
                   "The package holds too much for its size");
    }
  }
}

Package::ByteRanges Package::GetPartByteRanges(std::string_view part_name) const {
  const auto& offsets = mp_impl->entry_offsets;
  ByteRanges ranges;
  for (const Filters::zip::FileEntry* const entry : opc::FindPartEntries(*mp_impl->zip, part_name)) {
    const std::uint64_t start = entry->getLocalHeaderOffset();
    // The range runs from the entry's header to the next known offset, and so takes in whatever
    // lies between. With offsets 0, 500 and 1200, the entry at 500 gives a start of 500 and a
    // length of 700. An entry with no offset after it is left out.
    const auto next = std::upper_bound(offsets.begin(), offsets.end(), start);
    if (next != offsets.end()) ranges.emplace_back(start, *next - start);
  }
  return ranges;
}

Package::ByteRanges Package::GetPageByteRanges(int page_number) {
  if (page_number < 1 || page_number > GetPageCount()) return {};
  const std::string& name = GetPageContents()[page_number - 1].source;
  ByteRanges ranges = GetPartByteRanges(name);
  // A page can't be resolved without its relationships, so their part is included.
  const ByteRanges others = GetPartByteRanges(opc::GetRelationshipsPartName(name));
  ranges.insert(ranges.end(), others.begin(), others.end());
  return ranges;
}

// Covers the parts that the page's relationships call required, in either vocabulary. The page's
// own bytes come from GetPageByteRanges.
Package::ByteRanges Package::GetPageResourceByteRanges(int page_number) {
  if (page_number < 1 || page_number > GetPageCount()) return {};
  ByteRanges ranges;
  const auto resources = FilterByType(GetRelationships(GetPageContents()[page_number - 1].source),
                                      xps_1_0.required_resource, open_xps.required_resource);
  for (const PackageRelationship& resource : resources) {
    const ByteRanges others = GetPartByteRanges(resource.target);
    ranges.insert(ranges.end(), others.begin(), others.end());
  }
  return ranges;
}

Package::ByteRanges Package::GetDocumentStructureByteRanges() {
  ByteRanges ranges;
  // Only relationships are read here, not the structures. A document that the sequence lists twice
  // gives its ranges twice.
  for (const FixedDocument& document : GetSequence().GetDocuments()) {
    const ByteRanges others = GetPartByteRanges(document.GetDocumentStructurePartName(*this));
    ranges.insert(ranges.end(), others.begin(), others.end());
  }
  return ranges;
}

}  // namespace flx::xps
