#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"
#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Content/State/GState.h"
#include "PDF2XPS/ElementSink.h"
#include "PDF2XPS/Package/FontParts.h"
#include "PDF2XPS/Package/ImageParts.h"
#include "PDF2XPS/Paint/GlyphRun.h"
#include "PDF2XPS/Paint/Pictures.h"

namespace flx::PDF {
class Element;
class IElementReader;
class ImageBase;
}  // namespace flx::PDF
namespace flx::SDF {
class Obj;
}

namespace flx::pdf2xps {
class TextListener;

// The cell of a tiling pattern, and the parts that it refers to.
struct Tile {
  std::shared_ptr<const xps::VisualData> visual;
  std::set<std::string> part_names;
};

// What the pages of a document share.
struct Conversion {
  xps::PackageWriterContext& context;
  std::function<void(const std::string&)> report;
  FontParts fonts{context};
  ImageParts images{context};
  Pictures pictures{images, report};
  // By pattern, and the colour of those that have none. Null where markup can't show the cell.
  std::map<std::pair<const SDF::Obj*, RGB>, Tile> tiles = {};
  // Whether an image lacks a part of its samples.
  std::map<const SDF::Obj*, bool> damaged_images = {};
  PDF::ContentAllowance allowance = {};
  // Null when nobody listens.
  TextListener* text_listener = nullptr;
  bool thickens_lines = false;
  bool is_print_mode = false;
};

// What is known of a page while it is written.
struct PageRecord {
  // From the page's space to what readers see.
  Common::Matrix2D to_view;
  // What its markup refers to.
  std::set<std::string> part_names;
  // Around all that markup can't show; in the page's space, and without area when there is nothing.
  PDF::Rect overlay;
  // Where markup lacks something else: the whole page has to be a picture.
  bool needs_picture = false;
  bool simulates_overprint = false;
  // Of all that the page holds, also in patterns.
  std::uint64_t element_count = 0;
  // The rest isn't read. No viewer opens a page of so many.
  std::uint64_t most_elements = 20'000'000;
  // That is painted with blend modes, in square points. What is painted twice counts twice.
  double blended_area = 0;
};

// Turns the content that a reader delivers into markup.
class ContentWriter {
public:
  // The matrix leads from the space of the reader's elements to that of the page. The outermost layer says
  // what can be seen.
  ContentWriter(Conversion& conversion, PageRecord& page, PDF::IElementReader& reader, ElementSink& sink,
                const Common::Matrix2D& to_page, LayerPtr layer);
  ~ContentWriter();

  // The level that the reader has just entered, to its end.
  void Run();
  // The same for the content of an annotation, which counts as a form.
  void RunForm(const SDF::Obj* form);

private:
  struct TextClip;
  // Content of one level: where it is in the nesting of the graphics state.
  struct Level {
    LayerPtr layer;
    std::vector<LayerPtr> saved;
    std::unique_ptr<TextClip> text_clip;
  };
  // A path, and what becomes of it.
  struct Shape {
    PDF::PathView path;
    bool fills = false, strokes = false, is_non_zero = false;
  };

  void ProcessElements(LayerPtr layer);
  void ProcessElement(PDF::Element& element, Level& level);
  void ProcessPath(PDF::Element& path, Level& level);
  void ProcessText(PDF::Element& text, Level& level);
  void ProcessImage(PDF::Element& image, const LayerPtr& layer);
  bool LacksSamples(const PDF::ImageBase& image, const SDF::Obj* object);
  std::shared_ptr<xps::ImageBrush> MakeImageBrush(const PDF::ImageBase& image, const SDF::Obj* object,
                                                  ImageParts::Variant variant, const RGB& color);
  void ProcessShading(PDF::Element& shading, const LayerPtr& layer);
  void ProcessForm(PDF::Element& form, const LayerPtr& layer);
  void ProcessType3Text(PDF::Element& text, const LayerPtr& layer);
  template <class Begin>
  void ProcessNested(const SDF::Obj* content, const LayerPtr& layer, Begin&& begin);

  // False when nothing of it can be seen.
  bool IsVisible(const PDF::Element& element, const LayerPtr& layer) const;
  LayerPtr AddClip(const LayerPtr& layer, PDF::PathView path, const Common::Matrix2D& matrix,
                   bool is_non_zero);
  LayerPtr AddGroup(const LayerPtr& layer, double opacity, std::shared_ptr<const xps::Brush> mask,
                    std::string_view blend_mode = {});
  // The layer to paint the element in: another one when it has a soft mask. Null when that hides it.
  LayerPtr PrepareLayer(PDF::Element& element, const LayerPtr& layer);
  bool FindMask(PDF::Element& element, PDF::Rect area, std::shared_ptr<const xps::Brush>& mask);
  PDF::Rect GetPaintedBox(const PDF::Element& element, const LayerPtr& layer) const;
  void CheckBlending(const PDF::Element& element, const LayerPtr& layer);
  // What web packages call the blend mode. Empty for XPS packages, and where nothing blends.
  std::string_view GetBlendName(const PDF::GState& state) const;
  void AddToOverlay(const PDF::Rect& box);

  // The text's outlines may stand in for its element.
  void PaintShape(PDF::Element& element, const Shape& shape, const LayerPtr& layer);
  bool PaintSolidShape(PDF::Element& element, const Shape& shape, const LayerPtr& layer);
  // Fineness counts in the pixels that all pictures have.
  void PaintPicture(PDF::Element& element, const LayerPtr& layer, double fineness = 1);
  bool RemovesGlyphs(const PDF::Element& text) const;
  // Without a brush they can only be read.
  void PaintGlyphs(PDF::Element& text, const LayerPtr& layer, std::shared_ptr<const xps::Brush> fill);
  // None when no brush can show the colour; null when there is nothing to see. The matrix leads from the
  // element that is painted to the reader's space.
  using OptionalBrush = std::optional<std::shared_ptr<const xps::Brush>>;
  OptionalBrush MakeBrush(const PDF::GState& state, PDF::GState::Side side, double opacity,
                          const PDF::Rect& box, const Common::Matrix2D& from_element);
  OptionalBrush MakeTilingBrush(const PDF::GState& state, PDF::GState::Side side, double opacity,
                                const Common::Matrix2D& from_element);
  std::shared_ptr<const xps::Brush> MakeSolidBrush(const RGB& color, double opacity);
  void Write(const xps::Element& element, const LayerPtr& layer);
  void TellListener(const PDF::Element& text, std::size_t glyph_count) const;
  void EndRun() { m_run.Write(m_sink); }
  void Report(const std::string& message) const;
  double GetPixelsPerUnit() const;

  Conversion& m_conversion;
  PageRecord& m_page;
  PDF::IElementReader& m_reader;
  ElementSink& m_sink;
  const Common::Matrix2D m_to_page;
  const LayerPtr m_root;

  GlyphRun m_run;
  // Consecutive elements often set the same clip, colour or mask again.
  struct RecentClip;
  std::unique_ptr<RecentClip> mp_recent_clip;
  std::shared_ptr<const xps::Brush> m_recent_brush, m_invisible_brush;
  RGB m_recent_color = {};
  double m_recent_opacity = -1;
  struct Mask;
  std::vector<Mask> m_masks;
  LayerPtr m_text_mask_layer;
  std::vector<const SDF::Obj*> m_open_content;
};

}  // namespace flx::pdf2xps
