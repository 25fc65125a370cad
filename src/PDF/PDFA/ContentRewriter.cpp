#include "PDF/PDFA/ContentRewriter.h"

#include <algorithm>
#include <string>

#include "Filters/FilterReader.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ElementWriterImpl.h"
#include "PDF/Pages/Page.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::Obj;

// The "d0" or "d1" that a glyph procedure starts with, and its operands. It makes no element.
std::string ReadGlyphMetrics(const Obj& procedure) {
  std::uint8_t start[1024];
  const std::string text(start, start + Filters::FilterReader(*procedure.GetDecodedStream()).Read(start));
  const std::size_t keyword = std::min(text.find("d0"), text.find("d1"));
  return keyword == text.npos ? "" : text.substr(0, keyword + 2) + "\n";
}

// The other glyphs of a font without resources go on finding their names in those that it borrowed.
Obj& GetFontResources(const ContentSource& glyph) {
  Obj& font = *glyph.owner;
  if (!SDF::FindDict(&font, SDF::e_Resources)) {
    SDF::PutValue(font, SDF::e_Resources,
                  glyph.outer_resources ? glyph.outer_resources : font.GetDoc()->CreateIndirectDict());
  }
  return *SDF::MakeValueIndirect(font, SDF::e_Resources);
}

}  // namespace

void RewriteContent(const ContentSource& source) {
  Obj& content = *source.content;
  // The checks remember objects in them.
  if (content.FindObj(SDF::e_Resources)) SDF::MakeValueIndirect(content, SDF::e_Resources);
  ElementReader reader;
  ElementWriterImpl writer;
  switch (source.kind) {
    case ContentSource::Kind::page:
      reader.Begin(Page(&content));
      writer.Begin(Page(&content), ElementWriter::e_replace, false, true, nullptr);
      break;
    case ContentSource::Kind::stream:
      reader.Begin(&content, source.outer_resources, nullptr, true);
      writer.Begin(*content.GetDoc(), &content, true);
      break;
    case ContentSource::Kind::glyph:
      reader.Begin(&content, &GetFontResources(source), nullptr, true);
      writer.BeginGlyph(content, GetFontResources(source));
      writer.GetOutput().GetWriter().WriteString(ReadGlyphMetrics(content));
      break;
  }
  writer.ForbidInterpolation();
  while (Element* const element = reader.Next()) writer.WriteElement(element);
  reader.End();
  writer.End();
}

}  // namespace flx::PDF::PDFA
