/*
 * Follows the package's start relationship to the sequence part, from there to each document, and
 * collects the documents' page entries without opening the pages. Both the loops and the single
 * entries run inside ReportFailure: a bad entry is reported and skipped, while markup that breaks
 * ends its loop and keeps what was read before. A used-up allowance passes through quietly and
 * becomes one error at the end of the sequence's constructor.
 */
#include "XPS/FixedDocumentSequence.h"

#include <map>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "XPS/DocumentStructure.h"
#include "XPS/Namespaces.h"
#include "XPS/Package.h"
#include "XPS/PackageAllowance.h"
#include "XPS/URI.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Both loops move the same reader: the inner one walks the children of the element on which the
// outer one stands. Targets without a name are left out, and repeated names are kept.
std::vector<std::string> ReadLinkTargets(XPSXMLParser& reader) {
  std::vector<std::string> names;
  for (ChildElements children(reader); children.Next();) {
    if (!reader.IsElement(XPSXMLParser::e_markup, "PageContent.LinkTargets")) continue;
    for (ChildElements targets(reader); targets.Next();) {
      const char* const name = reader.GetAttribute("Name");
      if (name && reader.IsElement(XPSXMLParser::e_markup, "LinkTarget")) names.emplace_back(name);
    }
  }
  return names;
}

// What is damaged costs only itself.
template <class Action>
void ReportFailure(Package& package, Action action) {
  // A real lack of memory goes on to the caller. One that comes with a used-up allowance ends here
  // unreported, so code that calls this has to look at IsUsedUp afterwards, as the sequence's
  // constructor does.
  try {
    action();
  } catch (const Common::BadAllocException&) {
    // Whoever reads the sequence says that in words of its own.
    if (!package.GetAllowance().IsUsedUp()) throw;
  } catch (const Common::Exception& error) {
    package.ReportError(error);
  }
}

}  // namespace

FixedDocument::FixedDocument(Package& package, std::string part_name) : m_part_name(std::move(part_name)) {
  const auto stream = package.GetPart(m_part_name);
  FLX_CHECK(stream, "Could not find document " + m_part_name);
  PackageAllowance& allowance = package.GetAllowance();
  XPSXMLParser reader(*stream, m_part_name, &allowance);
  const bool is_document = reader.Advance() && reader.IsElement(XPSXMLParser::e_markup, "FixedDocument");
  FLX_CHECK(is_document, m_part_name + " is not a FixedDocument");

  const auto read_page = [&] {
    const char* const ps = reader.GetAttribute("Source");
    FLX_CHECK(ps, "PageContent missing required attribute Source.");
    allowance.SpendOnPages(1);
    // Built aside and added last, so an entry that fails halfway leaves no partial page behind.
    PageContent page;
    page.source = ResolvePartName(m_part_name, ps);
    page.width = ParseNumber(reader.GetAttribute("Width"));
    page.height = ParseNumber(reader.GetAttribute("Height"));
    page.link_targets = ReadLinkTargets(reader);
    m_target_count += page.link_targets.size();
    m_pages.push_back(std::move(page));
  };
  // The pages before a broken place stay.
  ReportFailure(package, [&] {
    for (ChildElements children(reader); children.Next();) {
      if (reader.IsElement(XPSXMLParser::e_markup, "PageContent")) ReportFailure(package, read_page);
    }
  });
}

std::vector<PackageRelationship> FixedDocument::GetRestrictedFonts(Package& package) const {
  return FilterByType(package.GetRelationships(m_part_name), xps_1_0.restricted_font,
                      open_xps.restricted_font);
}

std::string FixedDocument::GetDocumentStructurePartName(Package& package) const {
  const auto structures = FilterByType(package.GetRelationships(m_part_name), xps_1_0.document_structure,
                                       open_xps.document_structure);
  return structures.empty() ? "" : structures.front().target;
}

std::unique_ptr<DocumentStructure> FixedDocument::GetDocumentStructure(Package& package) const {
  try {
    const std::string name = GetDocumentStructurePartName(package);
    // A document without a structure, or one whose part is absent, gives null without a report.
    // Only a failure while reading is reported.
    const auto stream = name.empty() ? nullptr : package.GetPart(name);
    return stream ? std::make_unique<DocumentStructure>(package, *stream, name) : nullptr;
  } catch (const Common::Exception& error) {
    package.ReportError(error);
    return nullptr;
  }
}

FixedDocumentSequence::FixedDocumentSequence(Package& package) {
  auto rels = package.GetRelationshipsByType(xps_1_0.fixed_representation);
  // Exactly one relationship counts. With none or several of the first kind, the second kind is
  // tried, and that one has to be single too.
  if (rels.size() != 1) {
    m_is_open_xps = true;
    rels = package.GetRelationshipsByType(open_xps.fixed_representation);
  }
  FLX_CHECK(rels.size() == 1, "Unable to read the document.");
  m_part_name = rels.front().target;

  const auto stream = package.GetPart(m_part_name);
  FLX_CHECK(stream, "Document does not contain a FixedDocumentSequence.");
  PackageAllowance& allowance = package.GetAllowance();
  XPSXMLParser reader(*stream, m_part_name, &allowance);
  const bool is_sequence =
      reader.Advance() && reader.IsElement(XPSXMLParser::e_markup, "FixedDocumentSequence");
  FLX_CHECK(is_sequence, "Document does not contain a FixedDocumentSequence.");

  std::size_t page_count = 0;
  // Each is read once, however often it is referred to. Null when that failed.
  std::map<std::string, std::unique_ptr<FixedDocument>> known;
  const auto read_document = [&] {
    const char* const source = reader.GetAttribute("Source");
    // The first word is meant to be spelled so.
    FLX_CHECK(source, "DocumentRefernce missing required attribute Source.");
    const std::string name = ResolvePartName(m_part_name, source);
    // The entry goes in as null before the document is read. If reading throws, the null stays, so
    // later references to the same part return quietly and the failure is reported once.
    const auto [document, is_new] = known.try_emplace(name);
    if (is_new) document->second = std::make_unique<FixedDocument>(package, name);
    if (!document->second) return;
    const std::size_t count = document->second->GetPages().size();
    // The first reading has already paid for each page. A repeated reference parses nothing but
    // copies the whole document, so pages and targets are paid for again: 100 pages with 20
    // targets cost 120.
    if (!is_new) allowance.SpendOnPages(count + document->second->GetTargetCount());
    m_documents.push_back(*document->second);
    page_count += count;
  };
  ReportFailure(package, [&] {
    for (ChildElements children(reader); children.Next();) {
      if (reader.IsElement(XPSXMLParser::e_markup, "DocumentReference"))
        ReportFailure(package, read_document);
    }
  });
  // Stands before the page count, because an allowance that runs out before the first page would
  // otherwise be told as a document without pages.
  FLX_CHECK(!allowance.IsUsedUp(), "Document has too many pages.");
  FLX_CHECK(page_count > 0, "Document does not contain any pages.");
}

}  // namespace flx::xps
