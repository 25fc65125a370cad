#include "PDF/Edit/FlattenedComments.h"

#include <algorithm>
#include <set>

#include "Common/Text/Uni.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Pages/PageIterator.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

std::set<const Obj*> ListAnnotations(const Page& page) {
  std::set<const Obj*> listed;
  for (std::size_t i = 0; i < page.GetNumAnnots(); ++i) listed.insert(page.GetAnnot(i)->GetDirect());
  return listed;
}

// Lines break elsewhere on the page than in the comment.
std::u16string RemoveBlanks(std::u16string text) {
  std::erase_if(text, [](char16_t unit) { return unit <= u' ' || unit == u'\u00A0'; });
  return text;
}

// What has its middle in the rectangle.
std::u16string GetTextIn(const TextExtractorData& text, const Rect& rect) {
  std::u16string found;
  for (std::size_t i = 0; i < text.GetText().size(); ++i) {
    const Common::Point center = GetQuadCenter(text.GetCharQuad(i));
    if (rect.Contains(center.x, center.y)) found += text.GetText()[i];
  }
  return RemoveBlanks(std::move(found));
}

}  // namespace

FlattenedComments::FlattenedComments(const SDF::SDFDoc& doc) : m_doc(doc) {
  for (PageIterator page(SDF::FindDict(doc.GetRoot(), SDF::e_Pages), 1); page.GetPageNumber() != 0; ++page) {
    auto& comments = m_comments.emplace_back();
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      const Annot annotation(page->GetAnnot(i));
      // A free text shows its own.
      if (!annotation.IsValid() || !annotation.IsMarkup() || annotation.GetType() == Annot::e_FreeText) continue;
      const UString text = annotation.GetContents();
      if (!text.IsEmpty()) comments.push_back({annotation.GetSDFObj()->GetDirect(), annotation.GetRect(), text});
    }
  }
}

std::size_t FlattenedComments::CountLost() const {
  std::size_t count = 0;
  auto comments = m_comments.begin();
  for (PageIterator page(SDF::FindDict(m_doc.GetRoot(), SDF::e_Pages), 1);
       page.GetPageNumber() != 0 && comments != m_comments.end(); ++page, ++comments) {
    if (comments->empty()) continue;
    const std::set<const Obj*> left = ListAnnotations(*page);
    TextExtractor extractor;
    for (const Comment& comment : *comments) {
      if (left.contains(comment.annotation)) continue;
      if (!extractor.GetData()) extractor.Begin(*page, nullptr, TextExtractor::e_logical_order);
      const std::u16string shown = GetTextIn(*extractor.GetData(), comment.rect);
      if (shown.find(RemoveBlanks(comment.text.Units())) == shown.npos) ++count;
    }
  }
  return count;
}

}  // namespace flx::PDF
