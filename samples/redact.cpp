// The command redact: removes every hit of a search from the file.
#include <cstdio>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Edit/Redact/Redactor.h"

using flx::PDF::Redactor;

// Operands 0 and 1 are the input and the output, and the rest are the texts to remove. Only the
// number of hits goes to standard output, and all remarks go to the error stream, so a script can
// read the number alone.
void Redact(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  if (doc.GetPageCount() == 0) throw std::runtime_error("There are no pages");
  const bool was_signed = IsSigned(doc);
  std::vector<flx::UString> texts;
  for (std::size_t i = 2; i < arguments.operands.size(); ++i)
    texts.emplace_back(arguments.operands[i], flx::UString::e_utf8);
  const Redactor::Appearance black_boxes{.m_positive_color = flx::PDF::ColorPt(0, 0, 0), .m_border = false};
  const Redactor::TextResult result = Redactor::RedactTexts(
      doc, texts, {.m_is_expression = arguments.Has("--regex"), .m_appearance = black_boxes});
  // This must not become an incremental save: that appends the changes to the old bytes, and the
  // removed text would still be in the file.
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  // The signature itself may have had the text, and be gone.
  if (was_signed && !IsSigned(doc)) WarnOfLostSignatures();

  std::printf("%zu\n", result.m_hit_count);
  // With a single text there is no doubt which one is meant, so it isn't repeated. With several,
  // each is quoted on one line.
  const auto name = [&](const flx::UString& text) {
    return texts.size() == 1 ? "The text" : '"' + ToLine(text) + '"';
  };
  for (const flx::UString& text : result.m_missing)
    std::fprintf(stderr, "%s was not found\n", name(text).c_str());
  if (result.m_changed_annotation_count > 0)
    std::fprintf(stderr, "Annotations and fields with a mark in the place of the text: %zu\n",
                 result.m_changed_annotation_count);
  if (result.m_removed_annotation_count > 0)
    std::fprintf(stderr, "Annotations and fields that are gone: %zu\n", result.m_removed_annotation_count);
  for (const auto& [place, left] : result.m_others)
    for (const flx::UString& text : left)
      std::fprintf(stderr, "%s is still in %s.\n", name(text).c_str(), place.c_str());
  for (const std::string& place : result.m_unread) std::fprintf(stderr, "Not searched: %s\n", place.c_str());
}
