/*
 * Compares the dates and texts that the Info dictionary shares with the XMP packet and settles on
 * one value for each. MetadataCheck's constructor loads the facts from Info, and Run lets the
 * packet confirm or replace them: dates first, because a later date in the packet sets the flag
 * that lets its texts win. The comparisons are guarded one by one, so that an unreadable value is
 * reported without holding up the others. CheckMetadata passes the facts on to the repair after
 * Run, when a conversion had something reported.
 */
#include "PDF/PDFA/XMP/XMPMetadata.h"

#include <strings.h>

#include <algorithm>
#include <exception>

#include "Filters/Filter.h"
#include "PDF/PDFA/DocumentFacts.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "PDF/PDFA/XMP/ExtensionSchemas.h"
#include "PDF/PDFA/XMP/XMPDateTime.h"
#include "PDF/PDFA/XMP/XMPRepair.h"
#include "PDF/PDFDocInfo.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::Obj;
using Shape = SynchronizedEntry::Shape;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// `Date` would answer the current time for a string without a year.
Date ReadDate(Obj* entry) {
  if (!entry || !entry->IsString()) return {};
  std::string_view text(reinterpret_cast<const char*>(entry->GetBuffer()), entry->Size());
  if (text.starts_with('D') || text.starts_with('d'))
    text.remove_prefix(text.substr(1).starts_with(':') ? 2 : 1);
  // Four digits are asked for after the prefix: "D:20240229" leaves "20240229" and is read, while
  // "D:24" leaves "24" and gives an empty date.
  return text.size() >= 4 && std::all_of(text.begin(), text.begin() + 4, IsDigit) ? Date(entry) : Date();
}

bool IsBasicProperty(std::string_view name) {
  constexpr std::string_view starts[] = {"Advisory",   "BaseURL", "CreateDate",   "CreatorTool",
                                         "Identifier", "Label",   "MetadataDate", "ModifyDate",
                                         "Nickname",   "Rating",  "Thumbnail"};
  return std::any_of(std::begin(starts), std::end(starts),
                     [&](std::string_view start) { return name.starts_with(start); });
}

// A file may claim more than is asked of it: A is more than U, which PDF/A-1 lacks, and U more than B.
bool ClaimsLevel(std::string_view claim, Conformance level) {
  // For 2B the claims "A", "U" and "B" will do, for 2U "A" and "U", for 1A just "A". Case counts.
  if (claim == "A") return true;
  if (claim == "U") return GetPart(level) > 1 && GetLetter(level) != 'A';
  return claim == "B" && GetLetter(level) == 'B';
}

bool IsAmendment(std::string_view text) {
  // The search for the colon comes first: it fails for an empty text, which has no front or back.
  // "1:2005" passes, ":2005" doesn't.
  return text.find(':') != text.npos && IsDigit(text.front()) && IsDigit(text.back());
}

// That for the default language, else the first. Null when there is none.
const XMPNode* FindDefaultText(const XMPNode& alt_text) {
  for (const XMPNode& item : alt_text.children) {
    // Needs a text that passed IsAltText, which makes sure that the items have a language to look
    // at.
    if (strcasecmp(item.language->c_str(), "x-default") == 0) return &item;
  }
  return alt_text.children.empty() ? nullptr : &alt_text.children.front();
}

// Besides reporting, it settles for each fact whether Info or the packet is right.
class MetadataCheck {
public:
  explicit MetadataCheck(PDFACheckContext& context)
      : m_context(context), m_info(context.GetDoc().GetTrailer()) {
    // Facts and entry tables share their indexes; CheckPacket counts on that too.
    for (std::size_t i = 0; i < m_facts.dates.size(); ++i)
      m_facts.dates[i] = ReadDate(m_info.FindEntry(s_date_entries[i].key));
    for (std::size_t i = 0; i < m_facts.texts.size(); ++i)
      m_facts.texts[i] = SDF::GetText(m_info.FindEntry(s_text_entries[i].key));
  }

  // False when anything was reported.
  bool Run() {
    const Obj* const catalog = m_context.GetDoc().GetRoot();
    mp_stream = SDF::FindStream(catalog, "Metadata");
    if (!mp_stream) {
      // Reported against the catalog, as there is no stream to name. The facts stay as Info has
      // them.
      m_context.Report(e_no_metadata, catalog);
      return false;
    }
    if (mp_stream->FindObj(SDF::e_Filter)) ReportForPart1(e_metadata_filter);
    // A packet that can't be parsed ends here as e_bad_xmp, with the facts still those of Info.
    Guard([&] { CheckPacket(XMPPacket(*mp_stream->GetDecodedStream())); });
    return m_is_sound;
  }

  const DocumentFacts& GetFacts() const { return m_facts; }

private:
  void Report(ErrorCode id) {
    m_context.Report(id, mp_stream);
    m_is_sound = false;
  }

  // For the rules that PDF/A-2 dropped. A conversion still follows them.
  void ReportForPart1(ErrorCode id) {
    if (m_context.IsPart1() || m_context.IsConverting()) Report(id);
  }

  template <class Check>
  void Guard(Check check) {
    try {
      check();
    } catch (const std::exception&) {
      Report(e_bad_xmp);
    }
  }

  void CheckPacket(const XMPPacket& packet) {
    for (const XMPNode& property : packet.GetProperties()) {
      if (property.space == s_xmp_namespace && !IsBasicProperty(property.name))
        Report(e_xmp_property_unknown);
    }
    if (packet.HasDeprecatedWrapperAttribute()) Report(e_xpacket_attribute);
    if (!packet.HasWrapper()) Report(e_no_xpacket);
    const XMPNode* const identifier = packet.Find(s_xmp_namespace, "Identifier");
    if (identifier && !identifier->IsArray()) Report(e_xmp_value_type);

    // The dates first: they tell which side is the newer.
    for (std::size_t i = 0; i < m_facts.dates.size(); ++i)
      Guard([&] { ReconcileDate(packet, s_date_entries[i], m_facts.dates[i]); });
    for (std::size_t i = 0; i < m_facts.texts.size(); ++i)
      Guard([&] { ReconcileText(packet, s_text_entries[i], m_facts.texts[i]); });
    CheckIdentification(packet);
    CheckExtensionSchemas(packet, [&](ErrorCode id) { Report(id); });
  }

  void ReconcileDate(const XMPPacket& packet, const SynchronizedEntry& entry, Date& date) {
    const bool is_in_info = m_info.FindEntry(entry.key) != nullptr;
    const XMPNode* const property = packet.Find(entry.space, entry.name);
    if (!property) {
      if (is_in_info) ReportForPart1(entry.when_different);
      return;
    }
    const XMPDateTime packet_date = ParseXMPDate(property->text);
    // An Info date with an m_UT of 0 counts as different whatever the packet says, and doesn't
    // make the packet the newer side.
    const bool is_comparable = date.m_UT != 0;
    const std::strong_ordering order = CompareInstants(packet_date, ConvertDateToXMP(date));
    if (is_in_info && (!is_comparable || order != 0)) ReportForPart1(entry.when_different);
    const bool is_later = is_comparable && order > 0;
    // With 12:00Z in Info and 13:30+01:00 in the packet, the packet is 30 minutes later and wins.
    // An earlier one is a difference too, but Info's date stays. A year of 0 gives way whatever
    // the order.
    if (is_later || date.m_year == 0) date = ConvertXMPToDate(packet_date);
    m_packet_is_newer |= is_later;
  }

  void ReconcileText(const XMPPacket& packet, const SynchronizedEntry& entry, UString& text) {
    const XMPNode* const property = packet.Find(entry.space, entry.name);
    const XMPNode* value = property;
    // Info holds one text, so a sequence is compared by its first item. GetItems throws for a
    // property that is no array, which the guard in CheckPacket turns into e_bad_xmp.
    if (property && entry.shape == Shape::sequence)
      value = property->GetItems().empty() ? nullptr : &property->children.front();
    if (!value) {
      if (!text.IsEmpty()) ReportForPart1(entry.when_different);
      return;
    }
    if (entry.shape == Shape::alt_text ? !value->IsAltText() : !value->IsSimple())
      return Report(e_xmp_value_type);
    if (entry.shape == Shape::alt_text) value = FindDefaultText(*value);
    // Reached with alternatives that hold no items, which IsAltText accepts.
    if (!value) return;

    const UString packet_text(value->text, UString::e_utf8);
    if (!m_info.FindEntry(entry.key)) {
      text = packet_text;
    } else if (text != packet_text) {
      ReportForPart1(entry.when_different);
      // Info wins a dispute unless one of the dates showed the packet to be newer.
      if (m_packet_is_newer) text = packet_text;
    } else if (entry.shape == Shape::sequence) {
      // The first item agrees with Info by now, but further items or a bag are still faults.
      if (property->children.size() > 1 || property->form == XMPNode::Form::bag) Report(e_xmp_value_type);
    }
  }

  void CheckIdentification(const XMPPacket& packet) {
    const XMPNode* const part = packet.Find(s_pdfaid_namespace, "part");
    const XMPNode* const conformance = packet.Find(s_pdfaid_namespace, "conformance");
    const XMPNode* const amendment = packet.Find(s_pdfaid_namespace, "amd");
    if (!part || !conformance) Report(e_no_identifier);
    // Compared as text, so " 2" isn't part 2. A missing part or conformance doesn't keep the other
    // from being checked.
    if (part && part->text != std::to_string(GetPart(m_context.GetLevel()))) Report(e_identifier_part);
    if (conformance && !ClaimsLevel(conformance->text, m_context.GetLevel()))
      Report(e_identifier_conformance);
    if (amendment && !IsAmendment(amendment->text)) Report(e_identifier_amendment);
  }

  PDFACheckContext& m_context;
  const PDFDocInfo m_info;
  const Obj* mp_stream = nullptr;
  DocumentFacts m_facts;
  bool m_packet_is_newer = false;
  bool m_is_sound = true;
};

}  // namespace

void CheckMetadata(PDFACheckContext& context) {
  MetadataCheck check(context);
  if (!check.Run() && context.IsConverting())
    RepairXMPMetadata(context.GetDoc(), context.GetLevel(), check.GetFacts());
}

}  // namespace flx::PDF::PDFA
