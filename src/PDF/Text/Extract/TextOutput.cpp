/*
 * Turns the text and lines of an extracted page into plain text or XML. For plain text the stored
 * text is passed on as it is, or goes through a pass that joins split words. For XML one writer
 * walks along the chain of lines and opens and closes flow and paragraph elements as their numbers
 * change. Its methods append to one shared string, so the order of calls is the order of the
 * output. The flags given to the writer decide on boxes, styles, word elements and escaping.
 */
#include "PDF/Text/Extract/TextOutput.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <optional>
#include <unordered_map>

#include "Common/Exception.h"
#include "Common/Text/XMLEscape.h"
#include "PDF/Text/CharClasses.h"

namespace flx::PDF {

namespace {

// Moves each line break that stood inside a word behind that word, and makes one space of several.
std::u16string JoinHyphenatedWords(std::u16string_view text) {
  std::u16string joined;
  joined.reserve(text.size());
  // "exam-\nple of" becomes "example\nof": the hyphen and its break are skipped, the flag stays
  // set while "ple" is copied, and the next blank is written as the break.
  bool is_break_pending = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (IsLineEndHyphen(text, i)) {
      is_break_pending = true;
      ++i;
    } else if (!IsUnicodeSpace(text[i])) {
      joined += text[i];
    } else if (text[i] == u'\n' || (is_break_pending && !IsUnicodeSpace(text[i - 1]))) {
      // Breaks ahead of the first letter are dropped, so the result doesn't begin with one.
      if (!joined.empty()) joined += u'\n';
      is_break_pending = false;
    } else if (i + 1 == text.size() || !IsUnicodeSpace(text[i + 1])) {
      // Just the last of several blanks gets here, and none that stands before a line break.
      joined += text[i];
    }
  }
  return joined;
}

// Whatever the locale.
std::string FormatNumber(double value) {
  char digits[32];
  // Six significant digits: 595.2756 gives "595.276" and 1234567 gives "1.23457e+06". The longest
  // such number fits into the array, so the error code isn't looked at.
  return {digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr};
}

std::string Escape(std::u16string_view text, bool ascii) {
  return ascii ? Common::XMLEscapeCodePoints(text)
               : Common::XMLEscapeUString(UString(text.data(), text.size()));
}

class XMLWriter {
public:
  explicit XMLWriter(std::uint32_t flags) : m_flags(flags) {}

  UString WritePage(const Page& page, TextExtractor::Line line) {
    m_xml =
        std::string("<?xml version=\"1.0\" encoding=\"") + (IsAscii() ? "utf-16" : "utf-8") + "\" ?>\n<Page";
    AddAttribute("num", std::to_string(page.GetIndex()));
    AddBox("crop_box", IMPL_FLX_PageGetCropBox(page.GetSDFObj()));
    AddBox("media_box", IMPL_FLX_PageGetMediaBox(page.GetSDFObj()));
    AddAttribute("rotate", std::to_string(90 * page.GetRotation()));
    m_xml += ">\n";
    for (; line.IsValid(); line = line.NextLine()) {
      // Skipped before the numbers are compared, so that a line without words opens no elements.
      if (line.CountWords() == 0) continue;
      // An empty optional differs from any number, so the first line opens both elements.
      // CloseFlow also clears the paragraph, so one with the same number is opened again inside
      // the next flow.
      if (m_flow != line.GetFlowId()) {
        CloseFlow();
        Open("Flow", m_flow, line.GetFlowId());
      }
      if (m_paragraph != line.GetParaId()) {
        Close("Para", m_paragraph);
        Open("Para", m_paragraph, line.GetParaId());
      }
      WriteLine(line);
    }
    CloseFlow();
    m_xml += "</Page>\n";
    return {m_xml, UString::e_utf8};
  }

private:
  bool Has(TextExtractor::XMLFlags flag) const { return (m_flags & flag) != 0; }
  bool IsAscii() const { return Has(TextExtractor::XMLUTF16); }

  void Open(const std::string& element, std::optional<int>& open_id, int id) {
    m_xml += '<' + element;
    AddAttribute("id", std::to_string(id));
    m_xml += ">\n";
    open_id = id;
  }
  void Close(const std::string& element, std::optional<int>& open_id) {
    if (open_id) m_xml += "</" + element + ">\n";
    open_id.reset();
  }
  void CloseFlow() {
    Close("Para", m_paragraph);
    Close("Flow", m_flow);
  }

  void WriteLine(const TextExtractor::Line& line) {
    m_xml += "<Line";
    if (Has(TextExtractor::XMLBoxes)) AddBox("box", line.GetBBox());
    const TextExtractor::Style style =
        Has(TextExtractor::XMLStyles) ? line.GetStyle() : TextExtractor::Style();
    if (style.IsValid()) AddStyle(style);
    m_xml += ">\n";
    for (TextExtractor::Word word = line.FirstWord(); word.IsValid(); word = word.NextWord()) {
      if (Has(TextExtractor::XMLWords)) {
        WriteWord(word, style);
      } else {
        if (word.GetNumber() > 1) m_xml += ' ';
        m_xml += Escape(word.GetText(), IsAscii());
      }
    }
    m_xml += "</Line>\n";
  }

  void WriteWord(const TextExtractor::Word& word, const TextExtractor::Style& line_style) {
    m_xml += "<Word";
    if (Has(TextExtractor::XMLBoxes)) AddBox("box", word.GetBBox());
    if (Has(TextExtractor::XMLStyles)) {
      // A word names its style just where it differs from that of its line.
      if (const TextExtractor::Style style = word.GetStyle(); !style.IsSame(line_style)) AddStyle(style);
    }
    m_xml += '>' + Escape(word.GetText(), IsAscii()) + "</Word>\n";
  }

  // The value is written as it is, so text must have been escaped before.
  void AddAttribute(const char* name, const std::string& value) {
    m_xml.append(" ").append(name).append("=\"").append(value).append("\"");
  }
  void AddBox(const char* name, const Rect& box) {
    // The lower left corner, then width and height: a box from (72, 700) to (172, 712) gives "72,
    // 700, 100, 12".
    AddAttribute(name, FormatNumber(box.x1) + ", " + FormatNumber(box.y1) + ", " +
                           FormatNumber(std::fabs(box.x2 - box.x1)) + ", " +
                           FormatNumber(std::fabs(box.y2 - box.y1)));
  }
  void AddStyle(const TextExtractor::Style& style) {
    // The lookup adds an empty string for a new record. A finished description is never empty, so
    // an empty one still has to be made.
    std::string& description = m_styles[style.GetRecord()];
    if (description.empty()) description = DescribeStyle(style, IsAscii());
    AddAttribute("style", description);
  }

  const std::uint32_t m_flags;
  std::string m_xml;
  // The numbers of the elements that are open.
  std::optional<int> m_flow, m_paragraph;
  // Describing a style needs its font, which takes a lock.
  std::unordered_map<const TextExtractorData::StyleRec*, std::string> m_styles;
};

}  // namespace

std::string DescribeStyle(const TextExtractor::Style& style, bool ascii) {
  const auto [red, green, blue] = style.GetColor();
  char color[16];
  std::snprintf(color, sizeof color, "%02X%02X%02X;", red, green, blue);
  // "sans-serif" marks the fonts that have serifs: apps have come to read it so.
  return "font-family:" + Escape(style.GetFontName().Units(), ascii) +
         "; font-size:" + FormatNumber(style.GetFontSize()) + ';' +
         (style.IsSerif() ? " sans-serif; " : " ") + "color: #" + color;
}

void TextExtractor::GetAsText(UString& text, bool dehyphen) const {
  text =
      !mp_data ? UString() : UString(dehyphen ? JoinHyphenatedWords(mp_data->GetText()) : mp_data->GetText());
}

void TextExtractor::GetAsXML(UString& xml, std::uint32_t flags) const {
  FLX_CHECK(m_page.IsValid(), "No page was extracted");
  // A new writer for each call starts with no open elements and no remembered styles.
  xml = XMLWriter(flags).WritePage(m_page, GetFirstLine());
}

}  // namespace flx::PDF
