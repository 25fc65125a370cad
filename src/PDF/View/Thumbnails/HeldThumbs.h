#pragma once
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "PDF/View/Layout/PageStamp.h"
#include "PDF/View/Tiles/Tile.h"

namespace flx::PDF {
class PDFDoc;

// The books on the previews that the app has of the pages around the current one. One of a page that has
// changed goes at once: it may show what was taken out, and needn't get a successor.
//
// Safe to call from any thread. The callbacks come with the mutex held. Empty it before the document goes.
class HeldThumbs {
public:
  static constexpr int s_limit = 10;

  void SetCallbacks(const TileCallbacks& callbacks);
  bool IsFull() const;

  // The nearest page without a preview, the lower one first. 0 when it would take the room of a nearer one.
  int GetNextPageToRender(int current_page, int page_count) const;
  // Evicts the farthest previews until one more fits. False, and none goes, unless they are farther than the
  // page.
  bool MakeRoomFor(int page, int current_page);
  // Hands the app a copy, if there is room. The caller holds the document's lock.
  void OnThumbRendered(int page, SDF::Obj* page_obj, const std::uint8_t* pixels, int width, int height);
  // The page is passed over until the next validation, or it would keep all others waiting.
  void OnThumbFailed(int page);

  // Removes those of pages that have changed or are gone. Locks the document for reading.
  void ValidateThumbs(const PDFDoc& doc);
  void RemoveAllThumbs();

private:
  // Callers of these hold the mutex.
  int CountExcess() const { return static_cast<int>(m_held.size()) + 1 - s_limit; }
  // The farthest last.
  std::vector<int> FindEvictionCandidates(int page, int current_page) const;

  mutable std::mutex m_mutex;
  TileCallbacks m_callbacks;
  std::map<int, PageStamp> m_held;
  std::set<int> m_failed;
};

}  // namespace flx::PDF
