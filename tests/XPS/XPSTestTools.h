/*
 * Builds small XPS packages in memory and catches what the code under test writes or throws.
 * OnePage gives the parts of a minimal document, which a test may change before TestPackage zips
 * them and opens the result as a Package. Written and FailureOf turn output and exceptions into
 * strings that can be compared.
 */
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "XPS/Package.h"
#include "ZIP/ArchiveTestTools.h"

namespace flx::xps {

inline constexpr const char* s_page_namespaces =
    "xmlns='http://schemas.microsoft.com/xps/2005/06' "
    "xmlns:x='http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key' ";

inline std::string Relationships(const std::string& relationships) {
  return "<Relationships xmlns='http://schemas.openxmlformats.org/package/2006/relationships'>" +
         relationships + "</Relationships>";
}

inline std::string Relationship(const std::string& type, const std::string& target) {
  return "<Relationship Id='i' Type='" + type + "' Target='" + target + "'/>";
}

// A package with its bytes and all that it reports.
class TestPackage {
public:
  // End returns a reference into a temporary, so m_archive takes a copy. It has to be declared
  // before m_package, which is built on its bytes.
  explicit TestPackage(const std::vector<Filters::zip::Entry>& parts)
      : m_archive(Filters::zip::Archive(parts).End()),
        m_package(std::make_unique<Filters::ExtBufInputFilter>(m_archive.m_bytes)) {
    // The callback holds this, so a TestPackage has to stay where it was built.
    m_package.SetErrorCallback(
        [this](const Common::Exception& error) { m_errors.push_back(error.GetMessage()); });
  }

  Package* operator->() { return &m_package; }
  Package& operator*() { return m_package; }

  std::vector<std::string> m_errors;

private:
  Filters::zip::Archive m_archive;
  Package m_package;
};

// The parts of a document with one page, whose markup has this content.
inline std::vector<Filters::zip::Entry> OnePage(const std::string& content) {
  const std::string namespaces = s_page_namespaces;
  // Each part leads to the next, from the relationships to the page. The order counts, as tests
  // reach the document by index 2 and the page as the last part.
  return {
      {"_rels/.rels", Relationships(Relationship(
                          "http://schemas.microsoft.com/xps/2005/06/fixedrepresentation", "s.fdseq"))},
      {"s.fdseq", "<FixedDocumentSequence " + namespaces +
                      "><DocumentReference Source='d.fdoc'/></FixedDocumentSequence>"},
      {"d.fdoc", "<FixedDocument " + namespaces + "><PageContent Source='Pages/1.fpage'/></FixedDocument>"},
      {"Pages/1.fpage",
       "<FixedPage Width='816' Height='1056' xml:lang='en' " + namespaces + ">" + content + "</FixedPage>"}};
}

inline std::string Written(const std::function<void(Filters::FilterWriter&)>& write) {
  Filters::MemoryFilter buffer(64, false);
  Filters::FilterWriter output(buffer);
  write(output);
  // Without the flush, bytes that the writer still holds would be missing from the buffer.
  output.FlushAll();
  const auto data = buffer.GetData();
  return {data.begin(), data.end()};
}

// Catches Common::Exception only; whatever else is thrown passes through to the test.
template <class Action>
std::string FailureOf(Action action) {
  try {
    action();
  } catch (const Common::Exception& error) {
    return error.GetMessage();
  }
  return "none";
}

}  // namespace flx::xps
