/*
 * Converts the pages of a package one by one into pages of the document, then adds what depends on
 * all of them. ConvertFile and ConvertPackage end in ConvertPages, which makes the pages, appends
 * them to the page tree and finishes with texts, links and outline. The calls share one context,
 * which collects link targets and glyph texts while pages are converted, so the finishing calls
 * come last. SetPackage has to come before ConvertPage, ResolveLinks and ConvertOutline, as they
 * use the package it stores.
 */
#include "XPS2PDF/XPS2PDFConverter.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <tuple>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/IO/StdFile.h"
#include "PDF/PDFDoc.h"
#include "XPS/CoreProperties.h"
#include "XPS/Elements/Element.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/FixedPage.h"
#include "XPS/Package.h"
#include "XPS2PDF/ElementConversion.h"
#include "XPS2PDF/Level.h"

namespace flx {

using Common::Matrix2D;

namespace {

// XPS measures in 1/96 inch and PDF in 1/72, so 816 by 1056 becomes 612 by 792 points.
constexpr double s_points_per_pixel = 0.75;
// For a page whose size is given neither by its own part nor by the package's reference to it.
constexpr double s_default_width = 816, s_default_height = 1056;

struct PageSize {
  // NaN fails the comparisons; infinity passes them and needs the other test.
  bool IsValid() const { return width > 0 && height > 0 && std::isfinite(width) && std::isfinite(height); }
  double width = 0, height = 0;
};

// Only what differs from the page is worth a word.
void PutPageBox(const PDF::Page& page, PDF::Page::Box type, const PDF::Rect& box, const PageSize& size) {
  if (box.IsEqual(PDF::Rect(0, 0, size.width, size.height))) return;
  const double scale = s_points_per_pixel;
  // XPS counts y downwards and PDF upwards, so the lower edge comes from y2. With a height of
  // 1056, a box from y 96 to 960 becomes 72 to 720.
  page.SetBox(type, PDF::Rect(scale * box.x1, scale * (size.height - box.y2), scale * box.x2,
                              scale * (size.height - box.y1)));
}

}  // namespace

struct XPS2PDFConverter::Impl {
  explicit Impl(SDF::SDFDoc& doc) : context(doc) {}

  PDF::Page CreatePage(const PageSize& size);
  void ConvertContent(xps::FixedPageReader& reader, const PageSize& size, const PDF::Page& page);

  XPSImport::ImportContext context;
  // The first page that couldn't be read, and whether any could.
  std::exception_ptr first_error;
  // Set once a page has opened with a valid size, and never taken back.
  bool has_readable_page = false;
};

XPS2PDFConverter::XPS2PDFConverter(SDF::SDFDoc& doc, ErrorCallback callback)
    : mp_impl(std::make_unique<Impl>(doc)) {
  // The callback may be empty, so each use of it tests it first.
  mp_impl->context.report = std::move(callback);
}

XPS2PDFConverter::~XPS2PDFConverter() = default;

void XPS2PDFConverter::ConvertFile(const UString& path) {
  xps::Package package(std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode));
  ConvertPackage(package);
}

void XPS2PDFConverter::ConvertPackage(xps::Package& package) {
  SetPackage(package);
  std::vector<int> page_numbers;
  for (int number = 1; number <= package.GetPageCount(); ++number) page_numbers.push_back(number);
  ConvertPages(package, page_numbers);
}

void XPS2PDFConverter::ConvertPages(xps::Package& package, const std::vector<int>& page_numbers) {
  SetPackage(package);
  XPSImport::ImportContext& context = mp_impl->context;
  context.tiles.SetInterpolation(true);
  // Sorts the numbers and drops repeats: 3, 1, 3 gives pages 1 and 3.
  const std::set<int> wanted(page_numbers.begin(), page_numbers.end());
  const std::vector<xps::PageContent>& contents = package.GetPageContents();
  std::set<std::string> sources;
  for (const int number : wanted) {
    if (number >= 1 && number <= static_cast<int>(contents.size()))
      sources.insert(contents[number - 1].source);
  }
  package.CheckElementCount(sources);
  // Pages wait here until it's known that one could be read. If none could, the exception leaves
  // the page tree as it was.
  std::vector<PDF::Page> pages;
  // Without links, by their parts and sizes. A small package can show one large page again and again.
  std::map<std::tuple<std::string, double, double>, PDF::Page> plain_pages;
  for (const int number : wanted) {
    if (number < 1 || number > static_cast<int>(contents.size())) continue;
    const xps::PageContent& content = contents[number - 1];
    // The size belongs to the key because an unreadable page takes its size from this reference,
    // not from its part.
    const std::tuple key(content.source, content.width, content.height);
    if (const auto known = plain_pages.find(key); known != plain_pages.end()) {
      // Each place in the page tree needs a page object of its own, so a repeated page is a clone.
      // It gets its own target too, so that links to its number lead to it and not to the first
      // one.
      pages.emplace_back(context.doc.AddObj(known->second.GetSDFObj()->GetDirect()->Clone()));
      AddPageTarget(number, pages.back());
      continue;
    }
    // An unchanged count after the conversion shows that the page added no links. One with links
    // is converted anew each time, since its links are collected for one particular page.
    const std::size_t link_count = context.links.GetCount();
    pages.push_back(ConvertPage(content, number));
    if (context.links.GetCount() == link_count) plain_pages.emplace(key, pages.back());
  }
  // One readable page is enough to go on; the others are blank. Without a wanted number in range
  // there is no error to throw, and no page is added.
  if (!mp_impl->has_readable_page && mp_impl->first_error) std::rethrow_exception(mp_impl->first_error);
  for (const PDF::Page& page : pages) PDF::IMPL_FLX_PDFDocPagePushBack(context.doc, page.GetSDFObj());
  if (const xps::CoreProperties* const properties = package.GetCoreProperties())
    XPSImport::ConvertCoreProperties(*properties, context.doc, context.report);
  // By now every wanted page has its target, so a link on page 1 can lead to page 5.
  WriteTexts();
  ResolveLinks();
  ConvertOutline();
}

void XPS2PDFConverter::SetPackage(xps::Package& package) {
  mp_impl->context.package = &package;
  if (mp_impl->context.report) package.SetErrorCallback(mp_impl->context.report);
}

PDF::Page XPS2PDFConverter::ConvertPage(const xps::PageContent& content, int page_number) {
  XPSImport::ImportContext& context = mp_impl->context;
  // Stays empty when the page can't be read, which then gives a blank page rather than none.
  std::optional<xps::FixedPageReader> reader;
  PageSize size{content.width, content.height};
  try {
    reader.emplace(*context.package, content);
    // The size in the page's own part wins over the one in the reference.
    const PageSize own_size{reader->GetPage().m_width, reader->GetPage().m_height};
    FLX_CHECK(own_size.IsValid(), "The page has no size");
    size = own_size;
    mp_impl->has_readable_page = true;
  } catch (const Common::BadAllocException&) {
    // Lack of memory is no fault of this page, so it ends the conversion instead of leaving a
    // blank.
    throw;
  } catch (const Common::Exception& error) {
    if (!mp_impl->first_error) mp_impl->first_error = std::current_exception();
    if (context.report) context.report(error);
    // The reader may have opened before the size check failed. Without this the page would be
    // converted although it counts as unreadable.
    reader.reset();
  }
  if (!size.IsValid()) size = {s_default_width, s_default_height};

  const PDF::Page page = mp_impl->CreatePage(size);
  // Done before the early return, so that links to a blank page still have a target.
  AddPageTarget(page_number, page);
  if (!reader) return page;
  PutPageBox(page, PDF::Page::e_bleed, reader->GetPage().m_bleed_box, size);
  PutPageBox(page, PDF::Page::e_art, reader->GetPage().m_content_box, size);
  // Must come before the content, whose links are then collected for this page.
  context.links.BeginPage(page, content.source, *context.package);
  mp_impl->ConvertContent(*reader, size, page);
  return page;
}

PDF::Page XPS2PDFConverter::Impl::CreatePage(const PageSize& size) {
  const PDF::Page page(PDF::IMPL_FLX_PDFDocPageCreate(
      context.doc, PDF::Rect(0, 0, s_points_per_pixel * size.width, s_points_per_pixel * size.height)));
  SDF::Obj* const group = page.GetSDFObj()->PutDict("Group");
  group->PutName("CS", "DeviceRGB");
  group->PutBool("I", false);
  group->PutBool("K", false);
  group->PutName("S", "Transparency");
  group->PutName("Type", "Group");
  return page;
}

void XPS2PDFConverter::Impl::ConvertContent(xps::FixedPageReader& reader, const PageSize& size,
                                            const PDF::Page& page) {
  XPSImport::Level level(page.GetBox(PDF::Page::e_media));
  level.GetWriter().Begin(page, PDF::ElementWriter::e_replace, false);
  // Scales and turns y over: with a height of 1056, the point (0, 0) goes to (0, 792) and (96, 96)
  // to (72, 720).
  const Matrix2D to_page(s_points_per_pixel, 0, 0, -s_points_per_pixel, 0, s_points_per_pixel * size.height);
  level.Concat(to_page);
  XPSImport::ElementConversion conversion(context, {&level, to_page, to_page}, true);
  try {
    while (const xps::Element* const element = reader.GetNextSkippingErrors()) conversion.Convert(*element);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    // The part is damaged from here on. What came before stays.
    if (context.report) context.report(error);
  }
  // Reached after a damaged part as well, so that the content begun above is still completed.
  conversion.Finish();
  level.GetWriter().End();
}

void XPS2PDFConverter::AddPageTarget(int page_number, const PDF::Page& page) {
  mp_impl->context.links.AddPage(page_number, page);
}

void XPS2PDFConverter::ResolveLinks() {
  mp_impl->context.links.Resolve(mp_impl->context.doc, *mp_impl->context.package);
}

void XPS2PDFConverter::ConvertOutline() {
  mp_impl->context.links.ConvertOutline(mp_impl->context.doc, *mp_impl->context.package);
}

void XPS2PDFConverter::WriteTexts() { mp_impl->context.glyphs.WriteTexts(); }

}  // namespace flx
