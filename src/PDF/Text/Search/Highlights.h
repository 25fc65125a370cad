#pragma once
#include <atomic>
#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Base/QuadPoint.h"

namespace flx::Filters {
class FilterWriter;
}

namespace flx::PDF {
class ContentIndex;
class PDFDoc;

// A stretch of one line.
struct HighlightQuad {
  int page = 0;
  std::u16string text;
  QuadPoint quad;
};

// Pieces of a document's text that are to be marked, such as the hits of a search:
//
//   for (highlights.Begin(doc); highlights.HasCurrent(); highlights.Next())
//     for (const QuadPoint& quad : highlights.GetCurrentQuads()) Mark(highlights.GetCurrentPage(), quad);
//
// For one thread at a time. A copy goes on from the same entry.
class Highlights {
public:
  // The position and the length count the bytes of the strings that the page shows.
  struct Entry {
    auto operator<=>(const Entry&) const = default;
    std::int32_t page = 0, position = 0, length = 0;
  };

  void Add(const Entry& entry) { m_entries.insert(entry); }
  void Add(const Highlights& other) { m_entries.insert(other.m_entries.begin(), other.m_entries.end()); }
  void Clear();
  const std::set<Entry>& GetEntries() const { return m_entries; }

  // The document must last while the entries are walked.
  void Begin(const PDFDoc& doc);
  bool HasCurrent() const { return m_current.has_value(); }
  void Next();
  void GoToEnd() { m_current.reset(); }
  // 0 after the last entry.
  int GetCurrentPage() const { return m_current ? m_current->page : 0; }
  // Valid until the next call. None for an entry that lies beside the document.
  std::span<const QuadPoint> GetCurrentQuads();
  // Those of all entries. Neighbours on one line are joined.
  void GetQuadRecords(const PDFDoc& doc, std::vector<HighlightQuad>& records) const;
  // Until the next Begin, stops the extraction that quadrilaterals need. May be null.
  void SetCancelFlag(const std::atomic<bool>* cancel) { mp_cancel = cancel; }
  // Spares that extraction for one page.
  void SetPageText(std::shared_ptr<const ContentIndex> text) { mp_borrowed = std::move(text); }

  // Takes the text of such a file in place of its path too.
  void Load(const UString& path);
  void Load(std::span<const std::uint8_t> file);
  void Save(const UString& path) const;
  void Save(Filters::FilterWriter& out) const;

private:
  std::set<Entry> m_entries;
  std::optional<Entry> m_current;
  const PDFDoc* mp_doc = nullptr;
  const std::atomic<bool>* mp_cancel = nullptr;
  std::shared_ptr<const ContentIndex> mp_borrowed, mp_extracted;
  std::vector<QuadPoint> m_quads;
};

}  // namespace flx::PDF
