/*
 * Reads and writes what a page says of itself, and hands out its elements one by one. The reader's
 * Impl parses the root element first, then puts the page's dictionary in scope, and only then
 * creates the element reader, which works on the same parser, context and dictionary. After that
 * each call for an element moves the parser on, so the page can be read through once.
 */
#include "XPS/FixedPage.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/ElementReader.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/ResourceDictionary.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageAllowance.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {

FixedPage::FixedPage() : FixedPage(0, 0, {}) {}

FixedPage::FixedPage(double width, double height, std::string language)
    : m_width(width),
      m_height(height),
      m_content_box(0, 0, width, height),
      m_bleed_box(m_content_box),
      m_language(std::move(language)),
      mp_resources(std::make_unique<ResourceDictionary>()) {}

FixedPage::~FixedPage() = default;

void FixedPage::parse(const XPSXMLParser& reader) {
  if (!reader.IsElement(XPSXMLParser::e_markup, "FixedPage"))
    FLX_CHECK(false, "FixedPage is not correctly accessed");
  const char* const width = reader.GetAttribute("Width");
  if (!width) FLX_CHECK(false, "FixedPage: width is not defined");
  const char* const height = reader.GetAttribute("Height");
  if (!height) FLX_CHECK(false, "FixedPage: height is not defined");
  m_width = ParseNumber(width);
  m_height = ParseNumber(height);
  // Needs the new width and height, and has to come before the boxes are parsed: a page of 816 by
  // 1056 starts with both boxes at 0, 0, 816, 1056, whatever they held before.
  m_content_box = m_bleed_box = PDF::Rect(0, 0, m_width, m_height);
  ParseRect(m_content_box, reader.GetAttribute("ContentBox"));
  ParseRect(m_bleed_box, reader.GetAttribute("BleedBox"));
  // Without the attribute, the language given to the constructor stays.
  if (const char* const language = reader.GetLanguageAttribute()) m_language = language;
  if (const char* const name = reader.GetAttribute("Name")) m_name = name;
}

void FixedPage::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const Vocabulary& vocabulary = GetVocabulary(context.IsOpenXPS());
  output.WriteString("<FixedPage");
  WriteAttribute(output, "xmlns", vocabulary.markup);
  WriteAttribute(output, "xmlns:x", vocabulary.resource_key);
  // The tag "und" is the standard one for an undetermined language.
  WriteAttribute(output, "xml:lang", m_language.empty() ? "und" : m_language);
  if (context.HasPrivateMarkup()) {
    WriteAttribute(output, "xmlns:flx", s_web_namespace);
    WriteAttribute(output, "xmlns:mc", s_compatibility_namespace);
    // Lets readers that don't know the flx namespace pass over its markup. The value is a prefix,
    // so it has to match the one declared above.
    WriteAttribute(output, "mc:Ignorable", "flx");
    // Where flx:Glyphs is ignored, its children are still to be read as if they stood in its
    // place.
    if (context.HasStructureFolder()) WriteAttribute(output, "mc:ProcessContent", "flx:Glyphs");
  }
  WriteNumberAttribute(output, "Width", m_width);
  WriteNumberAttribute(output, "Height", m_height);
  if (context.IsXpsLayout()) {
    const auto write_box = [&](std::string_view name, const PDF::Rect& box) {
      using Common::AlmostEqual;
      // A box that covers the page is left out, since parse starts from just that box. On a page
      // of 816 by 1056, a box of 0, 0, 816, 1056 writes nothing.
      if (AlmostEqual(box.x1, 0) && AlmostEqual(box.y1, 0) && AlmostEqual(box.x2, m_width) &&
          AlmostEqual(box.y2, m_height))
        return;
      output.WriteString(name);
      WriteRect(output, box);
    };
    write_box(" ContentBox=", m_content_box);
    write_box(" BleedBox=", m_bleed_box);
    WriteAttribute(output, "Name", m_name);
  }
  output.WriteString(">\n");
  if (mp_resources->IsEmpty()) return;
  output.WriteString("<FixedPage.Resources>\n");
  mp_resources->Write(context, output);
  output.WriteString("</FixedPage.Resources>\n");
}

struct FixedPageReader::Impl {
  Impl(Package& package, std::unique_ptr<Filters::Filter> page_stream, const std::string& part_name)
      : stream(std::move(page_stream)),
        parser(*stream, part_name, &package.GetAllowance()),
        context(package) {
    parser.Advance();
    page.parse(parser);
    context.PushDictionary(page.GetResourceDictionary());
    elements = std::make_unique<ElementReader>(parser, context, page.GetResourceDictionary());
  }

  // The order matters: the parser is built on the stream, so the stream has to come before it and
  // outlive it. The element reader comes last and is destroyed first, as it uses the parser, the
  // context and the page.
  std::unique_ptr<Filters::Filter> stream;
  XPSXMLParser parser;
  MarkupContext context;
  FixedPage page;
  std::unique_ptr<ElementReader> elements;
};

FixedPageReader::FixedPageReader(Package& package, const PageContent& page) {
  auto stream = package.GetPart(page.source);
  if (!stream) FLX_CHECK(false, "Could not find page " + page.source);
  package.GetAllowance().BeginPage();
  // The allowance has to be told of the new page before this, because Impl's constructor already
  // parses the start tag with it.
  mp_impl = std::make_unique<Impl>(package, std::move(stream), page.source);
}

FixedPageReader::~FixedPageReader() = default;

const FixedPage& FixedPageReader::GetPage() const { return mp_impl->page; }
Element* FixedPageReader::GetNext() { return mp_impl->elements->GetNext(); }
Element* FixedPageReader::GetNextSkippingErrors() { return mp_impl->elements->GetNextSkippingErrors(); }

}  // namespace flx::xps
