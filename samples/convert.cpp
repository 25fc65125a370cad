// Brings files of other formats together in one document: convert.
#include <cstdio>
#include <filesystem>
#include <set>
#include <stdexcept>

#include <strings.h>

#include "Commands.h"
#include "Common/Exception.h"
#include "Convert/Convert.h"
#include "Convert/DocxConversion.h"
#include "Convert/Extensions.h"
#include "SDF/Dict.h"
#include "SDF/SDFDoc.h"

namespace fs = std::filesystem;
using flx::PDF::PDFDoc;
using flx::PDF::Convert::GetExtension;
using flx::PDF::Convert::HasExtension;

namespace {

using Paths = std::span<const std::string>;

bool IsPDF(const std::string& path) { return HasExtension(GetExtension(ToPath(path)), {".pdf"}); }

// Such a document can be made again. One that can't be read may be worth a repair.
bool IsMadeByKit(const std::string& path) {
  try {
    return PDFDoc(ToPath(path)).GetDocInfo().GetProducer().ConvertToUtf8().starts_with("Folivex Lumora");
  } catch (const flx::Common::Exception&) {
    return false;
  }
}

// "convert *.pdf" and "convert *.txt *.pdf" name no output, and mustn't take the last input for it.
void CheckOutput(const std::string& output, Paths inputs) {
  if (!fs::is_regular_file(output) || fs::file_size(output) == 0) return;
  bool is_input =
      strcasecmp(fs::path(output).extension().c_str(), fs::path(inputs.back()).extension().c_str()) == 0;
  is_input |= inputs.size() > 1 && IsPDF(output) && !IsMadeByKit(output);
  for (const std::string& input : inputs) {
    std::error_code error;
    is_input |= fs::equivalent(output, input, error);
  }
  if (is_input)
    throw std::runtime_error(output + " exists and may be one of the inputs. If not, write --output " +
                             output);
}

// Tells each message once: a damaged file can have a million places of one kind.
flx::PDF::Convert::Report MakeReport(const std::string& prefix) {
  return [prefix, told = std::set<std::string>()](const std::string& message) mutable {
    if (told.insert(message).second) Complain(prefix + ToSentence(message));
  };
}

void AppendWordDocument(PDFDoc& doc, const std::string& path, const flx::PDF::Convert::Report& report) {
  const auto conversion = flx::PDF::Convert::CreateDocxConversion(doc, ToPath(path));
  {
    ProgressLine progress("Converting");
    progress.Start(0);
    while (conversion->GetState() == conversion->e_in_progress) {
      conversion->Step();
      progress.SetRange(static_cast<std::size_t>(conversion->GetProgress() * 100), 100);
      progress.Step();
    }
  }
  for (std::uint32_t i = 0; i < conversion->GetMessageCount(); ++i)
    report(conversion->GetMessage(i).ConvertToUtf8());
  conversion->Convert();  // Throws if it has failed.
}

void AppendPDF(PDFDoc& doc, const PDFDoc& source, const std::string& path) {
  const std::uint32_t count = source.GetPageCount();
  if (count == 0) throw std::runtime_error("The document has no pages");
  doc.InsertPages(doc.GetPageCount() + 1, source, {1, count}, flx::PDF::e_insert_bookmark);
  WarnOfLeftAttachments(path, source);
  WarnOfLeftTags(path, source);
}

void Append(PDFDoc& doc, const std::string& path) {
  const flx::PDF::Convert::Report report = MakeReport(path + ": ");
  if (HasExtension(GetExtension(ToPath(path)), {".wmf"}))
    return flx::PDF::Convert::MetafileToPdf(doc, ToPath(path), report);
  if (flx::PDF::DocxConversion::IsDocxExtension(GetExtension(ToPath(path))))
    return AppendWordDocument(doc, path, report);
  flx::PDF::Convert::ToPdf(doc, ToPath(path), report);
}

// Whether one of the inputs was protected comes with the document.
std::pair<PDFDoc, bool> ReadInputs(Paths inputs, const Arguments& arguments) {
  PDFDoc doc;
  bool was_protected = false;
  for (const std::string& path : inputs) {
    // With all that no page holds, such as the outline.
    if (IsPDF(path)) {
      PDFDoc source = Open(path, arguments);
      was_protected |= source.GetSDFDoc().GetSecurityHandler() != nullptr;
      if (inputs.size() == 1) return {std::move(source), was_protected};
      AppendPDF(doc, source, path);
      continue;
    }
    CheckReadable(path);
    if (!flx::PDF::Convert::IsInputExtension(GetExtension(ToPath(path))))
      throw std::runtime_error(path + " can't be converted: lumora convert --help lists the formats");
    try {
      Append(doc, path);
    } catch (const std::exception& e) {
      throw std::runtime_error(path + ": " + e.what());
    }
  }
  return {std::move(doc), was_protected};
}

void Write(PDFDoc& doc, const std::string& path) {
  if (IsPDF(path)) return SaveTo(path, doc, 0);
  // Lines stay as thin as they are. Apps that only show the package may want it otherwise.
  flx::SDF::Dict options;
  options.PutBool("THICKENLINES", false);
  flx::PDF::Convert::Write(doc, ToPath(path), &options, MakeReport({}));
}

}  // namespace

void Convert(const Arguments& arguments) {
  const std::string& output = arguments.operands.back();
  const Paths inputs = Paths(arguments.operands).first(arguments.operands.size() - 1);
  if (!flx::PDF::Convert::IsOutputExtension(GetExtension(ToPath(output))))
    throw std::runtime_error("The output " + output + " can't be written");
  if (!arguments.Has("--output")) CheckOutput(output, inputs);
  auto [doc, was_protected] = ReadInputs(inputs, arguments);
  Write(doc, output);
  if (inputs.size() == 1 && IsPDF(inputs[0]) && !IsPDF(output)) WarnOfLeftTags(inputs[0], doc);
  if (was_protected && !(IsPDF(output) && doc.GetSDFDoc().GetSecurityHandler())) WarnOfOpenOutput(output);
}
