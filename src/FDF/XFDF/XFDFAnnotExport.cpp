/*
 * Writes one annotation as an XFDF element with its attributes, children and, on request, the
 * bytes of its attached file. ExportAnnotation picks the element name from the subtype, collects
 * the attributes through the shared tables, starts the element and then writes the children into
 * it. Attributes wait in the writer for the next StartElement, so those of the annotation must all
 * be added before its element is started, and those of a child just before the child. Widgets
 * share this path but get only the children that make sense for a form field.
 */
#include "FDF/XFDF/XFDFAnnotExport.h"

#include <algorithm>

#include "Common/Bytes.h"
#include "FDF/XFDF/XFDFActions.h"
#include "FDF/XFDF/XFDFAppearance.h"
#include "FDF/XFDF/XFDFExport.h"
#include "FDF/XFDF/XFDFRichText.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "PDF/Annots/Points.h"
#include "PDF/Base/FileSpec.h"
#include "PDF/Forms/Field.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Values.h"
#include "XML/XMLWriter.h"

namespace flx::FDF {

using SDF::Obj;
using XML::XMLWriter;

namespace {

// --- Attributes

// The older way to say it: two radii, the width, and the dashes.
const Obj* FindInBorderArray(const Obj& annot, std::string_view key) {
  // With [0 0 2 [3 1]], the key "W" gives 2 and "D" gives [3 1]. The array can't express a style,
  // so "S" finds nothing, and a short array yields null for what it lacks.
  const Obj* const border = SDF::FindArray(&annot, SDF::e_Border);
  const std::size_t index = key == "W" ? 2 : 3;
  return border && key != "S" && index < border->Size() ? border->GetAt(index) : nullptr;
}

// Looks in the annotation itself, or in the sub-dictionary that the attribute names as its holder.
// The border array counts only when there is no /BS at all: a /BS without a width doesn't fall
// back to it.
const Obj* FindValue(const Obj& dict, const XFDFAttribute& attribute) {
  if (!attribute.holder) return dict.FindObj(attribute.key);
  const std::string_view holder_key = attribute.holder;
  const Obj* const holder = SDF::FindDict(&dict, attribute.holder);
  if (!holder) return holder_key == "BS" ? FindInBorderArray(dict, attribute.key) : nullptr;
  // Only clouds have an intensity.
  if (holder_key == "BE" && !SDF::IsNamed(holder->FindObj(SDF::e_S), "C")) return nullptr;
  return holder->FindObj(attribute.key);
}

const Obj* FindEmbeddedFile(const Obj& annot) {
  return PDF::FileSpec(annot.FindObj(SDF::e_FS)).GetEmbeddedStream();
}

// From the last to the first, since the writer turns them round.
void AddAttributes(XMLWriter& writer, const Obj& dict, std::span<const XFDFAttribute> table,
                   XFDFAttribute::Use use) {
  for (auto attribute = table.rbegin(); attribute != table.rend(); ++attribute) {
    if (!(attribute->use & use)) continue;
    // A value that is missing or doesn't suit the form gives no text, and so no attribute.
    if (const auto text = FormatAs(attribute->form, FindValue(dict, *attribute)))
      writer.AddAttribute(attribute->name, *text);
    // A file specification also contributes what its embedded stream says about the file, as
    // attributes of the same element.
    const Obj* const file = attribute->form == XFDFAttribute::e_file_spec ? FindEmbeddedFile(dict) : nullptr;
    if (file) AddAttributes(writer, *file, GetFileAttributes(), use);
  }
}

// For all but free text whose appearance shows the style.
FreeTextStyle GetStoredStyle(const Obj& annot, bool is_free_text) {
  // A color is looked up for free text alone, while /DS is taken from any annotation.
  const Obj* const color = is_free_text ? annot.FindObj("TextColor") : nullptr;
  return {FormatValue(annot.FindObj("DS")), FormatAs(XFDFAttribute::e_color, color).value_or("")};
}

// --- Children

void WriteIfThere(XMLWriter& writer, const char* name, const std::optional<std::string>& text) {
  if (text) writer.WriteElement(name, *text);
}

void WriteUnlessEmpty(XMLWriter& writer, const char* name, const std::string& text) {
  if (!text.empty()) writer.WriteElement(name, text);
}

// The markup is written unescaped, or its tags would turn into plain text. That is why it must
// first pass ToEmbeddableMarkup; if that returns nothing, the element is left out.
void WriteRichContents(XMLWriter& writer, const Obj* rich_text) {
  const std::optional<std::string> markup =
      rich_text ? ToEmbeddableMarkup(FormatValue(rich_text)) : std::nullopt;
  if (markup) writer.WriteElement("contents-richtext", *markup, /*escape_text=*/false);
}

// Called while the parent's element is open, so that the pop-up ends up inside it. The parent's
// own attributes have been used up by then.
void WritePopup(XMLWriter& writer, const Obj* popup) {
  if (!popup) return;
  AddAttributes(writer, *popup, GetAnnotAttributes(), XFDFAttribute::e_annots);
  writer.StartElement("popup");
  writer.EndElement();
}

void WriteInkList(XMLWriter& writer, const Obj* comment) {
  if (!SDF::FindArray(comment, SDF::e_InkList)) return;
  writer.StartElement("inklist");
  // A path that gives no point list is skipped, but the "inklist" around it stays, even if it ends
  // up empty.
  for (const Obj* const path : PDF::Annots::ListInkPaths(*comment))
    WriteIfThere(writer, "gesture", FormatPointList(path));
  writer.EndElement();
}

// Each entry of `additional` has its key as the trigger, while the main action gets "U".
// WriteAction accepts a null activation, so a widget with nothing but additional actions needs no
// case of its own.
void WriteActions(XMLWriter& writer, Obj* activation, const Obj* additional) {
  if (!activation && !additional) return;
  writer.StartElement("OnActivation");
  if (additional) {
    for (SDF::DictIterator entry = additional->DictBegin(); entry != additional->DictEnd(); ++entry)
      WriteAction(writer, entry.Value(), FormatValue(&entry.Key()).c_str());
  }
  WriteAction(writer, activation, "U");
  writer.EndElement();
}

void WriteChildElements(XMLWriter& writer, const Obj& annot, bool is_widget) {
  // For a widget these lookups give null, which the functions below take as nothing to write.
  // Values, default appearance and actions are read from any annotation.
  const auto find_comments = [&](const char* key) { return is_widget ? nullptr : annot.FindObj(key); };
  const Obj* const comment = is_widget ? nullptr : &annot;
  WriteIfThere(writer, "vertices", FormatPointList(find_comments("Vertices")));
  WriteFieldValue(writer, "value", annot.FindObj(SDF::e_V));
  WriteRichContents(writer, find_comments("RC"));
  WritePopup(writer, SDF::FindDict(comment, SDF::e_Popup));
  WriteInkList(writer, comment);
  WriteFieldValue(writer, "defaultvalue", annot.FindObj(SDF::e_DV));
  WriteIfThere(writer, "defaultappearance", FormatAs(XFDFAttribute::e_operators, annot.FindObj(SDF::e_DA)));
  WriteUnlessEmpty(writer, "contents", FormatValue(find_comments("Contents")));
  WriteActions(writer, annot.FindObj(SDF::e_A), is_widget ? SDF::FindDict(&annot, SDF::e_AA) : nullptr);
}

// --- Attached files

// Until the data end, or `take` returns false.
template <class Take>
bool ReadInBlocks(const std::unique_ptr<Filters::Filter>& data, const Take& take) {
  // The reference may bind to a temporary filter, which lives until this call returns. The filter
  // must not be null.
  Filters::FilterReader reader(*data);
  std::uint8_t buffer[4096];
  while (const std::size_t size = reader.Read(buffer)) {
    if (!take(std::span<const std::uint8_t>(buffer, size))) return false;
  }
  return true;
}

// The declared type alone isn't enough: each decoded byte must be printable ASCII, a tab or a line
// break. One accented letter in UTF-8 is enough to have the file written as hex. The data are
// decoded only if the declared type matches.
bool IsPlainText(const Obj& file) {
  const auto is_plain = [](std::uint8_t c) {
    return (c >= ' ' && c <= '~') || c == '\t' || c == '\n' || c == '\r';
  };
  return FormatValue(file.FindObj(SDF::e_Subtype)) == "text/plain" &&
         ReadInBlocks(SDF::DecodeCompactStream(file),
                      [&](auto block) { return std::all_of(block.begin(), block.end(), is_plain); });
}

void WriteFileData(XMLWriter& writer, const Obj& file) {
  const Obj* filter = file.FindObj(SDF::e_Filter);
  // [/FlateDecode] means the same as /FlateDecode, and unwrapping it lets the file still be
  // written raw.
  if (filter && filter->IsArray() && filter->Size() == 1) filter = filter->GetAt(0);
  const bool is_text = IsPlainText(file);
  // The element has room for the name of one filter.
  const bool is_raw = !is_text && (!filter || filter->IsName()) && !file.FindObj(SDF::e_DecodeParms);

  // Raw data keep their compression, so a reader needs the filter's name to undo it. With two
  // filters, or with decode parameters, the data are decoded here instead and no filter is named.
  if (is_raw && filter) writer.AddAttribute("filter", FormatValue(filter));
  writer.AddAttribute("length", std::to_string(file.GetRawStreamLength()));
  writer.AddAttribute("encoding", is_text ? "ascii" : "hex");
  writer.AddAttribute("MODE", is_raw ? "raw" : "filtered");
  writer.WriteElement("data", [&] {
    ReadInBlocks(is_raw ? file.GetRawStream(true) : SDF::DecodeCompactStream(file), [&](auto block) {
      // Text goes through the writer, which must escape characters such as the ampersand. Hex
      // digits need no escaping and go straight to the output.
      is_text ? writer.WriteText(Common::AsText(block)) : writer.GetOutput().WriteHex(block);
      return true;
    });
  });
}

// Null for a subtype that has no element, which makes ExportAnnotation write nothing.
const char* GetElementName(std::string_view subtype) {
  if (subtype == "Link") return "link";
  return subtype == "Widget" ? "widget" : FindWord(s_comment_elements, subtype);
}

// The type may be stored on a parent field, so it is looked up with inheritance.
bool IsSignature(Obj& widget) {
  return SDF::IsNamed(PDF::Field(&widget).FindInheritedAttribute(SDF::e_FT), "Sig");
}

}  // namespace

void ExportAnnotation(XMLWriter& writer, Obj& annot, bool include_file_data) {
  const std::string subtype = annot.IsDict() ? SDF::GetNameOrText(annot.FindObj(SDF::e_Subtype)) : "";
  const char* const element = GetElementName(subtype);
  if (!element) return;
  const bool is_widget = subtype == "Widget", is_free_text = subtype == "FreeText";

  // The style seen in the appearance comes first. The stored one is used when the annotation is no
  // free text or its appearance has no readable text.
  const std::optional<FreeTextStyle> shown_style = is_free_text ? AnalyzeFreeTextStyle(annot) : std::nullopt;
  const FreeTextStyle style = shown_style ? *shown_style : GetStoredStyle(annot, is_free_text);
  AddAttributes(writer, annot, GetAnnotAttributes(),
                is_widget ? XFDFAttribute::e_widgets : XFDFAttribute::e_annots);
  if (!style.text_color.empty()) writer.AddAttribute("TextColor", style.text_color);
  const auto justification = FormatAs(XFDFAttribute::e_justification, annot.FindObj(SDF::e_Q));
  if (is_free_text && justification) writer.AddAttribute("justification", *justification);

  writer.StartElement(element);
  WriteUnlessEmpty(writer, "defaultstyle", style.default_style);
  // The picture is limited to stamps and signature fields. The subtype is checked first, so that
  // only widgets are treated as fields.
  if (subtype == "Stamp" || (is_widget && IsSignature(annot))) WriteAppearanceImage(writer, annot);
  WriteChildElements(writer, annot, is_widget);
  const Obj* const file =
      include_file_data && subtype == "FileAttachment" ? FindEmbeddedFile(annot) : nullptr;
  if (file) WriteFileData(writer, *file);
  writer.EndElement();
}

}  // namespace flx::FDF
