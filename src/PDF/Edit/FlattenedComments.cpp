/*
 * Remembers the pop-up texts of comments page by page, and later counts those whose annotation has
 * left its page and whose letters can't be read in its place. The constructor has to run before
 * the flattening and CountLost after it. Both walk the pages from the first, and match them by
 * position, so the order of the pages must not change in between.
 */
#include "PDF/Edit/FlattenedComments.h"

#include <set>
#include <utility>

#include "FDF/AnnotValues.h"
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
  // Stored comments hold direct objects too, so the pointers can be compared.
  for (std::size_t i = 0; i < page.GetNumAnnots(); ++i) listed.insert(page.GetAnnot(i)->GetDirect());
  return listed;
}

// Those that have their middle in the rectangle. A page may have thousands of comments, so only the lines
// that meet it are read.
std::u16string GetLettersIn(const TextExtractorData& text, const Rect& rect) {
  std::u16string found;
  for (const TextExtractorData::LineRec& line : text.GetLines()) {
    if (!line.bbox.Meets(rect)) continue;
    for (const TextExtractorData::WordRec& word : text.GetWords().subspan(line.first_word, line.word_count)) {
      for (std::uint32_t i = word.first_char; i < word.first_char + word.char_count; ++i) {
        const Common::Point center = GetQuadCenter(text.GetCharQuad(i));
        if (rect.Contains(center.x, center.y)) found += text.GetText()[i];
      }
    }
  }
  return found;
}

}  // namespace

FlattenedComments::FlattenedComments(const SDF::SDFDoc& doc) : m_doc(doc) {
  for (PageIterator page(SDF::FindDict(doc.GetRoot(), SDF::e_Pages), 1); page.GetPageNumber() != 0; ++page) {
    // A page without comments gets an empty entry, which keeps the list in step with the pages.
    auto& comments = m_comments.emplace_back();
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      const Annot annotation(page->GetAnnot(i));
      // A free text shows its own.
      if (!annotation.IsValid() || !annotation.IsMarkup() || annotation.GetType() == Annot::e_FreeText)
        continue;
      std::u16string letters = FDF::GetShownLetters(*annotation.GetSDFObj());
      if (letters.empty()) continue;
      comments.push_back({annotation.GetSDFObj()->GetDirect(), annotation.GetRect(), std::move(letters)});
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
      // The pointer is compared but not followed, so the annotation itself need not exist any
      // more.
      if (left.contains(comment.annotation)) continue;
      // The text of a page is extracted once, and only when a comment is gone from it.
      if (!extractor.GetData()) extractor.Begin(*page, nullptr, TextExtractor::e_logical_order);
      // The letters must stand together and in order: "note" is found in "anotes", but not in
      // "no-te".
      if (GetLettersIn(*extractor.GetData(), comment.rect).find(comment.letters) == std::u16string::npos)
        ++count;
    }
  }
  return count;
}

}  // namespace flx::PDF
