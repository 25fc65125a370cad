/*
 * Writes a colour unchanged unless it is an ICC colour from a source package, which is converted
 * to RGB first.
 */
#include "WebPackage/WebColorWriter.h"

#include "Common/Exception.h"
#include "XPS/Package.h"

namespace flx::webpackage {

void WebColorWriter::WriteColor(Filters::FilterWriter& output, const xps::Color& color, double opacity) {
  xps::Package* const package = m_context.mp_source_package;
  if (color.m_kind != xps::Color::e_icc || !package) return color.WriteColor(m_context, output, opacity);
  // Stays in use when the conversion throws: the error is reported, and a colour is still written.
  xps::Color rgb = xps::Color::ColorFromRGB(0, 0, 0, 0);
  try {
    rgb = color.ConvertToRGB(package);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    package->ReportError(error);
  }
  rgb.WriteColor(m_context, output, opacity);
}

}  // namespace flx::webpackage
