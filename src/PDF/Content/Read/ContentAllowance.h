#pragma once
#include <cstdint>
#include <unordered_set>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// Ten forms that each draw the next ten times are ten billion, and a document can have many pages of them.
// This bounds the time that forms, patterns, glyphs, masks and images take together, page by page: for all
// who draw a page, read it or write it anew. It counts in units of some tenth of a microsecond.
//
// A file of a kilobyte gets some seconds. Honest ones name each symbol that they draw, so content has more
// room the more the file stores of it. Plots of half a million markers take a sixth of theirs.
class ContentAllowance {
public:
  // Before each page. One that was too much leaves a quarter of the room to those after it.
  void Restart(const SDF::Obj* page = nullptr);
  // For the content of a page or stream, which may be null.
  void AddRoomFor(const SDF::Obj* container);
  // For a form, pattern, glyph or mask, each time that it is read.
  void Enter(const SDF::Obj* stream);
  void Spend(double time);
  // For elements inside of those. What lies right on the page is no longer than the file allows.
  void SpendOnElements(std::uint64_t count) { Spend(10.0 * static_cast<double>(count)); }

  double GetSpent() const { return m_spent; }
  bool IsUsedUp() const { return m_is_used_up; }

private:
  double m_usual_room = 30'000'000, m_room = m_usual_room, m_spent = 0;
  bool m_is_used_up = false;
  // Those that have got their room, and the last of them.
  std::unordered_set<const SDF::Obj*> m_seen;
  const SDF::Obj* mp_last = nullptr;
};

}  // namespace flx::PDF
