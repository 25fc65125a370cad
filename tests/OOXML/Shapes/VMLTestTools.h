#pragma once
#include <cstddef>
#include <memory>
#include <string>

#include "Common/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {

// The shapes of one picture in a document.
class VMLTree {
public:
  explicit VMLTree(const std::string& elements)
      : m_xml("<document><body><p><r><pict>" + elements + "</pict></r></p></body></document>"),
        m_root(ParserRoot::e_main_document, "part.xml",
               std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(m_xml)), m_budget) {}

  template <class T>
  const T& Get(std::size_t index = 0) const {
    const ParserBranch* picture = m_root.GetRootElement();
    while (picture->GetTypeId() != TypeId::Picture) picture = picture->Children()[0];
    return *As<T>(picture->Children()[index]);
  }

private:
  std::string m_xml;
  MemoryBudget m_budget;
  ParserRoot m_root;
};

}  // namespace flx::OOXML
