#pragma once
#include <atomic>
#include <optional>
#include <unordered_set>
#include <vector>

#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Text/Extract/LineBuilder.h"
#include "PDF/Text/Extract/TextByteCounter.h"
#include "PDF/Text/Extract/TextFontState.h"
#include "PDF/Text/Extract/ToldText.h"

namespace flx::PDF {
class Page;
class TextExtractorData;

// The layout engine behind `TextExtractor`. It serves one page: give it the text, then let it fill a store.
class TextExtractorImpl final : ContentWalker {
public:
  // Clears the pool and works in it. Once the flag, which may be null, is set, it reads no more and leaves
  // what it has in a simple order.
  TextExtractorImpl(const ExtractionOptions& options, TextPool& pool, const std::atomic<bool>* cancel);

  // Collects the text within the crop box and the clip. Throws only when the page holds too much.
  void ProcessPage(const Page& page, const Rect* clip);
  // For callers who read the content themselves. The clip is normalised and in page space.
  void CollectText(const Element& text, const Rect& clip);
  // Puts the text in reading order, and that into the store, which is empty. The matrix maps from page space
  // to the store's.
  void FillStore(TextExtractorData& store, const Common::Matrix2D& to_store = {});

  // Mirrors a page as right-to-left extraction does; it is its own inverse.
  static Common::Matrix2D GetMirror(const Page& page);

private:
  struct FinishedRun {
    TRun* run;
    int rotation_class;
    // The number before its string in a "TJ" array.
    double adjustment;
  };

  // Where a run ends.
  struct PenStop {
    Common::Point on_page, direction, in_layout;
    int rotation_class;
  };

  void Visit(const Element& element) override;
  void VisitForm(const Element& form) override;
  bool ShouldStop() const override { return IsOverfull() || m_budget.IsCancelled(); }
  bool IsOverfull() const;
  void RecordImage(const Element& image);
  void BeginSequence(const Element& sequence);
  void EndSequences(int remaining);

  bool IsBlank(const GlyphInfo& glyph, bool is_invisible) const;
  void AddBlank(const CharData& character, const GlyphInfo& glyph, const Rect& box, std::uint32_t offset);
  void AddGlyph(const CharData& character, const GlyphInfo& glyph, const Rect& box, std::uint32_t offset);
  void StartRun(const CharData& character, const GlyphInfo& glyph, const Rect& box);
  void FinishRun();
  // Text on a curve is laid out as if it were straight. Returns the run's rotation class.
  int FollowCurve(TRun& run);
  void AddToLines(const FinishedRun& finished);

  const ExtractionOptions m_options;
  TextPool& m_pool;
  PairBudget m_budget;
  CopyFinder m_copies;
  LineBuilder m_builder;
  TextFontState m_state;
  TextByteCounter m_position;
  // Those of dropped text too.
  std::size_t m_glyph_count = 0;
  // The visible parts of the opaque images, in the order of the content.
  std::vector<Rect> m_images;
  // Maps and drawings repeat their symbols thousands of times.
  std::unordered_set<const SDF::Obj*> m_forms_without_text;

  // How many marked-content sequences are open, and how many were when the outermost began that has an
  // /ActualText. The runs in there wait for its end.
  int m_open_sequences = 0, m_told_from = 0;
  std::optional<ToldText> m_told;
  std::vector<FinishedRun> m_waiting;

  // Null between strings, and before a string's first glyph.
  TRun* mp_run = nullptr;
  // Of the last run.
  const RunSetting* mp_setting = nullptr;
  double m_adjustment = 0;
  // Of the last run.
  std::optional<PenStop> m_pen_stop;
  // Of the last glyph.
  double m_overhang = 0;
  bool m_is_after_blank = false;
};

}  // namespace flx::PDF
