#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <vector>

namespace flx::xps {
class DocumentStructure;
class Package;
struct PackageRelationship;

// A document's entry for one of its pages.
struct PageContent {
  std::string source;  // the page's part
  double width = 0;    // 0 when it isn't given
  double height = 0;
  std::vector<std::string> link_targets;
};

class FixedDocument {
public:
  // Throws when the part is no document. Pages that can't be read are told to the package's callback.
  FixedDocument(Package& package, std::string part_name);

  const std::string& GetPartName() const { return m_part_name; }
  const std::vector<PageContent>& GetPages() const { return m_pages; }
  std::size_t GetTargetCount() const { return m_target_count; }
  std::vector<PackageRelationship> GetRestrictedFonts(Package& package) const;
  // Empty when the document has none.
  std::string GetDocumentStructurePartName(Package& package) const;
  // Null when there is none that can be read.
  std::unique_ptr<DocumentStructure> GetDocumentStructure(Package& package) const;

private:
  std::string m_part_name;
  std::vector<PageContent> m_pages;
  std::size_t m_target_count = 0;
};

// The documents of a package that can be read.
class FixedDocumentSequence {
public:
  // Throws when there is no page.
  explicit FixedDocumentSequence(Package& package);

  const std::string& GetPartName() const { return m_part_name; }
  bool IsOpenXPS() const { return m_is_open_xps; }
  const std::vector<FixedDocument>& GetDocuments() const { return m_documents; }

private:
  std::string m_part_name;
  bool m_is_open_xps = false;
  std::vector<FixedDocument> m_documents;
};

}  // namespace flx::xps
