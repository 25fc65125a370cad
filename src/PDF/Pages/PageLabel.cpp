/*
 * Finds, edits and shifts the page label ranges in the document catalog. A lookup goes down the
 * number tree by its limits, falls back to a walk in key order, and yields a PageLabel: a view of
 * one dictionary plus the pages it holds for, from which the text for a page is worked out. When a
 * page comes or goes, the tree is brought into one sorted array that is edited in place: ranges
 * are split at the page, later keys move by one, and ranges that continue each other are joined.
 * Tree keys count from 0, PageLabel pages from 1.
 */
#include "PDF/Pages/PageLabel.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <string_view>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/NumberText.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageLabelShift.h"
#include "PDF/Pages/PageTree.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Document/NameTree.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// In the order of PageLabel::Style, since GetStyle and SetStyle convert by position. The position
// after the last name is e_none.
constexpr const char* s_styles[] = {"D", "R", "r", "A", "a"};

// The label in force at a 0-based page index. Keys are such indexes too.
struct Range {
  Obj* label = nullptr;
  // Stays -1, with a null label, when the page lies before the first range.
  std::int32_t first_key = -1;
  std::optional<std::int32_t> next_key;
};

// Needs the iterator to give ascending keys, as the first key above the page ends the walk. With
// keys 0, 4 and 9, page index 5 gives the label of 4 and a next key of 9.
Range FindRangeInOrder(Obj* tree, std::int32_t page_index) {
  Range range;
  SDF::NumberTree labels(tree);
  for (SDF::NumberTreeIterator itr = labels.GetIterator(); itr.HasNext(); itr.Next()) {
    const std::int32_t key = SDF::GetInteger(itr.Key());
    if (key > page_index) {
      range.next_key = key;
      break;
    }
    range = {itr.Value(), key, {}};
  }
  return range;
}

// How many entries from the start on have a key up to the page.
template <class GetKey>
std::size_t CountUpTo(std::size_t size, std::int32_t page_index, const GetKey& get_key) {
  // A binary search, so the keys must ascend. For keys 0, 4, 9 and page index 5 it looks at 4,
  // then at 9, and returns 2; the entry in force is the one before that.
  std::size_t first = 0;
  while (first < size) {
    const std::size_t middle = first + (size - first) / 2;
    if (get_key(middle) <= page_index) {
      first = middle + 1;
    } else {
      size = middle;
    }
  }
  return first;
}

// Some files label each page on its own, so this goes down by the limits. None where the tree is odd.
std::optional<Range> FindRangeByLimits(const Obj* node, std::int32_t page_index) {
  // A kid that leads back to a node above it would keep this going forever. Past this depth the
  // walk in order takes over.
  constexpr int max_depth = 32;
  Range range;
  for (int depth = 0; depth < max_depth; ++depth) {
    if (const Obj* const kids = node->FindObj(SDF::e_Kids)) {
      const auto get_first_key = [kids](std::size_t i) {
        return SDF::GetInteger(kids->GetAt(i)->Get(SDF::e_Limits).Value()->GetAt(0));
      };
      const std::size_t next = CountUpTo(kids->Size(), page_index, get_first_key);
      if (next == 0) return std::nullopt;
      // A limit from this level holds only until a deeper node finds a nearer key and overwrites
      // it.
      if (next < kids->Size()) range.next_key = get_first_key(next);
      node = kids->GetAt(next - 1);
      continue;
    }
    const Obj* const entries = node->FindObj(SDF::e_Nums);
    if (!entries || entries->Size() % 2 != 0) return std::nullopt;
    const auto get_key = [entries](std::size_t i) { return SDF::GetInteger(entries->GetAt(2 * i)); };
    const std::size_t next = CountUpTo(entries->Size() / 2, page_index, get_key);
    if (next == 0) return std::nullopt;
    if (next < entries->Size() / 2) range.next_key = get_key(next);
    range.first_key = get_key(next - 1);
    // Keys and labels alternate: with next = 2 the key is at 2 and its label at 3.
    range.label = entries->GetAt(2 * next - 1);
    return range.label->IsDict() ? std::optional(range) : std::nullopt;
  }
  return std::nullopt;
}

// Odd or unreadable limits only cost time, for the walk in order then decides. What that walk
// throws reaches the caller.
Range FindRange(Obj* tree, std::int32_t page_index) {
  try {
    if (const std::optional<Range> range = FindRangeByLimits(tree, page_index)) return *range;
  } catch (const Common::Exception&) {
    // Limits may be missing where keys aren't.
  }
  return FindRangeInOrder(tree, page_index);
}

bool HasPage(const SDF::SDFDoc& doc, std::int32_t page_number) {
  return page_number >= 1 && static_cast<std::uint32_t>(page_number) <= IMPL_FLX_PDFDocGetPageCount(doc);
}

}  // namespace

// The new label belongs to no range yet, so GetLabelTitle stays empty for it until it is set on a
// page and read back.
PageLabel PageLabel::Create(SDF::SDFDoc& doc, Style style, const UString& prefix, std::int32_t start) {
  PageLabel label(doc.CreateIndirectDict(), -1, -1);
  label.SetStyle(style);
  label.SetPrefix(prefix);
  label.SetStart(start);
  return label;
}

bool PageLabel::IsValid() const { return SDF::Exists(mp_label) && mp_label->IsDict(); }

PageLabel::Style PageLabel::GetStyle() const {
  const Obj* const style = IsValid() ? mp_label->FindObj(SDF::e_S) : nullptr;
  if (!style || !style->IsName()) return e_none;
  // An unknown name ends up one past the last style, which is e_none: a label with a prefix but no
  // number.
  const auto found = std::find(std::begin(s_styles), std::end(s_styles), std::string_view(style->GetName()));
  return static_cast<Style>(found - std::begin(s_styles));
}

void PageLabel::SetStyle(Style style) {
  if (style < e_none) {
    SDF::Require(mp_label).PutName(SDF::e_S, s_styles[style]);
  } else {
    SDF::Require(mp_label).Erase(SDF::e_S);
  }
}

UString PageLabel::GetPrefix() const {
  return SDF::GetText(IsValid() ? mp_label->FindObj(SDF::e_P) : nullptr);
}

void PageLabel::SetPrefix(const UString& prefix) {
  if (prefix.IsEmpty()) {
    SDF::Require(mp_label).Erase(SDF::e_P);
  } else {
    SDF::Require(mp_label).PutText(SDF::e_P, prefix);
  }
}

std::int32_t PageLabel::GetStart() const {
  const Obj* const start = IsValid() ? mp_label->FindObj(SDF::e_St) : nullptr;
  return start && start->IsNumber() ? SDF::GetInteger(start) : 1;
}

// A start of 1 is what GetStart assumes without an entry, so it isn't stored. Zero and negative
// starts become 1 in the same way.
void PageLabel::SetStart(std::int32_t start) {
  if (start < 2) {
    SDF::Require(mp_label).Erase(SDF::e_St);
  } else {
    SDF::Require(mp_label).PutNumber(SDF::e_St, start);
  }
}

// The page isn't checked against the end of the range. JoinRanges relies on that to ask what a
// range would show if it went on.
UString PageLabel::GetLabelTitle(std::int32_t page_number) const {
  if (!IsValid() || m_first_page < 1) return {};
  // A range from page 5 that starts with 3 gives page 7 the number 3 + 7 - 5 = 5, or "v" in small
  // roman. The sum is 64 bits wide because a start near the limit would overflow 32.
  const std::int64_t number = std::int64_t{GetStart()} + page_number - m_first_page;
  const Style style = GetStyle();
  std::string text;
  // Decimal can show zero and negative numbers. The other styles have no form for them, so only
  // the prefix is left.
  if (style == e_decimal) {
    text = std::to_string(number);
  } else if (number > 0) {
    const auto spelt_number = static_cast<std::uint32_t>(number);
    if (style == e_roman_uppercase) text = Common::ToRomanUpper(spelt_number);
    if (style == e_roman_lowercase) text = Common::ToRomanLower(spelt_number);
    if (style == e_alphabetic_uppercase) text = Common::ToUpperLetters(spelt_number);
    if (style == e_alphabetic_lowercase) text = Common::ToLowerLetters(spelt_number);
  }
  return GetPrefix() + UString(text, UString::e_bytes);
}

PageLabel IMPL_FLX_PDFDocGetPageLabel(const SDF::SDFDoc& doc, std::int32_t page_number) {
  Obj* const labels = doc.GetRoot()->FindObj(SDF::e_PageLabels);
  if (!labels || !HasPage(doc, page_number)) return {};
  const Range range = FindRange(labels, page_number - 1);
  // The next range's 0-based key is also the 1-based number of this range's last page: with keys 0
  // and 4, page 2 gets pages 1 to 4.
  return {range.label, range.label ? range.first_key + 1 : 0, range.next_key.value_or(-1)};
}

void IMPL_FLX_PDFDocSetPageLabel(SDF::SDFDoc& doc, std::int32_t page_number, Obj* label) {
  if (!HasPage(doc, page_number) || !SDF::Exists(label)) return;
  // The label may stand in this very tree already.
  Obj* reference = SDF::GetReference(label);
  // A label that already has an owner is cloned, so that the owner keeps its object.
  if (!reference) reference = doc.AddObj(label->GetOwner() ? label->Clone() : label);
  Obj* labels = doc.GetRoot()->FindObj(SDF::e_PageLabels);
  if (!labels) {
    labels = doc.CreateIndirectDict();
    doc.GetRoot()->Put(SDF::e_PageLabels, labels);
    // A label tree needs an entry for index 0. Plain decimal there leaves the pages in front with
    // the numbers that they showed without labels.
    if (page_number > 1) {
      Obj* const default_label = doc.CreateIndirectDict();
      default_label->PutName(SDF::e_S, "D");
      SDF::NumberTree(labels).Put(0, default_label);
    }
  }
  SDF::NumberTree(labels).Put(page_number - 1, reference);
}

void IMPL_FLX_PDFDocRemovePageLabel(SDF::SDFDoc& doc, std::int32_t page_number) {
  const PageLabel label = IMPL_FLX_PDFDocGetPageLabel(doc, page_number);
  if (!label.IsValid() || label.GetFirstPage() < 1) return;
  SDF::NumberTree labels(doc.GetRoot()->FindObj(SDF::e_PageLabels));
  // The tree is searched by the key where the range begins, not by the page that was asked for,
  // which may lie in the middle of it.
  SDF::NumberTreeIterator itr = labels.Find(label.GetFirstPage() - 1);
  labels.Erase(itr);
  // An empty tree isn't left behind, so the document is again one without labels.
  if (!labels.GetIterator().HasNext()) doc.GetRoot()->Erase(SDF::e_PageLabels);
}

namespace {

// The labels by the indexes of the first pages that they hold for.
using LabelMap = std::map<std::int32_t, Obj*>;

// Empty for a tree that can't be read, which then stays as it is.
LabelMap ReadLabels(const SDF::SDFDoc& doc) {
  try {
    // Holds only pointers. The tree still owns its labels, so WriteLabels has to copy or move them
    // before the old entries go.
    LabelMap labels;
    const SDF::NumberTree tree(SDF::FindDict(doc.GetRoot(), SDF::e_PageLabels));
    if (!tree.IsValid()) return labels;
    // The map sorts entries that are out of order, and of those with the same key the first one
    // stays.
    for (SDF::NumberTreeIterator itr = tree.GetIterator(); itr.HasNext(); itr.Next())
      labels.emplace(SDF::GetInteger(itr.Key()), itr.Value());
    return labels;
  } catch (const Common::Exception&) {
    return {};
  }
}

void WriteLabels(const SDF::SDFDoc& doc, const LabelMap& labels) {
  // The old entries may own some of the labels.
  SDF::OwnedValue entries(new SDF::Array);
  for (const auto& [key, label] : labels) {
    entries->PushBackNumber(key);
    SDF::InsertValue(*entries, entries->Size(), label);
  }
  Obj& tree = *doc.GetRoot()->FindObj(SDF::e_PageLabels);
  // Comes after the new array is filled, since the kids may own labels that go into it. A root
  // with its own entries has neither kids nor limits.
  for (const SDF::StdName key : {SDF::e_Kids, SDF::e_Limits}) tree.Erase(key);
  tree.Put(SDF::e_Nums, entries.release());
}

// The edits below need strictly ascending keys for CountUpTo and a single array to insert into.
bool IsOneArrayInOrder(const Obj& tree) {
  const Obj* const entries = SDF::FindArray(&tree, SDF::e_Nums);
  if (!entries || tree.FindObj(SDF::e_Kids) || entries->Size() % 2 != 0) return false;
  double last_key = -1;
  for (std::size_t i = 0; i < entries->Size(); i += 2) {
    const Obj& key = *entries->GetAt(i);
    // MoveRanges changes keys in place, and an indirect number could be in use elsewhere as well.
    if (key.IsIndirect() || !key.IsNumber() || key.GetNumber() <= last_key) return false;
    last_key = key.GetNumber();
  }
  return true;
}

// The ranges of pages with labels as one array: for each the index of its first page, and its label. Null
// when there are none, or when the tree can't be read.
Obj* FindRanges(const SDF::SDFDoc& doc) {
  const Obj* const tree = SDF::FindDict(doc.GetRoot(), SDF::e_PageLabels);
  if (!tree) return nullptr;
  if (!IsOneArrayInOrder(*tree)) {
    const LabelMap labels = ReadLabels(doc);
    if (labels.empty()) return nullptr;
    WriteLabels(doc, labels);
  }
  // This is the tree's own array, so what callers do to it changes the document at once.
  return tree->FindObj(SDF::e_Nums);
}

// The last page isn't worked out here and stays -1, even when another range follows.
PageLabel GetRange(const Obj& ranges, std::size_t i) {
  return {ranges.GetAt(2 * i + 1), SDF::GetInteger(ranges.GetAt(2 * i)) + 1, -1};
}

// How many begin with the page or before it.
std::size_t CountRanges(const Obj& ranges, std::int32_t page_index) {
  return CountUpTo(ranges.Size() / 2, page_index,
                   [&](std::size_t i) { return SDF::GetInteger(ranges.GetAt(2 * i)); });
}

bool IsStart(const Obj& ranges, std::int32_t page_index) {
  const std::size_t count = CountRanges(ranges, page_index);
  return count > 0 && GetRange(ranges, count - 1).GetFirstPage() == page_index + 1;
}

// What viewers show without any labels.
bool OnlyCountPages(const Obj& ranges) {
  // A range from page 5 has to start with 5, for example. Callers then leave the keys alone: after
  // an insertion in front, page 5 still reads "5". An empty array passes too.
  for (std::size_t i = 0; i < ranges.Size() / 2; ++i) {
    const PageLabel range = GetRange(ranges, i);
    if (range.GetStyle() != PageLabel::e_decimal || !range.GetPrefix().IsEmpty() ||
        range.GetStart() != range.GetFirstPage())
      return false;
  }
  return true;
}

// For a range that begins with the page.
SDF::OwnedValue CopyLabel(const Obj& ranges, std::int32_t page_index) {
  const std::size_t count = CountRanges(ranges, page_index);
  const PageLabel range = count > 0 ? GetRange(ranges, count - 1) : PageLabel();
  // An empty dictionary stands for pages without any label text.
  if (!range.IsValid()) return SDF::OwnedValue(new SDF::Dict);
  SDF::OwnedValue label(range.GetSDFObj()->GetDirect()->Clone());
  // For page index 5 in a range from page 3 that starts with 1, the copy starts with 1 + 5 + 1 - 3
  // = 4. Floating point and the clamp keep a huge start from overflowing.
  const double number = static_cast<double>(range.GetStart()) + page_index + 1 - range.GetFirstPage();
  PageLabel(label.get(), 1, -1).SetStart(Common::SaturatedInteger<std::int32_t>(number));
  return label;
}

// Needs an index where no range begins yet; a second entry with the same key would break the
// strict order. The array takes over the label.
void PutLabel(Obj& ranges, std::int32_t page_index, SDF::OwnedValue label) {
  const std::size_t place = 2 * CountRanges(ranges, page_index);
  ranges.InsertNumber(place, page_index);
  ranges.Insert(place + 1, label.release());
}

void EraseRange(Obj& ranges, std::int32_t page_index) {
  if (!IsStart(ranges, page_index)) return;
  const std::size_t place = 2 * CountRanges(ranges, page_index) - 2;
  // Once the key is gone its label moves into the same place, so both go from there.
  for (int i = 0; i < 2; ++i) ranges.EraseAt(place);
}

// Erases the range that begins with the page where the one in front goes on with the same labels.
void JoinRanges(Obj& ranges, std::int32_t page_index) {
  const std::size_t count = CountRanges(ranges, page_index);
  if (count < 2 || !IsStart(ranges, page_index)) return;
  // The front range is asked for the number it would reach on this page. One from page 1 reaches 4
  // on page 4, so a range there that starts with 4 in the same style and prefix is redundant.
  const PageLabel front = GetRange(ranges, count - 2), range = GetRange(ranges, count - 1);
  if (front.GetStyle() == range.GetStyle() && front.GetPrefix() == range.GetPrefix() &&
      front.GetLabelTitle(page_index + 1) == range.GetLabelTitle(page_index + 1))
    EraseRange(ranges, page_index);
}

void MoveRanges(Obj& ranges, std::int32_t first_index, std::int32_t distance) {
  // Begins at the first key that isn't below first_index. When moving down, the place in front
  // must be free, or two keys would become equal.
  for (std::size_t i = 2 * CountRanges(ranges, first_index - 1); i < ranges.Size(); i += 2)
    ranges.GetAt(i)->SetNumber(ranges.GetAt(i)->GetNumber() + distance);
}

// Null where the range in front goes on. There is no number between two others: of "i ii 1 2", a new page in
// front of "1" becomes "iii", but one in front of "ii" or "2" stays without.
SDF::OwnedValue MakeLabelForNewPage(const Obj& ranges, std::int32_t page_index) {
  const std::size_t count = CountRanges(ranges, page_index);
  if (count == 0) return nullptr;
  const PageLabel range = GetRange(ranges, count - 1);
  // Inside a range only one without numbers can take in a page, since its pages all read alike. At
  // the start of a range the one in front goes on, except at the first page or where the starting
  // range shows no text; there the new page joins the blank ones.
  const bool goes_on = IsStart(ranges, page_index)
                           ? page_index > 0 && !range.GetLabelTitle(page_index + 1).IsEmpty()
                           : range.GetStyle() == PageLabel::e_none;
  return SDF::OwnedValue(goes_on ? nullptr : new SDF::Dict);
}

// In a page that was removed: the label that it had, until it comes back.
constexpr const char* s_kept_label_key = "__folivex_label";

}  // namespace

void AddToPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, Obj& page) {
  const Obj* const kept_label = page.FindObj(s_kept_label_key);
  // Cloned before the entry is erased from the page, which may own the label.
  SDF::OwnedValue label(kept_label ? kept_label->GetDirect()->Clone() : nullptr);
  page.Erase(s_kept_label_key);
  const auto index = static_cast<std::int32_t>(page_number) - 1;
  // The new page is already counted, so this asks for the one behind it.
  const bool is_last = !HasPage(doc, index + 2);
  if (is_last && !label) return;
  Obj* const ranges = FindRanges(doc);
  if (!ranges || (!label && OnlyCountPages(*ranges))) return;
  if (!label) label = MakeLabelForNewPage(*ranges, index);
  // The page that was at this index is about to be cut off from its range, so it first gets a
  // range of its own with its current number. In "1 2 3" with a blank page put second, "2" gets an
  // entry at index 1, which the move takes to 2.
  if (label && !is_last && !IsStart(*ranges, index)) PutLabel(*ranges, index, CopyLabel(*ranges, index));
  MoveRanges(*ranges, index, 1);
  if (!label) return;
  PutLabel(*ranges, index, std::move(label));
  // A page that comes back to its old place leaves three ranges that continue each other; these
  // two joins make them one again.
  for (const std::int32_t start : {index + 1, index}) JoinRanges(*ranges, start);
}

void RemoveFromPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, Obj& page) {
  Obj* const ranges = FindRanges(doc);
  if (!ranges || OnlyCountPages(*ranges)) return;
  const auto index = static_cast<std::int32_t>(page_number) - 1;
  // The first pages may have no labels.
  if (CountRanges(*ranges, index) == 0) return MoveRanges(*ranges, index + 1, -1);
  // A placeholder isn't the page's own object, so no label may be kept in it.
  if (!IsPlaceholder(page)) page.Put(s_kept_label_key, CopyLabel(*ranges, index).release());
  // The page is already gone from the count, so this asks whether another one took its place.
  const bool was_last = !HasPage(doc, index + 1);
  // Done before the old range is erased, because the copy is taken from it. Removing page 2 of "1
  // 2 3 4" gives "3" its own entry, and the result reads "1 3 4".
  if (!was_last && !IsStart(*ranges, index + 1)) PutLabel(*ranges, index + 1, CopyLabel(*ranges, index + 1));
  // When the only page goes, its entry stays at key 0.
  if (!was_last || index > 0) EraseRange(*ranges, index);
  MoveRanges(*ranges, index + 1, -1);
  // Removing the blank page from "1", blank, "2" brings two ranges together that can be one.
  JoinRanges(*ranges, index);
}

}  // namespace flx::PDF
