#include "OOXML/Package/DOCXFile.h"

#include <utility>

#include "Filters/FilterReader.h"
#include "OOXML/Schema/Schema.h"
#include "ZIP/FileEntry.h"
#include "ZIP/OPC.h"
#include "ZIP/ZipFile.h"

namespace flx::OOXML {
namespace {

std::unique_ptr<Filters::AbstractPackage> OpenPackage(std::unique_ptr<Filters::Filter> source) {
  try {
    DocxFile::CheckFileHeader(*source);
    return std::make_unique<Filters::zip::ZipFile>(std::move(source));
  } catch (const Common::Exception& e) {
    throw OOXMLBadDocxException(e.GetCondition().c_str(), e.GetLine(), e.GetSourceFile().c_str(),
                                e.GetFunction().c_str(), e.GetMessage().c_str());
  }
}

std::uint64_t GetStoredSize(const Filters::AbstractPackage& package) {
  const auto* const archive = dynamic_cast<const Filters::zip::ZipFile*>(&package);
  return archive ? archive->GetDirectoryOffset() : 0;
}

template <class Root>
const Root* Downcast(const ParserRoot* root) {
  return static_cast<const Root*>(root);
}

}  // namespace

DocxFile::DocxFile(std::unique_ptr<Filters::Filter> source) : DocxFile(OpenPackage(std::move(source))) {}

DocxFile::DocxFile(std::unique_ptr<Filters::AbstractPackage> package)
    : mp_package(std::move(package)), m_budget(GetStoredSize(*mp_package)) {}

DocxFile::~DocxFile() = default;

void DocxFile::CheckFileHeader(Filters::Filter& source) {
  FLX_CHECK_AS(OOXMLBadDocxException, source.Size() > 2, "source is too small to be a valid OOXML package");
  const std::uint8_t first = source.Begin()[0], second = source.Begin()[1];
  FLX_CHECK_AS(OOXMLBadDocxException, first == 'P' && second == 'K', "source has an invalid file header");
}

const ParserRoot* DocxFile::Load(const std::string& part_name, ParserRoot::FileType type) {
  if (part_name.empty()) return nullptr;
  std::unique_ptr<const ParserRoot>& part = m_loaded_parts[Filters::zip::ToLowerName(part_name)];
  if (!part) {
    auto stream = opc::OpenPart(*mp_package, part_name);
    if (!stream) return nullptr;
    switch (type) {
      case ParserRoot::e_main_document:
        part = std::make_unique<WordDoc>(type, part_name, std::move(stream), m_budget);
        break;
      case ParserRoot::e_styles:
        part = std::make_unique<StylesParserRoot>(type, part_name, std::move(stream), m_budget);
        break;
      case ParserRoot::e_relationships:
        part = std::make_unique<RelsParserRoot>(type, part_name, std::move(stream), m_budget);
        break;
      default:
        part = std::make_unique<ParserRoot>(type, part_name, std::move(stream), m_budget);
    }
  }
  return part->GetFileType() == type ? part.get() : nullptr;
}

const RelsParserRoot* DocxFile::GetRelationships(std::string_view part_name) {
  return Downcast<RelsParserRoot>(
      Load(opc::GetRelationshipsPartName(part_name), ParserRoot::e_relationships));
}

const RelsParserRoot* DocxFile::GetRelationshipsOf(const ParserRoot& root) {
  return GetRelationships(root.GetPartName());
}

const WordDoc* DocxFile::GetMainDocument() {
  const RelsParserRoot* const relationships = GetRelationships({});
  if (!relationships) return nullptr;
  return Downcast<WordDoc>(
      Load(relationships->FindTargetByType({}, "/officeDocument"), ParserRoot::e_main_document));
}

const ExtendedPropsParserRoot* DocxFile::GetExtendedProperties() {
  const RelsParserRoot* const relationships = GetRelationships({});
  if (!relationships) return nullptr;
  std::string name = relationships->FindTargetByType({}, "/extended-properties");
  // So the strict form of the standard calls it.
  if (name.empty()) name = relationships->FindTargetByType({}, "/extendedProperties");
  return Load(name, ParserRoot::e_extended_props);
}

const ParserRoot* DocxFile::LoadDocumentPart(std::string_view type_suffix, ParserRoot::FileType type) {
  const WordDoc* const document = GetMainDocument();
  const RelsParserRoot* const relationships = document ? GetRelationshipsOf(*document) : nullptr;
  if (!relationships) return nullptr;
  return Load(relationships->FindTargetByType(opc::GetPartDirectory(document->GetPartName()), type_suffix),
              type);
}

const StylesParserRoot* DocxFile::GetStyles() {
  return Downcast<StylesParserRoot>(LoadDocumentPart("/styles", ParserRoot::e_styles));
}
const NumberingParserRoot* DocxFile::GetNumbering() {
  return LoadDocumentPart("/numbering", ParserRoot::e_numbering);
}
const ThemeParserRoot* DocxFile::GetTheme() { return LoadDocumentPart("/theme", ParserRoot::e_theme); }
const SettingsParserRoot* DocxFile::GetSettings() {
  return LoadDocumentPart("/settings", ParserRoot::e_settings);
}
const FontTableParserRoot* DocxFile::GetFontTable() {
  return LoadDocumentPart("/fontTable", ParserRoot::e_font_table);
}

const HdrFtrParserRoot* DocxFile::DocumentHdrFtrPart(std::string_view id, std::string_view type) {
  FLX_CHECK(type == KnownFileTypes::kHeader || type == KnownFileTypes::kFooter, "Invalid Header/Footer type");
  const WordDoc* const document = GetMainDocument();
  const RelsParserRoot* const relationships = document ? GetRelationshipsOf(*document) : nullptr;
  if (!relationships) return nullptr;
  return Load(relationships->FindTargetByTypeAndId(opc::GetPartDirectory(document->GetPartName()), type, id),
              ParserRoot::e_header_footer);
}

std::string_view DocxFile::GetRelationshipTarget(const ParserRoot& root, std::string_view id) {
  const RelsParserRoot* const relationships = GetRelationshipsOf(root);
  const CT::Relationship* const relationship = relationships ? relationships->FindById(id) : nullptr;
  return relationship ? relationship->Target.view() : std::string_view();
}

std::string DocxFile::GetRelatedPartName(const ParserRoot& root, std::string_view id) {
  const RelsParserRoot* const relationships = GetRelationshipsOf(root);
  const CT::Relationship* const relationship = relationships ? relationships->FindById(id) : nullptr;
  if (!relationship) return {};
  // Some programs write targets as if they counted from the package's root.
  for (const std::string_view directory : {opc::GetPartDirectory(root.GetPartName()), std::string_view()}) {
    std::string name = RelsParserRoot::ResolveTarget(directory, *relationship);
    if (!name.empty() && opc::HasPart(*mp_package, name)) return name;
  }
  return {};
}

std::unique_ptr<Filters::Filter> DocxFile::OpenRelatedPart(const ParserRoot& root, std::string_view id) {
  const std::string name = GetRelatedPartName(root, id);
  return name.empty() ? nullptr : opc::OpenPart(*mp_package, name);
}

std::unique_ptr<std::vector<std::uint8_t>> DocxFile::ReadRelatedPart(const ParserRoot& root,
                                                                     std::string_view id) {
  const auto stream = OpenRelatedPart(root, id);
  if (!stream) return nullptr;
  auto bytes = std::make_unique<std::vector<std::uint8_t>>();
  while (const std::uint64_t size = stream->Size()) {
    m_budget.Charge(size);
    const std::uint8_t* const window = stream->Begin();
    bytes->insert(bytes->end(), window, window + size);
    stream->Consume(size);
  }
  return bytes;
}

}  // namespace flx::OOXML
