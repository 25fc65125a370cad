#pragma once
#include <span>
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Edit/PlaceIndex.h"

namespace flx::PDF {
class Element;

// The text that lies unseen over or beneath the words of a scan. It tells only roughly where they are:
// programs stretch each word together with the blank behind it over the width of the printed one. Their fonts
// often have no room for what reaches below the line, or claim that of the line above.
class HiddenWords {
public:
  void Add(const Element& text);
  // Leaves only the letters that images hide, of those that were added before them.
  void Cover(const Rect& image);
  void RemoveUncovered();
  // Has the regions, which are the boxes of hits, cover what is printed there, and no more.
  void Fit(std::span<Rect> regions);

private:
  struct Letter {
    // Above the line, but in vertical writing all of it.
    QuadPoint quad;
    // Of the printed letter, in parts of its font's size.
    double usual_width;
    bool is_blank, is_vertical, is_covered = false;
    // Of the letters before it in its word.
    double width_before = 0;
    std::size_t word = 0;
  };

  struct Word {
    std::size_t first, last;
    double usual_width, room_behind;
  };

  // Along the line, from the start of a letter.
  struct Extent {
    double start, end;
  };

  bool IsNextInWord(std::size_t before, std::size_t after) const;
  double FindRoomBehind(std::size_t last) const;
  void FindWords();
  Extent FindPrintedExtent(const Letter& letter) const;
  double FindLineDistance(const QuadPoint& letter, const PlaceIndex& starts) const;
  QuadPoint GetPrintedQuad(const Letter& letter) const;
  Rect GetPrintedBox(const Letter& letter, const PlaceIndex& starts) const;

  // In the order of the content.
  std::vector<Letter> m_letters;
  std::vector<Word> m_words;
};

}  // namespace flx::PDF
