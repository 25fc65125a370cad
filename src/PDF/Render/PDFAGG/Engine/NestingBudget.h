#pragma once
#include <cstdint>
#include <unordered_set>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// Ten forms that each draw the next ten times are ten billion. This bounds what a job spends on content that
// it has drawn before, the more the deeper it lies: honest pages use their millions of symbols near the top,
// and keep them small.
class NestingBudget {
public:
  void Reset(std::uint64_t output_pixels);

  // Whether the form, glyph, mask or cell counts against the budget: it is deep, and no longer new.
  bool Counts(const SDF::Obj* content, int depth) { return depth > 1 && !m_seen.insert(content).second; }
  void Spend(int depth, std::uint64_t painted_pixels);
  bool IsSpent() const;

private:
  std::unordered_set<const SDF::Obj*> m_seen;
  std::uint64_t m_page_pixels = 1;
  // In pages painted whole.
  double m_spent = 0;
};

}  // namespace flx::PDF
