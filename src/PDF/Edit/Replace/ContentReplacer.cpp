/*
 * Carries out replacements on a page in two passes: a plan is made of the whole page first, and
 * only then is the content written anew. The rewriter reads the same elements in the same order as
 * the planner did, and finds the edits by element number and text position. Forms with changes
 * inside become copies, level by level. The texts of regions are written last, over the finished
 * page, in styles that the replacer keeps from one page to the next.
 */
#include "PDF/Edit/Replace/ContentReplacer.h"

#include <algorithm>

#include "Common/Exception.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Edit/ContentFilter.h"
#include "PDF/Edit/Replace/ReplacementPlan.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// With the entries of the form, and no content yet.
Obj& CreateFormLike(const Obj& form) {
  Obj& copy = *form.GetDoc()->CreateIndirectStream({});
  for (auto entry = form.DictBegin(); entry != form.DictEnd(); ++entry) {
    if (!entry.Value()->IsNull()) PutReferenceOrCopy(copy, entry.Key(), *entry.Value());
  }
  // The filters belong to the old data, and so does its decoded length. The new content is written
  // without them.
  for (const char* const key : {"Filter", "DecodeParms", "DL"}) copy.Erase(key);
  return copy;
}

// Writes a page anew as a plan says.
class Rewriter {
public:
  // The plan is held by reference and must outlive the rewriter.
  explicit Rewriter(const ReplacementPlan& plan) : m_plan(plan) {}

  void RewritePage(const Page& page) {
    ContentFilter filter(page);
    m_reader.Begin(page);
    RewriteContent(filter);
  }

private:
  // Ends the reader's level, and the filter.
  void RewriteContent(ContentFilter& filter) {
    while (Element* const element = m_reader.Next()) {
      filter.Take(*element);
      // The number must rise by one for each element, even for those that need no change, because
      // the planner counted them so.
      RewriteElement(*element, m_next_element++, filter);
    }
    m_reader.End();
    filter.End();
  }

  void RewriteElement(const Element& element, std::size_t index, ContentFilter& filter) {
    switch (element.GetType()) {
      case Element::e_text:
        return m_plan.Changes(index) ? RewriteText(element, index, filter) : filter.Keep();
      case Element::e_image:
        return m_plan.Changes(index) ? WriteXObject(m_plan.images.at(index), filter) : filter.Keep();
      case Element::e_form:
        return RewriteForm(element, index, filter);
      case Element::e_marked_content_begin:
      case Element::e_marked_content_point:
        return RewriteMarkedContent(element.GetMCPropertyDict(), index, filter);
      case Element::e_path:
      case Element::e_inline_image:
      case Element::e_shading:
        return filter.Keep();
      default:
        // The filter has already taken the element, and nothing is written for it here.
        return;
    }
  }

  static void WriteXObject(Obj* xobject, ContentFilter& filter) {
    Element& piece = filter.MakePiece();
    piece.SetXObject(&SDF::Require(xobject));
    filter.Write(piece);
  }

  // Other pages may draw the form too, so a changed one is a copy.
  void RewriteForm(const Element& form, std::size_t index, ContentFilter& filter) {
    if (!m_plan.Changes(index)) {
      // The reader doesn't enter the form, so the count has to jump over its elements. If the form
      // is element 4 and has three elements inside, the next one is 8. Without the jump, all later
      // edits would hit the wrong elements.
      m_next_element = m_plan.extents[index].end_element;
      return filter.Keep();
    }
    Obj& copy = CreateFormLike(*form.GetXObject());
    ContentFilter inner(copy);
    bool isolated = false, knockout = false;
    // The reader has to be inside the form before RewriteContent starts, which also leaves it
    // again at the end.
    form.GetFormXObj()->IsTransparencyGroup(isolated, knockout) ? m_reader.GroupFormBegin()
                                                                : m_reader.FormBegin();
    // This ends the inner filter, so the copy has its content before it is drawn.
    RewriteContent(inner);
    WriteXObject(&copy, filter);
  }

  // Readers would copy the /ActualText in the place of the new text.
  void RewriteMarkedContent(Obj* properties, std::size_t index, ContentFilter& filter) const {
    // The extent of the beginning element reaches to the end of its sequence, so erased text
    // anywhere inside counts.
    if (!properties || !properties->FindObj(SDF::e_ActualText) || !m_plan.ErasesText(index))
      return filter.KeepMarkedContent(properties);
    // Other content may use the same properties, so the entry is erased from a clone.
    const SDF::OwnedValue rest(properties->GetDirect()->Clone());
    rest->Erase(SDF::e_ActualText);
    filter.KeepMarkedContent(rest.get());
  }

  // Neighbours that change alike stay one run.
  void RewriteText(const Element& text, std::size_t index, ContentFilter& filter) {
    GetCharacters(text, m_characters);
    const auto get_edit = [&](const CharData& character) {
      // Plan positions count bytes of text through the page. The character's offset in this string
      // is added to where the string starts.
      const auto offset = static_cast<std::uint32_t>(character.char_data - text.GetTextData());
      const auto edit = m_plan.characters.find(m_plan.extents[index].first_position + offset);
      return edit != m_plan.characters.end() ? edit->second : ReplacementPlan::CharEdit();
    };
    const double scale = GetTextScale(text);
    for (auto first = m_characters.begin(), end = first; first != m_characters.end(); first = end) {
      const ReplacementPlan::CharEdit edit = get_edit(*first);
      // The replacement stands on the first position of a marker only, so that character forms a
      // run of its own and the new text is written once.
      end = std::find_if(first + 1, m_characters.end(),
                         [&](const CharData& next) { return get_edit(next) != edit; });
      // Shifts are lengths on the page to the left, while offsets run along the text. A shift of 6
      // at a scale of 2 gives an offset of -3.
      const double offset = scale > 0 ? -edit.shift / scale : 0;
      // An empty replacement writes nothing: the marker just disappears and the line closes up.
      if (edit.replacement && !edit.replacement->IsEmpty()) {
        ShadowElement& run = filter.MakeRun(*first, offset);
        SetReplacementText(run, *edit.replacement);
        filter.Write(run);
      }
      if (!edit.is_erased) filter.KeepCharacters({first, end}, offset);
    }
  }

  const ReplacementPlan& m_plan;
  ElementReader m_reader;
  // Runs on through nested forms, as the numbers in the plan do.
  std::size_t m_next_element = 0;
  std::vector<CharData> m_characters;
};

}  // namespace

void ContentReplacer::AddMarker(const UString& key, const UString& replacement) {
  // A second replacement for the same key takes the place of the first.
  m_markers[key] = UString(FontSupport::ToShownLine(replacement.Units()));
}

void ContentReplacer::SetMarkerDelimiters(const UString& start, const UString& end) {
  m_start_delimiter = start;
  m_end_delimiter = end;
}

std::size_t ContentReplacer::Process(const Page& page) {
  FLX_CHECK(page.IsValid(), "The page is not valid");
  const SDF::SDFDoc* const doc = page.GetSDFObj()->GetDoc();
  for (TextRegion& region : m_text_regions) {
    // A save empties the handles on a document's colour spaces.
    if (region.style && (doc != mp_doc || !region.style->color_space)) region.style.reset();
  }
  mp_doc = doc;

  // Planning may throw and writes nothing, so it has to be complete before the first change to the
  // page.
  const ReplacementPlan plan = PlanReplacements(*this, page);
  if (!plan.characters.empty() || !plan.images.empty()) Rewriter(plan).RewritePage(page);
  for (const TextRegion& region : m_text_regions) {
    // A style may come from an earlier page of the same document. A region in which no text was
    // ever found has none, and its text isn't written.
    if (region.style) WriteRegionText(page, region);
  }
  m_overfull_line_count += plan.overfull_line_count;
  // Each marker has its replacement at one position, so this counts markers. One that a text
  // region erased has lost its replacement and doesn't count.
  return static_cast<std::size_t>(
      std::count_if(plan.characters.begin(), plan.characters.end(),
                    [](const auto& edit) { return edit.second.replacement != nullptr; }));
}

void ContentReplacer::WriteRegionText(const Page& page, const TextRegion& region) {
  const TextStyle& style = *region.style;
  const Font font = Font::CreateFromName(*page.GetSDFObj()->GetDoc(), style.font_name.c_str(), &region.text);
  ElementWriter writer;
  ElementBuilder builder;
  writer.Begin(page, ElementWriter::e_over, false);
  Element* const begin = builder.CreateTextBegin(font, style.font_size);
  GState& state = *begin->GetGState();
  // The pattern of the old text stays behind; the new one is black.
  if (style.color_space.GetType() != ColorSpace::e_pattern) {
    state.SetFillColorSpace(style.color_space);
    state.SetFillColor(style.color);
  }
  state.SetLeading(s_line_spacing * style.font_size);
  writer.WriteElement(begin);
  // The transformation changes nothing; the call only puts the corners of the region in order.
  LayoutTextInBox(TransformRectBBox({}, region.rect), region.text, font, style.font_size, -1, writer, builder,
                  true);
  writer.WriteElement(builder.CreateTextEnd());
  writer.End();
}

}  // namespace flx::PDF
