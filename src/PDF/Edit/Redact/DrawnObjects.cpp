/*
 * Walks content recursively and collects the objects it draws, each under its identity, so that
 * two references to one object count as the same. AddPage and AddAppearance open a reader,
 * AddContent passes its elements to AddElement, and that returns to AddContent for nested streams.
 * IsNew decides whether a stream is read, while Add notes each use, so a second use shows up as a
 * repetition even though the content isn't read again.
 */
#include "PDF/Edit/Redact/DrawnObjects.h"

#include <algorithm>

#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Redact/Search/StructureTexts.h"
#include "PDF/PDFDoc.h"
#include "SDF/Damage.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Only properties that belong to a document count, and only if they have one of the keys in
// s_told_texts.
bool RepeatsText(const Obj* properties) {
  return properties && properties->GetDoc() &&
         std::any_of(std::begin(s_told_texts), std::end(s_told_texts),
                     [&](SDF::StdName key) { return properties->FindObj(key); });
}

}  // namespace

Obj* GetIdentity(Obj* obj) {
  Obj* const reference = obj ? SDF::GetReference(obj) : nullptr;
  return reference ? reference : obj;
}

void DrawnObjects::Add(Obj* obj) {
  // When the first insertion finds the object already there, this is at least its second use.
  if (obj && !m_objects.insert(GetIdentity(obj)).second) m_repeated.insert(GetIdentity(obj));
}

bool DrawnObjects::IsNew(Obj& content) {
  // Content with its own resources is read once for the whole collection, other content once per
  // page. A page that is listed twice and has its own resources is thus read only the first time.
  auto& entered = content.FindObj(SDF::e_Resources) ? m_entered : m_entered_on_page;
  return entered.insert(GetIdentity(&content)).second;
}

void DrawnObjects::AddContent(IElementReader& reader) {
  while (const Element* const element = NextSkippingErrors(reader)) AddElement(reader, *element);
}

// What can't be opened draws nothing.
void DrawnObjects::AddPage(const Page& page) {
  // Has to come before IsNew, which would otherwise compare with what the previous page has
  // entered.
  StartPage();
  if (!IsNew(*page.GetSDFObj())) return;
  ElementReader reader;
  if (SDF::SkipDamage([&] { reader.Begin(page); })) AddContent(reader);
}

void DrawnObjects::AddAppearance(Obj& stream, const Obj& page) {
  // Noted before the check, so that an appearance shared by two annotations counts as repeated.
  Add(&stream);
  if (!IsNew(stream)) return;
  ElementReader reader;
  if (SDF::SkipDamage([&] { reader.Begin(&stream, FindResources(page)); })) AddContent(reader);
}

void DrawnObjects::AddDocument(const PDFDoc& doc) {
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    AddPage(*page);
    // Follows AddPage without another StartPage, so page and appearances share the set of streams
    // entered on this page.
    ForEachAppearance(*page->GetSDFObj(), [&](Obj& stream) { AddAppearance(stream, *page->GetSDFObj()); });
  }
}

void DrawnObjects::AddElement(IElementReader& reader, const Element& element) {
  const Element::Type type = element.GetType();
  if (type == Element::e_marked_content_begin || type == Element::e_marked_content_point) {
    if (RepeatsText(element.GetMCPropertyDict())) Add(element.GetMCPropertyDict());
    return;
  }
  if (type == Element::e_text) {
    AddFont(element.GetGState()->GetFont());
    // Records the codes for all fonts, also for those that AddFont passes over.
    m_fonts.Record(element);
  }
  if (type == Element::e_image) AddImageParts(*element.GetXObject());
  if (type == Element::e_image || type == Element::e_form || type == Element::e_shading)
    Add(element.GetXObject());
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    const PatternColor* const pattern = FindPaintedPattern(element, side);
    // Tiling patterns are streams and are added with the nested content below.
    if (pattern && !pattern->IsTiling()) AddShadingPattern(*pattern->GetSDFObj());
  }
  ForEachNested(reader, element, [&](const NestedContent& nested) {
    Obj& stream = nested.GetStream();
    // Forms were added above with their element. Adding them here again would make each one look
    // repeated.
    if (nested.GetKind() == NestedContent::e_soft_mask || nested.GetKind() == NestedContent::e_pattern)
      Add(&stream);
    // Marking the stream before it is read also ends the recursion when a form draws itself.
    if (IsNew(stream)) nested.Read([&] { AddContent(reader); });
  });
}

void DrawnObjects::AddImageParts(const Obj& image) {
  // Either mask may be absent, as Add ignores null.
  Add(SDF::FindStream(&image, SDF::e_SMask));
  Add(SDF::FindStream(&image, SDF::e_Mask));
  const Obj* const alternates = SDF::FindArray(&image, SDF::e_Alternates);
  for (std::size_t i = 0; alternates && i < alternates->Size(); ++i)
    Add(SDF::FindStream(alternates->GetAt(i), SDF::e_Image));
}

// Others don't tell which letters were needed.
void DrawnObjects::AddFont(const Font& font) {
  if (font.GetSDFObj() && (font.IsSubsetted() || font.GetType() == Font::e_Type3)) Add(font.GetSDFObj());
}

void DrawnObjects::AddShadingPattern(Obj& pattern) {
  Add(&pattern);
  // A direct one lives and dies with its pattern.
  Obj* const shading = pattern.FindObj(SDF::e_Shading);
  if (shading && shading->IsIndirect()) Add(shading);
}

}  // namespace flx::PDF
