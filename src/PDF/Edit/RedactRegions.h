#pragma once
#include <map>
#include <utility>
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Edit/PlaceIndex.h"

namespace flx::PDF {

enum class Coverage { kept, partial, removed };

// The regions of one page. All rectangles and boxes are normalised.
class RedactRegions {
public:
  // The letters go alone, whatever else is in their places.
  RedactRegions(std::vector<Rect> positives, std::vector<Rect> negatives,
                std::vector<QuadPoint> letters = {});

  bool HasNegatives() const { return !m_negatives.empty(); }
  // A box that isn't finite counts as removed.
  Coverage ClassifyRect(const Rect& box) const;
  // Whether one positive region takes enough of a glyph's box, and whether one negative region holds all of
  // it.
  bool CoversGlyph(const Rect& box) const;
  // The same for regions that are the boxes of glyphs. Those of close lines overlap.
  bool CoversGlyphOfHit(const Rect& box) const;
  bool Spares(const Rect& box) const;
  bool HasLetters() const { return !m_letters.empty(); }
  // Whether the glyph, whose box is in the space of its text, is one of the letters.
  bool IsLetter(const Rect& box, const Common::Matrix2D& to_page) const;
  // What is to go of the box and of a thin margin around it.
  std::vector<Rect> GetRemovedAreas(Rect box) const;

private:
  // Regions between the same two heights, such as the hits of a line, by their left edges.
  struct Row {
    std::vector<Rect> regions = {};
    double widest = 0;
  };
  bool CoversGlyph(const Rect& box, bool must_hold_center) const;
  // Calls visit for all positive regions that may overlap the box, until it returns true.
  template <class Visit>
  bool FindNear(const Rect& box, Visit visit) const;

  // By their lower and upper edges.
  std::map<std::pair<double, double>, Row> m_positives;
  double m_tallest_positive = 0;
  std::vector<Rect> m_negatives;
  std::vector<QuadPoint> m_letters;
  PlaceIndex m_letter_places;
};

bool IsFinite(const Rect& box);

}  // namespace flx::PDF
