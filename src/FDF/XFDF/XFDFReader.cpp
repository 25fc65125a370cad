/*
 * Turns the events of an XML parser into the fields, annotations and commands of an FDF document.
 * Text gathers in m_text between tags and is used at the next one. Outside rich text, tags drive a
 * stack of open fields and one of open annotations; within "contents-richtext" they go to a
 * RichTextBuilder, whose result is handed to the innermost annotation at the end. Flags for the
 * sections decide whether a value counts and which command an annotation gets. Read moves the
 * commands out, so a reader is good for one file.
 */
#include "FDF/XFDF/XFDFReader.h"

#include "Common/Exception.h"
#include "FDF/FDFDoc.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Entries.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

// That of a string in PDF 1.7. Each field below repeats the name, so a small file could take hours otherwise.
constexpr std::size_t s_max_name_length = 32767;

// Without an '@', rfind gives npos, and npos + 1 wraps to 0, so the name stays whole.
std::string_view GetLocalName(std::string_view name) { return name.substr(name.rfind('@') + 1); }

}  // namespace

XFDFReader::XFDFReader(Filters::Filter& input, FDFDoc& doc)
    : XMLParser(input), m_doc(doc), m_fields(*doc.GetFDF()) {}

std::vector<XFDFCommand> XFDFReader::Read() {
  // No element is that deep, so the parser doesn't stop.
  SetTargetDepth(-1);
  Advance();
  return std::move(m_commands);
}

void XFDFReader::StartElement(const char* full_name, const char** attributes) {
  XMLParser::StartElement(full_name, attributes);
  if (m_rich_text) {
    // The text before this tag has to go in first, or it would end up inside the new element.
    m_rich_text->AddText(m_text);
    m_rich_text->StartElement(GetLocalName(full_name), attributes);
  } else {
    StartOutsideRichText(GetLocalName(full_name), attributes);
  }
  m_text.clear();
}

void XFDFReader::EndElement(const char* full_name) {
  XMLParser::EndElement(full_name);
  m_rich_text ? EndInRichText(GetLocalName(full_name)) : EndOutsideRichText(GetLocalName(full_name));
  m_text.clear();
}

void XFDFReader::StartOutsideRichText(std::string_view name, const char* const* attributes) {
  SetSection(name, true);
  if (name == "field") {
    StartField(FindAttribute(attributes, "name"));
  } else if (name == "f") {
    ReadFileName(FindAttribute(attributes, "href"));
  } else if (name == "contents-richtext") {
    m_rich_text.emplace();
  } else if (const char* const subtype = FindName(s_comment_elements, name)) {
    m_open_annots.emplace_back(m_doc.GetSDFDoc(), subtype, attributes);
  } else if (!m_open_annots.empty()) {
    m_open_annots.back().StartChild(name, attributes);
  }
}

void XFDFReader::EndOutsideRichText(std::string_view name) {
  SetSection(name, false);
  if (name == "field") {
    EndField();
  } else if (name == "value") {
    // A name that isn't empty proves that a field is open, which AddValue needs for
    // m_open_fields.back().
    if (m_in_fields && !m_field_name.empty()) AddValue();
  } else if (name == "id") {
    if (m_in_delete) m_commands.push_back({XFDFCommand::e_delete, nullptr, FromUtf8(m_text)});
  } else if (FindName(s_comment_elements, name)) {
    EndAnnot();
  } else if (!m_open_annots.empty()) {
    m_open_annots.back().EndChild(name, m_text);
  }
}

void XFDFReader::EndInRichText(std::string_view name) {
  m_rich_text->AddText(m_text);
  // With nothing open in the builder, this is the end of "contents-richtext" itself.
  if (m_rich_text->HasOpenElement()) return m_rich_text->EndElement(name);
  if (!m_open_annots.empty()) m_open_annots.back().SetRichText(*m_rich_text);
  m_rich_text.reset();
}

void XFDFReader::SetSection(std::string_view name, bool is_open) {
  if (name == "fields") m_in_fields = is_open;
  if (name == "annots") m_in_fields = false;
  if (name == "add") m_in_add = is_open;
  if (name == "modify") m_in_modify = is_open;
  if (name == "delete") m_in_delete = is_open;
}

void XFDFReader::ReadFileName(const char* href) {
  // Only the first "f" counts, even when it has no usable href.
  if (!std::exchange(m_has_met_file, true) && href && *href) m_doc.SetPDFFileName(FromUtf8(href));
}

// A partial name may hold dots itself.
void XFDFReader::StartField(const char* name) {
  // Pushed for a nameless field too, since EndField pops one at its end tag. For "b" within "a"
  // the entry holds 1, and cutting "a.b" back to that length leaves "a".
  m_open_fields.push_back({m_field_name.size()});
  if (!name) return;
  m_field_name.append(m_field_name.empty() ? "" : ".").append(name);
  FLX_CHECK(m_field_name.size() <= s_max_name_length, "The name of a field is too long");
}

void XFDFReader::EndField() {
  m_field_name.resize(m_open_fields.back().parent_name_length);
  m_open_fields.pop_back();
}

// Several values are the choices in a list.
void XFDFReader::AddValue() {
  Obj*& field = m_open_fields.back().dict;
  if (!field) {
    field = m_fields.Create(FromUtf8(m_field_name)).GetSDFObj();
    field->PutText(SDF::e_V, FromUtf8(m_text));
    return;
  }
  // The second value turns the string into an array: "x" and then "y" give [(x) (y)], and a third
  // is appended. The text is copied out first because PutArray replaces the entry that first
  // points to.
  if (const Obj* const first = field->FindObj(SDF::e_V); first->IsString()) {
    const UString text = SDF::GetText(first);
    field->PutArray(SDF::e_V)->PushBackText(text);
  }
  field->FindObj(SDF::e_V)->PushBackText(FromUtf8(m_text));
}

void XFDFReader::EndAnnot() {
  Obj* const annot = m_open_annots.back().Finish();
  m_open_annots.pop_back();
  Obj& annots = PDF::Annots::FindOrPutArray(*m_doc.GetFDF(), SDF::e_Annots);
  if (Obj* const popup = annot->FindObj(SDF::e_Popup)) annots.PushBack(popup);
  annots.PushBack(annot);
  if (m_in_add || m_in_modify)
    m_commands.push_back({m_in_add ? XFDFCommand::e_add : XFDFCommand::e_modify, annot});
}

}  // namespace flx::FDF
