/*
 * Decides which page previews the app holds, at most ten, and gives or takes them through the tile
 * callbacks. A caller gets a page from GetNextPageToRender, makes room for it, renders it and
 * reports the result with OnThumbRendered or OnThumbFailed. The distance to the current page
 * decides both what is rendered next and what is evicted. Each held preview has a stamp of its
 * page, by which ValidateThumbs finds the outdated ones.
 */
#include "PDF/View/Thumbnails/HeldThumbs.h"

#include <algorithm>
#include <cstdlib>

#include "Common/Exception.h"
#include "PDF/Base/DocLock.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

bool ShowsPage(const PageStamp& stamp, const PDFDoc& doc, int page) {
  try {
    return stamp.Matches(doc.GetPage(page));
  } catch (const Common::Exception&) {
    // There is no such page any more.
    return false;
  }
}

}  // namespace

void HeldThumbs::SetCallbacks(const TileCallbacks& callbacks) {
  const std::lock_guard lock(m_mutex);
  m_callbacks = callbacks;
}

bool HeldThumbs::IsFull() const {
  const std::lock_guard lock(m_mutex);
  // The excess counts one preview more than is held: with nine it is 0 and another fits, with ten
  // it is 1.
  return CountExcess() > 0;
}

std::vector<int> HeldThumbs::FindEvictionCandidates(int page, int current_page) const {
  const auto distance = [&](int other) { return std::abs(other - current_page); };
  std::vector<int> pages;
  for (const auto& [other, stamp] : m_held)
    if (distance(other) > distance(page)) pages.push_back(other);
  // Pages start in rising order and ties keep it, so the higher of two equally far pages is last
  // and goes first. With current page 20 and page 22 to be placed, 17 and 23 are candidates, 18 is
  // not, and 23 goes before 17.
  std::stable_sort(pages.begin(), pages.end(), [&](int a, int b) { return distance(a) < distance(b); });
  return pages;
}

int HeldThumbs::GetNextPageToRender(int current_page, int page_count) const {
  if (current_page < 1 || current_page > page_count) return 0;
  const std::lock_guard lock(m_mutex);
  // Looks outward from the current page: from 5 it tries 5, 4, 6, 3, 7. The 64-bit numbers keep
  // the sum from overflowing near the largest int.
  for (std::int64_t distance = 0; distance < page_count; ++distance) {
    for (const std::int64_t number : {current_page - distance, current_page + distance}) {
      const int page = static_cast<int>(number);
      if (number < 1 || number > page_count || m_held.contains(page) || m_failed.contains(page)) continue;
      // Where this one finds no room, no farther one would.
      return CountExcess() <= std::ssize(FindEvictionCandidates(page, current_page)) ? page : 0;
    }
  }
  return 0;
}

bool HeldThumbs::MakeRoomFor(int page, int current_page) {
  const std::lock_guard lock(m_mutex);
  std::vector<int> candidates = FindEvictionCandidates(page, current_page);
  // Decided before anything is removed, so a refusal leaves the app's previews untouched.
  if (CountExcess() > std::ssize(candidates)) return false;
  for (; CountExcess() > 0 && !candidates.empty(); candidates.pop_back()) {
    m_callbacks.Remove(0, 0, candidates.back());
    m_held.erase(candidates.back());
  }
  return CountExcess() <= 0;
}

void HeldThumbs::OnThumbRendered(int page, SDF::Obj* page_obj, const std::uint8_t* pixels, int width,
                                 int height) {
  // Changes to a page that is no object of its own would go unnoticed.
  if (!page_obj->IsIndirect()) return OnThumbFailed(page);
  const std::lock_guard lock(m_mutex);
  // Others may have filled the room during the rendering. The picture is then dropped without
  // counting as failed, so the page can come up again. When full, this also refuses a new picture
  // of a page already held.
  if (CountExcess() > 0) return;
  m_held.insert_or_assign(page, PageStamp(Page(page_obj)));
  m_callbacks.Deliver({.pixels = {pixels, pixels + std::size_t{4} * width * height},
                       .width = width,
                       .height = height,
                       .key = page,
                       .is_finished = true,
                       .is_prefetch = true,
                       .is_first = true,
                       .canvas_width = width,
                       .canvas_height = height,
                       .preview_page = page});
}

void HeldThumbs::OnThumbFailed(int page) {
  const std::lock_guard lock(m_mutex);
  m_failed.insert(page);
}

void HeldThumbs::ValidateThumbs(const PDFDoc& doc) {
  // The document is locked before the mutex, the same order as in OnThumbRendered, whose caller
  // already holds the document. The reverse order could deadlock.
  const DocLock doc_lock(&doc.GetSDFDoc(), false);
  const std::lock_guard lock(m_mutex);
  // A change may have cured what failed, so these pages get another try.
  m_failed.clear();
  for (auto held = m_held.begin(); held != m_held.end();) {
    if (ShowsPage(held->second, doc, held->first)) {
      ++held;
    } else {
      m_callbacks.Remove(0, 0, held->first);
      held = m_held.erase(held);
    }
  }
}

void HeldThumbs::RemoveAllThumbs() {
  const std::lock_guard lock(m_mutex);
  for (const auto& [page, stamp] : m_held) m_callbacks.Remove(0, 0, page);
  m_held.clear();
  m_failed.clear();
}

}  // namespace flx::PDF
