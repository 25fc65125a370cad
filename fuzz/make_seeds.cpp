// Takes documents apart into the first inputs of the fuzzers: make_seeds FOLDER
// FILE.pdf|FILE.docx|FILE.xps|FILE.emf...
//
// Only what is small enough to be changed a thousand times a second.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "FDF/FormData.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Stream.h"
#include "SDF/Values.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/Package.h"
#include "ZIP/ZipFile.h"

namespace {

namespace SDF = flx::SDF;
namespace Filters = flx::Filters;

// In bytes. It limits single streams and texts as well as whole packages; whole PDF files may have
// five times as much.
constexpr std::uint64_t s_largest_seed = 20000;

// Creates the folders on the way. A seed of the same path is replaced, so the tool can run again
// into the same folder.
void WriteSeed(const std::filesystem::path& path, std::span<const std::uint8_t> bytes) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
}

// What MakeStream takes.
std::vector<std::uint8_t> Join(const SDF::Obj& dict, const std::vector<std::uint8_t>& data) {
  Filters::MemoryFilter text(1024, false);
  Filters::FilterWriter writer(text);
  dict.Write(writer);
  writer.WriteString("\n");
  writer.WriteBuffer(data);
  // Must come before the data are taken, or what the writer still holds would be lacking at the
  // end.
  writer.FlushAll();
  return {text.GetData().begin(), text.GetData().end()};
}

// A missing filter or an array of filters gives an empty name and so false: only a stream with a
// single, named filter counts.
bool IsImageFile(const SDF::Obj* filter) {
  const std::string_view name = filter && filter->IsName() ? filter->GetName() : "";
  return name == "DCTDecode" || name == "JPXDecode";
}

// One seed for each stream of the font, with the entries of its descendant and descriptor beside its own.
void WriteFontSeeds(const SDF::Obj& font, const std::string& name, const std::filesystem::path& folder) {
  // A composite font keeps its descriptor in its descendant. A simple font stands in for its own
  // descendant, so it is visited twice below, which just writes the same seeds again.
  const SDF::Obj* const descendants = SDF::FindArray(&font, "DescendantFonts");
  const SDF::Obj* const descendant = descendants ? descendants->GetAt(0) : &font;
  const SDF::Obj* const parts[] = {&font, descendant, SDF::FindDict(descendant, "FontDescriptor")};
  SDF::Dict entries;
  // The parts go from the outside in, and a later one replaces the entries of an earlier one: the
  // Subtype of a composite font becomes that of its descendant.
  for (const SDF::Obj* const part : parts) {
    for (const char* const key :
         {"Subtype", "BaseFont", "Flags", "Encoding", "Widths", "W", "W2", "CIDSystemInfo"}) {
      const SDF::Obj* const value = part ? part->FindObj(key) : nullptr;
      // An Encoding may be a name, a dictionary or a stream. As a stream it is left out here and
      // becomes a seed of its own below. References are resolved, since the entries leave their
      // document.
      if (value && !value->IsStream()) entries.PutClone(key, value->GetDirect());
    }
  }
  for (const SDF::Obj* const part : parts) {
    for (const char* const role :
         {"FontFile", "FontFile2", "FontFile3", "ToUnicode", "Encoding", "CIDToGIDMap"}) {
      const SDF::Obj* const stream = SDF::FindStream(part, role);
      // The limit is for the encoded length; the decoded data that are written may be longer.
      if (!stream || stream->GetRawStreamLength() > s_largest_seed) continue;
      const std::string seed = name + "-" + role;
      std::vector<std::uint8_t> data;
      Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(data);
      // Replaced in each round, so that a seed says what its data are to the font.
      entries.PutName("Role", role);
      WriteSeed(folder / "fonts" / seed, Join(entries, data));
      // The prefix covers the three kinds of font programs. Character maps and glyph maps are of
      // no use as a font file.
      if (!std::string_view(role).starts_with("FontFile")) continue;
      // An odd first byte says that a font follows.
      data.insert(data.begin(), 1);
      WriteSeed(folder / "layout_fonts" / seed, data);
    }
  }
}

// The extract has a frame even when the document has no fields or annotations, so the elements are
// searched for before a seed is written.
void WriteXFDFSeed(const SDF::SDFDoc& doc, const std::filesystem::path& path) {
  const std::string xfdf = flx::PDF::IMPL_FLX_PDFDocFDFExtract(doc, flx::PDF::e_both).SaveAsXFDF();
  const bool has_data = xfdf.find("<fields>") != xfdf.npos || xfdf.find("<annots>") != xfdf.npos;
  if (has_data && xfdf.size() <= s_largest_seed) WriteSeed(path, flx::Common::AsBytes(xfdf));
}

// Sorts each object by its entries, not by its place in the document, so one object can give
// several seeds. They carry the number of the object: object 15 of the document named 2 becomes
// 2-15.
void TakeApart(const std::string& path, const std::string& name, const std::filesystem::path& folder) {
  const SDF::SDFDoc doc(flx::UString(path, flx::UString::e_utf8));
  // Object 0 is the head of the list of free objects and never in use. The second limit bounds the
  // work for large documents. An exception costs just the object it came from, because it is
  // caught inside the loop.
  for (std::uint32_t i = 1; i < doc.GetImpl().GetXRefTable().Size() && i < 3000; ++i) {
    try {
      const SDF::Obj* const object = doc.GetObj(i)->GetDirect();
      if (!object->IsDict() && !object->IsStream()) continue;
      const std::string seed = name + "-" + std::to_string(i);
      if (SDF::IsNamed(object->FindObj("Type"), "Font")) WriteFontSeeds(*object, seed, folder);
      // Finds the content of pages. The Contents of an annotation is a string and passed over.
      if (const SDF::Obj* const content = SDF::FindStream(object, "Contents")) {
        std::vector<std::uint8_t> text;
        Filters::FilterReader(*content->GetDecodedStream()).ReadAll(text);
        if (text.size() > s_largest_seed) continue;
        for (const char* const target : {"content", "lists"}) WriteSeed(folder / target / seed, text);
      }
      if (const SDF::Obj* const packet = SDF::FindStream(object, "Metadata")) {
        std::vector<std::uint8_t> text;
        Filters::FilterReader(*packet->GetDecodedStream()).ReadAll(text);
        if (text.size() <= s_largest_seed) WriteSeed(folder / "metadata" / seed, text);
      }
      // A function may be a plain dictionary or a stream, so this is found out before the two are
      // told apart.
      const bool is_function = object->FindObj("FunctionType") != nullptr;
      std::vector<std::uint8_t> data;
      const SDF::Obj* dict = object;
      if (const auto* const stream = dynamic_cast<const SDF::Stream*>(object)) {
        // A stream without a filter has nothing to decode and is of use only as a function.
        if (stream->GetRawStreamLength() > s_largest_seed || !(is_function || stream->FindObj("Filter")))
          continue;
        // The data stay encoded, so that they still fit the Filter entry of the dictionary they
        // are joined with.
        Filters::FilterReader(*stream->GetRawStream(true)).ReadAll(data);
        dict = &stream->GetDict();
      } else if (!is_function) {
        // Of the plain dictionaries only functions go on; their seeds have no data behind the
        // dictionary.
        continue;
      }
      WriteSeed(folder / (is_function ? "functions" : "filters") / seed, Join(*dict, data));
      // These tests don't exclude each other: a mesh with a filter and a colour space is written
      // to filters, pixels and meshes.
      if (dict->FindObj("ColorSpace")) WriteSeed(folder / "pixels" / seed, Join(*dict, data));
      if (dict->FindObj("ShadingType")) WriteSeed(folder / "meshes" / seed, Join(*dict, data));
      // Here the dictionary is left out, because the data of these filters are complete image
      // files.
      if (IsImageFile(dict->FindObj("Filter"))) WriteSeed(folder / "images" / seed, data);
    } catch (const flx::Common::Exception&) {
      // The rest of the document may still do.
    }
  }
  // Needs the whole document and is outside the inner try, so what it throws is reported by main.
  WriteXFDFSeed(doc, folder / "xfdf" / name);
}

void TakeApartWordDocument(const std::string& path, const std::string& name,
                           const std::filesystem::path& folder) {
  Filters::zip::ZipFile package(path);
  std::string texts;
  // The order is that in which the word_documents fuzzer takes the texts, and must change together
  // with it.
  for (const char* const part : {"document", "styles", "numbering", "settings", "theme/theme1", "header1"}) {
    std::vector<std::uint8_t> text;
    if (const auto stream = package.GetEntryStreamByName("word/" + std::string(part) + ".xml"))
      Filters::FilterReader(*stream).ReadAll(text);
    if (!text.empty() && text.size() <= s_largest_seed) {
      // Five letters tell the parts apart and cut "theme/theme1" to "theme", without the slash
      // that would make another folder.
      WriteSeed(folder / "word_parts" / (name + "-" + std::string(part).substr(0, 5)), text);
      texts.append(text.begin(), text.end());
    }
    // Added for a missing or too large part as well, so that the texts after it keep their places:
    // without styles, the numbering still follows the second form feed.
    texts += '\f';
  }
  const std::filesystem::path seed = folder / "word_documents" / name;
  WriteSeed(seed, flx::Common::AsBytes(texts));
  // The joined texts above are written whatever the size of the package; only the copy of the
  // package itself is limited.
  if (std::filesystem::file_size(path) > s_largest_seed) return;
  std::vector<std::uint8_t> bytes;
  Filters::StdFile::FileIntoBuffer(path, bytes);
  WriteSeed(seed.string() + "-package", bytes);
}

void TakeApartXPSPackage(const std::string& path, const std::string& name,
                         const std::filesystem::path& folder) {
  flx::xps::Package package(path);
  int number = 0;
  for (const auto& page : package.GetPageContents()) {
    std::vector<std::uint8_t> text;
    if (const auto stream = package.GetPart(page.source)) Filters::FilterReader(*stream).ReadAll(text);
    // The number grows only when a page is written, so pages that are too large leave no gaps in
    // the names.
    if (text.size() <= s_largest_seed)
      WriteSeed(folder / "xps" / (name + "-" + std::to_string(++number)), text);
  }
  // The whole package gets the bare name, which no page has, since theirs end in a number.
  if (std::filesystem::file_size(path) > s_largest_seed) return;
  std::vector<std::uint8_t> bytes;
  Filters::StdFile::FileIntoBuffer(path, bytes);
  WriteSeed(folder / "xps" / name, bytes);
}

}  // namespace

int main(int argc, char** argv) {
  for (int i = 2; i < argc; ++i) {
    const std::filesystem::path path = argv[i], folder = argv[1];
    // The position among the arguments is the name, so files of the same name from different
    // folders don't collide. The first file is 2, and another order of the arguments gives other
    // names.
    const std::string name = std::to_string(i);
    if (path.extension() == ".emf" || path.extension() == ".wmf") {
      std::vector<std::uint8_t> bytes;
      Filters::StdFile::FileIntoBuffer(path.string(), bytes);
      if (bytes.size() <= s_largest_seed) WriteSeed(folder / "metafiles" / name, bytes);
      continue;
    }
    if (path.extension() == ".docx" || path.extension() == ".xps") {
      try {
        (path.extension() == ".xps" ? TakeApartXPSPackage : TakeApartWordDocument)(path, name, folder);
      } catch (const std::exception& e) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), e.what());
      }
      continue;
    }
    // Up to 100000 bytes. A larger document isn't copied but is still taken apart below, since its
    // single objects may be small enough.
    if (std::filesystem::file_size(path) <= 5 * s_largest_seed) {
      for (const char* const target : {"documents", "saving", "editing", "rendering", "annotations"}) {
        std::filesystem::create_directories(folder / target);
        std::filesystem::copy_file(path, folder / target / name,
                                   std::filesystem::copy_options::overwrite_existing);
      }
      // Room behind the document for the choice of the edits.
      std::filesystem::resize_file(folder / "editing" / name, std::filesystem::file_size(path) + 64);
    }
    // A document that can't be opened is reported, and the loop goes on with the next file.
    try {
      TakeApart(path, name, folder);
    } catch (const std::exception& e) {
      std::fprintf(stderr, "%s: %s\n", path.c_str(), e.what());
    }
  }
}
