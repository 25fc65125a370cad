#pragma once
#include <cstdint>
#include <vector>

#include "SDF/Obj.h"

namespace flx::PDF {

// The marked-content sequences that are open at some place of a content stream.
class MarkedContentStack {
public:
  // The properties are those of the resources if there are any, else the ones written in the content.
  void Push(SDF::OwnedValue tag, SDF::OwnedValue own_properties, SDF::Obj* resource_properties);
  // Does nothing when no sequence is open.
  void Pop();
  void Clear() { m_sequences.clear(); }

  // Of the innermost sequence; null when there is none.
  SDF::Obj* GetTag() const { return m_sequences.empty() ? nullptr : m_sequences.back().tag.get(); }
  SDF::Obj* GetProperties() const { return m_sequences.empty() ? nullptr : m_sequences.back().properties; }
  // Of the innermost sequence that has one, or -1.
  std::int32_t GetMCID() const { return m_sequences.empty() ? -1 : m_sequences.back().mcid; }

private:
  struct Sequence {
    SDF::OwnedValue tag, own_properties;
    SDF::Obj* properties;
    std::int32_t mcid;
  };

  std::vector<Sequence> m_sequences;
};

// What the document's parent tree holds for a page, form or the like: mostly an array of structure elements,
// by MCID. Null when it holds nothing or is damaged.
SDF::Obj* FindStructParents(const SDF::Obj& container);

}  // namespace flx::PDF
