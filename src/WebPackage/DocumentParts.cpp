#include "WebPackage/DocumentParts.h"

#include <charconv>
#include <iterator>
#include <string>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/PDFDoc.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PartSink.h"
#include "WebPackage/PartText.h"
#include "WebPackage/WebOptions.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageWriterContext.h"

namespace flx::webpackage {
namespace {

using Filters::FilterWriter;

constexpr std::string_view s_sequence = "/FixedDocumentSequence.fdseq";
constexpr double s_units_per_point = 96.0 / 72;

// Viewers take the sizes as a first guess: whole units, and of those four digits.
std::string FormatSize(double points) {
  const auto units = Common::SaturatedInteger<std::uint32_t>(points * s_units_per_point);
  char text[32];
  const auto end =
      std::to_chars(text, std::end(text), static_cast<double>(units), std::chars_format::general, 4).ptr;
  return {text, end};
}

// Without it, the whole outline would be lost.
void ReadOutline(const PDF::PDFDoc& doc, xps::DocumentStructure& structure) {
  if (!pdf2xps::HasOutline(doc)) return;
  pdf2xps::LinkTargets(doc).AddOutline(structure);
  for (xps::OutlineEntry& entry : structure.m_entries) {
    // What leads nowhere is given the start of an XPS package's document.
    if (!entry.target_part.starts_with("..")) continue;
    entry.target_part = s_sequence;
    entry.target_name = "1";
  }
}

template <class Read>
void TryToRead(Read&& read) {
  try {
    read();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // The pages are worth having without it.
  }
}

}  // namespace

DocumentParts::DocumentParts(const PDF::PDFDoc& doc, xps::PackageWriterContext& context)
    : m_context(context) {
  TryToRead([&] { pdf2xps::ReadCoreProperties(doc, m_properties); });
  TryToRead([&] { ReadOutline(doc, m_structure); });
  for (PDF::PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    const SDF::Obj* const dict = page->GetSDFObj();
    xps::PageContent& entry = m_pages.emplace_back();
    entry.source = "/" + context.m_pages_folder + std::to_string(m_pages.size()) + ".xaml";
    entry.width = PDF::IMPL_FLX_PageGetPageWidth(dict, PDF::Page::e_crop);
    entry.height = PDF::IMPL_FLX_PageGetPageHeight(dict, PDF::Page::e_crop);
  }
}

void DocumentParts::WriteFixedDocument(pdf2xps::PartSink& sink, const WebOptions& options) {
  FilterWriter& output = sink.PartBegin("Document/FixedDocument.fdoc");
  output.WriteString(s_declaration);
  WriteStartTag(
      output, "FixedDocument",
      {{"xmlns", xps::xps_1_0.markup},
       {"xmlns:flx", options.is_compatible ? xps::s_compatible_web_namespace : xps::s_web_namespace},
       {"xmlns:mc", xps::s_compatibility_namespace},
       {"mc:Ignorable", "flx"}});
  // An attribute without a value is left out.
  WriteEmptyElement(output, "flx:Silver",
                    {{"Version", options.is_compatible ? "1.3" : "1.4"},
                     {"IncludesThumbs", options.has_thumbnails ? "" : "false"},
                     {"JPGThumbs", options.has_thumbnails && options.prefers_jpeg ? "true" : ""}});
  for (const xps::PageContent& page : m_pages) {
    WriteEmptyElement(
        output, "PageContent",
        {{"Source", page.source}, {"Width", FormatSize(page.width)}, {"Height", FormatSize(page.height)}});
  }
  output.WriteString("</FixedDocument>\n");
  sink.PartEnd();

  if (!m_structure.m_entries.empty()) {
    FilterWriter& structure = sink.PartBegin("Document/Structure/DocStruct.struct");
    structure.WriteString(s_declaration);
    m_structure.Write(m_context, structure);
    sink.PartEnd();
  }
  FilterWriter& properties = sink.PartBegin("Document/DocProps/core.xml");
  properties.WriteString(s_declaration);
  m_properties.Write(properties);
  sink.PartEnd();
}

void DocumentParts::WritePackageParts(pdf2xps::PartSink& sink) const {
  FilterWriter& sequence = sink.PartBegin("FixedDocumentSequence.fdseq");
  sequence.WriteString(s_declaration);
  WriteStartTag(sequence, "FixedDocumentSequence", {{"xmlns", xps::xps_1_0.markup}});
  WriteEmptyElement(sequence, "DocumentReference", {{"Source", "/Document/FixedDocument.fdoc"}});
  sequence.WriteString("</FixedDocumentSequence>\n");
  sink.PartEnd();

  WriteContentTypes(sink);

  if (!m_structure.m_entries.empty()) {
    FilterWriter& output = sink.PartBegin("Document/_rels/FixedDocument.fdoc.rels");
    BeginRelationships(output);
    WriteEmptyElement(output, "Relationship",
                      {{"Id", "D0"},
                       {"Type", xps::xps_1_0.document_structure},
                       {"Target", "/Document/Structure/DocStruct.struct"}});
    output.WriteString("</Relationships>");
    sink.PartEnd();
  }

  FilterWriter& output = sink.PartBegin("_rels/.rels");
  BeginRelationships(output);
  WriteEmptyElement(output, "Relationship",
                    {{"Id", "R3"},
                     {"Type", xps::s_core_properties_relationship},
                     {"Target", "/Document/DocProps/core.xml"}});
  WriteEmptyElement(
      output, "Relationship",
      {{"Id", "R1"}, {"Type", xps::xps_1_0.fixed_representation}, {"Target", s_sequence.substr(1)}});
  output.WriteString("</Relationships>\n");
  sink.PartEnd();
}

void DocumentParts::WriteContentTypes(pdf2xps::PartSink& sink) const {
  constexpr std::string_view types[][2] = {
      {"rels", "application/vnd.openxmlformats-package.relationships+xml"},
      {"fdseq", "application/vnd.ms-package.xps-fixeddocumentsequence+xml"},
      {"fdoc", "application/vnd.ms-package.xps-fixeddocument+xml"},
      {"xaml", "application/vnd.ms-package.xps-fixedpage+xml"},
      {"tif", "image/tiff"},
      {"jpg", "image/jpeg"},
      {"png", "image/png"},
      {"xml", "application/xml"},
      {"xfdf", "application/vnd.adobe.xfdf"},
      {"icc", "application/vnd.ms-color.iccprofile"},
      {"dict", "application/vnd.ms-package.xps-resourcedictionary+xml"},
      {"struct", "application/vnd.ms-package.xps-documentstructure+xml"},
  };
  FilterWriter& output = sink.PartBegin("[Content_Types].xml");
  output.WriteString(s_declaration);
  WriteStartTag(output, "Types", {{"xmlns", xps::s_content_types_namespace}});
  const auto write_default = [&](std::string_view extension, std::string_view type) {
    WriteEmptyElement(output, "Default", {{"Extension", extension}, {"ContentType", type}});
  };
  for (const auto& [extension, type] : types) write_default(extension, type);
  if (m_context.m_settings.m_has_external_parts) {
    write_default("otf", "application/vnd.ms-opentype");
  } else {
    write_default("odttf", "application/vnd.ms-package.obfuscated-opentype");
  }
  WriteEmptyElement(output, "Override",
                    {{"PartName", "/Document/DocProps/core.xml"},
                     {"ContentType", "application/vnd.openxmlformats-package.core-properties+xml"}});
  output.WriteString("</Types>\n");
  sink.PartEnd();
}

}  // namespace flx::webpackage
