#pragma once
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "PDF/Content/Read/ContentAllowance.h"

namespace flx::PDF {
class Element;

// Its content has no numbers, and is drawn and kept as one.
bool IsTransparencyGroupForm(const Element& form);

// The numbers by which all walks over a page, and the renderer, name its elements: in the order of reading,
// from 0. What stands in a form has numbers too, unless the form is a transparency group or hidden.
//
// The first walk has to read every form that has numbers to its end. Those after it may pass over forms, or
// leave them early.
class ElementNumbers {
public:
  static constexpr int s_none = -1;

  // Before each walk. What doesn't start at the page has no numbers.
  void Restart(bool is_page = true);
  // For each element that the reader delivers.
  int Count(const Element& element);
  // Around each form, mask, pattern and glyph that is read.
  void Enter(bool is_form);
  void Leave();
  // At the end of the first walk: how many there are.
  int GetTotal() const { return m_levels.front().next; }

private:
  struct Level {
    int next = 0;
    // That of the last element, if it is a form whose content has numbers.
    int form = s_none;
    bool has_numbers = false;
  };

  std::vector<Level> m_levels{{.has_numbers = true}};
  // For each form, the number after those of its content.
  std::unordered_map<int, int> m_form_ends;
};

// For the walks over the pages of a document, one after another. A page that is too much to read throws.
class WalkBudget {
public:
  // Before each walk.
  void Restart(const SDF::Obj* page) { m_allowance.Restart(page); }
  // The renderer has numbers for no more elements, wherever they lie.
  void CountElement();
  void CountStream(const SDF::Obj* stream) { m_allowance.Enter(stream); }

private:
  ContentAllowance m_allowance;
};

}  // namespace flx::PDF
