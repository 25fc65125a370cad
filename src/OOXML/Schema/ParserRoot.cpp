#include "OOXML/Schema/ParserRoot.h"

#include <utility>

#include "Filters/Filter.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/TreeBuilder.h"
#include "XML/XMLCallbackParser.h"
#include "ZIP/OPC.h"

namespace flx::OOXML {
namespace {

constexpr std::uint32_t s_slab_size = 16384;

class PartParser final : public XML::XMLCallbackParser {
public:
  PartParser(std::unique_ptr<Filters::Filter> source, SlabAllocator& storage, MemoryBudget& budget)
      : XMLCallbackParser(std::move(source)), m_builder(storage, budget), m_budget(budget) {}

  const CT::tSchemaRoot* Parse() {
    ParseImpl();
    return m_builder.Finish();
  }

private:
  void StartElement(const char* name, const char* const* attributes) override {
    m_builder.StartElement(name, attributes);
  }
  void EndElement(const char* /*name*/) override { m_builder.EndElement(); }
  void CharacterData(std::string_view text) override { m_builder.CharacterData(text); }
  // Packages may have none, and their repetitions would get round the budget.
  void InternalEntity(const char* /*name*/) override {
    FLX_CHECK_AS(OOXMLBadDocxException, false, "The document declares an XML entity");
  }
  void BlockRead(std::size_t size) override { m_budget.Charge(size); }

  TreeBuilder m_builder;
  MemoryBudget& m_budget;
};

}  // namespace

ParserRoot::ParserRoot(FileType type, std::string part_name, std::unique_ptr<Filters::Filter> source,
                       MemoryBudget& budget)
    : m_type(type),
      m_part_name(std::move(part_name)),
      m_storage(s_slab_size),
      mp_root_element(PartParser(std::move(source), m_storage, budget).Parse()) {}

ParserRoot::~ParserRoot() = default;

const CT::Document* WordDoc::GetDocumentElement() const { return GetRootElement()->Child_document(); }

const CT::Styles* StylesParserRoot::GetStylesElement() const { return GetRootElement()->Child_styles(); }

RelsParserRoot::RelsParserRoot(FileType type, std::string part_name, std::unique_ptr<Filters::Filter> source,
                               MemoryBudget& budget)
    : ParserRoot(type, std::move(part_name), std::move(source), budget) {
  const CT::Relationships* const list = GetRootElement()->Child_Relationships();
  if (!list) return;
  for (const ParserBranch* const child : list->Children()) {
    const auto* const relationship = As<CT::Relationship>(child);
    m_relationships.push_back(relationship);
    m_by_id.emplace(relationship->Id, relationship);
  }
}

const CT::Relationship* RelsParserRoot::FindById(std::string_view id) const {
  const auto found = m_by_id.find(id);
  return found == m_by_id.end() ? nullptr : found->second;
}

std::string RelsParserRoot::ResolveTarget(std::string_view directory, const CT::Relationship& relationship) {
  if (relationship.TargetMode == Token::e_External) return {};
  return opc::ResolvePartName(directory, relationship.Target);
}

std::string RelsParserRoot::FindTargetByType(std::string_view directory, std::string_view type_suffix) const {
  for (const CT::Relationship* const relationship : m_relationships) {
    if (!relationship->Type.view().ends_with(type_suffix)) continue;
    if (std::string name = ResolveTarget(directory, *relationship); !name.empty()) return name;
  }
  return {};
}

std::string RelsParserRoot::FindTargetByTypeAndId(std::string_view directory, std::string_view type_suffix,
                                                  std::string_view id) const {
  const CT::Relationship* const relationship = FindById(id);
  if (!relationship || !relationship->Type.view().ends_with(type_suffix)) return {};
  return ResolveTarget(directory, *relationship);
}

}  // namespace flx::OOXML
