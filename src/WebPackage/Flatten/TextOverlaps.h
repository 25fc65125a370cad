#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {

// Remembers where the text of a page lies, and collects the area in which it has to be looked at pixel by
// pixel. All boxes are normalised and lie on the page.
class TextOverlaps {
public:
  explicit TextOverlaps(const Rect& page_box);

  // A text that comes after all others. Returns its index.
  std::uint32_t Add(const Rect& box);
  // Whether it lies on earlier text.
  bool HasOverlaps(std::uint32_t text) const;
  // The text belongs to the area, with what it lies on, and with what that lies on.
  void Include(std::uint32_t text);
  // So does all text so far that this box meets.
  void IncludeCovered(const Rect& box);

  // The whole page where there are too many overlaps to follow.
  const std::optional<Rect>& GetArea() const { return m_area; }

private:
  struct Text {
    Rect box;
    // The earlier ones that it lies on.
    std::vector<std::uint32_t> overlapped;
    std::uint32_t last_search = 0;
    bool is_included = false;
  };

  template <class Visit>
  void ForEachCell(const Rect& box, Visit visit);
  void Find(const Rect& box);
  void GiveUp();

  Rect m_page_box;
  std::vector<Text> m_texts;
  // The texts in each part of the page, row by row.
  std::vector<std::vector<std::uint32_t>> m_cells;
  std::optional<Rect> m_area;
  bool m_has_given_up = false;
  std::uint32_t m_search = 0;
  std::uint64_t m_entries = 0, m_visits = 0;
  // Kept for their memory.
  std::vector<std::uint32_t> m_found, m_pending;
};

}  // namespace flx::PDF
