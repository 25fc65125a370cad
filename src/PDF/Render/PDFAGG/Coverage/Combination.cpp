/*
 * Merges two shapes row by row, reading both only forwards. NextRow lets SeekRow find a row that
 * can matter, then Combine walks both span lists from left to right and cuts them into pieces that
 * lie in one shape or in both. Lone pieces are kept or dropped as the operation says, and shared
 * ones go through its formula. Rewind has to come before the first row, as it sets the bounds and
 * sizes the buffer. The spans of a row hold only until the next one is made, since the buffers are
 * reused.
 */
#include "PDF/Render/PDFAGG/Coverage/Combination.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

namespace flx::PDF {
namespace {

constexpr int s_full = 255, s_full_squared = s_full * s_full;

// A product with a full cover is exact, so that a shape passes the inside of a clip unchanged.
int Intersect(int a, int b) { return a == s_full || b == s_full ? std::min(a, b) : a * b >> 8; }

// Covers 200 and 100 give 200 * 155 >> 8 = 121. Without the test for 0, the shift would darken
// untouched pixels, 200 to 199.
int Subtract(int a, int b) { return b == 0 ? a : a * (s_full - b) >> 8; }

int Unite(int a, int b) {
  if (a == 0 || b == 0 || a == s_full || b == s_full) return std::max(a, b);
  // Two covers of 128 give (65025 - 127 * 127) >> 8 = 191.
  return (s_full_squared - (s_full - a) * (s_full - b)) >> 8;
}

// Folds back above full: 200 and 100 add up to 300 and give 210.
int XorLinear(int a, int b) { return a + b > s_full ? 2 * s_full - a - b : a + b; }

int XorSaddle(int a, int b) {
  if (a == 0 || b == 0) return a + b;
  // The rounding below would leave 5 here instead of 0.
  if (a * b == s_full_squared) return 0;
  const auto without = [&](int cover) { return std::max(s_full_squared - 256 * cover + a * b, 0) >> 8; };
  return s_full - (without(a) * without(b) >> 8);
}

int XorAbsDiff(int a, int b) { return std::abs(a - b); }

template <int (*formula)(int, int)>
void CombineCovers(const Span& a, const Span& b, int count, std::uint8_t* result) {
  for (int i = 0; i < count; ++i) {
    result[i] = formula(a.covers ? a.covers[i] : a.cover, b.covers ? b.covers[i] : b.cover);
  }
}

int EndOf(const Span& span) { return span.x + span.len; }

bool IsFull(const Span& span) { return !span.covers && span.cover == s_full; }

// Hands out the spans of a row piece by piece.
class SpanCursor {
public:
  explicit SpanCursor(std::span<const Span> spans) : m_rest(spans) { Load(); }

  bool AtEnd() const { return m_span.x == INT_MAX; }
  int x() const { return m_span.x; }
  int end() const { return EndOf(m_span); }

  // The current span up to `limit` at most.
  Span Take(int limit) {
    Span piece = m_span;
    if (limit >= end()) {
      Load();
      return piece;
    }
    piece.len = limit - piece.x;
    m_span = {limit, m_span.len - piece.len, m_span.covers ? m_span.covers + piece.len : nullptr,
              m_span.cover};
    return piece;
  }

private:
  void Load() {
    // The end mark lies right of every real span, so the other cursor's span comes first without a
    // special case. Its length of 0 keeps end() from overflowing.
    m_span = m_rest.empty() ? Span{INT_MAX, 0, nullptr, 0} : m_rest.front();
    if (!m_rest.empty()) m_rest = m_rest.subspan(1);
  }

  std::span<const Span> m_rest;
  Span m_span{};
};

// Those that reach beyond x.
std::span<const Span> SpansFrom(std::span<const Span> spans, int x) {
  // The binary search needs spans sorted from left to right.
  return {
      std::partition_point(spans.begin(), spans.end(), [x](const Span& span) { return EndOf(span) <= x; }),
      spans.end()};
}

}  // namespace

struct Combination::Operation {
  bool IsIntersection() const { return !keeps_a; }

  void (*combine)(const Span& a, const Span& b, int count, std::uint8_t* result);
  bool keeps_a, keeps_b;  // where the other shape is not
};

void Combination::Reset(ClipOp op, ICoverage& a, ICoverage& b) {
  // In the order of ClipOp. The last operator has no entry, as it is turned into a_minus_b with
  // the shapes swapped.
  static constexpr Operation operations[] = {
      {CombineCovers<Unite>, true, true},      {CombineCovers<Intersect>, false, false},
      {CombineCovers<XorLinear>, true, true},  {CombineCovers<XorSaddle>, true, true},
      {CombineCovers<XorAbsDiff>, true, true}, {CombineCovers<Subtract>, true, false},
  };
  if (op == sbool_b_minus_a) return Reset(sbool_a_minus_b, b, a);
  mp_operation = &operations[op];
  m_a.shape = &a;
  m_b.shape = &b;
}

IntBox Combination::Rewind() {
  const IntBox a = m_a.shape->Rewind(), b = m_b.shape->Rewind();
  m_bounds = mp_operation->IsIntersection() ? Intersection(a, b) : mp_operation->keeps_b ? Union(a, b) : a;
  m_next_row = m_bounds.y1;
  // Makes the next Seek read from both shapes again.
  m_a.row.y = m_b.row.y = INT_MIN;
  // Done before any row, because spans point into this buffer and growing it later would move it.
  if (std::ssize(m_covers) < m_bounds.Width()) m_covers.resize(m_bounds.Width());
  return m_bounds;
}

bool Combination::NextRow(int min_y, CoverRow& row) {
  for (int y = SeekRow(std::max(m_next_row, min_y)); y < m_bounds.y2; y = SeekRow(y + 1)) {
    const auto spans_of = [y](const Source& source) {
      return source.row.y == y ? source.row.spans : std::span<const Span>();
    };
    row = {y, Combine(spans_of(m_a), spans_of(m_b))};
    m_next_row = y + 1;
    if (!row.spans.empty()) return true;
  }
  return false;
}

void Combination::Source::Seek(int y) {
  // INT_MAX keeps a finished shape from being asked again.
  if (row.y < y && !shape->NextRow(y, row)) row.y = INT_MAX;
}

// The first row from y on that can have a result.
int Combination::SeekRow(int y) {
  while (y < m_bounds.y2) {
    m_a.Seek(y);
    if (!mp_operation->keeps_b) y = m_a.row.y;
    if (y >= m_bounds.y2) break;
    m_b.Seek(y);
    if (!mp_operation->IsIntersection() || m_b.row.y == y) return std::min(m_a.row.y, m_b.row.y);
    // For an intersection the two shapes leapfrog: with `a` at row 5 and `b` at row 9, `a` is
    // sought from 9 on, until both meet or one ends.
    y = m_b.row.y;
  }
  return INT_MAX;
}

std::span<const Span> Combination::Combine(std::span<const Span> a_spans, std::span<const Span> b_spans) {
  if (mp_operation->IsIntersection()) {
    if (b_spans.empty()) return {};
    // Mostly `a` is a clip, and `b` a small shape well inside it.
    a_spans = SpansFrom(a_spans, b_spans.front().x);
    if (a_spans.empty()) return {};
    const Span& first = a_spans.front();
    if (IsFull(first) && first.x <= b_spans.front().x && EndOf(first) >= EndOf(b_spans.back()))
      return b_spans;
  }

  m_spans.clear();
  SpanCursor a(a_spans), b(b_spans);
  // Once one list ends, the rest of the other matters only if the operation keeps it.
  while (a.AtEnd() ? !b.AtEnd() && mp_operation->keeps_b : !b.AtEnd() || mp_operation->keeps_a) {
    if (a.x() == b.x()) {
      const int end = std::min(a.end(), b.end());
      AddOverlap(a.Take(end), b.Take(end));
    } else {
      const bool a_first = a.x() < b.x();
      // With `a` over 0 to 10 and `b` over 4 to 6, the pieces are 0 to 4 alone, 4 to 6 shared and
      // 6 to 10 alone.
      const Span alone = a_first ? a.Take(b.x()) : b.Take(a.x());
      if (a_first ? mp_operation->keeps_a : mp_operation->keeps_b) m_spans.push_back(alone);
    }
  }
  return m_spans;
}

void Combination::AddOverlap(const Span& a, const Span& b) {
  if (mp_operation->IsIntersection() && (IsFull(a) || IsFull(b))) {
    m_spans.push_back(IsFull(a) ? b : a);
  } else if (a.covers || b.covers) {
    // Placed by column, so the pieces of a row never overwrite each other.
    std::uint8_t* covers = m_covers.data() + (a.x - m_bounds.x1);
    mp_operation->combine(a, b, a.len, covers);
    m_spans.push_back({a.x, a.len, covers, 0});
  } else {
    // Two solid pieces need the formula once, and the result stays a solid run.
    std::uint8_t cover = 0;
    mp_operation->combine(a, b, 1, &cover);
    if (cover != 0) m_spans.push_back({a.x, a.len, nullptr, cover});
  }
}

}  // namespace flx::PDF
