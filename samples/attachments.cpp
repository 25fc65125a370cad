// Commands for the files that documents carry along: attach and extract.
#include <cstdio>
#include <filesystem>
#include <stdexcept>

#include "Commands.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IFallible.h"
#include "Filters/IO/WholeFile.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Base/FileSpec.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace fs = std::filesystem;
using flx::UString;
using flx::PDF::Annot;
using flx::PDF::FileSpec;
using flx::PDF::PDFDoc;
using flx::PDF::acroforms::AllowedChanges;
using flx::SDF::NameTree;
using flx::SDF::Obj;

namespace {

// Those of the document, and those of annotations on its pages.
std::vector<FileSpec> FindAttachments(const PDFDoc& doc) {
  // The attachments of the document come first, then those of the pages in order. A file that is
  // named in both places is in the list twice.
  std::vector<FileSpec> files;
  const NameTree names(NameTree::FindTree(doc.GetSDFDoc(), "EmbeddedFiles"));
  if (names.IsValid()) {
    for (auto entry = names.GetIterator(); entry.HasNext(); entry.Next()) files.emplace_back(entry.Value());
  }
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      const Annot annotation(page->GetAnnot(i));
      if (annotation.IsValid() && annotation.GetType() == Annot::e_FileAttachment)
        files.emplace_back(annotation.GetSDFObj()->FindObj("FS"));
    }
  }
  return files;
}

// False when some of the data are lost. The others come all the same.
bool Extract(const FileSpec& file, const std::string& path) {
  const auto data = file.GetEmbeddedData();
  if (!data) return false;
  flx::Filters::FilterReader reader(*data);
  std::uint64_t size = 0;
  // The size is taken inside the callback, because the writer exists only there.
  flx::Filters::WriteWholeFile(ToPath(path), [&](flx::Filters::FilterWriter& writer) {
    writer.WriteFilter(reader);
    size = writer.Tell();
  });
  const Obj* const parameters = flx::SDF::FindDict(file.GetEmbeddedStream(), "Params");
  const auto expected = flx::SDF::AsNumber(parameters ? parameters->FindObj("Size") : nullptr);
  const bool has_expected = expected && *expected == static_cast<double>(size);
  // Data that failed to decode are always a loss. Data that only break off count as whole if their
  // length is the one in Params: 500 bytes with a Size of 500 pass, but without a Size they don't.
  if (flx::Filters::HasFailed(*data) || (flx::Filters::IsCutOff(*data) && !has_expected)) return false;
  // Some programs give a wrong size.
  if (expected && !has_expected)
    std::fprintf(stderr, "%s has %llu bytes, but should have %.0f\n", path.c_str(),
                 static_cast<unsigned long long>(size), *expected);
  return true;
}

// The first call only asks for the length, and the second fills the key. Folders don't count:
// a/plan.pdf and b/plan.pdf have the same key, so that Attach refuses the second. HasAttachment
// needs the very same key to find what Attach has stored.
std::vector<std::uint8_t> MakeKey(const fs::path& path) {
  const UString name = ToPath(path.filename());
  std::vector<std::uint8_t> key(name.ConvertToPDFText(nullptr, 0));
  name.ConvertToPDFText(key.data(), key.size());
  return key;
}

// A file that can't be opened counts as one without the attachment. CheckOutput then refuses to
// overwrite it.
bool HasAttachment(const std::string& document, const fs::path& path, const Arguments& arguments) {
  try {
    const PDFDoc doc = Open(document, arguments);
    const NameTree names(NameTree::FindTree(doc.GetSDFDoc(), "EmbeddedFiles"));
    return names.IsValid() && names.Find(MakeKey(path)).HasNext();
  } catch (const std::exception&) {
    return false;
  }
}

// "attach report.pdf annex.pdf photo.jpg" names no output, and mustn't take the annex for it.
void CheckOutput(const Arguments& arguments) {
  // The operands are the input, the output and then the attachments. In the example above,
  // annex.pdf stands in the place of the output.
  const std::string &input = arguments.operands[0], &output = arguments.operands[1];
  std::error_code error;
  // A missing or empty output can be written, and so can the input itself. is_regular_file must
  // come first, since file_size throws for a missing file.
  if (!fs::is_regular_file(output, error) || fs::file_size(output) == 0 || fs::equivalent(output, input))
    return;
  // An earlier output has them already.
  if (!HasAttachment(output, arguments.operands[2], arguments))
    throw std::runtime_error(output + " exists and may be one of the attachments. If not, write --output " +
                             output);
}

// PDF/A-3 takes any file that says what it has to do with the document.
void Associate(const PDFDoc& doc, const FileSpec& file) {
  // The type is the same for all files, whatever their extension.
  file.GetEmbeddedStream()->PutName("Subtype", "application/octet-stream");
  file.GetSDFObj()->PutName("AFRelationship", "Unspecified");
  Obj* const catalog = doc.GetSDFDoc().GetRoot();
  // An array that is there already is extended, so that earlier associations stay. Otherwise the
  // catalog gets a new one.
  Obj* const known = flx::SDF::FindArray(catalog, "AF");
  (known ? known : catalog->PutArray("AF"))->PushBack(file.GetSDFObj());
}

}  // namespace

// Attaches all files in memory and saves once at the end. If one can't be read or has a name that
// is taken, the exception comes before SaveTo, and the output stays as it was.
void Attach(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  if (!arguments.Has("--output")) CheckOutput(arguments);
  NameTree names = NameTree::Create(doc.GetSDFDoc(), "EmbeddedFiles");
  const bool is_pdfa_3 = flx::PDF::Annots::GetPDFAPart(doc.GetSDFDoc()) == 3;
  // The first two operands are the input and the output.
  for (std::size_t i = 2; i < arguments.operands.size(); ++i) {
    const fs::path path = arguments.operands[i];
    CheckReadable(path);
    const FileSpec file = FileSpec::Create(doc.GetSDFDoc(), ToPath(path), true);
    // Readers of the document needn't know the folders of this computer.
    const UString name = ToPath(path.filename());
    file.GetSDFObj()->PutText("F", name);
    file.GetSDFObj()->PutText("UF", name);

    const std::vector<std::uint8_t> key = MakeKey(path);
    // Finds names from the document as well as those put in by earlier rounds of this loop.
    if (names.Find(key).HasNext()) throw std::runtime_error("There already is an attachment " + ToLine(name));
    names.Put(key, file.GetSDFObj());
    if (is_pdfa_3) Associate(doc, file);
  }
  // Must be made before the save. It checks the input on disk, and the output may be that same
  // file.
  const ArchiveWatch archive(arguments, doc);
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveIncremental);
  archive.Check(arguments.operands[1]);
  WarnOfForbiddenChange(doc, AllowedChanges::all);
}

// Goes on after a failure, so that one bad attachment doesn't hold back the others. What went
// wrong is collected and thrown at the end, when the good files are already written.
void Extract(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  const fs::path folder = arguments.operands[1];
  // Asked before the loop, because FindFreePath makes the folder.
  const bool had_folder = fs::exists(folder);
  std::string failed, damaged;
  int count = 0;
  for (const FileSpec& file : FindAttachments(doc)) {
    // Some only name a file elsewhere.
    if (!file.IsValid() || !file.GetSDFObj()->IsDict() || !file.GetSDFObj()->FindObj("EF")) continue;
    ++count;
    const std::string name = ToLine(file.GetFileName());
    // Set before the try block, so that the message has a name even if FindFreePath throws.
    fs::path path = folder / name;
    try {
      path = FindFreePath(folder, name.empty() ? "attachment" : name);
      if (!Extract(file, path)) damaged += " " + path.string();
    } catch (const std::exception&) {
      // Its name may be too long for the disk.
      failed += " " + path.string();
    }
  }
  // Removes only a folder that this call has made and in which nothing has arrived.
  if (!failed.empty() && !had_folder && fs::is_empty(folder)) fs::remove(folder);
  if (!failed.empty()) failed = "These attachments can't be extracted:" + failed + ". ";
  if (!damaged.empty()) failed += "These are damaged, and a part may be missing:" + damaged;
  if (!failed.empty()) throw std::runtime_error(failed);
  if (count == 0) std::fputs("The document has no attachments\n", stderr);
  // Makes the folder even when there was nothing to put into it, so a successful call always
  // leaves one.
  MakeFolder(folder);
}
