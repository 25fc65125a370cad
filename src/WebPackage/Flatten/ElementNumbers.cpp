/*
 * Numbers a page's elements on a stack of levels, one for each nested form, mask, pattern or
 * glyph, and stops walks that read too much. The numbers in a form follow the form's own, and the
 * level around it goes on after them.
 */
#include "WebPackage/Flatten/ElementNumbers.h"

#include "Common/Exception.h"
#include "PDF/Content/Element.h"

namespace flx::PDF {

bool IsTransparencyGroupForm(const Element& form) {
  bool isolated = false, knockout = false;
  return form.GetFormXObj()->IsTransparencyGroup(isolated, knockout);
}

void ElementNumbers::Restart(bool is_page) { m_levels = {{.has_numbers = is_page}}; }

int ElementNumbers::Count(const Element& element) {
  Level& level = m_levels.back();
  level.form = s_none;
  if (!level.has_numbers) return s_none;
  const int number = level.next++;
  if (element.GetType() == Element::e_form && element.IsOCVisible() && !IsTransparencyGroupForm(element)) {
    level.form = number;
    // A later walk jumps over the content at once: if form 3 holds 4 to 6, the next number here is
    // 7, whether or not the form is entered.
    if (const auto end = m_form_ends.find(number); end != m_form_ends.end()) level.next = end->second;
  }
  return number;
}

void ElementNumbers::Enter(bool is_form) {
  const int form = is_form ? m_levels.back().form : s_none;
  m_levels.push_back({.next = form + 1, .has_numbers = form != s_none});
}

void ElementNumbers::Leave() {
  const Level content = m_levels.back();
  m_levels.pop_back();
  // The first end recorded stays, so a later walk that leaves the form early still goes on with
  // the right number.
  if (content.has_numbers)
    m_levels.back().next = m_form_ends.emplace(m_levels.back().form, content.next).first->second;
}

void WalkBudget::CountElement() {
  m_allowance.SpendOnElements(1);
  FLX_CHECK(!m_allowance.IsUsedUp(), "Document has too many elements for flattener");
}

}  // namespace flx::PDF
