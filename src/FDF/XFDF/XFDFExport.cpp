/*
 * Writes an FDF document as XFDF: fields, annotations, page matrices and the name of the PDF file,
 * each only if the document has it. WriteXFDF opens the root and passes each part to its own
 * function, with ExportAnnotation doing the work for annotations. Attributes are added before the
 * element they belong to is started. WriteFieldValue is shared with the export of widgets, so both
 * write values alike.
 */
#include "FDF/XFDF/XFDFExport.h"

#include "Common/Text/XMLEscape.h"
#include "FDF/FDFDoc.h"
#include "FDF/XFDF/XFDFAnnotExport.h"
#include "FDF/XFDF/XFDFValues.h"
#include "SDF/Values.h"
#include "XML/XMLWriter.h"

namespace flx::FDF {

using SDF::Obj;
using XML::XMLWriter;

namespace {

void WriteFields(XMLWriter& writer, Obj& fields) {
  writer.StartElement("fields");
  std::size_t open_count = 0;
  FieldPathWalk walk(&fields);
  while (const Obj* const field = walk.Next()) {
    // Closes all that is not an ancestor of this field. If A has the child B and C follows A, the
    // levels are 1, 2, 1, and C first closes B and then A. Levels must count from 1: with 0 this
    // loop would not end.
    for (; open_count >= walk.GetLevel(); --open_count) writer.EndElement();
    if (const Obj* const name = field->FindObj(SDF::e_T)) writer.AddAttribute("name", FormatValue(name));
    writer.StartElement("field");
    ++open_count;
    // Written right after the start, so that the value precedes any child fields.
    WriteFieldValue(writer, "value", field->FindObj(SDF::e_V));
  }
  for (; open_count > 0; --open_count) writer.EndElement();
  writer.EndElement();
}

void WriteAnnots(XMLWriter& writer, const Obj& annots, bool include_file_data) {
  writer.StartElement("annots");
  for (std::size_t i = 0; i < annots.Size(); ++i)
    ExportAnnotation(writer, *annots.GetAt(i), include_file_data);
  writer.EndElement();
}

// The default matrix has no page.
void WriteMatrix(XMLWriter& writer, const Obj* matrix, const Obj* page) {
  const std::optional<std::string> numbers = FormatNumberList(matrix);
  // Returns before any attribute is added, or it would stick to the next element.
  if (!numbers) return;
  if (page) writer.AddAttribute("page", FormatValue(page));
  writer.AddAttribute("matrix", *numbers);
  writer.StartElement(page ? "pgmtx" : "defmtx");
  writer.EndElement();
}

void WritePageMatrices(XMLWriter& writer, const Obj& matrices) {
  writer.StartElement("pages");
  const Obj* const usual = matrices.FindObj("DefaultMatrix");
  WriteMatrix(writer, usual, nullptr);
  // The exceptions are written only beside a default matrix. The key of each entry is the page it
  // applies to.
  if (const Obj* const exceptions = usual ? SDF::FindDict(&matrices, "Exceptions") : nullptr) {
    for (SDF::DictIterator entry = exceptions->DictBegin(); entry != exceptions->DictEnd(); ++entry)
      WriteMatrix(writer, entry.Value(), &entry.Key());
  }
  writer.EndElement();
}

}  // namespace

void WriteXFDF(Filters::FilterWriter& output, const FDFDoc& doc, bool include_file_data) {
  const Obj* const fdf = doc.FindFDF();
  // Without an FDF dictionary the output stays empty, without even a root element.
  if (!fdf) return;
  XMLWriter writer(output);
  // The writer reverses attributes, so "xmlns" comes out ahead of "xml:space".
  writer.AddAttribute("xml:space", "preserve");
  writer.AddAttribute("xmlns", "http://ns.adobe.com/xfdf/");
  writer.StartElement("xfdf");
  if (Obj* const fields = SDF::FindArray(fdf, SDF::e_Fields)) WriteFields(writer, *fields);
  if (const Obj* const annots = SDF::FindArray(fdf, SDF::e_Annots))
    WriteAnnots(writer, *annots, include_file_data);
  if (const Obj* const matrices = SDF::FindDict(fdf, "PageMatrix")) WritePageMatrices(writer, *matrices);
  if (fdf->FindObj(SDF::e_F)) {
    writer.AddAttribute("href", Common::UStringToXMLUtf8(doc.GetPDFFileName()));
    writer.StartElement("f");
  }
  // Closes the root, and "f" too if it was started.
  writer.EndAllElements();
}

void WriteFieldValue(XMLWriter& writer, const char* name, const Obj* value) {
  // An empty element would say that the field was cleared.
  if (!value || value->IsDict()) return;
  // A list with several choices gives one element for each, all with the same name. An empty array
  // still gives a single element.
  if (!value->IsArray() || value->Size() == 0) return writer.WriteElement(name, FormatValue(value));
  for (std::size_t i = 0; i < value->Size(); ++i) writer.WriteElement(name, FormatValue(value->GetAt(i)));
}

}  // namespace flx::FDF
