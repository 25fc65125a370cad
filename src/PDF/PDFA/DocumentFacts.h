#pragma once
#include <array>
#include <iterator>
#include <string_view>

#include "Common/Text/UString.h"
#include "PDF/PDFA/XMP/XMPPacket.h"
#include "SDF/Date.h"
#include "SDF/PDFAErrors.h"

namespace flx::PDF::PDFA {

// An entry of the Info dictionary, and the XMP property that must say the same.
struct SynchronizedEntry {
  enum class Shape { simple, alt_text, sequence };

  const char* key;
  std::string_view space, prefix, name;
  ErrorCode when_different;
  Shape shape = Shape::simple;
};

inline constexpr SynchronizedEntry s_date_entries[] = {
    {"CreationDate", s_xmp_namespace, "xmp", "CreateDate", e_creation_date_differs},
    {"ModDate", s_xmp_namespace, "xmp", "ModifyDate", e_mod_date_differs},
};

inline constexpr SynchronizedEntry s_text_entries[] = {
    {"Title", s_dc_namespace, "dc", "title", e_title_differs, SynchronizedEntry::Shape::alt_text},
    {"Author", s_dc_namespace, "dc", "creator", e_author_differs, SynchronizedEntry::Shape::sequence},
    {"Subject", s_dc_namespace, "dc", "description", e_subject_differs, SynchronizedEntry::Shape::alt_text},
    {"Keywords", s_pdf_namespace, "pdf", "Keywords", e_keywords_differ},
    {"Creator", s_xmp_namespace, "xmp", "CreatorTool", e_creator_differs},
    {"Producer", s_pdf_namespace, "pdf", "Producer", e_producer_differs},
};

// The values of those entries, in their order. The year of a date that isn't known is 0.
struct DocumentFacts {
  std::array<Date, std::size(s_date_entries)> dates;
  std::array<UString, std::size(s_text_entries)> texts;
};

}  // namespace flx::PDF::PDFA
