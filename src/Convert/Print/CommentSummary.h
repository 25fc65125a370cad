#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Pages/Page.h"

namespace flx::PDF {
class PDFDoc;
}

namespace flx::PDF::Print {

// Lists the comments of the selected pages, counted from 1, on new pages of the output document. They follow
// the copies of the selected pages, on which the comments get their numbers. None of them is inserted.
void AppendCommentSummary(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages,
                          std::vector<Page>& output_pages, PDFDoc& output);

// Appends copies of the selected pages, or of all, with their comments numbered, and the list of the
// comments.
void CreateSummaryDocument(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages,
                           PDFDoc& output);
void CreateSummaryDocument(const PDFDoc& source, PDFDoc& output);

// The pages with these numbers. Throws when there is no such page.
std::vector<Page> GetSelectedPages(const PDFDoc& source, const std::vector<std::uint32_t>& selected_pages);

}  // namespace flx::PDF::Print
