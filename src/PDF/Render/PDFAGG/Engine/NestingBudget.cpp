#include "PDF/Render/PDFAGG/Engine/NestingBudget.h"

#include <algorithm>

namespace flx::PDF {

namespace {

constexpr double s_budget = 2000, s_cost_of_element = 1.0 / 10'000;
// A thumbnail may show as much as a page does.
constexpr std::uint64_t s_least_page_pixels = 2'000'000;

}  // namespace

void NestingBudget::Reset(std::uint64_t output_pixels) {
  m_seen.clear();
  m_page_pixels = std::max(output_pixels, s_least_page_pixels);
  m_spent = 0;
}

void NestingBudget::Spend(int depth, std::uint64_t painted_pixels) {
  m_spent += depth * (s_cost_of_element + static_cast<double>(painted_pixels) / m_page_pixels);
}

bool NestingBudget::IsSpent() const { return m_spent > s_budget; }

}  // namespace flx::PDF
