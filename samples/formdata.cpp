// The commands export and fill: the values of a form and comments, in a file of their own.
#include <cstdio>
#include <set>
#include <stdexcept>

#include "Commands.h"
#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Convert/Extensions.h"
#include "FDF/FormData.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MappedFile.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Values.h"

using flx::FDF::FDFDoc;
using flx::PDF::Annot;
using flx::PDF::Field;
using flx::PDF::PDFDoc;
using flx::PDF::acroforms::AllowedChanges;
using flx::PDF::acroforms::HasDynamicXFA;
using flx::PDF::Convert::GetExtension;
using flx::PDF::Convert::HasExtension;

namespace {

// Decides by content, so the file's ending doesn't matter. Where a text is absent, find gives
// npos, the largest value. "%FDF-1.2", a line end, "1 0 obj", a line end and "<<" give 0 < 17, so
// true; "<?xml" gives npos < 0, so false. An empty file compares npos with npos and counts as
// XFDF.
bool IsFDF(const std::string& path) {
  flx::Filters::MappedFile file(ToPath(path));
  std::uint8_t buffer[1024];
  const std::string_view start = flx::Common::AsText({buffer, flx::Filters::FilterReader(file).Read(buffer)});
  return start.find("%FDF-") < start.find('<');
}

FDFDoc ReadFormData(const std::string& path) {
  // Stands before the try, so an error in opening the file goes to the caller as it is, and isn't
  // reported as a fault in the syntax.
  const bool is_fdf = IsFDF(path);
  try {
    auto file = std::make_unique<flx::Filters::MappedFile>(ToPath(path));
    FDFDoc data = is_fdf ? FDFDoc(std::move(file)) : FDFDoc::CreateFromXFDF(std::move(file));
    if (data.FindFDF()) return data;
    // The catch below takes the library's exceptions alone, so this message gets out unchanged.
    throw std::runtime_error(path + " holds no form data");
  } catch (const flx::Common::Exception& error) {
    throw std::runtime_error(path + " can't be read as FDF or XFDF: " + error.GetCause());
  }
}

// Links, widgets and the like are part of the document: another copy of it has them already.
void KeepOnlyComments(const FDFDoc& data) {
  flx::SDF::Obj* const annots = flx::SDF::FindArray(data.GetFDF(), "Annots");
  // Goes from the end, since EraseAt moves the later entries down. With entries 0 to 3, erasing 2
  // brings 3 to place 2, but that one has been checked already. Without an array i starts at 0,
  // and nothing happens.
  for (std::size_t i = annots ? annots->Size() : 0; i-- > 0;) {
    const Annot annot(annots->GetAt(i));
    // A pop-up is no markup annotation itself, but it belongs to a comment, so it needs its own
    // exception here.
    if (!annot.IsMarkup() && annot.GetType() != Annot::e_Popup) annots->EraseAt(i);
  }
}

// The values and comments that the document can take. Names the fields that it doesn't have.
std::size_t CountEntries(const FDFDoc& data, const PDFDoc& doc) {
  std::set<std::u16string> names;
  for (auto field = doc.GetFieldIterator(); field != doc.FieldEnd(); ++field)
    names.insert(field->GetName().Units());
  const flx::SDF::Obj* const annots = flx::SDF::FindArray(data.GetFDF(), "Annots");
  // Counts comments before anyone knows whether their pages exist. FillForm takes off those that
  // FDFMerge hands back.
  std::size_t count = annots ? annots->Size() : 0;
  for (auto field = data.GetFieldIterator(); field != FDFDoc::GetFieldIteratorEnd(); ++field) {
    if (names.count(field.GetCurrentName().Units()) > 0) {
      ++count;
    } else {
      Complain("The form has no field " + ToLine(field.GetCurrentName()), "field");
    }
  }
  return count;
}

void TellLeftComments(const std::vector<flx::SDF::Obj*>& comments) {
  for (flx::SDF::Obj* const comment : comments) {
    // Pages count from 0 in the data and from 1 in the message: Page 4 is told as page 5. Without
    // a number the index is -1, which no page has.
    const double index = flx::SDF::AsNumber(comment->FindObj("Page")).value_or(-1);
    const std::string text = ToLine(Annot(comment).GetContents());
    if (index < 0) {
      std::fprintf(stderr, "The comment %s is for no page\n", text.c_str());
    } else {
      std::fprintf(stderr, "The document has no page %.0f for the comment %s\n", index + 1, text.c_str());
    }
  }
}

void TellCutValues(const FDFDoc& data, const PDFDoc& doc) {
  for (const flx::UString& name : flx::PDF::acroforms::FindCutValues(doc.GetSDFDoc())) {
    // Asks for each cut value whether the data name its field, so values that were too long in
    // other fields before the fill aren't mentioned.
    if (data.GetFieldIterator(name) != FDFDoc::GetFieldIteratorEnd())
      std::fprintf(stderr, "The value of %s is too long for its field, which cuts it off\n",
                   ToLine(name).c_str());
  }
}

}  // namespace

void ExportFormData(const Arguments& arguments) {
  // Both options together mean the same as neither: the two sides are equal, and values and
  // comments are taken.
  const bool takes_all = arguments.Has("--comments") == arguments.Has("--values");
  const auto mode = takes_all                     ? flx::PDF::e_both
                    : arguments.Has("--comments") ? flx::PDF::e_annots_but_links
                                                  : flx::PDF::e_forms_only;
  const std::string& path = arguments.operands[1];
  // Any other ending gives FDF.
  const bool as_xfdf = HasExtension(GetExtension(ToPath(path)), {".xfdf"});
  const FDFDoc data = Open(arguments.operands[0], arguments).FDFExtract(mode);
  // Must come before both ways of saving. The document is const, but the array inside it is
  // changed.
  KeepOnlyComments(data);
  if (as_xfdf) return data.SaveAsXFDF(ToPath(path));
  data.GetSDFDoc().Save(ToPath(path), flx::SDF::SaveRemoveUnused | flx::SDF::SaveNoObjectStreams, nullptr,
                        FDFDoc::s_header);
}

void FillForm(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  CheckReadable(arguments.operands[2]);
  const FDFDoc data = ReadFormData(arguments.operands[2]);
  // Names unknown fields before the merge, and keeps the total from which the last line subtracts.
  const std::size_t count = CountEntries(data, doc);
  const flx::PDF::UnmergedData rest = doc.FDFMerge(data);
  TellLeftComments(rest.annots);
  for (const auto& [field, choice] : rest.choices)
    Complain("The field " + ToLine(field) + " has no choice " + ToLine(choice) + ", and stays as it is",
             "choice");
  for (const auto& [field, answer] : rest.lost_answers)
    Complain("The field " + ToLine(field) + " said " + ToLine(answer) + ", and is empty now as in " +
                 arguments.operands[2],
             "answer");
  // An update leaves signatures valid.
  WarnOfMissingCharacters(doc);
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveIncremental);
  TellCutValues(data, doc);
  if (HasDynamicXFA(doc.GetSDFDoc()) && data.GetFieldIterator() != FDFDoc::GetFieldIteratorEnd())
    std::fputs(
        "The values aren't in the document's XFA form, which some viewers show in place of the pages\n",
        stderr);
  const flx::SDF::Obj* const comments = flx::SDF::FindArray(data.GetFDF(), "Annots");
  // If the merge handed back every comment, none was added, and the change is judged as one of
  // values alone.
  const bool has_comments = comments && comments->Size() > rest.annots.size();
  WarnOfForbiddenChange(doc, has_comments ? AllowedChanges::comments : AllowedChanges::values);
  // With 5 comments, 4 known fields, 1 comment without a page and 1 unknown choice, this prints 9
  // - 1 - 1 = 7. Lost answers still count, for their fields did change. What is subtracted must
  // have been counted before, since the difference is unsigned and would wrap below 0.
  std::printf("%zu\n", count - rest.annots.size() - rest.choices.size());
}
