/*
 * Reads the text of a page through a TextExtractor and returns it as UTF-8.
 */
#pragma once
#include <string>

#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {

inline std::string GetText(const Page& page) {
  TextExtractor extractor;
  extractor.Begin(page);
  UString text;
  extractor.GetAsText(text);
  return text.ConvertToUtf8();
}

}  // namespace flx::PDF
