// Commands that show what is in a document: info, object, stream and outline.
#include <algorithm>
#include <cstdio>
#include <memory>
#include <stdexcept>

#include "Commands.h"
#include "Filters/FilterWriter.h"
#include "Filters/IFallible.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Bookmark.h"
#include "PDF/Navigation/Destination.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Stream.h"

// Puts the file that LUMORA_WELCOME names into the read-only data at build time. The macro must be
// a string literal, as it is joined with its neighbours. The pushed section is popped at the end,
// or the code that follows would land in it.
asm(".pushsection .rodata.welcome, \"a\"\n"
    ".hidden welcome_begin, welcome_end\n"
    "welcome_begin: .incbin \"" LUMORA_WELCOME
    "\"\n"
    "welcome_end:\n"
    ".popsection");
// Only the addresses count: the data lie between the two. C linkage keeps the names equal to the
// labels above.
extern "C" const std::uint8_t welcome_begin[], welcome_end[];

using flx::UString;
using flx::PDF::Bookmark;
using flx::PDF::PDFDoc;
using flx::SDF::Obj;

namespace {

const char* YesNo(bool value) { return value ? "yes" : "no"; }

// The catalog may name a later version than the first line of the file.
std::string FindVersion(const PDFDoc& doc) {
  std::string version = doc.GetSDFDoc().GetImpl().GetFileStructure().header;
  version.erase(0, std::string("%PDF-").size());
  const Obj* const later = doc.GetSDFDoc().GetRoot()->FindObj("Version");
  // Compares as text, which is right while both parts have one digit: "1.7" in the catalog wins
  // over "1.4", and "1.3" doesn't.
  if (later && later->IsName()) version = std::max(version, std::string(later->GetName()));
  return version.empty() ? "unknown" : version;
}

void PrintText(const char* name, const UString& text) {
  const std::string line = ToLine(text);
  // A document without a title, say, gets no such line at all.
  if (!line.empty()) std::printf("%s: %s\n", name, line.c_str());
}

// Null for a number that isn't in use.
const Obj* FindObject(const PDFDoc& doc, const std::string& number) {
  const Obj* const object = doc.GetSDFDoc().GetObj(ToNumber(number, "The object"));
  return object->IsFree() ? nullptr : object->GetDirect();
}

// The page that the bookmark leads to, or 0.
int FindPage(const Bookmark& bookmark) {
  // A bookmark can lack a destination in the document, and then ShowOutline prints its title
  // without a page.
  const flx::PDF::Destination dest = flx::PDF::Action(bookmark.GetAction()).GetDest();
  return dest.IsValid() ? flx::PDF::Page(dest.GetPage()).GetIndex() : 0;
}

}  // namespace

void ShowInfo(const Arguments& arguments) {
  // Goes to the error stream, so that the output holds nothing but the properties.
  if (arguments.operands.empty()) std::fputs("Without a file, this is the page that is built in.\n", stderr);
  const PDFDoc doc = arguments.operands.empty() ? PDFDoc(std::span(welcome_begin, welcome_end))
                                                : Open(arguments.operands[0], arguments);
  flx::SDF::DocImpl& file = doc.GetSDFDoc().GetImpl();
  std::printf("pages: %u\n", doc.GetPageCount());
  PrintText("version", UString(FindVersion(doc), UString::e_bytes));
  std::printf("encrypted: %s\n", YesNo(file.IsEncrypted()));
  std::printf("linearized: %s\n", YesNo(file.IsLinearized() != nullptr));
  std::printf("repaired: %s\n", YesNo(file.GetFileStructure().repaired));
  PrintText("title", doc.GetDocInfo().GetTitle());
  PrintText("author", doc.GetDocInfo().GetAuthor());
  PrintText("producer", doc.GetDocInfo().GetProducer());
}

void ShowObject(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  const std::string& number = arguments.operands[1];
  const Obj* object = number == "trailer" ? doc.GetSDFDoc().GetTrailer() : FindObject(doc, number);
  // Shows a stream by its dictionary; the data are for ShowStream. A null object passes through
  // the cast as null, and is printed as "null" below.
  if (const auto* stream = dynamic_cast<const flx::SDF::Stream*>(object)) object = &stream->GetDict();

  flx::Filters::MemoryFilter text(1024, false);
  flx::Filters::FilterWriter writer(text);
  if (object)
    object->Write(writer);
  else
    writer.WriteString("null");
  // The text is read from memory next, so the writer has to hand over all it holds.
  writer.FlushAll();
  // Written by length, since strings in an object can contain zero bytes.
  std::fwrite(text.GetData().data(), 1, text.GetData().size(), stdout);
  std::putchar('\n');
}

void ShowStream(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  const Obj* const stream = FindObject(doc, arguments.operands[1]);
  if (!stream || !stream->IsStream()) throw std::runtime_error("This object is no stream");
  const auto data = arguments.Has("--raw") ? stream->GetRawStream(true) : stream->GetDecodedStream();
  // The data come in pieces: consuming a whole piece makes room for the next, and a size of 0
  // means that no more come.
  while (data->Size() > 0) {
    std::fwrite(data->Begin(), 1, data->Size(), stdout);
    data->Consume(data->Size());
  }
  // Damage shows only after the loop, because a failure ends the data just as their end does. What
  // could be read is already in the output by then.
  if (flx::Filters::HasFailed(*data) || flx::Filters::IsCutOff(*data))
    throw std::runtime_error("The data are damaged, and a part may be missing");
}

void ShowOutline(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  // The next bookmark of each level on the way down.
  std::vector<Bookmark> next = {doc.GetFirstBookmark()};
  while (!next.empty()) {
    // A copy, since the entry in the vector is replaced below, and push_back may move the vector's
    // memory.
    const Bookmark bookmark = next.back();
    if (!bookmark.IsValid()) {
      next.pop_back();
      continue;
    }
    // Hostile files have thousands of levels.
    const std::string indent(2 * std::min<std::size_t>(next.size() - 1, 20), ' ');
    std::printf("%s%s", indent.c_str(), ToLine(bookmark.GetTitle()).c_str());
    const int page = FindPage(bookmark);
    if (page > 0) std::printf("\t%d", page);
    std::putchar('\n');
    // The sibling takes this place before the child goes on top, so children are printed first.
    // For A with child A1, followed by B, the vector goes from [A] to [B, A1]; once A1 has no
    // sibling, its level is popped and B is next. An explicit stack keeps deep outlines off the
    // call stack.
    next.back() = bookmark.GetNext();
    if (bookmark.HasChildren()) next.push_back(bookmark.GetFirstChild());
  }
}
