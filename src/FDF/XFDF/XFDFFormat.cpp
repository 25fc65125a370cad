/*
 * Maps the words of XFDF to PDF names and dictionary entries, as constant data with two lookups.
 * One table is for annotations and one for the streams of attached files; both go out as spans
 * over static arrays, so callers may keep them. A row says under which key a value is stored, in
 * which form, and whether it is used for reading, writing or both. The lookups work on whatever
 * word table the caller passes in.
 */
#include "FDF/XFDF/XFDFFormat.h"

namespace flx::FDF {
namespace {

using enum XFDFAttribute::Form;
using enum XFDFAttribute::Use;

// A name may have several rows. On reading, the form tells them apart: style="dash" is no border
// effect, so that row gives nothing and the later one puts /S /D into /BS, while "cloudy" fits
// only the /BE row. Rows without e_read, such as the one for /R, are passed over there, so
// "rotation" is read as /Rotate.
constexpr XFDFAttribute s_annot_attributes[] = {
    {"BC", "BC", e_numbers, e_widgets},
    {"intensity", "I", e_number, e_comments, "BE"},
    {"style", "S", e_border_effect, e_comments, "BE"},
    {"BG", "BG", e_numbers, e_widgets},
    {"dashes", "D", e_numbers, e_always, "BS"},
    {"style", "S", e_border_style, e_always, "BS"},
    {"width", "W", e_number, e_always, "BS"},
    {"ButtonLabel", "ButtonLabel", e_text, e_written},
    {"color", "C", e_color, e_comments},
    {"opacity", "CA", e_number, e_always},
    {"callout", "CL", e_points, e_comments},
    {"creationdate", "CreationDate", e_text, e_always},
    {"defaultappearance", "DA", e_operators, e_read},
    {"defaultstyle", "DS", e_text, e_read},
    {"flags", "F", e_flags, e_always},
    {"file", "FS", e_file_spec, e_comments},
    {"FT", "FT", e_name, e_written},
    {"Ff", "Ff", e_integer, e_written},
    {"FontName", "FontName", e_text, e_written},
    {"FontSize", "FontSize", e_number, e_always},
    {"interior-color", "IC", e_color, e_comments},
    {"inreplyto", "IRT", e_annot_name, e_always},
    {"IT", "IT", e_name, e_always},
    {"start", "L", e_start, e_comments},
    {"end", "L", e_end, e_comments},
    {"head", "LE", e_head, e_comments},
    {"tail", "LE", e_tail, e_comments},
    {"date", "M", e_text, e_always},
    {"N", "N", e_text, e_written},
    {"name", "NM", e_text, e_always},
    {"icon", "Name", e_name, e_always},
    {"open", "Open", e_boolean, e_always},
    {"Opt", "Opt", e_options, e_widgets},
    {"page", "Page", e_number, e_always},
    {"justification", "Q", e_justification, e_read},
    {"coords", "QuadPoints", e_numbers, e_comments},
    {"rotation", "R", e_number, e_widgets},
    {"fringe", "RD", e_numbers, e_comments},
    {"replyType", "RT", e_reply_type, e_comments},
    {"rect", "Rect", e_numbers, e_always},
    {"rotation", "Rotate", e_number, e_always},
    {"state", "State", e_text, e_always},
    {"statemodel", "StateModel", e_text, e_always},
    {"subject", "Subj", e_text, e_always},
    {"title", "T", e_text, e_always},
    {"TextColor", "TextColor", e_color, e_read},
};

// Reading size="12" fills both /Size in /Params and /DL; writing uses the first alone.
constexpr XFDFAttribute s_file_attributes[] = {
    {"creation", "CreationDate", e_text, e_always, "Params"},
    {"modification", "ModDate", e_text, e_always, "Params"},
    {"size", "Size", e_number, e_always, "Params"},
    {"size", "DL", e_number, e_read},
    {"mimetype", "Subtype", e_name, e_always},
    {"filter", "Filter", e_name, e_read},
};

}  // namespace

// Compares whole words with their case, so "Text" isn't found among the elements where "text" is.
const char* FindName(std::span<const XFDFWord> table, std::string_view word) {
  for (const XFDFWord& entry : table) {
    if (entry.word == word) return entry.name;
  }
  return nullptr;
}

const char* FindWord(std::span<const XFDFWord> table, std::string_view name) {
  for (const XFDFWord& entry : table) {
    if (entry.name == name) return entry.word;
  }
  return nullptr;
}

std::span<const XFDFAttribute> GetAnnotAttributes() { return s_annot_attributes; }
std::span<const XFDFAttribute> GetFileAttributes() { return s_file_attributes; }

}  // namespace flx::FDF
