/*
 * Decides whether an annotation that comes back says anything new, and writes that into the one
 * the document has. CompareAge ranks the two by fingerprint and then by date, HasNews only asks,
 * and UpdateAnnot changes the old one. The last two share ForEachNews, which goes through the
 * entries of the update and leaves out those that SaysTheSame finds equal but for the losses of
 * XFDF. When an update changes the fingerprint, UpdateAnnot adds the old one to the list under
 * s_replaced, and CompareAge searches that list on a later merge.
 */
#include "FDF/AnnotUpdate.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Common/Bytes.h"
#include "FDF/AnnotIdentity.h"
#include "FDF/AnnotValues.h"
#include "FDF/XFDF/XFDFAppearance.h"
#include "FDF/XFDF/XFDFValues.h"
#include "PDF/Annots/Markup.h"
#include "PDF/Base/FileSpec.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::FDF {

using PDF::Annot;
using SDF::Obj;

namespace {

template <std::size_t count>
bool IsOneOf(std::string_view key, const std::array<std::string_view, count>& keys) {
  return std::find(keys.begin(), keys.end(), key) != keys.end();
}

// ForEachNews skips these. UpdateAnnot has its own rules for /AP and /M, the links are left to the
// caller, and the list of replaced versions belongs to the annotation in the document, so that of
// the update must not overwrite it.
constexpr std::array<std::string_view, 11> s_passed_over = {
    "AP", "IRT", "M", "P", "Page", "Popup", "Parent", "StructParent", "Type", s_replaced, s_awaited};
constexpr std::array<std::string_view, 4> s_points = {"L", "Vertices", "InkList", "QuadPoints"};

// But for what a way through XFDF changes. Only the first levels are compared so.
bool IsAlike(const Obj& old_value, const Obj& value, int level_count = 3) {
  // Numbers lose digits when they are written as text: 100.004 and 100 are alike, 100.02 and 100
  // are not.
  if (old_value.IsNumber() && value.IsNumber())
    return std::fabs(old_value.GetNumber() - value.GetNumber()) < 0.01;
  if (old_value.IsString() && value.IsString()) return GetLetters(&old_value) == GetLetters(&value);
  // Three levels reach the numbers of an /InkList: the list, its strokes, their coordinates.
  // Deeper values, and arrays of different length, are left to IsValueEqual.
  if (level_count > 1 && old_value.IsArray() && value.IsArray() && old_value.Size() == value.Size()) {
    for (std::size_t i = 0; i < value.Size(); ++i) {
      if (!IsAlike(*old_value.GetAt(i), *value.GetAt(i), level_count - 1)) return false;
    }
    return true;
  }
  if (level_count > 1 && old_value.IsDict() && value.IsDict()) {
    // The old one may have more to say.
    for (SDF::DictIterator entry = value.DictBegin(); entry != value.DictEnd(); ++entry) {
      const Obj* const old_entry = old_value.FindObj(entry.Key());
      if (!old_entry || !IsAlike(*old_entry, *entry.Value(), level_count - 1)) return false;
    }
    return true;
  }
  return old_value.IsValueEqual(&value);
}

bool IsAlikeIn(const Obj& annot, const Obj& update, std::string_view key) {
  const Obj *const old_value = annot.FindObj(SDF::Name(key)), *const value = update.FindObj(SDF::Name(key));
  // Two missing entries are alike, as null equals null. One missing entry is a difference.
  return old_value && value ? IsAlike(*old_value, *value) : old_value == value;
}

// Drawing an appearance lets the rectangle grow, so for some kinds it says nothing.
bool CoversTheSame(Obj& annot, Obj& update) {
  const bool has_points = std::any_of(s_points.begin(), s_points.end(),
                                      [&](auto key) { return update.FindObj(SDF::Name(key)) != nullptr; });
  // All four keys are compared, not just those of the update, so points that only the old one has
  // count as a difference too.
  if (has_points)
    return std::all_of(s_points.begin(), s_points.end(),
                       [&](auto key) { return IsAlikeIn(annot, update, key); });
  return IsAlike(*GetOwnBox(annot).ToSDFArray(), *GetOwnBox(update).ToSDFArray());
}

// XFDF may only name the file.
bool IsSameFile(const Obj& old_file, const Obj& file) {
  const Obj* const data = PDF::FileSpec(const_cast<Obj*>(&file)).GetEmbeddedStream();
  const Obj* const old_data = PDF::FileSpec(const_cast<Obj*>(&old_file)).GetEmbeddedStream();
  // An update without embedded data can't contradict the file that is there, so it counts as the
  // same. With data, the content decides and not the name.
  return !data || (old_data && SDF::HaveEqualData(old_data, data));
}

bool HasSameBorder(const Annot& annot, const Annot& update) {
  const Annot::BorderStyle old_border = annot.GetBorderStyle(), border = update.GetBorderStyle();
  return old_border.width == border.width && old_border.style == border.style &&
         old_border.dash == border.dash;
}

// XFDF has the style that a free text shows, whatever its entries say.
bool IsShownStyle(Obj& annot, std::string_view key, const Obj& value) {
  if ((key != "DS" && key != "TextColor") || Annot(&annot).GetType() != Annot::e_FreeText) return false;
  const auto shown = AnalyzeFreeTextStyle(annot);
  if (!shown) return false;
  return key == "DS" ? FromUtf8(shown->default_style) == SDF::GetText(&value)
                     : shown->text_color == FormatAs(XFDFAttribute::e_color, &value);
}

// The order matters. Keys whose entries may mislead are settled first, then comes the plain
// comparison, and last the looser ones for values that XFDF writes in its own form.
bool SaysTheSame(Obj& annot, Obj& update, std::string_view key, const Obj& value) {
  if (key == "Rect" || key == "RD") return CoversTheSame(annot, update);
  if (key == "Contents") return GetShownLetters(annot) == GetLetters(&value);
  if (IsShownStyle(annot, key, value)) return true;
  const Obj* const old_value = annot.FindObj(SDF::Name(key));
  // Without an old value the entry is new, except for a /BS that only spells out the border the
  // annotation has anyway.
  if (!old_value) return key == "BS" && HasSameBorder(Annot(&annot), Annot(&update));
  if (IsAlike(*old_value, value)) return true;
  // Both sides go through the same formatter, so a difference that the XFDF form can't express
  // vanishes.
  const auto is_same_as = [&](auto form) { return FormatAs(form, old_value) == FormatAs(form, &value); };
  if (key == "C" || key == "IC") return is_same_as(XFDFAttribute::e_color);
  if (key == "F") return is_same_as(XFDFAttribute::e_flags);
  // The old text has to take the way through XFDF first. That of the update is compared as if it
  // had done so already.
  if (key == "RC") return GetRichLetters(old_value).markup == GetLetters(&value);
  return key == "FS" && IsSameFile(*old_value, value);
}

// --- Looks

bool ShowsText(Obj& annot) {
  const Annot::Type type = Annot(&annot).GetType();
  return type == Annot::e_FreeText || (type == Annot::e_Line && annot.FindObj(SDF::e_Cap));
}

// An appearance follows its rectangle.
bool HasSameSize(Obj& annot, Obj& update) {
  const PDF::Rect old_rect = Annot(&annot).GetRect(), rect = Annot(&update).GetRect();
  // Only the size counts: moved from x 10..110 to 50..150, it is still 100 wide and the appearance
  // still fits.
  return std::fabs((old_rect.x2 - old_rect.x1) - (rect.x2 - rect.x1)) < 0.01 &&
         std::fabs((old_rect.y2 - old_rect.y1) - (rect.y2 - rect.y1)) < 0.01;
}

// XFDF adds entries that say nothing new.
bool IsUsual(std::string_view key, const Obj& value) {
  if (key == "CA") return value.IsNumber() && value.GetNumber() == 1;
  if (key == "Rotate" || key == "Q") return value.IsNumber() && value.GetNumber() == 0;
  if (key == "BE") return !SDF::IsNamed(value.FindObj(SDF::e_S), "C");
  constexpr std::array<std::string_view, 8> telling = {"BS", "C",        "CL",      "IC",
                                                       "L",  "Vertices", "InkList", "QuadPoints"};
  // Keys outside the list count as usual, so adding an entry that isn't known here doesn't cost
  // the annotation its appearance.
  return !IsOneOf(key, telling);
}

// News in these leaves the picture alone. UpdateAnnot reads the list too: by themselves they don't
// mark the annotation as changed.
constexpr std::array<std::string_view, 10> s_unseen = {"CreationDate", "F",     "FS",         "NM",   "Open",
                                                       "RT",           "State", "StateModel", "Subj", "T"};

bool ChangesLooks(Obj& annot, Obj& update, std::string_view key, const Obj& value) {
  constexpr std::array<std::string_view, 3> text = {"Contents", "DS", "RC"};
  if (IsOneOf(key, s_unseen)) return false;
  if (IsOneOf(key, text)) return ShowsText(annot);
  if (key == "Rect") return !HasSameSize(annot, update);
  // A /CA of 1 where there was none shows nothing new, but in place of 0.5 it does.
  return annot.FindObj(SDF::Name(key)) || !IsUsual(key, value);
}

// `take` must not write to `annot`, because SaysTheSame still reads it for the entries that
// follow: a new /Rect put in at once could alter the answer for /RD.
template <class Take>
void ForEachNews(Obj& annot, Obj& update, const Take& take) {
  for (SDF::DictIterator entry = update.DictBegin(); entry != update.DictEnd(); ++entry) {
    const std::string_view key = entry.Key().GetName();
    if (!IsOneOf(key, s_passed_over) && !SaysTheSame(annot, update, key, *entry.Value()))
      take(entry.Key(), *entry.Value());
  }
}

std::string DescribeVersion(Obj& annot) {
  // Some viewers write black for none.
  const std::string color = FormatAs(XFDFAttribute::e_color, annot.FindObj("C")).value_or("#000000");
  return MakeFingerprint(AnnotTraits(annot).content + u'\n' + FromUtf8(color).Units());
}

// One that was never changed is as it was made.
std::optional<std::int64_t> FindTimeOfVersion(const Obj& annot) {
  const auto time = ReadTime(annot.FindObj(SDF::e_M));
  return time ? time : ReadTime(annot.FindObj(SDF::e_CreationDate));
}

// The fingerprints of all versions that were replaced, but for very old ones.
std::string_view GetReplaced(const Obj& annot) {
  // The fingerprints stand one after another without separators, the newest last, so cutting at
  // the front keeps the latest.
  const Obj* const replaced = annot.FindObj(s_replaced);
  if (!replaced || !replaced->IsString()) return {};
  const std::string_view text = Common::AsText({replaced->GetBuffer(), replaced->Size()});
  return text.substr(text.size() - std::min<std::size_t>(text.size(), 1000));
}

}  // namespace

Age CompareAge(Obj& annot, Obj& update) {
  // Whatever date a copy has for it, an old version stays old.
  const std::string_view replaced = GetReplaced(annot);
  if (!replaced.empty() && replaced.find(DescribeVersion(update)) != std::string_view::npos)
    return Age::e_older;
  const auto old_time = FindTimeOfVersion(annot), time = FindTimeOfVersion(update);
  // Missing or equal dates settle nothing, and the caller has to choose.
  if (!old_time || !time || *time == *old_time) return Age::e_unknown;
  return *time < *old_time ? Age::e_older : Age::e_later;
}

bool HasNews(Obj& annot, Obj& update) {
  // ForEachNews passes over /AP, so the one case in which an appearance alone is news is asked for
  // here.
  bool has_news = update.FindObj(SDF::e_AP) && !annot.FindObj(SDF::e_AP);
  ForEachNews(annot, update, [&](auto&&...) { has_news = true; });
  return has_news;
}

bool UpdateAnnot(Obj& annot, Obj& update, bool is_later) {
  std::vector<std::pair<SDF::Name, Obj*>> news;
  bool looks_other = false, is_changed = false;
  // The news are collected first and written further down, because the comparisons need the
  // annotation as it was.
  ForEachNews(annot, update, [&](const SDF::Name& key, Obj& value) {
    news.emplace_back(key, &value);
    looks_other |= ChangesLooks(annot, update, key.GetName(), value);
    // Colour is left to the fingerprint below: a black /C where there was none is news but the
    // same version, and so brings no new date.
    is_changed |= key.GetName() != std::string_view("C") && !IsOneOf(key.GetName(), s_unseen);
  });
  // This and `is_reworded` have to be worked out before the first write. Afterwards the old
  // version is gone and the wording agrees.
  const std::string old_version = DescribeVersion(annot);
  const Obj* const contents = update.FindObj(SDF::e_Contents);
  const bool is_reworded = contents && !SaysTheSame(annot, update, "Contents", *contents);
  // Removes an entry that the update lacks and tells whether that can be seen: a /Q of 0 goes
  // unnoticed, a /Q of 1 doesn't.
  const auto drop = [&](const char* key) {
    const Obj* const value = annot.FindObj(key);
    if (update.FindObj(key) || !value) return false;
    const bool was_seen = !IsUsual(key, *value);
    annot.Erase(key);
    return was_seen;
  };
  // Viewers show styled text in place of the plain one.
  if (is_reworded) drop("RC");
  // `|=` evaluates its right side even when the look has changed already, so all three keys get
  // their turn, where `||` would stop early. Without `is_later` nothing is dropped here.
  for (const char* const key : {"BE", "IC", "Q"}) looks_other |= is_later && drop(key);
  for (const auto& [key, value] : news) SDF::PutValue(annot, key, value);
  if (DescribeVersion(annot) != old_version) {
    // GetReplaced returns a view into the very entry that PutString replaces, hence the copy.
    annot.PutString(s_replaced, std::string(GetReplaced(annot)) + old_version);
    is_changed = true;
  }
  // Some viewers date all comments anew when they save a copy.
  if (Obj* const date = update.FindObj(SDF::e_M); date && is_changed) SDF::PutValue(annot, SDF::e_M, date);

  Obj* const looks = update.FindObj(SDF::e_AP);
  // XFDF has only coarse pictures, and only of stamps.
  if (looks && (looks_other || !annot.FindObj(SDF::e_AP) || Annot(&annot).GetType() != Annot::e_Stamp)) {
    // A stamp that looks as before and has a picture doesn't get here, and so keeps its own.
    SDF::PutValue(annot, SDF::e_AP, looks);
  } else if (!looks && looks_other) {
    // The old picture no longer fits, and the update brings none.
    annot.Erase(SDF::e_AP);
  }
  // This tells of changed entries. An appearance that was taken over by itself doesn't count.
  return looks_other;
}

}  // namespace flx::FDF
