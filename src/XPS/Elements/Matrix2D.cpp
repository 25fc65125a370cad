/*
 * Reads a transform from a MatrixTransform element and writes it either as such an element or as
 * an attribute's value.
 */
#include "XPS/Elements/Matrix2D.h"

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {

void Matrix2D::parse(const XPSXMLParser& reader) {
  if (!reader.IsElement(XPSXMLParser::e_markup, "MatrixTransform")) return;
  const char* const matrix = reader.GetAttribute("Matrix");
  if (!matrix) FLX_CHECK(false, "MatrixTransform: Matrix attribute is not defined");
  ParseMatrix(*this, matrix);
  const char* const key = reader.GetKeyAttribute();
  // An element without a key clears the one from an earlier read.
  m_key = key ? key : "";
}

void Matrix2D::Write(PackageWriterContext& /*context*/, Filters::FilterWriter& output) const {
  output.WriteString("<MatrixTransform Matrix=");
  WriteMatrix(output, *this);
  WriteAttribute(output, "x:Key", m_key);
  output.WriteString("/>\n");
}

void Matrix2D::WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // Only a keyed matrix in an XPS layout goes through the base class; otherwise the numbers
  // themselves are written, so no dictionary is needed.
  if (!m_key.empty() && context.IsXpsLayout()) {
    ResourceElement::WriteAsAttribute(context, output);
  } else {
    WriteMatrix(output, *this);
  }
}

}  // namespace flx::xps
