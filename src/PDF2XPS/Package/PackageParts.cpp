/*
 * Writes the parts that hold an XPS package together: the fixed document with its list of pages,
 * the sequence that leads to it, content types, core properties, the outline and the
 * relationships. Each part is opened in the sink, written as text and closed before the next one,
 * since only one can be open. WritePageRelationships serves a single page, while WritePackageParts
 * needs the list of all pages and so comes after them. Names of parts recur as text in several
 * functions and have to agree.
 */
#include "PDF2XPS/Package/PackageParts.h"

#include <charconv>
#include <iterator>

#include "Common/Exception.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PartSink.h"
#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/Values.h"

namespace flx::pdf2xps {
namespace {

using Filters::FilterWriter;

// A reader finds the type of a part by its extension, so a part with a new extension needs a line
// here.
constexpr std::string_view s_content_types[][2] = {
    {"rels", "application/vnd.openxmlformats-package.relationships+xml"},
    {"fdseq", "application/vnd.ms-package.xps-fixeddocumentsequence+xml"},
    {"fdoc", "application/vnd.ms-package.xps-fixeddocument+xml"},
    {"fpage", "application/vnd.ms-package.xps-fixedpage+xml"},
    {"tif", "image/tiff"},
    {"jpg", "image/jpeg"},
    {"png", "image/png"},
    {"xml", "application/xml"},
    {"dict", "application/vnd.ms-package.xps-resourcedictionary+xml"},
    {"odttf", "application/vnd.ms-package.obfuscated-opentype"},
    {"otf", "application/vnd.ms-opentype"},
    {"struct", "application/vnd.ms-package.xps-documentstructure+xml"},
};

// The id has to be unique within one relationships part only, so each part can count from R0
// again.
void WriteRelationship(FilterWriter& output, std::string_view target, const std::string& id,
                       std::string_view type) {
  output.WriteString("<Relationship");
  xps::WriteAttribute(output, "Target", target);
  xps::WriteAttribute(output, "Id", id);
  xps::WriteAttribute(output, "Type", type);
  output.WriteString("/>\n");
}

// Puts the frame around what the callback writes. The callback gets the open part, and must not
// begin another one in the sink.
template <class WriteContents>
void WriteRelationships(PartSink& sink, const std::string& name, WriteContents&& write) {
  FilterWriter& output = sink.PartBegin(name);
  output.WriteString(s_xml_declaration);
  output.WriteString("<Relationships");
  xps::WriteAttribute(output, "xmlns", xps::s_relationships_namespace);
  output.WriteString(">\n");
  write(output);
  output.WriteString("</Relationships>\n");
  sink.PartEnd();
}

// Readers take the sizes as a hint, for which four digits do.
void WriteSize(FilterWriter& output, std::string_view name, double value) {
  char text[32];
  // Unlike printf, to_chars ignores the locale, so the decimal separator is always a point. It
  // writes no terminating null, hence the length from the end pointer. 793.7 stays as it is,
  // 1122.52 becomes 1123, and 14400 becomes 1.44e+04.
  const auto end = std::to_chars(text, std::end(text), value, std::chars_format::general, 4).ptr;
  xps::WriteAttribute(output, name, {text, static_cast<std::size_t>(end - text)});
}

// The order of the entries is the order of the pages in the document.
void WriteFixedDocument(PartSink& sink, std::string_view markup, const std::vector<PageEntry>& pages,
                        bool has_outline) {
  FilterWriter& output = sink.PartBegin("Documents/1/FixedDocument_1.fdoc");
  output.WriteString(s_xml_declaration);
  output.WriteString("<FixedDocument");
  xps::WriteAttribute(output, "xmlns", markup);
  output.WriteString(">\n");
  int number = 0;
  for (const PageEntry& page : pages) {
    output.WriteString("<PageContent");
    xps::WriteAttribute(output, "Source", page.part_name);
    WriteSize(output, "Width", page.width);
    WriteSize(output, "Height", page.height);
    ++number;
    // The tag is still open here. Only an outline needs the names: the third page gets P3, counted
    // from 1 as in LinkTargets.
    if (has_outline) {
      output.WriteString("><PageContent.LinkTargets><LinkTarget Name=\"P" + std::to_string(number) +
                         "\" /></PageContent.LinkTargets></PageContent>\n");
    } else {
      output.WriteString("/>\n");
    }
  }
  output.WriteString("</FixedDocument>\n");
  sink.PartEnd();
}

void WriteSequence(PartSink& sink, std::string_view markup) {
  FilterWriter& output = sink.PartBegin("FixedDocumentSequence.fdseq");
  output.WriteString(s_xml_declaration);
  output.WriteString("<FixedDocumentSequence");
  xps::WriteAttribute(output, "xmlns", markup);
  // An absolute name, which has to be that of the part WriteFixedDocument writes.
  output.WriteString(
      ">\n<DocumentReference Source=\"/Documents/1/FixedDocument_1.fdoc\"/>\n</FixedDocumentSequence>\n");
  sink.PartEnd();
}

void WriteContentTypes(PartSink& sink) {
  FilterWriter& output = sink.PartBegin("[Content_Types].xml");
  output.WriteString(s_xml_declaration);
  output.WriteString("<Types");
  xps::WriteAttribute(output, "xmlns", xps::s_content_types_namespace);
  output.WriteString(">\n");
  for (const auto& [extension, type] : s_content_types) {
    output.WriteString("<Default");
    xps::WriteAttribute(output, "Extension", extension);
    xps::WriteAttribute(output, "ContentType", type);
    output.WriteString("/>\n");
  }
  // The override goes before the default for "xml", which would make the core properties plain
  // XML.
  output.WriteString(
      "<Override PartName=\"/docProps/core.xml\" "
      "ContentType=\"application/vnd.openxmlformats-package.core-properties+xml\"/></Types>\n");
  sink.PartEnd();
}

void WriteProperties(PartSink& sink, const PDF::PDFDoc& doc,
                     const std::function<void(const std::string&)>& report) {
  // Read before the part is opened, so that a failure can't leave it half written. The part is
  // written in any case, because the package's relationships refer to it.
  xps::CoreProperties properties;
  try {
    ReadCoreProperties(doc, properties);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (report) report("Error: " + error.GetMessage());
  }
  FilterWriter& output = sink.PartBegin("DocProps/core.xml");
  output.WriteString(s_xml_declaration);
  properties.Write(output);
  sink.PartEnd();
}

}  // namespace

void WritePageRelationships(PartSink& sink, const xps::PackageWriterContext& context,
                            const std::string& page_name, const std::set<std::string>& part_names) {
  // A page that needs no other parts gets no relationships part.
  if (part_names.empty()) return;
  // Without a slash, rfind gives npos, and adding 1 wraps it to 0, so the folder is empty.
  // "a/3.fpage" leads to "a/_rels/3.fpage.rels", and "3.fpage" to "_rels/3.fpage.rels".
  const std::size_t slash = page_name.rfind('/') + 1;
  const std::string name = page_name.substr(0, slash) + "_rels/" + page_name.substr(slash) + ".rels";
  WriteRelationships(sink, name, [&](FilterWriter& output) {
    int number = 0;
    // The set holds each name once, so a part that is used repeatedly still has one relationship.
    // The ids follow its sorted order: R0, R1 and so on.
    for (const std::string& part_name : part_names)
      WriteRelationship(output, part_name, "R" + std::to_string(number++),
                        xps::GetVocabulary(context.IsOpenXPS()).required_resource);
  });
}

void WritePackageParts(PartSink& sink, xps::PackageWriterContext& context, const PDF::PDFDoc& doc,
                       LinkTargets& links, const std::vector<PageEntry>& pages,
                       const std::function<void(const std::string&)>& report) {
  const xps::Vocabulary& vocabulary = xps::GetVocabulary(context.IsOpenXPS());
  xps::DocumentStructure structure;
  if (HasOutline(doc)) links.AddOutline(structure);
  // Goes by the entries and not by HasOutline, and has to be known before the fixed document is
  // written, which names its pages only for an outline.
  const bool has_outline = !structure.m_entries.empty();

  WriteFixedDocument(sink, vocabulary.markup, pages, has_outline);
  WriteSequence(sink, vocabulary.markup);
  WriteContentTypes(sink);
  WriteProperties(sink, doc, report);
  if (has_outline) {
    FilterWriter& output = sink.PartBegin("Documents/1/Structure/DocStruct.struct");
    output.WriteString(s_xml_declaration);
    structure.Write(context, output);
    sink.PartEnd();
    // Readers find the outline through this relationship of the fixed document.
    WriteRelationships(sink, "Documents/1/_rels/FixedDocument_1.fdoc.rels", [&](FilterWriter& rels) {
      WriteRelationship(rels, "/Documents/1/Structure/DocStruct.struct", "R0", vocabulary.document_structure);
    });
  }
  // Where a reader starts: the relationships of the package itself lead to the sequence, and from
  // there to the document and its pages.
  WriteRelationships(sink, "_rels/.rels", [&](FilterWriter& rels) {
    WriteRelationship(rels, "DocProps/core.xml", "R3", xps::s_core_properties_relationship);
    WriteRelationship(rels, "FixedDocumentSequence.fdseq", "R1", vocabulary.fixed_representation);
  });
}

}  // namespace flx::pdf2xps
