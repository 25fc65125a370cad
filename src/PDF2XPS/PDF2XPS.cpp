/*
 * Drives a conversion from the first page to the finished package. Beginning a document copies the
 * settings into fresh state for that document. Each page then goes to the sink at once, while its
 * fonts and images gather in queues. WriteNextResource drains these one part at a time, and
 * FinishDocument writes the parts that describe the package after that, when the pages and links
 * are known.
 */
#include "PDF2XPS/PDF2XPS.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Context.h"
#include "PDF/PDFDoc.h"
#include "PDF/PDFDocInfo.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PackageParts.h"
#include "PDF2XPS/Package/PartSink.h"
#include "PDF2XPS/PageWriter.h"
#include "PDF2XPS/Paint/ContentWriter.h"
#include "SDF/Values.h"
#include "XPS/PackageWriterContext.h"
#include "ZIP/OPC.h"
#include "ZIP/ZIPEncode.h"

namespace flx {

using pdf2xps::PartSink;

struct PDF2XPS::Impl {
  // All that belongs to one document.
  struct Document {
    Document(const PDF::PDFDoc& pdf, xps::PackageWriterContext& context, const Report& report)
        : doc(pdf), conversion{context, report}, links(pdf) {}

    const PDF::PDFDoc& doc;
    pdf2xps::Conversion conversion;
    pdf2xps::LinkTargets links;
    std::unique_ptr<PDF::OCG::Context> optional_content;
    std::vector<pdf2xps::PageEntry> pages;
    // Null when the caller lays out the package.
    std::unique_ptr<Filters::zipencode::ZIPEncode> archive;
    // Declared after the archive that it writes into, so that it is destroyed first.
    std::unique_ptr<PartSink> own_sink;
    // Either own_sink or the caller's, which isn't owned. It is null until BeginDocument has set
    // it, right after Begin.
    PartSink* sink = nullptr;
    // Of appearances that the document lacks. Fonts need them to the end.
    pdf2xps::MadeUpAppearances appearances;
  };

  // The font usage, the listener and both flags are handed over here, so setting them later has no
  // effect on a document that has begun. A document from an earlier run is replaced.
  void Begin(const PDF::PDFDoc& doc) {
    mp_document = std::make_unique<Document>(doc, context, report);
    mp_document->conversion.fonts.SetUsage(font_usage);
    mp_document->conversion.text_listener = text_listener;
    mp_document->conversion.thickens_lines = thickens_lines;
    mp_document->conversion.is_print_mode = is_print_mode;
    SDF::Obj* const config =
        SDF::FindDict(SDF::FindDict(doc.GetSDFDoc().GetRoot(), SDF::e_OCProperties), SDF::e_D);
    // Without a default configuration the pointer stays null, and pages are written without a
    // context for optional content.
    if (config) mp_document->optional_content = std::make_unique<PDF::OCG::Context>(PDF::OCG::Config(config));
  }

  Document& GetDocument() {
    FLX_CHECK(mp_document, "No document has been started");
    return *mp_document;
  }

  void WritePart(const std::string& name, std::span<const std::uint8_t> data) {
    GetDocument().sink->PartBegin(name).WriteBuffer(data);
    GetDocument().sink->PartEnd();
  }

  xps::PackageWriterContext context;
  Report report;
  const PDF::FontUsage* font_usage = nullptr;
  pdf2xps::TextListener* text_listener = nullptr;
  bool thickens_lines = false;
  bool is_print_mode = false;
  std::unique_ptr<Document> mp_document;
};

PDF2XPS::PDF2XPS() : mp_impl(std::make_unique<Impl>()) {}
PDF2XPS::~PDF2XPS() = default;

xps::PackageWriterContext& PDF2XPS::GetContext() { return mp_impl->context; }
void PDF2XPS::SetPrintMode(bool on) { mp_impl->is_print_mode = on; }
void PDF2XPS::SetThickenLines(bool on) { mp_impl->thickens_lines = on; }
void PDF2XPS::SetReport(Report report) { mp_impl->report = std::move(report); }
void PDF2XPS::SetTextListener(pdf2xps::TextListener* listener) { mp_impl->text_listener = listener; }
void PDF2XPS::SetFontUsage(const PDF::FontUsage* usage) { mp_impl->font_usage = usage; }

void PDF2XPS::BeginDocument(PDF::PDFDoc& doc, std::unique_ptr<Filters::Filter> output) {
  // The other overload doesn't reset the context: there, page numbers count on from the value it
  // holds.
  mp_impl->context.Reset();
  mp_impl->Begin(doc);
  Impl::Document& document = mp_impl->GetDocument();
  document.archive = std::make_unique<Filters::zipencode::ZIPEncode>(std::move(output));
  document.own_sink = std::make_unique<pdf2xps::ZipPartSink>(*document.archive);
  document.sink = document.own_sink.get();
}

void PDF2XPS::BeginDocument(PDF::PDFDoc& doc, PartSink& sink) {
  mp_impl->Begin(doc);
  mp_impl->GetDocument().sink = &sink;
}

bool PDF2XPS::ProcessPage(const PDF::Page& page) {
  Impl::Document& document = mp_impl->GetDocument();
  ++mp_impl->context.m_page_number;
  pdf2xps::PageWriter writer(document.conversion, document.links, document.optional_content.get(),
                             document.appearances, page);
  document.pages.push_back(writer.Write(*document.sink));
  // Fonts have to wait for the last page, but the images of a page would only fill the memory.
  while (document.archive) {
    // The archive doesn't change in here, so the loop ends when no image is pending. With a
    // caller's sink it doesn't run at all, and images wait for WriteNextResource.
    const auto image = document.conversion.images.TakePending();
    if (!image) break;
    mp_impl->WritePart(image->name, image->data);
  }
  return document.pages.back().is_whole;
}

bool PDF2XPS::WriteNextResource() {
  Impl::Document& document = mp_impl->GetDocument();
  if (const auto image = document.conversion.images.TakePending()) {
    mp_impl->WritePart(image->name, image->data);
    return true;
  }
  // Fonts come up when no image is left. Encoding closes a font: if a later page needs a code that
  // it lacks, another part is started.
  pdf2xps::FontPart* const font = document.conversion.fonts.TakePending();
  if (!font) return false;
  // Outlines that are very long stop the viewers of web packages.
  std::vector<std::uint8_t> data = font->Encode(mp_impl->context.IsXpsLayout() ? SIZE_MAX : 1600);
  const std::string& name = font->GetPartName();
  if (name.ends_with(".odttf")) {
    // Such a part has its first bytes XORed with the GUID in its name, which is the last segment
    // without the extension: "/a/b.odttf" gives start 3 and one character, "b". As XOR undoes
    // itself, the call that decodes a font also encodes it.
    const std::size_t start = name.rfind('/') + 1;
    opc::DeobfuscateFont(data, name.substr(start, name.rfind('.') - start));
  }
  mp_impl->WritePart(name, data);
  return true;
}

const pdf2xps::FontParts& PDF2XPS::GetFonts() const { return mp_impl->GetDocument().conversion.fonts; }

void PDF2XPS::FinishDocument() {
  Impl::Document& document = mp_impl->GetDocument();
  // The condition does the work: each call writes one image or font.
  while (WriteNextResource()) {
  }
  pdf2xps::WritePackageParts(*document.sink, mp_impl->context, document.doc, document.links, document.pages,
                             mp_impl->report);
  if (document.archive) document.archive->FinishArchive();
}

}  // namespace flx
