#pragma once
#include <cstdint>

#include "Convert/Convert.h"

namespace flx::PDF {
class SDFOptionsBase;

// How text is turned into pages. Lengths are in inches.
struct TextOptionReader {
  // Takes what is there and leaves the rest at its default; other keys don't matter. Throws when a value has
  // the wrong type, or when the text would have no size or no room.
  explicit TextOptionReader(const SDFOptionsBase& options);

  double font_size = 12;  // in points
  double line_height_multiplier = 1.15;
  double page_width = 8.5, page_height = 11;
  double margin_left = 1.25, margin_right = 1.25, margin_top = 1.25, margin_bottom = 1.25;
  // A fixed width for all characters, and a tab stop every four of them.
  bool use_source_code_formatting = false;
  // How much of the file is read at a time.
  std::uint32_t bytes_per_bite = 1024;
};

// By the extension, with its dot. Source code is text too.
bool IsTextExtension(const UString& extension);
bool IsSourceCodeExtension(const UString& extension);

// Appends the pages of a text file. False when the file isn't Unicode text, nor XML in an encoding that it
// names. The options are a dictionary or null; see TextOptionReader.
bool TextFileToPdf(PDFDoc& doc, const UString& path, const SDF::Obj* options = nullptr,
                   const Convert::Report& report = {});

}  // namespace flx::PDF
