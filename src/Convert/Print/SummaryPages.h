#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Base/Rect.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"

namespace flx::PDF {
class Page;
class PDFDoc;
}  // namespace flx::PDF

namespace flx::PDF::Print {

struct Comment {
  int number = 0;  // on its page
  UString text;
  UString author;
  std::string date;  // as it is shown
  Rect rect;
};

// Writes blocks of text below each other, and begins a page whenever one is full.
class SummaryPages {
public:
  // The pages are appended to the list as soon as they are begun.
  SummaryPages(PDFDoc& doc, const Rect& page_box, std::vector<Page>& pages);
  void AddTitle();
  void AddPageHeading(std::uint32_t page_number);
  void AddComment(const Comment& comment);
  void Finish();

private:
  void StartPage();
  void MakeRoom(double height);
  UString WriteText(const UString& text, double font_size, double reserved_height = 0);
  void WriteRule();
  void WriteCommentText(UString text);

  PDFDoc& m_doc;
  const Rect m_page_box;
  std::vector<Page>& m_pages;
  ElementBuilder m_builder;
  ElementWriter m_writer;
  // What is free on the page.
  Rect m_room;
};

}  // namespace flx::PDF::Print
