#pragma once
#include "PDF/Render/PDFDraw.h"

namespace flx::webpackage {
struct WebOptions;

// Makes the small pictures of the pages.
class Thumbnails {
public:
  explicit Thumbnails(const WebOptions& options);
  // As a JPEG or PNG file, whichever the options prefer.
  void Write(const PDF::Page& page, Filters::FilterWriter& output);

private:
  const WebOptions& m_options;
  PDF::PDFDraw m_draw;
};

}  // namespace flx::webpackage
