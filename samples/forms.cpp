// The commands fields and flatten.
#include <cstdio>
#include <set>

#include "Commands.h"
#include "PDF/Edit/FlattenedComments.h"
#include "PDF/Forms/FormOperations.h"

using flx::PDF::Field;
using flx::PDF::PDFDoc;

void ShowFields(const Arguments& arguments) {
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  // A field comes up once for each of its widgets. Joined files can have several of one name.
  std::set<std::string> seen;
  for (auto field = doc.GetFieldIterator(); field != doc.FieldEnd(); ++field) {
    if (!field->IsValid()) continue;
    const std::string line = ToLine(field->GetName()) + '\t' +
                             flx::SimpleEnumMapper<Field::Type>::GetName(field->GetType()) + '\t' +
                             ToLine(field->GetValueAsString());
    if (seen.insert(line).second) std::printf("%s\n", line.c_str());
  }
}

void Flatten(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  const bool was_signed = IsSigned(doc);
  const flx::PDF::FlattenedComments comments(doc.GetSDFDoc());
  for (const flx::UString& name : flx::PDF::acroforms::FindCutValues(doc.GetSDFDoc()))
    Complain("The value of " + ToLine(name) + " is too long for its field, and what that cuts off is lost",
             "cut value");
  // The states of reviews are hidden comments.
  flx::PDF::IMPL_FLX_PDFDocFlattenAnnotations(doc.GetSDFDoc(),
                                              /*widgets_only=*/arguments.Has("--fields-only"),
                                              /*keeps_hidden_comments=*/true);
  const std::size_t lost_count = comments.CountLost();
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  if (lost_count > 0)
    std::fprintf(stderr, "Comments whose text stood only in their pop-ups, and is lost: %zu\n", lost_count);
  // The fields are gone, and with them what the save would have warned of.
  if (was_signed && !IsSigned(doc)) WarnOfLostSignatures();
}
