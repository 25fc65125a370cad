#include "PDF/PDFA/XMP/XMPRepair.h"

#include <algorithm>
#include <string>

#include "Common/Text/XMLEscape.h"
#include "Filters/Filter.h"
#include "PDF/PDFA/XMP/XMPDateTime.h"
#include "PDF/PDFDocInfo.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using Shape = SynchronizedEntry::Shape;

// --- Values that both places can hold

bool IsBlank(char32_t c) {
  return c <= 0x20 || c == 0xA0 || (c >= 0x2000 && c <= 0x200F) || (c >= 0x2028 && c <= 0x202F) ||
         (c >= 0x206A && c <= 0x206F);
}

UString CleanText(const UString& text, bool fold_blanks) {
  std::u16string units = text.Units();
  std::erase(units, u'\0');
  // The conversion makes a tab of all that XML can't hold, and keeps the places of the units.
  const UString fitting(Common::UStringToXMLUtf8(UString(units)), UString::e_utf8);
  for (std::size_t i = 0; i < units.size(); ++i) {
    if (fitting.Units()[i] != units[i] || (fold_blanks && IsBlank(units[i]))) units[i] = u' ';
  }
  return UString(std::move(units));
}

// Info may hold any digits, but XMP only real dates.
Date CleanDate(const Date& date) {
  XMPDateTime fields = ConvertDateToXMP(date);
  fields.year = std::min(fields.year, 9999);
  fields.month = std::clamp(fields.month, 1, 12);
  fields.day = std::clamp(fields.day, 1, 31);
  fields.hour = std::clamp(fields.hour, 0, 23);
  fields.minute = std::clamp(fields.minute, 0, 59);
  fields.second = std::clamp(fields.second, 0, 59);
  return ConvertXMPToDate(fields);
}

// --- The packet

// A parser would turn a carriage return that stands as it is into a line feed.
std::string Escape(const UString& text) {
  std::string escaped;
  for (const char c : Common::XMLEscapeUString(text)) escaped += c == '\r' ? "&#xD;" : std::string(1, c);
  return escaped;
}

std::string FormatProperty(std::string_view prefix, std::string_view name, const std::string& value) {
  const std::string tag = std::string(prefix) + ":" + std::string(name);
  return "         <" + tag + ">" + value + "</" + tag + ">\n";
}

std::string FormatValue(Shape shape, const std::string& text) {
  if (shape == Shape::simple) return text;
  const std::string array = shape == Shape::alt_text ? "rdf:Alt" : "rdf:Seq";
  const char* const language = shape == Shape::alt_text ? " xml:lang=\"x-default\"" : "";
  return "\n            <" + array + ">\n               <rdf:li" + language + ">" + text +
         "</rdf:li>\n            </" + array + ">\n         ";
}

std::string FormatProperties(Conformance level, const DocumentFacts& facts) {
  std::string text;
  for (std::size_t i = 0; i < facts.dates.size(); ++i) {
    const SynchronizedEntry& entry = s_date_entries[i];
    if (facts.dates[i].m_year != 0)
      text += FormatProperty(entry.prefix, entry.name, FormatXMPDate(ConvertDateToXMP(facts.dates[i])));
  }
  for (std::size_t i = 0; i < facts.texts.size(); ++i) {
    const SynchronizedEntry& entry = s_text_entries[i];
    text += FormatProperty(entry.prefix, entry.name, FormatValue(entry.shape, Escape(facts.texts[i])));
  }
  return text + FormatProperty("pdfaid", "part", std::to_string(GetPart(level))) +
         FormatProperty("pdfaid", "conformance", {GetLetter(level)});
}

std::string FormatPacket(Conformance level, const DocumentFacts& facts) {
  const auto declare = [](const std::string& prefix, std::string_view space) {
    return "xmlns:" + prefix + "=\"" + std::string(space) + "\"";
  };
  std::string packet =
      "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
      "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\">\n   <rdf:RDF " +
      declare("rdf", s_rdf_namespace) + ">\n      <rdf:Description rdf:about=\"\"";
  for (const std::string& declaration :
       {declare("xmp", s_xmp_namespace), declare("dc", s_dc_namespace), declare("pdf", s_pdf_namespace),
        declare("pdfaid", s_pdfaid_namespace)})
    packet += "\n            " + declaration;
  packet +=
      ">\n" + FormatProperties(level, facts) + "      </rdf:Description>\n   </rdf:RDF>\n</x:xmpmeta>\n";
  // Room for programs that edit a packet in its place.
  for (int line = 0; line < 32; ++line) packet += std::string(63, ' ') + "\n";
  return packet + "<?xpacket end=\"w\"?>";
}

// --- The document

void WritePacket(SDF::SDFDoc& doc, const std::string& packet) {
  SDF::Obj* const stream = doc.CreateIndirectStream(
      {reinterpret_cast<const std::uint8_t*>(packet.data()), packet.size()}, nullptr);
  stream->PutName(SDF::e_Type, "Metadata");
  stream->PutName(SDF::e_Subtype, "XML");
  doc.GetRoot()->Put("Metadata", stream);
}

void WriteInfo(SDF::Obj& trailer, DocumentFacts& facts) {
  PDFDocInfo info(&trailer);
  for (std::size_t i = 0; i < facts.texts.size(); ++i)
    info.FindOrCreateEntry(s_text_entries[i].key)->SetString(facts.texts[i]);
  for (std::size_t i = 0; i < facts.dates.size(); ++i) {
    if (facts.dates[i].m_year != 0) {
      // Gives a plain "Z": some validators take "Z00'00'" for a date without an offset.
      if (facts.dates[i].m_UT == 'Z') facts.dates[i].m_UT = 0;
      facts.dates[i].Update(info.FindOrCreateEntry(s_date_entries[i].key));
    } else {
      // An entry that is no date could agree with no packet.
      SDF::FindDict(&trailer, SDF::e_Info)->Erase(s_date_entries[i].key);
    }
  }
}

}  // namespace

void RepairXMPMetadata(SDF::SDFDoc& doc, Conformance level, DocumentFacts facts) {
  for (Date& date : facts.dates) date = CleanDate(date);
  for (std::size_t i = 0; i < facts.texts.size(); ++i)
    facts.texts[i] = CleanText(facts.texts[i], s_text_entries[i].shape == Shape::alt_text);
  WritePacket(doc, FormatPacket(level, facts));
  WriteInfo(*doc.GetTrailer(), facts);
}

}  // namespace flx::PDF::PDFA
