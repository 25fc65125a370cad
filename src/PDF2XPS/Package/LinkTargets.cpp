/*
 * Turns the link actions, destinations and bookmarks of a PDF into targets in the XPS package, and
 * its document information into core properties. An action with an address is split into URI and
 * fragment. One with a destination becomes a page number and a point, mapped by the same matrix
 * that places the page's content. The outline is resolved in the same way, entry by entry. Page
 * numbers are counted for the first destination that needs them and kept for later ones.
 */
#include "PDF2XPS/Package/LinkTargets.h"

#include <chrono>
#include <cstdio>
#include <vector>

#include "Common/Exception.h"
#include "Common/Text/XMLEscape.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/PDFDoc.h"
#include "PDF/PDFDocInfo.h"
#include "SDF/Values.h"
#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"

namespace flx::pdf2xps {
namespace {

// Characters that no URI may have, percent-encoded.
std::string MakeUri(const UString& text) {
  std::string uri;
  for (const char c : Common::UStringToXMLUtf8(text)) {
    // Where char is signed, bytes from 0x80 on would be negative, and would print as more than the
    // two digits that fit.
    const auto byte = static_cast<unsigned char>(c);
    char escape[4];
    // A space becomes %20, and é, two bytes in UTF-8, becomes %C3%A9. A percent sign stays as it
    // is, so an address that is encoded already isn't encoded twice.
    if (byte <= ' ' || byte >= 0x7F) {
      std::snprintf(escape, sizeof escape, "%%%02X", byte);
      uri += escape;
    } else {
      uri += c;
    }
  }
  return uri;
}

// Empty when there is none, or no such day.
std::string ToUniversalTime(const PDF::Date& date) {
  using std::chrono::days, std::chrono::floor, std::chrono::hh_mm_ss, std::chrono::hours,
      std::chrono::minutes, std::chrono::month, std::chrono::seconds, std::chrono::sys_days,
      std::chrono::sys_seconds, std::chrono::year, std::chrono::year_month_day;
  const year_month_day day(year(date.m_year), month(date.m_month), std::chrono::day(date.m_day));
  // Turns down days such as 30 February before sys_days is asked to convert them.
  if (date.m_year == 0 || !day.ok()) return {};
  sys_seconds time = sys_days(day) + hours(date.m_hour) + minutes(date.m_minute) + seconds(date.m_second);
  const auto offset =
      hours(std::min<int>(date.m_UT_hour, 23)) + minutes(std::min<int>(date.m_UT_minutes, 59));
  // The offset says how far local time is ahead, so it comes off: 01:30 at +02:00 is 23:30 of the
  // day before. Without a sign, the time is taken as universal.
  if (date.m_UT == '+') time -= offset;
  if (date.m_UT == '-') time += offset;
  // Rounds down even for times before 1970, where a cast would round towards zero and leave a
  // negative clock.
  const auto midnight = floor<days>(time);
  const year_month_day utc_day(midnight);
  const hh_mm_ss clock(time - midnight);
  char text[64];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", int(utc_day.year()),
                unsigned(utc_day.month()), unsigned(utc_day.day()), int(clock.hours().count()),
                int(clock.minutes().count()), int(clock.seconds().count()));
  return text;
}

}  // namespace

PDF::Rect GetPageBox(const PDF::Page& page) {
  constexpr double no_extent = 0.001;
  for (const auto type : {PDF::Page::e_crop, PDF::Page::e_media}) {
    PDF::Rect box = page.GetBox(type);
    // The corners may come in any order, and the extents below would be negative without this.
    box.Normalize();
    if (box.x2 - box.x1 > no_extent && box.y2 - box.y1 > no_extent) return box;
  }
  // As if the page had no boxes.
  return {0, 0, 612, 792};
}

Common::Matrix2D GetPageMatrix(const PDF::Page& page) {
  // The scale applies after the page's default matrix: a page of 612 by 792 points covers 816 by
  // 1056 units.
  return Common::Matrix2D(s_units_per_point, 0, 0, s_units_per_point, 0, 0) *
         PDF::IMPL_FLX_PageGetDefaultMatrix(page.GetSDFObj(), true, GetPageBox(page), PDF::Page::e_0);
}

std::optional<LinkTargets::Target> LinkTargets::Resolve(const PDF::Action& action) {
  if (!action.IsValid()) return std::nullopt;
  if (action.GetType() == PDF::Action::e_GoTo) return ResolveDestination(action.GetDest());
  if (action.GetType() != PDF::Action::e_URI) return std::nullopt;
  const SDF::Obj* const uri = action.GetSDFObj()->FindObj("URI");
  Target target;
  target.uri = MakeUri(SDF::GetText(uri));
  if (target.uri.empty()) return std::nullopt;
  // Splits at the first "#": "a.htm#b" gives "a.htm" and "b". The page number stays 0, by which
  // AddOutline tells an address from a page.
  if (const std::size_t hash = target.uri.find('#'); hash != std::string::npos) {
    target.fragment = target.uri.substr(hash + 1);
    target.uri.resize(hash);
  }
  return target;
}

std::optional<LinkTargets::Target> LinkTargets::ResolveDestination(const PDF::Destination& destination) {
  if (!destination.IsValid()) return std::nullopt;
  const PDF::Page page(destination.GetPage());
  if (!page.IsValid()) return std::nullopt;
  // Pages are known by their dictionaries. If one is in the page tree twice, try_emplace keeps its
  // first number.
  if (m_page_numbers.empty()) {
    int number = 0;
    for (PDF::PageIterator it = m_doc.GetPageIterator(); it != m_doc.PageEnd(); ++it)
      m_page_numbers.try_emplace(it->GetSDFObj(), ++number);
  }
  const auto number = m_page_numbers.find(page.GetSDFObj());
  if (number == m_page_numbers.end()) return std::nullopt;

  using PDF::Destination;
  const SDF::Obj* const array = destination.GetExplicitDestObj();
  // None for a destination without an explicit array, or with one that ends too early.
  const auto get_number = [&](std::size_t index) {
    return array && array->IsArray() && index < array->Size() ? SDF::AsNumber(array->GetAt(index))
                                                              : std::nullopt;
  };
  std::optional<double> left, top;
  switch (destination.GetFitType()) {
    case Destination::e_XYZ:
      left = get_number(2);
      top = get_number(3);
      break;
    case Destination::e_FitH:
    case Destination::e_FitBH:
      top = get_number(2);
      break;
    case Destination::e_FitV:
    case Destination::e_FitBV:
      left = get_number(2);
      break;
    case Destination::e_FitR:
      // The array holds left, bottom, right and top from index 2 on, so the top is at 5.
      left = get_number(2);
      top = get_number(5);
      break;
    default:
      break;
  }
  Target target = {"/FixedDocumentSequence.fdseq", std::to_string(number->second), number->second};
  const Common::Matrix2D to_page = GetPageMatrix(page);
  double x = 0, y = 0;
  // Coordinates left open start at the corner of the XPS page, so that the matrix has a full point
  // to map. With only a top of 720 on an upright page 792 high, y becomes (792 - 720) * 4 / 3 =
  // 96, and x stays 0.
  to_page.Inverse().Map(x, y);
  x = left.value_or(x);
  y = top.value_or(y);
  to_page.Map(x, y);
  if (left) target.x = x;
  if (top) target.y = y;
  return target;
}

void LinkTargets::AddOutline(xps::DocumentStructure& structure) {
  struct Step {
    PDF::Bookmark item;
    int level;
  };
  // What entries get that come before the first with a target of its own: the first page, by the
  // name that WriteFixedDocument gives it.
  xps::OutlineEntry previous;
  previous.target_part = "../FixedDocument_1.fdoc";
  previous.target_name = "P1";
  previous.page_number = 1;
  // The outline may be deeper than the call stack.
  std::vector<Step> open = {{m_doc.GetFirstBookmark(), 1}};
  while (!open.empty()) {
    const Step step = open.back();
    open.pop_back();
    if (!step.item.IsValid()) continue;
    xps::OutlineEntry entry = previous;
    try {
      if (const auto target = Resolve(PDF::Action(step.item.GetAction()))) {
        const bool is_address = target->page_number == 0;
        entry.target_part = is_address ? std::string() : target->uri;
        // An outline entry has no field for a fragment, so an address is put together again here.
        entry.target_name = is_address ? target->uri : target->fragment;
        if (is_address && !target->fragment.empty()) entry.target_name += "#" + target->fragment;
        entry.page_number = target->page_number;
        entry.target_rect = PDF::Rect(target->x, target->y, target->x, target->y);
      }
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception&) {
      // A damaged target isn't worth the entry.
    }
    entry.level = step.level;
    entry.description = Common::UStringToXMLUtf8(step.item.GetTitle());
    structure.m_entries.push_back(entry);
    previous = std::move(entry);
    // The child is pushed last and so comes off first: each entry is followed by all that is below
    // it, and then by its next sibling.
    open.push_back({step.item.GetNext(), step.level});
    if (step.item.HasChildren()) open.push_back({step.item.GetFirstChild(), step.level + 1});
  }
}

bool HasOutline(const PDF::PDFDoc& doc) {
  try {
    return doc.GetFirstBookmark().IsValid();
  } catch (const Common::Exception&) {
    return false;
  }
}

void ReadCoreProperties(const PDF::PDFDoc& doc, xps::CoreProperties& properties) {
  const PDF::PDFDocInfo info = doc.GetDocInfo();
  // If a read throws, the properties set before it keep their values, and WriteProperties still
  // writes them.
  properties.m_creator = Common::UStringToXMLUtf8(info.GetAuthor());
  properties.m_keywords = Common::UStringToXMLUtf8(info.GetKeywords());
  properties.m_subject = Common::UStringToXMLUtf8(info.GetSubject());
  properties.m_title = Common::UStringToXMLUtf8(info.GetTitle());
  properties.m_created = ToUniversalTime(info.GetCreationDate());
  properties.m_modified = ToUniversalTime(info.GetModDate());
}

}  // namespace flx::pdf2xps
