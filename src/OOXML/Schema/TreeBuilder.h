#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

namespace flx {
class SlabAllocator;
}

namespace flx::OOXML {
class MemoryBudget;
namespace CT {
struct tSchemaRoot;
}

// Makes the tree of schema elements of one part from the events of its XML parser. What the schema doesn't
// know is left out, and so is a value that can't be read. Throws OOXMLBadDocxException when the elements are
// nested too deeply, or when the tree exceeds the budget.
class TreeBuilder {
public:
  // The tree and its texts live in the storage, which must outlive them.
  TreeBuilder(SlabAllocator& storage, MemoryBudget& budget);
  TreeBuilder(const TreeBuilder&) = delete;
  TreeBuilder& operator=(const TreeBuilder&) = delete;
  ~TreeBuilder();

  // The name is as written, with its prefix. The attributes are names and values in turn, ended by a null
  // name.
  void StartElement(const char* name, const char* const* attributes);
  void EndElement();
  // A text may come in several pieces.
  void CharacterData(std::string_view text);

  // Call once, after the last event.
  const CT::tSchemaRoot* Finish();

private:
  struct State;
  std::unique_ptr<State> mp_state;
};

}  // namespace flx::OOXML
