/*
 * Builds one annotation dictionary from an XFDF element and its children. The constructor makes
 * the dictionary and reads the attributes, children add entries as they start and end, and Finish
 * returns the result. PutXFDFValue keeps a default style or appearance that it finds, so the start
 * tag wins over a later child there. For a file attachment, the entries of the stream are
 * collected in a dictionary of their own, because the stream is made only when the data have been
 * read; Finish then joins the two.
 */
#include "FDF/XFDF/XFDFRecord.h"

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "FDF/XFDF/XFDFAppearance.h"
#include "FDF/XFDF/XFDFRichText.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/Codecs/ASCIIDecode.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Annots/Entries.h"
#include "SDF/Dict.h"
#include "SDF/SDFDoc.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

void ReadAttribute(Obj& dict, std::span<const XFDFAttribute> table, std::string_view name,
                   std::string_view value) {
  for (const XFDFAttribute& known : table) {
    // No early end: several rows may share the name, and one attribute may fill more than one
    // entry.
    if (known.name == name && (known.use & XFDFAttribute::e_read)) PutXFDFValue(dict, known, value);
  }
}

void ReadAttributes(Obj& dict, std::span<const XFDFAttribute> table, const char* const* attributes) {
  for (; *attributes; attributes += 2) ReadAttribute(dict, table, attributes[0], attributes[1]);
}

bool HasAttribute(const char* const* attributes, std::string_view name, std::string_view value) {
  const char* const found = FindAttribute(attributes, name);
  return found && found == value;
}

Obj* CreateAnnot(SDF::SDFDoc& doc, const char* subtype) {
  Obj* const annot = doc.CreateIndirectDict();
  annot->PutName(SDF::e_Type, "Annot");
  // Must be there before attributes are read, as the form of a line ending depends on it.
  annot->PutName(SDF::e_Subtype, subtype);
  return annot;
}

void AddGesture(Obj& annot, std::string_view text) {
  // A gesture of "1,2;3,4" adds one array [1 2 3 4] to /InkList. With a number that isn't finite,
  // the stroke is left out, and no /InkList is made for it.
  if (const auto points = ParseNumbers(text, ",;"))
    PDF::Annots::AppendNumbers(*PDF::Annots::FindOrPutArray(annot, "InkList").PushBackArray(), *points);
}

std::vector<std::uint8_t> DecodeHex(std::string_view text) {
  // The decoder would take anything else for the end, and cut the file short.
  const bool is_hex = text.find_first_not_of("0123456789ABCDEFabcdef \t\n\r") == text.npos;
  FLX_CHECK(is_hex, "The data of an attached file aren't hexadecimal");
  Filters::ASCIIHexDecode decoder(std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(text)));
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(decoder).ReadAll(bytes, text.size() / 2);
  return bytes;
}

}  // namespace

XFDFRecord::XFDFRecord(SDF::SDFDoc& doc, const char* subtype, const char* const* attributes)
    : mp_annot(CreateAnnot(doc, subtype)) {
  if (subtype == std::string_view("FileAttachment")) {
    // The "file" attribute is dropped when there is no /FS, so this goes before the attributes are
    // read.
    mp_annot->PutDict(SDF::e_FS)->PutName(SDF::e_Type, "Filespec");
    m_file = AttachedFile{SDF::OwnedValue(new SDF::Dict)};
    ReadAttributes(*m_file->stream_entries, GetFileAttributes(), attributes);
  }
  ReadAttributes(*mp_annot, GetAnnotAttributes(), attributes);
}

void XFDFRecord::StartChild(std::string_view name, const char* const* attributes) {
  if (name == "popup") StartPopup(attributes);
  if (name == "data" && m_file) StartData(attributes);
}

void XFDFRecord::EndChild(std::string_view name, std::string_view text) {
  if (name == "contents") {
    // Replaces what SetRichText may have put there, while SetRichText leaves an existing entry
    // alone. So plain contents win in either order.
    mp_annot->PutText(SDF::e_Contents, FromUtf8(text));
  } else if (name == "defaultappearance" || name == "defaultstyle") {
    // An empty element would otherwise leave an empty string that keeps a later value out.
    if (!text.empty()) ReadAttribute(*mp_annot, GetAnnotAttributes(), name, text);
  } else if (name == "vertices") {
    PutXFDFValue(*mp_annot, {name, "Vertices", XFDFAttribute::e_points, XFDFAttribute::e_read}, text);
  } else if (name == "gesture") {
    AddGesture(*mp_annot, text);
  } else if (name == "imagedata") {
    if (!mp_annot->FindObj(SDF::e_AP)) SetXFDFImageAppearance(*mp_annot, text);
  } else if (name == "data" && m_file) {
    EndData(text);
  }
}

void XFDFRecord::SetRichText(const RichTextBuilder& text) {
  if (text.GetMarkup().empty() || mp_annot->FindObj("RC")) return;
  mp_annot->PutText("RC", FromUtf8(text.GetMarkup()));
  if (!mp_annot->FindObj(SDF::e_Contents)) mp_annot->PutText(SDF::e_Contents, FromUtf8(text.GetPlainText()));
}

Obj* XFDFRecord::Finish() {
  if (mp_annot->FindObj(SDF::e_BS)) SDF::MakeValueIndirect(*mp_annot, SDF::e_BS);
  if (m_file && m_file->stream) EmbedFile();
  return mp_annot;
}

void XFDFRecord::StartPopup(const char* const* attributes) {
  if (mp_annot->FindObj(SDF::e_Popup)) return;
  Obj* const popup = CreateAnnot(*mp_annot->GetDoc(), "Popup");
  ReadAttributes(*popup, GetAnnotAttributes(), attributes);
  popup->Put(SDF::e_Parent, mp_annot);
  // The two point at each other; XFDFReader finds the pop-up by this entry and lists it in
  // /Annots.
  mp_annot->Put(SDF::e_Popup, popup);
}

void XFDFRecord::StartData(const char* const* attributes) {
  if (m_file->stream) return;
  // The element may carry attributes of the annotation and of the file. Entries that the start tag
  // has filled stay as they are.
  ReadAttributes(*mp_annot, GetAnnotAttributes(), attributes);
  ReadAttributes(*m_file->stream_entries, GetFileAttributes(), attributes);
  m_file->is_raw = HasAttribute(attributes, "MODE", "raw") || HasAttribute(attributes, "mode", "raw");
  m_file->is_hex = HasAttribute(attributes, "encoding", "hex");
}

void XFDFRecord::EndData(std::string_view text) {
  if (m_file->stream) return;
  const std::vector<std::uint8_t> decoded = m_file->is_hex ? DecodeHex(text) : std::vector<std::uint8_t>();
  // Data that aren't raw have been decoded already, so a /Filter would have them decoded a second
  // time.
  if (!m_file->is_raw) m_file->stream_entries->Erase(SDF::e_Filter);
  m_file->stream = mp_annot->GetDoc()->CreateIndirectStream(m_file->is_hex ? decoded : Common::AsBytes(text));
}

void XFDFRecord::EmbedFile() {
  const Obj& entries = *m_file->stream_entries;
  // Clones, because the collected entries die with this record while the stream belongs to the
  // document.
  for (SDF::DictIterator entry = entries.DictBegin(); entry != entries.DictEnd(); ++entry)
    m_file->stream->PutClone(entry.Key(), entry.Value());
  m_file->stream->PutName(SDF::e_Type, "EmbeddedFile");
  mp_annot->FindObj(SDF::e_FS)->PutDict(SDF::e_EF)->Put(SDF::e_F, m_file->stream);
}

const char* FindAttribute(const char* const* attributes, std::string_view name) {
  for (; *attributes; attributes += 2) {
    if (attributes[0] == name) return attributes[1];
  }
  return nullptr;
}

}  // namespace flx::FDF
