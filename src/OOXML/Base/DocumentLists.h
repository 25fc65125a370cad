#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

#include "OOXML/Base/FlowProperties.h"

namespace flx::OOXML {
class ConversionContext;
class OOXMLElementGetter;

inline constexpr std::int32_t s_deepest_list_level = 8;

// A numbering with the definition that it refers to. Both may be missing.
struct NumberingRef {
  NumberingRef() = default;
  NumberingRef(const OOXMLElementGetter& getter, std::int32_t num_id);

  std::int32_t num_id = 0;
  const CT::Num* mp_num = nullptr;
  // 0 when there is none.
  std::int32_t abstract_num_id = 0;
  const CT::AbstractNum* mp_abstract_num = nullptr;
};

// The levels of a numbering. Its definition may refer to that of a numbering style.
class ListDefinition {
public:
  ListDefinition(const OOXMLElementGetter& getter, std::int32_t num_id);

  bool IsList() const { return m_definition.mp_num != nullptr; }
  // Lists with the same one count together.
  std::int32_t GetAbstractNumId() const { return m_definition.abstract_num_id; }
  bool HasOneLevel() const;
  // The numbering's own one before that of its definition, and else the nearest one above. Null when there is
  // none.
  const CT::Lvl* FindLevel(std::int32_t level) const;
  // Where the numbering lets the level begin, if it says so.
  std::optional<std::int32_t> FindStartOverride(std::int32_t level) const;

private:
  const CT::NumLvl* FindOverride(const NumberingRef& numbering, std::int32_t level) const;

  NumberingRef m_definition;
  std::optional<NumberingRef> m_linked_definition;
};

// How far the lists of the document have counted.
struct ListCounters {
  // For each abstract numbering, by level. A level that isn't set starts anew.
  std::map<std::int32_t, std::array<std::optional<std::int32_t>, 9>> m_levels;
  // The numberings whose own start was used.
  std::set<std::int32_t> m_started;
};

// The lists of the document. `GetState` of the context gives them.
class DocumentLists {
public:
  explicit DocumentLists(ConversionContext& context) : m_context(context) {}

  // Null when the paragraph isn't in a list. Neither of them needs to be given.
  const FlowListLevelProperties* FindLevel(std::optional<std::int32_t> num_id,
                                           std::optional<std::int32_t> level);
  // Puts the properties of the level's paragraphs over the others.
  void ApplyLevelTo(std::optional<std::int32_t> num_id, std::optional<std::int32_t> level,
                    FlowParagraphProperties& into);

  // Counts the next item, and returns the bullet or number before it, without the suffix. The item is in a
  // list.
  std::string CountItem(std::int32_t num_id, std::optional<std::int32_t> level);
  // A header counts in a copy, so that it doesn't change the numbers of the body.
  ListCounters& Counters() { return m_counters; }

private:
  const ListDefinition& GetDefinition(std::int32_t num_id);
  const FlowListLevelProperties& GetLevel(std::int32_t num_id, std::int32_t level);
  FlowListLevelProperties ReadLevel(const ListDefinition& definition, std::int32_t level) const;

  ConversionContext& m_context;
  std::unordered_map<std::int32_t, ListDefinition> m_definitions;
  std::map<std::pair<std::int32_t, std::int32_t>, FlowListLevelProperties> m_levels;
  ListCounters m_counters;
};

}  // namespace flx::OOXML
