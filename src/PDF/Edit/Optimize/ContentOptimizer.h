#pragma once
#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <set>
#include <unordered_set>

#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/Edit/Optimize/ImageUsage.h"
#include "PDF/Pages/Page.h"

namespace flx::PDF {
class ElementWriter;
class FontUsage;
}  // namespace flx::PDF

namespace flx::PDF::optimizer {

// Reads pages with all that they draw, notes their images and characters, and writes them back compactly.
// Only a stream that could be read whole is replaced.
class ContentOptimizer {
public:
  ContentOptimizer(FontUsage& fonts, bool rewrite, bool walk_annotations)
      : m_fonts(fonts), m_rewrites(rewrite), m_walks_annotations(walk_annotations) {}

  // True when all resources of the page are new, and so hold nothing that it doesn't draw.
  bool OptimizePage(const Page& page, bool include);

  const ImageUsage& GetImages() const { return m_images; }
  // What content that couldn't be read may draw.
  ResourceWalk& GetUnseenResources() { return m_unseen; }

private:
  // How the content that is being read came to be drawn.
  struct Context {
    bool may_rewrite = false;
    // A glyph is read once, whatever its sizes.
    bool is_in_glyph = false;
    // From the reader's space to points on paper.
    Common::Matrix2D to_paper = {};
  };
  // All that decides what reading a form, a pattern or a mask's group finds.
  struct Visit {
    auto operator<=>(const Visit&) const = default;

    const SDF::Obj* stream;
    // Only for content without resources of its own.
    const SDF::Obj* page;
    // The bits of the matrix without its shift.
    std::array<std::uint64_t, 4> scale;
    const SDF::Obj* font;
    bool is_included, is_in_glyph, may_rewrite;
  };
  enum class Kind { form, colored_pattern, uncolored_pattern, mask_group };

  void WalkPage();
  void WalkAnnotation(SDF::Obj* dict);
  // Reads the level that was just begun, and ends it. False when the writer, if any, lacks something.
  bool WalkContent(const Context& context, ElementWriter* writer);
  void Record(const Element& element, const Context& context);
  void RecordPaints(const GState& state, const Context& context);
  void RecordText(const Element& text, const Context& context);
  void RecordImage(const Element& image, const Context& context);
  // `begin` makes the reader enter the stream, which the matrix places.
  void WalkNested(Kind kind, SDF::Obj& stream, const Common::Matrix2D& matrix, const GState& state,
                  Context context, const std::function<void()>& begin);
  bool TryBegin(const SDF::Obj& holder, const std::function<void()>& begin);
  void GiveUp(const SDF::Obj& holder);

  FontUsage& m_fonts;
  const bool m_rewrites, m_walks_annotations;
  HybridReader m_reader;
  ImageUsage m_images;
  ResourceWalk m_unseen;

  // All objects here are direct ones.
  std::set<Visit> m_visits;
  std::unordered_set<const SDF::Obj*> m_open_streams, m_rewrite_attempts;
  // By the font's serial number.
  std::set<std::pair<std::uint64_t, std::uint32_t>> m_walked_glyphs;

  Page m_page;
  bool m_is_page_included = true;
  bool m_has_old_resources = false;
  std::uint32_t m_entries_left = 0;
};

}  // namespace flx::PDF::optimizer
