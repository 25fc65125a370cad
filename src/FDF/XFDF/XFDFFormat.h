#pragma once
#include <span>
#include <string_view>

// The vocabulary of XFDF (ISO 19444-1), which reading and writing share.
namespace flx::FDF {

// A word of XFDF, and the name that PDF has for it.
struct XFDFWord {
  const char* word;
  const char* name;
};
// Both are null for what isn't in the table.
const char* FindName(std::span<const XFDFWord> table, std::string_view word);
const char* FindWord(std::span<const XFDFWord> table, std::string_view name);

// The elements of annotations, and their subtypes. Links and widgets have elements too, but aren't read.
inline constexpr XFDFWord s_comment_elements[] = {{"text", "Text"},
                                                  {"freetext", "FreeText"},
                                                  {"line", "Line"},
                                                  {"square", "Square"},
                                                  {"circle", "Circle"},
                                                  {"polygon", "Polygon"},
                                                  {"polyline", "PolyLine"},
                                                  {"highlight", "Highlight"},
                                                  {"underline", "Underline"},
                                                  {"squiggly", "Squiggly"},
                                                  {"strikeout", "StrikeOut"},
                                                  {"stamp", "Stamp"},
                                                  {"caret", "Caret"},
                                                  {"ink", "Ink"},
                                                  {"fileattachment", "FileAttachment"},
                                                  {"sound", "Sound"},
                                                  {"redact", "Redact"},
                                                  {"projection", "Projection"}};

inline constexpr XFDFWord s_border_styles[] = {
    {"solid", "S"}, {"dash", "D"}, {"bevelled", "B"}, {"inset", "I"}, {"underline", "U"}};
inline constexpr XFDFWord s_border_effects[] = {{"cloudy", "C"}};

// By their bits, from the lowest.
inline constexpr std::string_view s_flag_words[] = {
    "invisible", "hidden", "print", "nozoom", "norotate", "noview", "readonly", "locked", "togglenoview"};

// The content of "imagedata" is this and a PNG file in Base64.
inline constexpr std::string_view s_image_prefix = "data:image/png;base64,";

// An attribute, and the entry that it stands for.
struct XFDFAttribute {
  enum Form {
    e_text,
    // PDF operators, whose bytes are no text string.
    e_operators,
    e_name,
    e_number,
    e_integer,
    e_boolean,
    e_flags,
    e_color,
    e_numbers,
    e_points,
    // The first and the second of two points, or of two line endings.
    e_start,
    e_end,
    e_head,
    e_tail,
    e_border_style,
    e_border_effect,
    e_reply_type,
    // Of the lines in a free text, which writes it itself.
    e_justification,
    // Another annotation, by its /NM.
    e_annot_name,
    e_options,
    e_file_spec
  };
  enum Use : unsigned {
    e_read = 1,
    // Written for all annotations but widgets, and for widgets.
    e_annots = 2,
    e_widgets = 4,
    e_written = e_annots | e_widgets,
    e_comments = e_read | e_annots,
    e_always = e_read | e_written
  };

  std::string_view name;
  const char* key;
  Form form;
  Use use;
  // The key of the dictionary that has the entry, unless the object has it itself.
  const char* holder = nullptr;
};

// Both are in the order of a start tag. Of two with one name, the first that has a value is written.
std::span<const XFDFAttribute> GetAnnotAttributes();
// Entries of the stream of an attached file.
std::span<const XFDFAttribute> GetFileAttributes();

}  // namespace flx::FDF
