#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/Font.h"

namespace flx::PDF {
class PDFDoc;

// Removes what lies in regions of pages for good: text, paths, pixels, annotations and their field values.
// The next save, whatever its flags, writes a whole new file without them.
//
// An annotation goes with any region that it touches, and what it covered may come to light: a black box that
// somebody has drawn over a line, for example. Have a region for all that it covers. Around a text that was
// searched for, annotations stay that don't say it.
//
// A shared form or image is redacted in place, so its other uses lose the same part. But what only lies
// around a text that was searched for stays whole elsewhere. Redaction doesn't touch bookmarks, document
// metadata, attachments, scripts, the names of destinations and layers, page labels, article titles, or the
// glyphs in embedded fonts and shared JBIG2 dictionaries. The width of the gap shows.
class Redactor {
public:
  struct Redaction {
    // From 1. A page that doesn't exist is ignored.
    std::int32_t m_page_num = 0;
    Rect m_bbox;
    // The region is kept, and what lies outside all such regions of its page is removed.
    bool m_negative = false;
    // For the overlay.
    UString m_text = {};
  };

  // What is drawn in the place of the content. Colours are DeviceRGB.
  struct Appearance {
    bool m_overlay = true;
    ColorPt m_positive_color{0, 1, 0};
    // Outside negative regions, and on pages that are removed whole.
    ColorPt m_negative_color{1, 0, 0};
    bool m_border = true;
    bool m_use_overlay_text = true;
    // Empty for one that shows any text.
    Font m_font = {};
    double m_min_font_size = 2, m_max_font_size = 24;
    ColorPt m_text_color{0, 0, 0};
    // Negative for left or bottom, 0 for the centre, positive for right or top.
    std::int32_t m_horiz_alignment = -1, m_vert_alignment = 1;
    // Shows where text and images were, outside negative regions.
    bool m_mark_removed = false;
    ColorPt m_removed_color{0.3, 0.3, 0.3};
  };

  struct TextOptions {
    bool m_is_expression = false;
    Appearance m_appearance = {};
  };
  struct TextResult {
    // How often all texts stood there.
    std::size_t m_hit_count = 0;
    // Annotations and fields: those that have a mark in the place of the text, and those that are gone.
    std::size_t m_changed_annotation_count = 0, m_removed_annotation_count = 0;
    // Where texts still are, since redaction doesn't reach it: "bookmarks", for example, with those texts.
    std::map<std::string, std::vector<UString>> m_others = {};
    // The texts that are neither there nor anywhere else.
    std::vector<UString> m_missing = {};
    // What no search reads: "the picture on page 3", for example, where that is about all of the page.
    std::vector<std::string> m_unread = {};
  };

  // A glyph goes when a region covers 30 % of its width and height. Of a shading that is partly covered, only
  // plain gradients stay elsewhere. With `negative_all_pages` and any negative region, pages without one are
  // removed whole. Page coordinates start at the lower left corner of the page as it is shown, cropped and
  // turned.
  //
  // `annotations` go wherever they lie, each a dictionary of an annotation or of a field; a field takes all
  // below it along.
  //
  // What can't be read of a page that is redacted goes too, and is reported as damage. Throws for content
  // that it can't redact. Some pages may be redacted by then, but none can be relied on. The caller holds the
  // document's exclusive lock.
  static void Redact(PDFDoc& doc, std::span<const Redaction> redactions, const Appearance& appearance,
                     bool negative_all_pages, bool page_coordinates,
                     std::span<SDF::Obj* const> annotations = {});

  // Removes every hit of the texts or regular expressions from pages, annotations, fields and the structure
  // of the document, whatever its letter case. Comments and values of fields have a mark in its place, and
  // names of fields change. Links to an address with a hit go whole, and so do forms in XML with any hit.
  //
  // All are looked for before any of them goes: beside the gap that one leaves, another may not be found.
  //
  // Regions for Redact that come from a search of the pages' text don't reach as far: they leave it in
  // fields, comments and links, and outside the crop box.
  //
  // Pages that can't be read whole are redacted even without a hit. Throws also when text can't be searched,
  // or a hit can't be removed.
  static TextResult RedactTexts(PDFDoc& doc, std::span<const UString> patterns, const TextOptions& options);
  static TextResult RedactText(PDFDoc& doc, const UString& pattern, const TextOptions& options) {
    return RedactTexts(doc, {&pattern, 1}, options);
  }
};

}  // namespace flx::PDF
