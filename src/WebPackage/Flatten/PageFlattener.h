#pragma once
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "PDF/Pages/Page.h"
#include "PDF/Render/BuiltInRasterizer.h"
#include "WebPackage/Flatten/PreScan.h"
#include "WebPackage/Flatten/RasterLayer.h"
#include "WebPackage/Flatten/TriggerScan.h"

namespace flx::PDF {

// Replaces the graphics of pages that are hard to show by pictures, with the text above them: as text where
// that looks the same, and else invisible. It changes the pages in their document.
//
// AnalysePage comes first, then TakePage. A page that fails stays as it is. A flattener serves one thread,
// which has the document to itself.
class PageFlattener {
public:
  // How much of a text may be clipped or covered before it becomes part of the picture.
  enum Threshold : int { e_very_strict, e_strict, e_default, e_keep_most, e_keep_all };

  struct Settings {
    // Their resolution, their limit of pixels and the kinds of text count for the pictures too.
    FlattenTriggers triggers = {};
    Threshold threshold = e_default;
    bool prefers_jpeg = false;
    // Of 100.
    std::optional<int> jpeg_quality = {};
    // See KeptContentSettings.
    bool copies_drawn_text = true;
    RasterizerBase::OverprintMode overprint = RasterizerBase::e_op_pdfx_on;
    // Gets the pages as they were before, in the order of TakePage. May be null.
    std::vector<Page>* page_list = nullptr;
    // Is told what the pictures lack, in UTF-8.
    std::function<void(const std::string&)> report = {};
  };

  PageFlattener(SDF::SDFDoc& doc, const Settings& settings);
  ~PageFlattener();

  // Whether the page will be flattened.
  bool AnalysePage(const Page& page);
  // Flattens the page if that was the answer. False when it stays as it is.
  bool TakePage(const Page& page);
  // The same without a question. Throws what goes wrong.
  bool FlattenPage(const Page& page);

private:
  void Analyse(const Page& page, const Rect& page_box, int element_count, PreScanResult& scan);
  bool UsesCMYKBlending(const Page& page) const;
  void ReplaceContent(const Page& page, const std::vector<PictureSlice>& slices, ElementNumbers& numbers,
                      const PreScanResult& scan);

  SDF::SDFDoc& m_doc;
  const Settings m_settings;
  // Null when all layers are shown.
  std::unique_ptr<OCG::Context> mp_context;
  bool m_simulates_overprint;
  BuiltInRasterizer m_rasterizer;
  TriggerScan m_trigger_scan;
  WalkBudget m_budget;
  // By object number.
  std::set<std::uint32_t> m_marked_pages;
};

}  // namespace flx::PDF
