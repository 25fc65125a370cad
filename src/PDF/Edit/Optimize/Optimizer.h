#pragma once
#include <cstddef>
#include <memory>

#include "PDF/Edit/Optimize/FontUsage.h"
#include "PDF/Edit/Optimize/OptimizerSettings.h"

namespace flx::Common {
class Matrix2D;
}

namespace flx::PDF {
class Annot;
class Page;
class PDFDoc;
class Rect;

// Makes a document smaller: merges equal streams, compresses plain ones, rewrites the content, drops private
// entries, thumbnails and beads, and downsamples images. What it displaces stays in the document until a save
// with SaveRemoveUnused. A page or an image that can't be read whole is left as it is.
//
// Optimizing breaks signatures, and stamps can't be deleted afterwards. An optimizer serves one run, during
// which the caller has the document to itself.
class Optimizer {
public:
  using ImageSettings = optimizer::ImageSettings;
  using MonoImageSettings = optimizer::MonoImageSettings;
  using TextSettings = optimizer::TextSettings;

  Optimizer();
  ~Optimizer();

  // A whole run, which works on several images at once.
  void Optimize(PDFDoc& doc, const ImageSettings& color = {}, const ImageSettings& gray = {},
                const MonoImageSettings& mono = {}, const TextSettings& text = {});

  // The same step by step: Begin, ProcessPage for all pages in order, then ProcessNextImage until it answers
  // false. Images that only pages without `include` draw are left alone.
  void Begin(PDFDoc& doc, const ImageSettings& color = {}, const ImageSettings& gray = {},
             const MonoImageSettings& mono = {}, const TextSettings& text = {});
  void ProcessPage(const Page& page, bool include);
  bool ProcessNextImage();
  // From 0 to 1; 0 until all pages are processed.
  double GetImageProgress() const;

  // Set these two before the run begins.
  // Off, content is only read, no stream is compressed, and the catalog and the resources keep their entries.
  bool m_rewrite_content = true;
  // Also the images in the appearances of annotations are optimized.
  bool m_process_annotations = false;
  // What the pages so far have drawn.
  FontUsage m_fonts;

private:
  struct Run;
  void FinishPages();
  void ProcessImages(std::size_t count);
  void ProcessFonts() const;

  std::unique_ptr<Run> mp_run;
};

// Whether the annotation shows within the page's crop box. If so, the matrix leads from the space of its
// normal appearance to the page, and the rectangle is the visible part in that space. A missing appearance is
// made, which doesn't count as a change of the document.
bool ProcessAnnotation(const Page& page, Annot& annot, Common::Matrix2D& matrix, Rect& visible_box);

}  // namespace flx::PDF
