#pragma once
#include "XPS/Elements/Color.h"
#include "XPS/PackageWriterContext.h"

namespace flx::webpackage {

// Writes the colours of a source package. Viewers of web packages know no colour profiles, so what needs one
// becomes sRGB.
class WebColorWriter final : public xps::ColorWriter {
public:
  explicit WebColorWriter(xps::PackageWriterContext& context) : m_context(context) {}

  // A colour whose profile is missing or damaged can't be seen.
  void WriteColor(Filters::FilterWriter& output, const xps::Color& color, double opacity) override;

private:
  xps::PackageWriterContext& m_context;
};

}  // namespace flx::webpackage
