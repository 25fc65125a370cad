/*
 * Reduces the values of annotations to forms that stay equal when a comment passes through XML or
 * another program: letters without white space, seconds in universal time, boxes without padding,
 * coordinates in whole points. GetShownLetters builds on GetLetters and GetRichLetters, and
 * DescribePlace falls back on GetOwnBox when there are no points. Nothing is kept between calls.
 */
#include "FDF/AnnotValues.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "FDF/FDFDoc.h"
#include "FDF/XFDF/XFDFRichText.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Annots/Markup.h"
#include "PDF/Text/CharClasses.h"
#include "SDF/Date.h"
#include "SDF/Values.h"

namespace flx::FDF {

using PDF::Annot;
using SDF::Obj;

namespace {

// Half points are common, and a way through text may add or take a millionth.
constexpr double s_rounding = 0.4987;

void AddNumber(double number, std::string& text) {
  // 10.499999, 10.5 and 10.500001 all give 10, while 10.6 gives 11. Plain rounding would part the
  // first from the other two. Numbers beyond the range of int are clamped.
  text += ' ' + std::to_string(Common::SaturatedInteger<int>(std::floor(number + s_rounding)));
}

// The first tell enough, and thousands of annotations may share one long array.
void AddNumbers(const Obj& array, std::string& text, int level_count = 2) {
  // Nested calls add to the same text, so the limit counts all levels together.
  for (std::size_t i = 0; i < array.Size() && text.size() < 1000; ++i) {
    const Obj& item = *array.GetAt(i);
    if (item.IsNumber()) AddNumber(item.GetNumber(), text);
    if (item.IsArray() && level_count > 1) AddNumbers(item, text, level_count - 1);
  }
}

}  // namespace

std::u16string GetLetters(const Obj* text) {
  std::u16string letters = SDF::GetText(text).Units();
  // Control characters go as well, since they come before the space.
  std::erase_if(letters, [](char16_t unit) { return unit <= u' '; });
  return letters;
}

RichLetters GetRichLetters(const Obj* rich_text) {
  const auto markup = rich_text ? ToEmbeddableMarkup(FormatValue(rich_text)) : std::nullopt;
  if (!markup) return {};
  // The markup becomes the only comment of a small XFDF file, and the usual reader takes it in, so
  // it changes here just as it does in an import.
  const std::string file = "<text><contents-richtext>" + *markup + "</contents-richtext></text>";
  const FDFDoc data =
      FDFDoc::CreateFromXFDF(std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(file)));
  const Obj& annot = *data.GetFDF()->FindObj(SDF::e_Annots)->GetAt(0);
  return {GetLetters(annot.FindObj("RC")), GetLetters(annot.FindObj(SDF::e_Contents))};
}

std::u16string GetShownLetters(const Obj& annot) {
  std::u16string letters = GetLetters(annot.FindObj(SDF::e_Contents));
  return letters.empty() ? GetRichLetters(annot.FindObj("RC")).shown : letters;
}

std::optional<std::int64_t> ReadTime(const Obj* date, std::size_t digit_count) {
  using std::chrono::day, std::chrono::month, std::chrono::sys_days, std::chrono::year;
  if (!date || !date->IsString()) return std::nullopt;
  std::string text(Common::AsText({date->GetBuffer(), std::min<std::size_t>(date->Size(), 40)}));
  if (text.starts_with("D:")) text.erase(0, 2);
  // Some programs write them as in 2026-03-05T10:11:12.5Z.
  if (text.size() > 4 && text[4] == '-') {
    // In the example the text is cut at the point, its digits become 20260305101112, the fraction
    // is lost and Z is put back. The search starts at 10 to get past the hyphens of the date.
    const std::size_t end = std::min(text.find_first_of(".+-Z", 10), text.size());
    const std::string zone = text.substr(std::min(text.find_first_of("+-Z", end), text.size()));
    text.resize(end);
    std::erase_if(text, [](char letter) { return !PDF::IsDigit(letter); });
    text += zone;
  }
  // Anything else would be read as the current time.
  if (std::min(text.find_first_not_of("0123456789"), text.size()) < digit_count) return std::nullopt;
  SDF::Str digits(text.c_str());
  const PDF::Date parts(&digits);
  const std::chrono::year_month_day when(year(parts.m_year), month(parts.m_month), day(parts.m_day));
  // Month 13 or 30 February ends here, as there is no such day to count from.
  if (!when.ok()) return std::nullopt;
  const int offset = parts.m_UT_hour * 60 + parts.m_UT_minutes;
  // Local time less its offset is universal time: 10:11 at +02:00 is 611 - 120 = 491 minutes, and
  // at -02:00 it is 731.
  const int minutes = parts.m_hour * 60 + parts.m_minute - (parts.m_UT == '-' ? -offset : offset);
  return sys_days(when).time_since_epoch().count() * std::int64_t{86400} + minutes * 60 + parts.m_second;
}

PDF::Rect GetOwnBox(Obj& annot) {
  const bool has_padding = Annot(&annot).GetType() == Annot::e_FreeText && SDF::FindArray(&annot, SDF::e_RD);
  try {
    return has_padding ? PDF::Annots::Markup(&annot).GetContentRect() : Annot(&annot).GetRect();
  } catch (const Common::Exception&) {
    return {};  // Numbers that are none.
  }
}

std::string DescribePlace(Obj& annot) {
  std::string place;
  // The rectangle of these grows when an appearance is drawn.
  for (const char* const key : {"L", "Vertices", "InkList", "QuadPoints"}) {
    // An /L of [10.5 20 30 40] adds 10 20 30 40, each after a space.
    if (const Obj* const points = SDF::FindArray(&annot, key)) AddNumbers(*points, place);
  }
  if (!place.empty()) return place;
  const PDF::Rect box = GetOwnBox(annot);
  // A stamp grows to the right and upwards when it is drawn.
  for (const double edge : {box.x1, box.y1}) AddNumber(edge, place);
  return place;
}

}  // namespace flx::FDF
