// The command redact: removes every hit of a search from the file.
#include <cstdio>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Edit/Redact/Redactor.h"

using flx::PDF::Redactor;

void Redact(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  if (doc.GetPageCount() == 0) throw std::runtime_error("There are no pages");
  const bool was_signed = IsSigned(doc);
  const flx::UString text(arguments.operands[2], flx::UString::e_utf8);
  const Redactor::Appearance black_boxes{.m_positive_color = flx::PDF::ColorPt(0, 0, 0), .m_border = false};
  const Redactor::TextResult result = Redactor::RedactText(
      doc, text, {.m_is_expression = arguments.Has("--regex"), .m_appearance = black_boxes});
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  // The signature itself may have had the text, and be gone.
  if (was_signed && !IsSigned(doc)) WarnOfLostSignatures();

  if (result.m_hit_count == 0) std::fprintf(stderr, "The text was not found\n");
  std::printf("%zu\n", result.m_hit_count);
  std::fputs(
      "Only the text of pages, annotations and fields was searched, not what pictures show. Redaction "
      "doesn't reach metadata, bookmarks and attachments, nor scripts, page labels, and the names of "
      "destinations, layers and articles. Embedded fonts keep the shapes of letters that the document no "
      "longer has.\n",
      stderr);
  if (result.m_changed_annotation_count + result.m_removed_annotation_count > 0) {
    std::fprintf(stderr,
                 "%zu annotations and fields have a mark in the place of the text, and %zu are gone.\n",
                 result.m_changed_annotation_count, result.m_removed_annotation_count);
  }
  for (const std::string& name : result.m_others)
    std::fprintf(stderr, "The text is still in %s.\n", name.c_str());
}
