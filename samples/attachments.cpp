// Commands for the files that documents carry along: attach and extract.
#include <filesystem>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/FileSpec.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"

namespace fs = std::filesystem;
using flx::UString;
using flx::PDF::Annot;
using flx::PDF::FileSpec;
using flx::PDF::PDFDoc;
using flx::SDF::NameTree;

namespace {

// Those of the document, and those of annotations on its pages.
std::vector<FileSpec> FindAttachments(const PDFDoc& doc) {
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

}  // namespace

void Attach(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  NameTree names = NameTree::Create(doc.GetSDFDoc(), "EmbeddedFiles");
  for (std::size_t i = 2; i < arguments.operands.size(); ++i) {
    const fs::path path = arguments.operands[i];
    CheckReadable(path);
    const FileSpec file = FileSpec::Create(doc.GetSDFDoc(), ToPath(path), true);
    // Readers of the document needn't know the folders of this computer.
    const UString name = ToPath(path.filename());
    file.GetSDFObj()->PutText("F", name);
    file.GetSDFObj()->PutText("UF", name);

    std::vector<std::uint8_t> key(name.ConvertToPDFText(nullptr, 0));
    name.ConvertToPDFText(key.data(), key.size());
    if (names.Find(key).HasNext()) throw std::runtime_error("There already is an attachment " + ToLine(name));
    names.Put(key, file.GetSDFObj());
  }
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveIncremental);
}

void Extract(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  const fs::path folder = arguments.operands[1];
  const bool had_folder = fs::exists(folder);
  std::string failed;
  for (const FileSpec& file : FindAttachments(doc)) {
    // Some only name a file elsewhere.
    if (!file.IsValid() || !file.GetSDFObj()->IsDict() || !file.GetSDFObj()->FindObj("EF")) continue;
    const std::string name = ToLine(file.GetFileName());
    const fs::path path = FindFreePath(folder, name.empty() ? "attachment" : name);
    if (!file.Export(ToPath(path))) failed += " " + path.string();
  }
  if (!failed.empty()) {
    if (!had_folder && fs::is_empty(folder)) fs::remove(folder);
    throw std::runtime_error("These attachments can't be extracted:" + failed);
  }
  fs::create_directories(folder);
}
